// The counters of frames, and the tables that are printed as frames pass.
#include <cmath>
#include <mutex>
#include <optional>

#include "sdk/core/osa/osa_time.h"
#include "sdk/core/stdout_redirect.h"
#include "sdk/handle/handle.h"

namespace yra::opu {

namespace {

using Camera = zqyra_opu_debug_cam_s;
using Object = zqyra_kmt_obj_info_t;

// Counts a frame; true, and the count begins anew, when the period is full.
bool isDue(int32_t &count, int32_t period) {
  if (++count < period) return false;
  count = 0;
  return true;
}

// ---- Frame rate and time

void noteInterval(Camera &camera, int64_t nowUs) {
  std::copy_backward(camera.intervalsUs, std::end(camera.intervalsUs) - 1, std::end(camera.intervalsUs));
  camera.intervalsUs[0] = camera.lastFrameUs > 0 ? nowUs - camera.lastFrameUs : 0;
}

void printFps(const Camera &camera) {
  double count = 0, sum = 0, squares = 0, shortest = INFINITY, longest = 0;
  for (const double interval : camera.intervalsUs) {
    if (interval <= 0) continue;
    ++count;
    sum += interval;
    squares += interval * interval;
    shortest = std::min(shortest, interval);
    longest = std::max(longest, interval);
  }
  const double mean = count > 0 ? sum / count : 0;
  const double deviation = count > 0 ? std::sqrt(std::max(squares / count - mean * mean, 0.0)) : 0;
  const auto rate = [](double intervalUs) { return intervalUs > 0 ? 1e6 / intervalUs : 0; };
  LOG_TABLE("| \n");
  LOG_TABLE("| ---------------------------- Frames FPS Statistic Info ---------------------------- |\n");
  LOG_TABLE("|   camera id |  max fps |  min fps |  mean fps |      std variance    |  current fps |\n");
  LOG_TABLE("|   --------- |  ------- |  ------- |  -------- |  ------------------- |  ----------- |\n");
  LOG_TABLE("|  %10d | %8.2f | %8.2f | %9.2f | %20.6f | %12.2f |\n", camera.camera, rate(shortest), rate(longest),
            rate(mean), deviation, rate(camera.intervalsUs[0]));
  LOG_TABLE("| ------------------------------ End Of  FPS Statistic ------------------------------ |\n");
  LOG_TABLE("| \n");
}

void noteInput(DebugState &debug, Frame &frame) {
  const zqvis_pic_v2_tag &picture = frame.pic_v2;
  const int64_t nowUs = ZQYRA_SDK_Osa_GetMonotonicUs();
  const Camera *made = nullptr;
  std::optional<Camera> toPrint;
  const bool noted = debug.cameras.withNew(picture.image_info.camera_id, [&](Camera &camera) {
    if (camera.width == 0) made = &camera;
    camera.camera = picture.image_info.camera_id;
    camera.fps = picture.fps;
    camera.width = picture.image_info.width;
    camera.height = picture.image_info.height;
    ++camera.input;
    if (camera.switches & kTimeStatistics) frame.slot.startUs = nowUs;
    if (camera.switches & kFpsStatistics) {
      noteInterval(camera, nowUs);
      if (isDue(camera.sinceFpsPrint, debug.statisticPeriod)) toPrint = camera;
    }
    camera.lastFrameUs = nowUs;
  });
  if (!noted) OPU_ERR("malloc for camera debug info failed");
  if (made) LOG_TABLE("Insert camera debug info(%p) into debug rbtree\n", ptr(made));
  if (toPrint) printFps(*toPrint);
}

void printTime(DebugState &debug, const Result &result) {
  char path[sizeof debug.timeLog];
  {
    std::lock_guard<Mutex> guard(debug.timeLogLock);
    copyName(path, debug.timeLog);
  }
  const double elapsedMs = (ZQYRA_SDK_Osa_GetMonotonicUs() - result.frame->slot.startUs) / 1000.0;
  const LogToFile file(path);
  LOG_TABLE("| \n");
  LOG_TABLE("| -------- Frames Time Cost Info -------- |\n");
  LOG_TABLE("|   camera id |  frame id |  current time |\n");
  LOG_TABLE("|   --------- |  -------- |  ------------ |\n");
  LOG_TABLE("|  %10d | %9d | %10.2f ms |\n", result.record.camera_id, result.record.frame_id, elapsedMs);
  LOG_TABLE("| -------- End Of Time Statistic -------- |\n");
  LOG_TABLE("| \n");
}

// ---- Objects

struct StateMove {
  uint32_t state, move, inOut;
};

StateMove ZQYRA_OPU_Debug_GetObjStateMove(const Object &object) {
  StateMove found{};
  for (uint32_t i = 0; i < object.attr_num; ++i) {
    const auto &attr = reinterpret_cast<const BaseAttr &>(*object.attr_data[i]);
    switch (object.attr_data[i]->type) {
      case ZQYRA_KMT_ATTR_BASE_TYPE1:
        found = {attr.full.state, attr.full.move, attr.full.in_out_type1};
        break;
      case ZQYRA_KMT_ATTR_BASE_TYPE2:
      case ZQYRA_KMT_ATTR_BASE_TYPE17:
        found = {attr.full.state, attr.full.move, attr.full.in_out};
        break;
      case ZQYRA_KMT_ATTR_BASE_TYPE8:
        found = {attr.brief.state, attr.brief.move, 0};
        break;
      case ZQYRA_KMT_ATTR_BASE_OTHER:
        found = {attr.other.state, attr.other.move, attr.other.in_out};
        break;
    }
  }
  return found;
}

void printRule(int dashes) {
  char rule[128] = {};
  std::fill_n(rule, dashes, '-');
  LOG_TABLE("| %s |\n", rule);
}

void printDetections(const zqyra_kmt_result_t &result) {
  LOG_TABLE("| \n");
  LOG_TABLE(
      "| ---------------------------- camera id:%5d| frame id:%10d| objects number:%4d ---------------------------- "
      "|\n",
      result.camera_id, result.frame_id, result.obj_num);
  printRule(115);
  LOG_TABLE(
      "|   idx |         id |  type | sub type |                rect             | state | move | inout |    conf | "
      "attr num |\n");
  LOG_TABLE(
      "| ----- | ---------- | ----- | -------- | ------------------------------- | ----- | ---- | ----- | ------- | "
      "-------- |\n");
  for (uint32_t i = 0; i < result.obj_num; ++i) {
    const Object &object = result.obj_ptr[i];
    const auto [ul, lr] = object.rect;
    const auto [state, move, inOut] = ZQYRA_OPU_Debug_GetObjStateMove(object);
    LOG_TABLE("| %5d | %10d | %5d | %8d | [(%5d, %5d),(%5d, %5d)] | %5d | %4d | %5d | %7.2f | %8d |\n", i,
              object.obj_id, object.type, object.sub_type, ul.x, ul.y, lr.x, lr.y, state, move, inOut,
              object.conf / 100.0, object.attr_num);
  }
  LOG_TABLE(
      "| ------------------------------------------- End of detect results print "
      "------------------------------------------- |\n");
  LOG_TABLE("| \n");
}

// ---- Alerts

const char *ZQYRA_OPU_Debug_GetRuleDirSymbol(uint32_t direction) {
  static constexpr std::pair<uint32_t, const char *> kSymbols[] = {
      {1, " --> "},        {2, "--> |"},        {4, " <-- "},
      {8, "| -->"},        {16, "| i |"},       {32, "| ->i |"},
      {64, "| i-> |"},     {128, "| i->i |"},   {256, "|| i ||"},
      {512, "| ii->ii |"}, {2048, "-> _*_ "},   {4096, " __ -> * "},
      {8192, "| _*_ |"},   {16384, "| V |"},    {0x20000, " ===> "},
      {0x40000, " |==> "}, {0x80000, " =>|  "}, {0x8000000, " i -> i "},
      {0x10000000, "| |"}};
  for (const auto &[code, symbol] : kSymbols)
    if (code == direction) return symbol;
  return "";
}

void ZQYRA_OPU_Debug_PrintAlarmInfo(uint32_t index, const zqyra_kmt_alert_info_t &alert) {
  constexpr uint32_t kTrafficStatistics = 0x10060;
  static constexpr struct {
    uint32_t type;
    const char *name;
    bool directed = true;
  } kFunctions[] = {
      {0x10001, "AlertLine"},           {0x10002, "AlertRegion"},
      {0x10003, "ObjectSurveillance"},  {0x10004, "ReverseMove"},
      {0x10005, "ExceptionRun"},        {0x10006, "SuspiciosHuman"},
      {0x10007, "Rioter", false},       {0x1000b, "FenseThrough"},
      {0x10023, "GarbagenCan", false},  {0x10024, "Garbagen", false},
      {0x10029, "IllealPaking"},        {0x10035, "LineCount"},
      {0x10043, "Throw", false},        {0x10047, "IllegalArticles", false},
      {0x10049, "MoveDetection"},       {0x1004a, "Func0x104a"},
      {0x10059, "TrafficJamDetection"}, {kTrafficStatistics, "TrafficStatistics"},
      {0x10065, "MachineryClean"},      {0x10067, "SmartElevator"},
      {0x10068, "OccupyFirePassage"},   {0x10069, "OccupyRoadContruction"},
  };
  const zqyra_kmt_rule_func_t function = alert.function_num > 0 ? *alert.function_info_ptr[0] : zqyra_kmt_rule_func_t{};
  const auto *const known = std::find_if(std::begin(kFunctions), std::end(kFunctions),
                                         [&](const auto &row) { return row.type == function.func_type; });
  if (known == std::end(kFunctions))
    return void(OPU_WARN("Alert function type: %d not support yet!", function.func_type));
  char other[64] = "                                         ";
  if (known->type == kTrafficStatistics)
    snprintf(other, sizeof other, "                cars:%5d                 ", function.count);
  LOG_TABLE("| %6d | %10d | %20s | %20s | %7d | %s |\n", index, alert.rule_info->rule_id, known->name,
            known->directed ? ZQYRA_OPU_Debug_GetRuleDirSymbol(function.direction) : "",
            alert.obj_nr > 0 ? alert.obj_nr : alert.obj_nr_ext, other);
}

void printAlertObjects(const Object *const *objects, uint32_t count) {
  for (uint32_t i = 0; i < count; ++i) {
    const Object &object = *objects[i];
    const auto [ul, lr] = object.rect;
    const auto [state, move, inOut] = ZQYRA_OPU_Debug_GetObjStateMove(object);
    LOG_TABLE("|           %10d | %5d | %8d | [(%5d, %5d),(%5d, %5d)] | %5d | %4d | %5d |  %7.2f |  %8d |\n",
              object.obj_id, object.type, object.sub_type, ul.x, ul.y, lr.x, lr.y, state, move, inOut,
              object.conf / 100.0, object.attr_num);
  }
}

void printAlerts(const zqyra_kmt_result_t &result, int32_t policy) {
  constexpr int kWidth = 119;
  LOG_TABLE("| \n");
  LOG_TABLE(
      "| -------------------------- camera id:%5d| frame id:%10d| alerts:%5d | policy:%3d ---------------------------- "
      "|\n",
      result.camera_id, result.frame_id, result.alert_num, policy);
  printRule(kWidth);
  LOG_TABLE(
      "|    idx |    rule id |        function type |         alarm status |  obj nr |                 other info      "
      "          |\n");
  LOG_TABLE(
      "| ------ | ---------- | -------------------- | -------------------- | ------- | "
      "----------------------------------------- |\n");
  for (uint32_t i = 0; i < result.alert_num; ++i) {
    const zqyra_kmt_alert_info_t &alert = result.alert_info_ptr[i];
    ZQYRA_OPU_Debug_PrintAlarmInfo(i, alert);
    printRule(kWidth);
    LOG_TABLE(
        "|               obj id |  type |  subtype |             rect                | state | move | inout |     conf "
        "|  attr num |\n");
    printAlertObjects(alert.obj_info, alert.obj_nr);
    printAlertObjects(alert.obj_info_ext, alert.obj_nr_ext);
  }
  LOG_TABLE(
      "| ---------------------------------------------- End of alert result print "
      "---------------------------------------------- |\n");
  LOG_TABLE("| \n");
}

}  // namespace

void ZQYRA_OPU_Debug_StatisticFrames(Obj &obj, Frame &frame, FrameEvent event) {
  if (!obj.debug.cameras.exists()) return;
  if (event == FrameEvent::kInput) return noteInput(obj.debug, frame);
  obj.debug.cameras.with(frame.pic.image_info.camera_id, [=](Camera &camera) {
    ++(event == FrameEvent::kProcessed ? camera.processed : event == FrameEvent::kGot ? camera.got : camera.released);
  });
}

void ZQYRA_OPU_Debug_PrintResult(Obj &obj, const Result &result) {
  DebugState &debug = obj.debug;
  uint32_t due = 0;
  debug.cameras.with(result.record.camera_id, [&](Camera &camera) {
    const uint32_t tables = camera.switches & (kPrintDetect | kPrintAlert);
    if (tables && isDue(camera.sincePrint, debug.printPeriod)) due |= tables;
    const bool timed = camera.switches & kTimeStatistics && result.frame->slot.startUs != 0;
    if (timed && isDue(camera.sinceTimePrint, debug.statisticPeriod)) due |= kTimeStatistics;
  });
  if (due & kPrintDetect) printDetections(result.record);
  if (due & kPrintAlert && result.record.alert_num > 0) printAlerts(result.record, obj.cfg.tba.alert_obj_policy);
  if (due & kTimeStatistics) printTime(debug, result);
}

}  // namespace yra::opu
