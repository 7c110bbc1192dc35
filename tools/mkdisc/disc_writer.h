#pragma once

#include <qel/types.h>

#include <filesystem>
#include <map>
#include <string>
#include <vector>

namespace qel::mkdisc {

// A file or a folder of the disc to write.
struct DiscNode {
  std::string name;
  std::string data;
  std::vector<DiscNode> children = {};
  u8 attributes = 0x80;  // 0x10 makes it a folder
  u32 sector = 0;        // the sector of a file's data; 0 selects the next free one
};

inline DiscNode DiscFolder(std::string name, std::vector<DiscNode> children) {
  return {std::move(name), {}, std::move(children), 0x10};
}

constexpr u32 kSectorSize = 2048;

// The written sectors of a disc's file system, each piece under its first sector. Gaps stay
// unwritten, so that a disc of many gigabytes costs nothing.
using DiscSectors = std::map<u32, std::string>;

// How the records of a folder hang together: each shape is read in the same order.
enum class RecordTree { kBalanced, kChain };

DiscSectors LayDisc(const std::vector<DiscNode>& root, RecordTree shape = RecordTree::kBalanced);

// Writes the sectors to a host file, after `game_offset` bytes of other content.
void WriteDisc(const std::filesystem::path& image, const DiscSectors& sectors, u64 game_offset = 0);

}  // namespace qel::mkdisc
