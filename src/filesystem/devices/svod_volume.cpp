/*
 * Builds the entry tree of a disc file system that is spread over numbered data files with hash
 * blocks in between. ReadTree has to find the magic first, because that search sets block_shift_
 * and base_, on which the later block lookups depend. The GDFX reader then walks the directories
 * through callbacks, which turn block numbers into a file and an offset. File entries get their
 * block lists while the tree is built, so afterwards they need the data files but no longer the
 * SvodVolume.
 */
#include <qel/logging.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <optional>

#include "filesystem/devices/gdfx_tree.h"
#include "filesystem/devices/package_entry.h"
#include "filesystem/devices/package_volume.h"

namespace qel::filesystem {

namespace {

// A disc's file system in data files of 82,824 blocks each. There are hash blocks at the start of
// each file and after every 408 blocks.
constexpr u64 kBlocksPerFragment = 82824;
constexpr u64 kBlocksPerHash = 408;
constexpr u64 kHashBlockSize = 0x1000;
constexpr u64 kFirstBlockOffset = 0x2000;
constexpr u64 kFragmentSize = 0xA290000;

constexpr u32 kAllocationUnit = 0x1000;

class SvodVolume {
 public:
  // The header is only read here; the descriptor is copied. A data file count of 0 is treated as a
  // single file, just like 1.
  SvodVolume(Device* device, const StfsHeader& header, const PackageFiles& files)
      : device_(device),
        files_(files),
        descriptor_(header.metadata.svod_volume()),
        single_file_(header.metadata.data_file_count() <= 1) {}

  std::unique_ptr<Entry> ReadTree() {
    const u64 magic_offset = FindMagic();
    if (!magic_offset) return nullptr;
    std::array<u8, 16> root_record;
    // The root record follows the magic directly. The magic's terminating zero is not stored on
    // the disc, hence the - 1.
    const u64 root_offset = magic_offset + sizeof(kGdfxMagic) - 1;
    if (files_.Read(0, root_offset, root_record) != root_record.size()) {
      QEL_LOG_ERROR(log::fs, "ReadSVOD failed to read root block data at 0x{:X}", root_offset);
      return nullptr;
    }
    u32 root_block;
    u16 date;
    u16 time;
    // The fields are copied in the host's byte order, without the swap that the package header
    // needs. memcpy also avoids any demand on their alignment.
    std::memcpy(&root_block, &root_record[0], 4);
    std::memcpy(&date, &root_record[8], 2);
    std::memcpy(&time, &root_record[12], 2);
    // This has to be set before the tree is read: the callbacks give this one timestamp to every
    // entry they make, as they take none from the directory records.
    timestamp_ = decode_fat_timestamp(date, time);

    const EntryInfo info{.create_timestamp = timestamp_, .write_timestamp = timestamp_};
    auto root = std::make_unique<StfsContainerEntry>(device_, nullptr, info, &files_);
    // The callbacks capture this object, which ReadSvodVolume creates as a temporary, so the
    // source must not be kept beyond ReadTree.
    const GdfxSource source{
        .read = [this](u32 block, u32 offset, std::span<u8> buffer) -> std::size_t {
          const Position position = LocateRecord(block, offset);
          return files_.Read(position.fragment, position.offset, buffer);
        },
        .report_unreadable =
            [this](u32 block, u32 offset, bool is_name) {
              const Position position = LocateRecord(block, offset);
              QEL_LOG_ERROR(log::fs,
                            "ReadEntrySVOD failed to read directory entry{} at 0x{:X} in file {}",
                            is_name ? " name" : "", position.offset, position.fragment);
            },
        .make_entry = [this](Entry* parent,
                             const GdfxRecord& record) { return MakeEntry(parent, record); },
    };
    // When the walk fails, the partly built tree is destroyed with `root` and the caller gets
    // null.
    return ReadGdfxTree(source, root_block, root.get()) ? std::move(root) : nullptr;
  }

 private:
  struct Position {
    u64 fragment;
    u64 offset;
  };

  // Finds the volume descriptor, which determines the layout. Returns its offset in the first file,
  // or 0.
  u64 FindMagic() {
    // With the enhanced layout only 0x2000 is tried; the other places are not a fallback for it. A
    // return value of 0 can stand for failure because no layout has its magic at offset 0.
    if (descriptor_.enhanced_layout) {
      if (HasMagic(0x2000)) {
        QEL_LOG_INFO(log::fs, "SVOD uses an EGDF layout. Magic block present at 0x2000.");
        block_shift_ = 2;
        return 0x2000;
      }
      LogMissingMagic("SVOD uses an EGDF layout, but the magic block was not found.");
      return 0;
    }
    if (HasMagic(0x12000)) {
      LogXsfLayout();
      return 0x12000;
    }
    if (HasMagic(0xD000)) {
      if (single_file_) {
        QEL_LOG_INFO(log::fs, "SVOD is a single file. Magic block present at 0xD000.");
        // Locate adds base_ to 0x2000, so the first block of the file is then at 0xB000 + 0x2000 =
        // 0xD000, where the magic was found.
        base_ = 0xB000;
      } else {
        QEL_LOG_ERROR(log::fs,
                      "SVOD is not a single file, but the magic block was found at 0xD000.");
      }
      return 0xD000;
    }
    LogMissingMagic("Could not locate SVOD magic block.");
    return 0;
  }

  void LogMissingMagic(const char* message) const {
    // A failed read explains a missing magic better than the layout does, so it takes precedence
    // over the caller's message.
    if (unreadable_magic_) {
      QEL_LOG_ERROR(log::fs, "ReadSVOD failed to read SVOD magic at 0x{:X}", *unreadable_magic_);
    } else {
      QEL_LOG_ERROR(log::fs, "{}", message);
    }
  }

  // With or without the XSF header, the blocks are in the same places.
  void LogXsfLayout() const {
    std::array<u8, 3> header;
    if (files_.Read(0, 0x2000, header) != header.size()) {
      QEL_LOG_ERROR(log::fs, "ReadSVOD failed to read SVOD XSF magic at 0x2000");
    } else if (std::memcmp(header.data(), "XSF", header.size()) == 0) {
      QEL_LOG_INFO(log::fs, "SVOD uses an XSF layout. Magic block present at 0x12000.");
      QEL_LOG_INFO(log::fs, "Game was likely converted using a third-party tool.");
    } else {
      QEL_LOG_INFO(log::fs, "SVOD appears to use an XSF layout, but no header is present.");
      QEL_LOG_INFO(log::fs, "SVOD magic block found at 0x12000");
    }
  }

  bool HasMagic(u64 offset) {
    std::array<u8, sizeof(kGdfxMagic) - 1> magic;
    if (files_.Read(0, offset, magic) != magic.size()) {
      // Only the first failure is kept. It is not logged yet, since a later offset may still hold
      // the magic: a file too short for 0x12000 can have it at 0xD000.
      if (!unreadable_magic_) unreadable_magic_ = offset;
      return false;
    }
    return std::memcmp(magic.data(), kGdfxMagic, magic.size()) == 0;
  }

  // The position of a directory record, given as a byte offset in the folder that begins at
  // `block`.
  Position LocateRecord(u32 block, u32 offset) const {
    // Each block of a folder is located on its own, because hash blocks or the end of a file may
    // separate two neighbours. Widening `block` first keeps the sum from wrapping in 32 bits.
    Position position = Locate(u64{block} + offset / kGdfxBlockSize);
    position.offset += offset % kGdfxBlockSize;
    return position;
  }

  // For a block before the start of the volume, the number wraps around and yields a fragment that
  // does not exist.
  Position Locate(u64 block) const {
    // start_data_block counts in units of two blocks. With a start of 100 and no shift, block 300
    // becomes 300 - 200 = 100; with the shift of the enhanced layout it becomes 102.
    block += block_shift_ - 2 * u64{descriptor_.start_data_block};
    const u64 index = block % kBlocksPerFragment;
    // Index 407 has no extra hash block before it, index 408 has one, and so lies 0x1000 further
    // than its number alone would give. Block 82824 is index 0 of fragment 1.
    Position position{block / kBlocksPerFragment, base_ + kFirstBlockOffset +
                                                      index * kGdfxBlockSize +
                                                      index / kBlocksPerHash * kHashBlockSize};
    // base_ is not part of the index, so it can push the last blocks of a fragment past the end of
    // the file. They continue in the next one, behind its leading hash blocks.
    if (position.offset >= kFragmentSize) {
      position.offset = position.offset % kFragmentSize + kFirstBlockOffset;
      ++position.fragment;
    }
    return position;
  }

  std::unique_ptr<Entry> MakeEntry(Entry* parent, const GdfxRecord& record) {
    EntryInfo info{
        .name = record.name,
        .attributes = kAttributeDirectory | kAttributeReadOnly,
        .create_timestamp = timestamp_,
        .write_timestamp = timestamp_,
    };
    BlockList blocks;
    if (!(record.attributes & kAttributeDirectory)) {
      info.attributes = kAttributeNormal | kAttributeReadOnly;
      info.size = record.length;
      info.allocation_size = allocated_size(record.length, kAllocationUnit);
      blocks = FindBlocks(record);
    }
    return std::make_unique<StfsContainerEntry>(device_, parent, info, &files_, std::move(blocks));
  }

  BlockList FindBlocks(const GdfxRecord& record) const {
    BlockList blocks;
    // The size of the list is the number of bytes found so far. A file of length 0 gets an empty
    // list, and the last block is cut to the bytes that remain.
    for (u64 block = record.block; blocks.size() < record.length; ++block) {
      const Position position = Locate(block);
      // A fragment that does not exist has size 0, so this test catches it too. The entry keeps
      // its full recorded size and the blocks found up to here.
      if (position.offset >= files_.size(position.fragment)) {
        QEL_LOG_WARN(log::fs, "SVOD file {} only found {} bytes for file, expected {}", record.name,
                     blocks.size(), record.length);
        break;
      }
      blocks.Add(position.fragment, position.offset,
                 std::min<u64>(record.length - blocks.size(), kGdfxBlockSize));
    }
    return blocks;
  }

  Device* const device_;
  const PackageFiles& files_;
  const SvodDeviceDescriptor descriptor_;
  const bool single_file_;
  std::optional<u64> unreadable_magic_;  // The first offset at which reading the magic failed.
  u64 block_shift_ = 0;
  u64 base_ = 0;
  u64 timestamp_ = 0;
};

}  // namespace

std::unique_ptr<Entry> ReadSvodVolume(Device* device, const StfsHeader& header,
                                      const PackageFiles& files) {
  return SvodVolume(device, header, files).ReadTree();
}

}  // namespace qel::filesystem
