// Printers for the debug commands. They write to standard output, and do nothing while their switch is 0.
#pragma once

#include <vector>

#include "models/include/drov_ox_model.h"

extern "C" {

// Prints the build's banner and returns it; it lives as long as the process.
const char *print_drov_ox_version(void);

// Local time, in a buffer of the calling thread.
const char *base_io_time_str(void);

int print_pic_v2(const zqvis_pic_v2_tag *picture);
int base_io_grv_param(const drov_ox_param_t *param, int32_t enable);
int base_io_os_input(const zqyra_od_input_v2_t *inputs, int32_t num, int32_t enable);
int base_io_os_output(const zqyra_alg_os_output_t *outputs, int32_t num, int32_t enable);
int base_io_od_inputv2(const zqyra_od_input_v2_t *inputs, int32_t num, int32_t enable);
int base_io_od_outputv2(const zqyra_od_output_v2_t *outputs, int32_t num, int32_t enable);
int base_io_oc_input(const zqyra_alg_oc_input_t *inputs, int32_t num, int32_t enable);
// From 10 on, with the values of the features.
int base_io_oc_output(const zqyra_drov_oc_output_vx_t *outputs, int32_t num, int32_t enable);

// These two go to the log, as information.
int print_before_business_od(const drov_ox_output_entry_t *output, int32_t bs);
int print_before_business_os(const drov_ox_output_entry_t *output, int32_t bs);

}  // extern "C"

namespace yra::models {

void printParameters(const char *title, const drov_ox_param_t &param);

// The parts of a model's description of itself: the heading, and lists of one line each.
void printBanner(const char *module);
void printList(const char *label, const std::vector<int32_t> &values);
void printList(const char *label, const std::vector<float> &values);
void printList(const char *label, const Names &names);

}  // namespace yra::models
