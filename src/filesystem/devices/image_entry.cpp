#include "filesystem/devices/image_entry.h"

#include <qel/string/utf8.h>

namespace qel::filesystem {

std::optional<std::string> read_entry_name(std::string_view bytes) {
  using namespace std::string_view_literals;
  if (bytes.empty() || bytes == "." || bytes == ".." ||
      bytes.find_first_of("\\/\0"sv) != std::string_view::npos) {
    return std::nullopt;
  }
  return string::utf8_from_bytes(bytes);
}

ImageEntry::ImageEntry(Device* device, Entry* parent, const EntryInfo& info)
    : Entry(device, parent,
            parent ? string::utf8_join_paths(parent->path(), info.name, '\\') : "") {
  attributes_ = info.attributes;
  size_ = info.size;
  allocation_size_ = info.allocation_size;
  create_timestamp_ = info.create_timestamp;
  access_timestamp_ = info.write_timestamp;
  write_timestamp_ = info.write_timestamp;
}

}  // namespace qel::filesystem
