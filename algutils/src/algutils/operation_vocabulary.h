// The names by which callers select units and read statistics. They name op ids, not kernels.
#pragma once

#include <string_view>

// One row of the table. The opId is also the index into a unit's callStatistics, so an id added
// here must lie within that array. The name must be a lasting string, because lookups hand out the
// pointer itself.
struct OperationName {
  const char *name;
  int opId;
};

// In ascending order. Op id 29 has two names, every other one name.
constexpr OperationName s_op_name_to_id[] = {
    {"ApproSoftmax", 49},
    {"ArgMax", 54},
    {"Arithmetic", 16},
    {"BilinearResize", 26},
    {"Bit16ToBit8", 72},
    {"Blur", 20},
    {"BoundingRect", 58},
    {"CCL", 22},
    {"CCL2", 73},
    {"CLAHE", 36},
    {"Canny", 24},
    {"ClipRectangle", 37},
    {"ConvertCS", 31},
    {"Convolution2D", 46},
    {"CosDistMatch", 5},
    {"CosDistMatchTopN", 6},
    {"Crc32", 64},
    {"CreateDewarpMap", 75},
    {"CustomYuvReorder", 81},
    {"DataScatter", 84},
    {"DataTypeConvert", 39},
    {"Detr", 97},
    {"DilateErode", 15},
    {"EstimateTransform", 62},
    {"EuclidMatch", 7},
    {"EuclidMatchTopN", 8},
    {"FFT", 3},
    {"FacesInterpolation", 90},
    {"FeatureDetect", 60},
    {"FeatureMatchAddBase", 93},
    {"FeatureMatchCreate", 91},
    {"FeatureMatchDestroy", 92},
    {"FeatureMatchGetFeatures", 96},
    {"FeatureMatchSearch", 94},
    {"FeatureMatchUpdate", 95},
    {"FindContours", 57},
    {"FitEllipse", 98},
    {"Flow", 10},
    {"GMM2_IVE", 71},
    {"Gmm2Segment", 32},
    {"GmmSegment", 19},
    {"GridSample", 82},
    {"HammingMatch", 4},
    {"Hist", 9},
    {"IE_LowLight", 11},
    {"ImageCopy", 68},
    {"ImageFeaturePointMatch", 74},
    {"ImageFlip", 25},
    {"ImageThresh", 18},
    {"Inference", 1},
    {"Integral", 38},
    {"Interpolate", 51},
    {"Laplacian", 12},
    {"LineDetect", 45},
    {"LinearMapping", 33},
    {"LoG", 44},
    {"LutMapping", 34},
    {"MagAndAng", 70},
    {"MaskHideOut", 35},
    {"MatrixCopy", 69},
    {"MatrixCvtColor", 30},
    {"MatrixLutReisze", 29},
    {"MatrixLutResize", 29},
    {"MatrixMultiply", 40},
    {"MatrixResize", 28},
    {"MedianBlur", 21},
    {"MinAreaRect", 59},
    {"MultiClassNMS", 53},
    {"OneHot", 77},
    {"OpticalFlowPyrLK", 67},
    {"PerspectiveTransform", 61},
    {"PlateGrayEdge", 56},
    {"PointPillars_Points2Features", 79},
    {"PolygonCalcIOU", 89},
    {"PostProcess", 2},
    {"Preprocess", 0},
    {"Proposal", 63},
    {"RayIntersect", 85},
    {"Reduce", 55},
    {"ResizeWithCS", 27},
    {"RoiAlign", 50},
    {"RotateImage", 65},
    {"Sobel", 23},
    {"StereoMapping", 80},
    {"SuperPixel", 88},
    {"ThinPlateSpline", 83},
    {"TopN", 47},
    {"TransformImage", 66},
    {"Transpose", 52},
    {"VLFusionHead", 86},
    {"VibePlusSegment", 14},
    {"VibeSegment", 13},
    {"Viterbi", 78},
    {"WarpAffine", 41},
    {"WarpPerspective", 42},
    {"WarpPerspectiveImage", 43},
    {"WeightedSum", 17},
    {"WordInDict", 76},
    {"YoloPostProcess", 48},
    {"kcf_create", 87},
};

// Null: no such name.
constexpr const OperationName *findOperation(std::string_view name) {
  // Compares whole names, case included: "TopN" finds id 47, "topn" finds nothing. The result
  // points into the table and not to a copy, which lets get_accunit_run_stat use it and the
  // address after it as a range of one row.
  for (const OperationName &operation : s_op_name_to_id) {
    if (operation.name == name) return &operation;
  }
  return nullptr;
}

// The way back from id to name. The first matching row wins, so for id 29 the answer is
// "MatrixLutReisze", and swapping the two rows would change the printed name. An id without a row,
// such as 99, gets the fallback text, so the result can be printed without a null test.
constexpr const char *nameOfOperation(int opId) {
  for (const OperationName &operation : s_op_name_to_id) {
    if (operation.opId == opId) return operation.name;
  }
  return "Unknown Operator";
}

// Callers may abbreviate the name of one unit.
constexpr const char *fullUnitName(const char *unit) {
  // The string_view makes this a comparison of characters, not of addresses. It also reads unit,
  // so unit must not be null. A name other than "DSP" comes back as the same pointer, and an
  // unknown one is left for the later lookup to refuse.
  return unit == std::string_view("DSP") ? "EXT_DSP" : unit;
}
