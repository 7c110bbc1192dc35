/*
 * Decodes fields from the raw header bytes of a content package each time they are asked for,
 * without keeping the results. The STFS and SVOD descriptors are two readings of the same bytes,
 * so a caller has to know the volume type before it picks one.
 */
#include <qel/filesystem/devices/package_header.h>
#include <qel/memory/byte_order.h>

namespace qel::filesystem {

namespace {

// Offsets in the metadata; it begins at 0x344 in the package.
constexpr std::size_t kVersion = 0x4;
constexpr std::size_t kVolumeDescriptor = 0x35;
constexpr std::size_t kDataFileCount = 0x59;
constexpr std::size_t kVolumeType = 0x65;
constexpr std::size_t kDisplayNames = 0xCD;
constexpr std::size_t kMoreDisplayNames = 0x50D6;  // From version 2 on.

constexpr std::size_t kDisplayNameUnits = 128;

}  // namespace

std::u16string XContentMetadata::display_name(u32 language) const {
  // Languages 1 to 12 become indexes 0 to 11, and any other value falls back to 0. Indexes from 9
  // on lie in the second table: language 11 is index 10, which becomes 1 there.
  std::size_t index = language >= 1 && language <= 12 ? language - 1 : 0;
  std::size_t names = kDisplayNames;
  if (index >= 9) {
    if (memory::load_and_swap<u32>(&bytes_[kVersion]) < 2) return {};
    names = kMoreDisplayNames;
    index -= 9;
  }
  std::u16string name;
  for (std::size_t i = 0; i < kDisplayNameUnits; ++i) {
    const u8* unit = &bytes_[names + (index * kDisplayNameUnits + i) * 2];
    const char16_t c = memory::load_and_swap<u16>(unit);
    if (c == 0) break;
    name += c;
  }
  return name;
}

u32 XContentMetadata::data_file_count() const {
  return memory::load_and_swap<u32>(&bytes_[kDataFileCount]);
}

XContentVolumeType XContentMetadata::volume_type() const {
  return static_cast<XContentVolumeType>(memory::load_and_swap<u32>(&bytes_[kVolumeType]));
}

StfsVolumeDescriptor XContentMetadata::stfs_volume() const {
  const u8* descriptor = &bytes_[kVolumeDescriptor];
  // Unlike the swapped 32-bit counts, the file table's block count is stored low byte first: the
  // bytes 0x34 0x12 give 0x1234.
  return {
      .read_only_format = (descriptor[2] & 1) != 0,
      .second_copy_active = (descriptor[2] & 2) != 0,
      .file_table_block_count = static_cast<u16>(descriptor[3] | descriptor[4] << 8),
      .file_table_block = load_block_number(descriptor + 5),
      .total_block_count = memory::load_and_swap<u32>(descriptor + 0x1C),
      .free_block_count = memory::load_and_swap<u32>(descriptor + 0x20),
  };
}

SvodDeviceDescriptor XContentMetadata::svod_volume() const {
  const u8* descriptor = &bytes_[kVolumeDescriptor];
  return {
      .enhanced_layout = (descriptor[0x18] & 0x40) != 0,
      .start_data_block = load_block_number(descriptor + 0x1C),
  };
}

bool StfsHeader::is_magic_valid() const {
  switch (static_cast<XContentPackageType>(memory::load_and_swap<u32>(signature.data()))) {
    case XContentPackageType::kCon:
    case XContentPackageType::kLive:
    case XContentPackageType::kPirs:
      return true;
  }
  return false;
}

u32 StfsHeader::header_size() const { return memory::load_and_swap<u32>(&signature[0x340]); }

u64 StfsHeader::first_block_offset() const {
  // The size is rounded up to a multiple of 0x1000: 0x971A gives 0xA000. Widening to 64 bits first
  // keeps a size near the top of u32 from wrapping to 0.
  const u64 size = header_size();
  return size ? (size + 0xFFF) & ~u64{0xFFF} : 0x1000;
}

}  // namespace qel::filesystem
