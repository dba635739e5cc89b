/*
 * Creates, re-creates and adjusts buffers behind the public handle functions. The tests of flags
 * and addresses stand apart from createBuffer because images made from pictures run them too; they
 * take the caller's Where, so that a failure is logged in its name.
 */
#include "algutils/include/kepo_buffer.h"

#include "algutils/src/kepo/plain_functions.h"

// The two pointer flags exclude each other: either one or neither passes, both together fail.
int yra::checkFlag(Where where, uint32_t flag) {
  constexpr uint32_t mask = KEPO_BUFFER_F_PTR | KEPO_BUFFER_F_PTR_HW;
  ALG_CHECK_AT(where, (flag & mask) != mask, "(flag & mask) != mask");
  return 0;
}

int yra::checkAddresses(Where where, const void *ptr, const void *ptr_HW, uint32_t flag) {
  // With this flag no address is demanded. Otherwise a pointer flag needs its own address, and
  // with neither flag set both may be null.
  if (flag & KEPO_BUFFER_F_READ_KEEP) return 0;
  ALG_CHECK_AT(where, ptr || !(flag & KEPO_BUFFER_F_PTR), "ptr != NULL");
  ALG_CHECK_AT(where, ptr_HW || !(flag & KEPO_BUFFER_F_PTR_HW), "ptr_HW != NULL");
  return 0;
}

int yra::createBuffer(Where where, kepo_buffer_t *buffer, uint64_t size, void *ptr, void *ptr_HW, uint32_t flag) {
  *buffer = nullptr;
  ALG_CHECK_AT(where, size != 0, "size != 0");
  ALG_CHECK_STATUS(checkFlag(where, flag));
  ALG_CHECK_STATUS(checkAddresses(where, ptr, ptr_HW, flag));
  *buffer = SyncBuffer::create(size, ptr, ptr_HW, flag).release();
  // A buffer that could not be made gives -1, with the handle left null.
  return *buffer ? 0 : -1;
}

BUFFER_FUNCTIONS(KEPO_Buffer_, buffer)

int KEPO_Buffer_Create(kepo_buffer_t *buffer, uint64_t size, void *ptr, void *ptr_HW, uint32_t flag) {
  ALG_CHECK_TEXT(buffer != nullptr, "buffer != NULL");
  return yra::createBuffer(YRA_HERE, buffer, size, ptr, ptr_HW, flag);
}

int KEPO_Buffer_ReCreate(kepo_buffer_t buffer, uint64_t size, void *ptr, void *ptr_HW) {
  CHECK_HANDLE(KEPO_Buffer_, buffer);
  return buffer->re_create(size, ptr, ptr_HW);
}

int KEPO_Buffer_SmartCreate(kepo_buffer_t *buffer, uint64_t size, void *ptr, void *ptr_HW, uint32_t flag) {
  ALG_CHECK_TEXT(buffer != nullptr, "buffer != NULL");
  // The old handle decides, so *buffer must be null or a handle before the call. The flag counts
  // only for a new buffer.
  return *buffer ? KEPO_Buffer_ReCreate(*buffer, size, ptr, ptr_HW)
                 : KEPO_Buffer_Create(buffer, size, ptr, ptr_HW, flag);
}

int KEPO_Buffer_ReplacePtrs(kepo_buffer_t buffer, void *ptr, void *ptr_HW) {
  CHECK_HANDLE(KEPO_Buffer_, buffer);
  ALG_CHECK_TEXT(ptr || ptr_HW, "ptr != NULL || ptr_HW != NULL");
  return buffer->replace_ptrs(ptr, ptr_HW);
}

int KEPO_Buffer_SetActiveRange(kepo_buffer_t buffer, uint64_t start, uint64_t length) {
  CHECK_HANDLE(KEPO_Buffer_, buffer);
  const uint64_t buffer_size = buffer->size();
  ALG_CHECK(start < buffer_size);
  ALG_CHECK(length <= buffer_size);
  // The first half catches a sum that wraps around 64 bits. For a size of 100, start 40 with
  // length 60 passes and with 61 fails; a length of 0 is accepted.
  ALG_CHECK(start + length >= start && start + length <= buffer_size);
  buffer->set_active({start, start + length});
  return 0;
}

int KEPO_Buffer_GetActiveRange(kepo_buffer_t buffer, uint64_t *start, uint64_t *length) {
  CHECK_HANDLE(KEPO_Buffer_, buffer);
  ALG_CHECK_TEXT(start != nullptr, "start != NULL");
  ALG_CHECK_TEXT(length != nullptr, "length != NULL");
  *start = buffer->active().start;
  *length = buffer->active().length();
  return 0;
}

int KEPO_Buffer_SetUserData(kepo_buffer_t buffer, void *user_data) {
  CHECK_HANDLE(KEPO_Buffer_, buffer);
  buffer->set_user_data(user_data);
  return 0;
}

UNTESTED(void *, GetUserData, KEPO_Buffer_, kepo_buffer_t, buffer, user_data())
UNTESTED(int, Has_Ptr, KEPO_Buffer_, kepo_buffer_t, buffer, ptr() != nullptr)
UNTESTED(int, Has_Ptr_HW, KEPO_Buffer_, kepo_buffer_t, buffer, ptr_hw() != nullptr)
