/*
 * Connects a presenter to a window's surface and decides which thread paints. The paint mode
 * allows no painting, painting on the UI thread on request, or painting at once on the guest
 * output thread. That thread holds paint_mode_mutex_ for its whole paint, so taking the mode away
 * from it also waits for the paint to end; this has to happen before the UI thread changes the
 * connection. Requests go through the window and are answered by PaintFromUIThread, with a flag
 * that merges those made in the meantime.
 */
#include <qel/cvar.h>
#include <qel/platform/debug.h>
#include <qel/ui/presenter.h>
#include <qel/ui/window.h>

#include <utility>

#include "ui/ui_ticker.h"

// Read whenever the paint mode is chosen, so a change takes effect at the next such point and not
// at once.
QEL_DEFINE_FLAG(bool, host_present_from_non_ui_thread, true, "UI/Presenter",
                "Allow presentation from non-UI thread");

// The connection to the surface, the paint mode, and painting.

namespace qel::ui {

Presenter::Presenter(HostGpuLossCallback host_gpu_loss_callback)
    : host_gpu_loss_callback_(std::move(host_gpu_loss_callback)),
      ui_ticker_(std::make_unique<UITicker>()),
      guest_output_paint_config_(GuestOutputPaintConfig::FromSettings()) {}

Presenter::~Presenter() {
  // With window_ cleared, the window's call back into this object does nothing.
  if (Window* window = std::exchange(window_, nullptr)) window->SetPresenter(nullptr);
}

void Presenter::FatalErrorHostGpuLossCallback(bool, bool) {
  FatalError("Graphics device lost (probably due to an internal error)");
}

// Returns whether the device was lost, even if there is no callback to tell, so that the caller
// can stop.
bool Presenter::ReportHostGpuLoss(PaintResult result, bool statically_from_ui_thread) const {
  const bool is_reset = result == PaintResult::kGpuDeviceReset;
  if (!is_reset && result != PaintResult::kGpuDeviceRemoved) return false;
  if (host_gpu_loss_callback_) host_gpu_loss_callback_(is_reset, statically_from_ui_thread);
  return true;
}

void Presenter::SetWindowSurfaceFromUIThread(Window* new_window, Surface* new_surface) {
  // Without an old or a new window the surface is not compared. This is what ends the call that
  // comes back from a window after window_ was cleared.
  if (window_ == new_window && (!window_ || surface_ == new_surface)) return;
  if (surface_) {
    // This waits for a paint on the guest output thread, which would otherwise still use the
    // connection while it is taken down.
    SetPaintModeFromUIThread(PaintMode::kNone);
    // The new state also replaces kUnconnectedSurfaceUnusable, which would keep the next surface
    // from being connected.
    DisconnectPaintingFromSurfaceFromUIThread(
        SurfacePaintConnectionState::kUnconnectedRetryAtStateChange);
    surface_ = nullptr;
    UpdateSurfaceMonitorFromUIThread(true);
    // The old window may never deliver an outstanding request.
    ui_thread_paint_requested_ = false;
  }
  if (window_ != new_window) {
    if (Window* old_window = std::exchange(window_, nullptr)) old_window->SetPresenter(nullptr);
    window_ = new_window;
  }
  if (new_surface) {
    surface_ = new_surface;
    UpdateSurfaceMonitorFromUIThread(true);
    ReconnectAndRepaintFromUIThread();
  }
}

void Presenter::OnSurfaceMonitorUpdateFromUIThread(bool old_monitor_potentially_disconnected) {
  if (!surface_) return;
  const bool was_off_screen = surface_monitor_ == 0;
  UpdateSurfaceMonitorFromUIThread(old_monitor_potentially_disconnected);
  // Paints were skipped while the window was on no monitor.
  if (was_off_screen && surface_monitor_) RequestPaintOrConnectionRecoveryViaWindow(true);
}

// With force, the vblank waiter is created anew even if the monitor is the same. Without a surface
// or a monitor the ticker gets no source.
void Presenter::UpdateSurfaceMonitorFromUIThread(bool force) {
  const u32 monitor = surface_ ? surface_->GetMonitor() : 0;
  if (monitor == surface_monitor_ && !force) return;
  surface_monitor_ = monitor;
  ui_ticker_->SetSource(monitor ? CreateVblankWaiterFromUIThread(monitor) : nullptr);
}

void Presenter::OnSurfaceResizeFromUIThread() {
  if (!surface_) return;
  // Once this returns, the guest output thread no longer paints, and the connection can be
  // changed.
  TakePaintingFromGuestOutputThread();
  ReconnectAndRepaintFromUIThread();
}

// The connection comes first, because the mode depends on whether it is paintable and on its kind
// of vsync.
void Presenter::ReconnectAndRepaintFromUIThread() {
  const bool needs_paint = UpdateSurfacePaintConnectionFromUIThread();
  SetPaintModeFromUIThread(GetDesiredPaintModeFromUIThread(connection_.IsPaintable()));
  if (needs_paint) RequestPaintOrConnectionRecoveryViaWindow(true);
}

// Returns whether the picture has to be painted again. Needs a surface, and the guest output
// thread must not be painting. A surface found unusable is not tried again until
// SetWindowSurfaceFromUIThread replaces it.
bool Presenter::UpdateSurfacePaintConnectionFromUIThread() {
  using enum SurfacePaintConnectionState;
  if (connection_.state == kUnconnectedSurfaceUnusable) return false;
  PixelSize size;
  if (!surface_->GetSize(size.width, size.height)) {
    DisconnectPaintingFromSurfaceFromUIThread(kUnconnectedRetryAtStateChange);
    return false;
  }
  const bool was_connected = connection_.IsConnected();
  bool is_vsync_implicit = false;
  const SurfacePaintConnectResult result = ConnectOrReconnectPaintingToSurfaceFromUIThread(
      *surface_, size.width, size.height, connection_.IsPaintable(), is_vsync_implicit);
  switch (result) {
    case SurfacePaintConnectResult::kSuccess:
    case SurfacePaintConnectResult::kSuccessRepaintNeeded:
      // Replacing the whole structure also puts has_presented back to its default, so
      // PaintAndPresent judges a degraded result afresh.
      connection_ = {.state = kConnectedPaintable,
                     .is_vsync_implicit = is_vsync_implicit,
                     .surface_size = size};
      return !was_connected || result == SurfacePaintConnectResult::kSuccessRepaintNeeded;
    case SurfacePaintConnectResult::kFailureRetryAtStateChange:
      connection_ = {.state = kUnconnectedRetryAtStateChange};
      break;
    case SurfacePaintConnectResult::kFailureSurfaceUnusable:
      connection_ = {.state = kUnconnectedSurfaceUnusable};
      break;
  }
  return false;
}

// The backend's part is called only for an existing connection; otherwise just the state changes.
void Presenter::DisconnectPaintingFromSurfaceFromUIThread(SurfacePaintConnectionState new_state) {
  if (connection_.IsConnected()) DisconnectPaintingFromSurfaceFromUIThreadImpl();
  connection_ = {.state = new_state};
}

Presenter::PaintMode Presenter::GetDesiredPaintModeFromUIThread(bool is_paintable) const {
  if (!is_paintable) return PaintMode::kNone;
  // Implicit vsync would stall the guest, and UI drawers only run on the UI thread.
  const bool immediately = FLAGS_host_present_from_non_ui_thread_storage_() &&
                           !connection_.is_vsync_implicit && ui_drawers_.empty();
  return immediately ? PaintMode::kGuestOutputThreadImmediately : PaintMode::kUIThreadOnRequest;
}

// The mode is written only here, on the UI thread, so the comparison needs no lock. The write
// does: it has to wait until the guest output thread has finished a paint.
void Presenter::SetPaintModeFromUIThread(PaintMode mode) {
  if (paint_mode_ != mode) {
    const std::lock_guard lock(paint_mode_mutex_);
    paint_mode_ = mode;
  }
  // Done even if the mode is the same, since the drawers or the vsync of the connection may have
  // changed.
  UpdateUITicksNeededFromUIThread();
}

void Presenter::TakePaintingFromGuestOutputThread() {
  if (paint_mode_ == PaintMode::kGuestOutputThreadImmediately) {
    SetPaintModeFromUIThread(PaintMode::kUIThreadOnRequest);
  }
}

void Presenter::UpdateUITicksNeededFromUIThread() {
  ui_ticker_->SetNeeded(!ui_drawers_.empty() && paint_mode_ != PaintMode::kNone &&
                        !connection_.is_vsync_implicit);
}

// Only the first request after a paint began reaches the window; later ones are dropped together
// with their force_tick. Both threads may call this, and window_ must be set.
void Presenter::RequestPaintOrConnectionRecoveryViaWindow(bool force_tick) {
  if (ui_thread_paint_requested_.exchange(true)) return;
  if (force_tick) ui_ticker_->Force();
  window_->RequestPaint();
}

void Presenter::PaintFromUIThread(bool force_paint) {
  // Cleared even if nothing is painted: a set flag swallows all further requests.
  const bool was_requested = ui_thread_paint_requested_.exchange(false);
  // When the window is back on a monitor, OnSurfaceMonitorUpdateFromUIThread requests the paint
  // that is skipped here.
  if (!surface_ || !surface_monitor_) return;

  is_in_ui_thread_paint_ = true;
  request_guest_output_paint_after_current_ui_thread_paint_ = false;
  request_ui_paint_after_current_ui_thread_paint_ = false;
  const bool had_drawers = !ui_drawers_.empty();
  PaintResult result = PaintResult::kNotPresented;
  bool needs_recovery = false;
  if (had_drawers || force_paint || was_requested) {
    // The guest output thread must be out of the way before the connection is examined or
    // repaired.
    TakePaintingFromGuestOutputThread();
    if (connection_.NeedsRecovery()) UpdateSurfacePaintConnectionFromUIThread();
    if (connection_.IsPaintable()) {
      // After a recovery the mode may still be kNone from the paint that failed.
      SetPaintModeFromUIThread(PaintMode::kUIThreadOnRequest);
      ui_ticker_->Wait();
      result = PaintAndPresent(had_drawers);
      needs_recovery = connection_.NeedsRecovery();
    }
    if (!connection_.IsPaintable()) SetPaintModeFromUIThread(PaintMode::kNone);
  }
  const bool can_paint = paint_mode_ != PaintMode::kNone;
  if (can_paint) SetPaintModeFromUIThread(GetDesiredPaintModeFromUIThread(true));
  is_in_ui_thread_paint_ = false;
  if (ReportHostGpuLoss(result, true)) return;

  // The frame in which the last drawer left still shows it.
  const bool picture_is_stale = request_guest_output_paint_after_current_ui_thread_paint_ ||
                                (had_drawers && ui_drawers_.empty());
  // Recovery is requested even though the mode may be kNone by now: the next paint sees the
  // request and reconnects. A mere redraw of the UI does not force a tick.
  if (needs_recovery || (can_paint && picture_is_stale)) {
    RequestPaintOrConnectionRecoveryViaWindow(true);
  } else if (can_paint && request_ui_paint_after_current_ui_thread_paint_ && !ui_drawers_.empty()) {
    RequestPaintOrConnectionRecoveryViaWindow(false);
  }
}

// The lock is held during the paint, so the UI thread cannot change the mode halfway. A lost
// device is not reported here but returned to the caller.
Presenter::PaintResult Presenter::PaintOrRequestFromGuestOutputThread() {
  const std::lock_guard lock(paint_mode_mutex_);
  PaintResult result = PaintResult::kNotPresented;
  if (paint_mode_ == PaintMode::kUIThreadOnRequest) {
    RequestPaintOrConnectionRecoveryViaWindow(true);
  } else if (paint_mode_ == PaintMode::kGuestOutputThreadImmediately && connection_.IsPaintable()) {
    result = PaintAndPresent(false);
    if (connection_.NeedsRecovery()) RequestPaintOrConnectionRecoveryViaWindow(true);
  }
  return result;
}

// Runs on either thread. It writes connection_ without a lock of its own and relies on the paint
// mode to keep the other thread out.
Presenter::PaintResult Presenter::PaintAndPresent(bool execute_ui_drawers) {
  const PaintResult result = PaintAndPresentImpl(execute_ui_drawers);
  if (result == PaintResult::kPresented) {
    connection_.has_presented = true;
  } else if (result == PaintResult::kConnectionOutdated ||
             (result == PaintResult::kConnectionDegraded && connection_.has_presented)) {
    // A connection that was degraded from the start would be no better after reconnecting.
    connection_.state = SurfacePaintConnectionState::kConnectedRecoveryNeeded;
  }
  return result;
}

void Presenter::SetGuestOutputPaintConfigFromUIThread(const GuestOutputPaintConfig& config) {
  {
    const std::lock_guard lock(guest_output_paint_config_mutex_);
    if (std::exchange(guest_output_paint_config_, config) == config) return;
  }
  if (paint_mode_ == PaintMode::kNone) return;
  if (is_in_ui_thread_paint_) {
    // PaintFromUIThread clears this flag when it starts and makes the request when it has
    // finished.
    request_guest_output_paint_after_current_ui_thread_paint_ = true;
  } else {
    RequestPaintOrConnectionRecoveryViaWindow(true);
  }
}

GuestOutputPaintFlow Presenter::GetGuestOutputPaintFlow(const GuestOutputProperties& properties,
                                                        PixelSize render_target) const {
  const std::lock_guard lock(guest_output_paint_config_mutex_);
  // The qualifier is needed: without it, the name would find this method instead of the free
  // function.
  return ui::GetGuestOutputPaintFlow(properties, connection_.surface_size, render_target,
                                     guest_output_paint_config_);
}

}  // namespace qel::ui
