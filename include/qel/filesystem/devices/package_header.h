#pragma once

#include <qel/types.h>

#include <array>
#include <cstddef>
#include <string>

namespace qel::filesystem {

enum class XContentPackageType : u32 {
  kCon = 0x434F4E20,   // "CON ": signed by a console, such as saved games
  kLive = 0x4C495645,  // "LIVE": signed for download
  kPirs = 0x50495253,  // "PIRS": signed for the system
};

enum class XContentVolumeType : u32 { kStfs = 0, kSvod = 1 };

// Packages keep the numbers of blocks in three bytes, the lowest first.
constexpr u32 load_block_number(const u8* bytes) {
  return bytes[0] | bytes[1] << 8 | bytes[2] << 16;
}

// The layout of a block volume.
struct StfsVolumeDescriptor {
  bool read_only_format;    // One copy of each hash table; the volume is read-only.
  bool second_copy_active;  // Which copy of the topmost hash table is current.
  u16 file_table_block_count;
  u32 file_table_block;
  u32 total_block_count;
  u32 free_block_count;
};

// The layout of a disc volume.
struct SvodDeviceDescriptor {
  bool enhanced_layout;
  u32 start_data_block;
};

// The metadata in a package's header, byte for byte.
class XContentMetadata {
 public:
  // The name shown to the player, in one of the console's languages (1 to 12; others give that of
  // 1). Empty when the package has none in that language.
  std::u16string display_name(u32 language) const;

  u32 data_file_count() const;
  XContentVolumeType volume_type() const;
  StfsVolumeDescriptor stfs_volume() const;
  SvodDeviceDescriptor svod_volume() const;

 private:
  std::array<u8, 0x93D6> bytes_{};
};

// The first bytes of a package file.
struct StfsHeader {
  std::array<u8, 0x344> signature{};  // The kind of package, its certificate and licences.
  XContentMetadata metadata;

  bool is_magic_valid() const;
  // The offset of the package's first block in the file.
  u64 first_block_offset() const;
  u32 header_size() const;
};
static_assert(sizeof(StfsHeader) == 0x971A);

}  // namespace qel::filesystem
