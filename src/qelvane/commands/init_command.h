#pragma once

#include <expected>
#include <string>

#include "codegen/error.h"
#include "qelvane/cli_context.h"

namespace CLI {
class App;
}

namespace qelvane::cli {

// Adds "init", which creates a project, and below it "init module" and "init achievements".
void RegisterInit(CLI::App& app, const CliContext& context, Action& action);

// Paths are as the user entered them; empty ones have defaults.
struct InitProjectOptions {
  std::string project_name;
  std::string xex_path;
  std::string game_root;     // The folder of the image.
  std::string project_root;  // The working folder.
  bool scan_dll = false;     // Adds every guest library in the game root itself.
  std::string template_dir;
  bool force = false;  // Overwrites project files, though never the user's sources.
};
std::expected<void, qel::Error> InitProject(const InitProjectOptions& options);

struct InitModuleArgs {
  std::string project_root;
  std::string xex_path;
  std::string guest_path;
};
// Adds a guest library to a project's manifest, unless it is there already.
std::expected<void, qel::Error> InitModule(const InitModuleArgs& args);

struct InitAchievementsArgs {
  std::string xex_path;
  std::string output_dir;  // Empty: the folder of the image.
  int language = 1;
};
// Writes an image's achievements as "achievements.toml" and their pictures.
std::expected<void, qel::Error> InitAchievements(const InitAchievementsArgs& args);

}  // namespace qelvane::cli
