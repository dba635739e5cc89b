// The functions behind the slots of a handle. zqyra_kmt.h tells what each does.
#pragma once

#include "sdk/include/zqyra_kmt.h"

extern "C" {

int ZQYRA_OPU_UpdateVideoInfo(zqyra_common_interface_t *itf, const void *video);
int ZQYRA_OPU_SetEnable(zqyra_common_interface_t *itf, uint32_t enable);
int ZQYRA_OPU_SetParamConsole(zqyra_common_interface_t *itf, const char *command);
int ZQYRA_OPU_UpdateRuleInfo(zqyra_common_interface_t *itf, int32_t rule_nr, const zqyra_kmt_rule_t *rules);
int ZQYRA_OPU_UpdateSceneInfo(zqyra_common_interface_t *itf, const void *scene);
int ZQYRA_OPU_UpdateAlgorithmInfo(zqyra_common_interface_t *itf, zqyra_kmt_algorithm_t *set);
int ZQYRA_OPU_DestoryHandle(zqyra_common_interface_t *itf);
int ZQYRA_OPU_DebugRt(zqyra_common_interface_t *itf, uint32_t argc, char **argv);
int ZQYRA_OPU_RegDebugCb(zqyra_common_interface_t *itf, zqyra_kmt_except_cb_t *const *record);
int ZQYRA_OPU_GetVersion(zqyra_common_interface_t *itf, zqyra_kmt_handle_version_t *version);
int ZQYRA_OPU_RegLogWrite(zqyra_common_interface_t *itf, const zqyra_kmt_log_cb_t *record);

int ZQYRA_OPU_ProcessImageMulti(yra_handle_t *handle, uint32_t num, zqvis_pic_v2_tag *const *pictures,
                                zqyra_kmt_result_t ***results);
int ZQYRA_OPU_RegProcessDoneCallBack(yra_handle_t *handle, const zqyra_kmt_cb_info_t *callback);
int ZQYRA_OPU_RegReleaseImageCallBack(yra_handle_t *handle, const zqyra_kmt_cb_info_t *callback);
int ZQYRA_OPU_RegInputSignalCallBack(yra_handle_t *handle, const zqyra_kmt_cb_info_t *callback);
int ZQYRA_OPU_GetResults(yra_handle_t *handle, uint32_t *num, zqyra_kmt_result_t ***results);
int ZQYRA_OPU_ReleaseResults(yra_handle_t *handle, uint32_t num, zqyra_kmt_result_t *const *results);
int ZQYRA_OPU_GetResultsV2(yra_handle_t *handle, uint32_t *num, zqyra_kmt_result_t **results, uint32_t *end);
int ZQYRA_OPU_RegResultMemCallBack(yra_handle_t *handle, const zqyra_kmt_cb_info_t *callback);
int ZQYRA_OPU_RegInputSPCallBack(yra_handle_t *handle, const void *record);

}  // extern "C"
