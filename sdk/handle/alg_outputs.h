// What the algorithms beyond the detector append to a frame, as far as the handle reads it. Coordinates are pixels, but
// for those of the scene analysis, which are on the grid.
#pragma once

#include <cstddef>
#include <cstdint>

#include "sdk/include/zqyra_kmt.h"
#include "sdk/pipeline/detection/od_records.h"

namespace yra::opu {

// Types of data entries, beside those of zqyra_sdk_data_type_e.
enum : uint32_t {
  kDataOd = 15,         // OdOutput
  kDataOt = 17,         // OtOutput
  kDataPlates = 19,     // RecordList<PlateOutput>
  kDataCbir = 25,       // RecordList<FeatureOutput>
  kDataCbirHn = 44,     // RecordList<FeatureOutput>
  kDataTba = 56,        // SceneAnalysisOutput
  kDataFaoa = 64,       // SceneAnalysisOutput, with alerts only
  kDataOdMov = 81,      // MovOutput
  kDataMeasure = 88,    // RecordList<zqyra_kmt_attr_measure_t>
  kDataText = 124,      // RecordList<TextOutput>
  kDataRvFusion = 196,  // RecordList<FusionOutput>
  kDataVote = 234,      // RecordList<VoteOutput>
};

template <class Record>
struct RecordList {
  uint32_t reserved;
  int32_t count;
  Record *records;

  Record *begin() const { return records; }
  Record *end() const { return records && count > 0 ? records + count : records; }
};

struct OdObject {
  zqyra_rect_tag rect;
  uint32_t type;
  uint32_t sub_type;
  float conf;
  uint32_t outsideRegion;
  uint32_t reserved0[15];
  int32_t obj_id;
  uint32_t reserved1[6];
};
static_assert(sizeof(OdObject) == 112 && offsetof(OdObject, obj_id) == 21 * 4);

struct OdOutput {
  zqyra_sdk_od_feature_s features[8];
  uint32_t count;
  uint32_t reserved[2];
  OdObject objects[ZQYRA_SDK_OD_MAX_OBJECTS];
};

struct MovOutput {
  uint32_t count;
  uint32_t reserved[2];
  zqyra_sdk_od_yra_cnn_obj_s objects[ZQYRA_SDK_OD_MAX_OBJECTS];
};

struct Track {
  uint32_t id;
  uint32_t state;
  uint32_t type;
  uint32_t sub_type;
  zqyra_rect_tag rect;
  float conf;
  float detectionConf;
  const uint32_t *detected;  // both lead to a flag
  const uint32_t *valid;
  uint32_t in_out;
  uint32_t move;
  int8_t light;
  uint8_t image_type;
  uint32_t trajectoryNum;
  const zqyra_point_tag *trajectoryPoints;
  const zqyra_kmt_wide_point_t *trajectorySizes;
  uint8_t reserved[952];
};
static_assert(sizeof(Track) == 1032);

// ZQYRA_SDK_DATA_OT_YRA_CNN. Its first word is the frame's id.
using TrackList = RecordList<Track *>;

struct OtOutput {
  uint32_t reserved;
  uint32_t count;
  Track *tracks[ZQYRA_KMT_MAX_ALERT_EXT_OBJS];
};

struct SceneAnalysisOutput {
  RecordList<zqyra_kmt_alert_info_t> alerts;
  const zqyra_kmt_heat_map_t *heatMap;      // or null
  RecordList<zqyra_kmt_obj_info_t> tracks;  // the types are those of results
  const uint32_t *move, *in_out, *state;    // a word for each track, or null
};

struct PlateOutput {
  uint32_t obj_id;
  int32_t plateNum;
  uint32_t reserved0[6];
  struct {
    zqyra_kmt_plate_t plate;
    uint8_t reserved[24];
  } plates[5];
  uint8_t reserved1[112];
};
static_assert(sizeof(PlateOutput) == 824 && sizeof(PlateOutput::plates[0]) == 136);

struct FusionOutput {
  uint32_t reserved0;
  uint32_t obj_id;
  uint32_t words[8];
  uint8_t reserved1[156];
  uint32_t valid;
  uint8_t reserved2[128];
};
static_assert(sizeof(FusionOutput) == 328 && offsetof(FusionOutput, valid) == 196);

constexpr uint32_t kMaxTextLength = 64;

struct TextOutput {
  uint32_t reserved0;
  uint32_t obj_id;
  uint32_t score;
  uint32_t text_size;
  uint32_t words[2];
  uint16_t text[kMaxTextLength];
  uint32_t reserved1[3];
};
static_assert(sizeof(TextOutput) == 164);

struct VoteCandidate {
  uint32_t chosen;  // 1
  uint32_t score;
  uint32_t length;
  uint32_t text[kMaxTextLength];
};

struct VoteOutput {
  uint32_t obj_id;
  RecordList<VoteCandidate> candidates;
};

constexpr uint32_t kFeatureDescriptionBytes = 16;

struct FeatureOutput {
  uint32_t obj_id;
  uint32_t featureType;
  uint32_t size;
  const void *feature;
  uint8_t description[kFeatureDescriptionBytes];
};

}  // namespace yra::opu
