// Dewarp maps against the geometry of a lens in floating point, and images through them.
#include <cmath>

#include "tests/algutils/algutils/color/test_image.h"
#include "tests/algutils/algutils/tensor_fixture.h"

namespace {

using Point = zqyra_alg_utils_point2f_tag;
using Lens = zqyra_alg_utils_dewarp_general_param_tag;
using Wall = zqyra_alg_utils_dewarp_wall_180_param_tag;
using View = zqyra_alg_utils_dewarp_part_param_tag;
using Distortion = zqyra_alg_utils_dewarp_two_iter_opt_param_tag;

constexpr double kDegree = M_PI / 180;
// The ratios are in 1024ths, so the leading pair means one to one. Radius 480 around the centre
// (500, 500) leaves a margin of 20 pixels on each side of the default source of 1000 by 1000.
constexpr Lens kLens{1024, 1024, 480, 500, 500, 0, {}};

// Where a ray lands in the picture of an equidistant lens that looks along z.
Point project(const Lens &lens, double x, double y, double z) {
  // The distance from the centre grows linearly with the angle off the axis and equals the radius
  // at 90 degrees, so a ray at 45 degrees lands 240 pixels out with kLens. atan2 keeps this right
  // for a negative z, where the arctangent of a quotient would not.
  const double r = lens.radius * std::atan2(std::hypot(x, y), z) / (90 * kDegree);
  const double azimuth = std::atan2(y, x) + lens.lens_rotate * kDegree;
  // The ratio scales the centre together with the offset: a centre x of 700 at a ratio of 512 lies
  // at 350 in the source.
  return {static_cast<float>((lens.center_x + r * std::cos(azimuth)) * lens.widthDistortionRatio / 1024),
          static_cast<float>((lens.center_y + r * std::sin(azimuth)) * lens.heightDistortionRatio / 1024)};
}

// Holds one map at a time: create() sizes it, update() fills it from a record, at() and set()
// reach single entries, and largestError() compares it with a formula. The destructor releases the
// map, so a test that ends early at an ASSERT does not leak it.
struct Dewarp : TensorFixture {
  ~Dewarp() override { destroy(); }
  // The pointer is nulled as it is handed over, so a later call, from create() or the destructor,
  // cannot destroy the same map twice.
  void destroy() { EXPECT_EQ(map ? ZQYRA_ALG_Utils_DestroyDewarpMap(std::exchange(map, nullptr)) : 0, 0); }

  // Destroys the previous map first, which lets tests call this in a loop. A failed ASSERT_EQ
  // returns from this function alone, and width and height then keep their old values.
  void create(uint32_t w, uint32_t h, uint32_t srcWidth = 1000, uint32_t srcHeight = 1000,
              uint32_t space = KEPO_YRA_COLORSPACE_YUV420SP) {
    destroy();
    const zqyra_alg_utils_dewarp_create_param_tag param{w, h, srcWidth, srcHeight, space, 0, {}};
    ASSERT_EQ(ZQYRA_ALG_Utils_CreateDewarpMap(handle, &map, &param), 0);
    width = w, height = h;
  }

  // Of the whole map, unless a rectangle is given.
  template <class Record>
  int update(uint32_t mode, Record record, kepo_matrix_t *outline = nullptr, const zqyra_rect_tag *rect = nullptr) {
    // Modes numbered above ZQYRA_DEWARP_RESET take a lower right corner that is still inside the
    // map, the others one that lies just past it. For a map 1000 wide the corner is therefore 999
    // or 1000.
    const int last = mode > ZQYRA_DEWARP_RESET;
    const zqyra_rect_tag whole{{0, 0}, {static_cast<int16_t>(width - last), static_cast<int16_t>(height - last)}};
    // A resize goes through with a null rectangle; any other mode gets the whole map by default.
    if (!rect && mode != ZQYRA_DEWARP_RESIZE) rect = &whole;
    return ZQYRA_ALG_Utils_UpdateDewarpMap(map, mode, rect, &record, outline);
  }

  Point at(int x, int y) const {
    const KEPO_Point_t in{x, y};
    // Starting from -1 keeps a failed read from passing for an entry of 0, which several tests
    // expect.
    Point out{-1, -1};
    EXPECT_EQ(ZQYRA_ALG_Utils_GetDewarpMapPoint(map, &in, 1, &out), 0);
    return out;
  }
  // Hands the status back unchecked, because some callers expect a refusal and others combine
  // several statuses.
  int set(int x, int y, Point position) {
    const KEPO_Point_t in{x, y};
    return ZQYRA_ALG_Utils_SetDewarpMapPoint(map, &in, &position, 1);
  }

  // In source pixels, over every seventh row and column and the last ones.
  template <class Expected>
  double largestError(const Expected &expected) const {
    double largest = 0;
    // Starting at the remainder makes steps of seven end exactly on the last row: a height of 300
    // gives 5, 12 and so on up to 299. The columns work the same way.
    for (int y = (height - 1) % 7; y < height; y += 7) {
      for (int x = (width - 1) % 7; x < width; x += 7) {
        const Point is = at(x, y), should = expected(x, y);
        largest = std::max<double>(largest, std::hypot(is.x - should.x, is.y - should.y));
      }
    }
    return largest;
  }

  DewarpMapHandle *map = nullptr;
  // Size of the map, that is of the corrected picture and not of the source.
  int width = 0, height = 0;
};

TEST_F(Dewarp, PanoramasSweepAroundTheAxis) {
  const struct {
    uint32_t mode;
    int strips;
    // All in degrees. A strip runs linearly from the first angle off the axis in its top row to
    // the second in its bottom row, and a negative sweep turns the other way.
    double offAxisAtTop, offAxisAtBottom, firstAzimuth, sweep;
  } rows[] = {{1, 1, 90, 13, 0, 360}, {2, 1, 13, 90, 180, -360}, {4, 2, 90, 13, 0, 180}, {5, 2, 13, 90, 90, -180}};
  // The last lens is wider than 16 bits of eighths can hold.
  for (const Lens &lens : {kLens, Lens{512, 768, 480, 700, 600, 30, {}}, Lens{128, 128, 3800, 4000, 4000, 0, {}}}) {
    // A ratio of 128 is an eighth, so the far rim of the last lens, at 4000 + 3800 = 7800, still
    // falls at 975 inside the source.
    for (const auto &row : rows) {
      // With 361 columns a full sweep moves one degree per column and the last column meets the
      // first again; 120 rows split evenly into two strips of 60.
      create(361, 120);
      ASSERT_EQ(update(row.mode, lens), 0);
      const int stripRows = height / row.strips;
      const auto expected = [&](int x, int y) {
        const double down = y % stripRows / (stripRows - 1.0);
        const double offAxis = (row.offAxisAtTop + down * (row.offAxisAtBottom - row.offAxisAtTop)) * kDegree;
        // The lower strip continues half a turn further on. In mode 5 the upper one goes from 90
        // to -90 degrees and the lower one from 270 to 90.
        const double azimuth = (row.firstAzimuth + (y >= stripRows) * 180 + row.sweep * x / (width - 1)) * kDegree;
        return project(lens, std::sin(offAxis) * std::cos(azimuth), std::sin(offAxis) * std::sin(azimuth),
                       std::cos(offAxis));
      };
      EXPECT_LT(largestError(expected), 1) << "mode " << row.mode << ", radius " << lens.radius;
    }
  }
}

// Neither size is a multiple of its grid's cells, so a squeezed last cell would show.
TEST_F(Dewarp, WallViewsReachTheirAngles) {
  for (const auto &[w, h] : {std::pair(644, 300), std::pair(1900, 1080)}) {
    for (const uint32_t mode : {ZQYRA_DEWARP_WALL_180, ZQYRA_DEWARP_WALL_180_SINE}) {
      create(w, h);
      ASSERT_EQ(update(mode, Wall{kLens, 40, 130, {}}), 0);
      const auto expected = [&](int x, int y) {
        // The wall's limits of 40 and 130 degrees are counted from the vertical, so less 90 they
        // give elevations from -50 in the top row to 40 in the bottom row. The azimuth falls from
        // 180 at the left to 0 at the right.
        const double azimuth = (180 - 180.0 * x / (width - 1)) * kDegree,
                     elevation = (90.0 * y / (height - 1) - 50) * kDegree;
        // With z = 0 the ray lands on the rim, which yields just the direction from the centre.
        // The share then pulls the point inwards by the true angle off the axis over 90 degrees:
        // straight ahead, at azimuth 90 and elevation 0, it is 0 and the point is the centre.
        Point p = project(kLens, std::cos(azimuth), std::tan(elevation), 0);
        const double share = std::acos(std::sin(azimuth) * std::cos(elevation)) / (90 * kDegree);
        p = {static_cast<float>(500 + (p.x - 500) * share), static_cast<float>(500 + (p.y - 500) * share)};
        // In this mode the source row depends on the elevation alone, so a row of the view stays
        // level in the source. The top row, at -50 degrees, reads near 500 - 480 * 0.766 = 132.
        if (mode == ZQYRA_DEWARP_WALL_180_SINE) p.y = 500 + 480 * std::sin(elevation);
        return p;
      };
      EXPECT_LT(largestError(expected), 1.5) << w << ", mode " << mode;
    }
  }
}

// A view that is the pinhole camera's has straight lines and the angles asked for.
TEST_F(Dewarp, PerspectiveViewsAreThoseOfAPinholeCamera) {
  using Vector = std::array<double, 3>;
  const double theta = 50 * kDegree, phi = 120 * kDegree;
  const double st = std::sin(theta), ct = std::cos(theta), sp = std::sin(phi), cp = std::cos(phi);
  // a and b make (0, a, b) a unit vector at right angles to forward, with no x component. The norm
  // would vanish for a view straight along x, which these angles stay clear of.
  const double norm = std::hypot(ct, st * sp), a = -ct / norm, b = st * sp / norm;
  const Vector forward{cp * st, sp * st, ct};
  // Each left vector is the cross product of its up vector and forward. The second up vector is
  // the derivative of forward by theta, so it points towards the rim; the third pair is the second
  // turned by 180 degrees.
  const Vector left[] = {{ct * a - st * sp * b, st * cp * b, -st * cp * a}, {sp, -cp, 0}, {-sp, cp, 0}};
  const Vector up[] = {{0, a, b}, {cp * ct, sp * ct, -st}, {-cp * ct, -sp * ct, st}};
  for (int orientation = 0; orientation < 3; ++orientation) {
    for (const int zoom : {1, 3}) {
      create(403, 301);
      ASSERT_EQ(update(ZQYRA_DEWARP_PTZ_UPRIGHT + orientation, View{kLens, 480 * zoom, 120, 50, 60, 40, {}}), 0);
      const auto expected = [&](int x, int y) {
        // The division is by the width and not by width - 1, so column 0 lies at the full half
        // angle and the last column stops just short of it on the other side.
        const double across = std::tan(30 * kDegree) * (1 - 2.0 * x / width);
        const double down = std::tan(20 * kDegree) * (1 - 2.0 * y / height);
        Vector ray;
        // Zoom lengthens the forward part only, which divides the tangents: at zoom 3 the left
        // edge is atan(0.577 / 3), about 10.9 degrees out instead of 30. The ray needs no unit
        // length, as project() uses nothing but its direction.
        for (int k = 0; k < 3; ++k)
          ray[k] = zoom * forward[k] + across * left[orientation][k] + down * up[orientation][k];
        return project(kLens, ray[0], ray[1], ray[2]);
      };
      EXPECT_LT(largestError(expected), 1.2) << "orientation " << orientation << ", zoom " << zoom;
    }
  }
}

// On the axis the azimuth is undefined and swings through all directions within a few pixels, so
// interpolating angles there would bend the picture. With phi 90 and theta 0 the view's left and
// up are simply x and y.
TEST_F(Dewarp, AViewAlongTheAxisHasNoKinkInItsMiddle) {
  create(400, 400);
  ASSERT_EQ(update(ZQYRA_DEWARP_PTZ_RIM_UP, View{kLens, 480, 90, 0, 20, 20, {}}), 0);
  const double side = std::tan(10 * kDegree);
  EXPECT_LT(
      largestError([&](int x, int y) { return project(kLens, side * (1 - x / 200.0), side * (1 - y / 200.0), 1); }),
      0.6);
}

TEST_F(Dewarp, AViewStaysInItsRectangleAndTellsItsOutline) {
  create(40, 30);
  // The lower right corner is excluded here: the first rectangle covers columns 10 to 30 and rows
  // 5 to 15, the second is just the last entry of the map, and the third has no column at all.
  const zqyra_rect_tag rect{{10, 5}, {31, 16}}, pixel{{39, 29}, {40, 30}}, empty{{3, 3}, {3, 9}};
  const View view{kLens, 480, 0, 30, 40, 40, {}};
  yra::OwnedMatrix outline;
  ASSERT_EQ(update(7, view, outline.slot(), &rect), 0);
  for (const auto &[x, y] : {std::pair(9, 5), std::pair(31, 5), std::pair(10, 4), std::pair(10, 16)})
    EXPECT_EQ(at(x, y).x, 0);
  const auto points = yra::readView<uint16_t>(outline);
  // The 11 rows come first, four numbers for the two ends of each, and then the 21 columns. Record
  // 10 is thus the last row, 11 the first column and 12 the second.
  ASSERT_EQ(points.size(0), 4 * (21 + 11));
  EXPECT_EQ(*points.at(4 * 10 + 2), static_cast<int>(at(30, 15).x));  // the right end of the last row
  EXPECT_EQ(*points.at(4 * 12 + 1), static_cast<int>(at(11, 5).y));   // the top of the second column
  // The matrix was sized for the rectangle, with 128 numbers, while the whole map would need 4 *
  // (40 + 30) = 280.
  EXPECT_EQ(refusal(update(7, view, outline.slot())), "mat_size >= size");

  EXPECT_EQ(update(7, view, nullptr, &pixel), 0);
  EXPECT_GT(at(39, 29).x, 500);
  // An empty rectangle makes a view fail, whereas a panorama reports success.
  EXPECT_EQ(update(7, view, nullptr, &empty), -1);
  EXPECT_EQ(update(1, kLens, nullptr, &empty), 0);
  // Called directly because a reset takes no record, and update() would pass one.
  EXPECT_EQ(ZQYRA_ALG_Utils_UpdateDewarpMap(map, ZQYRA_DEWARP_RESET, nullptr, nullptr, nullptr), 0);
  EXPECT_EQ(at(10, 5).x, 0);
}

TEST_F(Dewarp, PanoramasTurn) {
  const struct {
    uint32_t mode;
    float degree;
    const char *rows;
  } cases[] = {{10, 0, "abcd efgh ijkl "},
               {10, 90, "dabc hefg lijk "},
               {9, 45, "habc defg hijk "},
               {9, 180, "efgh abcd efgh "},
               {9, 270, "cdef ghab klef "}};
  // Four columns are a full turn in mode 10, so 90 degrees shift by one. In mode 9 they are half a
  // turn, 45 degrees shift by one, and what leaves a row enters the row one strip away. A strip
  // here is 3 / 2 = 1 row, so the odd third row borrows from the second as it was before the turn.
  for (const auto &[mode, degree, expected] : cases) {
    create(4, 3);
    // The letters serve as x positions, 97 to 108, which lie well inside the source and can be
    // read back as text.
    for (int i = 0; i < 12; ++i) set(i % 4, i / 4, {static_cast<float>('a' + i), 0});
    ASSERT_EQ(update(mode, zqyra_alg_utils_dewarp_rotate_param_tag{degree, {}}), 0);
    std::string rows;
    for (int i = 0; i < 12; ++i) rows += static_cast<char>(at(i % 4, i / 4).x) + std::string(i % 4 == 3, ' ');
    EXPECT_EQ(rows, expected);
  }
}

// The model leads from the source to the corrected picture, and the map must lead back.
TEST_F(Dewarp, RadialDistortionIsUndone) {
  const struct {
    uint32_t model, count;
    float a[3];
  } rows[] = {{0, 2, {1, 8e-6f}}, {0, 3, {0.9f, 5e-6f, 1e-10f}}, {1, 2, {1.2f, -6e-6f}}, {1, 3, {1, -4e-6f, -5e-11f}}};
  create(320, 200, 320, 200);
  for (const auto &[model, count, a] : rows) {
    // The bindings are captured through initialisers, since a lambda could not capture structured
    // bindings directly before C++20. Model 1 divides by the polynomial that model 0 multiplies
    // by.
    const auto stretch = [&, model = model, a = a](double r) {
      const double lens = a[0] + a[1] * r * r + a[2] * r * r * r * r;
      return model == 0 ? lens : 1 / lens;
    };
    ASSERT_EQ(update(12, Distortion{160, 100, 2, model, a, count, {}}), 0);
    for (const auto &[x, y] : {std::pair(160, 100), std::pair(10, 10), std::pair(300, 120), std::pair(170, 190)}) {
      const Point p = at(x, y);
      // Dividing by the stretch at 100 keeps the circle of that radius in place. In the first case
      // the stretch there is 1 + 8e-6 * 10000 = 1.08, so the picture shrinks by that factor near
      // the centre.
      const double factor = stretch(std::hypot(p.x - 160, p.y - 100)) / stretch(100);
      EXPECT_NEAR(160 + (p.x - 160) * factor, x, 0.3) << model << " " << count;
      EXPECT_NEAR(100 + (p.y - 100) * factor, y, 0.3) << model << " " << count;
    }
  }
  // The constant set has zeros after its first term, so nothing depends on the radius, whatever
  // the count says. The negative one reaches zero at a radius of about 32, inside the picture,
  // where model 1 would divide by zero.
  const float constant[] = {1, 0, 0}, folding[] = {1, 1e-4f}, negative[] = {1, -1e-3f};
  EXPECT_EQ(update(12, Distortion{160, 100, 0, 0, constant, 3, {}}), -1);
  EXPECT_TRUE(logged("Na < 2\n"));
  EXPECT_EQ(update(12, Distortion{160, 100, 0, 1, constant, 2, {}}), -1);
  EXPECT_TRUE(logged("build_l1r_quotient_vector failed\n"));
  EXPECT_EQ(refusal(update(12, Distortion{160, 100, 0, 1, negative, 2, {}})), "l1r_size <= src_size");
  EXPECT_EQ(update(12, Distortion{0, 0, 0, 0, folding, 2, {}}), -2);
  ASSERT_EQ(update(12, Distortion{160, 100, 7, 0, folding, 2, {}}), 0);
  EXPECT_EQ(largestError([](int, int) { return Point{160, 100}; }), 0);
}

TEST_F(Dewarp, ACalibratedFisheyeBecomesAPinholeCamera) {
  create(200, 160, 200, 160);
  const Tensor K({3, 3}, {70, 0, 100, 0, 60, 80, 0, 0, 1}), P({3, 3}, {50, 0, 90, 0, 50, 70, 0, 0, 1});
  const Tensor R({3, 3}, {0, -1, 0, 1, 0, 0, 0, 0, 1}), D({4, 1}, {0.1f, -0.02f, 0, 0.001f});
  ASSERT_EQ(update(13, zqyra_alg_utils_dewarp_fisheye_rsp_param_tag{K, D, R, P, {}}), 0);
  const auto expected = [](int x, int y) {
    // A pixel becomes a ray through P and then goes through the inverse of R, which for a rotation
    // is its transpose: (X, Y) turns into (Y, -X). Applying R itself would flip both signs.
    const double a = (y - 70) / 50.0, b = (90 - x) / 50.0, r = std::hypot(a, b), t = std::atan(r);
    // The angle's polynomial has odd powers, and the zero third coefficient drops the seventh. At
    // r = 0 the quotient would be 0 / 0, so its limit of 1 stands in.
    const double f = r == 0 ? 1 : (t + 0.1 * std::pow(t, 3) - 0.02 * std::pow(t, 5) + 0.001 * std::pow(t, 9)) / r;
    return Point{static_cast<float>(100 + 70 * a * f), static_cast<float>(80 + 60 * b * f)};
  };
  EXPECT_LT(largestError(expected), 0.18);
}

TEST_F(Dewarp, AViewIsCutFromAnEquirectangularPanorama) {
  create(100, 100, 1000, 1000);
  // The source is a window of the 3601 by 1801 panorama that begins at (1500, 400). The view is 90
  // by 60 degrees around longitude 20, so its middle is at (180 + 20) * 10 = 2000 and its left
  // edge 45 degrees before that.
  zqyra_alg_utils_dewarp_equirectangular_param_tag view{3601, 1801, 1500, 400, 90, 60, 20, 0, {}};
  ASSERT_EQ(update(15, view), 0);  // A degree is ten pixels.
  EXPECT_NEAR(at(50, 50).x, 2000 - 1500, 0.2);
  EXPECT_NEAR(at(0, 50).x, 1550 - 1500, 0.2);
  EXPECT_NEAR(at(50, 0).y, 600 - 400, 0.2);

  view.view_mode = 2, view.offset_y = 0;
  ASSERT_EQ(update(15, view), 0);
  // This mode looks at the pole in row 0. Column 75 is halfway from the middle to the edge at 45
  // degrees, so its tangent is 0.5 and the row is about 265.7.
  EXPECT_NEAR(at(75, 50).y, std::atan(0.5) / kDegree * 10, 0.2);
  EXPECT_EQ(at(0, 50).x, 0);  // Beyond the part that the source shows.
  view.view_mode = -1;
  EXPECT_EQ(update(15, view), -2);
}

TEST_F(Dewarp, ImagesAreBlendedInEighths) {
  Bytes luma(8 * 6);
  // Luma is 8x + 32y, so an eighth of a pixel is worth exactly 1 across and 4 down and the blend
  // leaves no rounding.
  for (size_t i = 0; i < luma.size(); ++i) luma[i] = i % 8 * 8 + i / 8 * 32;
  for (const int space : {KEPO_YRA_COLORSPACE_YUV420, KEPO_YRA_COLORSPACE_YUV420SP}) {
    const bool planar = space == KEPO_YRA_COLORSPACE_YUV420;
    create(4, 4, 8, 6, space);
    TestImage src(space, 8, 6, {16, 16}), dst(space, 4, 2);
    src.fill({luma, {0, 8, 16, 24, 80, 88, 96, 104, 160, 168, 176, 184}, {9}});
    // Positions are cut down to eighths, so 5.9 becomes 5.875 and 3.3 becomes 3.25, which gives 47
    // + 104 below. The x of -4 is raised to 0, and entries that are not set read the source's
    // first pixel.
    ASSERT_EQ(set(0, 0, {2.5f, 1.5f}) | set(1, 0, {5.9f, 3.3f}) | set(2, 0, {2.25f, 2.5f}) | set(3, 1, {-4, 1}), 0);
    EXPECT_EQ(at(1, 0).x, 5.875f);
    ASSERT_EQ(ZQYRA_ALG_Utils_ImageDewarpProcess(map, src.list(), 1, dst.list()), 0);
    EXPECT_EQ(dst.plane(0), (Bytes{20 + 48, 47 + 104, 18 + 80, 0, 0, 0, 0, 32}));
    // From an even row of luma, planar chroma does not blend downwards.
    EXPECT_EQ(dst.plane(1), (planar ? Bytes{12 + 40, 90} : Bytes{16, 24, 176, 184}));
    expectNoAllocationOnceWarm([&] { return ZQYRA_ALG_Utils_ImageDewarpProcess(map, src.list(), 1, dst.list()); });
  }
}

TEST_F(Dewarp, AResizedMapServesSmallerImagesUntilTheNextUpdate) {
  using Sizes = zqyra_alg_utils_dewarp_resize_param_tag;
  create(40, 40, 40, 40, KEPO_YRA_COLORSPACE_YUV420);
  // Mirrors the columns, from 37.9 down to 2.8. The largest value stays just below 38, as a
  // position must be less than the source size minus 2.
  for (int i = 0; i < 40 * 40; ++i) set(i % 40, i / 40, {37.9f - i % 40 * 0.9f, 37.9f});
  TestImage tiny(KEPO_YRA_COLORSPACE_YUV420, 2, 2), half(KEPO_YRA_COLORSPACE_YUV420, 20, 20),
      full(KEPO_YRA_COLORSPACE_YUV420, 40, 40);
  TestImage dst(KEPO_YRA_COLORSPACE_YUV420, 20, 20);
  const auto process = [&](TestImage &src) {
    return ZQYRA_ALG_Utils_ImageDewarpProcess(map, src.list(), 1, dst.list());
  };
  Bytes ramp(20);
  for (int x = 0; x < 20; ++x) ramp[x] = 8 * x;
  half.fill({ramp, {1}, {2}});
  ASSERT_EQ(update(14, Sizes{20, 20, 20, 20, {}}), 0);
  ASSERT_EQ(process(half), 0);
  // A destination column covers map columns 2x and 2x + 1, whose mean is 2x + 0.5. The position is
  // halved for the smaller source and multiplied by the ramp's 8 per column.
  for (int x = 0; x < 20; ++x) EXPECT_NEAR(dst.pixel(0, x, 9)[0], 8 * (37.9 - (2 * x + 0.5) * 0.9) / 2, 1.5);
  EXPECT_EQ(update(14, Sizes{20, 20, 1, 20, {}}), -1);
  EXPECT_EQ(refusal(process(full)), "y_width == mapHandle->src_width");

  // The entries now name the last column and row, which have no neighbours.
  tiny.fill({{10, 20, 30, 40}, {1}, {2}});
  // 37.9 * 2 / 40 is 1.895, between column 1 and a column 2 that does not exist, so the pixel must
  // be the bottom right one, 40, unblended.
  ASSERT_EQ(update(14, Sizes{2, 2, 40, 40, {}}), 0);
  ASSERT_EQ(process(tiny), 0);
  EXPECT_EQ(dst.pixel(0, 0, 0), Bytes{40});
  EXPECT_TRUE(dst.repeats(2, {2}));

  ASSERT_EQ(update(1, Lens{1024, 1024, 18, 20, 20, 0, {}}), 0);
  EXPECT_EQ(process(full), 0);
  EXPECT_EQ(refusal(ZQYRA_ALG_Utils_ImageDewarpProcess(map, full.list(), 1, full.list())), "src != dst");
}

TEST_F(Dewarp, Refusals) {
  zqyra_alg_utils_dewarp_create_param_tag param{0, 4, 4, 4, KEPO_YRA_COLORSPACE_YUV420, 0, {}};
  EXPECT_EQ(ZQYRA_ALG_Utils_CreateDewarpMap(handle, &map, &param), -2);
  param.dst_width = 4, param.src_width = 8193;
  EXPECT_EQ(ZQYRA_ALG_Utils_CreateDewarpMap(handle, &map, &param), -2);
  param.src_width = 4;
  // The parameters are valid from here on, so the -1 comes from the injected failure. The reset
  // has to precede create(), which asserts success.
  nvt_host::failCalls(nullptr, 0, UINT32_MAX);
  EXPECT_EQ(ZQYRA_ALG_Utils_CreateDewarpMap(handle, &map, &param), -1);
  nvt_host::reset();

  create(1000, 20, 1000, 20);
  const zqyra_rect_tag toTheEnd{{0, 0}, {1000, 20}}, inner{{1, 0}, {9, 9}};
  const float a[] = {1, 1e-7f};
  const Distortion distortion{5, 5, 0, 0, a, 2, {}};
  // The inner rectangle of 8 by 9 needs 4 * 17 = 68 numbers, so 100 are enough and the outline
  // fails on its type alone.
  const Tensor floats({100}, KEPO_MATRIX_32F);
  kepo_matrix_t outline = floats;
  const Lens lens{1024, 1024, 9, 10, 10, 0, {}};
  log.take();
  EXPECT_EQ(refusal(update(12, distortion, nullptr, &toTheEnd)), "rect->lr.x < handle_inner->dst_width");
  EXPECT_EQ(refusal(update(12, distortion, nullptr, &inner)), "rect->ul.x == 0 && rect->ul.y == 0");
  EXPECT_EQ(refusal(update(11, lens)), "param == NULL");
  // NaN fails every ordered comparison, so a check written as the accepted range refuses it too.
  EXPECT_EQ(refusal(update(1, Lens{1024, 1024, 9, 10, 10, kNan, {}})),
            "general->lens_rotate >= 0 && general->lens_rotate < 360");
  EXPECT_EQ(refusal(update(1, Lens{1024, 1024, 9, 10, 10, 0, {0, 1}})), "general->reserved[i] == 0");
  EXPECT_EQ(update(3, Wall{kLens, 40, 130, {}}), -2);  // Its centre lies below the source.
  EXPECT_EQ(update(6, View{lens, 9, 0, 0, 9, 9, {}}, &outline, &inner), -2);
  EXPECT_EQ(update(16, lens), -2);
  EXPECT_TRUE(logged("unknown dewarp mode: 16, please check!\n"));
  // 998 is the first refused position for a source 1000 wide. Row -1 below fails against the upper
  // bound because that comparison is unsigned.
  EXPECT_EQ(refusal(set(0, 0, {998, 0})), "pos->x < handle_inner->src_width - 2");
  EXPECT_EQ(refusal(set(0, -1, {0, 0})), "in->y < handle_inner->dst_height");
}

// Whatever is accepted gives entries inside the source, and the sanitisers have nothing to say.
TEST_F(Dewarp, RecordsAtTheEndsOfTheirRanges) {
  // Picks one of its arguments at random. std::array deduces one element type from them, so the
  // arguments of a call must agree in type.
  const auto any = [&](auto... values) { return std::array{values...}[random() % sizeof...(values)]; };
  for (int round = 0; round < 1500; ++round) {
    create(any(1, 2, 3, 9, 33), any(1, 2, 3, 4, 5, 33), 33, 33);
    const Lens lens{
        any(1u, 700u, 1024u), any(1u, 1024u), any(1, 15, INT32_MAX), any(1, 32), 16, any(0.f, 359.99997f), {}};
    // The wide angles stay below 180 degrees, where the tangent of the half angle has no finite
    // value. The hostile ones go only into the distortion record.
    const float wide = any(0.f, 90.f, 178.f, 179.99998f), hostile = any(0.f, 1.f, -1e-3f, 1e30f, kNan, kInfinity);
    const float a[] = {any(1.f, hostile), any(1e-4f, hostile), any(0.f, hostile)};
    // Braced initialisers run from left to right, so the turns of modes 9 and 10 act on entries
    // that the views before them wrote.
    const int statuses[] = {
        update(any(1, 2, 4, 5), lens),
        update(any(0, 3), Wall{lens, any(1e-3f, 89.999f), any(90.001f, 179.999f), {}}),
        update(any(6, 7, 8),
               View{lens, any(1, 15, INT32_MAX), any(0.f, 360.f, 90.f), any(-89.99999f, 0.f), wide, wide, {}}),
        update(any(9, 10), zqyra_alg_utils_dewarp_rotate_param_tag{any(180.f, 180.001f, 359.99997f), {}}),
        update(15,
               zqyra_alg_utils_dewarp_equirectangular_param_tag{
                   any(33, INT32_MAX), 40, 0, 7, wide, wide, -180, any(0, 1, 2), {}}),
    };
    for (const int status : statuses) ASSERT_EQ(status, 0) << log.take();
    // The status is ignored, since hostile numbers may be refused; whatever the map holds
    // afterwards must still lie inside the source.
    update(12, Distortion{any(16.f, hostile), 16, any(0u, 1u, 2u), any(0u, 1u), a, any(2u, 3u), {}});
    const Point p = at(random() % width, random() % height);
    ASSERT_LT(std::max(p.x, p.y), 33);
  }
}

}  // namespace
