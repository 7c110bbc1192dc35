#pragma once

#include <qel/ui/ui_event.h>

// Listeners run on the UI thread. They may add and remove listeners, and close or delete the
// window.

namespace qel::ui {

class WindowListener {
 public:
  virtual ~WindowListener() = default;

  virtual void OnOpened(UISetupEvent&) {}
  virtual void OnClosing(UIEvent&) {}
  // Returning false keeps the window open.
  virtual bool OnCloseRequested(UIEvent&) { return true; }
  virtual void OnMinimized(UIEvent&) {}
  virtual void OnRestored(UIEvent&) {}
  virtual void OnDpiChanged(UISetupEvent&) {}
  virtual void OnResize(UISetupEvent&) {}
  virtual void OnGotFocus(UISetupEvent&) {}
  virtual void OnLostFocus(UISetupEvent&) {}
  virtual void OnFileDrop(FileDropEvent&) {}
};

class WindowInputListener {
 public:
  virtual ~WindowInputListener() = default;

  virtual void OnKeyDown(KeyEvent&) {}
  virtual void OnKeyUp(KeyEvent&) {}
  virtual void OnKeyChar(KeyEvent&) {}
  virtual void OnMouseDown(MouseEvent&) {}
  virtual void OnMouseMove(MouseEvent&) {}
  virtual void OnMouseUp(MouseEvent&) {}
  virtual void OnMouseWheel(MouseEvent&) {}
  virtual void OnTouchEvent(TouchEvent&) {}
};

}  // namespace qel::ui
