// The handlers of the parameter sets. Each runs under the handle lock, and gets a set of the right size.
#pragma once

#include "sdk/handle/handle.h"

namespace yra::opu {

// ---- init.cpp
int ZQYRA_OPU_UpdateAlgorithm_InitAlgStaticParam(Obj &obj, zqyra_kmt_init_t &set);

// ---- camera.cpp: what the handle keeps of a camera
int ZQYRA_OPU_UpdateAlgorithm_SetImageInfo(Obj &obj, zqyra_kmt_set_image_info_t &set);
int ZQYRA_OPU_UpdateAlgorithm_SetRegionFilter(Obj &obj, zqyra_kmt_region_filter_t &set);
int ZQYRA_OPU_UpdateAlgorithm_FlushAlgCache(Obj &obj, zqyra_kmt_flush_cache_t &set);
int ZQYRA_OPU_Process_FlushAlgCache(Obj &obj, uint32_t camera);
// This one takes the locks itself, since it first gives pictures back to the application.
int ZQYRA_OPU_UpdateAlgorithm_DisableChannel(Obj &obj, zqyra_kmt_enable_channel_t &set);
// Does the same for cameras whose last frame has come out, while its result stays. It takes the handle lock itself.
void disableEndedCameras(Obj &obj, const CameraList &cameras);

// ---- detector.cpp: what reaches the detector
int ZQYRA_OPU_UpdateAlgorithm_SetSizeFilter(Obj &obj, zqyra_kmt_size_filter_t &set);
int ZQYRA_OPU_UpdateAlgorithm_UpdateAlgSence(Obj &obj, zqyra_kmt_alg_scene_t &set);
int ZQYRA_OPU_UpdateAlgorithm_UpdateImageType(Obj &obj, zqyra_kmt_image_type_t &set);
int ZQYRA_OPU_UpdateAlgorithm_UpdateAlgSensitivity(Obj &obj, zqyra_kmt_sensitivity_t &set);

// ---- alg_params.cpp
int ZQYRA_OPU_UpdateAlgorithm_SetMultipleAlgParams(Obj &obj, zqyra_kmt_multi_params_t &set);

// ---- analysis.cpp: what is handed on to the other algorithms
int ZQYRA_OPU_UpdateAlgorithm_SetCalibrateParam(Obj &obj, zqyra_kmt_camera_block_t &set);
int ZQYRA_OPU_UpdateAlgorithm_TestCalibrateParam(Obj &obj, zqyra_kmt_test_calibrate_t &set);
int ZQYRA_OPU_UpdateAlgorithm_SetCalibrateRectParam(Obj &obj, zqyra_kmt_calibrate_rect_t &set);
int ZQYRA_OPU_UpdateAlgorithm_VerifyCalibrateRectParam(Obj &obj, zqyra_kmt_verify_calibrate_rect_t &set);
int ZQYRA_OPU_UpdateAlgorithm_SetHeatmapOutput(Obj &obj, zqyra_kmt_heatmap_output_t &set);
int ZQYRA_OPU_UpdateAlgorithm_SetActiveDB(Obj &obj, zqyra_kmt_active_db_t &set);
int ZQYRA_OPU_UpdateAlgorithm_ConfigQbicHandle(Obj &obj, zqyra_kmt_camera_block_t &set);
int ZQYRA_OPU_UpdateAlgorithm_SetFeatureExtractHandle(Obj &obj, zqyra_kmt_camera_block_t &set);
int ZQYRA_OPU_UpdateAlgorithm_RebuildMotionDetectionBackground(Obj &obj, zqyra_kmt_rebuild_background_t &set);
int ZQYRA_OPU_UpdateAlgorithm_SetBaseMapInfo(Obj &obj, zqyra_kmt_base_map_t &set);
int ZQYRA_OPU_UpdateAlgorithm_SetMaximumObjectNum(Obj &obj, zqyra_kmt_max_object_num_t &set);
int ZQYRA_OPU_UpdateAlgorithm_UpdateSOTObjID(Obj &obj, zqyra_kmt_sot_obj_id_t &set);
int ZQYRA_OPU_UpdateAlgorithm_GetRtObjInfoInRegion(Obj &obj, zqyra_kmt_rt_obj_in_region_t &set);
int ZQYRA_OPU_UpdateAlgorithm_UpdatePresetInfo(Obj &obj, zqyra_kmt_preset_info_t &set);
int ZQYRA_OPU_UpdateAlgorithm_SetRVFusion(Obj &obj, zqyra_kmt_rv_fusion_t &set);
int ZQYRA_OPU_UpdateAlgorithm_SetAccurateMode(Obj &obj, zqyra_kmt_accurate_mode_t &set);
int ZQYRA_OPU_UpdateAlgorithm_SetCameraParam(Obj &obj, zqyra_kmt_camera_block_t &set);
int ZQYRA_OPU_UpdateAlgorithm_SetMeasureCalParam(Obj &obj, zqyra_kmt_camera_block_t &set);

// ---- kept_sets.cpp: what waits for a camera's first frame when its algorithms do not exist yet
int ZQYRA_OPU_UpdateAlgorithm_RegTransDataCallback(Obj &obj, zqyra_kmt_trans_data_cb_t &set);
int ZQYRA_OPU_UpdateAlgorithm_SetSolutionFuncConf(Obj &obj, zqyra_kmt_solution_func_t &set);
void ZQYRA_OPU_Process_DistributeCachedConfig(Obj &obj, uint32_t camera);

}  // namespace yra::opu
