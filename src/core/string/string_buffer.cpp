/*
 * Collects text in one growing heap block that stays zero-terminated. Each append first has Grow
 * make room for the new bytes and the terminator, then writes behind the current length. Reset
 * empties the text but keeps the block.
 */
#include <qel/string/string_buffer.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <new>

namespace qel::string {
namespace {

constexpr std::size_t kStep = 16 * 1024;

char* Resize(char* buffer, std::size_t size) {
  buffer = static_cast<char*>(std::realloc(buffer, size));
  // The old block is still valid then, and the caller's pointer to it is unchanged.
  if (!buffer) throw std::bad_alloc();
  return buffer;
}

}  // namespace

StringBuffer::StringBuffer(std::size_t initial_capacity)
    : buffer_(Resize(nullptr, std::max(initial_capacity, kStep))),
      capacity_(std::max(initial_capacity, kStep)) {
  Reset();
}

StringBuffer::~StringBuffer() { std::free(buffer_); }

void StringBuffer::Reset() {
  length_ = 0;
  buffer_[0] = '\0';
}

void StringBuffer::Grow(std::size_t count) {
  const std::size_t needed = length_ + count + 1;
  if (needed <= capacity_) return;
  // Doubling keeps repeated appends cheap, and rounding covers large ones. With 10000 bytes used
  // of 16384, adding 40000 needs 50001 and gives 65536.
  const std::size_t capacity = std::max((needed + kStep - 1) / kStep * kStep, capacity_ * 2);
  buffer_ = Resize(buffer_, capacity);
  capacity_ = capacity;
}

void StringBuffer::Append(char fill, std::size_t count) {
  Grow(count);
  std::memset(buffer_ + length_, fill, count);
  length_ += count;
  buffer_[length_] = '\0';
}

void StringBuffer::Append(std::string_view text) {
  // Growing may move the block, so the text must not point into this buffer.
  Grow(text.size());
  std::memcpy(buffer_ + length_, text.data(), text.size());
  length_ += text.size();
  buffer_[length_] = '\0';
}

void StringBuffer::AppendBytes(const u8* data, std::size_t size) {
  Append(std::string_view(reinterpret_cast<const char*>(data), size));
}

void StringBuffer::AppendVarargs(const char* format, va_list args) {
  va_list measured;
  // Measuring uses up an argument list, and the second pass needs it again.
  va_copy(measured, args);
  const int count = std::vsnprintf(nullptr, 0, format, measured);
  va_end(measured);
  if (count <= 0) return;
  Grow(count);
  // The extra byte is for the terminator, which the count leaves out.
  std::vsnprintf(buffer_ + length_, count + 1, format, args);
  length_ += count;
}

}  // namespace qel::string
