/*
 * Checks which address views a caller asks for and writes the planes' addresses in those views
 * into a picture. kViews ties each flag to the buffer's functions and the picture's member, so one
 * loop serves CPU and device. checkAddressFlag has to come first, as fillAddresses writes nothing
 * for a flag that names no view.
 */
#include "algutils/src/kepo/kepo_image_helper/picture_addresses.h"

#include "algutils/include/kepo_image.h"

namespace yra {
namespace {

struct View {
  uint32_t flag;
  void *(SyncBuffer::*address)() const;
  void *(SyncBuffer::*ensure)();
  zqyra_pic_addr_tag zqyra_pic_tag::*addresses;
  const char *failure;
};
constexpr View kViews[] = {
    {KEPO_PIC_ADDR_CPU, &SyncBuffer::ptr, &SyncBuffer::ensure_ptr, &zqyra_pic_tag::buffer_addr1,
     "get vir_addr failed, ptrs is NULL\n"},
    {KEPO_PIC_ADDR_HW, &SyncBuffer::ptr_hw, &SyncBuffer::ensure_ptr_hw, &zqyra_pic_tag::buffer_addr2,
     "get phy_addr failed, ptrs is NULL\n"},
};

}  // namespace

int checkAddressFlag(Where where, uint32_t flag) {
  constexpr uint32_t kNamed = KEPO_PIC_ADDR_CPU | KEPO_PIC_ADDR_HW;
  ALG_CHECK_AT(where, flag & (kNamed | KEPO_PIC_ADDR_PRESENT), "(flag & flag_mask) != 0");
  // KEPO_PIC_ADDR_PRESENT must stand alone, while the CPU and device flags may be combined.
  ALG_CHECK_AT(where, !(flag & KEPO_PIC_ADDR_PRESENT && flag & kNamed), "(flag & flag_mask) == 0");
  return 0;
}

int fillAddresses(Where where, SyncMatrix *const matrix[], const PlanePlaces &places, uint32_t flag,
                  zqyra_pic_tag &picture) {
  for (const View &view : kViews) {
    // The first matrix alone decides whether a view is present; a later plane without it is then a
    // failure, not a reason to skip.
    const bool present = flag & KEPO_PIC_ADDR_PRESENT && (matrix[0]->buffer().*view.address)();
    if (!(flag & view.flag) && !present) continue;
    void *data[3] = {};
    for (int i = 0; i < places.count; ++i) {
      const PlanePlace &place = places.plane[i];
      data[i] = advance((matrix[place.matrix]->buffer().*view.ensure)(), place.offset);
      if (!data[i]) {
        ALG_LOG_ERR_AT(where, "%s", view.failure);
        return -1;
      }
    }
    picture.*view.addresses = {data[0], data[1], data[2]};
  }
  return 0;
}

}  // namespace yra
