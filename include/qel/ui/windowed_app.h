#pragma once

#include <qel/ui/windowed_app_context.h>

#include <filesystem>
#include <memory>
#include <string>
#include <utility>

namespace qel::ui {

// A program that lives on a UI thread. Between `Start` and `Stop` that thread runs its loop, until
// somebody quits the context.
class WindowedApp {
 public:
  WindowedApp(WindowedAppContext& app_context, std::string name)
      : app_context_(app_context), name_(std::move(name)) {}
  virtual ~WindowedApp() = default;
  WindowedApp(const WindowedApp&) = delete;
  WindowedApp& operator=(const WindowedApp&) = delete;

  // False, with the reason in the log, ends the program at once.
  virtual bool Start() = 0;
  // Gives the program's exit code.
  virtual int Stop() = 0;

  WindowedAppContext& app_context() const { return app_context_; }
  const std::string& name() const { return name_; }
  // The file that the configuration was read from, and that the settings overlay saves to.
  const std::filesystem::path& config_file() const { return config_file_; }
  void set_config_file(std::filesystem::path path) { config_file_ = std::move(path); }

 private:
  WindowedAppContext& app_context_;
  const std::string name_;
  std::filesystem::path config_file_;
};

// The whole of a program's main: reads the configuration variables, starts logging, and runs the
// app until it quits or is asked to end. Its context is an SDLWindowedAppContext, unless there is
// no display, or the command line or the environment sets `headless`.
int RunWindowedApp(int argc, char** argv, const std::string& name,
                   std::unique_ptr<WindowedApp> (*create)(WindowedAppContext& app_context));

}  // namespace qel::ui

// Defines the program `name`, whose app the function `create` makes.
#define QEL_DEFINE_APP(name, create) \
  int main(int argc, char** argv) { return ::qel::ui::RunWindowedApp(argc, argv, #name, create); }
