/*
 * Turns the SDL events that the context's loop routes to a window into the key, text, mouse,
 * file-drop and window notifications of the base class. Scancodes are looked up in a table of
 * runs, and mouse positions are multiplied by the pixel density before listeners see them.
 * Handlers of input and window events pass along a Receiver made for that call, which can tell
 * them that a listener destroyed the window. The paint handler resets the flag that
 * RequestPaintImpl sets, so that repeated requests share one queued event.
 */
#include <qel/path.h>

#include <string_view>

#include "ui/window_sdl.h"

// Translating SDL's events into those of the listeners.

namespace qel::ui {
namespace {

// Consecutive scancodes with consecutive key codes.
struct KeyRun {
  SDL_Scancode first;
  VirtualKey first_key;
  int count = 1;
};

using enum VirtualKey;
// A run is valid only if both enumerations are consecutive over its whole length. SDL puts 0 after
// 9, while here the key codes for 1 to 9 start at k0 + 1, so the main row and the keypad each need
// two entries for their digits. Left and right Ctrl, Shift and Alt share a code, as do both Enter
// keys.
constexpr KeyRun kKeyRuns[] = {
    {SDL_SCANCODE_A, kA, 26},
    {SDL_SCANCODE_1, k0 + 1, 9},
    {SDL_SCANCODE_0, k0},
    {SDL_SCANCODE_F1, kF1, 12},
    {SDL_SCANCODE_F13, kF13, 12},
    {SDL_SCANCODE_KP_1, kNumpad0 + 1, 9},
    {SDL_SCANCODE_KP_0, kNumpad0},
    {SDL_SCANCODE_KP_ENTER, kReturn},
    {SDL_SCANCODE_KP_DIVIDE, kDivide},
    {SDL_SCANCODE_KP_MULTIPLY, kMultiply},
    {SDL_SCANCODE_KP_MINUS, kSubtract},
    {SDL_SCANCODE_KP_PLUS, kAdd},
    {SDL_SCANCODE_KP_PERIOD, kDecimal},
    {SDL_SCANCODE_RETURN, kReturn},
    {SDL_SCANCODE_ESCAPE, kEscape},
    {SDL_SCANCODE_BACKSPACE, kBack},
    {SDL_SCANCODE_TAB, kTab},
    {SDL_SCANCODE_SPACE, kSpace},
    {SDL_SCANCODE_MINUS, kMinus},
    {SDL_SCANCODE_EQUALS, kPlus},
    {SDL_SCANCODE_LEFTBRACKET, kLeftBracket},
    {SDL_SCANCODE_RIGHTBRACKET, kRightBracket},
    {SDL_SCANCODE_BACKSLASH, kBackslash},
    {SDL_SCANCODE_SEMICOLON, kSemicolon},
    {SDL_SCANCODE_APOSTROPHE, kQuote},
    {SDL_SCANCODE_GRAVE, kBacktick},
    {SDL_SCANCODE_COMMA, kComma},
    {SDL_SCANCODE_PERIOD, kPeriod},
    {SDL_SCANCODE_SLASH, kSlash},
    {SDL_SCANCODE_CAPSLOCK, kCapsLock},
    {SDL_SCANCODE_NUMLOCKCLEAR, kNumLock},
    {SDL_SCANCODE_SCROLLLOCK, kScrollLock},
    {SDL_SCANCODE_PRINTSCREEN, kPrintScreen},
    {SDL_SCANCODE_PAUSE, kPause},
    {SDL_SCANCODE_INSERT, kInsert},
    {SDL_SCANCODE_DELETE, kDelete},
    {SDL_SCANCODE_HOME, kHome},
    {SDL_SCANCODE_END, kEnd},
    {SDL_SCANCODE_PAGEUP, kPageUp},
    {SDL_SCANCODE_PAGEDOWN, kPageDown},
    {SDL_SCANCODE_LEFT, kLeft},
    {SDL_SCANCODE_RIGHT, kRight},
    {SDL_SCANCODE_UP, kUp},
    {SDL_SCANCODE_DOWN, kDown},
    {SDL_SCANCODE_APPLICATION, kApplication},
    {SDL_SCANCODE_LCTRL, kControl},
    {SDL_SCANCODE_RCTRL, kControl},
    {SDL_SCANCODE_LSHIFT, kShift},
    {SDL_SCANCODE_RSHIFT, kShift},
    {SDL_SCANCODE_LALT, kAlt},
    {SDL_SCANCODE_RALT, kAlt},
    {SDL_SCANCODE_LGUI, kLeftSuper},
    {SDL_SCANCODE_RGUI, kRightSuper},
};

// A button outside these five still reaches the listeners, as a click with kNone.
MouseEvent::Button TranslateButton(u8 button) {
  switch (button) {
    case SDL_BUTTON_LEFT:
      return MouseEvent::Button::kLeft;
    case SDL_BUTTON_MIDDLE:
      return MouseEvent::Button::kMiddle;
    case SDL_BUTTON_RIGHT:
      return MouseEvent::Button::kRight;
    case SDL_BUTTON_X1:
      return MouseEvent::Button::kX1;
    case SDL_BUTTON_X2:
      return MouseEvent::Button::kX2;
    default:
      return MouseEvent::Button::kNone;
  }
}

}  // namespace

VirtualKey TranslateSDLScancode(SDL_Scancode scancode) {
  for (const KeyRun& run : kKeyRuns) {
    // For SDL_SCANCODE_3 the offset from SDL_SCANCODE_1 is 2, which is below that run's count of
    // 9, so the result is k0 + 1 + 2. A scancode before the run gives a negative offset, hence the
    // lower bound.
    const int offset = scancode - run.first;
    if (offset >= 0 && offset < run.count) return run.first_key + offset;
  }
  return kNone;
}

void WindowSDL::HandlePaintEvent() {
  // Reset before painting, so that a request made during OnPaint queues another event. If it were
  // reset afterwards, RequestPaintImpl would see it still set and drop that request.
  paint_requested_ = false;
  OnPaint(false);
}

void WindowSDL::HandleWindowEvent(const SDL_Event& event) {
  Receiver receiver(this);
  // These hold a size for the two size events only: window coordinates in RESIZED, pixels in
  // PIXEL_SIZE_CHANGED. The other cases must not use them.
  const auto width = static_cast<u32>(event.window.data1);
  const auto height = static_cast<u32>(event.window.data2);
  switch (event.type) {
    case SDL_EVENT_WINDOW_EXPOSED:
      if (!HasSurface()) FillWithBlack();
      OnPaint(true);
      break;
    case SDL_EVENT_WINDOW_RESIZED:
      // A size imposed by fullscreen, minimising or maximising must not replace the desired size,
      // which ApplyNewFullscreen applies again after leaving fullscreen.
      if (IsFreelySized()) {
        const auto logical = [this](u32 coordinates) {
          // Reverses the conversion in ApplyNewDesiredLogicalSize: at a density of 2, a width of
          // 640 coordinates is 1280 pixels, and those go through SizeToLogical.
          return SizeToLogical(static_cast<u32>(coordinates * GetPixelDensity()));
        };
        OnDesiredLogicalSizeUpdate(logical(width), logical(height));
      }
      break;
    case SDL_EVENT_WINDOW_PIXEL_SIZE_CHANGED:
      OnActualSizeUpdate(width, height, receiver);
      break;
    case SDL_EVENT_WINDOW_MINIMIZED:
      OnMinimized(receiver);
      break;
    case SDL_EVENT_WINDOW_RESTORED:
      OnRestored(receiver);
      break;
    case SDL_EVENT_WINDOW_FOCUS_GAINED:
    case SDL_EVENT_WINDOW_FOCUS_LOST:
      OnFocusUpdate(event.type == SDL_EVENT_WINDOW_FOCUS_GAINED, receiver);
      break;
    case SDL_EVENT_WINDOW_CLOSE_REQUESTED:
      // The request only asks. The window stays open unless the listeners' answer is true.
      if (SendCloseRequestToListeners(receiver)) PerformClose();
      break;
    case SDL_EVENT_WINDOW_DISPLAY_CHANGED: {
      MonitorUpdateEvent update(this, true);
      OnMonitorUpdate(update);
      break;
    }
    case SDL_EVENT_WINDOW_DISPLAY_SCALE_CHANGED: {
      UISetupEvent change(this);
      OnDpiChanged(change, receiver);
      break;
    }
  }
}

void WindowSDL::HandleKeyEvent(const SDL_Event& event) {
  const VirtualKey key = TranslateSDLScancode(event.key.scancode);
  if (key == kNone) return;
  // The modifiers come from the event, so they match the moment of the key press even if the loop
  // is behind. Each mask covers the left and the right key, so one matching bit is enough.
  const auto held = [&](SDL_Keymod mask) { return (event.key.mod & mask) != 0; };
  KeyEvent key_event(this, key, event.key.repeat,
                     {.shift = held(SDL_KMOD_SHIFT),
                      .ctrl = held(SDL_KMOD_CTRL),
                      .alt = held(SDL_KMOD_ALT),
                      .super = held(SDL_KMOD_GUI)});
  Receiver receiver(this);
  if (event.type == SDL_EVENT_KEY_DOWN) {
    OnKeyDown(key_event, receiver);
  } else {
    OnKeyUp(key_event, receiver);
  }
}

void WindowSDL::HandleTextInputEvent(const SDL_Event& event) {
  Receiver receiver(this);
  // One event may hold several characters. SDL_StepUTF8 moves the pointer past the one it decodes,
  // which brings the loop to the terminator. The loop also ends once a listener has destroyed the
  // window, because the next event would refer to it.
  for (const char* text = event.text.text; text && *text && !receiver.IsWindowDestroyed();) {
    // The low 16 bits of a larger code point would be an unrelated character.
    const u32 code_point = SDL_StepUTF8(&text, nullptr);
    // For example, U+1F600 becomes U+FFFD, the replacement character, and not 0xF600.
    const u32 code_unit = code_point > 0xFFFF ? SDL_INVALID_UNICODE_CODEPOINT : code_point;
    KeyEvent character(this, static_cast<VirtualKey>(code_unit));
    OnKeyChar(character, receiver);
  }
}

void WindowSDL::HandleMouseEvent(const SDL_Event& event) {
  constexpr MouseEvent::Button kNoButton = MouseEvent::Button::kNone;
  const float density = GetPixelDensity();
  const auto pixels = [density](float coordinate) {
    return static_cast<i32>(coordinate * density);
  };
  Receiver receiver(this);
  if (event.type == SDL_EVENT_MOUSE_MOTION) {
    // This uses the window's timer state, so it comes before the listeners, which may destroy the
    // window.
    if (HidesIdleCursor()) ShowCursorUntilIdle();
    const SDL_MouseMotionEvent& motion = event.motion;
    // Positions are cut to whole pixels, but relative motion is passed without that cast, which
    // would turn a slow movement of 0.4 * 1.5 = 0.6 pixels into 0.
    MouseEvent move(this, kNoButton, pixels(motion.x), pixels(motion.y), 0, 0,
                    motion.xrel * density, motion.yrel * density);
    OnMouseMove(move, receiver);
  } else if (event.type == SDL_EVENT_MOUSE_WHEEL) {
    const SDL_MouseWheelEvent& wheel = event.wheel;
    // Multiplying before the cast keeps partial notches: 0.5 gives half of kScrollPerNotch, where
    // casting first would give 0.
    MouseEvent scroll(this, kNoButton, pixels(wheel.mouse_x), pixels(wheel.mouse_y),
                      static_cast<i32>(wheel.x * MouseEvent::kScrollPerNotch),
                      static_cast<i32>(wheel.y * MouseEvent::kScrollPerNotch));
    OnMouseWheel(scroll, receiver);
  } else {
    const SDL_MouseButtonEvent& button = event.button;
    MouseEvent click(this, TranslateButton(button.button), pixels(button.x), pixels(button.y));
    if (event.type == SDL_EVENT_MOUSE_BUTTON_DOWN) {
      OnMouseDown(click, receiver);
    } else {
      OnMouseUp(click, receiver);
    }
  }
}

void WindowSDL::HandleDropEvent(const SDL_Event& event) {
  // A string_view must not be built from a null pointer.
  if (!event.drop.data) return;
  Receiver receiver(this);
  FileDropEvent drop(this, to_path(std::string_view(event.drop.data)));
  OnFileDrop(drop, receiver);
}

}  // namespace qel::ui
