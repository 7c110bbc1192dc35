#pragma once

#include <qel/ui/window.h>

namespace qel::input::mnk {

struct MouseMotion {
  float x = 0;
  float y = 0;  // grows downward
};

// Holds the window's pointer for mouse look, and measures its motion. UI thread only.
class MouseCapture {
 public:
  bool captured() const { return captured_; }
  void Capture(ui::Window& window);
  // Does nothing unless captured.
  void Release(ui::Window& window);

  // Returns the motion since the previous event.
  MouseMotion Track(ui::Window& window, const ui::MouseEvent& event);

 private:
  void RecenterIfNearEdge(ui::Window& window);

  bool captured_ = false;
  bool relative_ = false;
  ui::Window::CursorVisibility saved_visibility_ = ui::Window::CursorVisibility::kVisible;
  i32 last_x_ = 0;
  i32 last_y_ = 0;
};

}  // namespace qel::input::mnk
