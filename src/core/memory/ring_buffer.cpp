/*
 * Copies bytes into and out of a circular buffer, in two pieces where a range wraps. Counts are
 * limited by the capacity alone; how much is unread is for the caller to know.
 */
#include <qel/memory/ring_buffer.h>

#include <algorithm>
#include <cstring>

namespace qel::memory {

RingBuffer::ReadRange RingBuffer::BeginRead(std::size_t count) const {
  const u32 wanted = static_cast<u32>(std::min<std::size_t>(count, capacity_));
  if (wanted == 0) return {};
  const u32 until_end = capacity_ - read_offset_;
  // With a capacity of 8 and an offset of 6, 4 bytes become 2 at the end and 2 at the start.
  // Reading exactly 2 also sets `second`, with length 0, so that EndRead returns the offset to 0
  // instead of leaving it at 8.
  if (wanted < until_end) return {buffer_ + read_offset_, nullptr, wanted, 0};
  return {buffer_ + read_offset_, buffer_, until_end, wanted - until_end};
}

void RingBuffer::EndRead(const ReadRange& range) {
  read_offset_ = range.second ? range.second_length : read_offset_ + range.first_length;
}

std::size_t RingBuffer::Read(u8* dest, std::size_t count) {
  const ReadRange range = BeginRead(count);
  if (range.first_length == 0) return 0;
  std::memcpy(dest, range.first, range.first_length);
  if (range.second) std::memcpy(dest + range.first_length, range.second, range.second_length);
  EndRead(range);
  return range.first_length + range.second_length;
}

std::size_t RingBuffer::Write(const u8* source, std::size_t count) {
  count = std::min<std::size_t>(count, capacity_);
  if (count == 0) return 0;
  const std::size_t first = std::min<std::size_t>(count, capacity_ - write_offset_);
  std::memcpy(buffer_ + write_offset_, source, first);
  std::memcpy(buffer_, source + first, count - first);
  AdvanceWrite(count);
  return count;
}

}  // namespace qel::memory
