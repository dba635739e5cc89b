// The names of the flags, for programs that show or parse them.
#include "algutils/include/scaler/scaler.h"

namespace {

// A value of 0 marks the entry of the whole group, which gets 0 in the fourth field where the
// single flags get 128. The value is stored as a double, which holds any 32-bit number exactly.
constexpr scaler_option option(const char *name, uint32_t value, const char *help) {
  return {name, help, 0, value ? 128 : 0, static_cast<double>(value), INT32_MIN, INT32_MAX, 0x11, "zq_scaler_flags"};
}

}  // namespace

// The first entry stands for the flag word itself. Its name equals the group name that option puts
// last in each entry, which ties the flags to it; a new flag needs only a line here.
constexpr scaler_option zq_scaler_flags[] = {
    option("zq_scaler_flags", 0, "scaler options"),
    option("zq_fast_bilinear", zq_fast_bilinear, "fast linear"),
    option("zq_bilinear", zq_bilinear, "zq_bilinear"),
    option("zq_bicubic", zq_bicubic, "zq_bicubic"),
    option("zq_raised_cosine", zq_raised_cosine, "zq_raised_cosine"),
    option("zq_nearest", zq_nearest, "nearest sample"),
    option("zq_area", zq_area, "area average"),
    option("zq_cubic_linear", zq_cubic_linear, "cubic luma, linear chroma"),
    option("zq_gauss", zq_gauss, "gaussian"),
    option("zq_sinc", zq_sinc, "zq_sinc"),
    option("zq_lanczos", zq_lanczos, "zq_lanczos"),
    option("zq_spline", zq_spline, "cubic spline"),
    option("zq_verbose", zq_verbose, "verbose"),
    option("zq_even_taps", zq_even_taps, "even tap counts"),
    option("zq_simd_a", zq_simd_a, "vector unit a"),
    option("zq_simd_b", zq_simd_b, "vector unit b"),
    option("zq_simd_c", zq_simd_c, "vector unit c"),
    option("zq_simd_d", zq_simd_d, "vector unit d"),
    option("zq_simd_e", zq_simd_e, "vector unit e"),
    option("zq_wide_chroma_out", zq_wide_chroma_out, "wide chroma out"),
    option("zq_wide_chroma_in", zq_wide_chroma_in, "wide chroma in"),
};

// Holds pointers to the table and to the name function, both of which last as long as the program.
constexpr scaler_option_class scaler_class{"Scaler", scaler_class_name, zq_scaler_flags};

const char *scaler_class_name(void) {
  return "scaler";
}
