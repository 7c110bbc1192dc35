/*
 * Presents the files of a disc image as a tree of entries that are views into one read-only
 * mapping of the image. Initialize maps the image, Verify locates the volume header and stores the
 * partition offset and the root folder's place, and ReadAllEntries walks the folders from there,
 * so the three steps cannot trade places. Entries and open files hold spans into mmap_ and copy
 * bytes only when read, so the mapping must outlast them.
 */
#include <qel/chrono/clock.h>
#include <qel/filesystem/devices/disc_image_device.h>
#include <qel/filesystem/file.h>
#include <qel/logging.h>
#include <qel/path.h>
#include <qel/string/string_buffer.h>
#include <qel/thread/mutex.h>

#include <algorithm>
#include <cstring>
#include <span>

#include "filesystem/devices/gdfx_tree.h"
#include "filesystem/devices/image_entry.h"

namespace qel::filesystem {

namespace {

// The possible offsets of the game partition: the start of the image, or after the video partition
// in one of the known disc layouts.
constexpr u64 kGameOffsets[] = {0, 0xFB20, 0x20600, 0x2080000, 0xFD90000};
constexpr u64 kVolumeOffset = 0x10000;
constexpr std::size_t kMagicSize = sizeof(kGdfxMagic) - 1;
constexpr u32 kMinRootSize = 13;
constexpr u32 kMaxRootSize = 0x2000000;

class DiscImageEntry final : public ImageEntry {
 public:
  // `data` is what the image holds of the file. A damaged image may hold less than the file's size.
  DiscImageEntry(Device* device, Entry* parent, const EntryInfo& info, std::span<u8> data = {})
      : ImageEntry(device, parent, info), data_(data) {}

  std::span<u8> data() const { return data_; }

  X_STATUS Open(u32 desired_access, File** out_file) override;
  bool can_map() const override { return true; }
  std::unique_ptr<memory::MappedMemory> OpenMapped(memory::MappedMemory::Mode mode, u64 offset,
                                                   u64 length) override {
    // A folder or an empty file has no data, so even offset 0 yields null. A length of 0 means up
    // to the end: for 100 bytes and offset 90, lengths 0 and 50 both map 10 bytes.
    if (mode != memory::MappedMemory::Mode::kRead || offset >= data_.size()) return nullptr;
    const u64 available = data_.size() - offset;
    return std::make_unique<memory::MappedMemory>(data_.data() + offset,
                                                  length ? std::min(length, available) : available);
  }

 private:
  const std::span<u8> data_;
};

class DiscImageFile final : public File {
 public:
  DiscImageFile(u32 desired_access, DiscImageEntry* entry)
      : File(desired_access, entry), data_(entry->data()) {}

  X_STATUS ReadSync(std::span<u8> buffer, u64 byte_offset, u64* out_bytes_read) override {
    *out_bytes_read = 0;
    // This test also keeps the subtraction below from wrapping. In a 100-byte file, a 64-byte read
    // at 80 succeeds with 20 bytes, while one at 100 is the end of the file.
    if (byte_offset >= data_.size()) return status::kEndOfFile;
    const u64 count = std::min<u64>(buffer.size(), data_.size() - byte_offset);
    std::memcpy(buffer.data(), data_.data() + byte_offset, count);
    *out_bytes_read = count;
    return status::kSuccess;
  }
  // Refused whatever access the file was opened with, since Open does not look at desired_access.
  X_STATUS WriteSync(std::span<const u8>, u64, u64*) override { return status::kAccessDenied; }
  X_STATUS SetLength(u64) override { return status::kAccessDenied; }

 private:
  const std::span<u8> data_;
};

// Nothing here keeps the new file, so releasing it is up to whoever receives the pointer.
X_STATUS DiscImageEntry::Open(u32 desired_access, File** out_file) {
  *out_file = new DiscImageFile(desired_access, this);
  return status::kSuccess;
}

// The bytes of the image from an offset on, at most `length`.
std::span<u8> BytesAt(const memory::MappedMemory& image, u64 offset, u64 length) {
  // Callers detect truncation by comparing the size of the result with what they asked for: 32
  // bytes at offset 990 of a 1,000-byte image come back as 10.
  if (offset >= image.size()) return {};
  return {image.data() + offset, std::min(length, image.size() - offset)};
}

}  // namespace

DiscImageDevice::DiscImageDevice(std::string_view mount_path,
                                 const std::filesystem::path& host_path)
    : Device(mount_path), host_path_(host_path) {}

DiscImageDevice::~DiscImageDevice() = default;

bool DiscImageDevice::Initialize() {
  mmap_ = memory::MappedMemory::Open(host_path_, memory::MappedMemory::Mode::kRead);
  if (!mmap_) {
    QEL_LOG_ERROR(log::fs, "Disc image could not be mapped");
    return false;
  }
  if (const Error error = Verify(); error != Error::kSuccess) {
    QEL_LOG_ERROR(log::fs, "Failed to verify disc image header: {}", static_cast<i32>(error));
    return false;
  }
  if (const Error error = ReadAllEntries(); error != Error::kSuccess) {
    QEL_LOG_ERROR(log::fs, "Failed to read all GDFX entries: {}", static_cast<i32>(error));
    return false;
  }
  return true;
}

DiscImageDevice::Error DiscImageDevice::Verify() {
  for (const u64 game_offset : kGameOffsets) {
    // The eight bytes after the magic are the root folder's sector and its size.
    const std::span volume = BytesAt(*mmap_, game_offset + kVolumeOffset, kMagicSize + 8);
    // kGameOffsets is ascending, so once one offset is too close to the end, the later ones are
    // too. A new offset must keep that order.
    if (volume.size() < kMagicSize + 8) break;
    if (std::memcmp(volume.data(), kGdfxMagic, kMagicSize) != 0) continue;
    game_offset_ = game_offset;
    std::memcpy(&root_sector_, &volume[kMagicSize], 4);
    std::memcpy(&root_size_, &volume[kMagicSize + 4], 4);
    const bool possible = root_size_ >= kMinRootSize && root_size_ <= kMaxRootSize;
    // The first magic found decides. An impossible root size is an error and does not send the
    // search on to the next offset.
    return possible ? Error::kSuccess : Error::kImpossibleRootSize;
  }
  return Error::kNoVolume;
}

DiscImageDevice::Error DiscImageDevice::ReadAllEntries() {
  // Widened before the multiplication, as a byte offset in a large image does not fit in 32 bits.
  const auto offset_of = [this](u32 sector) { return game_offset_ + u64{sector} * kGdfxBlockSize; };
  GdfxSource source;
  // The callbacks capture locals by reference. That holds because `source` is used only during the
  // ReadGdfxTree call below.
  source.read = [&](u32 block, u32 offset, std::span<u8> buffer) {
    const std::span bytes = BytesAt(*mmap_, offset_of(block) + offset, buffer.size());
    std::ranges::copy(bytes, buffer.begin());
    // A short count is normal near the end of the image: the tree reader asks for the longest
    // possible record, 269 bytes, and then checks that the actual one fits.
    return bytes.size();
  };
  source.report_unreadable = [](u32 block, u32 offset, bool) {
    QEL_LOG_ERROR(log::fs, "The folder record at block {:#x} + {:#x} lies outside the image", block,
                  offset);
  };
  source.make_entry = [&](Entry* parent, const GdfxRecord& record) {
    const EntryInfo info{
        .name = record.name,
        .attributes = record.attributes | kAttributeReadOnly,
        .size = record.length,
        .allocation_size = allocated_size(record.length, bytes_per_sector()),
        .create_timestamp = chrono::kUnixEpoch,
        .write_timestamp = chrono::kUnixEpoch,
    };
    // Folders get no data span and are left out of the totals. The tree reader fetches their
    // records itself through `read`.
    if (record.attributes & kAttributeDirectory) {
      return std::make_unique<DiscImageEntry>(this, parent, info);
    }
    const std::span data = BytesAt(*mmap_, offset_of(record.block), record.length);
    // The entry is kept with its recorded size, and reads beyond what the image holds return
    // kEndOfFile.
    if (data.size() < record.length) {
      QEL_LOG_WARN(log::fs, "The disc image ends before the file '{}' does", record.name);
    }
    ++file_count_;
    total_bytes_ += record.length;
    return std::make_unique<DiscImageEntry>(this, parent, info, data);
  };

  // make_entry adds to both totals, so they start from zero on each call.
  file_count_ = 0;
  total_bytes_ = 0;
  // The root has no record of its own in the tree, so it is made here, without a parent, for the
  // reader to add children to.
  root_entry_ = std::make_unique<DiscImageEntry>(this, nullptr, EntryInfo{});
  return ReadGdfxTree(source, root_sector_, root_entry_.get()) ? Error::kSuccess
                                                               : Error::kUnreadableTree;
}

Entry* DiscImageDevice::ResolvePath(std::string_view path) {
  QEL_LOG_DEBUG(log::fs, "DiscImageDevice::ResolvePath({})", path);
  return Device::ResolvePath(path);
}

// Prints one summary line in place of the entry tree that Device::Dump writes, so it works without
// a root entry or a mapping.
void DiscImageDevice::Dump(string::StringBuffer* buffer) {
  auto lock = thread::global_critical_region::Acquire();
  buffer->AppendFormat(
      "{}: {} files, {} bytes (game_offset={:#x}, root_sector={}, root_size={}, host_size={})\n",
      mount_path(), file_count_, total_bytes_, game_offset_, root_sector_, root_size_,
      mmap_ ? mmap_->size() : 0);
}

u32 DiscImageDevice::total_allocation_units() const {
  return static_cast<u32>((mmap_ ? mmap_->size() : 0) / bytes_per_sector());
}

}  // namespace qel::filesystem
