#pragma once

#include <fmt/core.h>
#include <qel/types.h>

#include <cstdarg>
#include <string>
#include <string_view>
#include <vector>

namespace qel::string {

// Text that grows by many small pieces. A zero byte always follows it. Views of it end with the
// next change.
class StringBuffer {
 public:
  explicit StringBuffer(std::size_t initial_capacity = 0);
  ~StringBuffer();
  StringBuffer(const StringBuffer&) = delete;
  StringBuffer& operator=(const StringBuffer&) = delete;

  std::size_t length() const { return length_; }
  std::size_t capacity() const { return capacity_; }

  // Keeps the capacity.
  void Reset();

  void Append(char c) { Append(c, 1); }
  void Append(char fill, std::size_t count);
  void Append(const char* text) { Append(std::string_view(text)); }
  void Append(std::string_view text);
  void AppendBytes(const u8* data, std::size_t size);

  // Formats as printf does.
  void AppendVarargs(const char* format, va_list args);

  // What follows a zero byte in the result is left out.
  template <typename... Args>
  void AppendFormat(fmt::format_string<const Args&...> format, const Args&... args) {
    Append(fmt::vformat(format, fmt::make_format_args(args...)).c_str());
  }

  std::string to_string() const { return std::string(to_string_view()); }
  std::string_view to_string_view() const { return {buffer_, length_}; }
  std::vector<u8> to_bytes() const { return {buffer_, buffer_ + length_}; }

 private:
  // Makes room for so many more bytes and the zero byte.
  void Grow(std::size_t count);

  char* buffer_;
  u64 length_ = 0;
  u64 capacity_;
};

}  // namespace qel::string
