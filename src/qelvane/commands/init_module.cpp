/*
 * Adds a guest library to a project by appending text to its manifest. The manifest is parsed only
 * to see whether the library is listed and which output folders are in use. Its text is then read
 * again and extended, not generated from the parsed form, so the user's comments and layout stay.
 * Replacing the manifest is the last step that can fail, and nothing is written before it.
 */
#include <qel/filesystem/host_file.h>
#include <qel/path.h>

#include <algorithm>
#include <filesystem>
#include <optional>
#include <set>
#include <system_error>

#include "codegen/host_path.h"
#include "codegen/project/manifest.h"
#include "codegen/project/project_modules.h"
#include "qelvane/commands/init_command.h"
#include "qelvane/commands/template_utils.h"
#include "qelvane/console.h"

namespace qelvane::cli {
namespace {

namespace fs = std::filesystem;
using qel::Error;
using qel::Fail;
using qel::path_to_utf8;
using qel::codegen::ManifestConfig;
using qel::codegen::ModuleEntry;

// The first manifest by name.
std::expected<fs::path, Error> FindManifest(const fs::path& folder) {
  std::optional<fs::path> first;
  std::error_code error;
  // The order of a directory listing is unspecified, so the smallest path is kept: a.toml wins
  // over b.toml whichever comes first. Files that could not win are not tested as manifests.
  for (fs::directory_iterator entry(folder, error), end; !error && entry != end;
       entry.increment(error)) {
    const fs::path& path = entry->path();
    if (path.extension() == ".toml" && (!first || path < *first) &&
        ManifestConfig::IsManifest(path)) {
      first = path;
    }
  }
  // An error counts even if a manifest was found, because an unread entry could have come before
  // it by name.
  if (error) {
    return Fail(Error::kFailed, "Cannot read project root '{}': {}", path_to_utf8(folder),
                error.message());
  }
  if (first) return *first;
  return Fail(Error::kBadInput, "No manifest found in project root. Run 'qelvane init' first.");
}

// The names of all output folders, wherever they are.
std::set<std::string> ListOutputFolders(const ManifestConfig& manifest) {
  std::set<std::string> names;
  const auto add = [&](const ModuleEntry& module) {
    // The empty part adds a trailing separator, which parent_path then removes. So "generated/foo"
    // and "generated/foo/" both give "foo", where filename alone would give nothing for the
    // second.
    const fs::path folder = qel::to_path(module.config.out_directory_path) / "";
    names.insert(path_to_utf8(folder.lexically_normal().parent_path().filename()));
  };
  add(manifest.entrypoint);
  std::ranges::for_each(manifest.modules, add);
  return names;
}

}  // namespace

std::expected<void, Error> InitModule(const InitModuleArgs& args) {
  const fs::path root = fs::absolute(qel::to_path(args.project_root));
  const auto manifest_path = FindManifest(root);
  if (!manifest_path) return std::unexpected(manifest_path.error());
  const std::string manifest_name = path_to_utf8(*manifest_path);
  const auto manifest = ManifestConfig::Load(*manifest_path);
  if (!manifest) return Fail(Error::kBadInput, "Failed to load manifest");

  // A relative path starts at the working folder, not at the project root. From /p/assets, "a.dll"
  // becomes /p/assets/a.dll, and with the root /p the manifest gets "assets/a.dll".
  const fs::path xex = fs::weakly_canonical(fs::absolute(qel::to_path(args.xex_path)));
  if (!fs::exists(xex)) {
    return Fail(Error::kFailed, "XEX file not found: {} (resolved from {})", path_to_utf8(xex),
                args.xex_path);
  }
  const std::string file_path = path_to_utf8(fs::relative(xex, root));
  const std::string guest_path =
      qel::codegen::NormalizeModuleGuestPath(args.guest_path, manifest->name);

  // The same guest path or the same file is enough for a match. Comparing the files themselves
  // finds other spellings of a path, and a listed file that is missing counts as different instead
  // of throwing.
  const auto listed = std::ranges::find_if(manifest->modules, [&](const ModuleEntry& module) {
    const fs::path file =
        qel::codegen::ResolveHostPath(root / qel::to_path(module.config.file_path));
    std::error_code error;
    return module.guest_path == guest_path || fs::equivalent(file, xex, error);
  });
  if (listed != manifest->modules.end()) {
    const ui::KeyValue rows[] = {{"file_path", listed->config.file_path},
                                 {"guest_path", listed->guest_path}};
    ui::KeyValues(
        fmt::format("Nothing changed, because {} already lists this module:", manifest_name), rows);
    return {};
  }
  std::set<std::string> taken = ListOutputFolders(*manifest);
  const std::string out_dir = qel::codegen::TakeName(module_out_dir_name(xex), taken);
  std::optional<std::string> text = qel::filesystem::ReadFileBytes(*manifest_path);
  if (!text) {
    return Fail(Error::kFailed, "Failed to open manifest for reading: {}", manifest_name);
  }
  // The new entry begins with a line break of its own, so this one keeps a blank line before it.
  // TOML allows a [[modules]] table at the end, whatever comes before.
  if (!text->empty() && !text->ends_with('\n')) *text += '\n';
  *text += fmt::format(
      "\n[[modules]]\nguest_path = \"{}\"\nfile_path = \"{}\"\n"
      "out_directory_path = \"generated/{}\"\nincludes = []\n",
      EscapeTomlString(guest_path), EscapeTomlString(file_path), out_dir);
  if (const auto replaced = qel::codegen::ReplaceManifestText(*manifest_path, *text); !replaced) {
    return Fail(Error::kFailed, "{}", replaced.error());
  }
  const ui::KeyValue rows[] = {{"file_path", file_path}, {"guest_path", guest_path}};
  ui::KeyValues(fmt::format("Module '{}' added to manifest:", out_dir), rows);
  return {};
}

}  // namespace qelvane::cli
