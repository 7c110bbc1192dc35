/*
 * Expands printf-style format strings for the guest, in 8-bit and wide text, with arguments taken
 * from the call itself or from a va_list. Each export hands its format and an Arguments source to
 * Formatter, which alternates between copying plain text and reading a Field that it then prints.
 * Arguments are consumed strictly in the order in which the format asks for them, so each
 * conversion has to take exactly its own or all later ones shift. The result is built in host
 * memory first, and Print then copies it to the guest under the caller's limit.
 */
#include <fmt/format.h>
#include <qel/logging.h>
#include <qel/memory/byte_order.h>
#include <qel/ppc/export.h>
#include <qel/status.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdio>
#include <limits>
#include <string>
#include <string_view>
#include <type_traits>

#include "kernel/xboxkrnl/guest_types.h"

// Formatted output: sprintf and its relatives.

namespace qel::kernel::xboxkrnl {
namespace {

// The arguments of a format string. Each occupies a register or a slot of eight bytes,
// floating-point numbers included.
class Arguments {
 public:
  // Reads from the va_list when there is one, else from the call's registers and stack. Either way
  // it moves on by one argument, and nothing tells when they run out: the format alone decides how
  // many are read.
  u64 Next() {
    if (slots_) return *slots_++;
    return ppc::ArgTranslator::GetIntegerArgumentValue(*ctx_, base_, index_++);
  }

 protected:
  // The index is the position of the first further argument, after the named parameters.
  Arguments(const PPCContext& ctx, u8* base, u64 index) : ctx_(&ctx), base_(base), index_(index) {}
  explicit Arguments(const be_u64* slots) : slots_(slots) {}

 private:
  const PPCContext* ctx_ = nullptr;
  u8* base_ = nullptr;
  u64 index_ = 0;
  const be_u64* slots_ = nullptr;
};

// As the last parameter of an export: all further arguments of the call.
struct FurtherArguments : Arguments {
  FurtherArguments(const PPCContext& ctx, u8* base, u64 index) : Arguments(ctx, base, index) {}
};

// A va_list, which the export receives as its last parameter.
struct ArgumentList : Arguments {
  // The parameter itself is only a pointer. It is read once here, and the values then come from
  // the memory behind it.
  ArgumentList(const PPCContext& ctx, u8* base, u64 index)
      : Arguments(ppc::ArgTranslator::GetValue<const be_u64*>(ctx, base, index)) {}
};

// A conversion specification: the flags, width and precision after a percent sign, and the
// conversion character.
struct Field {
  bool left = false;
  bool plus = false;
  bool space = false;
  bool alternate = false;
  bool zeros = false;
  i32 width = 0;
  i32 precision = -1;  // negative without a precision
  // In bytes: 2, 4 or 8.
  u32 integer_size = 4;
  char text_size = 0;  // 'h' for 8-bit text, 'l' for wide text, 0 for that of the format
  char kind = 0;
};

// Formats as the guest's C library does. Wide text is in host order here.
template <typename Char>
class Formatter {
 public:
  using String = std::basic_string<Char>;
  using View = std::basic_string_view<Char>;

  // Keeps a view and a reference, so the format text and the arguments must outlive the formatter.
  Formatter(View format, Arguments& arguments) : rest_(format), arguments_(arguments) {}

  // Works once per formatter, since it consumes the format and moves the result out.
  String Run() {
    while (!rest_.empty()) {
      // Without a further percent sign, find gives npos, which min turns into the length of the
      // rest, so that the remaining text is copied whole.
      const std::size_t percent = std::min(rest_.find('%'), rest_.size());
      result_.append(rest_.substr(0, percent));
      rest_.remove_prefix(percent);
      if (rest_.empty()) break;
      rest_.remove_prefix(1);
      PutField(ReadField());
    }
    return std::move(result_);
  }

 private:
  // Gives 0 at the end of the format. The range check matters for wide text: 0x0164 would
  // otherwise be cut to 0x64 and pass for 'd'.
  char Peek() const { return !rest_.empty() && rest_[0] < 0x80 ? static_cast<char>(rest_[0]) : 0; }

  // Consumes the text only if all of it is there. A format that ends too early compares unequal,
  // because the lengths differ.
  bool Skip(std::string_view text) {
    if (!std::ranges::equal(rest_.substr(0, text.size()), text)) return false;
    rest_.remove_prefix(text.size());
    return true;
  }

  // Gives 0 when there are no digits, so "%.f" has a precision of 0 and not a missing one.
  i32 ReadNumber() {
    if (Skip("*")) return static_cast<i32>(arguments_.Next());
    i64 number = 0;
    for (; Peek() >= '0' && Peek() <= '9'; rest_.remove_prefix(1)) {
      // Capped at every digit, so a long run of digits can overflow neither the i64 nor the
      // result.
      number = std::min<i64>(number * 10 + (Peek() - '0'), std::numeric_limits<i32>::max());
    }
    return static_cast<i32>(number);
  }

  Field ReadField() {
    Field field;
    // Flags may come in any order and may repeat. Zeros are taken here, before the width: "%08d"
    // gives the flag and a width of 8.
    while (true) {
      if (Skip("-")) {
        field.left = true;
      } else if (Skip("+")) {
        field.plus = true;
      } else if (Skip(" ")) {
        field.space = true;
      } else if (Skip("#")) {
        field.alternate = true;
      } else if (Skip("0")) {
        field.zeros = true;
      } else {
        break;
      }
    }
    field.width = ReadNumber();
    // Only an argument for "*" can be negative. It means left alignment: -6 acts like "%-6d".
    if (field.width < 0) {
      field.left = true;
      field.width = -field.width;
    }
    // A negative argument for "*" stays negative and so counts as no precision.
    if (Skip(".")) field.precision = ReadNumber();
    ReadSize(&field);
    field.kind = Peek();
    if (!rest_.empty()) rest_.remove_prefix(1);
    return field;
  }

  // Longer prefixes are tried before the shorter ones they begin with: "ll" before "l", and "I64"
  // and "I32" before "I". A single "l" leaves integers at 4 bytes, as long has 32 bits for the
  // guest.
  void ReadSize(Field* field) {
    if (Skip("I64") || Skip("ll")) {
      field->integer_size = 8;
    } else if (Skip("h")) {
      field->integer_size = 2;
      field->text_size = 'h';
    } else if (Skip("l") || Skip("w")) {
      field->text_size = 'l';
    } else if (!Skip("I32") && !Skip("I")) {
      Skip("L");
    }
  }

  void PutField(const Field& field) {
    switch (field.kind) {
      case 'd':
      case 'i':
        return PutSigned(field);
      case 'u':
        return PutUnsigned(field, 10, "");
      case 'o':
        return PutUnsigned(field, 8, "0");
      case 'x':
        return PutUnsigned(field, 16, "0x");
      case 'X':
        return PutUnsigned(field, 16, "0X");
      // Eight capital digits without a prefix: 0x1234 becomes "00001234".
      case 'p': {
        Field address = field;
        address.precision = 8;
        address.kind = 'X';
        return PutUnsigned(address, 16, "");
      }
      case 'a':
      case 'A':
      case 'e':
      case 'E':
      case 'f':
      case 'F':
      case 'g':
      case 'G':
        return PutFloatingPoint(field);
      case 'c':
      case 'C':
        return PutCharacter(field);
      case 's':
      case 'S':
        return PutText(field, static_cast<u32>(arguments_.Next()), field.precision);
      case 'Z':
        return PutCountedText(field, FromGuest<const X_ANSI_STRING>(u32(arguments_.Next())));
      // The argument is still consumed, to keep the following ones in step.
      case 'n':
        // Text from elsewhere must not choose where memory is written.
        arguments_.Next();
        return;
      default:
        // Also for "%%".
        if (field.kind) result_.push_back(field.kind);
    }
  }

  u64 NextUnsigned(const Field& field) {
    // Eight bytes are handled apart because shifting a 64-bit value by 64 is undefined. With 4
    // bytes, 0xFFFFFFFF80000000 is cut to 0x80000000.
    const u64 value = arguments_.Next();
    return field.integer_size == 8 ? value : value & ((u64{1} << field.integer_size * 8) - 1);
  }

  std::string Sign(const Field& field, bool negative) {
    if (negative) return "-";
    if (field.plus) return "+";
    return field.space ? " " : "";
  }

  void PutSigned(const Field& field) {
    // Moves the value's sign bit to the top and back, which drops the unused upper bits and
    // extends the sign. With 2 bytes the shift is 48, and 0x1FFFF becomes -1.
    const u32 unused_bits = 64 - field.integer_size * 8;
    const i64 value = static_cast<i64>(arguments_.Next() << unused_bits) >> unused_bits;
    // Negated as unsigned, because the lowest i64 has no positive counterpart.
    const u64 magnitude = value < 0 ? 0 - static_cast<u64>(value) : static_cast<u64>(value);
    PutInteger(field, Sign(field, value < 0), fmt::format("{}", magnitude));
  }

  void PutUnsigned(const Field& field, int base, std::string_view prefix) {
    const u64 value = NextUnsigned(field);
    std::string digits;
    if (base == 8) {
      digits = fmt::format("{:o}", value);
    } else if (base == 10) {
      digits = fmt::format("{}", value);
    } else {
      digits = field.kind == 'x' ? fmt::format("{:x}", value) : fmt::format("{:X}", value);
    }
    PutInteger(field, field.alternate && value != 0 ? std::string(prefix) : "", digits);
  }

  // The precision is a minimum number of digits, not counting the sign: "%.3d" prints -5 as
  // "-005". With a precision of 0, the value 0 has no digits at all.
  void PutInteger(const Field& field, std::string prefix, std::string digits) {
    if (field.precision == 0 && digits == "0") digits.clear();
    if (field.precision > static_cast<i32>(digits.size())) {
      digits.insert(0, field.precision - digits.size(), '0');
    }
    // A precision replaces zero padding.
    PutNumber(field, prefix, digits, field.zeros && field.precision < 0);
  }

  // Leaves the digits to the host's snprintf but prints the magnitude only, so that PutNumber can
  // put zeros between sign and digits: "%08.2f" prints -3.14159 as "-0003.14". A negative
  // precision makes snprintf use its default.
  void PutFloatingPoint(const Field& field) {
    const double value = std::bit_cast<double>(arguments_.Next());
    const bool negative = std::signbit(value);
    const std::string specification = std::string(field.alternate ? "%#" : "%") + ".*" + field.kind;
    const auto print = [&](char* buffer, std::size_t size) {
      return std::snprintf(buffer, size, specification.c_str(), field.precision, std::fabs(value));
    };
    // The first call only measures. The second gets one more byte for the terminating zero, which
    // falls on the string's own terminator.
    std::string digits(std::max(print(nullptr, 0), 0), '\0');
    print(digits.data(), digits.size() + 1);
    // Infinities and NaNs are padded with spaces, as zeros would make no sense before letters.
    PutNumber(field, Sign(field, negative), digits, field.zeros && std::isfinite(value));
  }

  void PutNumber(const Field& field, const std::string& prefix, const std::string& digits,
                 bool fill_with_zeros) {
    const std::size_t length = prefix.size() + digits.size();
    // Left alignment overrides zeros. Otherwise zeros go after the prefix: "%#06x" prints 255 as
    // "0x00ff".
    if (field.left || !fill_with_zeros) {
      return Pad(field, length, [&] { Append(prefix + digits); });
    }
    Append(prefix);
    result_.append(Missing(field, length), '0');
    Append(digits);
  }

  // Whether 's' and 'c' mean wide text here. Their capitals mean the other kind.
  bool IsWide(const Field& field) const {
    // An explicit size wins over the capital. Without one, "%S" is wide in an 8-bit format and
    // 8-bit in a wide one.
    if (field.text_size) return field.text_size == 'l';
    const bool capital = field.kind == 'S' || field.kind == 'C';
    return (sizeof(Char) > 1) != capital;
  }

  // Always puts one character, even a zero, so the result can contain zeros and its size must not
  // be found by searching for one.
  void PutCharacter(const Field& field) {
    const u64 argument = arguments_.Next();
    const char16_t c = IsWide(field) ? static_cast<char16_t>(argument) : static_cast<u8>(argument);
    Pad(field, 1, [&] { Append(std::u16string_view(&c, 1)); });
  }

  // At most `limit` characters; the text need not end there.
  void PutText(const Field& field, u32 address, i32 limit) {
    // The limit is tested before each character is read, so counted text without a terminating
    // zero is not read past its end.
    const std::size_t longest = limit < 0 ? std::string::npos : static_cast<std::size_t>(limit);
    std::u16string text;
    if (!address) {
      // The precision cuts this too: "%.3s" gives "(nu".
      text = std::u16string_view(u"(null)").substr(0, longest);
    } else if (IsWide(field)) {
      const auto* const source = FromGuest<const be_u16>(address);
      while (text.size() < longest && source[text.size()] != 0) text += source[text.size()];
    } else {
      // Read as unsigned bytes, so 0xE9 becomes the character 0xE9 and is not sign-extended.
      const auto* const source = FromGuest<const u8>(address);
      while (text.size() < longest && source[text.size()] != 0) text += source[text.size()];
    }
    Pad(field, text.size(), [&] { Append(std::u16string_view(text)); });
  }

  void PutCountedText(const Field& field, const X_ANSI_STRING* string) {
    if (!string) return PutText(field, 0, -1);
    // The length counts bytes: 10 bytes of wide text are 5 characters. A precision can only
    // shorten that.
    const i32 length = string->length / (IsWide(field) ? 2 : 1);
    PutText(field, string->buffer,
            field.precision < 0 ? length : std::min(length, field.precision));
  }

  template <typename Put>
  void Pad(const Field& field, std::size_t length, Put put) {
    // Exactly one of the two calls to append runs, before or after the text.
    if (!field.left) result_.append(Missing(field, length), ' ');
    put();
    if (field.left) result_.append(Missing(field, length), ' ');
  }

  // How many characters the field has left.
  static std::size_t Missing(const Field& field, std::size_t length) {
    // Taking the larger value first keeps the unsigned subtraction from wrapping: width 8 and
    // length 5 leave 3, width 5 and length 7 leave 0.
    const std::size_t width = std::max(field.width, 0);
    return std::max(width, length) - length;
  }

  void Append(std::string_view text) { result_.append(text.begin(), text.end()); }
  void Append(std::u16string_view text) {
    // In an 8-bit result, characters from 0x100 up become question marks; lower ones keep their
    // value as a byte.
    for (const char16_t c : text) {
      result_.push_back(sizeof(Char) > 1 || c < 0x100 ? static_cast<Char>(c) : Char('?'));
    }
  }

  View rest_;
  Arguments& arguments_;
  String result_;
};

std::string Read(const char* text) { return text; }
std::u16string Read(const be_u16* text) { return memory::load_and_swap<std::u16string>(text); }

// Gives the length of the text, or -1 when it was cut off at the limit. There is a terminating zero
// when it fits. Without a buffer the length is all.
template <typename GuestChar>
i32 Print(MappedPtr<GuestChar> buffer, u32 limit, MappedPtr<const GuestChar> format,
          Arguments arguments) {
  // This copy must stay alive while the formatter runs, since the formatter only views it.
  const auto source = Read(format.host_address());
  const auto text = Formatter(std::basic_string_view(source), arguments).Run();
  const i32 length = static_cast<i32>(text.size());
  if (!buffer) return length;
  // The guest's buffer is written only now, after all arguments have been read, so an argument may
  // overlap it. With a limit of 4, "abc" is stored with its zero and gives 3, "abcd" fills the
  // buffer without a zero and gives 4, and "abcde" is cut to "abcd" and gives -1.
  const std::size_t stored = std::min<std::size_t>(text.size(), limit);
  std::copy_n(text.data(), stored, buffer.host_address());
  if (stored < limit) buffer.host_address()[stored] = 0;
  return stored < text.size() ? -1 : length;
}

// For functions whose caller gives no size: the buffer must hold the whole text and its zero.
constexpr u32 kUnlimited = 0xFFFFFFFF;

}  // namespace

X_STATUS DbgPrint_entry(MappedPtr<const char> format, FurtherArguments arguments) {
  const std::string source(format.value());
  std::string text = Formatter(std::string_view(source), arguments).Run();
  while (text.ends_with('\n') || text.ends_with('\r')) text.pop_back();
  // The text is passed as an argument, so braces in it are not taken for placeholders.
  QEL_LOG_INFO(log::krnl, "DbgPrint: {}", text);
  return status::kSuccess;
}
QEL_EXPORT(DbgPrint)

i32 sprintf_entry(MappedPtr<char> buffer, MappedPtr<const char> format,
                  FurtherArguments arguments) {
  return Print(buffer, kUnlimited, format, arguments);
}
QEL_EXPORT(sprintf)

i32 _snprintf_entry(MappedPtr<char> buffer, u32 limit, MappedPtr<const char> format,
                    FurtherArguments arguments) {
  return Print(buffer, limit, format, arguments);
}
QEL_EXPORT(_snprintf)

i32 _scprintf_entry(MappedPtr<const char> format, FurtherArguments arguments) {
  // GuestChar is named because it cannot be deduced from a null pointer. The limit is not used
  // without a buffer.
  return Print<char>(nullptr, 0, format, arguments);
}
QEL_EXPORT(_scprintf)

i32 vsprintf_entry(MappedPtr<char> buffer, MappedPtr<const char> format, ArgumentList arguments) {
  return Print(buffer, kUnlimited, format, arguments);
}
QEL_EXPORT(vsprintf)

i32 _vsnprintf_entry(MappedPtr<char> buffer, u32 limit, MappedPtr<const char> format,
                     ArgumentList arguments) {
  return Print(buffer, limit, format, arguments);
}
QEL_EXPORT(_vsnprintf)

i32 _vscprintf_entry(MappedPtr<const char> format, ArgumentList arguments) {
  return Print<char>(nullptr, 0, format, arguments);
}
QEL_EXPORT(_vscprintf)

// The same for wide text.

i32 _swprintf_entry(MappedPtr<be_u16> buffer, MappedPtr<const be_u16> format,
                    FurtherArguments arguments) {
  // Print swaps each character to the guest's byte order as it stores it. Limits and results count
  // characters, not bytes.
  return Print(buffer, kUnlimited, format, arguments);
}
QEL_EXPORT(_swprintf)

i32 _snwprintf_entry(MappedPtr<be_u16> buffer, u32 limit, MappedPtr<const be_u16> format,
                     FurtherArguments arguments) {
  return Print(buffer, limit, format, arguments);
}
QEL_EXPORT(_snwprintf)

i32 _scwprintf_entry(MappedPtr<const be_u16> format, FurtherArguments arguments) {
  return Print<be_u16>(nullptr, 0, format, arguments);
}
QEL_EXPORT(_scwprintf)

i32 _vswprintf_entry(MappedPtr<be_u16> buffer, MappedPtr<const be_u16> format,
                     ArgumentList arguments) {
  return Print(buffer, kUnlimited, format, arguments);
}
QEL_EXPORT(_vswprintf)

i32 _vsnwprintf_entry(MappedPtr<be_u16> buffer, u32 limit, MappedPtr<const be_u16> format,
                      ArgumentList arguments) {
  return Print(buffer, limit, format, arguments);
}
QEL_EXPORT(_vsnwprintf)

i32 _vscwprintf_entry(MappedPtr<const be_u16> format, ArgumentList arguments) {
  return Print<be_u16>(nullptr, 0, format, arguments);
}
QEL_EXPORT(_vscwprintf)

}  // namespace qel::kernel::xboxkrnl
