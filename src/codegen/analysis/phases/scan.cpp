#include <qel/logging.h>
#include <qel/memory/byte_order.h>

#include <algorithm>
#include <unordered_set>
#include <vector>

#include "codegen/analysis/codegen_context.h"
#include "codegen/analysis/phases/exception_data.h"
#include "codegen/analysis/phases/phases.h"
#include "codegen/log.h"

namespace qel::codegen::phases {
namespace {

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

// Regions of code are separated by zero words. These may be followed by the handler pair of the
// next function.
void AddCodeRegions(const CodeWords& words, const std::unordered_set<u32>& handlers,
                    std::vector<CodeRegion>& regions) {
  u32 start = words.start();
  const auto close = [&](u32 end) {
    if (start < end) regions.push_back({start, end});
  };
  for (u32 address = start; address < words.end(); address += 4) {
    if (words[address] != 0) continue;
    close(address);
    if (address + 4 + kHandlerPairSize <= words.end() && handlers.contains(words[address + 4])) {
      address += kHandlerPairSize;
    }
    start = address + 4;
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
    AddCodeRegions(words, handlers, regions.code_regions);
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
