/*
 * Creates a project for a game's image from templates. InitProject checks the name, resolves the
 * paths into Places, gathers the template values as JSON and prints a summary before it writes.
 * The policy of each file decides what happens when it exists already: it is overwritten, kept, or
 * makes the command stop unless forced. Checks on the input and on existing files come first, then
 * all rendering, and only then are folders and files created, so most failures leave the disk as
 * it was.
 */
#include <qel/logging.h>
#include <qel/path.h>
#include <qel/string/utf8.h>

#include <algorithm>
#include <filesystem>
#include <nlohmann/json.hpp>
#include <set>
#include <system_error>
#include <vector>

#include "codegen/host_path.h"
#include "codegen/output/escape.h"
#include "codegen/project/manifest.h"
#include "codegen/project/project_modules.h"
#include "codegen/templates/template_registry.h"
#include "qelvane/commands/init_command.h"
#include "qelvane/commands/template_utils.h"
#include "qelvane/console.h"
#include "qelvane/version.h"

namespace qelvane::cli {
namespace {

namespace fs = std::filesystem;
using nlohmann::json;
using qel::Error;
using qel::Fail;
using qel::path_to_utf8;

// The paths of the project and its game, all absolute. The image is inside the game root.
struct Places {
  fs::path project_root;
  fs::path xex;
  fs::path game_root;
};

enum class WritePolicy {
  kAlways,               // generated files
  kPreserveUserContent,  // the user's sources: only when there are none
  kRequireForce,         // project files: only when there are none, or with --force
};

struct ProjectFile {
  const char* template_id;
  std::string path;  // From the project's root.
  WritePolicy policy;
};

// Makes the path absolute and, where possible, resolves links and "..". The last parts need not
// exist, which lets a project root be named before it is created. If resolving fails, the plain
// absolute path is used; only a failure to make it absolute is reported.
fs::path ResolveUserPath(const std::string& text, std::error_code& error) {
  const fs::path absolute = fs::absolute(qel::to_path(text), error);
  if (error) return {};
  std::error_code ignored;
  const fs::path canonical = fs::weakly_canonical(absolute, ignored);
  return ignored ? absolute : canonical;
}

std::expected<Places, Error> FindPlaces(const InitProjectOptions& options) {
  Places places;
  std::error_code error;
  places.project_root = options.project_root.empty() ? fs::current_path(error)
                                                     : ResolveUserPath(options.project_root, error);
  if (error) {
    return Fail(Error::kFailed, "Failed to resolve project root: {}", error.message());
  }
  places.xex = ResolveUserPath(options.xex_path, error);
  if (error) {
    return Fail(Error::kFailed, "Failed to resolve --xex_path '{}': {}", options.xex_path,
                error.message());
  }
  if (!fs::exists(places.xex)) {
    return Fail(Error::kFailed, "Entrypoint XEX not found: {}", path_to_utf8(places.xex));
  }
  if (!fs::is_regular_file(places.xex)) {
    return Fail(Error::kFailed, "--xex_path is not a regular file: {}", path_to_utf8(places.xex));
  }
  // Without --game-root nothing sets `error` here, and it is still clear from the check of the
  // image path.
  places.game_root = options.game_root.empty() ? places.xex.parent_path()
                                               : ResolveUserPath(options.game_root, error);
  if (error) {
    return Fail(Error::kFailed, "Failed to resolve --game_root '{}': {}", options.game_root,
                error.message());
  }
  if (!fs::is_directory(places.game_root)) {
    return Fail(Error::kFailed, "--game_root is not a directory: {}",
                path_to_utf8(places.game_root));
  }
  // The first part of the relative path tells inside from outside. For the game root /g,
  // /g/sub/a.xex gives sub/a.xex, while /h/a.xex gives ../h/a.xex and is refused. The result is
  // empty when there is no relative path, as between two drives on Windows.
  const fs::path inside = fs::relative(places.xex, places.game_root, error);
  if (error || inside.empty() || *inside.begin() == "..") {
    return Fail(Error::kBadInput, "--xex_path ({}) is not inside --game_root ({})",
                path_to_utf8(places.xex), path_to_utf8(places.game_root));
  }
  return places;
}

// In lower case, unless that names another file.
std::string RelativeLower(const fs::path& path, const fs::path& base) {
  std::error_code error;
  fs::path relative = fs::relative(path, base, error);
  // Without a relative path, the full one is used. Joining it to `base` below still works, because
  // an absolute right side replaces the left.
  if (error || relative.empty()) relative = path;
  std::string lower = qel::string::utf8_lower_ascii(path_to_utf8(relative));
  const fs::path found = qel::codegen::ResolveHostPath(base / qel::to_path(lower));
  // Assets/Game.xex becomes assets/game.xex only if that leads to the same file. A failed
  // comparison gives false, so the original spelling is kept.
  return fs::equivalent(found, path, error) ? lower : path_to_utf8(relative);
}

// The guest path of an image that the runtime would not find by itself.
std::string LaunchImage(const Places& places) {
  std::string path = path_to_utf8(places.xex.lexically_relative(places.game_root));
  // Only an image directly in the game root matches, in any letter case. For sub/default.xex the
  // result is game:\sub\default.xex.
  if (qel::string::utf8_equal_case(path, "default.xex")) return "";
  std::ranges::replace(path, '/', '\\');
  return "game:\\" + path;
}

// The guest libraries in the game root itself, for the manifest.
json FindModules(const Places& places, const std::string& project_name,
                 const std::string& executable_folder) {
  std::vector<fs::path> libraries;
  std::error_code error;
  // Subfolders are not searched. An error ends the loop, and the libraries found until then are
  // used.
  for (fs::directory_iterator entry(places.game_root, error), end; !error && entry != end;
       entry.increment(error)) {
    const std::string extension = path_to_utf8(entry->path().extension());
    std::error_code ignored;
    if (entry->is_regular_file(ignored) && qel::string::utf8_equal_case(extension, ".dll")) {
      libraries.push_back(entry->path());
    }
  }
  // TakeName depends on the names taken before, so a fixed order keeps the output folders the same
  // from run to run.
  std::ranges::sort(libraries);
  // The image's own folder is taken from the start, so no library shares it.
  std::set<std::string> folders = {executable_folder};
  json modules = json::array();
  for (const fs::path& library : libraries) {
    const std::string guest_path = path_to_utf8(library.lexically_relative(places.game_root));
    modules.push_back(
        {{"guest_path",
          EscapeTomlString(qel::codegen::NormalizeModuleGuestPath(guest_path, project_name))},
         {"file_path", EscapeTomlString(RelativeLower(library, places.project_root))},
         {"out_directory_path",
          "generated/" + qel::codegen::TakeName(module_out_dir_name(library), folders)}});
  }
  return modules;
}

json MakeTemplateData(const InitProjectOptions& options, const Places& places,
                      const NameVariants& names) {
  const std::string stem = qel::string::utf8_lower_ascii(path_to_utf8(places.xex.stem()));
  const std::string folder = replace_special_characters(stem);
  const std::string out_dir = "generated/" + folder;
  // Values are escaped for the text they end up in: the launch image for C++, the paths for TOML.
  // FindModules gets the same `folder` as the image uses, to keep the libraries out of it.
  return {
      {"names", name_variants_json(names)},
      {"sdk_version", kSdkVersion},
      {"sdk_version_full", kFullSdkVersion},
      {"generated_on", utc_timestamp()},
      {"include_stamp", true},
      {"launch_image", qel::codegen::EscapeForCpp(LaunchImage(places))},
      {"xex_path", EscapeTomlString(RelativeLower(places.xex, places.project_root))},
      {"game_root", EscapeTomlString(RelativeLower(places.game_root, places.project_root))},
      {"out_directory_path", out_dir},
      {"entrypoint_out_dir", out_dir},
      {"modules", options.scan_dll ? FindModules(places, names.original, folder) : json::array()},
  };
}

// The paths are worked out again because those in `data` are escaped for TOML. The row for
// libraries appears only after a scan, so a 0 there means that none were found.
void PrintSummary(const InitProjectOptions& options, const Places& places, const json& data) {
  std::vector<ui::KeyValue> rows = {
      {"Project", data["names"]["original"]},
      {"Root", path_to_utf8(places.project_root)},
      {"Entrypoint", RelativeLower(places.xex, places.project_root)},
      {"Game root", RelativeLower(places.game_root, places.project_root)},
  };
  if (options.scan_dll) rows.push_back({"DLL modules", std::to_string(data["modules"].size())});
  ui::KeyValues("Initializing project:", rows);
}

// Gathers every conflict before failing, so the user sees them all in one message. Files with the
// other policies are not conflicts: they are either kept or meant to be replaced.
std::expected<void, Error> CheckOverwrites(const fs::path& root,
                                           const std::vector<ProjectFile>& files) {
  std::string existing;
  for (const ProjectFile& file : files) {
    if (file.policy == WritePolicy::kRequireForce && fs::exists(root / file.path)) {
      existing += "\n  - " + file.path;
    }
  }
  if (existing.empty()) return {};
  return Fail(Error::kFailed,
              "Existing project files would be overwritten. Use --force to proceed:{}", existing);
}

std::expected<void, Error> WriteFiles(const fs::path& root, const std::vector<ProjectFile>& files,
                                      qel::codegen::TemplateRegistry& templates, const json& data) {
  // Everything is rendered first: a template that cannot be leaves no half-made project.
  std::vector<std::pair<const ProjectFile*, std::string>> texts;
  for (const ProjectFile& file : files) {
    // This holds with --force too, which only skips CheckOverwrites.
    if (file.policy == WritePolicy::kPreserveUserContent && fs::exists(root / file.path)) {
      QEL_LOG_DEBUG(qel::log::core, "  Skipped {} (preserving user content)", file.path);
      continue;
    }
    // The pointer refers to an element of `files`, which stays unchanged while `texts` is in use.
    texts.emplace_back(&file, templates.render(file.template_id, data));
  }
  QEL_LOG_TRACE(qel::log::core, "Creating directory structure...");
  // These are the folders that the paths in InitProject use. One that exists already is not an
  // error.
  for (const fs::path& folder : {root, root / "src", root / "generated"}) {
    std::error_code error;
    fs::create_directories(folder, error);
    if (error) {
      return Fail(Error::kFailed, "Failed to create {}: {}", path_to_utf8(folder), error.message());
    }
  }
  QEL_LOG_TRACE(qel::log::core, "Generating project files...");
  for (const auto& [file, text] : texts) {
    const fs::path path = root / file->path;
    // Files written before a failure stay. As CMakeLists.txt comes first, a second try may then
    // need --force.
    if (!write_file_atomic(path, text)) {
      return Fail(Error::kFailed, "Failed to write {}", path_to_utf8(path));
    }
    QEL_LOG_DEBUG(qel::log::core, "  Created {}", file->path);
  }
  return {};
}

}  // namespace

std::expected<void, Error> InitProject(const InitProjectOptions& options) {
  if (options.project_name.empty()) return Fail(Error::kBadInput, "--project_name is required");
  if (options.xex_path.empty()) {
    return Fail(Error::kBadInput, "--xex_path is required (path to entrypoint XEX)");
  }
  std::string reason;
  // The name becomes part of file names below, so it is checked before any path is built from it.
  if (!validate_app_name(options.project_name, reason)) return Fail(Error::kBadInput, "{}", reason);
  const NameVariants names = make_name_variants(options.project_name);
  const auto places = FindPlaces(options);
  if (!places) return std::unexpected(places.error());
  const fs::path& root = places->project_root;

  qel::codegen::TemplateRegistry templates;
  // Overrides must be loaded before WriteFiles renders the first template.
  if (!options.template_dir.empty()) templates.loadOverrides(qel::to_path(options.template_dir));
  const json data = MakeTemplateData(options, *places, names);
  PrintSummary(options, *places, data);

  // A root that does not exist yet is fine, since WriteFiles creates it.
  if (fs::exists(root) && !fs::is_directory(root)) {
    return Fail(Error::kFailed, "Path exists but is not a directory: {}", path_to_utf8(root));
  }
  // With "demo" as names.original, the header is src/demo_app.h and the manifest
  // demo_manifest.toml. A project under another name in the same root still conflicts over
  // CMakeLists.txt and CMakePresets.json.
  const std::vector<ProjectFile> files = {
      {"init/cmakelists", "CMakeLists.txt", WritePolicy::kRequireForce},
      {"init/qelvane_cmake", "generated/qelvane.cmake", WritePolicy::kAlways},
      {"init/main_cpp", "src/main.cpp", WritePolicy::kPreserveUserContent},
      {"init/app_header", "src/" + names.original + "_app.h", WritePolicy::kPreserveUserContent},
      {"init/manifest_toml", names.original + "_manifest.toml", WritePolicy::kRequireForce},
      {"init/cmake_presets", "CMakePresets.json", WritePolicy::kRequireForce},
  };
  if (!options.force) {
    if (const auto checked = CheckOverwrites(root, files); !checked) return checked;
  }
  return WriteFiles(root, files, templates, data);
}

}  // namespace qelvane::cli
