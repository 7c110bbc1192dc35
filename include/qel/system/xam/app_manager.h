#pragma once

#include <qel/status.h>
#include <qel/types.h>

#include <memory>
#include <vector>

namespace qel::system::xam {

// A service of the console's system library. Titles send it numbered messages, each with a record
// in guest memory.
class App {
 public:
  explicit App(u32 app_id) : app_id_(app_id) {}
  virtual ~App() = default;

  virtual X_HRESULT DispatchMessageSync(u32 message, u32 buffer, u32 buffer_size) = 0;

  u32 app_id() const { return app_id_; }

 private:
  const u32 app_id_;
};

// The services that there are. They are registered during set-up.
class AppManager {
 public:
  // Of two with the same id, the first one gets the messages.
  void RegisterApp(std::unique_ptr<App> app) { apps_.push_back(std::move(app)); }

  X_HRESULT DispatchMessageSync(u32 app_id, u32 message, u32 buffer, u32 buffer_size) {
    for (const std::unique_ptr<App>& app : apps_) {
      if (app->app_id() == app_id) return app->DispatchMessageSync(message, buffer, buffer_size);
    }
    return hresult::kNotFound;
  }

 private:
  std::vector<std::unique_ptr<App>> apps_;
};

}  // namespace qel::system::xam
