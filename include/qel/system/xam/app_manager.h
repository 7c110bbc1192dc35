#pragma once

#include <qel/status.h>
#include <qel/system/kernel_state.h>
#include <qel/types.h>

#include <memory>
#include <vector>

namespace qel::system::xam {

// A service of the console's system library. Titles send it numbered messages, each with a record
// in guest memory.
class App {
 public:
  App(KernelState* kernel_state, u32 app_id)
      : kernel_state_(kernel_state), memory_(kernel_state->memory()), app_id_(app_id) {}
  virtual ~App() = default;

  // Runs on the calling guest thread.
  virtual X_HRESULT DispatchMessageSync(u32 message, u32 buffer_ptr, u32 buffer_length) = 0;

  u32 app_id() const { return app_id_; }

 protected:
  KernelState* const kernel_state_;
  memory::Memory* const memory_;

 private:
  const u32 app_id_;
};

// Routes messages to the apps. They are registered during set-up, so it needs no lock.
class AppManager {
 public:
  // Of two with the same id, the first one gets the messages.
  void RegisterApp(std::unique_ptr<App> app) { apps_.push_back(std::move(app)); }

  bool HasApp(u32 app_id) const { return FindApp(app_id) != nullptr; }

  // Returns hresult::kNotFound for an unknown app, which is also an answer of some apps.
  X_HRESULT DispatchMessageSync(u32 app_id, u32 message, u32 buffer_ptr, u32 buffer_length) {
    App* const app = FindApp(app_id);
    return app ? app->DispatchMessageSync(message, buffer_ptr, buffer_length) : hresult::kNotFound;
  }
  // No message takes long, so these are handled at once too.
  X_HRESULT DispatchMessageAsync(u32 app_id, u32 message, u32 buffer_ptr, u32 buffer_length) {
    return DispatchMessageSync(app_id, message, buffer_ptr, buffer_length);
  }

 private:
  App* FindApp(u32 app_id) const {
    for (const std::unique_ptr<App>& app : apps_) {
      if (app->app_id() == app_id) return app.get();
    }
    return nullptr;
  }

  std::vector<std::unique_ptr<App>> apps_;
};

}  // namespace qel::system::xam
