/*
 * Helpers for finding, reading and moving packages and their headers on the host. Lookups ignore
 * the case of names, as the game does, and report a failure as absence or an empty result. The
 * functions that change the disk log their own errors and return false, so callers only decide how
 * to go on.
 */
#include "system/xam/package_files.h"

#include <qel/filesystem/host_file.h>
#include <qel/logging.h>
#include <qel/path.h>
#include <qel/string/utf8.h>

#include <cstring>
#include <utility>

namespace qel::system::xam {

namespace fs = std::filesystem;

std::string FoldCase(std::string name) {
  for (char& byte : name) byte = static_cast<char>(string::lower_ascii(static_cast<u8>(byte)));
  return name;
}

// Follows links, so one that leads nowhere does not exist here. An error counts as absence too.
bool Exists(const fs::path& path) {
  std::error_code error;
  return fs::exists(path, error);
}

// Looks at the link itself, so unlike Exists it also finds one that leads nowhere.
bool IsThere(const fs::path& path) {
  std::error_code error;
  return fs::exists(fs::symlink_status(path, error));
}

bool IsFolder(const fs::path& path) {
  std::error_code error;
  return fs::is_directory(path, error);
}

std::vector<fs::path> ListFolders(const fs::path& folder) {
  std::vector<fs::path> folders;
  for (const filesystem::FileInfo& entry : filesystem::ListFiles(folder)) {
    if (entry.type == filesystem::FileInfo::Type::kDirectory) {
      folders.push_back(folder / entry.name);
    }
  }
  return folders;
}

// An exact match wins over other spellings. Without any match the result is the path as asked for,
// so callers must still check that it exists.
fs::path FindIgnoringCase(const fs::path& folder, const std::string& name) {
  if (Exists(folder / name)) return folder / name;
  const std::string wanted = FoldCase(name);
  for (const filesystem::FileInfo& entry : filesystem::ListFiles(folder)) {
    if (FoldCase(entry.name.string()) == wanted) return folder / entry.name;
  }
  return folder / name;
}

// The header of root/00000002/pack is root/Headers/00000002/pack.header.
fs::path FindHeader(const fs::path& package) {
  const fs::path type = package.parent_path();
  return FindIgnoringCase(type.parent_path() / "Headers" / type.filename(),
                          package.filename().string() + ".header");
}

std::optional<XCONTENT_AGGREGATE_DATA> ReadHeader(const fs::path& path) {
  const auto bytes = filesystem::ReadFileBytes(path);
  XCONTENT_AGGREGATE_DATA data;
  // A shorter file would leave part of the record unset. Bytes after the record are ignored.
  if (!bytes || bytes->size() < sizeof(data)) return std::nullopt;
  std::memcpy(&data, bytes->data(), sizeof(data));
  return data;
}

std::string TypeFolderName(XContentType type) {
  return fmt::format("{:08X}", std::to_underlying(type));
}

// A header counts only if its content type names the package's folder and its file name leads back
// to the same package. Otherwise it describes something else, and the result is empty.
std::optional<XCONTENT_AGGREGATE_DATA> ReadOwnHeader(const fs::path& header,
                                                     const fs::path& package) {
  const fs::path folder = package.parent_path();
  const auto data = ReadHeader(header);
  const bool is_own = data && TypeFolderName(data->content_type) == folder.filename() &&
                      FindIgnoringCase(folder, data->file_name()) == package;
  return is_own ? data : std::nullopt;
}

bool CreateFolder(const fs::path& folder) {
  std::error_code error;
  // Only a vanished parent is worth another try, five in all. Other errors end the loop at once.
  int attempts_left = 5;
  do {
    fs::create_directories(folder, error);
    // Somebody else may have removed an empty folder above it at the same time.
  } while (error == std::errc::no_such_file_or_directory && --attempts_left > 0);
  if (error) LogFailure("create", folder, error);
  return !error;
}

bool Rename(const fs::path& from, const fs::path& to) {
  std::error_code error;
  fs::rename(from, to, error);
  if (error) {
    QEL_LOG_ERROR(log::sys, "Content: cannot move {} to {}: {}", path_to_utf8(from),
                  path_to_utf8(to), error.message());
  }
  return !error;
}

bool KeepFileInTheWay(const fs::path& path) {
  if (!Exists(path) || IsFolder(path)) return true;
  fs::path kept;
  int number = 0;
  do {
    kept = path;
    // Takes the first free number: with save.kept1 present, save becomes save.kept2. IsThere also
    // sees broken links, which a rename could otherwise replace.
    kept += fmt::format(".kept{}", ++number);
  } while (IsThere(kept));
  if (!Rename(path, kept)) return false;
  QEL_LOG_WARN(log::sys, "Content: {} was a file, where the game needs a folder. It is kept as {}",
               path_to_utf8(path), path_to_utf8(kept));
  return true;
}

void LogFailure(std::string_view action, const fs::path& path, std::error_code error) {
  QEL_LOG_ERROR(log::sys, "Content: cannot {} {}: {}", action, path_to_utf8(path), error.message());
}

}  // namespace qel::system::xam
