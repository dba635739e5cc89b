// The log of the core services, the pipeline runtime and the handle layer.
//
// A file that logs under another module's tag defines YRA_LOG_TAG before its first include.
#pragma once

#include <atomic>
#include <cstdarg>
#include <cstdint>
#include <cstdio>

#ifndef YRA_LOG_TAG
#define YRA_LOG_TAG "[zqyra_utils] "
#endif

enum zqyra_utils_log_level_e : uint32_t {
  ZQYRA_LOG_ERROR = 0,
  ZQYRA_LOG_WARN = 1,
  ZQYRA_LOG_INFO = 2,
  ZQYRA_LOG_DEBUG = 3,
};

extern "C" {

// Puts out one line; colour is an index into the table of terminal colours (above 9: none).
typedef int (*zqyra_utils_log_write_fn)(uint32_t level, uint32_t colour, const char *format, va_list args);

// What the log does with a full file.
enum : uint32_t { ZQYRA_LOG_FULL_TO_CONSOLE = 0, ZQYRA_LOG_FULL_WRAP = 1 };

struct zqyra_utils_log_state_s {
  std::atomic<uint32_t> toFile;
  std::atomic<uint32_t> toConsole;
  uint32_t fullPolicy;
  uint32_t maxSize;
  FILE *file;
  std::atomic<uint32_t> mask;
  struct zqyra_osa_mutex_obj_s *lock;
  std::atomic<zqyra_utils_log_write_fn> writer;
  char basePath[128];
  char message[2048];
};

enum : uint32_t { ZQYRA_LOG_CTRL_MASK = 1, ZQYRA_LOG_CTRL_OUTPUT = 2 };

struct zqyra_utils_log_ctrl_s {
  uint32_t cmd;  // ZQYRA_LOG_CTRL_MASK: param is a uint32_t; ZQYRA_LOG_CTRL_OUTPUT: a zqyra_utils_log_file_prm_s
  void *param;
};

struct zqyra_utils_log_file_prm_s {
  uint32_t mode;     // 1: the log file; else the console
  char path[128];    // prefix of the file's name; a folder ends in '/'
  uint32_t maxSize;  // bytes; 0: 512 KiB
  uint32_t fullPolicy;
};

// Returns the writer's result, 0 for a level outside the mask.
int ZQYRA_SDK_Utils_Log(uint32_t level, uint32_t colour, const char *format, ...) __attribute__((format(printf, 3, 4)));

// Not counted. The log works without them; a start closes the log file and puts the output back on the console.
int ZQYRA_SDK_Utils_LogInit(void);
int ZQYRA_SDK_Utils_LogDeInit(void);

// The writer is called on the thread that logs, by several at once; what it logs itself goes to the console. A line
// that is on its way may still reach the writer that has just been replaced.
int ZQYRA_SDK_Utils_LogRegister(const zqyra_utils_log_write_fn *writer);
int ZQYRA_SDK_Utils_LogRestoreWriter(void);

// Sets the mask or the output; an unknown command is named and passed over. -1 when the file can't be had as asked.
int ZQYRA_SDK_Utils_Log2File_init(const zqyra_utils_log_ctrl_s *ctrl);
// Opens the log file anew, empty.
int ZQYRA_SDK_Utils_LogOpenFile(void);
// The default writer: to the console or the file, whichever is set. -1 for a line that was dropped.
int ZQYRA_SDK_Utils_LogWrite2File(uint32_t level, uint32_t colour, const char *format, va_list args);
// -1 when the file is still there afterwards.
int ZQYRA_SDK_Utils_LogRemoveFile(const zqyra_utils_log_state_s *state);
zqyra_utils_log_state_s *ZQYRA_SDK_Utils_LogGetState(void);

}  // extern "C"

namespace yra {

// Where a line is logged from; for helpers that log in the name of their caller.
struct Where {
  const char *function;
  int line;
};

}  // namespace yra

#define YRA_HERE       \
  ::yra::Where {       \
    __func__, __LINE__ \
  }

#define LOG_ERR_AT(where, format, ...)                                                                           \
  ZQYRA_SDK_Utils_Log(ZQYRA_LOG_ERROR, 1, YRA_LOG_TAG "ERROR  (%s|%d): " format, (where).function, (where).line, \
                      ##__VA_ARGS__)
#define LOG_WARN_AT(where, format, ...)                                                                        \
  ZQYRA_SDK_Utils_Log(ZQYRA_LOG_WARN, 8, YRA_LOG_TAG "WARN  (%s|%d): " format, (where).function, (where).line, \
                      ##__VA_ARGS__)
#define LOG_INFO_AT(where, format, ...) \
  ZQYRA_SDK_Utils_Log(ZQYRA_LOG_INFO, 2, YRA_LOG_TAG "(%s):" format, (where).function, ##__VA_ARGS__)

#define LOG_ERR(format, ...) LOG_ERR_AT(YRA_HERE, format, ##__VA_ARGS__)
#define LOG_WARN(format, ...) LOG_WARN_AT(YRA_HERE, format, ##__VA_ARGS__)
#define LOG_INFO(format, ...) LOG_INFO_AT(YRA_HERE, format, ##__VA_ARGS__)
// Debug lines and the rows of debug tables.
#define LOG_TABLE(format, ...) ZQYRA_SDK_Utils_Log(ZQYRA_LOG_DEBUG, 0, YRA_LOG_TAG format, ##__VA_ARGS__)

// The report of a state that the call cannot go on from. It logs and answers with the failure code, so that
// the caller undoes what it had done and writes: return FATAL_REPORT(-1);
#define FATAL_REPORT_AT(where, failure) \
  (ZQYRA_SDK_Utils_Log(ZQYRA_LOG_ERROR, 1, YRA_LOG_TAG "ASSERT (%s|%d)\r\n", (where).function, (where).line), (failure))
#define FATAL_REPORT(failure) FATAL_REPORT_AT(YRA_HERE, failure)
