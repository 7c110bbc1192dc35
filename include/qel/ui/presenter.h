#pragma once

#include <qel/types.h>
#include <qel/ui/guest_output_paint_flow.h>
#include <qel/ui/surface.h>
#include <qel/ui/ui_drawer.h>

#include <array>
#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

namespace qel::ui {

class UITicker;
class Window;

// 8-bit RGBA, top row first.
struct RawImage {
  u32 width = 0;
  u32 height = 0;
  size_t stride = 0;
  std::vector<u8> data;
};

// Shows the guest's frames in a window, with UI drawers on top.
//
// The GPU thread publishes frames through a lock-free mailbox of three images: one being written,
// one published, one being read. Neither side waits for the other, and a paint always gets the
// newest frame. Without UI drawers the GPU thread presents the frame itself; with them the UI
// thread does, paced by the monitor's vblank.
//
// Functions named ...FromUIThread run on the UI thread only. A UI drawer may call just those that
// change the drawer list or the paint config, or request a paint.
class Presenter {
 public:
  using HostGpuLossCallback =
      std::function<void(bool is_responsible, bool statically_from_ui_thread)>;
  // Ends the process.
  static void FatalErrorHostGpuLossCallback(bool is_responsible, bool statically_from_ui_thread);

  // Each back end derives from this to add the image that the refresher writes.
  class GuestOutputRefreshContext {
   public:
    explicit GuestOutputRefreshContext(bool& is_8bpc) : is_8bpc_(is_8bpc) { is_8bpc_ = false; }
    virtual ~GuestOutputRefreshContext() = default;

    // An image with 8 bits per channel is not dithered when it is shown unscaled.
    void SetIs8bpc(bool is_8bpc) { is_8bpc_ = is_8bpc; }

   private:
    bool& is_8bpc_;
  };
  using GuestOutputRefresher = std::function<bool(GuestOutputRefreshContext& context)>;

  virtual ~Presenter();
  Presenter(const Presenter&) = delete;
  Presenter& operator=(const Presenter&) = delete;

  // A mask of Surface::kTypeFlag... values.
  virtual u32 GetSupportedSurfaceTypes() const = 0;
  // Reads the newest frame back, from any thread. On failure, or without a frame, returns false and
  // leaves the image unchanged.
  virtual bool CaptureGuestOutput(RawImage& image) = 0;

  // Runs the refresher on the calling thread, and publishes the frame if it returns true. A zero
  // size withdraws the guest output instead. Returns whether a frame was published. One thread at a
  // time may call this.
  bool RefreshGuestOutput(u32 frontbuffer_width, u32 frontbuffer_height, u32 screen_width,
                          u32 screen_height, const GuestOutputRefresher& refresher);

  // Called by Window.
  void SetWindowSurfaceFromUIThread(Window* new_window, Surface* new_surface);
  void OnSurfaceMonitorUpdateFromUIThread(bool old_monitor_potentially_disconnected);
  void OnSurfaceResizeFromUIThread();
  // `force_paint`: the window system needs a repaint, whether or not anything has changed.
  void PaintFromUIThread(bool force_paint);

  void SetGuestOutputPaintConfigFromUIThread(const GuestOutputPaintConfig& config);

  // Drawers run in ascending z-order, and in order of addition within one z-order.
  void AddUIDrawerFromUIThread(UIDrawer* drawer, u64 z_order);
  void RemoveUIDrawerFromUIThread(UIDrawer* drawer);
  void RequestUIPaintFromUIThread();

  // Converts an R10G10B10A2 pixel to opaque R8G8B8A8.
  static u32 Packed10bpcRGBTo8bpcBytes(u32 packed);

 protected:
  static constexpr u32 kGuestOutputMailboxSize = 3;

  enum class SurfacePaintConnectResult : u32 {
    kSuccess,
    kSuccessRepaintNeeded,  // the surface's contents were discarded
    kFailureRetryAtStateChange,
    kFailureSurfaceUnusable,
  };

  enum class PaintResult : u32 {
    kPresented,
    kConnectionDegraded,  // reconnect, if this connection has worked before
    kNotPresented,
    kConnectionOutdated,  // reconnect
    kGpuDeviceRemoved,
    kGpuDeviceReset,
  };

  // Blocks until a monitor's next vblank; returns false if the monitor is gone.
  using VblankWaiter = std::function<bool()>;

  struct ConsumedGuestOutput {
    // The slot is not refreshed while this is held.
    std::unique_lock<std::mutex> lock;
    // Empty without an active guest output.
    std::optional<u32> slot;
    GuestOutputProperties properties;
  };

  explicit Presenter(HostGpuLossCallback host_gpu_loss_callback);

  // `was_paintable` allows keeping a connection whose size has not changed. `is_vsync_implicit`
  // reports that presenting itself waits for vblank.
  virtual SurfacePaintConnectResult ConnectOrReconnectPaintingToSurfaceFromUIThread(
      Surface& surface, u32 width, u32 height, bool was_paintable, bool& is_vsync_implicit) = 0;
  virtual void DisconnectPaintingFromSurfaceFromUIThreadImpl() = 0;
  // Makes the slot's image fit the size and returns the result of running the refresher on it.
  virtual bool RefreshGuestOutputImpl(u32 slot, u32 frontbuffer_width, u32 frontbuffer_height,
                                      const GuestOutputRefresher& refresher, bool& is_8bpc) = 0;
  virtual PaintResult PaintAndPresentImpl(bool execute_ui_drawers) = 0;
  // Empty if the monitor's vblank is unavailable; UI painting is then not paced.
  virtual VblankWaiter CreateVblankWaiterFromUIThread(u32 monitor) = 0;

  // Makes the newest published slot the consumer's.
  ConsumedGuestOutput ConsumeGuestOutput();
  GuestOutputPaintFlow GetGuestOutputPaintFlow(const GuestOutputProperties& properties,
                                               PixelSize render_target) const;
  void ExecuteUIDrawersFromUIThread(UIDrawContext& context);

 private:
  enum class PaintMode : u32 { kNone, kUIThreadOnRequest, kGuestOutputThreadImmediately };

  enum class SurfacePaintConnectionState : u32 {
    kUnconnectedRetryAtStateChange,
    kUnconnectedSurfaceUnusable,
    kConnectedPaintable,
    kConnectedRecoveryNeeded,
  };

  struct SurfacePaintConnection {
    SurfacePaintConnectionState state = SurfacePaintConnectionState::kUnconnectedRetryAtStateChange;
    bool has_presented = false;
    bool is_vsync_implicit = false;
    PixelSize surface_size;

    bool IsPaintable() const { return state == SurfacePaintConnectionState::kConnectedPaintable; }
    bool NeedsRecovery() const {
      return state == SurfacePaintConnectionState::kConnectedRecoveryNeeded;
    }
    bool IsConnected() const { return IsPaintable() || NeedsRecovery(); }
  };

  struct alignas(4) Mailbox {  // For a lock-free atomic.
    u16 consumed = 0;
    u16 published = 0;
  };

  struct UIDrawerReference {
    UIDrawer* drawer;
    u64 last_draw;  // the pass that last drew it
  };
  using UIDrawerMap = std::multimap<u64, UIDrawerReference>;

  void PublishWritableSlot();
  PaintResult PaintOrRequestFromGuestOutputThread();
  PaintResult PaintAndPresent(bool execute_ui_drawers);
  // Returns whether the result was a lost device.
  bool ReportHostGpuLoss(PaintResult result, bool statically_from_ui_thread) const;
  void RequestPaintOrConnectionRecoveryViaWindow(bool force_tick);

  PaintMode GetDesiredPaintModeFromUIThread(bool is_paintable) const;
  void SetPaintModeFromUIThread(PaintMode mode);
  void TakePaintingFromGuestOutputThread();

  // Returns whether the surface needs a paint.
  bool UpdateSurfacePaintConnectionFromUIThread();
  void ReconnectAndRepaintFromUIThread();
  void DisconnectPaintingFromSurfaceFromUIThread(SurfacePaintConnectionState new_state);
  void UpdateSurfaceMonitorFromUIThread(bool force);
  void UpdateUITicksNeededFromUIThread();

  UIDrawerMap::iterator FindUIDrawer(UIDrawer* drawer);
  void EraseUIDrawer(UIDrawerMap::iterator entry);
  void HandleUIDrawersChangeFromUIThread(bool was_empty);

  const HostGpuLossCallback host_gpu_loss_callback_;
  const std::unique_ptr<UITicker> ui_ticker_;

  // The UI thread changes the mode under the mutex and reads it without. The guest output thread
  // holds the mutex for its whole paint, so changing the mode also waits for that paint.
  std::mutex paint_mode_mutex_;
  PaintMode paint_mode_ = PaintMode::kNone;
  // Changed only in PaintMode::kNone.
  Window* window_ = nullptr;
  Surface* surface_ = nullptr;
  // Belongs to the thread that the paint mode lets paint.
  SurfacePaintConnection connection_;
  std::atomic<bool> ui_thread_paint_requested_ = false;

  mutable std::mutex guest_output_paint_config_mutex_;
  GuestOutputPaintConfig guest_output_paint_config_;

  std::array<GuestOutputProperties, kGuestOutputMailboxSize> guest_output_properties_;
  std::atomic<Mailbox> guest_output_mailbox_;
  std::mutex guest_output_consumer_mutex_;
  // Guest output thread only. The writable slot is never the published or the consumed one.
  u16 guest_output_mailbox_writable_ = 1;
  bool guest_output_active_last_refresh_ = false;

  // UI thread only.
  u32 surface_monitor_ = 0;
  UIDrawerMap ui_drawers_;
  u64 ui_draw_current_ = 0;
  u64 ui_draw_current_z_order_ = 0;
  UIDrawerMap::iterator ui_draw_next_iterator_;
  bool is_executing_ui_drawers_ = false;
  bool is_in_ui_thread_paint_ = false;
  bool request_guest_output_paint_after_current_ui_thread_paint_ = false;
  bool request_ui_paint_after_current_ui_thread_paint_ = false;
};

}  // namespace qel::ui
