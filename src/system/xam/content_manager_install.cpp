#include <qel/filesystem/devices/content_package_device.h>
#include <qel/filesystem/file.h>
#include <qel/logging.h>
#include <qel/path.h>
#include <qel/status.h>
#include <qel/system/kernel_state.h>
#include <qel/system/util/xdbf.h>
#include <qel/system/xam/content_device.h>
#include <qel/system/xam/content_manager.h>

#include <algorithm>
#include <expected>
#include <fstream>
#include <queue>
#include <utility>

// Installing one of the console's package files.

namespace qel::system::xam {
namespace {

namespace fs = std::filesystem;

using Outcome = std::expected<void, std::string>;

constexpr u64 kChunkSize = 4 << 20;

std::unexpected<std::string> Failure(std::string_view what, const fs::path& path) {
  return std::unexpected(fmt::format("{} {}", what, path_to_utf8(path)));
}

Outcome CopyToHost(filesystem::Entry& entry, const fs::path& destination) {
  filesystem::File* opened = nullptr;
  if (status::Failed(entry.Open(filesystem::kAccessReadData, &opened))) {
    return std::unexpected("cannot open " + entry.path());
  }
  const filesystem::FilePtr source(opened);
  std::ofstream output(destination, std::ios::binary);
  std::vector<u8> chunk(std::min(entry.size(), kChunkSize));
  for (u64 offset = 0, count = 0; output && offset < entry.size(); offset += count) {
    if (status::Failed(source->ReadSync(chunk, offset, &count)) || count == 0) {
      return std::unexpected(entry.path() + " ends early");
    }
    output.write(reinterpret_cast<const char*>(chunk.data()), static_cast<std::streamsize>(count));
  }
  output.close();
  if (!output) return Failure("cannot write", destination);
  return {};
}

// Goes through `staging`, so that an installed file is never cut short by a failure.
Outcome ExtractFile(filesystem::Entry& entry, const fs::path& destination,
                    const fs::path& staging) {
  Outcome outcome = CopyToHost(entry, staging);
  std::error_code error;
  if (outcome) fs::rename(staging, destination, error);
  if (error) outcome = Failure("cannot replace", destination);
  if (!outcome) fs::remove(staging, error);
  return outcome;
}

// The device has no entry whose name is more than one path component, so all stay in the folder.
Outcome ExtractTree(filesystem::Entry& root, const fs::path& folder) {
  const fs::path staging = fs::path(folder) += ".tmp";
  std::queue<std::pair<filesystem::Entry*, fs::path>> pending;
  for (pending.emplace(&root, folder); !pending.empty(); pending.pop()) {
    const auto& [entry, destination] = pending.front();
    if (!entry->is_directory()) {
      if (Outcome outcome = ExtractFile(*entry, destination, staging); !outcome) return outcome;
      continue;
    }
    std::error_code error;
    fs::create_directories(destination, error);
    if (error) return Failure("cannot create", destination);
    for (const auto& child : entry->children()) {
      pending.emplace(child.get(), destination / to_path(child->name()));
    }
  }
  return {};
}

}  // namespace

X_RESULT ContentManager::InstallContent(const fs::path& package_file) {
  const auto refuse = [&](std::string_view reason, X_RESULT result = error::kAccessDenied) {
    QEL_LOG_ERROR(log::sys, "Content: cannot install {}: {}", path_to_utf8(package_file), reason);
    return result;
  };
  std::error_code ignored;
  if (!fs::exists(package_file, ignored))
    return refuse("there is no such file", error::kFileNotFound);

  filesystem::StfsContainerDevice device("", package_file);
  filesystem::Entry* const root = device.Initialize() ? device.ResolvePath("") : nullptr;
  if (!root || device.is_damaged()) return refuse("the package is damaged");

  XCONTENT_AGGREGATE_DATA data = {};
  data.device_id = kHardDiskDeviceId;
  data.content_type = XContentType::kMarketplaceContent;
  data.title_id = kernel_state_->title_id();
  data.set_file_name(path_to_utf8(package_file.filename()));
  const std::u16string display_name =
      device.header().metadata.display_name(std::to_underlying(XLanguage::kEnglish));
  data.set_display_name(display_name.empty() ? path_to_utf16(package_file.filename())
                                             : display_name);

  const auto folder = ResolvePackagePath(kAllUsers, data);
  if (!folder) return refuse("its file name cannot be the name of a package");
  if (const Outcome outcome = ExtractTree(*root, *folder); !outcome) return refuse(outcome.error());
  if (error::Failed(WriteContentHeaderFile(kAllUsers, data))) return error::kAccessDenied;
  return error::kSuccess;
}

}  // namespace qel::system::xam
