/*
 * Hides and holds the pointer, and measures its motion in one of two ways. In relative mode the
 * event's own deltas count; otherwise motion is the difference between successive positions, and
 * the cursor is warped to the center when it strays too far. Release undoes what Capture did, so
 * both need the same window.
 */
#include "input/mnk/mouse_capture.h"

#include <qel/logging.h>

#include <cstdlib>

namespace qel::input::mnk {

void MouseCapture::Capture(ui::Window& window) {
  captured_ = true;
  saved_visibility_ = window.GetCursorVisibility();
  window.SetCursorVisibility(ui::Window::CursorVisibility::kHidden);
  window.CaptureMouse();
  relative_ = window.SetRelativeMouseMode(true);
  if (!relative_) {
    QEL_LOG_WARN(log::core,
                 "Pointer lock unavailable, mouse look falls back to recentering the cursor");
  }
}

void MouseCapture::Release(ui::Window& window) {
  if (!captured_) return;
  captured_ = relative_ = false;
  window.SetCursorVisibility(saved_visibility_);
  window.SetRelativeMouseMode(false);
  window.ReleaseMouse();
}

MouseMotion MouseCapture::Track(ui::Window& window, const ui::MouseEvent& event) {
  const MouseMotion motion =
      relative_ ? MouseMotion{event.dx(), event.dy()}
                : MouseMotion{float(event.x() - last_x_), float(event.y() - last_y_)};
  last_x_ = event.x();
  last_y_ = event.y();
  if (captured_ && !relative_) RecenterIfNearEdge(window);
  return motion;
}

void MouseCapture::RecenterIfNearEdge(ui::Window& window) {
  const auto width = static_cast<i32>(window.GetActualPhysicalWidth());
  const auto height = static_cast<i32>(window.GetActualPhysicalHeight());
  if (width == 0 || height == 0) return;
  // In a window of 800 by 600 the cursor is left alone while x is within 201 to 599 and y within
  // 151 to 449.
  if (std::abs(last_x_ - width / 2) < width / 4 && std::abs(last_y_ - height / 2) < height / 4) {
    return;
  }
  // The warp's own move event then measures no motion.
  if (i32 x, y; window.WarpMouseToCenter(x, y)) {
    last_x_ = x;
    last_y_ = y;
  }
}

}  // namespace qel::input::mnk
