#include "codegen/output/template_data.h"

#include <fmt/format.h>
#include <qel/system/function_dispatcher.h>

#include <algorithm>
#include <nlohmann/json.hpp>
#include <string>

#include "codegen/analysis/codegen_context.h"

namespace qel::codegen {
namespace {

using nlohmann::json;

std::string Hex(u64 value) { return fmt::format("0x{:X}", value); }

// From the first executable section to the end of the last one.
struct CodeRange {
  explicit CodeRange(const BinaryView& view) {
    for (const Section& section : view.sections) {
      if (!section.executable) continue;
      base = std::min<u64>(base, section.address);
      end = std::max<u64>(end, section.address + section.size());
    }
  }

  u64 base = ~u64{0};
  u64 end = 0;
};

}  // namespace

json BuildTemplateData(const CodegenContext& context, const std::unordered_set<u32>& replaced) {
  const RecompilerConfig& config = context.config;
  const CodeRange code(*context.binary_view);
  json functions = json::array();
  for (const FunctionNode& function : context.graph.functions()) {
    const bool is_replaced = replaced.contains(function.address);
    functions.push_back(
        {{"address", Hex(function.address)},
         {"name",
          is_replaced ? function.name : function.generatedName(context.binary_view->entry_point)},
         {"is_qelcrt", is_replaced},
         {"below_code_base", function.address < code.base},
         {"is_import", function.authority == FunctionAuthority::import}});
  }
  return {
      {"project", config.project_name},
      {"image_base", Hex(context.binary_view->base_address)},
      {"image_size", Hex(context.binary_view->image_size)},
      {"code_base", Hex(code.base)},
      {"code_size", Hex(code.end - code.base)},
      {"layout_hash", Hex(context.binary_view->layout_hash)},
      {"qelcrt_heap", config.qelcrt.contains("RtlAllocateHeap") ? 1 : 0},
      {"thunk_reserve_size", Hex(runtime::FunctionDispatcher::kThunkReserveSize)},
      {"has_dll_modules", context.has_dll_modules},
      {"is_dll", context.is_dll},
      {"config_flags",
       {{"skip_lr", config.skip_lr},
        {"ctr_as_local", config.ctr_as_local},
        {"xer_as_local", config.xer_as_local},
        {"reserved_as_local", config.reserved_as_local},
        {"skip_msr", config.skip_msr},
        {"cr_as_local", config.cr_as_local},
        {"non_argument_as_local", config.non_argument_as_local},
        {"non_volatile_as_local", config.non_volatile_as_local}}},
      {"functions", std::move(functions)},
      {"recomp_files", json::array()},
  };
}

}  // namespace qel::codegen
