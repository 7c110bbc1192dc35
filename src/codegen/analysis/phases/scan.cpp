#include <qel/logging.h>
#include <qel/memory/byte_order.h>

#include <algorithm>
#include <optional>
#include <unordered_set>
#include <vector>

#include "codegen/analysis/codegen_context.h"
#include "codegen/analysis/function_scanner.h"
#include "codegen/analysis/phases/exception_data.h"
#include "codegen/analysis/phases/phases.h"
#include "codegen/log.h"

namespace qel::codegen::phases {
namespace {

constexpr u32 kBctr = 0x4E800420;
// A function computes the address of a case within this many bytes before it jumps there.
constexpr u32 kLongestSwitch = 0x1000;

// The handler routines whose address the compiler stores before functions with exceptions.
std::unordered_set<u32> KnownHandlers(const CodegenContext& context) {
  const std::vector<u32>& configured = context.config.exception_handler_funcs;
  std::unordered_set<u32> handlers(configured.begin(), configured.end());
  for (const FunctionNode& node : context.graph.functions()) {
    if (node.authority == FunctionAuthority::import && node.name == "__imp____C_specific_handler") {
      handlers.insert(node.address);
    }
  }
  return handlers;
}

// The words of a section that may hold code: what follows the table of exports does not.
class CodeWords {
 public:
  CodeWords(const Section& section, u32 export_table)
      : start_(section.address),
        size_(section.contains(export_table) ? export_table - section.address : section.size()),
        data_(section.data.data()) {}

  u32 start() const { return start_; }
  u32 end() const { return start_ + size_ / 4 * 4; }
  u32 operator[](u32 address) const {
    return memory::load_and_swap<u32>(data_ + (address - start_));
  }

 private:
  u32 start_;
  u32 size_;
  const u8* data_;
};

// The first case of the switch at the `bctr`, if the zero word is between the two: then it is
// part of the switch's table. Otherwise 0.
u32 FirstCaseBehindTable(const BinaryView& view, u32 function_start, u32 bctr_address,
                         u32 zero_address) {
  const u32 start = bctr_address - std::min(bctr_address - function_start, kLongestSwitch);
  const std::optional<JumpTable> table =
      FunctionScanner(view).detect_jump_table(bctr_address, {start, 0xFFFFFFFF});
  if (!table || table->table_address < bctr_address || table->table_address > zero_address) {
    return 0;
  }
  u32 first = 0;
  for (u32 target : table->targets) {
    if (target > bctr_address && (first == 0 || target < first)) first = target;
  }
  return first > zero_address ? first : 0;
}

// Regions of code are separated by zero words outside jump tables. These may be followed by the
// handler pair of the next function.
void AddCodeRegions(const CodegenContext& context, const CodeWords& words,
                    const std::unordered_set<u32>& handlers, std::vector<CodeRegion>& regions) {
  u32 start = words.start();
  // The latest that is known. Earlier functions of the region, which may be thousands, say nothing
  // about a switch.
  u32 function_start = start;
  u32 last_bctr = 0;
  u32 first_case = 0;
  const auto close = [&](u32 end) {
    if (start < end) regions.push_back({start, end});
  };
  for (u32 address = start; address < words.end(); address += 4) {
    if (context.graph.hasFunction(address)) function_start = address;
    if (words[address] == kBctr) last_bctr = address;
    if (words[address] != 0 || address < first_case) continue;
    if (last_bctr > function_start) {
      first_case = FirstCaseBehindTable(*context.binary_view, function_start, last_bctr, address);
      if (first_case != 0) continue;
    }
    close(address);
    if (address + 4 + kHandlerPairSize <= words.end() && handlers.contains(words[address + 4])) {
      address += kHandlerPairSize;
    }
    start = function_start = address + 4;
  }
  close(words.end());
}

// Long runs of zeros or ones are data.
void AddDataRegions(const CodeWords& words, u32 threshold, std::vector<CodeRegion>& regions) {
  u32 start = words.start();
  const auto close = [&](u32 end) {
    if ((end - start) / 4 >= threshold) regions.push_back({start, end});
  };
  for (u32 address = start; address < words.end(); address += 4) {
    if (words[address] == 0 || words[address] == 0xFFFFFFFF) continue;
    close(address);
    start = address + 4;
  }
  close(words.end());
}

}  // namespace

std::expected<void, Error> Scan(CodegenContext& context) {
  QEL_LOG_TRACE(log::codegen, "Analyze: scanning binary...");
  const BinaryView& view = *context.binary_view;
  const std::unordered_set<u32> handlers = KnownHandlers(context);
  AnalysisRegions& regions = context.regions;
  for (const Section& section : view.sections) {
    if (!section.executable) continue;
    const CodeWords words(section, view.export_table_address);
    AddCodeRegions(context, words, handlers, regions.code_regions);
    AddDataRegions(words, context.config.data_region_threshold, regions.data_regions);
  }
  std::ranges::sort(regions.code_regions, {}, &CodeRegion::start);
  QEL_LOG_TRACE(log::codegen, "Analyze: segmented into {} code regions",
                regions.code_regions.size());
  QEL_LOG_TRACE(log::codegen, "Analyze: {} code regions, {} data regions",
                regions.code_regions.size(), regions.data_regions.size());
  return {};
}

}  // namespace qel::codegen::phases
