/*
 * Keeps the state that immediate drawing shares between calls: the presenter, the context of the
 * current pass and its coordinate space. Begin stores the last two, and ScissorToRenderTarget
 * reads them to turn a draw's scissor into render target pixels, so Begin has to come first.
 */
#include <qel/assert.h>
#include <qel/ui/fixed_point.h>
#include <qel/ui/immediate_drawer.h>

#include <algorithm>

namespace qel::ui {
namespace {

// A pixel is inside if its centre is, so an edge exactly on a centre rounds down.
u32 EdgeToPixel(float edge) { return static_cast<u32>((FloatToD3D11Fixed16p8(edge) + 127) >> 8); }

}  // namespace

void ImmediateDrawer::SetPresenter(Presenter* presenter) {
  if (presenter == presenter_) return;
  QEL_ASSERT(!ui_draw_context_, "The presenter cannot change during a pass");
  // The leave hook still sees the old presenter in presenter_, and the enter hook already sees the
  // new one.
  if (presenter_) OnLeavePresenter();
  presenter_ = presenter;
  if (presenter_) OnEnterPresenter();
}

void ImmediateDrawer::Begin(UIDrawContext& context, float coordinate_space_width,
                            float coordinate_space_height) {
  QEL_ASSERT(context.presenter_or_null() == presenter_, "The pass belongs to another presenter");
  ui_draw_context_ = &context;
  // Unless both sizes are positive, both are replaced by the target's, so one unit is one pixel.
  const bool has_space = coordinate_space_width > 0 && coordinate_space_height > 0;
  coordinate_space_width_ = has_space ? coordinate_space_width : context.render_target_width();
  coordinate_space_height_ = has_space ? coordinate_space_height : context.render_target_height();
}

bool ImmediateDrawer::ScissorToRenderTarget(const ImmediateDraw& draw, u32& x, u32& y, u32& width,
                                            u32& height) const {
  x = y = 0;
  width = ui_draw_context_->render_target_width();
  height = ui_draw_context_->render_target_height();
  if (!draw.scissor) return width && height;

  // On entry, size holds the target's extent. A scissor from 100 to 300 in a space of 640 on a
  // target of 1280 is scaled by 2, giving start 200 and size 400. Clamping the end to the start
  // makes a reversed scissor empty, which the method reports as false.
  const auto clip = [](float from, float to, float space, u32& start, u32& size) {
    const auto limit = static_cast<float>(size);
    const float scale = limit / space;
    from = std::clamp(from * scale, 0.0f, limit);
    to = std::clamp(to * scale, from, limit);
    start = EdgeToPixel(from);
    size = std::max(EdgeToPixel(to), start) - start;
  };
  clip(draw.scissor_left, draw.scissor_right, coordinate_space_width_, x, width);
  clip(draw.scissor_top, draw.scissor_bottom, coordinate_space_height_, y, height);
  return width && height;
}

}  // namespace qel::ui
