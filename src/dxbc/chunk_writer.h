#pragma once

#include <qel/types.h>

#include <cstring>
#include <span>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "dxbc/chunk_layout.h"

namespace qel::graphics::dxbc {

// Appends one chunk to a container. Offsets are in bytes from the start of the chunk's data. The
// destructor stores the chunk's size.
class ChunkWriter {
 public:
  ChunkWriter(std::vector<u32>& container, FourCC code) : container_(container) {
    container_.insert(container_.end(), {u32(code), 0});
    start_ = container_.size();
  }
  ChunkWriter(const ChunkWriter&) = delete;
  ~ChunkWriter() { container_[start_ - 1] = size(); }

  u32 size() const { return u32((container_.size() - start_) * sizeof(u32)); }

  // Reserve, Append and String return the offset of what they add.
  u32 Reserve(std::size_t bytes) {
    const u32 offset = size();
    container_.resize(container_.size() + bytes / sizeof(u32));
    return offset;
  }

  template <typename Record>
  u32 Append(const Record& record) {
    const u32 offset = Reserve(sizeof(Record));
    Store(offset, record);
    return offset;
  }

  // A string that the chunk already has is not added again.
  u32 String(std::string_view text) {
    const auto [entry, is_new] = strings_.try_emplace(text, size());
    if (is_new) AppendPaddedString(container_, text);
    return entry->second;
  }

  void AppendWords(std::span<const u32> words) {
    container_.insert(container_.end(), words.begin(), words.end());
  }

  template <typename Record>
  void Store(u32 offset, const Record& record) {
    static_assert(sizeof(Record) % sizeof(u32) == 0);
    std::memcpy(&container_[start_ + offset / sizeof(u32)], &record, sizeof(Record));
  }

 private:
  std::vector<u32>& container_;
  std::size_t start_;
  std::unordered_map<std::string_view, u32> strings_;
};

}  // namespace qel::graphics::dxbc
