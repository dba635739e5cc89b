// What the nodes of a net cost, in time and memory. Times are summed up over a window of runs.
#include "graph/src/utils/log.h"

#include <time.h>
#include <unistd.h>

#include <algorithm>

#include "graph/src/core/NetSerial.h"
#include "graph/src/utils/Dump.h"
#include "graph/src/utils/Env.h"

namespace KEPO::GRV {

namespace {

using ull = unsigned long long;

// CPU time of the calling thread alone, so work done on other threads or waiting is not in it. Two
// readings can only be subtracted when the same thread took both.
uint64_t threadCpuNs() {
  timespec now{};
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
  return static_cast<uint64_t>(now.tv_sec) * 1000000000 + static_cast<uint64_t>(now.tv_nsec);
}

// No runs give 0 instead of a division by zero. Integer sums are cut off: 1000 over 3 runs gives
// 333.
template <class Sum>
Sum meanOf(Sum sum, int32_t runs) {
  return runs > 0 ? sum / runs : 0;
}

// Adds the node's bytes and returns its answer; a node that fails adds nothing.
int32_t addMemory(INode &node, uint64_t &host_bytes, uint64_t &dev_bytes) {
  kepo_grv_meminfo_t info{};
  if (const int32_t status = node.control(KEPO_GRV_NODE_GET_MEMINFO, &info)) return status;
  // Each size comes in two halves. The high one is widened before the shift, which would otherwise
  // push all its bits out: high 1 and low 4096 make 4294971392.
  host_bytes += uint64_t{info.host_mem_size_high} << 32 | info.host_mem_size;
  dev_bytes += uint64_t{info.dev_mem_size_high} << 32 | info.dev_mem_size;
  return KEPO_GRV_SOK;
}

}  // namespace

void CSerialNet::resetWindow() {
  for (Step &step : m_steps) step.node_latency_us = step.node_cpu_ns = 0;
  m_profile.run_batch_sum = 0;
  m_profile.run_count = 0;
}

void CSerialNet::beginProfiledRun() {
  // The costs are logged at INFO, so a lower level is raised first. From the next run on the level
  // is no longer below INFO, so the saved one isn't overwritten.
  if (ZQYRA_ALG_Log_GetModuleLevel(ALG_LOG_TAG) < ZQYRA_ALG_LOG_INFO) {
    m_profile.saved_log_level = ZQYRA_ALG_Log_SetModuleLevel(ALG_LOG_TAG, ZQYRA_ALG_LOG_INFO);
  }
  // A full window is cleared only here, so getPerfInfo can still read its sums until another run
  // begins. With a profile_count of 3, the fourth run clears it.
  if (m_profile.run_count >= m_profile.profile_count) resetWindow();
}

int32_t CSerialNet::runTimed(Step &step) {
  const uint64_t start_us = get_time_us();
  const uint64_t start_cpu_ns = threadCpuNs();
  const int32_t result = step.node->run();
  // Other results count as failures, and leave before either sum is touched.
  if (result != 0 && result != 1) return result;
  step.node_cpu_ns += threadCpuNs() - start_cpu_ns;
  // The difference is unsigned: a clock that went from 1000 back to 900 adds 0 here instead of a
  // huge number.
  step.node_latency_us += std::max(get_time_us(), start_us) - start_us;  // the time of day may have been set back
  return result;
}

void CSerialNet::endProfiledRun() {
  // The batch is summed for each run, because it may change within a window; getPerfInfo takes the
  // mean.
  m_profile.run_batch_sum += bottomBatch();
  if (++m_profile.run_count >= m_profile.profile_count) profile();
}

// The first node's bottom stands for the whole net; a net without nodes has batch 0.
int32_t CSerialNet::bottomBatch() const {
  return m_steps.empty() ? 0 : m_steps.front().node->get_bottom_batch();
}

// The node's means; logs them.
NodeProfile CSerialNet::profileOf(uint32_t index) const {
  const Step &step = m_steps[index];
  // Divides by the window's length, not by run_count. The two agree when endProfiledRun calls
  // profile() at the end of a window.
  NodeProfile cost{step.node->m_name, meanOf(step.node_latency_us, m_profile.profile_count),
                   meanOf(step.node_cpu_ns, m_profile.profile_count), 0, 0};
  const char *const name = cost.name.c_str();
  // A node that can't tell its memory keeps its times and gets 0 bytes, so it still has its place
  // in the list.
  if (const int32_t status = addMemory(*step.node, cost.host_bytes, cost.dev_bytes)) {
    ALG_LOG_ERR("node %s control failed!!!! ret:%d\n", name, status);
    ALG_LOG_INFO("Node [ %-4u - %-20s], average cost %-8.3f ms.  get mem failed!!!!\n", index, name,
                 cost.latency_us / 1000.0);
  } else {
    ALG_LOG_INFO(
        "Node [ %-4u - %-20s], average cost %-8.3f ms, average cost cpu %-8.3f ms.  host_mem_size:%llu KB  "
        "dev_mem_size:%llu KB\n",
        index, name, cost.latency_us / 1000.0, cost.cpu_ns / 1e6, ull{cost.host_bytes >> 10},
        ull{cost.dev_bytes >> 10});
  }
  return cost;
}

void CSerialNet::profile() {
  if (!m_profile.profile_switch) {
    ALG_LOG_WARN("Please set profile switch enviroment first\n");
    return;
  }
  ALG_LOG_INFO("\n\n");
  std::vector<NodeProfile> costs;
  uint64_t total_latency_us = 0, total_cpu_ns = 0, host_bytes = 0, dev_bytes = 0;
  for (uint32_t i = 0; i < m_steps.size(); ++i) {
    costs.push_back(profileOf(i));
    // The totals take the raw sums and are divided once, so rounding doesn't pile up: two nodes
    // with 5 us each over 2 runs have means of 2 us, but the net has 5.
    total_latency_us += m_steps[i].node_latency_us;
    total_cpu_ns += m_steps[i].node_cpu_ns;
    host_bytes += costs.back().host_bytes;
    dev_bytes += costs.back().dev_bytes;
  }
  // The batch is reported as 0 when the last node's mean time is 0 us, which includes a node that
  // took less than 1 us a run.
  const int32_t run_batch = !costs.empty() && costs.back().latency_us != 0 ? bottomBatch() : 0;
  ALG_LOG_INFO(
      "\n***************************tid:%lld, net %s profile  latency:%-8.3f ms cpu_latency:%-8.3f ms "
      "host_mem_size:%llu KB  dev_mem_size:%llu KB  run_batch %d ************************* \n\n",
      static_cast<long long>(gettid()), m_name.c_str(), meanOf(total_latency_us, m_profile.profile_count) / 1000.0,
      meanOf(total_cpu_ns, m_profile.profile_count) / 1e6, ull{host_bytes >> 10}, ull{dev_bytes >> 10}, run_batch);

  if (!m_profile.profile_save) return;
  if (m_profile.profile_not_cover_switch) {
    dump_profile_result_not_cover(m_dump_path, m_name, costs, m_profile.profile_file_index,
                                  static_cast<uint32_t>(run_batch));
  } else {
    dump_profile_result(m_dump_path, m_name, costs);
  }
}

// Answers in KB, while the nodes answer in bytes. A node that fails is logged and left out, and
// the call still succeeds with the sum of the others.
int32_t CSerialNet::getMemInfo(kepo_grv_meminfo_t *pOutInfo) const {
  GRV_CHECK_NOT_NULL(pOutInfo);
  uint64_t host_bytes = 0, dev_bytes = 0;
  for (const Step &step : m_steps) {
    if (const int32_t status = addMemory(*step.node, host_bytes, dev_bytes)) {
      ALG_LOG_WARN("node %s control failed!!!! ret:%d\n", step.node->m_name.c_str(), status);
    }
  }
  *pOutInfo = {};
  // Shifts to KB first and splits afterwards. 5 TB are 5368709120 KB, which becomes high 1 and low
  // 1073741824.
  pOutInfo->host_mem_size = static_cast<uint32_t>(host_bytes >> 10);
  pOutInfo->dev_mem_size = static_cast<uint32_t>(dev_bytes >> 10);
  pOutInfo->host_mem_size_high = static_cast<uint32_t>(host_bytes >> 10 >> 32);
  pOutInfo->dev_mem_size_high = static_cast<uint32_t>(dev_bytes >> 10 >> 32);
  return KEPO_GRV_SOK;
}

int32_t CSerialNet::getPerfInfo(kepo_grv_perfinfo_t *pOutInfo) const {
  GRV_CHECK_NOT_NULL(pOutInfo);
  uint64_t total_us = 0, infer_us = 0;
  for (const Step &step : m_steps) {
    total_us += step.node_latency_us;
    if (step.node->m_type == NodeTypeInference) infer_us += step.node_latency_us;
  }
  // Within a window the means cover the runs done so far. Right after resetWindow the count is 0,
  // but so are the sums, and either divisor gives 0.
  const int32_t runs = m_profile.run_count != 0 ? m_profile.run_count : m_profile.profile_count;
  *pOutInfo = {};
  pOutInfo->batch = static_cast<int32_t>(meanOf(m_profile.run_batch_sum, runs));
  pOutInfo->total_ms = static_cast<float>(meanOf(total_us, runs) / 1000.0);
  pOutInfo->infer_ms = static_cast<float>(meanOf(infer_us, runs) / 1000.0);
  pOutInfo->ratio = pOutInfo->total_ms <= 0.01f ? 100.0f : pOutInfo->infer_ms / pOutInfo->total_ms;
  return KEPO_GRV_SOK;
}

int32_t CSerialNet::setPerfSwitch(const kepo_grv_perf_switch_t *pParam) {
  GRV_CHECK_NOT_NULL(pParam);
  m_profile.profile_switch = pParam->on != 0;
  if (!pParam->on) {
    resetWindow();
    ZQYRA_ALG_Log_SetModuleLevel(ALG_LOG_TAG, m_profile.saved_log_level);
    return KEPO_GRV_SOK;
  }
  // A count of 0 keeps the earlier one. The window isn't cleared here: if 5 runs are done and the
  // count becomes 3, beginProfiledRun starts anew at the next run.
  if (pParam->count != 0) m_profile.profile_count = static_cast<int32_t>(pParam->count);
  m_profile.profile_save = pParam->save != 0;
  // Without a path the earlier one stays in use.
  if (pParam->save && pParam->path) m_dump_path = pParam->path;
  return KEPO_GRV_SOK;
}

}  // namespace KEPO::GRV
