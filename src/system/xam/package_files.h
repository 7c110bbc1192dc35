#pragma once

#include <qel/system/xam/content_data.h>

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <system_error>
#include <vector>

// The files and folders of packages on the host. Package names ignore ASCII case.
namespace qel::system::xam {

// In the package's folder.
inline constexpr const char* kThumbnailName = "__thumbnail.png";

// Works on bytes: names need not be UTF-8, and two that differ must never count as one package.
std::string FoldCase(std::string name);

// False also for a link that leads nowhere.
bool Exists(const std::filesystem::path& path);
// True also for a link that leads nowhere: a relative one does, once it was moved aside.
bool IsThere(const std::filesystem::path& path);

// The entry of that name in any case, or else the path at which to create it.
std::filesystem::path FindIgnoringCase(const std::filesystem::path& folder,
                                       const std::string& name);

bool IsFolder(const std::filesystem::path& path);
std::vector<std::filesystem::path> ListFolders(const std::filesystem::path& folder);

// The header that belongs to a package's folder. It need not exist.
std::filesystem::path FindHeader(const std::filesystem::path& package);
// Nothing if it is missing or damaged.
std::optional<XCONTENT_AGGREGATE_DATA> ReadHeader(const std::filesystem::path& header);
// Nor if it names another package: that of a save which the user copied still names the original,
// which the title would then open, overwrite or delete in place of the copy.
std::optional<XCONTENT_AGGREGATE_DATA> ReadOwnHeader(const std::filesystem::path& header,
                                                     const std::filesystem::path& package);

// The folder of all packages of a type.
std::string TypeFolderName(XContentType type);

// With all that are missing above it. Logs a failure.
bool CreateFolder(const std::filesystem::path& folder);

// Logs a failure.
bool Rename(const std::filesystem::path& from, const std::filesystem::path& to);

// Makes way for a package's folder: a file there, such as one of the console's packages, gets a new
// name beside it, which is logged. False if that fails.
bool KeepFileInTheWay(const std::filesystem::path& path);

void LogFailure(std::string_view action, const std::filesystem::path& path, std::error_code error);

}  // namespace qel::system::xam
