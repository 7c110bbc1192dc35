/*
 * Converts the names in content descriptors between host strings and the fixed fields that the
 * guest reads. A display name always keeps a terminator, while a file name may fill its field
 * completely.
 */
#include <qel/system/xam/content_data.h>

#include <algorithm>
#include <iterator>

namespace qel::system::xam {

std::u16string XCONTENT_DATA::display_name() const {
  std::u16string text;
  for (const u16 unit : display_name_raw) {
    if (unit == 0) break;
    text.push_back(unit);
  }
  return text;
}

std::string XCONTENT_DATA::file_name() const {
  return {file_name_raw, std::ranges::find(file_name_raw, '\0')};
}

void XCONTENT_DATA::set_display_name(std::u16string_view text) {
  std::ranges::fill(display_name_raw, u16{0});
  // One unit is held back, so the last stays zero from the fill above.
  memory::copy_and_swap_16_unaligned(display_name_raw, text.data(),
                                     std::min(text.size(), std::size(display_name_raw) - 1));
}

void XCONTENT_DATA::set_file_name(std::string_view text) {
  std::ranges::fill(file_name_raw, '\0');
  std::ranges::fill(padding, 0);
  // A name as long as the field leaves no terminator, and file_name then stops at the field's end.
  text.copy(file_name_raw, sizeof(file_name_raw));
}

XCONTENT_AGGREGATE_DATA::XCONTENT_AGGREGATE_DATA(const XCONTENT_DATA& data)
    : XCONTENT_DATA{data.device_id, data.content_type},
      unused_134{},
      xuid(0),
      title_id(kRunningTitle),
      unused_144{} {
  // Going through the setters leaves behind whatever followed the terminators in the source.
  set_display_name(data.display_name());
  set_file_name(data.file_name());
}

// The user and the display name do not take part.
bool XCONTENT_AGGREGATE_DATA::operator==(const XCONTENT_AGGREGATE_DATA& other) const {
  return device_id == other.device_id && title_id == other.title_id &&
         content_type.get() == other.content_type.get() && file_name() == other.file_name();
}

}  // namespace qel::system::xam
