#pragma once

#include <qel/types.h>

#include <span>
#include <string>
#include <string_view>

namespace qel::ui {

// Key codes, with the values that guests know. Letters and digits are their upper-case ASCII codes.
enum class VirtualKey : u16 {
  kNone = 0,
  kLButton = 0x01,
  kRButton = 0x02,
  kMButton = 0x04,
  kBack = 0x08,
  kTab = 0x09,
  kReturn = 0x0D,
  kShift = 0x10,
  kControl = 0x11,
  kAlt = 0x12,
  kPause = 0x13,
  kCapsLock = 0x14,
  kEscape = 0x1B,
  kSpace = 0x20,
  kPageUp = 0x21,
  kPageDown = 0x22,
  kEnd = 0x23,
  kHome = 0x24,
  kLeft = 0x25,
  kUp = 0x26,
  kRight = 0x27,
  kDown = 0x28,
  kPrintScreen = 0x2C,
  kInsert = 0x2D,
  kDelete = 0x2E,
  k0 = 0x30,
  k9 = 0x39,
  kA = 0x41,
  kZ = 0x5A,
  kLeftSuper = 0x5B,
  kRightSuper = 0x5C,
  kApplication = 0x5D,
  kNumpad0 = 0x60,
  kNumpad9 = 0x69,
  kMultiply = 0x6A,
  kAdd = 0x6B,
  kSubtract = 0x6D,
  kDecimal = 0x6E,
  kDivide = 0x6F,
  kF1 = 0x70,
  kF12 = 0x7B,
  kF13 = 0x7C,
  kF24 = 0x87,
  kNumLock = 0x90,
  kScrollLock = 0x91,
  kSemicolon = 0xBA,
  kPlus = 0xBB,  // "=" on a US keyboard
  kComma = 0xBC,
  kMinus = 0xBD,
  kPeriod = 0xBE,
  kSlash = 0xBF,
  kBacktick = 0xC0,
  kLeftBracket = 0xDB,
  kBackslash = 0xDC,
  kRightBracket = 0xDD,
  kQuote = 0xDE,
};

// Steps through a run of consecutive keys: VirtualKey::kF1 + 4 is F5.
constexpr VirtualKey operator+(VirtualKey first, int offset) {
  return static_cast<VirtualKey>(static_cast<int>(first) + offset);
}

// The names that configuration values use for keys, such as "F1", "A", "PageUp" or "LMB".
struct VirtualKeyName {
  std::string name;
  VirtualKey key;
};
std::span<const VirtualKeyName> GetVirtualKeyNames();

// Case-sensitive. Returns kNone for an unknown name.
VirtualKey ParseVirtualKey(std::string_view name);
// Tells the user that a configuration variable names a key that does not exist.
void WarnOfUnknownKey(std::string_view variable, std::string_view name);
// Returns an empty string for a key without a name.
std::string VirtualKeyToString(VirtualKey key);

}  // namespace qel::ui
