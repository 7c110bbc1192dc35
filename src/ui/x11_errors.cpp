#include "ui/x11_errors.h"

#include <X11/Xlib.h>
#include <qel/platform/dynamic_library.h>

namespace qel::ui {
namespace {

XErrorHandler next_handler = nullptr;

int HandleError(Display* display, XErrorEvent* error) {
  return error->error_code == BadWindow ? 0 : next_handler(display, error);
}

}  // namespace

void IgnoreX11RequestsToClosedWindows() {
  // Like SDL, the runtime does not link Xlib, which Wayland does not need. Never unloaded,
  // because it keeps the handler.
  static auto* const xlib = new platform::DynamicLibrary;
  if (*xlib || !xlib->Load("libX11.so.6")) return;
  if (const auto set = xlib->GetSymbol<decltype(&XSetErrorHandler)>("XSetErrorHandler")) {
    next_handler = set(HandleError);
  }
}

}  // namespace qel::ui
