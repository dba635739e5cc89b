/*
 * Puts images over the planes of a picture and moves existing images to the memory of another
 * picture. Each public function tests the picture and reads it into PicturePlanes before it
 * touches an image. From there, create makes a matrix for each plane and joins them, while moveTo
 * re-creates the matrices in place and then updates the description. The smart variant moves the
 * image if it can and otherwise replaces it, so the handle may change.
 */
#include "algutils/include/kepo_image.h"
#include "algutils/src/kepo/image_planes.h"
#include "algutils/src/kepo/kepo_image_helper/picture_planes.h"
#include "algutils/src/kepo/plain_functions.h"

namespace {

using yra::Where;

int readPlanes(Where where, const zqyra_pic_tag &picture, yra::PicturePlanes &planes) {
  const uint32_t color_space = picture.image_info.color_space;
  // Tested before the planes are read, so read sees only colour spaces marked as coming from
  // pictures. Others give -1, not the -2 of a failed condition.
  if (!(yra::colorSpace(color_space).picture & yra::kFromPicture)) {
    ALG_LOG_ERR_AT(where, "unknown color_space = %d\n", color_space);
    return -1;
  }
  ALG_CHECK_STATUS(planes.read(where, picture));
  return planes.checkAddresses(where, color_space);
}

yra::ImageShape shapeOf(const zqyra_image_info_tag &info) {
  return {static_cast<int>(info.width), static_cast<int>(info.height), info.color_space,
          yra::imageType(yra::colorSpace(info.color_space))};
}

int create(Where where, kepo_image_t *image, const zqyra_pic_tag &picture, const yra::PicturePlanes &planes,
           uint32_t flag) {
  ALG_CHECK_STATUS(yra::checkFlag(where, flag));
  // Holds the planes until createImage takes them over. If a later plane fails, those already made
  // are freed on return. The three slots bound planes.count.
  std::unique_ptr<SyncMatrix> matrix[3];
  for (int i = 0; i < planes.count; ++i) {
    const yra::PicturePlane &plane = planes.plane[i];
    ALG_CHECK_STATUS(yra::checkAddresses(where, plane.ptr, plane.ptr_HW, flag));
    matrix[i] = SyncMatrix::create(plane.layout, plane.ptr, plane.ptr_HW, flag);
    if (!matrix[i]) return -1;
  }
  return yra::createImage(image, shapeOf(picture.image_info), matrix, planes.count);
}

// The first plane that cannot move to the picture's memory, or -1.
int fixedPlane(const SyncImage &image, const yra::PicturePlanes &planes) {
  for (int i = 0; i < planes.count; ++i) {
    const SyncMatrix *const matrix = image.sync_matrix(i);
    // Plane i of the picture is matched with matrix i of the image, so callers compare the two
    // counts first. Validity is tested before buffer() is called on the matrix.
    if (!SyncMatrix::valid(matrix) || !matrix->buffer().can_take(planes.plane[i].ptr, planes.plane[i].ptr_HW)) return i;
  }
  return -1;
}

int movePlane(SyncImage &image, const yra::PicturePlanes &planes, int i) {
  const yra::PicturePlane &plane = planes.plane[i];
  SyncMatrix *const matrix = image.sync_matrix(i);
  return SyncMatrix::valid(matrix) ? matrix->re_create(plane.layout, plane.ptr, plane.ptr_HW) : -1;
}

int moveTo(SyncImage &image, const zqyra_pic_tag &picture, const yra::PicturePlanes &planes) {
  for (int i = 0; i < planes.count; ++i) ALG_CHECK_STATUS(movePlane(image, planes, i));
  const yra::ImageShape shape = shapeOf(picture.image_info);
  // Comes after the loop, so the new size and colour space are set only once all planes have
  // moved.
  image.describe(shape.width, shape.height, shape.color_space, shape.type);
  return 0;
}

int checkPlaneCount(Where where, int num_matrix, int planes) {
  static constexpr const char *kTexts[] = {"num_matrix == 0", "num_matrix == 1", "num_matrix == 2", "num_matrix == 3"};
  // The plane count is also the index of the text, so it must lie between 0 and 3.
  ALG_CHECK_AT(where, num_matrix == planes, kTexts[planes]);
  return 0;
}

}  // namespace

int KEPO_Image_Create_FromZqyraPicImg(kepo_image_t *image, const zqyra_pic_tag *yra_img, uint32_t flag) {
  ALG_CHECK_TEXT(image != nullptr, "image != NULL");
  *image = nullptr;
  ALG_CHECK_TEXT(yra_img != nullptr, "yra_img != NULL");
  ALG_CHECK_STATUS(yra::checkPicture(YRA_HERE, *yra_img));
  yra::PicturePlanes planes;
  ALG_CHECK_STATUS(readPlanes(YRA_HERE, *yra_img, planes));
  return create(YRA_HERE, image, *yra_img, planes, flag);
}

int KEPO_Image_ReCreate_FromZqyraPicImg(kepo_image_t image, const zqyra_pic_tag *yra_img) {
  ALG_CHECK_TEXT(image != nullptr, "image != NULL");
  ALG_CHECK(KEPO_Image_Is_Valid(image));
  ALG_CHECK_TEXT(yra_img != nullptr, "yra_img != NULL");
  ALG_CHECK_STATUS(yra::checkPicture(YRA_HERE, *yra_img));
  const uint32_t color_space = yra_img->image_info.color_space;
  constexpr uint32_t kLast = 26;  // later codes can only be created
  if (color_space > kLast || !(yra::colorSpace(color_space).picture & yra::kFromPicture)) {
    ALG_LOG_ERR("unknown color_space = %d\n", color_space);
    return -1;
  }
  // Makes sure that the image has a matrix for each plane before fixedPlane and moveTo go through
  // them by index.
  ALG_CHECK_STATUS(checkPlaneCount(YRA_HERE, image->num_matrix(), yra::planeLayout(color_space).planes));
  yra::PicturePlanes planes;
  ALG_CHECK_STATUS(readPlanes(YRA_HERE, *yra_img, planes));
  // All planes move or none: one that will refuse is asked first, and tells why.
  const int fixed = fixedPlane(*image, planes);
  return fixed >= 0 ? movePlane(*image, planes, fixed) : moveTo(*image, *yra_img, planes);
}

int KEPO_Image_SmartCreate_FromZqyraPicImg(kepo_image_t *image, const zqyra_pic_tag *yra_img, uint32_t flag) {
  ALG_CHECK_TEXT(image != nullptr, "image != NULL");
  ALG_CHECK_TEXT(yra_img != nullptr, "yra_img != NULL");
  // The old handle is read here, so *image must be null or a handle before the call. The flag
  // matters only where a new image is made.
  if (!*image) return KEPO_Image_Create_FromZqyraPicImg(image, yra_img, flag);
  ALG_CHECK_TEXT(KEPO_Image_Is_Valid(*image), "KEPO_Image_Is_Valid(image)");
  ALG_CHECK_STATUS(yra::checkPicture(YRA_HERE, *yra_img));
  yra::PicturePlanes planes;
  ALG_CHECK_STATUS(readPlanes(YRA_HERE, *yra_img, planes));
  // The count is compared first because fixedPlane asks the image for as many matrices as the
  // picture has planes.
  if ((*image)->num_matrix() == planes.count && fixedPlane(**image, planes) < 0)
    return moveTo(**image, *yra_img, planes);

  // The stream has changed to other planes or another kind of memory.
  kepo_image_t other = nullptr;
  // The replacement is built beside the old image: if this fails, *image still holds the old one,
  // unchanged.
  ALG_CHECK_STATUS(create(YRA_HERE, &other, *yra_img, planes, flag));
  other->set_user_data((*image)->user_data());
  // Other copies of the old handle dangle from here on; callers have to go on with the one written
  // back.
  delete *image;
  *image = other;
  return 0;
}
