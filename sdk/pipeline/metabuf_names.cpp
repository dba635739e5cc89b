// The names of the data types, as the debug tables show them.
#include "sdk/pipeline/log.h"

#include <iterator>

#include "sdk/pipeline/metabuf.h"

namespace {

constexpr uint32_t kTypeLimit = 255;

// Tools that read the tables know these spellings.
// clang-format off
constexpr const char *kNames[] = {
    /*   0 */ "none", "frame", "fd", "ft", "fq",
    /*   5 */ "fll", "ffe", "fa", "fc-db", "dc",
    /*  10 */ "vd", "vpd", "vt", "private", "oa-input",
    /*  15 */ "od", "oc", "ot", "oq", "vpa",
    /*  20 */ "vtype", "vc", "hna", "sp", "vmc",
    /*  25 */ "cbir", "", "vw", "vposture", "stereo-postproc",
    /*  30 */ "stero-warp", "stereo-rule", "head-detect", "atm-track", "cabin-func",
    /*  35 */ "cabin-func-3d", "optical", "optical-sparse", "fight", "deep",
    /*  40 */ "flive", "dbid-cbir", "similarid-cbir", "encode", "cbir-hn",
    /*  45 */ "frame-left", "frame-right", "frame-deep", "", "frame-left-warp",
    /*  50 */ "cali-3d", "traje-func", "hat", "body-detct", "fall-detct",
    /*  55 */ "region-of-detct", "tba", "zoom", "stall-detect", "vsc",
    /*  60 */ "fight-oc-cnn", "od-yra-cnn", "ot-yra-cnn", "frame-v2", "faoa",
    /*  65 */ "denmap-preproc", "denmap-func", "denmap-mv", "smoke-fire", "roadbolck",
    /*  70 */ "vbls", "calling", "oc-smoke", "fp", "airport",
    /*  75 */ "infra", "fire", "split", "merge", "mv-filter",
    /*  80 */ "oc-obj", "od-mov", "sunrise-snap", "fdr", "smoking",
    /*  85 */ "od_banner", "oc_behavior", "oc_bodypose", "measure", "oc_playphone",
    /*  90 */ "person_dupfilter", "audio", "audio_event", "pic_seq", "traffic_correlation",
    /*  95 */ "traffic_reconstruct", "traffic_segment", "traffic_violation", "traffic_light", "od_seq",
    /* 100 */ "ot_seq", "vpd_seq", "vpr_seq", "cbir_seq", "od_parcel",
    /* 105 */ "od_carport", "bino_fusion", "region_percent", "dialrec", "od_fusion",
    /* 110 */ "parkfuse", "od_txt", "face_occlusion", "vftd_seq", "vcc_seq",
    /* 115 */ "vmc_seq", "dtvw_seq", "vwid_seq", "kmt_seq", "va_seq",
    /* 120 */ "sfa", "os", "breeding", "barcode", "text_recognition",
    /* 125 */ "stereopc_perframe", "airpoirt", "motion_detection", "trgut", "iqa",
    /* 130 */ "oc_electric", "alg_common", "bc_func", "image_cache", "pick_fig",
    /* 135 */ "os_human", "keypoint", "func_water", "xray_recog", "its_event",
    /* 140 */ "xray_cutbag", "keypoint_seq", "vehdir", "vehdir_seq", "rvdf",
    /* 145 */ "od_pic_ext", "frame_v2_fv", "fqs", "iqa_goods", "od_animal",
    /* 150 */ "oct", "tds", "txt_cut", "tds_cfg_region", "defectdet",
    /* 155 */ "xray_track", "xray_frame", "od_fusion", "rsi_posture", "rsi_cd",
    /* 160 */ "tba_pre", "audio_event_v2", "lamp", "traffic_scenrec", "its_tid",
    /* 165 */ "fge", "traffic_framecut", "od_beheavior", "gatep", "bike_measure",
    /* 170 */ "od_fusion", "xray_scaledet", "od_fusion", "elec_func", "body_elec_func",
    /* 175 */ "gait", "bsd", "traffic_objstatus", "fmoc", "traffic_vmc",
    /* 180 */ "od_fusion", "traffic_bls", "od_fusion", "traffic_pd", "traffic_pa",
    /* 185 */ "traffic_special_vehicle", "traffic_objdetect", "traffic_objtrack", "unkonw",
};
// clang-format on
static_assert(std::size(kNames) == 189);

}  // namespace

const char *ZQYRA_SDK_Utils_MetaBufDebug_GetAlgName(uint32_t type) {
  if (type >= kTypeLimit) LOG_ERR("Invalid algType:%d\n,should be(%d,%d)\n", type, 0, kTypeLimit);
  return kNames[type < std::size(kNames) ? type : ZQYRA_SDK_DATA_NONE];
}
