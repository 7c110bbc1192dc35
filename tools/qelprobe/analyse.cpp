/*
 * Runs the recompiler's analysis on the image that a configuration names and prints the regions,
 * functions and vtables found. The command loads the configuration, sets up a runtime in tool mode
 * and builds the context on it; each step needs the one before. The Print overloads write the
 * report from the context, and Fail turns an error into a message and an exit code.
 */
#include <fmt/format.h>
#include <fmt/ranges.h>
#include <qel/kernel/initialize_kernel.h>
#include <qel/path.h>
#include <qel/runtime.h>
#include <qel/status.h>

#include <stdexcept>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "codegen/analysis/analyze.h"
#include "codegen/analysis/codegen_context.h"
#include "codegen/analysis/vtable_scanner.h"
#include "codegen/config/config_loader.h"
#include "command.h"

namespace qel::probe {
namespace {

using namespace codegen;

// One line with the function's blocks, and one for each jump table and each range that an exception
// handler guards.
void Print(const FunctionNode& node) {
  fmt::print("{:<11}{:08X}-{:08X} {}", FunctionAuthorityName(node.authority), node.address,
             node.address + node.size, node.name);
  for (const Block& block : node.blocks) fmt::print(" {:08X}-{:08X}", block.start, block.end());
  fmt::print("\n");
  for (const JumpTable& table : node.jump_tables) {
    const std::string selector = table.index_register == JumpTable::kNoIndexRegister
                                     ? "ctr"
                                     : fmt::format("r{}", table.index_register);
    fmt::print("  bctr     {:08X} by {} and the table at {:08X}: {:08X}\n", table.bctr_address,
               selector, table.table_address, fmt::join(table.targets, " "));
  }
  // The variant may hold something else, in which case no guarded ranges are printed.
  if (const auto* seh = std::get_if<SehInfo>(&node.exception_info)) {
    for (const SehScope& scope : seh->scopes) {
      fmt::print("  guarded  {:08X}-{:08X} filter {:08X} target {:08X}\n", scope.begin, scope.end,
                 scope.filter, scope.target);
    }
  }
}

void Print(std::string_view kind, const std::vector<CodeRegion>& regions) {
  for (const CodeRegion& region : regions) {
    fmt::print("{:<11}{:08X}-{:08X}\n", kind, region.start, region.end);
  }
}

void Print(const CodegenContext& context) {
  Print("code", context.regions.code_regions);
  Print("data", context.regions.data_regions);
  for (const FunctionNode& node : context.graph.functions()) Print(node);
  // These tables come from a scan made here on the image, not from the context's graph.
  for (const VTableRecord& table : VTableScanner(*context.binary_view).scan()) {
    fmt::print("vtable     {:08X} of {}: {:08X}\n", table.address, table.class_name,
               fmt::join(table.slots, " "));
  }
  fmt::print("{} functions\n", context.graph.functions().size());
}

int Fail(const Error& error) {
  fmt::print(stderr, "{}\n", error.ToString());
  return 1;
}

}  // namespace

int analyse(const Arguments& arguments) {
  if (arguments.plain.size() != 1) throw std::runtime_error("analyse needs a configuration");
  // Made absolute so that parent_path() names a directory even for a bare file name.
  const std::filesystem::path path = std::filesystem::absolute(to_path(arguments.plain[0]));
  RecompilerConfig config;
  if (!LoadRecompilerConfig(config, path)) return 1;
  // A relative image path counts from the configuration's directory; an absolute one replaces it.
  const std::filesystem::path image = path.parent_path() / to_path(config.file_path);

  // Declared before the context, which is given its address, and so destroyed after it.
  Runtime runtime(image.parent_path(), {}, {}, {}, {});
  if (runtime.Setup({.kernel_hook = kernel::InitializeKernel, .tool_mode = true}) !=
      status::kSuccess) {
    return 1;
  }
  auto context = CodegenContext::Create(path, &runtime);
  if (!context) return Fail(context.error());
  const auto result = Analyze(*context);
  // Printed before the result is checked, so a failed analysis still shows what the context holds,
  // followed by the error and exit code 1.
  Print(*context);
  return result ? 0 : Fail(result.error());
}

}  // namespace qel::probe
