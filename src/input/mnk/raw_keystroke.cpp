/*
 * Builds the keystroke that reports a key event directly, without the pad bindings. The key code
 * and modifier flags come from the event, and HidUsage finds the USB usage by searching a table of
 * key runs. The character is left at zero, which is how the driver recognizes a press that a later
 * character event may complete.
 */
#include "input/mnk/raw_keystroke.h"

namespace qel::input::mnk {
namespace {

using enum ui::VirtualKey;

// Consecutive keys with consecutive usages on the USB HID keyboard page.
struct HidRun {
  ui::VirtualKey first_key;
  u8 first_usage;
  u8 count = 1;
};

// clang-format off
constexpr HidRun kHidRuns[] = {
    {kA, 0x04, 26},        {k0 + 1, 0x1E, 9},       {k0, 0x27},
    {kF1, 0x3A, 12},       {kF13, 0x68, 12},        {kNumpad0 + 1, 0x59, 9}, {kNumpad0, 0x62},
    {kReturn, 0x28},       {kEscape, 0x29},         {kBack, 0x2A},           {kTab, 0x2B},
    {kSpace, 0x2C},        {kMinus, 0x2D},          {kPlus, 0x2E},           {kLeftBracket, 0x2F},
    {kRightBracket, 0x30}, {kBackslash, 0x31},      {kSemicolon, 0x33},      {kQuote, 0x34},
    {kBacktick, 0x35},     {kComma, 0x36},          {kPeriod, 0x37},         {kSlash, 0x38},
    {kCapsLock, 0x39},     {kPrintScreen, 0x46},    {kScrollLock, 0x47},     {kPause, 0x48},
    {kInsert, 0x49},       {kHome, 0x4A},           {kPageUp, 0x4B},         {kDelete, 0x4C},
    {kEnd, 0x4D},          {kPageDown, 0x4E},       {kRight, 0x4F},          {kLeft, 0x50},
    {kDown, 0x51},         {kUp, 0x52},             {kNumLock, 0x53},        {kDivide, 0x54},
    {kMultiply, 0x55},     {kSubtract, 0x56},       {kAdd, 0x57},            {kDecimal, 0x63},
    {kApplication, 0x65},
};
// clang-format on

u8 HidUsage(ui::VirtualKey key) {
  for (const HidRun& run : kHidRuns) {
    // The subtraction is unsigned, so a key below the run wraps to a huge offset and one
    // comparison checks both ends. For the letter C the offset from kA is 2, which gives usage
    // 0x04 + 2 = 0x06.
    const u32 offset = static_cast<u32>(key) - static_cast<u32>(run.first_key);
    if (offset < run.count) return static_cast<u8>(run.first_usage + offset);
  }
  // Keys outside the table, such as Shift, have usage 0.
  return 0;
}

}  // namespace

X_INPUT_KEYSTROKE MakeRawKeystroke(const ui::KeyEvent& event, bool down) {
  u16 flags = down ? keystroke_flag::kDown : keystroke_flag::kUp;
  // A release never carries the repeat flag, whatever the previous state was.
  if (down && event.prev_state()) flags |= keystroke_flag::kRepeat;
  if (event.is_shift_pressed()) flags |= keystroke_flag::kShift;
  if (event.is_ctrl_pressed()) flags |= keystroke_flag::kControl;
  if (event.is_alt_pressed()) flags |= keystroke_flag::kAlt;
  return {.virtual_key = static_cast<u16>(event.virtual_key()),
          .flags = flags,
          .hid_code = HidUsage(event.virtual_key())};
}

}  // namespace qel::input::mnk
