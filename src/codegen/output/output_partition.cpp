#include "codegen/output/output_partition.h"

#include <fmt/format.h>
#include <qel/logging.h>
#include <qel/path.h>

#include <algorithm>
#include <charconv>
#include <nlohmann/json.hpp>
#include <numeric>
#include <optional>

#include "codegen/log.h"
#include "codegen/output/json_file.h"

namespace qel::codegen {
namespace {

using nlohmann::json;

constexpr int kVersion = 2;
// Far more than any game needs. It prevents a huge allocation for a damaged number.
constexpr u64 kMaxFileCount = 1'000'000;

u64 ReadNumber(const json& object, const char* key, u64 max) {
  const auto found = object.find(key);
  if (found == object.end() || !found->is_number_unsigned()) return 0;
  const u64 value = found->get<u64>();
  return value <= max ? value : 0;
}

std::optional<u32> ParseAddress(std::string_view text) {
  u32 address = 0;
  const char* end = text.data() + text.size();
  const auto [last, error] = std::from_chars(text.data(), end, address, 16);
  return error == std::errc() && last == end ? std::optional(address) : std::nullopt;
}

}  // namespace

OutputPartition OutputPartition::Load(const std::filesystem::path& path) {
  OutputPartition partition;
  const json object = ReadJsonObject(path, "partition sidecar");
  if (object.is_null()) return partition;
  if (!HasVersion(object, kVersion)) {
    QEL_LOG_DEBUG(log::codegen, "Ignoring partition sidecar from another version: {}",
                  path_to_utf8(path));
    return partition;
  }
  partition.file_count = ReadNumber(object, "file_count", kMaxFileCount);
  partition.max_file_bytes = ReadNumber(object, "max_file_bytes", ~u64{0});
  const auto assignments = object.find("assignments");
  if (assignments == object.end() || !assignments->is_object()) return partition;
  for (const auto& [key, file] : assignments->items()) {
    const std::optional<u32> address = ParseAddress(key);
    if (address && file.is_number_unsigned()) partition.assignments[*address] = file.get<u64>();
  }
  return partition;
}

std::string OutputPartition::Serialize() const {
  json files = json::object();
  for (const auto& [address, file] : assignments) files[fmt::format("{:08X}", address)] = file;
  return ToJsonText({{"assignments", std::move(files)},
                     {"file_count", file_count},
                     {"max_file_bytes", max_file_bytes},
                     {"version", kVersion}});
}

std::vector<std::vector<std::size_t>> OutputPartition::Assign(
    std::span<const SizedFunction> functions, u64 byte_limit) {
  if (file_count == 0 || byte_limit != max_file_bytes) {
    if (file_count != 0) {
      QEL_LOG_DEBUG(log::codegen, "Byte budget changed ({} -> {}), repartitioning from scratch",
                    max_file_bytes, byte_limit);
      assignments.clear();
    }
    const u64 bytes = std::accumulate(
        functions.begin(), functions.end(), u64{0},
        [](u64 sum, const SizedFunction& function) { return sum + function.bytes; });
    file_count = byte_limit == 0 ? 1 : std::max<u64>(1, (byte_limit + bytes - 1) / byte_limit);
    QEL_LOG_DEBUG(log::codegen, "Partitioning {} functions across {} output file(s)",
                  functions.size(), file_count);
  }
  max_file_bytes = byte_limit;

  std::vector<std::vector<std::size_t>> files(file_count);
  std::vector<u64> file_bytes(file_count);
  const auto place = [&](std::size_t index, u64 file) {
    files[file].push_back(index);
    file_bytes[file] += functions[index].bytes;
  };
  std::vector<std::size_t> new_functions;
  for (std::size_t i = 0; i < functions.size(); ++i) {
    const auto known = assignments.find(functions[i].address);
    if (known != assignments.end() && known->second < file_count) {
      place(i, known->second);
    } else {
      new_functions.push_back(i);
    }
  }
  for (const std::size_t i : new_functions) {
    place(i, std::ranges::min_element(file_bytes) - file_bytes.begin());
  }

  assignments.clear();
  for (u64 file = 0; file < file_count; ++file) {
    std::ranges::sort(files[file], {}, [&](std::size_t i) { return functions[i].address; });
    for (const std::size_t i : files[file]) assignments[functions[i].address] = file;
  }
  return files;
}

}  // namespace qel::codegen
