/*
 * Builds byte strings from spans and plain records, which are copied as they lie in memory, so
 * byte order comes from the record's own fields.
 */
#pragma once

#include <qel/types.h>

#include <span>
#include <type_traits>
#include <vector>

namespace qel::mkxex {

using Bytes = std::vector<u8>;

// more must not point into bytes, because insert may move the storage.
inline void Append(Bytes& bytes, std::span<const u8> more) {
  bytes.insert(bytes.end(), more.begin(), more.end());
}

template <typename T>
void AppendRecord(Bytes& bytes, const T& record) {
  static_assert(std::is_trivially_copyable_v<T>);
  Append(bytes, {reinterpret_cast<const u8*>(&record), sizeof(record)});
}

template <typename T>
Bytes ToBytes(const T& record) {
  Bytes bytes;
  AppendRecord(bytes, record);
  return bytes;
}

}  // namespace qel::mkxex
