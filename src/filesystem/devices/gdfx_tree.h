#pragma once

#include <qel/filesystem/entry.h>
#include <qel/types.h>

#include <functional>
#include <memory>
#include <span>
#include <string>

namespace qel::filesystem {

inline constexpr char kGdfxMagic[] = "MICROSOFT*XBOX*MEDIA";
inline constexpr u32 kGdfxBlockSize = 0x800;

// A file or folder as a game disc records it.
struct GdfxRecord {
  u32 block;   // Where the file's data or the folder's records begin.
  u32 length;  // In bytes.
  u8 attributes;
  std::string name;
};

// The storage of a game disc's folders: an image, or the data files of a package.
struct GdfxSource {
  // Reads at a byte offset in the folder that begins at `block`, and returns the number of bytes
  // read: fewer than requested at the end of the storage.
  std::function<std::size_t(u32 block, u32 offset, std::span<u8> buffer)> read;
  // Logs that the record at that offset, or only the name at its end, cannot be read.
  std::function<void(u32 block, u32 offset, bool is_name)> report_unreadable;
  // Creates the entry for a record.
  std::function<std::unique_ptr<Entry>(Entry* parent, const GdfxRecord& record)> make_entry;
};

// Adds entries for everything in the folder that begins at `block`, in the disc's order. Returns
// false when a record cannot be read.
bool ReadGdfxTree(const GdfxSource& source, u32 block, Entry* root);

}  // namespace qel::filesystem
