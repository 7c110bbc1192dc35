/*
 * Lays out a disc's file system in memory and writes it to a host file. Files and subfolders are
 * placed before the folder that holds them, because a folder's records contain the sector and
 * length of each child. The volume descriptor comes last, since it points to the root folder, but
 * has a fixed sector that next_ starts behind.
 */
#include "disc_writer.h"

#include <cstring>
#include <fstream>
#include <span>
#include <stdexcept>

namespace qel::mkdisc {

namespace {

constexpr u32 kVolumeSector = 32;

u32 SectorsOf(std::size_t bytes) { return (bytes + kSectorSize - 1) / kSectorSize; }

class DiscWriter {
 public:
  explicit DiscWriter(RecordTree shape) : shape_(shape) {}

  DiscSectors Write(const std::vector<DiscNode>& root) {
    const Extent folder = PlaceFolder(root);
    std::string volume = "MICROSOFT*XBOX*MEDIA";
    Append(volume, folder.sector);
    Append(volume, folder.length);
    sectors_[kVolumeSector] = volume;
    return std::move(sectors_);
  }

 private:
  struct Extent {
    u32 sector;
    u32 length;
  };
  struct Record {
    const DiscNode* node;
    Extent extent;
  };

  template <typename T>
  static void Append(std::string& bytes, T value) {
    bytes.append(reinterpret_cast<const char*>(&value), sizeof(value));
  }

  Extent Place(std::string data, u32 sector = 0) {
    // A given sector also moves the position for everything placed afterwards. Empty data gets the
    // current position with length 0 and takes up no sector.
    if (sector) next_ = sector;
    const Extent extent{next_, static_cast<u32>(data.size())};
    next_ += SectorsOf(data.size());
    if (!data.empty()) sectors_[extent.sector] = std::move(data);
    return extent;
  }

  Extent PlaceFolder(const std::vector<DiscNode>& children) {
    std::vector<Record> records;
    for (const DiscNode& node : children) {
      const bool folder = node.attributes & 0x10;
      records.push_back(
          {&node, folder ? PlaceFolder(node.children) : Place(node.data, node.sector)});
    }
    std::string block;
    PlaceRecords(block, records);
    block.resize(SectorsOf(block.size()) * kSectorSize, '\xFF');
    return Place(std::move(block));
  }

  // Adds the records as a tree whose in-order traversal yields their order, and returns the root's
  // offset in units of 4 bytes.
  u16 PlaceRecords(std::string& block, std::span<const Record> records) {
    if (records.empty()) return 0;
    // The chain takes the last record as root and leaves the rest to its left; the balanced tree
    // takes the middle. Of five records, these are indices 4 and 2. Nothing is sorted, so the
    // order is the caller's.
    const std::size_t middle =
        shape_ == RecordTree::kChain ? records.size() - 1 : records.size() / 2;
    const auto& [node, extent] = records[middle];

    // Reserves room for the offsets of the two subtrees, which are known only after the recursion
    // has placed them.
    std::string record(4, '\0');
    Append(record, extent.sector);
    Append(record, extent.length);
    Append(record, node->attributes);
    Append(record, static_cast<u8>(node->name.size()));
    record += node->name;
    record.resize((record.size() + 3) / 4 * 4, '\xFF');
    // No record crosses the end of a sector.
    if (block.size() % kSectorSize + record.size() > kSectorSize) {
      block.resize(SectorsOf(block.size()) * kSectorSize, '\xFF');
    }
    // Kept as an offset because the recursion appends to block and may reallocate it.
    const std::size_t place = block.size();
    block += record;
    const u16 subtrees[] = {PlaceRecords(block, records.first(middle)),
                            PlaceRecords(block, records.subspan(middle + 1))};
    std::memcpy(block.data() + place, subtrees, sizeof(subtrees));
    // Records are padded to 4 bytes, so the division is exact. The value 0 can stand for no
    // subtree, because only the topmost record lies at offset 0.
    return static_cast<u16>(place / 4);
  }

  RecordTree shape_;
  u32 next_ = kVolumeSector + 1;
  DiscSectors sectors_;
};

}  // namespace

DiscSectors LayDisc(const std::vector<DiscNode>& root, RecordTree shape) {
  return DiscWriter(shape).Write(root);
}

void WriteDisc(const std::filesystem::path& image, const DiscSectors& sectors, u64 game_offset) {
  std::ofstream file(image, std::ios::binary);
  u64 end = 0;
  for (const auto& [sector, data] : sectors) {
    file.seekp(static_cast<std::streamoff>(game_offset + u64{sector} * kSectorSize));
    file << data;
    // The map is ordered by sector, so the last piece sets the end, rounded up to a whole sector.
    end = game_offset + u64{sector + SectorsOf(data.size())} * kSectorSize;
  }
  // Closing flushes the data, so the check below also sees late write errors, and the resize then
  // pads the last sector.
  file.close();
  if (!file) throw std::runtime_error("cannot write " + image.string());
  std::filesystem::resize_file(image, end);
}

}  // namespace qel::mkdisc
