#include <qel/logging.h>
#include <qel/ui/renderdoc_api.h>

namespace qel::ui {

std::unique_ptr<RenderDocAPI> RenderDocAPI::CreateIfConnected() {
  constexpr int kVersion100 = 10000;
  auto api = std::make_unique<RenderDocAPI>();
  // The debugger has loaded it into the programs that it examines. It may also just be installed.
  if (!api->library_.FindLoaded("librenderdoc.so")) return nullptr;
  const auto get_api = api->library_.GetSymbol<int (*)(int, void**)>("RENDERDOC_GetAPI");
  if (!get_api || !get_api(kVersion100, &api->function_table_) || !api->function_table_)
    return nullptr;
  QEL_LOG_INFO(log::core, "RenderDoc API initialized");
  return api;
}

}  // namespace qel::ui
