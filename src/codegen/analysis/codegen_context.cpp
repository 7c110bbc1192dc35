#include "codegen/analysis/codegen_context.h"

#include <qel/logging.h>
#include <qel/path.h>
#include <qel/runtime.h>
#include <qel/status.h>
#include <qel/system/kernel_state.h>
#include <qel/system/user_module.h>
#include <qel/system/xex_module.h>

#include "codegen/config/config_loader.h"
#include "codegen/log.h"

namespace qel::codegen {

CodegenContext::CodegenContext(const runtime::Module& module, RecompilerConfig recompiler_config,
                               const runtime::ExportResolver* resolver)
    : CodegenContext(BinaryView::fromModule(module), std::move(recompiler_config)) {
  export_resolver = resolver;
  image.format = "xex";
  image.base_address = binary_view->base_address;
  image.entry_point = binary_view->entry_point;
  image.image_size = binary_view->image_size;
  QEL_LOG_TRACE(log::codegen, "Loaded XEX: base=0x{:08X}, size=0x{:X}, entry=0x{:08X}",
                image.base_address, image.image_size, image.entry_point);
}

std::expected<CodegenContext, Error> CodegenContext::Create(
    const std::filesystem::path& config_path, Runtime* runtime) {
  RecompilerConfig config;
  if (!LoadRecompilerConfig(config, config_path)) {
    return Fail(Error::kBadInput, "Failed to load config: {}", path_to_utf8(config_path));
  }
  const std::filesystem::path image = config_path.parent_path() / to_path(config.file_path);
  std::error_code error;
  const std::filesystem::path found = std::filesystem::canonical(image, error);
  if (error) return Fail(Error::kNoImage, "XEX file not found: {}", path_to_utf8(image));

  const X_STATUS status = runtime->LoadXexImage("game:\\" + path_to_utf8(found.filename()));
  if (status != status::kSuccess) {
    return Fail(Error::kBadImage, "Failed to load XEX: {} (status {:#x})", path_to_utf8(found),
                status);
  }
  const auto module = runtime->kernel_state()->GetExecutableModule();
  if (!module) return Fail(Error::kBadImage, "Failed to get executable module after loading");
  if (!module->xex_module()) {
    return Fail(Error::kBadImage, "Failed to get XexModule from UserModule");
  }
  return CodegenContext(*module->xex_module(), std::move(config), runtime->export_resolver());
}

}  // namespace qel::codegen
