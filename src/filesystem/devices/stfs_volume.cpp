#include <qel/logging.h>
#include <qel/memory/byte_order.h>
#include <qel/string/utf8.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <unordered_map>
#include <vector>

#include "filesystem/devices/package_entry.h"
#include "filesystem/devices/package_volume.h"

namespace qel::filesystem {

namespace {

constexpr u32 kBlockSize = 0x1000;
constexpr u32 kEndOfChain = 0xFFFFFF;
constexpr u32 kRecordSize = 64;
constexpr u32 kMaxNameLength = 40;
constexpr u16 kRootIndex = 0xFFFF;

// How many data blocks a hash table covers, by its level.
constexpr u32 kBlocksPerTable[] = {170, 170 * 170, 170 * 170 * 170};

using Block = std::array<u8, kBlockSize>;

// A volume of blocks under a tree of hash tables. The lowest tables link the blocks of each file
// into a chain. In a writable volume every table has two copies, and its parent table selects the
// current one.
class StfsVolume {
 public:
  StfsVolume(Device* device, const StfsHeader& header, const PackageFiles& files)
      : device_(device),
        files_(files),
        descriptor_(header.metadata.stfs_volume()),
        base_(header.first_block_offset()),
        copies_(descriptor_.read_only_format ? 1 : 2) {
    while (top_level_ < 2 && descriptor_.total_block_count > kBlocksPerTable[top_level_]) {
      ++top_level_;
    }
  }

  std::unique_ptr<Entry> ReadTree() {
    auto root = std::make_unique<StfsContainerEntry>(device_, nullptr, EntryInfo{}, &files_);
    const u32 expected = descriptor_.file_table_block_count;
    u32 block = descriptor_.file_table_block;
    u32 count = 0;
    for (; count < expected && block != kEndOfChain && TakeBlock(block); ++count) {
      Block records;
      if (files_.Read(0, BlockOffset(block), records) != kBlockSize) {
        QEL_LOG_ERROR(log::fs, "ReadSTFS failed to read directory block at 0x{:X}",
                      BlockOffset(block));
        return nullptr;
      }
      for (u32 i = 0; i < kBlockSize && records[i] != 0; i += kRecordSize) {
        ReadRecord(&records[i], root.get());
      }
      block = NextBlock(block);
    }
    if (count != expected || block != kEndOfChain) {
      QEL_LOG_WARN(log::fs, "STFS read {} file table blocks, but STFS headers expected {}!",
                   block == kEndOfChain ? count : count + 1, expected);
    }
    if (count < expected) device_->MarkDamaged();
    return root;
  }

 private:
  struct Folder {
    Entry* entry;  // Null for a file, or for an entry that was left out.
    int depth;
  };

  void ReadRecord(const u8* record, Entry* root) {
    const u8 flags = record[0x28];
    const u32 name_length = flags & 0x3F;
    const bool is_directory = flags & 0x80;
    const u16 parent_index = memory::load_and_swap<u16>(record + 0x32);
    const Folder parent = parent_index == kRootIndex       ? Folder{root, 0}
                          : parent_index < folders_.size() ? folders_[parent_index]
                                                           : Folder{};
    // Later records name their folder by its number, so one that is left out counts as well.
    Folder& self = folders_.emplace_back();
    const std::string name =
        string::utf8_from_bytes({reinterpret_cast<const char*>(record), name_length});
    if (!is_entry_name(name) || name_length > kMaxNameLength || !parent.entry ||
        parent.depth == kMaxFolderDepth) {
      QEL_LOG_WARN(log::fs, "STFS entry {} is damaged and left out", folders_.size() - 1);
      device_->MarkDamaged();
      return;
    }

    const u32 size = memory::load_and_swap<u32>(record + 0x34);
    const auto load_time = [record](u32 offset) {
      return decode_fat_timestamp(memory::load_and_swap<u16>(record + offset),
                                  memory::load_and_swap<u16>(record + offset + 2));
    };
    const EntryInfo info{
        .name = name,
        .attributes = is_directory ? kAttributeDirectory : kAttributeNormal | kAttributeReadOnly,
        .size = size,
        .allocation_size = allocated_size(size, kBlockSize),
        .create_timestamp = load_time(0x38),
        .write_timestamp = load_time(0x3C),
    };
    BlockList blocks;
    if (!is_directory) {
      blocks =
          ReadChain(name, load_block_number(record + 0x2F), size, load_block_number(record + 0x2C));
    }
    Entry* entry = parent.entry->AddChild(std::make_unique<StfsContainerEntry>(
        device_, parent.entry, info, &files_, std::move(blocks)));
    if (is_directory) self = {entry, parent.depth + 1};
  }

  BlockList ReadChain(const std::string& name, u32 block, u32 size, u32 expected_count) {
    BlockList blocks;
    u32 count = 0;
    for (; blocks.size() < size && block != kEndOfChain && TakeBlock(block); ++count) {
      const u64 offset = BlockOffset(block);
      if (offset >= files_.size(0)) break;
      blocks.Add(0, offset, std::min<u64>(size - blocks.size(), kBlockSize));
      block = NextBlock(block);
    }
    if (blocks.size() < size) {
      QEL_LOG_WARN(log::fs,
                   "STFS file {} only found {} bytes for file, expected {} ({} bytes missing)",
                   name, blocks.size(), size, size - blocks.size());
    }
    if (count != expected_count) {
      QEL_LOG_WARN(
          log::fs,
          "STFS failed to read correct block-chain for entry {}, read {} blocks, expected {}", name,
          count, expected_count);
    }
    return blocks;
  }

  // A block belongs to one chain. Damaged chains run in circles or into one another: they end
  // there.
  bool TakeBlock(u32 block) {
    if (block >= taken_.size()) taken_.resize(block + 1);
    if (taken_[block]) return false;
    taken_[block] = true;
    return true;
  }

  // A table is stored directly before the first block that needs it: a lowest-level table before
  // each group of 170 blocks, a table of a higher level as soon as there are two tables below it.
  u64 BlockOffset(u32 block) const {
    u64 tables = block / kBlocksPerTable[0] + 1;
    for (int level = 1; level < 3; ++level) {
      if (block >= kBlocksPerTable[level - 1]) tables += block / kBlocksPerTable[level] + 1;
    }
    return base_ + (block + tables * copies_) * kBlockSize;
  }

  // The offset of the first copy of the table that covers the block at that level. Higher tables
  // are stored first.
  u64 TableOffset(u32 block, int level) const {
    u32 first_block = block - block % kBlocksPerTable[level];
    if (level > 0) first_block = std::max(first_block, kBlocksPerTable[level - 1]);
    return BlockOffset(first_block) - (level + 1) * copies_ * kBlockSize;
  }

  u32 NextBlock(u32 block) {
    const Block* table = GetTable(block, 0);
    return table ? TableWord(*table, block, 0) & 0xFFFFFF : kEndOfChain;
  }

  // The table's entry for the block, or for the table below it that covers the block.
  static u32 TableWord(const Block& table, u32 block, int level) {
    const u32 index = (level ? block / kBlocksPerTable[level - 1] : block) % 170;
    return memory::load_and_swap<u32>(&table[index * 24 + 20]);
  }

  // Null when the table cannot be read, or the parent that selects its current copy.
  const Block* GetTable(u32 block, int level) {
    const u64 offset = TableOffset(block, level);
    if (const auto cached = tables_.find(offset); cached != tables_.end()) {
      return cached->second.get();
    }
    std::unique_ptr<Block>& table = tables_[offset];
    bool second_copy = false;
    if (!descriptor_.read_only_format) {
      if (level >= top_level_) {
        second_copy = descriptor_.second_copy_active;
      } else if (const Block* above = GetTable(block, level + 1)) {
        second_copy = TableWord(*above, block, level + 1) & 0x40000000;
      } else {
        return nullptr;
      }
    }
    const u64 position = offset + (second_copy ? kBlockSize : 0);
    table = std::make_unique<Block>();
    if (files_.Read(0, position, *table) != kBlockSize) {
      QEL_LOG_ERROR(log::fs, "GetBlockHash failed to read level{} hash table at 0x{:X}", level,
                    position);
      table.reset();
    }
    return table.get();
  }

  Device* const device_;
  const PackageFiles& files_;
  const StfsVolumeDescriptor descriptor_;
  const u64 base_;
  const u32 copies_;
  int top_level_ = 0;

  std::vector<Folder> folders_;  // By the number of their record.
  std::vector<bool> taken_;
  std::unordered_map<u64, std::unique_ptr<Block>> tables_;  // By offset; null for unreadable ones.
};

}  // namespace

std::unique_ptr<Entry> ReadStfsVolume(Device* device, const StfsHeader& header,
                                      const PackageFiles& files) {
  return StfsVolume(device, header, files).ReadTree();
}

}  // namespace qel::filesystem
