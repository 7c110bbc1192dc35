/*
 * Translates between the window's key codes and ImGui's through one table of runs, which both
 * directions scan from the top, taking the first match. Row order is therefore part of the
 * behaviour: where several ImGui keys share a code, the earliest row decides what that code
 * becomes.
 */
#include "ui/imgui_keys.h"

namespace qel::ui {
namespace {

// Keys that are consecutive in both numberings.
struct KeyRun {
  VirtualKey first_key;
  ImGuiKey first_imgui_key;
  // A row that leaves this out maps a single key.
  int count = 1;
};

using enum VirtualKey;
// A count is right only if both enums number that many keys in the same order from the two first
// keys.
constexpr KeyRun kKeyRuns[] = {
    {kA, ImGuiKey_A, 26},
    {k0, ImGuiKey_0, 10},
    {kF1, ImGuiKey_F1, 24},
    {kNumpad0, ImGuiKey_Keypad0, 10},
    {kAdd, ImGuiKey_KeypadAdd},
    {kSubtract, ImGuiKey_KeypadSubtract},
    {kMultiply, ImGuiKey_KeypadMultiply},
    {kDivide, ImGuiKey_KeypadDivide},
    {kDecimal, ImGuiKey_KeypadDecimal},
    {kTab, ImGuiKey_Tab},
    {kLeft, ImGuiKey_LeftArrow},
    {kRight, ImGuiKey_RightArrow},
    {kUp, ImGuiKey_UpArrow},
    {kDown, ImGuiKey_DownArrow},
    {kHome, ImGuiKey_Home},
    {kEnd, ImGuiKey_End},
    {kPageUp, ImGuiKey_PageUp},
    {kPageDown, ImGuiKey_PageDown},
    {kInsert, ImGuiKey_Insert},
    {kDelete, ImGuiKey_Delete},
    {kBack, ImGuiKey_Backspace},
    {kReturn, ImGuiKey_Enter},
    {kEscape, ImGuiKey_Escape},
    {kSpace, ImGuiKey_Space},
    {kShift, ImGuiKey_LeftShift},
    {kControl, ImGuiKey_LeftCtrl},
    {kAlt, ImGuiKey_LeftAlt},
    {kCapsLock, ImGuiKey_CapsLock},
    {kNumLock, ImGuiKey_NumLock},
    {kScrollLock, ImGuiKey_ScrollLock},
    {kPrintScreen, ImGuiKey_PrintScreen},
    {kPause, ImGuiKey_Pause},
    {kBacktick, ImGuiKey_GraveAccent},
    {kMinus, ImGuiKey_Minus},
    {kPlus, ImGuiKey_Equal},
    {kLeftBracket, ImGuiKey_LeftBracket},
    {kRightBracket, ImGuiKey_RightBracket},
    {kBackslash, ImGuiKey_Backslash},
    {kSemicolon, ImGuiKey_Semicolon},
    {kQuote, ImGuiKey_Apostrophe},
    {kComma, ImGuiKey_Comma},
    {kPeriod, ImGuiKey_Period},
    {kSlash, ImGuiKey_Slash},
    // These share a code with a key above, which the lookup by code finds first.
    {kShift, ImGuiKey_RightShift},
    {kControl, ImGuiKey_RightCtrl},
    {kAlt, ImGuiKey_RightAlt},
    {kReturn, ImGuiKey_KeypadEnter},
};

}  // namespace

std::optional<ImGuiKey> VirtualKeyToImGuiKey(VirtualKey key) {
  for (const KeyRun& run : kKeyRuns) {
    // The distance from the start of the run is the same in both numberings. For kA + 2 the first
    // row gives offset 2, which is below 26, so the result is ImGuiKey_A + 2, or ImGuiKey_C.
    const int offset = static_cast<int>(key) - static_cast<int>(run.first_key);
    if (offset >= 0 && offset < run.count)
      return static_cast<ImGuiKey>(run.first_imgui_key + offset);
  }
  return std::nullopt;
}

// Not an exact inverse of VirtualKeyToImGuiKey: ImGuiKey_RightShift gives kShift, which translates
// back to ImGuiKey_LeftShift.
VirtualKey ImGuiKeyToVirtualKey(ImGuiKey key) {
  for (const KeyRun& run : kKeyRuns) {
    const int offset = key - run.first_imgui_key;
    if (offset >= 0 && offset < run.count) return run.first_key + offset;
  }
  return kNone;
}

}  // namespace qel::ui
