/*
 * Calls InitProject and InitModule directly on a temporary folder and checks the files they write,
 * the manifest as it loads again, and the messages. Project supplies the folder with an empty
 * Assets/Default.xex and captures the console for as long as it lives. Cases that must change
 * nothing compare the files before and after. Much of the rest concerns names: letter case,
 * characters that do not suit a folder name, and output folders that would collide.
 */
#include <algorithm>
#include <catch2/catch_test_macros.hpp>
#include <filesystem>
#include <memory>
#include <set>
#include <sstream>
#include <string>
#include <vector>

#include "codegen/host_path.h"
#include "codegen/project/manifest.h"
#include "codegen/templates/template_registry.h"
#include "qelvane/commands/init_command.h"
#include "qelvane/console.h"
#include "qelvane/presentation_sink.h"
#include "temp_dir.h"

namespace qelvane::cli {
namespace {

using qel::codegen::ManifestConfig;
using qel::test::ReadAll;
using qel::test::TempDir;

// A folder with a game, and a console that keeps what is written to it.
class Project {
 public:
  // The members already exist when this body runs, so the sink can point to output_; the
  // destructor shuts the console down before output_ goes.
  Project() {
    ui::InitWithSink(std::make_unique<ui::PresentationSink>(&output_, false, false));
    dir_.Write("Assets/Default.xex", "");
  }
  ~Project() { ui::Shutdown(); }

  const std::filesystem::path& root() const { return dir_.path(); }
  std::string output() const { return output_.str(); }
  std::string Read(const char* name) const { return ReadAll(root() / name); }
  void Write(const std::string& name, const char* text = "") const { dir_.Write(name, text); }

  // Valid options, made anew on each call, so that a test can spoil one field without affecting
  // the next. The space in the name disappears in file names such as MyGame_manifest.toml.
  InitProjectOptions Options() const {
    return {.project_name = "My Game",
            .xex_path = root() / "Assets/Default.xex",
            .project_root = root()};
  }

  // Names and content of all files.
  std::set<std::string> Files() const {
    // Joining name and content lets one comparison of two sets reveal an added, removed or changed
    // file. Folders are skipped, so an empty one goes unnoticed.
    std::set<std::string> files;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(root())) {
      if (!entry.is_regular_file()) continue;
      files.insert(std::filesystem::relative(entry.path(), root()).string() + ": " +
                   ReadAll(entry.path()));
    }
    return files;
  }

 private:
  const TempDir dir_;
  std::ostringstream output_;
};

// Gives an empty string on success, so a comparison with a message also fails when no error came.
std::string ErrorOf(const std::expected<void, qel::Error>& result) {
  return result ? "" : result.error().ToString();
}

TEST_CASE("init creates a project once and never touches the user's sources") {
  const Project project;
  InitProjectOptions options = project.Options();
  REQUIRE(InitProject(options));
  for (const char* file : {"CMakeLists.txt", "generated/qelvane.cmake", "src/main.cpp",
                           "src/MyGame_app.h", "MyGame_manifest.toml", "CMakePresets.json"}) {
    INFO(file);
    CHECK_FALSE(project.Read(file).empty());
  }
  CHECK(project.output().contains("  Entrypoint: assets/default.xex\n"));

  // Both files are edited, but just CMakeLists.txt is reported below and rewritten by force;
  // main.cpp belongs to the user and keeps its text.
  project.Write("src/main.cpp", "mine");
  project.Write("CMakeLists.txt", "changed");
  const auto files = project.Files();
  CHECK(ErrorOf(InitProject(options)) ==
        "Existing project files would be overwritten. Use --force to proceed:\n  - CMakeLists.txt\n"
        "  - MyGame_manifest.toml\n  - CMakePresets.json");
  // The refusal must come before anything is written.
  CHECK(project.Files() == files);

  options.force = true;
  REQUIRE(InitProject(options));
  CHECK(project.Read("src/main.cpp") == "mine");
  CHECK(project.Read("CMakeLists.txt") != "changed");
}

TEST_CASE("the manifest of a new project leads to its files") {
  const Project project;
  project.Write("Assets/b.dll");
  // Quotes, a space and # test the escaping in the manifest as well as the folder name.
  project.Write("Assets/A \"#1\".DLL");
  project.Write("Assets/c.txt");
  project.Write("Assets/default.dll");
  // A folder whose name ends in .dll is not a library, and the one inside it is not found either:
  // three modules remain, without c.txt.
  project.Write("Assets/folder.dll/d.dll");
  InitProjectOptions options = project.Options();
  options.scan_dll = true;
  REQUIRE(InitProject(options));
  const auto manifest = ManifestConfig::Load(project.root() / "MyGame_manifest.toml");
  REQUIRE(manifest);
  CHECK(manifest->game_root == "assets");
  CHECK(manifest->entrypoint.config.out_directory_path == "generated/default");
  // The manifest may spell a path in another case than the disk does, so it is resolved to the
  // real file before the comparison.
  const auto resolve = [&](const auto& module) {
    return std::filesystem::relative(
               qel::codegen::ResolveHostPath(project.root() / module.config.file_path),
               project.root())
        .string();
  };
  CHECK(resolve(manifest->entrypoint) == "Assets/Default.xex");
  REQUIRE(manifest->modules.size() == 3);
  CHECK(resolve(manifest->modules[0]) == "Assets/A \"#1\".DLL");
  CHECK(manifest->modules[0].guest_path == "a \"#1\".dll");
  // Each character of the name that is neither letter nor digit became an underscore: the space,
  // the quote and the # give three, the closing quote one.
  CHECK(manifest->modules[0].config.out_directory_path == "generated/a___1_");
  CHECK(resolve(manifest->modules[1]) == "Assets/b.dll");
  // The entrypoint already has generated/default, so default.dll gets a number.
  CHECK(manifest->modules[2].config.out_directory_path == "generated/default_2");
}

TEST_CASE("init that fails changes nothing") {
  const Project project;
  project.Write("other/file");
  // Replaces one template by a text that cannot be rendered, as no value is called missing. Only
  // the last check points template_dir here.
  project.Write("templates/init/cmake_presets.inja", "{{ missing }}");
  const auto files = project.Files();
  const std::string root = project.root();
  // Spoils one option at a time and expects the message and untouched files. A failed template is
  // thrown rather than returned, so both ways lead into the same string.
  const auto check = [&](const char* message, auto change) {
    INFO(message);
    InitProjectOptions options = project.Options();
    change(options);
    std::string error;
    try {
      error = ErrorOf(InitProject(options));
    } catch (const qel::codegen::TemplateError& failure) {
      error = failure.what();
    }
    CHECK(error.contains(message));
    CHECK(project.Files() == files);
  };
  check("--project_name is required", [](auto& o) { o.project_name = ""; });
  check("--xex_path is required", [](auto& o) { o.xex_path = ""; });
  check("App name must start with a letter", [](auto& o) { o.project_name = "2"; });
  check("Entrypoint XEX not found: ", [](auto& o) { o.xex_path += "x"; });
  check("--xex_path is not a regular file: ", [&](auto& o) { o.xex_path = root; });
  check("--game_root is not a directory: ", [](auto& o) { o.game_root = o.xex_path; });
  check("/Assets/Default.xex) is not inside --game_root (",
        [&](auto& o) { o.game_root = root + "/other"; });
  // other/file is a regular file, so it cannot serve as the project folder.
  check("Path exists but is not a directory: ", [&](auto& o) { o.project_root += "/other/file"; });
  check("init/cmake_presets", [&](auto& o) { o.template_dir = root + "/templates"; });
}

TEST_CASE("libraries with the same name get different output folders") {
  const Project project;
  // The entrypoint's folder is written with ./ and a final slash, and must still count as taken
  // when default.dll asks for generated/default.
  project.Write("MyGame_manifest.toml",
                "[project]\nname = \"MyGame\"\n[entrypoint]\nfile_path = \"Assets/Default.xex\"\n"
                "out_directory_path = \"./generated/default/\"\n");
  for (const char* library : {"a/ui.xex", "b/ui.xex", "b/ui.dll", "b/ui_2.dll", "b/default.dll"}) {
    project.Write(library);
    REQUIRE(InitModule({.project_root = project.root(),
                        .xex_path = project.root() / library,
                        .guest_path = library}));
  }
  const auto manifest = ManifestConfig::Load(project.root() / "MyGame_manifest.toml");
  REQUIRE(manifest);
  std::vector<std::string> folders;
  for (const auto& module : manifest->modules) folders.push_back(module.config.out_directory_path);
  // The fourth library wants ui_2, which the second already received as its substitute, so it
  // becomes ui_2_2.
  CHECK(folders == std::vector<std::string>{"generated/ui", "generated/ui_2", "generated/ui_3",
                                            "generated/ui_2_2", "generated/default_2"});
}

TEST_CASE("init module adds a library to the manifest once") {
  const Project project;
  // A .toml file that is no manifest must not be picked up, so the first call reports that none
  // exists.
  project.Write("settings.toml", "a = 1");
  project.Write("Assets/Foo.Bar Baz.xex");
  InitModuleArgs args{.project_root = project.root(),
                      .xex_path = project.root() / "Assets/Foo.Bar Baz.xex",
                      .guest_path = "game:\\MyGame\\Assets\\Foo.DLL"};
  CHECK(ErrorOf(InitModule(args)) ==
        "No manifest found in project root. Run 'qelvane init' first.");
  // Has no newline at the end, so the new entry must begin by ending the last line.
  const std::string manifest = "[project]\nname = \"MyGame\"\n[entrypoint]\nfile_path = \"a.xex\"";
  project.Write("game_manifest.toml", manifest.c_str());
  REQUIRE(InitModule(args));
  const std::string changed = project.Read("game_manifest.toml");
  // The guest path is cut down to its last part in lower case, and the folder name comes from the
  // host file, with dot and space replaced.
  CHECK(changed == manifest +
                       "\n\n[[modules]]\nguest_path = \"foo.dll\"\n"
                       "file_path = \"Assets/Foo.Bar Baz.xex\"\n"
                       "out_directory_path = \"generated/foo_bar_baz\"\nincludes = []\n");

  // The same host file under another guest path counts as listed: the call succeeds, reports the
  // existing entry and adds nothing.
  args.guest_path = "other.dll";
  CHECK(InitModule(args));
  CHECK(
      project.output().contains("game_manifest.toml already lists this module:\n"
                                "  file_path:  Assets/Foo.Bar Baz.xex\n"
                                "  guest_path: foo.dll\n"));
  // Now the other way round: a different host file, but a guest path that differs from the listed
  // one just in case.
  args.guest_path = "FOO.dll";
  args.xex_path = project.root() / "Assets/Default.xex";
  CHECK(InitModule(args));
  args.xex_path += "x";
  CHECK(ErrorOf(InitModule(args)).starts_with("XEX file not found: "));
  // Covers the three calls above together; none of them may have altered the manifest.
  CHECK(project.Read("game_manifest.toml") == changed);

  // InitProject writes paths in lower case.
  const std::string respelt = manifest +
                              "\n[[modules]]\nguest_path = \"foo.dll\"\n"
                              "file_path = \"./assets/foo.bar baz.xex\"\n"
                              "out_directory_path = \"generated/foo\"\n";
  project.Write("game_manifest.toml", respelt.c_str());
  args.guest_path = "other.dll";
  args.xex_path = project.root() / "Assets/Foo.Bar Baz.xex";
  // Matches the listed file in spite of the ./ and the lower case, so no second entry appears.
  CHECK(InitModule(args));
  CHECK(project.Read("game_manifest.toml") == respelt);

  // Nothing can be added to a list in this notation.
  const std::string inline_list = "modules = []\n" + manifest;
  project.Write("game_manifest.toml", inline_list.c_str());
  CHECK(ErrorOf(InitModule(args)).starts_with("Failed while writing manifest "));
  // TOML does not allow [[modules]] to extend a list written inline, so the call fails and the
  // file must stay as it was.
  CHECK(project.Read("game_manifest.toml") == inline_list);
}

}  // namespace
}  // namespace qelvane::cli
