// Debug switches, read from the environment at every call, and the clocks that time a net.
#pragma once

#include <cstdint>
#include <string>

namespace KEPO::GRV {

int32_t get_env_int(const char *name);
std::string get_env_string(const char *name, const char *otherwise);

std::string get_env_dump_path();  // the folder of all dumps; "./"
int32_t get_env_graph_print_params_switch();
int32_t get_env_graph_dump_model_switch();
int32_t get_env_log_print_level();
int32_t get_env_node_dump_switch();
int32_t get_env_node_dump_format();
int32_t get_env_node_dump_direction();  // 0 outputs, 1 inputs, 2 both
int32_t get_env_node_print_params_switch();
int32_t get_env_node_info_dump_switch();
int32_t get_env_profile_switch();
int32_t get_env_profile_count();  // 1 when it is 0
int32_t get_env_profile_save_off();
int32_t get_env_profile_not_cover_switch();
std::string get_env_profile_choose_name();
int32_t get_env_alg_print_params_switch();

// Prints the switches that matter to a user.
void print_all_env();

// Of the day; 0 when there is none.
uint64_t get_time_ms();
uint64_t get_time_us();

}  // namespace KEPO::GRV
