/*
 * Fills an entry from its image record; its path is the parent's path joined with the name, or
 * empty for a root, whose recorded name goes unused.
 */
#include "filesystem/devices/image_entry.h"

#include <qel/string/utf8.h>

namespace qel::filesystem {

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
