// Arenas hand out many small zero-filled pieces of memory and take them all back at once. An arena pool is a fixed set
// of arenas that threads take, fill and put back.
#pragma once

#include <cstdint>

struct zqyra_sdk_debug_prm_s;
struct zqyra_utils_mem_hndl_s;

extern "C" {

typedef struct zqyra_utils_arena_s zqyra_utils_arena_s;
typedef struct zqyra_utils_arenapool_s zqyra_utils_arenapool_s;

struct zqyra_utils_arena_prm_s {
  char name[128];
  zqyra_utils_mem_hndl_s *memory;  // null: the arena makes its own
  int32_t initialSize;             // bytes that are there from the start; 0: none
};

int ZQYRA_SDK_Utils_Arena_Init(void);
int ZQYRA_SDK_Utils_Arena_DeInit(void);
int ZQYRA_SDK_Utils_Arena_Create(zqyra_utils_arena_s **out, const zqyra_utils_arena_prm_s *prm);
int ZQYRA_SDK_Utils_Arena_Destroy(zqyra_utils_arena_s *arena);
// Pieces are aligned to 8 bytes and are valid until the next reset. Null when there is no memory.
void *ZQYRA_SDK_Utils_Arena_Alloc(zqyra_utils_arena_s *arena, int32_t size);
int ZQYRA_SDK_Utils_Arena_Reset(zqyra_utils_arena_s *arena);

enum zqyra_utils_arena_debug_e : uint32_t {
  ZQYRA_UTILS_ARENA_DEBUG_TOTALS = 0,  // prints one arena's totals
  ZQYRA_UTILS_ARENA_DEBUG_ADD = 1,     // adds them to the zqyra_utils_arena_sum_s at the request's argument words
  ZQYRA_UTILS_ARENA_DEBUG_BLOCKS = 2,  // lists one arena's pages and blocks
  ZQYRA_UTILS_ARENA_DEBUG_ALL = 3,     // prints the totals of all arenas
};

struct zqyra_utils_arena_sum_s {
  uint64_t taken;  // bytes, from the memory handle
  uint64_t used;   // bytes handed out since the last reset
  uint32_t blocks;
};

int ZQYRA_SDK_Utils_Arena_Debug(zqyra_utils_arena_s *arena, zqyra_sdk_debug_prm_s *request);

struct zqyra_utils_arenapool_prm_s {
  char name[128];
  int32_t number;
  int32_t initialSize;  // of each arena
};

int ZQYRA_SDK_Utils_ArenaPool_Init(void);
int ZQYRA_SDK_Utils_ArenaPool_DeInit(void);
int ZQYRA_SDK_Utils_ArenaPool_Create(zqyra_utils_arenapool_s **out, const zqyra_utils_arenapool_prm_s *prm);
// Takes the arenas that are still out with it. -1, and the pool stays, while a thread waits for an arena.
int ZQYRA_SDK_Utils_ArenaPool_Delete(zqyra_utils_arenapool_s *pool);
// Waits as long as no arena is there; -1 when the calling thread shall end.
int ZQYRA_SDK_Utils_ArenaPool_Get(zqyra_utils_arenapool_s *pool, zqyra_utils_arena_s **out);
// Resets the arena. -1 for one that is not out of this pool.
int ZQYRA_SDK_Utils_ArenaPool_Put(zqyra_utils_arenapool_s *pool, zqyra_utils_arena_s *arena);
void *ZQYRA_SDK_Utils_ArenaPool_Alloc(zqyra_utils_arena_s *arena, int32_t size);

enum zqyra_utils_arenapool_debug_e : uint32_t { ZQYRA_UTILS_ARENAPOOL_DEBUG_TABLE = 0 };

int ZQYRA_SDK_Utils_ArenaPool_Debug(zqyra_utils_arenapool_s *pool, zqyra_sdk_debug_prm_s *request);

}  // extern "C"
