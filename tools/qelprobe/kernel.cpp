/*
 * Sets up a runtime in tool mode, prints how many named exports each export table has, and then
 * resolves one xam export on behalf of two made-up module images. A failed setup throws, which
 * main() turns into exit code 2; a function table that cannot be made ends the command with 1.
 */
#include <fmt/core.h>
#include <qel/kernel/initialize_kernel.h>
#include <qel/runtime.h>
#include <qel/status.h>
#include <qel/system/export_resolver.h>
#include <qel/system/function_dispatcher.h>
#include <qel/system/kernel_module.h>
#include <qel/system/kernel_state.h>

#include <algorithm>
#include <stdexcept>
#include <string_view>

#include "command.h"

namespace qel::probe {

int kernel(const Arguments&) {
  Runtime runtime({}, {}, {}, {}, {});
  if (status::Failed(runtime.Setup({.kernel_hook = kernel::InitializeKernel, .tool_mode = true}))) {
    throw std::runtime_error("the runtime cannot be set up");
  }
  for (const auto& table : runtime.export_resolver()->tables()) {
    const auto module = runtime.kernel_state()->GetKernelModule(table.module_name());
    fmt::print("{}: {} exports\n", module->path(), table.exports_by_name().size());
  }

  const std::string_view name = "OutputDebugStringA";
  const auto& exports = runtime.export_resolver()->all_exports_by_name();
  const u16 ordinal = (*std::ranges::find(exports, name, &runtime::Export::name))->ordinal;
  const auto xam = runtime.kernel_state()->GetKernelModule("xam.xex");
  // Each image gets a function table for its code before the export is resolved for a caller
  // there: the code of the image at 82000000 starts at 82010000, that of the other at 84010000.
  for (const u32 image : {0x82000000, 0x84000000}) {
    const u32 code = image + 0x10000;
    if (!runtime.function_dispatcher()->InitializeFunctionTable(code, 0x1000, image, 0x20000,
                                                                false)) {
      return 1;
    }
    fmt::print("a module at {:08X} calls {}, ordinal {} of xam, at {:08X}\n", image, name, ordinal,
               xam->GetProcAddressByOrdinal(ordinal, code));
  }
  return 0;
}

}  // namespace qel::probe
