/*
 * Builds the "init" commands with CLI11 and turns the user's choice into one stored action.
 * Parsing fills an argument struct, and the chosen command's callback wraps that struct in the
 * action. No project is touched until the caller runs the action after parsing.
 */
#include "qelvane/commands/init_command.h"

#include <CLI/CLI.hpp>
#include <memory>

namespace qelvane::cli {
namespace {

void AddModuleCommand(CLI::App& init, Action& action) {
  // CLI11 keeps references to these fields and writes to them during parsing, after this function
  // has returned. The callback's copy of the shared pointer keeps them alive until then, and the
  // action's copy until it has run.
  const auto args = std::make_shared<InitModuleArgs>();
  CLI::App* command = init.add_subcommand("module", "Add a DLL module to an existing project");
  const auto add_path = [&](const char* name, std::string& value, const char* description) {
    command->add_option(name, value, description)->required()->type_name("PATH");
  };
  add_path("--project-root", args->project_root, "Project root containing the manifest");
  add_path("--xex-path", args->xex_path, "Path to the DLL XEX");
  add_path("--guest-path", args->guest_path, "Guest path for XexLoadImage matching");
  // The action is held by reference, so the caller's object must outlive the parsing.
  command->callback([args, &action] { action = [args] { return InitModule(*args); }; });
}

void AddAchievementsCommand(CLI::App& init, Action& action) {
  const auto args = std::make_shared<InitAchievementsArgs>();
  CLI::App* command =
      init.add_subcommand("achievements", "Extract achievement metadata from XEX to TOML");
  command->add_option("xex_path", args->xex_path, "Path to the XEX binary")->required();
  // Not required: without it the text stays empty, which InitAchievements takes as the folder of
  // the image.
  command->add_option("output_dir", args->output_dir,
                      "Output directory for achievements.toml (default: XEX directory)");
  command->add_option("--language", args->language,
                      "Language ID to extract strings for (1=English, 2=Japanese, 3=German, "
                      "4=French, 5=Spanish, 6=Italian, 7=Korean, 8=TChinese, 9=Portuguese, "
                      "10=SChinese, 11=Polish, 12=Russian; default: English)");
  command->callback([args, &action] { action = [args] { return InitAchievements(*args); }; });
}

}  // namespace

void RegisterInit(CLI::App& app, const CliContext& context, Action& action) {
  const auto options = std::make_shared<InitProjectOptions>();
  CLI::App* command = app.add_subcommand("init", "Initialize a new project");
  const auto add = [&](const char* name, std::string& value, const char* type,
                       const char* description) {
    return command->add_option(name, value, description)->type_name(type);
  };
  // Not marked as required, because the commands below do without them.
  const CLI::Option* const needed[] = {
      add("--project-name", options->project_name, "NAME",
          "Project name (becomes [project].name in the manifest)"),
      add("--xex-path", options->xex_path, "PATH",
          "Path to entrypoint XEX (e.g. assets/Default.xex)"),
  };
  add("--game-root", options->game_root, "PATH", "Game asset root for DLL guest-path derivation");
  add("--project-root", options->project_root, "PATH",
      "Where to create the project (defaults to current directory)");
  command->add_flag("--scan-dll", options->scan_dll,
                    "Scan --game-root for .dll files and add each as a [[modules]] entry");
  add("--template-dir", options->template_dir, "PATH", "Custom template directory for overrides");
  AddModuleCommand(*command, action);
  AddAchievementsCommand(*command, action);

  command->callback([=, &context, &action] {
    // CLI11 also runs this callback for "init module" and "init achievements". Without the return,
    // they would be asked for --project-name, or their action would be replaced by this one.
    if (!command->get_subcommands().empty()) return;
    for (const CLI::Option* option : needed) {
      // Thrown while parsing, so it reaches the user in the same way as CLI11's own error for a
      // required option.
      if (option->empty()) throw CLI::RequiredError(option->get_name());
    }
    action = [options, &context] {
      // Read only when the action runs, because the context has its values once the whole command
      // line is read.
      options->force = context.force;
      return InitProject(*options);
    };
  });
}

}  // namespace qelvane::cli
