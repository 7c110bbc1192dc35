#pragma once

#include <qel/types.h>

#include <cstddef>

namespace qel::memory {

// The read and write offsets of a ring buffer that another object owns. It does not track the fill
// level: the caller must never read more than was written, and synchronises the offsets between a
// reader and a writer.
class RingBuffer {
 public:
  // The data at the read offset, in two pieces when it wraps around the end of the buffer.
  struct ReadRange {
    const u8* first = nullptr;
    const u8* second = nullptr;
    u32 first_length = 0;
    u32 second_length = 0;
  };

  RingBuffer(u8* buffer, std::size_t capacity)
      : buffer_(buffer), capacity_(static_cast<u32>(capacity)) {}

  u8* buffer() const { return buffer_; }
  u32 capacity() const { return capacity_; }
  u32 read_offset() const { return read_offset_; }
  void set_read_offset(std::size_t offset) { read_offset_ = static_cast<u32>(offset); }
  u32 write_offset() const { return write_offset_; }
  void set_write_offset(std::size_t offset) { write_offset_ = static_cast<u32>(offset); }
  // The bytes written and not yet read; equal offsets mean none.
  u32 read_count() const {
    return write_offset_ >= read_offset_ ? write_offset_ - read_offset_
                                         : capacity_ - read_offset_ + write_offset_;
  }

  // `count` is at most the capacity.
  void AdvanceRead(std::size_t count) { read_offset_ = Advance(read_offset_, count); }
  void AdvanceWrite(std::size_t count) { write_offset_ = Advance(write_offset_, count); }

  // Looks at up to `count` bytes without copying them; `EndRead` takes them out.
  ReadRange BeginRead(std::size_t count) const;
  void EndRead(const ReadRange& range);

  // Both copy at most one capacity and return how much that was.
  std::size_t Read(u8* dest, std::size_t count);
  std::size_t Write(const u8* source, std::size_t count);

 private:
  u32 Advance(u32 offset, std::size_t count) const {
    const std::size_t next = offset + count;
    return static_cast<u32>(next >= capacity_ ? next - capacity_ : next);
  }

  u8* const buffer_;
  const u32 capacity_;
  u32 read_offset_ = 0;
  u32 write_offset_ = 0;
};

}  // namespace qel::memory
