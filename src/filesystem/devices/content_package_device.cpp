/*
 * Opens a content package on the host and presents its volume as a tree of entries. Initialize
 * sets the order: a folder path is replaced by that of a package found inside it, the header is
 * read into header_, separate data files are opened if there are several, and the volume type in
 * the header picks the reader that builds root_entry_. The size and allocation queries work from
 * header_ and package_size_, so they depend on Initialize having filled both.
 */
#include <qel/filesystem/devices/content_package_device.h>
#include <qel/filesystem/host_file.h>
#include <qel/logging.h>
#include <qel/path.h>

#include <algorithm>
#include <deque>
#include <set>

#include "filesystem/devices/package_files.h"
#include "filesystem/devices/package_volume.h"

namespace qel::filesystem {

namespace {

constexpr u32 kMaxVolumeBlocks = 4'913'000;
constexpr u64 kBlockSize = 0x1000;

// Reads the header of the package that was opened as the first file.
bool ReadHeader(const PackageFiles& files, StfsHeader* header) {
  const std::span bytes(reinterpret_cast<u8*>(header), sizeof(StfsHeader));
  // A file shorter than the header fails on the byte count, before the magic of a half-filled
  // struct is looked at.
  return files.Read(0, 0, bytes) == bytes.size() && header->is_magic_valid();
}

}  // namespace

StfsContainerDevice::StfsContainerDevice(std::string_view mount_path,
                                         const std::filesystem::path& host_path)
    : Device(mount_path), host_path_(host_path) {}

StfsContainerDevice::~StfsContainerDevice() = default;

std::unique_ptr<StfsHeader> StfsContainerDevice::ReadPackageHeader(
    const std::filesystem::path& path) {
  PackageFiles files;
  auto header = std::make_unique<StfsHeader>();
  // Null covers both a file that cannot be opened and one that is no package, which lets
  // FindPackage probe arbitrary files with this method.
  if (!files.Open(path) || !ReadHeader(files, header.get())) return nullptr;
  return header;
}

bool StfsContainerDevice::Initialize() {
  FileInfo info;
  if (!GetInfo(host_path_, &info)) {
    QEL_LOG_ERROR(log::fs, "Path to STFS container does not exist: {}", path_to_utf8(host_path_));
    return false;
  }
  // On success FindPackage has changed host_path_ from the folder to the package, and OpenFiles
  // relies on that.
  if (info.type == FileInfo::Type::kDirectory && !FindPackage(host_path_)) {
    QEL_LOG_ERROR(log::fs, "Could not resolve an STFS container given path {}",
                  path_to_utf8(host_path_));
    return false;
  }
  if (const auto opened = OpenFiles(); !opened) {
    QEL_LOG_ERROR(log::fs, "Failed to open STFS container: {}: {}", path_to_utf8(host_path_),
                  opened.error());
    return false;
  }
  // The type comes from the file and may be a value outside the enum. It then matches no case and
  // reaches the error below.
  switch (header_.metadata.volume_type()) {
    case XContentVolumeType::kStfs:
      root_entry_ = ReadStfsVolume(this, header_, *files_);
      return root_entry_ != nullptr;
    case XContentVolumeType::kSvod:
      root_entry_ = ReadSvodVolume(this, header_, *files_);
      return root_entry_ != nullptr;
  }
  QEL_LOG_ERROR(log::fs, "Unknown XContent volume type: {}",
                static_cast<u32>(header_.metadata.volume_type()));
  return false;
}

// Looks at the nearest files first.
bool StfsContainerDevice::FindPackage(const std::filesystem::path& folder) {
  std::deque<std::filesystem::path> folders{folder};
  std::set<std::filesystem::path> searched;  // Links may lead back to a folder.
  // The queue makes the search breadth-first. The pop belongs in the loop header because the
  // `continue` below must also drop its folder, or the loop would not end.
  for (; !folders.empty(); folders.pop_front()) {
    std::error_code error;
    if (!searched.insert(std::filesystem::canonical(folders.front(), error)).second) continue;
    for (const FileInfo& info : ListFiles(folders.front())) {
      const std::filesystem::path path = info.path / info.name;
      if (info.type == FileInfo::Type::kDirectory) {
        folders.push_back(path);
      } else if (ReadPackageHeader(path)) {
        QEL_LOG_INFO(log::fs, "STFS Package found: {}", path_to_utf8(path));
        host_path_ = path;
        return true;
      }
    }
  }
  return false;
}

std::expected<void, std::string> StfsContainerDevice::OpenFiles() {
  QEL_LOG_INFO(log::fs, "Loading STFS header file: {}", path_to_utf8(host_path_));
  files_ = std::make_unique<PackageFiles>();
  if (!files_->Open(host_path_)) return std::unexpected("Error opening STFS header file.");
  if (!ReadHeader(*files_, &header_)) {
    return std::unexpected("Error reading STFS header: not a content package");
  }
  // Only the header file so far. OpenDataFiles adds the size of the data files to it.
  package_size_ = files_->total_size();
  if (header_.metadata.data_file_count() > 1) return OpenDataFiles();
  QEL_LOG_INFO(log::fs, "STFS container is a single file.");
  return {};
}

// The volume is stored in separate files, in a folder named after the package.
std::expected<void, std::string> StfsContainerDevice::OpenDataFiles() {
  std::filesystem::path folder = host_path_;
  folder += ".data";
  if (FileInfo info; !GetInfo(folder, &info)) {
    return std::unexpected(fmt::format("STFS container is multi-file, but path {} does not exist.",
                                       path_to_utf8(folder)));
  }
  std::vector<FileInfo> fragments = ListFiles(folder);
  // PackageFiles addresses files by the order they were opened in, so the fragments are opened by
  // name, whatever order the listing has.
  std::ranges::sort(fragments, {}, &FileInfo::name);
  // Everything in the folder counts: one stray file beside four fragments fails just as a missing
  // fragment does.
  if (fragments.size() != header_.metadata.data_file_count()) {
    return std::unexpected(fmt::format("SVOD expecting {} data fragments, but {} are present.",
                                       header_.metadata.data_file_count(), fragments.size()));
  }
  // Replaces the object that held the header file, so index 0 now means the first fragment.
  // header_ is a copy and stays valid.
  files_ = std::make_unique<PackageFiles>();
  for (const FileInfo& fragment : fragments) {
    if (!files_->Open(folder / fragment.name)) {
      return std::unexpected(
          fmt::format("Failed to map SVOD file {}.", path_to_utf8(folder / fragment.name)));
    }
  }
  package_size_ += files_->total_size();
  QEL_LOG_INFO(log::fs, "SVOD successfully mapped {} files.", fragments.size());
  return {};
}

Entry* StfsContainerDevice::ResolvePath(std::string_view path) {
  QEL_LOG_DEBUG(log::fs, "StfsContainerDevice::ResolvePath({})", path);
  return Device::ResolvePath(path);
}

bool StfsContainerDevice::is_read_only() const {
  return header_.metadata.volume_type() != XContentVolumeType::kStfs ||
         header_.metadata.stfs_volume().read_only_format;
}

u64 StfsContainerDevice::data_size() const {
  if (header_.metadata.volume_type() == XContentVolumeType::kStfs) {
    // kBlockSize is 64 bits wide, and so is the product: 2,000,000 blocks give 8,192,000,000
    // bytes.
    return header_.metadata.stfs_volume().total_block_count * kBlockSize;
  }
  const u64 header_size = header_.header_size() ? header_.first_block_offset() : sizeof(StfsHeader);
  // The std::min keeps the unsigned subtraction from wrapping: a package smaller than its header
  // has a data size of 0.
  return package_size_ - std::min(package_size_, header_size);
}

u32 StfsContainerDevice::total_allocation_units() const {
  return static_cast<u32>(data_size() / sectors_per_allocation_unit() / bytes_per_sector());
}

u32 StfsContainerDevice::available_allocation_units() const {
  if (is_read_only()) return 0;
  const StfsVolumeDescriptor volume = header_.metadata.stfs_volume();
  // Free blocks inside the volume count as available, along with those it has not grown to yet.
  // With 1,000 blocks in total and 200 of them free, 4,912,200 remain.
  return kMaxVolumeBlocks - volume.total_block_count + volume.free_block_count;
}

}  // namespace qel::filesystem
