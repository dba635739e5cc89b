#include "sdk/core/utils_log.h"

#include <errno.h>
#include <time.h>
#include <unistd.h>

#include <cstring>
#include <mutex>

#include "sdk/core/module.h"
#include "sdk/core/osa/osa_mutex.h"
#include "sdk/core/osa/osa_time.h"
#include "sdk/core/stdout_redirect.h"

namespace {

constexpr uint32_t kDefaultFileSize = 0x80000;
constexpr char kFileName[] = "libYraSdk.txt";

constexpr const char *kColours[] = {"\033[m",     "\033[0;32;31m", "\033[0;32;32m", "\033[0;32;34m", "\033[1;30m",
                                    "\033[0;36m", "\033[0;35m",    "\033[0;33m",    "\033[1;33m",    "\033[1;37m"};

zqyra_utils_log_state_s state = {{0},   {1},     ZQYRA_LOG_FULL_TO_CONSOLE,       0,  nullptr,
                                 {0xF}, nullptr, {ZQYRA_SDK_Utils_LogWrite2File}, {}, {}};

// Guards the file, its settings and the message buffer. Never destroyed: modules log until the very end of a stop.
yra::Mutex fileLock;

thread_local bool insideWriter = false;
// The thread's named file, while an application's writer has a line that is in that file already. What the writer logs
// itself must not come between the file's lines.
thread_local FILE *fileOfLine = nullptr;

void buildFileName(const char *basePath, char (&name)[128]) {
  snprintf(name, sizeof name, "%s%s", basePath, kFileName);
}

void switchToConsole() {
  state.toFile = 0;
  state.toConsole = 1;
}

int openFile() {
  char name[128];
  buildFileName(state.basePath, name);
  if (state.file) fclose(state.file);
  state.file = fopen(name, "w+e");
  if (!state.file) {
    printf("ERROR open file: base:%s %s failed!,%s\n", state.basePath, name, strerror(errno));
    return -1;
  }
  printf("open %s ok,fd:%p!\n", name, static_cast<void *>(state.file));
  return 0;
}

// Makes room for more bytes at the position, by the policy for full files. False: the message is dropped.
bool makeRoom(uint64_t &position, uint64_t more) {
  if (position + more <= state.maxSize) return true;
  if (state.fullPolicy == ZQYRA_LOG_FULL_TO_CONSOLE) {
    switchToConsole();
    printf("file full,switch Log to Console!\n");
    return false;
  }
  const bool moved = fseek(state.file, 0, SEEK_SET) == 0;
  printf("file full,switch Log to file head!\n");
  position = 0;
  return moved;
}

size_t formatStamp(char (&stamp)[128]) {
  const time_t now = time(nullptr);
  tm utc{};
  gmtime_r(&now, &utc);
  return snprintf(stamp, sizeof stamp, " %d/%d/%d %d:%d:%d ", utc.tm_year + 1900, utc.tm_mon + 1, utc.tm_mday,
                  utc.tm_hour, utc.tm_min, utc.tm_sec);
}

int writeToFile(const char *format, va_list args) {
  std::lock_guard<yra::Mutex> guard(fileLock);
  if (vsnprintf(state.message, sizeof state.message, format, args) < 0) {
    printf("%s write buf ERROR %s\n", "ZQYRA_SDK_Utils_LogWrite2File", strerror(errno));
  }
  if (!state.basePath[0]) {
    printf("buf=%p logFIleBasePath=%s!\n", static_cast<void *>(state.message), state.basePath);
    return -1;
  }

  const size_t length = strlen(state.message);
  uint64_t position = 0;
  if (!state.file) {
    printf("%llu create fd!\n", static_cast<unsigned long long>(ZQYRA_SDK_Osa_GetCurMsTime64()));
    if (openFile() != 0) return -1;
  } else {
    const long offset = ftell(state.file);
    if (offset < 0) {
      printf("ftell failed,%s\n", strerror(errno));
      return -1;
    }
    position = offset;
    if (!makeRoom(position, length)) return -1;
  }

  char stamp[128];
  const size_t stampLength = formatStamp(stamp);
  if (!makeRoom(position, stampLength)) return -1;
  size_t written = fwrite(stamp, 1, stampLength, state.file);
  if (written < stampLength) printf("write:%zd Bytes, total:%zd Bytes\n", written, stampLength);
  position += stampLength;

  if (!makeRoom(position, length)) return -1;
  written = fwrite(state.message, 1, length, state.file);
  if (written < length) printf("write:%zd Bytes, total:%zdBytes\n", written, length);
  fflush(state.file);
  return 0;
}

int writeToConsole(uint32_t colour, const char *format, va_list args) {
  FILE *const file = yra::LogToFile::ofThisThread();
  FILE *const out = file && file != fileOfLine ? file : stdout;
  flockfile(out);
  if (colour < std::size(kColours)) fputs(kColours[colour], out);
  vfprintf(out, format, args);
  fputs(kColours[0], out);
  funlockfile(out);
  return 0;
}

// The default writer puts a line into the file that the thread has named instead of on the console. An application's
// writer knows nothing of that file, so the line goes there first, and to the writer as well.
int callWriter(uint32_t level, uint32_t colour, const char *format, va_list args) {
  const zqyra_utils_log_write_fn writer = state.writer.load(std::memory_order_acquire);
  FILE *const file = yra::LogToFile::ofThisThread();
  if (writer == ZQYRA_SDK_Utils_LogWrite2File || !(file || yra::StdoutRedirect::inThisThread()))
    return writer(level, colour, format, args);
  va_list copy;
  va_copy(copy, args);
  writeToConsole(colour, format, copy);
  va_end(copy);
  const yra::StdoutRedirect::Pause pause;
  fileOfLine = file;
  const int result = writer(level, colour, format, args);
  fileOfLine = nullptr;
  return result;
}

// Policy and file are tested after the switch, so a refusal leaves the output on the file and later lines try to
// open it themselves.
int switchToFile(const zqyra_utils_log_file_prm_s &prm) {
  std::lock_guard<yra::Mutex> guard(fileLock);
  state.toFile = 1;
  state.toConsole = 0;
  yra::copyName(state.basePath, prm.path);
  state.maxSize = prm.maxSize ? prm.maxSize : kDefaultFileSize;
  if (prm.fullPolicy > ZQYRA_LOG_FULL_WRAP) return -1;
  state.fullPolicy = prm.fullPolicy;
  if (openFile() != 0) return -1;
  printf("Swtich Log to File,size:%d ply:%d!\n", state.maxSize, state.fullPolicy);
  return 0;
}

}  // namespace

int ZQYRA_SDK_Utils_Log(uint32_t level, uint32_t colour, const char *format, ...) {
  if (level > 31 || !(state.mask.load(std::memory_order_relaxed) >> level & 1)) return 0;
  va_list args;
  va_start(args, format);
  int result;
  if (insideWriter) {
    // The application's writer has called something that logs: it must not get that line, or it would never end.
    result = writeToConsole(colour, format, args);
  } else {
    insideWriter = true;
    result = callWriter(level, colour, format, args);
    insideWriter = false;
  }
  va_end(args);
  return result;
}

int ZQYRA_SDK_Utils_LogInit(void) {
  if (!state.lock) {
    zqyra_osa_mutex_prm_s prm{};
    yra::copyName(prm.name, "Module_Log");
    prm.statFlag = 1;
    if (ZQYRA_SDK_Osa_MutexCreate(&state.lock, &prm) != 0) return FATAL_REPORT(-1);
  }
  std::lock_guard<yra::Mutex> guard(fileLock);
  switchToConsole();
  if (state.file) fclose(state.file);
  state.file = nullptr;
  memset(state.basePath, 0, sizeof state.basePath);
  memset(state.message, 0, sizeof state.message);
  return 0;
}

int ZQYRA_SDK_Utils_LogDeInit(void) {
  if (!state.lock) return 0;
  const int status = ZQYRA_SDK_Osa_MutexDelete(state.lock);
  if (status == 0) state.lock = nullptr;
  return status;
}

int ZQYRA_SDK_Utils_LogRegister(const zqyra_utils_log_write_fn *writer) {
  if (!writer || !*writer) {
    LOG_ERR("Invalid params\n");
    return -1;
  }
  state.writer.store(*writer, std::memory_order_release);
  return 0;
}

int ZQYRA_SDK_Utils_LogRestoreWriter(void) {
  state.writer.store(ZQYRA_SDK_Utils_LogWrite2File, std::memory_order_release);
  return 0;
}

int ZQYRA_SDK_Utils_Log2File_init(const zqyra_utils_log_ctrl_s *ctrl) {
  if (!ctrl) return FATAL_REPORT(-1);
  if (ctrl->cmd != ZQYRA_LOG_CTRL_MASK && ctrl->cmd != ZQYRA_LOG_CTRL_OUTPUT) {
    printf("Invalid cmd:0x%x\n", ctrl->cmd);
    return 0;
  }
  if (!ctrl->param) return FATAL_REPORT(-1);
  if (ctrl->cmd == ZQYRA_LOG_CTRL_MASK) {
    const uint32_t mask = *static_cast<const uint32_t *>(ctrl->param);
    LOG_TABLE("Change mask from 0x%x to 0x%x\n", state.mask.load(), mask);
    state.mask = mask;
    return 0;
  }
  const auto &file = *static_cast<const zqyra_utils_log_file_prm_s *>(ctrl->param);
  if (file.mode != 1) {
    switchToConsole();
    printf("Switch Log to Console!\n");
    return 0;
  }
  return switchToFile(file) == 0 ? 0 : FATAL_REPORT(-1);
}

int ZQYRA_SDK_Utils_LogOpenFile(void) {
  std::lock_guard<yra::Mutex> guard(fileLock);
  return openFile();
}

int ZQYRA_SDK_Utils_LogWrite2File(uint32_t, uint32_t colour, const char *format, va_list args) {
  if (state.toConsole == 1) return writeToConsole(colour, format, args);
  return state.toFile == 1 ? writeToFile(format, args) : 0;
}

int ZQYRA_SDK_Utils_LogRemoveFile(const zqyra_utils_log_state_s *from) {
  if (!from) return FATAL_REPORT(-1);
  char name[128];
  buildFileName(from->basePath, name);
  const bool gone = unlink(name) == 0 || errno == ENOENT;
  printf("rm %s\n", name);
  return gone ? 0 : -1;
}

zqyra_utils_log_state_s *ZQYRA_SDK_Utils_LogGetState(void) {
  return &state;
}
