#pragma once

#include <qel/system/xex_format.h>
#include <qel/types.h>

#include <span>

// What stands behind the header of an image file: a program's memory, or changes to one.
namespace qel::runtime {

// The record at an offset, or null when it does not lie in the bytes as a whole.
template <typename T>
const T* RecordAt(std::span<const u8> bytes, u64 offset) {
  if (offset > bytes.size() || bytes.size() - offset < sizeof(T)) return nullptr;
  return reinterpret_cast<const T*>(bytes.data() + offset);
}

// Whether a header's directory and security record lie in it, so that they can be read without
// further checks.
bool IsSoundHeader(std::span<const u8> bytes);

// Fills the whole of a program's memory. `format` is as long as it says. False when the data does
// not fit that.
bool UnpackImage(const xex2_opt_file_format_info& format, std::span<const u8> data,
                 std::span<u8> memory);

// Makes the changes of an update, whose data is not encrypted any more.
bool ApplyChanges(const xex2_compression_info& format, std::span<const u8> data,
                  std::span<u8> memory);

// Makes one change and takes it off `changes`. False when it is damaged or leaves the memory.
bool ApplyChange(std::span<const u8>& changes, u32 window_size, std::span<u8> memory);

}  // namespace qel::runtime
