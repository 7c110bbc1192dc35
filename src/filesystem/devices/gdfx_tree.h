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

// How the folders of a game disc are read from the medium at hand.
struct GdfxSource {
  // Copies bytes from a place in the folder that begins at `block`, and gives how many there are.
  std::function<std::size_t(u32 block, u32 offset, std::span<u8> buffer)> read;
  // Makes the entry for a record.
  std::function<std::unique_ptr<Entry>(Entry* parent, const GdfxRecord& record)> make_entry;
};

// Adds entries for all that the folder beginning at `block` contains, in the order of the disc.
// False when a record lies outside the medium.
bool ReadGdfxTree(const GdfxSource& source, u32 block, Entry* root);

}  // namespace qel::filesystem
