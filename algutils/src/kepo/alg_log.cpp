#include "algutils/include/alg_log.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <mutex>
#include <new>

#include "sdk/core/sync.h"

namespace {

constexpr char kOwnModule[] = "Vorpane";
constexpr size_t kLineSize = 4096;
constexpr size_t kPathTail = 50;

struct Module {
  char *tag;
  std::atomic<uint32_t> level;
  std::atomic<Module *> next;
};

// Modules are only added, each when it is complete, and never removed, so that readers need no lock.
struct LogRegistry {
  std::atomic<uint32_t> defaultLevel{3};
  std::atomic<Module *> first{nullptr};
  yra::Mutex lock;
};

Module *find(const LogRegistry &registry, const char *module) {
  Module *node = registry.first.load(std::memory_order_acquire);
  while (node && strcmp(node->tag, module) != 0) node = node->next.load(std::memory_order_acquire);
  return node;
}

uint32_t log_registry_get_level(const LogRegistry &registry, const char *module) {
  const Module *const node = strcmp(module, kOwnModule) != 0 ? find(registry, module) : nullptr;
  return node ? node->level : registry.defaultLevel;
}

uint32_t log_registry_set_level(LogRegistry &registry, const char *module, uint32_t level) {
  if (!strcmp(module, kOwnModule)) return registry.defaultLevel.exchange(level);
  const std::lock_guard<yra::Mutex> guard(registry.lock);
  if (Module *const node = find(registry, module)) return node->level.exchange(level);

  std::atomic<Module *> *end = &registry.first;
  while (Module *const node = *end) end = &node->next;
  char *const tag = strdup(module);
  Module *const node = tag ? new (std::nothrow) Module{tag, {level}, {nullptr}} : nullptr;
  if (node) {
    end->store(node, std::memory_order_release);
  } else {
    free(tag);
  }
  return registry.defaultLevel;
}

LogRegistry registry;

// Every output that was ever registered stays for good, since another thread may be about to call
// one that has just been replaced. Registering an old one again adds nothing.
class Outputs {
 public:
  const zqyra_alg_log_output_s &current() const { return *current_.load(std::memory_order_acquire); }

  void install(const zqyra_alg_log_output_s &output) {
    const std::lock_guard<yra::Mutex> guard(lock_);
    Node *node = first_;
    while (node && (node->pair.output != output.output || node->pair.context != output.context)) node = node->next;
    if (!node) {
      node = new (std::nothrow) Node{output, first_};
      if (!node) return;
      first_ = node;
    }
    current_.store(&node->pair, std::memory_order_release);
  }

 private:
  struct Node {
    zqyra_alg_log_output_s pair;
    Node *next;
  };

  static constexpr zqyra_alg_log_output_s kDefault{ZQYRA_ALG_Log_DefaultOutput, nullptr};
  std::atomic<const zqyra_alg_log_output_s *> current_{&kDefault};
  yra::Mutex lock_;
  Node *first_ = nullptr;
};

Outputs outputs;

const char *colourOf(const char *level) {
  if (!strcmp(level, "Fatal") || !strcmp(level, "Error")) return "\033[1;31m";
  if (!strcmp(level, "Warning")) return "\033[1;33m";
  return "\033[1;32m";
}

// Moves every letter on in the alphabet by a distance that depends on the module.
void scramble(char *text, const char *module) {
  unsigned distance = 0;
  for (const char *c = module; *c; ++c) distance = distance * 31 + static_cast<unsigned char>(*c);
  distance = distance % 25 + 1;
  for (; *text; ++text) {
    const char first = *text >= 'a' ? 'a' : 'A';
    if (*text >= first && *text < first + 26) *text = static_cast<char>(first + (*text - first + distance) % 26);
  }
}

// The end of a line after a print at `at`, which may have been cut.
size_t endAfter(size_t at, int printed) {
  return std::min(at + std::max(printed, 0), kLineSize - 1);
}

// Returns the prefix's length. A level name that begins with '_' hides where the line comes from.
size_t printPrefix(char *line, const char *module, const char *level, const char *file, int number,
                   const char *function) {
  const bool hidden = level[0] == '_';
  if (hidden) ++level;
  const size_t pathLength = strlen(file);
  if (pathLength > kPathTail) file += pathLength - kPathTail;

  const size_t place = endAfter(0, snprintf(line, kLineSize, "[%s%s %7s\033[0m][", colourOf(level), module, level));
  const size_t end = endAfter(place, snprintf(line + place, kLineSize - place, "%s%s:%d in %s] ",
                                              hidden ? "~#~" : "...", file, number, function));
  if (hidden) scramble(line + place, module);
  return end;
}

__attribute__((format(printf, 2, 3))) void emit(const zqyra_alg_log_output_s &output, const char *format, ...) {
  va_list args;
  va_start(args, format);
  output.output(output.context, 0, format, args);
  va_end(args);
}

}  // namespace

uint32_t ZQYRA_ALG_Log_GetLevel(void) {
  return registry.defaultLevel.load(std::memory_order_relaxed);
}

uint32_t ZQYRA_ALG_Log_GetModuleLevel(const char *module) {
  return log_registry_get_level(registry, module);
}

uint32_t ZQYRA_ALG_Log_SetModuleLevel(const char *module, uint32_t level) {
  return log_registry_set_level(registry, module, level);
}

int ZQYRA_ALG_Log_Print(const char *module, const char *level, const char *file, int line, const char *function,
                        const char *format, ...) {
  char text[kLineSize];
  const size_t prefix = printPrefix(text, module, level, file, line, function);
  va_list args;
  va_start(args, format);
  const int printed = vsnprintf(text + prefix, sizeof text - prefix, format, args);
  va_end(args);
  if (printed > 0) emit(outputs.current(), "%s", text);
  return 0;
}

void ZQYRA_ALG_Log_RegOutput(const zqyra_alg_log_output_s *output) {
  outputs.install(
      {output && output->output ? output->output : ZQYRA_ALG_Log_DefaultOutput, output ? output->context : nullptr});
}

int ZQYRA_ALG_Log_Output(void *context, int value, const char *format, ...) {
  va_list args;
  va_start(args, format);
  const int result = outputs.current().output(context, value, format, args);
  va_end(args);
  return result;
}

int ZQYRA_ALG_Log_DefaultOutput(void *, int, const char *format, va_list args) {
  return vfprintf(stdout, format, args);
}

int yra::badParameter(const char *module, const char *file, int line, const char *function, const char *condition) {
  if (ZQYRA_ALG_Log_GetModuleLevel(module) >= ZQYRA_ALG_LOG_ERROR) {
    ZQYRA_ALG_Log_Print(module, "Error", file, line, function, "check parameter \"%s\" failed!\n", condition);
  }
  return -2;
}
