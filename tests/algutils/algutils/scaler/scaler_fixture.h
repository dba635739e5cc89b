// Contexts that free themselves, and the scaler's log.
#pragma once

#include "algutils/include/scaler/scaler.h"
#include "tests/algutils/algutils/scaler/guarded_planes.h"

using Context = std::unique_ptr<scaler_context, yra::scaler::FreedBy<scaler_context_free>>;

// A picture that knows its format and size.
struct Frame : GuardedPlanes {
  // The default seed gives frames of equal format and size equal bytes, gaps included, which
  // equals() relies on.
  Frame(int format_, int width_, int height_, uint32_t seed = 1)
      : GuardedPlanes(format_, width_, height_, seed), format(format_), width(width_), height(height_) {}

  const int format, width, height;
};

// The filter stays the caller's and is not freed with the context.
inline Context contextFor(const Frame &src, const Frame &dst, uint32_t flags, const scaler_filter *filter = nullptr) {
  return Context(scaler_context_create(src.width, src.height, src.format, dst.width, dst.height, dst.format, flags,
                                       filter, nullptr, nullptr));
}

// The rows that were written; -1 without a context.
inline int scale(const Frame &src, const Frame &dst, uint32_t flags, const scaler_filter *filter = nullptr) {
  const Context context = contextFor(src, dst, flags, filter);
  // The whole picture goes in as one slice. A result of 0 differs from -1: there was a context,
  // but it wrote no rows.
  return context ? scaler_scale_slice(context.get(), src.data, src.stride, 0, src.height, dst.data, dst.stride) : -1;
}

// Collects log lines between construction and take(). The callback and the text are static, so use
// one object at a time; text that nobody takes is still there for the next one.
class ScalerLog {
 public:
  ScalerLog() { scaler_log_set_callback(write); }
  ~ScalerLog() { scaler_log_set_callback(scaler_log_discard); }

  std::string take() { return std::exchange(text_, {}); }

 private:
  static void write(void *, int32_t, const char *format, va_list args) {
    char line[256];
    // Longer lines are cut to 255 characters.
    vsnprintf(line, sizeof line, format, args);
    text_ += line;
  }

  static inline std::string text_;
};
