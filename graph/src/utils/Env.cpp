/*
 * Reads debug settings from the environment and the time of day from the system. The named getters
 * only bind a variable's name to get_env_int or get_env_string, and no value is kept here between
 * calls. Their names must agree with the list in print_all_env, which is written out separately.
 */
#include "graph/src/utils/Env.h"

#include <sys/time.h>

#include <cstdio>
#include <cstdlib>

#include "sdk/core/env.h"

namespace KEPO::GRV {

int32_t get_env_int(const char *name) {
  const auto value = yra::env::get(name);
  // Reads leading decimal digits: "12abc" gives 12. Unset, "0" and "on" all give 0, so a switch
  // needs a number to be turned on.
  return value ? static_cast<int32_t>(strtol(value->c_str(), nullptr, 10)) : 0;
}

std::string get_env_string(const char *name, const char *otherwise) {
  // Cuts the text to 1023 characters, the default included. The default must not be null, as it
  // becomes a std::string when the variable is unset.
  return yra::env::get(name).value_or(otherwise).substr(0, 1023);
}

std::string get_env_dump_path() {
  return get_env_string("ZQGRV_DUMP_PATH", "./");
}
int32_t get_env_graph_print_params_switch() {
  return get_env_int("ZQGRV_GRAPH_PRINT_PARAMS_SWITCH");
}
int32_t get_env_graph_dump_model_switch() {
  // The variable must be set with exactly this spelling, which print_all_env uses too.
  return get_env_int("ZQGRV_GRAPH_DUMP_MODLE_SWITCH");
}
int32_t get_env_log_print_level() {
  return get_env_int("ZQGRV_LOG_PRINT_LEVEL");
}
int32_t get_env_node_dump_switch() {
  return get_env_int("ZQGRV_NODE_DUMP_SWITCH");
}
int32_t get_env_node_dump_format() {
  return get_env_int("ZQGRV_NODE_DUMP_FORMAT");
}
int32_t get_env_node_dump_direction() {
  return get_env_int("ZQGRV_NODE_DUMP_DIRECTION");
}
int32_t get_env_node_print_params_switch() {
  return get_env_int("ZQGRV_NODE_PRINT_PARAMS_SWITCH");
}
int32_t get_env_node_info_dump_switch() {
  return get_env_int("ZQGRV_NODE_INFO_DUMP_SWITCH");
}
int32_t get_env_profile_switch() {
  return get_env_int("ZQGRV_PROFILE_SWITCH");
}
int32_t get_env_profile_save_off() {
  return get_env_int("ZQGRV_PROFILE_SAVE_OFF");
}
int32_t get_env_profile_not_cover_switch() {
  return get_env_int("ZQGRV_PROFILE_NOT_COVER_SWITCH");
}
int32_t get_env_alg_print_params_switch() {
  return get_env_int("ZQGRV_ALG_PRINT_PARAMS_SWITCH");
}
std::string get_env_profile_choose_name() {
  return get_env_string("ZQGRV_PROFILE_CHOOSE_NAME", "");
}

int32_t get_env_profile_count() {
  const int32_t count = get_env_int("ZQGRV_PROFILE_COUNT");
  // Only 0 is replaced, so a negative count reaches the caller as it is.
  return count == 0 ? 1 : count;
}

void print_all_env() {
  printf("------------------- [%s]: %s -------------------\n", "ZQGRV_DUMP_PATH", get_env_dump_path().c_str());
  for (const char *const name :
       {"ZQGRV_GRAPH_PRINT_PARAMS_SWITCH", "ZQGRV_GRAPH_DUMP_MODLE_SWITCH", "ZQGRV_LOG_PRINT_LEVEL",
        "ZQGRV_NODE_DUMP_SWITCH", "ZQGRV_NODE_DUMP_FORMAT", "ZQGRV_NODE_DUMP_DIRECTION",
        "ZQGRV_NODE_PRINT_PARAMS_SWITCH", "ZQGRV_NODE_INFO_DUMP_SWITCH", "ZQGRV_PROFILE_SWITCH", "ZQGRV_PROFILE_COUNT",
        "ZQGRV_PROFILE_SAVE_OFF", "ZQGRV_PROFILE_NOT_COVER_SWITCH"}) {
    // Shows the number as read: an unset ZQGRV_PROFILE_COUNT appears as 0, although its getter
    // gives 1.
    printf("------------------- [%s]: %d -------------------\n", name, get_env_int(name));
  }
}

uint64_t get_time_us() {
  timeval now;
  if (gettimeofday(&now, nullptr) != 0) return 0;
  // Widened before the multiplication, so that a narrow time_t cannot overflow. Example: 2 s and
  // 500 us give 2000500. Setting the system clock moves this value, also backwards.
  return static_cast<uint64_t>(now.tv_sec) * 1000000 + static_cast<uint64_t>(now.tv_usec);
}

uint64_t get_time_ms() {
  return get_time_us() / 1000;
}

}  // namespace KEPO::GRV
