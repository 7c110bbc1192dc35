/*
 * Writes packages for tests in two forms: block volumes with hash tables, and disc sectors spread
 * over data files. For a block volume, StfsWriter first gives blocks to the folder list and the
 * entries and links them into chains, then VolumeMap turns block numbers into positions, and at
 * last header, blocks and tables are written there. WriteSvod needs no such plan: it walks through
 * the sectors in order, leaves room for hash blocks and writes the header last, when the number of
 * data files is known. Hashes are not computed; their places stay zero or unwritten.
 */
#include "package_fixture.h"

#include <algorithm>
#include <bit>
#include <concepts>
#include <cstring>
#include <fstream>
#include <iterator>
#include <set>

namespace qel::test {

namespace {

constexpr u32 kBlockSize = 0x1000;
// A table has an entry of 24 bytes for each of 170 blocks, which makes 4080 and fits into one
// block.
constexpr u32 kBlocksPerTable = 170;
constexpr u32 kEndOfChain = 0xFFFFFF;
constexpr u32 kHeaderBytes = 0x971A;

template <std::integral T>
void PutBig(std::string& bytes, std::size_t offset, T value) {
  value = std::byteswap(value);
  std::memcpy(bytes.data() + offset, &value, sizeof(value));
}

void PutLittle(std::string& bytes, std::size_t offset, u32 value, std::size_t size) {
  // Copies the low bytes, at most 4: 0x123456 with a size of 3 becomes 56 34 12, and the byte
  // after them is left alone.
  std::memcpy(bytes.data() + offset, &value, size);
}

// Rounds up: 0 bytes need no block, 4096 need one and 4097 need two.
u32 BlocksOf(std::size_t bytes) { return (bytes + kBlockSize - 1) / kBlockSize; }

std::string PackageHeader(const char* magic, u32 header_size, u32 data_files, u32 volume_type) {
  std::string header(kHeaderBytes, '\0');
  std::memcpy(header.data(), magic, 4);
  PutBig(header, 0x340, header_size);
  PutBig(header, 0x39D, data_files);
  PutBig(header, 0x3A9, volume_type);
  return header;
}

// The position of every block and table of a volume, in blocks from the volume's start. They are
// placed one after another, each table directly before the first block that needs it.
struct VolumeMap {
  std::vector<u64> blocks;
  std::vector<u64> tables[3];

  // With two copies, the first table is at 0 and 1 and blocks 0 to 169 are at 2 to 171. Block 170
  // is the first to need a second table, so a table of level 1 goes to 172, the next of level 0 to
  // 174 and the block itself to 176.
  VolumeMap(u32 block_count, u32 copies) {
    u64 next = 0;
    const auto lay_table = [&](int level) {
      tables[level].push_back(next);
      next += copies;
    };
    for (u32 block = 0; block < block_count; ++block) {
      const u32 group = block / kBlocksPerTable;
      if (block % kBlocksPerTable == 0) {
        // Level 2 begins with block 28,900, which is 170 times 170, where a second table of level
        // 1 becomes necessary.
        if (group == kBlocksPerTable) lay_table(2);
        if (group == 1 || (group > 1 && group % kBlocksPerTable == 0)) lay_table(1);
        lay_table(0);
      }
      blocks.push_back(next++);
    }
  }
};

class StfsWriter {
 public:
  StfsWriter(const std::filesystem::path& package, const StfsPackage& content)
      : file_(package, std::ios::binary), content_(content), entries_(content.entries) {}

  void Write() {
    // Comes first because the highest block taken gives the size of the volume. At least one
    // folder block is always taken, so there is a maximum.
    AssignBlocks();
    const u32 block_count = 1 + std::ranges::max(taken_);
    const u32 copies = content_.read_only ? 1 : 2;
    const VolumeMap map(block_count, copies);
    // A header of 0x971A bytes is rounded up to ten blocks, so the volume begins at 0xA000;
    // without a size it begins at 0x1000.
    const u64 base =
        content_.header_size ? BlocksOf(content_.header_size) * kBlockSize : kBlockSize;
    const auto write_block = [&](u64 position, std::string data) {
      data.resize(kBlockSize);
      file_.seekp(static_cast<std::streamoff>(base + position * kBlockSize));
      file_ << data;
    };

    // The header first: without a header size the volume begins inside it.
    WriteHeader(block_count);
    for (std::size_t i = 0; i < folder_blocks_.size(); ++i) {
      write_block(map.blocks[folder_blocks_[i]], FolderBlock(i));
    }
    for (const PackageEntry& entry : entries_) {
      for (std::size_t i = 0; i < entry.blocks.size(); ++i) {
        // Data of 5000 bytes gives 4096 and then 904, padded to a full block. A test that names
        // its own blocks may not name so many that one starts beyond the end of the data, or
        // substr throws.
        write_block(map.blocks[entry.blocks[i]], entry.data.substr(i * kBlockSize, kBlockSize));
      }
    }
    for (int level = 0; level < 3; ++level) {
      for (u32 index = 0; index < map.tables[level].size(); ++index) {
        // The copy that is out of date ends every chain.
        if (copies == 2) {
          write_block(map.tables[level][index] + !CopyInUse(level, index),
                      std::string(kBlockSize, '\xFF'));
        }
        write_block(map.tables[level][index] + CopyInUse(level, index), Table(level, index));
      }
    }
  }

 private:
  void AssignBlocks() {
    // Blocks that a test chose are reserved before any are handed out, whatever the order of the
    // entries.
    for (const PackageEntry& entry : entries_)
      taken_.insert(entry.blocks.begin(), entry.blocks.end());
    // The counter lives on between calls, so blocks are handed out in ascending order. If a test
    // chose 0 and 2, the folder list gets 1 and the next data begins at 3.
    auto take = [this, next = 0u](std::size_t count) mutable {
      std::vector<u32> blocks;
      for (; blocks.size() < count; ++next) {
        if (taken_.insert(next).second) blocks.push_back(next);
      }
      return blocks;
    };
    folder_blocks_ = take(std::max<std::size_t>(1, (entries_.size() + 63) / 64));
    Chain(folder_blocks_);
    for (PackageEntry& entry : entries_) {
      if (entry.blocks.empty()) entry.blocks = take(BlocksOf(entry.data.size()));
      Chain(entry.blocks);
    }
  }

  void Chain(const std::vector<u32>& blocks) {
    for (std::size_t i = 0; i < blocks.size(); ++i) {
      // Blocks 3 and 5 give 3 the successor 5, and 5 the end mark.
      next_[blocks[i]] = i + 1 < blocks.size() ? blocks[i + 1] : kEndOfChain;
    }
  }

  // Neighbouring tables and levels differ, so that a wrong choice shows.
  u32 CopyInUse(int level, u32 index) const {
    return content_.read_only ? 0 : (level + index + 1) % 2;
  }

  std::string Table(int level, u32 index) const {
    std::string table(kBlockSize, '\0');
    for (u32 i = 0; i < kBlocksPerTable; ++i) {
      // At level 0 this is a block number, above it the index of a table one level down: entry 3
      // of table 1 stands for 173.
      const u32 below = index * kBlocksPerTable + i;
      u32 word = 0;
      if (level > 0) {
        // Bit 30 tells which copy of the table below is in use. It has to come from CopyInUse, or
        // readers would land in the copy that ends every chain.
        word = CopyInUse(level - 1, below) << 30;
      } else if (const auto next = next_.find(below); next != next_.end()) {
        word = next->second;
      }
      PutBig(table, i * 24 + 20, word);
    }
    return table;
  }

  std::string FolderBlock(std::size_t number) const {
    std::string block(kBlockSize, '\0');
    for (std::size_t i = 0; i < 64 && number * 64 + i < entries_.size(); ++i) {
      const PackageEntry& entry = entries_[number * 64 + i];
      const std::size_t record = i * 64;
      // The name has room for 0x28 bytes, because its length follows directly; the top bit of that
      // byte marks a folder.
      std::memcpy(block.data() + record, entry.name.data(), entry.name.size());
      block[record + 0x28] = static_cast<char>(entry.name.size() | (entry.folder ? 0x80 : 0));
      PutLittle(block, record + 0x2C, entry.blocks.size(), 3);
      PutLittle(block, record + 0x2F, entry.blocks.empty() ? 0 : entry.blocks[0], 3);
      PutBig(block, record + 0x32, entry.parent);
      PutBig(block, record + 0x34, static_cast<u32>(entry.data.size()));
      // Dates are in the FAT format: 0x3CB1 is year 30 from 1980, month 5, day 17, and 0x6DA5 is
      // hour 13, minute 45 and 5 units of two seconds.
      PutBig(block, record + 0x38, u32{0x3CB1'6DA5});  // 2010-05-17 13:45:10
      PutBig(block, record + 0x3C, u32{0x3CB2'0000});  // 2010-05-18 00:00:00
    }
    return block;
  }

  void WriteHeader(u32 block_count) {
    std::string header =
        PackageHeader(content_.read_only ? "LIVE" : "CON ", content_.header_size, 0, 0);
    const int top =
        block_count > kBlocksPerTable * kBlocksPerTable ? 2 : block_count > kBlocksPerTable;
    // No table lies above the top one, so the header has to tell which of its copies is in use.
    // With up to 170 blocks that is copy 1, stored as 2.
    header[0x37B] = static_cast<char>(content_.read_only ? 1 : CopyInUse(top, 0) << 1);
    PutLittle(header, 0x37C, folder_blocks_.size(), 2);
    PutLittle(header, 0x37E, folder_blocks_[0], 3);
    PutBig(header, 0x395, block_count);
    file_ << header;
  }

  std::ofstream file_;
  const StfsPackage& content_;
  std::vector<PackageEntry> entries_;
  std::set<u32> taken_;
  std::vector<u32> folder_blocks_;
  std::map<u32, u32> next_;
};

}  // namespace

void WriteStfs(const std::filesystem::path& package, const StfsPackage& content) {
  StfsWriter(package, content).Write();
}

std::filesystem::path SvodDataFile(const std::filesystem::path& package, u32 fragment) {
  // The number is appended to three zeros, so a fragment from 0 to 9 gives the four digits of the
  // name.
  return package.string() + ".data/Data000" + std::to_string(fragment);
}

void WriteSvod(const std::filesystem::path& package, const DiscSectors& disc, SvodForm form) {
  // Plain volumes keep the disc's sector numbers; the others begin with the sector of the volume
  // descriptor.
  const u32 first = form == SvodForm::kPlain ? 0 : disc.begin()->first;
  // A block is two sectors. If the disc begins with sector 32, the single file starts at block 16
  // and the enhanced form at 17.
  const u32 start_block =
      form == SvodForm::kPlain ? 0 : (first + (form == SvodForm::kEnhanced ? 2 : 0)) / 2;
  const bool single_file = form == SvodForm::kSingleFile;

  // The sectors follow one another, with hash blocks at the start of each data file and after every
  // 408.
  std::vector<std::ofstream> files;
  const auto open_next = [&] {
    const u32 number = files.size();
    std::filesystem::create_directories(SvodDataFile(package, 0).parent_path());
    files.emplace_back(SvodDataFile(package, number), std::ios::binary);
  };
  if (single_file) {
    files.emplace_back(package, std::ios::binary);
  } else {
    open_next();
  }
  // Two hash blocks come before the first sector, and in a single file the header's room of 0xB000
  // bytes comes before those.
  u64 offset = (single_file ? 0xB000 : 0) + 0x2000;
  u32 in_file = 0;
  for (u32 sector = first; const auto& [start, data] : disc) {
    for (std::size_t done = 0; done < data.size();) {
      // Sectors that the disc does not mention still move the offset, which leaves a gap in the
      // file. The parts must be in ascending order and must not overlap, since the counter never
      // goes back.
      if (sector >= start) {
        files.back().seekp(static_cast<std::streamoff>(offset));
        std::string bytes = data.substr(done, kSectorSize);
        done += bytes.size();
        bytes.resize(kSectorSize);
        files.back() << bytes;
      }
      ++sector;
      offset += kSectorSize;
      if (++in_file == 203 * 408) {
        open_next();
        offset = 0x2000;
        in_file = 0;
      } else if (in_file % 408 == 0) {
        offset += 0x1000;
      }
    }
  }

  // A data file that another follows is full, whatever was written of it.
  for (std::size_t i = 0; i + 1 < files.size(); ++i) {
    files[i].close();
    // The size is 0x2000 for the first hashes, 203 times 408 sectors of 2048 bytes and 202 further
    // hash blocks. Closing the stream first makes sure that its buffered data is in the file
    // before the size changes.
    std::filesystem::resize_file(SvodDataFile(package, i), 0xA290000);
  }

  std::string header = PackageHeader("LIVE", kHeaderBytes, single_file ? 1 : files.size(), 1);
  header[0x391] = form == SvodForm::kEnhanced ? 0x40 : 0;
  PutLittle(header, 0x395, start_block, 3);
  if (single_file) {
    // The stream that is already open is used, because opening the package again would empty it.
    files[0].seekp(0);
    files[0] << header;
  } else {
    std::ofstream(package, std::ios::binary) << header;
  }
}

}  // namespace qel::test
