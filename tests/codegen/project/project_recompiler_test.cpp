/*
 * Runs whole projects through ProjectRecompiler and compares a summary or error, along with the
 * files in the output folders. Project makes a temporary folder with a guest image and a manifest;
 * a case then changes files there and runs it again. Run loads the manifest afresh and makes a new
 * recompiler, so what it knows of earlier runs comes from the disk. The order of runs within a
 * case therefore matters.
 */
#include "codegen/project/project_recompiler.h"

#include <fmt/format.h>
#include <qel/kernel/export_tables.h>
#include <qel/system/export_resolver.h>

#include <algorithm>
#include <catch2/catch_test_macros.hpp>
#include <filesystem>
#include <string>
#include <utility>

#include "system/image_fixture.h"
#include "temp_dir.h"

namespace qel::codegen {
namespace {

namespace fs = std::filesystem;
using test::ReadAll;

// The files of a project with a game of our own.
class Project {
 public:
  Project() {
    fs::create_directory(root() / "Game");
    CopyImage("hello.xex", "Game/Hello.XEX");
    // The disk has Game/Hello.XEX, so this path is found only by a lookup that ignores case.
    SetManifest("[entrypoint]\nfile_path = \"game/hello.xex\"\nout_directory_path = \"out\"\n");
  }

  const fs::path& root() const { return dir_.path(); }
  void Write(const std::string& name, std::string_view content) const { dir_.Write(name, content); }

  void CopyImage(const char* image, const char* file) const {
    fs::copy_file(fs::path(QEL_GUEST_IMAGES) / image, root() / file,
                  fs::copy_options::overwrite_existing);
  }
  // The text follows the [project] header, so plain keys at its start, such as game_root, belong
  // to that section.
  void SetManifest(const std::string& tables) const {
    dir_.Write("game_manifest.toml", "[project]\nname = \"game\"\n" + tables);
  }

  // The summary of a run, or its error.
  std::string Run(const ProjectRecompiler::Options& options = {}) const {
    const auto manifest = ManifestConfig::Load(root() / "game_manifest.toml");
    REQUIRE(manifest);
    ProjectRecompiler recompiler(*manifest);
    if (const auto result = recompiler.Run(options); !result) {
      return fmt::format("{}: {}", result.error().code, result.error().message);
    }
    const OutputChanges& changes = recompiler.changes();
    // The first three numbers count files, the last counts modules that were skipped.
    return fmt::format("{} written, {} unchanged, {} deleted, {} up to date",
                       changes.written.size(), changes.unchanged.size(), changes.deleted.size(),
                       recompiler.up_to_date_modules().size());
  }

 private:
  const test::TempDir dir_;
};

TEST_CASE("a project is recompiled when something has changed, and no further than that") {
  const Project project;
  const fs::path image = project.root() / "Game/Hello.XEX";
  CHECK(project.Run() == "9 written, 0 unchanged, 0 deleted, 0 up to date");
  CHECK(project.Run() == "0 written, 0 unchanged, 0 deleted, 1 up to date");
  CHECK(ReadAll(project.root() / "out/codegen.d").contains(" \\\n  " + image.string()));
  // Both options get past the stamp, but files with the same content are still not written again.
  CHECK(project.Run({.force = true}) == "0 written, 9 unchanged, 0 deleted, 0 up to date");
  CHECK(project.Run({.ignore_stamp = true}) == "0 written, 9 unchanged, 0 deleted, 0 up to date");

  // A missing output keeps the stamp from matching, and the run restores that one file.
  fs::remove(project.root() / "out/game_init.h");
  CHECK(project.Run() == "1 written, 8 unchanged, 0 deleted, 0 up to date");

  // The constant 40 in the code.
  std::string bytes = ReadAll(image);
  // The length is given because the third byte is zero, which would end the string.
  const std::size_t constant = bytes.find(std::string("\x38\x60\x00\x28", 4));
  REQUIRE(constant != bytes.npos);
  // Guest code is big-endian, so the low byte of the constant comes last.
  bytes[constant + 3] = 41;
  // The temporary stream closes at the end of this statement, before the run reads the file.
  std::ofstream(image, std::ios::binary) << bytes;
  CHECK(project.Run() == "1 written, 8 unchanged, 0 deleted, 0 up to date");
  CHECK(ReadAll(project.root() / "out/game_recomp.0.cpp").contains("= 41;"));
  CHECK(project.Run() == "0 written, 0 unchanged, 0 deleted, 1 up to date");
}

TEST_CASE("the build learns of templates and updates that are added later") {
  const Project project;
  fs::create_directories(project.root() / "templates/codegen");
  project.SetManifest(R"([entrypoint]
file_path = "game/hello.xex"
out_directory_path = "out"
template_dir = "templates"
)");
  const auto has_dependency = [&](const char* path) {
    return ReadAll(project.root() / "out/codegen.d")
        .contains(fmt::format(" \\\n  {}/{}", fs::canonical(project.root()).string(), path));
  };
  CHECK(project.Run() == "9 written, 0 unchanged, 0 deleted, 0 up to date");
  // Adding a file changes the time of its folder, which is how the build notices. The endings tell
  // the entries apart: a backslash means that another follows, a newline that this is the last.
  for (const char* folder : {"Game \\", "templates \\", "templates/codegen\n"}) {
    INFO(folder);
    CHECK(has_dependency(folder));
  }
  // Changes the folder's time, but is no input, so the stamp still matches.
  project.Write("Game/save", "");
  CHECK(project.Run() == "0 written, 0 unchanged, 0 deleted, 1 up to date");

  // The game finds an update whatever the case of its name.
  const std::string image = ReadAll(project.root() / "Game/Hello.XEX");
  const test::Bytes patch = test::WritePatch({image.begin(), image.end()}, {});
  project.Write("Game/hello.xexp", {reinterpret_cast<const char*>(patch.data()), patch.size()});
  // The patch is a new input, so the module is not skipped, yet it yields the same nine files.
  CHECK(project.Run() == "0 written, 9 unchanged, 0 deleted, 0 up to date");
  CHECK(has_dependency("Game/hello.xexp"));
}

TEST_CASE("a project is recompiled when an ordinal has been given to another function") {
  const Project project;
  project.Run();

  runtime::ExportResolver resolver;
  kernel::xam::RegisterExportTable(&resolver);
  // The iterator leads to a pointer to the row, hence two dereferences. The recompiler sees the
  // change because its export table has the same rows.
  runtime::Export& row = **std::ranges::find_if(resolver.all_exports_by_name(), [](auto* entry) {
    return entry->name == std::string("OutputDebugStringA");
  });
  const runtime::Export original = std::exchange(row, {row.ordinal, row.type, "Corrected"});
  // No file has changed since the first run, so the stamp must also depend on the export tables.
  project.Run();
  // Put back at once, as other cases in this process may use the table.
  row = original;
  CHECK(ReadAll(project.root() / "out/game_recomp.0.cpp").contains("__imp__Corrected"));
}

TEST_CASE("a game's libraries get their own folders and are made known to it") {
  const Project project;
  // The space and quotes try the escaping in C++ and the naming in CMake, where each becomes an
  // underscore: a "b" turns into a__b_.
  project.CopyImage("guest_dll/numbers.xex", "Game/a \"b\".dll");
  project.SetManifest(R"([entrypoint]
file_path = "Game/Hello.XEX"
out_directory_path = "out"
[[modules]]
guest_path = "a \"b\".dll"
file_path = "Game/a \"b\".dll"
out_directory_path = "other"
)");
  // Nine files for the game, nine for the library, and module_registry.cpp and dll_targets.cmake.
  CHECK(project.Run() == "20 written, 0 unchanged, 0 deleted, 0 up to date");
  CHECK(ReadAll(project.root() / "out/module_registry.cpp")
            .contains("      \"a \\\"b\\\".dll\",\n      \"a \\\"b\\\".dll\",\n"
                      "      \"game_a__b_\");\n"));
  CHECK(
      ReadAll(project.root() / "out/dll_targets.cmake").contains("add_library(game_a__b_ SHARED"));
  CHECK(ReadAll(project.root() / "other/game_register.cpp").contains("QelModule_GetImageInfo"));
  // The registry and the list of libraries are made again and found unchanged, while both modules
  // are skipped. The target's name has an underscore for the space but keeps the quotes.
  CHECK(project.Run({.targets = {"a_\"b\""}}) == "0 written, 2 unchanged, 0 deleted, 2 up to date");

  // A library that a run leaves out stays part of the game, and of the next build's work.
  project.CopyImage("guest_dll/numbers.xex", "Game/second.dll");
  // SetManifest puts the [project] header in front again, so it is cut off here.
  project.SetManifest(ReadAll(project.root() / "game_manifest.toml")
                          .substr(std::string_view("[project]\nname = \"game\"\n").size()) +
                      R"([[modules]]
guest_path = "second.dll"
file_path = "Game/second.dll"
out_directory_path = "second"
)");
  fs::remove(project.root() / "out/codegen.build.stamp");
  // Both libraries are copies of one image and would be refused for their overlap if they were
  // recompiled together.
  project.Run({.targets = {"second"}});
  const std::string libraries = ReadAll(project.root() / "out/dll_targets.cmake");
  CHECK(libraries.contains("game_a__b_ SHARED"));
  CHECK(libraries.contains("game_second SHARED"));
  // A run that leaves out a library must not vouch for the whole build, so the stamp removed above
  // stays away.
  CHECK_FALSE(fs::exists(project.root() / "out/codegen.build.stamp"));

  // Whatever is left of the libraries would become part of the next build.
  project.SetManifest(
      "[entrypoint]\nfile_path = \"game/hello.xex\"\nout_directory_path = \"out\"\n");
  // The two deleted files are the registry and the list of libraries; the other nine are those of
  // a game without any.
  CHECK(project.Run() == "2 written, 7 unchanged, 2 deleted, 0 up to date");
  CHECK_FALSE(fs::exists(project.root() / "out/module_registry.cpp"));
  CHECK_FALSE(fs::exists(project.root() / "out/dll_targets.cmake"));
  // The name is free once the generated file is gone, so a user's file that has it must survive.
  project.Write("out/module_registry.cpp", "the user's");
  CHECK(project.Run() == "0 written, 0 unchanged, 0 deleted, 1 up to date");
  CHECK(fs::exists(project.root() / "out/module_registry.cpp"));
}

TEST_CASE("a library that the game cannot load beside its executable does not stop the project") {
  const Project project;
  // At 0x92000000, which shows the executable's memory at 0x82000000.
  project.CopyImage("layout_high.xex", "Game/other.xex");
  project.SetManifest(R"([entrypoint]
file_path = "Game/Hello.XEX"
out_directory_path = "out"
[[modules]]
guest_path = "other.xex"
file_path = "Game/other.xex"
out_directory_path = "other"
)");
  // An error would not end like this, and the number of files written does not matter here.
  CHECK(project.Run().ends_with("0 unchanged, 0 deleted, 0 up to date"));
}

TEST_CASE("a library without an exception directory, which has resources only, is no obstacle") {
  const Project project;
  project.CopyImage("guest_dll/numbers.xex", "Game/pictures.dll");
  std::string library = ReadAll(project.root() / "Game/pictures.dll");
  // The signature takes 4 bytes, the file header 20 and the optional header's fields before the
  // directories 96. The exception directory is the fourth entry of 8 bytes: 4 + 20 + 96 + 3 * 8 =
  // 144.
  constexpr std::size_t kExceptionDirectory = 144;  // From the PE signature.
  // Clears the address and the size of the directory, so that it counts as absent.
  library.replace(library.find(std::string_view("PE\0\0", 4)) + kExceptionDirectory, 8, 8, '\0');
  project.Write("Game/pictures.dll", library);
  project.SetManifest(R"([entrypoint]
file_path = "Game/Hello.XEX"
out_directory_path = "out"
[[modules]]
guest_path = "pictures.dll"
file_path = "Game/pictures.dll"
out_directory_path = "other"
)");
  CHECK(project.Run().ends_with("0 unchanged, 0 deleted, 0 up to date"));
}

TEST_CASE("a project that cannot be recompiled is left alone, with the reason") {
  const std::string entrypoint =
      "[entrypoint]\nfile_path = \"game/hello.xex\"\nout_directory_path = \"out\"\n";
  // The file serves as guest path and host path, and gives the library its name: game/a.dll
  // becomes a.
  const auto library = [](const std::string& file, const std::string& folder) {
    return "[[modules]]\nguest_path = \"" + file + "\"\nfile_path = \"" + file +
           "\"\nout_directory_path = \"" + folder + "\"\n";
  };
  // The number before the colon is the error's code. Targets are libraries, so even the
  // entrypoint's name is unknown, and an unknown name given twice is listed twice. Without a
  // game_root the entrypoint's folder is the root, which puts b.dll outside.
  const struct {
    std::string tables;
    std::vector<std::string> targets;
    std::string error;
  } cases[] = {
      {entrypoint, {"hello"}, "8: Unknown --target value(s): hello. Known DLL targets: (none)"},
      {entrypoint + library("game/a.dll", "a") + library("b.dll", "b"),
       {"zz", "a", "zz"},
       "8: Unknown --target value(s): zz, zz. Known DLL targets: a, b"},
      {entrypoint + library("game/a.dll", "out"),
       {},
       "9: out_directory_path 'out' is shared by 'hello' and 'a'; each binary needs its own output "
       "directory"},
      {"[entrypoint]\nfile_path = \"none.xex\"\n",
       {},
       "1: Entrypoint XEX not found: ROOT/none.xex"},
      {"[entrypoint]\nfile_path = \"empty\"\n", {}, "1: Entrypoint XEX not found: ROOT/empty"},
      {"game_root = \"game_manifest.toml\"\n" + entrypoint,
       {},
       "9: [project].game_root 'ROOT/game_manifest.toml' does not resolve to a directory"},
      {"game_root = \"empty\"\n" + entrypoint,
       {},
       "9: Entrypoint XEX 'ROOT/Game/Hello.XEX' resolves outside game root 'ROOT/empty'"},
      {entrypoint + library("b.dll", "b"),
       {},
       "9: DLL 'b' resolves outside game root 'ROOT/Game': ROOT/b.dll"},
      {entrypoint + library("game/a.dll", "a") + library("game/c.dll", "c"),
       {},
       "9: Module 'a' [84000000, 84030000) overlaps 'c' [84000000, 84030000)"},
      {"[entrypoint]\nfile_path = \"game_manifest.toml\"\nout_directory_path = \"out\"\n",
       {},
       "1: Failed to load entrypoint XEX: 0xc0000002 (ROOT/game_manifest.toml)"},
  };
  for (const auto& [tables, targets, error] : cases) {
    INFO(error);
    const Project project;
    // Copies of one image have one address range, so two of them in a project overlap.
    project.CopyImage("guest_dll/numbers.xex", "Game/a.dll");
    project.CopyImage("guest_dll/numbers.xex", "Game/c.dll");
    project.CopyImage("guest_dll/numbers.xex", "b.dll");
    fs::create_directory(project.root() / "empty");
    project.SetManifest(tables);
    std::string result = project.Run({.targets = targets});
    const std::string root = fs::canonical(project.root()).string();
    // The temporary folder differs between runs. A message can hold it twice, so the search goes
    // on until none is left.
    for (std::size_t at; (at = result.find(root)) != result.npos;) {
      result.replace(at, root.size(), "ROOT");
    }
    CHECK(result == error);
    // The reason must be found before anything is written.
    CHECK_FALSE(fs::exists(project.root() / "out"));
  }
}

}  // namespace
}  // namespace qel::codegen
