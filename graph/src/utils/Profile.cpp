// What the nodes of a net have cost, as JSON.
#include "graph/src/utils/log.h"

#include <rapidjson/stringbuffer.h>
#include <rapidjson/writer.h>

#include "graph/src/utils/Dump.h"
#include "graph/src/utils/File.h"
#include "graph/src/utils/Json.h"

namespace KEPO::GRV {

namespace {

std::string quoted(const std::string &text) {
  json::StringBuffer buffer;
  json::Writer(buffer).String(text.c_str());
  return buffer.GetString();
}

std::string profilePath(const std::string &dump_path, const std::string &net_name) {
  return dump_path + "/profile." + fileNamePart(net_name) + ".json";
}

NodeProfile sumOf(const std::vector<NodeProfile> &nodes) {
  NodeProfile sum{"sum", 0, 0, 0, 0};
  for (const NodeProfile &node : nodes) {
    sum.latency_us += node.latency_us;
    sum.cpu_ns += node.cpu_ns;
    sum.host_bytes += node.host_bytes;
    sum.dev_bytes += node.dev_bytes;
  }
  return sum;
}

}  // namespace

int32_t dump_profile_result(const std::string &dump_path, const std::string &net_name,
                            const std::vector<NodeProfile> &nodes) {
  const std::string path = profilePath(dump_path, net_name);
  File hOut = openFile(path, "w");
  GRV_CHECK_NOT_NULL(hOut);
  const auto print = [&](const NodeProfile &node, const char *end) {
    fprintf(hOut.get(),
            "        %s:{\n"
            "            \"latency\"      : \"%f ms\",\n"
            "            \"host_mem_size\": \"%llu KB\",\n"
            "            \"dev_mem_size\" : \"%llu KB\"\n"
            "        }%s\n",
            quoted(node.name).c_str(), node.latency_us / 1000.0, 0ull + (node.host_bytes >> 10),
            0ull + (node.dev_bytes >> 10), end);
  };
  fprintf(hOut.get(), "{\n    \"profile\": {\n");
  for (const NodeProfile &node : nodes) print(node, ",");
  print(sumOf(nodes), "");
  fprintf(hOut.get(), "    }\n}");
  return finishFile(std::move(hOut), path);
}

int32_t dump_profile_result_not_cover(const std::string &dump_path, const std::string &net_name,
                                      const std::vector<NodeProfile> &nodes, uint32_t &file_count, uint32_t run_batch) {
  if (++file_count == 1) return 0;
  const bool first = file_count == 2;
  const std::string path = profilePath(dump_path, net_name);
  File hOut = openFile(path, first ? "w" : "r+");
  GRV_CHECK_NOT_NULL(hOut);
  if (first) {
    fprintf(hOut.get(), "[\n{");
  } else {
    // Over the end of the array, a line feed and a bracket.
    if (fseek(hOut.get(), 0, SEEK_END) != 0 || ftell(hOut.get()) < 3) return 0;
    fseek(hOut.get(), -2, SEEK_END);
    fprintf(hOut.get(), ",\n{");
  }
  const auto print = [&](const NodeProfile &node) {
    fprintf(hOut.get(),
            "%s:{\"latency\":\"%f ms\",\"latency(CPU)\":\"%f ms\",\"host_mem_size\":\"%llu KB\","
            "\"dev_mem_size\":\"%llu KB\"}",
            quoted(node.name).c_str(), node.latency_us / 1000.0, node.cpu_ns / 1e6, 0ull + (node.host_bytes >> 10),
            0ull + (node.dev_bytes >> 10));
  };
  fprintf(hOut.get(), "\"run_batch\":%u,", run_batch);
  for (const NodeProfile &node : nodes) {
    print(node);
    fprintf(hOut.get(), ",");
  }
  fprintf(hOut.get(), "  ");
  print(sumOf(nodes));
  fprintf(hOut.get(), "}\n]");
  return finishFile(std::move(hOut), path);
}

}  // namespace KEPO::GRV
