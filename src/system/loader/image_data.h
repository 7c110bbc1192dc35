#pragma once

#include <qel/system/xex_format.h>
#include <qel/types.h>

#include <span>

// The data that follows an image file's header: the program's memory, or the changes of an update.
namespace qel::runtime {

// The record at an offset, or null when it is not entirely within the bytes.
template <typename T>
const T* RecordAt(std::span<const u8> bytes, u64 offset) {
  if (offset > bytes.size() || bytes.size() - offset < sizeof(T)) return nullptr;
  return reinterpret_cast<const T*>(bytes.data() + offset);
}

// Whether a header's directory and security record are within the header, so that they can be read
// without further checks.
bool IsSoundHeader(std::span<const u8> bytes);

// Fills the program's whole memory. `format` must be valid up to the size that it contains. Returns
// false when the data does not match it.
bool UnpackImage(const xex2_opt_file_format_info& format, std::span<const u8> data,
                 std::span<u8> memory);

// Applies the changes of an update, whose data must be decrypted.
bool ApplyChanges(const xex2_compression_info& format, std::span<const u8> data,
                  std::span<u8> memory);

// Applies one change and removes it from `changes`. Returns false when it is damaged or outside the
// memory.
bool ApplyChange(std::span<const u8>& changes, u32 window_size, std::span<u8> memory);

}  // namespace qel::runtime
