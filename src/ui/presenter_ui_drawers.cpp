#include <qel/ui/presenter.h>
#include <qel/ui/window.h>

#include <algorithm>

#include "ui/ui_ticker.h"

// The list of UI drawers, which the drawers themselves may change during a pass.

namespace qel::ui {

Presenter::UIDrawerMap::iterator Presenter::FindUIDrawer(UIDrawer* drawer) {
  return std::ranges::find(ui_drawers_, drawer,
                           [](const auto& entry) { return entry.second.drawer; });
}

void Presenter::EraseUIDrawer(UIDrawerMap::iterator entry) {
  if (is_executing_ui_drawers_ && ui_draw_next_iterator_ == entry) ++ui_draw_next_iterator_;
  ui_drawers_.erase(entry);
}

void Presenter::AddUIDrawerFromUIThread(UIDrawer* drawer, u64 z_order) {
  const bool was_empty = ui_drawers_.empty();
  UIDrawerReference reference = {.drawer = drawer, .last_draw = UINT64_MAX};
  if (const auto existing = FindUIDrawer(drawer); existing != ui_drawers_.end()) {
    if (existing->first == z_order) return;
    reference = existing->second;
    EraseUIDrawer(existing);
  }
  const auto added = ui_drawers_.emplace(z_order, reference);
  if (is_executing_ui_drawers_ && z_order >= ui_draw_current_z_order_ &&
      (ui_draw_next_iterator_ == ui_drawers_.end() || z_order < ui_draw_next_iterator_->first)) {
    ui_draw_next_iterator_ = added;
  }
  HandleUIDrawersChangeFromUIThread(was_empty);
}

void Presenter::RemoveUIDrawerFromUIThread(UIDrawer* drawer) {
  const auto entry = FindUIDrawer(drawer);
  if (entry == ui_drawers_.end()) return;
  EraseUIDrawer(entry);
  HandleUIDrawersChangeFromUIThread(false);
}

void Presenter::HandleUIDrawersChangeFromUIThread(bool was_empty) {
  if (is_in_ui_thread_paint_) {
    if (!ui_drawers_.empty()) request_ui_paint_after_current_ui_thread_paint_ = true;
    return;
  }
  if (paint_mode_ == PaintMode::kNone) return;
  if (was_empty != ui_drawers_.empty()) {
    SetPaintModeFromUIThread(GetDesiredPaintModeFromUIThread(true));
  }
  // Without drawers, a paint event only paints if this flag is set, and the last drawer's picture
  // would stay on the screen until the guest's next frame.
  ui_thread_paint_requested_ = true;
  ui_ticker_->Force();
  window_->RequestPaint();
}

void Presenter::RequestUIPaintFromUIThread() {
  if (is_in_ui_thread_paint_) {
    request_ui_paint_after_current_ui_thread_paint_ = true;
  } else if (!ui_drawers_.empty() && paint_mode_ != PaintMode::kNone) {
    window_->RequestPaint();
  }
}

void Presenter::ExecuteUIDrawersFromUIThread(UIDrawContext& context) {
  is_executing_ui_drawers_ = true;
  ui_draw_next_iterator_ = ui_drawers_.begin();
  while (ui_draw_next_iterator_ != ui_drawers_.end()) {
    auto& [z_order, reference] = *ui_draw_next_iterator_++;
    // A drawer that moved itself to a higher z-order comes up a second time.
    if (reference.last_draw == ui_draw_current_) continue;
    reference.last_draw = ui_draw_current_;
    ui_draw_current_z_order_ = z_order;
    reference.drawer->Draw(context);
  }
  is_executing_ui_drawers_ = false;
  ++ui_draw_current_;
}

}  // namespace qel::ui
