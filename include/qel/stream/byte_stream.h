#pragma once

#include <qel/types.h>

#include <concepts>
#include <cstddef>
#include <cstring>
#include <span>
#include <string>
#include <type_traits>

namespace qel::stream {

template <typename T>
concept StreamText = std::same_as<T, std::string> || std::same_as<T, std::u16string>;

template <typename T>
concept StreamValue = std::is_trivially_copyable_v<T> && !std::is_pointer_v<T> &&
                      !std::is_convertible_v<T, std::span<const u8>>;

// Writes values one after the other into a buffer, and reads them back in the same order. Saved
// states are made of this: numbers little-endian, text as a 32-bit count of its units and the
// units. The caller owns the buffer and stays inside it.
class ByteStream {
 public:
  ByteStream(u8* data, std::size_t data_length, std::size_t offset = 0)
      : data_(data), data_length_(data_length), offset_(offset) {}

  u8* data() const { return data_; }
  std::size_t data_length() const { return data_length_; }
  std::size_t offset() const { return offset_; }
  void set_offset(std::size_t offset) { offset_ = offset; }
  void Advance(std::size_t count) { offset_ += count; }

  void Read(std::span<u8> bytes) { ReadBytes(bytes.data(), bytes.size()); }
  void Write(std::span<const u8> bytes) { WriteBytes(bytes.data(), bytes.size()); }

  template <StreamValue T>
  T Read() {
    T value;
    ReadBytes(&value, sizeof(value));
    return value;
  }
  template <StreamValue T>
  void Write(T value) {
    WriteBytes(&value, sizeof(value));
  }

  template <StreamText T>
  T Read() {
    T text(Read<u32>(), 0);
    ReadBytes(text.data(), text.size() * sizeof(text[0]));
    return text;
  }
  template <StreamText T>
  void Write(const T& text) {
    Write(static_cast<u32>(text.size()));
    WriteBytes(text.data(), text.size() * sizeof(text[0]));
  }

 private:
  void ReadBytes(void* dest, std::size_t count) {
    std::memcpy(dest, data_ + offset_, count);
    offset_ += count;
  }
  void WriteBytes(const void* source, std::size_t count) {
    std::memcpy(data_ + offset_, source, count);
    offset_ += count;
  }

  u8* const data_;
  const std::size_t data_length_;
  std::size_t offset_;
};

}  // namespace qel::stream
