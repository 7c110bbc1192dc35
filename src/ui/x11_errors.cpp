#include "ui/x11_errors.h"

#include <X11/Xlib.h>
#include <qel/logging.h>
#include <qel/platform/dynamic_library.h>
#include <qel/system/kernel_state.h>
#include <qel/system/xam/content_manager.h>

#include <cstdio>
#include <cstdlib>

namespace qel::ui {
namespace {

XErrorHandler next_handler = nullptr;

int HandleError(Display* display, XErrorEvent* error) {
  return error->error_code == BadWindow ? 0 : next_handler(display, error);
}

// On whichever thread notices first. Xlib ends the process when this returns. It can be told not
// to, but only for each connection, and SDL has one to wake the event loop that nobody else can
// reach.
int HandleLostServer(Display*) {
  QEL_LOG_ERROR(log::core, "The connection to the X server is lost, so the game ends");
  const system::KernelState* const kernel = system::kernel_state();
  if (kernel && kernel->content_manager()) kernel->content_manager()->AwaitNewContent();
  // Other threads are still running, so static destructors must not.
  FlushLogging();
  std::fflush(nullptr);
  std::quick_exit(EXIT_FAILURE);
}

}  // namespace

void SetX11ErrorHandlers() {
  // Like SDL, the runtime does not link Xlib, which Wayland does not need. Never unloaded,
  // because it keeps the handler.
  static auto* const xlib = new platform::DynamicLibrary;
  if (*xlib || !xlib->Load("libX11.so.6")) return;
  if (const auto set = xlib->GetSymbol<decltype(&XSetErrorHandler)>("XSetErrorHandler")) {
    next_handler = set(HandleError);
  }
  if (const auto set = xlib->GetSymbol<decltype(&XSetIOErrorHandler)>("XSetIOErrorHandler")) {
    set(HandleLostServer);
  }
}

}  // namespace qel::ui
