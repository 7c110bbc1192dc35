#pragma once

#include <qel/types.h>

namespace qel::ui {

class Presenter;

// The render target of one paint. Each back end derives from it to add its command list.
class UIDrawContext {
 public:
  UIDrawContext(Presenter* presenter, u32 render_target_width, u32 render_target_height)
      : presenter_(presenter), width_(render_target_width), height_(render_target_height) {}
  virtual ~UIDrawContext() = default;

  Presenter* presenter_or_null() const { return presenter_; }
  u32 render_target_width() const { return width_; }
  u32 render_target_height() const { return height_; }

 private:
  Presenter* presenter_;
  u32 width_;
  u32 height_;
};

// Draws over the guest output, on the UI thread.
class UIDrawer {
 public:
  virtual void Draw(UIDrawContext& ui_draw_context) = 0;

 protected:
  ~UIDrawer() = default;
};

}  // namespace qel::ui
