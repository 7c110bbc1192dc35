#pragma once

#include <qel/types.h>

#include <filesystem>
#include <string>
#include <vector>

#include "mkdisc/disc_writer.h"

namespace qel::test {

// A package may hold a disc's file system.
using namespace mkdisc;

// A file or folder of a block volume that a test writes.
struct PackageEntry {
  std::string name;
  std::string data;
  bool folder = false;
  u16 parent = 0xFFFF;           // index of its folder; 0xFFFF is the root
  std::vector<u32> blocks = {};  // the blocks of the data; empty takes the next free blocks
};

struct StfsPackage {
  std::vector<PackageEntry> entries;
  bool read_only = false;  // one copy of each hash table instead of two
  u32 header_size = 0x971A;
};

void WriteStfs(const std::filesystem::path& package, const StfsPackage& content);

// How a disc's sectors are stored in a package.
enum class SvodForm {
  kPlain,       // data files, the volume descriptor at 0x12000
  kEnhanced,    // data files, the volume descriptor at 0x2000
  kSingleFile,  // within the package file itself
};

// Writes the package and, unless it is a single file, the folder of its data files beside it.
void WriteSvod(const std::filesystem::path& package, const DiscSectors& disc, SvodForm form);

// The host file that holds a byte of the volume, for tests that damage it.
std::filesystem::path SvodDataFile(const std::filesystem::path& package, u32 fragment);

}  // namespace qel::test
