#pragma once

#include <webkit2/webkit2.h>

#include <memory>

#include "app_state.h"

namespace orrun {

// Connects the page with the launcher's state, which it creates. Everything crosses as JSON text:
//  - the page posts {"command": NAME, "arguments": {...}} to the message handler "launcher", and
//    its promise resolves to the reply or is rejected with the error's text;
//  - an event arrives as a CustomEvent on the page's window, with the payload as its detail.
// Besides the launcher's commands there are the dialogs choose_file, choose_folder and ask.
// The bridge must live until the process ends.
class Bridge {
 public:
  Bridge(GtkWindow* window, WebKitWebView* view);
  Bridge(const Bridge&) = delete;

 private:
  class Reply;

  void receive(const std::string& message, const Reply& reply);
  Json run(const std::string& command, const Json& arguments, std::uint32_t refresh_hz);
  void emit(const std::string& name, const Json& payload);

  GtkWindow* const window_;
  WebKitWebView* const view_;
  const std::unique_ptr<AppState> state_;
};

}  // namespace orrun
