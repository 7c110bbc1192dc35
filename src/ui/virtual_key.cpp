/*
 * Maps key names to key codes and back. Both directions search one table from the start, so where
 * a code has several names, the first entry wins. The table is built once and shared by all
 * callers.
 */
#include <qel/logging.h>
#include <qel/ui/virtual_key.h>

#include <algorithm>
#include <vector>

namespace qel::ui {
namespace {

std::vector<VirtualKeyName> ListKeyNames() {
  using enum VirtualKey;
  // clang-format off
  std::vector<VirtualKeyName> names = {
      {"Backtick", kBacktick}, {"Minus", kMinus}, {"Plus", kPlus}, {"Comma", kComma},
      {"Period", kPeriod}, {"Semicolon", kSemicolon}, {"Slash", kSlash}, {"Backslash", kBackslash},
      {"LBracket", kLeftBracket}, {"RBracket", kRightBracket}, {"Quote", kQuote},
      {"Escape", kEscape}, {"Return", kReturn}, {"Space", kSpace}, {"Tab", kTab},
      {"Backspace", kBack}, {"Delete", kDelete}, {"Insert", kInsert}, {"Home", kHome},
      {"End", kEnd}, {"PageUp", kPageUp}, {"PageDown", kPageDown},
      {"Left", kLeft}, {"Right", kRight}, {"Up", kUp}, {"Down", kDown},
      {"Shift", kShift}, {"Control", kControl}, {"Alt", kAlt},
      {"NumpadEnter", kReturn}, {"NumpadPlus", kAdd}, {"NumpadMinus", kSubtract},
      {"NumpadStar", kMultiply}, {"NumpadSlash", kDivide},
      {"PrintScreen", kPrintScreen}, {"Pause", kPause}, {"CapsLock", kCapsLock},
      {"NumLock", kNumLock}, {"ScrollLock", kScrollLock},
      {"LMB", kLButton}, {"RMB", kRButton}, {"MMB", kMButton},
  };
  // clang-format on
  for (int i = 0; i < 24; ++i) names.push_back({"F" + std::to_string(i + 1), kF1 + i});
  // Letters, digits and function keys are made by counting up from the first code, so each group's
  // codes must be consecutive: kA + 2 has to be the key named C.
  for (int i = 0; i < 26; ++i) names.push_back({{static_cast<char>('A' + i)}, kA + i});
  for (int i = 0; i < 10; ++i) {
    names.push_back({std::to_string(i), k0 + i});
    names.push_back({"Numpad" + std::to_string(i), kNumpad0 + i});
  }
  return names;
}

}  // namespace

std::span<const VirtualKeyName> GetVirtualKeyNames() {
  // Built on the first call and kept until the program ends, so the returned span stays valid
  // after the call.
  static const std::vector<VirtualKeyName> names = ListKeyNames();
  return names;
}

VirtualKey ParseVirtualKey(std::string_view name) {
  const auto names = GetVirtualKeyNames();
  // The match is exact and case-sensitive: F10 is found, while f10 gives kNone.
  const auto found = std::ranges::find(names, name, &VirtualKeyName::name);
  return found == names.end() ? VirtualKey::kNone : found->key;
}

void WarnOfUnknownKey(std::string_view variable, std::string_view name) {
  QEL_LOG_WARN(log::core, "{}: there is no key '{}'. Keys have names like F10, PageUp and LMB",
               variable, name);
}

std::string VirtualKeyToString(VirtualKey key) {
  const auto names = GetVirtualKeyNames();
  // kReturn has two names. Return comes before NumpadEnter in the table, so it is the one given
  // here. A key without a name gives an empty string.
  const auto found = std::ranges::find(names, key, &VirtualKeyName::key);
  return found == names.end() ? "" : found->name;
}

}  // namespace qel::ui
