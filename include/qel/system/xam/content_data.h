#pragma once

#include <qel/memory/byte_order.h>
#include <qel/types.h>

#include <string>
#include <string_view>

// The guest's descriptors of a content package.

namespace qel::system {

enum class XContentType : u32 {
  kSavedGame = 1,
  kMarketplaceContent = 2,  // shared by all users
};

namespace xam {

// As a title id: the running title.
inline constexpr u32 kRunningTitle = 0xFFFFFFFF;
// As an owner: the user who started the operation. In a descriptor, 0 has the same meaning.
inline constexpr u64 kCallingUser = 0xFFFFFFFFFFFFFFFF;
// The owner of content that all users share.
inline constexpr u64 kAllUsers = 0;

struct XCONTENT_DATA {
  be_u32 device_id;
  endian_store<XContentType> content_type;
  be_u16 display_name_raw[128];
  char file_name_raw[42];  // has no terminator when it is full
  u8 padding[2];

  std::u16string display_name() const;
  // The guest's bytes, in whatever encoding the title uses.
  std::string file_name() const;
  // Both truncate what does not fit.
  void set_display_name(std::u16string_view text);
  void set_file_name(std::string_view text);
};
static_assert(sizeof(XCONTENT_DATA) == 308);

// Also the format of a package's header file.
struct XCONTENT_AGGREGATE_DATA : XCONTENT_DATA {
  XCONTENT_AGGREGATE_DATA() = default;
  // For the calling user and the running title.
  explicit XCONTENT_AGGREGATE_DATA(const XCONTENT_DATA& data);

  // Compares the device, the title, the type and the file name.
  bool operator==(const XCONTENT_AGGREGATE_DATA& other) const;

  u8 unused_134[4];
  be_u64 xuid;
  be_u32 title_id;
  u8 unused_144[4];
};
static_assert(sizeof(XCONTENT_AGGREGATE_DATA) == 328);

}  // namespace xam
}  // namespace qel::system
