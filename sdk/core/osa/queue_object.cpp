#include "sdk/core/osa/queue_object.h"

#include <cstring>
#include <string>
#include <vector>

#include "sdk/core/module_debug.h"
#include "sdk/core/osa/osa_time.h"
#include "sdk/core/stdout_redirect.h"

namespace yra {

namespace {

constexpr char kRed[] = "\033[0;32;31m";
constexpr char kPlain[] = "\033[m";

struct Row {
  uint32_t id;
  char name[128];
  uint32_t maxLen, count;
  QueueStat stat;
  uint32_t elapsedMs;
};

uint32_t percent(uint32_t part, uint32_t whole) {
  return whole == 0 ? 0 : static_cast<uint32_t>(uint64_t{100} * part / whole);
}

// The two heading lines and the separator, column by column as the rows are.
void printHeading(int idWidth) {
  const struct {
    int width;
    const char *top, *below;
  } columns[] = {
      {idWidth, "Id", ""}, {80, "Name", ""},    {5, "QLen", ""},         {5, "Cur", "Count"}, {10, "Put", "Total"},
      {10, "Put", "Ok"},   {15, "Put", "Fail"}, {10, "Get", "Total"},    {10, "Get", "Ok"},   {15, "Get", "Fail"},
      {10, "Full", ""},    {10, "Empty", ""},   {10, "Consume", "(ms)"},
  };
  std::string top = "|", below = "|", separator = "|";
  const auto append = [](std::string &line, const char *text, int width, char fill) {
    line.append(text).append(width - strlen(text), fill).append("|");
  };
  for (const auto &column : columns) {
    append(top, column.top, column.width, ' ');
    append(below, column.below, column.width, ' ');
    append(separator, "", column.width, '-');
  }
  for (const std::string &line : {top, below, separator}) LOG_TABLE("%s\n", line.c_str());
}

void printRow(const Row &row, const QueueWords &words) {
  const QueueStat &stat = row.stat;
  const char *const countColour = words.countIsOdd(row.name, row.count, row.maxLen) ? kRed : kPlain;
  LOG_TABLE("|%*d|%-80s|%5d|%s%5d%s|%10d|%10d|%s%10d(%2d%%)%s|%10d|%10d|%s%10d(%2d%%)%s|%10d|%10d|%10d|\n",
            words.idWidth, row.id, row.name, row.maxLen, countColour, row.count, kPlain, stat.put, stat.putOk,
            stat.putFail ? kRed : kPlain, stat.putFail, percent(stat.putFail, stat.put), kPlain, stat.get, stat.getOk,
            stat.getFail ? kRed : kPlain, stat.getFail, percent(stat.getFail, stat.get), kPlain, stat.full, stat.empty,
            row.elapsedMs);
}

void print(QueueModule &module, const QueueFigures *que, const char *path, const QueueWords &words) {
  std::vector<Row> rows;
  const uint64_t now = ZQYRA_SDK_Osa_GetCurMsTime64();
  module.each(que, [&](QueueFigures &q) {
    std::lock_guard<Mutex> guard(*q.guard);
    Row row{q.id, {}, q.maxLen, q.count, q.stat, static_cast<uint32_t>(now - q.stampMs)};
    copyName(row.name, q.name);
    rows.push_back(row);
    q.stampMs = now;
  });

  const StdoutRedirect redirect(path);
  const std::string dashes(100, '-');
  LOG_TABLE("|%sOsa Debug Start:%s%s|\n%s", dashes.c_str(), words.kind, dashes.c_str(), words.bannerEnd);
  LOG_TABLE("%s cnt:%d\n", words.plural, module.count());
  printHeading(words.idWidth);
  for (const Row &row : rows) printRow(row, words);
  LOG_TABLE("|%sOsa Debug End:%s%s|\n%s", dashes.c_str(), words.kind, dashes.c_str(), words.bannerEnd);
}

void reset(QueueModule &module, const QueueFigures *que, const QueueWords &words) {
  LOG_TABLE("[Reset]%s cnt:%d\n", words.plural, module.count());
  const uint64_t now = ZQYRA_SDK_Osa_GetCurMsTime64();
  module.each(que, [&](QueueFigures &q) {
    std::lock_guard<Mutex> guard(*q.guard);
    q.stat = {};
    q.stampMs = now;
  });
}

// A queue of empty buffers should be full, one of filled buffers empty, and any other one or the other.
bool dataCountIsOdd(const char *name, uint32_t count, uint32_t maxLen) {
  if (strstr(name, "emptyQ")) return count != maxLen;
  if (strstr(name, "fullQ")) return count != 0;
  return count != 0 && count != maxLen;
}

void setFlag(QueueModule &module, const QueueFigures *que, const zqyra_sdk_debug_prm_s &request,
             const QueueWords &words) {
  if (words.setFlagAs) {
    LOG_INFO_AT((Where{words.setFlagAs, __LINE__}), "Total %s cnt:%d\n", words.plural, module.count());
  } else {
    LOG_TABLE("Total %s cnt:%d\n", words.plural, module.count());
  }
  setStatFlag(module, que, request);
}

}  // namespace

const QueueWords kDataQueueWords{"que", "Que", nullptr, 6, "", dataCountIsOdd};

void QueueFigures::describe(const char *queueName, uint32_t queueMaxLen, uint32_t queueStatFlag) {
  copyName(name, queueName);
  maxLen = queueMaxLen;
  statFlag = queueStatFlag;
  stampMs = ZQYRA_SDK_Osa_GetCurMsTime64();
}

uint32_t QueueObject::countNow() {
  std::lock_guard<Mutex> lock(mutex);
  return count;
}

void QueueObject::reset() {
  std::lock_guard<Mutex> lock(mutex);
  count = 0;
  putters.wakeAll();
}

bool QueueObject::inUse() {
  std::lock_guard<Mutex> lock(mutex);
  return !getters.none() || !putters.none();
}

int queueDebug(QueueModule &module, const QueueFigures *que, const zqyra_sdk_debug_prm_s *request,
               const QueueWords &words, Where where) {
  return answerDebug(
      module, request, where, [&] { setFlag(module, que, *request, words); }, [&] { reset(module, que, words); },
      [&] { print(module, que, request->path, words); });
}

}  // namespace yra
