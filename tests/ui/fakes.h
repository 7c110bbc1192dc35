/*
 * Lets tests drive the UI classes by hand and see what they did. FakeWindow passes input, size,
 * focus and close events to its base; a paint request just sets a flag until the test delivers it
 * with PaintIfRequested. FakePresenter stores a number in a mailbox slot as the frame, so a test
 * can tell which frame was painted and on which thread. FakeImmediateDrawer keeps the current
 * batch and hands draws to a callback. The counters and settings are public members for tests to
 * use directly.
 */
#pragma once

#include <qel/cvar.h>
#include <qel/ui/immediate_drawer.h>
#include <qel/ui/presenter.h>
#include <qel/ui/window.h>

#include <atomic>
#include <string>
#include <thread>
#include <vector>

#include "app/console_app_context.h"

// A window, a presenter and a drawer without a display or a GPU.

namespace qel::test {

// Sets a configuration variable until the end of the scope.
class ScopedFlag {
 public:
  ScopedFlag(std::string name, std::string_view value) : name_(std::move(name)) {
    // If this throws, the destructor does not run, so a variable that was not set is not reset
    // either.
    if (!cvar::SetFlagByName(name_, value)) throw std::runtime_error("cannot set " + name_);
  }
  // This restores the default and not the earlier value, so scopes for the same variable should
  // not be nested.
  ~ScopedFlag() { cvar::ResetToDefault(name_); }

 private:
  const std::string name_;
};

struct FakeWindow : ui::Window {
  struct FakeSurface : ui::Surface {
    explicit FakeSurface(FakeWindow& window) : window(window) {}
    // Has to be among the types in FakePresenter::GetSupportedSurfaceTypes, so that the two can be
    // connected.
    TypeIndex GetType() const override { return kWin32Hwnd; }
    u32 GetMonitor() const override { return window.display; }
    // The size is read from the window at each call, so a surface follows a resize without being
    // created anew.
    bool GetSizeImpl(u32& width, u32& height) const override {
      width = window.GetActualPhysicalWidth();
      height = window.GetActualPhysicalHeight();
      return true;
    }
    // A reference, so the surface must not be used after the window is gone.
    FakeWindow& window;
  };

  explicit FakeWindow(ui::WindowedAppContext& context) : Window(context, "fake", 800, 600) {}
  // Called here because the overrides of this class can still be reached; once the base destructor
  // runs, virtual calls no longer arrive at them.
  ~FakeWindow() override { EnterDestructor(); }

  // Calls one of the base's notifications, as a platform would.
  template <typename Event>
  void Send(void (Window::*notify)(Event&, Receiver&), Event event) {
    Receiver receiver(this);
    (this->*notify)(event, receiver);
  }
  void Key(ui::VirtualKey key, bool down, bool repeat = false) {
    // The pointers are formed through FakeWindow, as C++ demands for protected members of a base,
    // but their type is still that of a member of Window.
    Send(down ? &FakeWindow::OnKeyDown : &FakeWindow::OnKeyUp, ui::KeyEvent(this, key, repeat));
  }
  void Character(char character) {
    // The character code travels in the key field of the event.
    Send(&FakeWindow::OnKeyChar, ui::KeyEvent(this, static_cast<ui::VirtualKey>(character)));
  }
  void Mouse(ui::MouseEvent::Button button, bool down, i32 x, i32 y) {
    Send(down ? &FakeWindow::OnMouseDown : &FakeWindow::OnMouseUp,
         ui::MouseEvent(this, button, x, y));
  }
  void MoveMouse(i32 x, i32 y) {
    Send(&FakeWindow::OnMouseMove, ui::MouseEvent(this, ui::MouseEvent::Button::kNone, x, y));
  }
  void Wheel(i32 x, i32 y, i32 scroll_y) {
    Send(&FakeWindow::OnMouseWheel,
         ui::MouseEvent(this, ui::MouseEvent::Button::kNone, x, y, 0, scroll_y));
  }
  void Touch(ui::TouchEvent::Action action, u32 pointer, float x, float y) {
    Send(&FakeWindow::OnTouchEvent, ui::TouchEvent(this, action, pointer, x, y));
  }
  void Resize(u32 width, u32 height) {
    Receiver receiver(this);
    OnActualSizeUpdate(width, height, receiver);
  }
  void MoveToDisplay(u32 id) {
    // Set before the notification, so a listener that asks the surface for its monitor gets the
    // new one.
    display = id;
    ui::MonitorUpdateEvent event(this, true);
    OnMonitorUpdate(event);
  }
  void UserCloses() {
    Receiver receiver(this);
    // The listeners are asked first, and the window is closed only if the call returns true.
    if (SendCloseRequestToListeners(receiver)) RequestClose();
  }
  // Delivers the outstanding paint request. Returns false if there is none.
  bool PaintIfRequested() {
    // The flag is cleared before painting, so a request made during OnPaint is kept for the next
    // call.
    if (!paint_requested.exchange(false)) return false;
    OnPaint(false);
    return true;
  }

  u32 GetLatestDpiImpl() const override { return dpi; }
  bool OpenImpl() override {
    // The logical size is reported as the physical one without scaling, which fits the default of
    // 96 dpi.
    Resize(GetDesiredLogicalWidth(), GetDesiredLogicalHeight());
    Receiver receiver(this);
    OnFocusUpdate(true, receiver);
    return true;
  }
  void RequestCloseImpl() override {
    Receiver receiver(this);
    OnBeforeClose(receiver);
    // A listener may destroy the window in OnBeforeClose. The receiver is a local and can still be
    // asked, but no member may be touched then.
    if (!receiver.IsWindowDestroyed()) OnAfterClose();
  }
  void ApplyNewMouseCapture() override { ++captures; }
  void ApplyNewMouseRelease() override { ++releases; }
  std::unique_ptr<ui::Surface> CreateSurfaceImpl(u32) override {
    return std::make_unique<FakeSurface>(*this);
  }
  void RequestPaintImpl() override { paint_requested = true; }

  u32 dpi = 96;
  u32 display = 1;
  int captures = 0;
  int releases = 0;
  // Atomic, so a paint can be requested on one thread and delivered on another.
  std::atomic<bool> paint_requested = false;
};

// A frame is just a number.
struct FakePresenter : ui::Presenter {
  using Presenter::ConsumeGuestOutput;
  using Presenter::PaintResult;
  struct Paint {
    int frame;  // 0 without a guest output
    std::thread::id thread;
  };

  explicit FakePresenter(HostGpuLossCallback on_loss = {}) : Presenter(std::move(on_loss)) {}

  bool Publish(int frame, bool succeeds = true) {
    // RefreshGuestOutputImpl picks this up during the call below. Frames should be above 0,
    // because 0 stands for no output and -1 for a half-written slot. The member is not guarded, so
    // only one thread may publish at a time.
    next_frame = frame;
    return RefreshGuestOutput(16, 9, 16, 9, [&](auto&) { return succeeds; });
  }
  int Consume() {
    const ConsumedGuestOutput output = ConsumeGuestOutput();
    return output.slot ? slots[*output.slot].load() : 0;
  }

  u32 GetSupportedSurfaceTypes() const override { return ui::Surface::kTypeFlagWin32Hwnd; }
  bool CaptureGuestOutput(ui::RawImage&) override { return false; }
  SurfacePaintConnectResult ConnectOrReconnectPaintingToSurfaceFromUIThread(ui::Surface&, u32, u32,
                                                                            bool, bool&) override {
    UseSwapChain();
    ++connects;
    return SurfacePaintConnectResult::kSuccessRepaintNeeded;
  }
  void DisconnectPaintingFromSurfaceFromUIThreadImpl() override {
    UseSwapChain();
    ++disconnects;
  }
  bool RefreshGuestOutputImpl(u32 slot, u32, u32, const GuestOutputRefresher& refresher,
                              bool& is_8bpc) override {
    // If this slot were consumed during the refresh or after a failed one, the frame would read as
    // -1 and not as a believable number.
    slots[slot] = -1;  // half written
    GuestOutputRefreshContext context(is_8bpc);
    if (!refresher(context)) return false;
    slots[slot] = next_frame;
    return true;
  }
  PaintResult PaintAndPresentImpl(bool execute_ui_drawers) override {
    UseSwapChain();
    // Recorded before the UI drawers run, so a drawer already finds its own paint at the end of
    // the list.
    paints.push_back({Consume(), std::this_thread::get_id()});
    ui::UIDrawContext context(this, 800, 600);
    if (execute_ui_drawers) ExecuteUIDrawersFromUIThread(context);
    return result;
  }
  VblankWaiter CreateVblankWaiterFromUIThread(u32) override { return vblank; }

  void UseSwapChain() {
    // If the flag was already set, another thread is in this function too, and swap_chain_shared
    // keeps that for good. The yield makes an overlap more likely to be caught, but it is still up
    // to chance: true proves sharing, false does not rule it out.
    if (swap_chain_in_use.exchange(true)) swap_chain_shared = true;
    std::this_thread::yield();
    swap_chain_in_use = false;
  }

  // Atomic, so that an overlap of publishing and painting gives a wrong number that a test can
  // check and not a data race.
  std::atomic<int> slots[kGuestOutputMailboxSize] = {};
  int next_frame = 0;
  // What the next paints report; a test changes it to play another outcome.
  PaintResult result = PaintResult::kPresented;
  VblankWaiter vblank;
  // Not guarded, so a test may read it only while no other thread paints.
  std::vector<Paint> paints;
  int connects = 0;
  int disconnects = 0;
  std::atomic<bool> swap_chain_in_use = false;
  std::atomic<bool> swap_chain_shared = false;
};

struct FakeImmediateDrawer : ui::ImmediateDrawer {
  struct Texture : ui::ImmediateTexture {
    Texture(u32 width, u32 height) : ImmediateTexture(width, height) {}
  };

  std::unique_ptr<ui::ImmediateTexture> CreateTexture(u32 width, u32 height,
                                                      ui::ImmediateTextureFilter, bool,
                                                      const u8*) override {
    // The pixels are ignored; the size and the number of textures are all that is kept.
    ++textures_created;
    return std::make_unique<Texture>(width, height);
  }
  // Copies the description but not the vertices and indices it points to, so they are valid only
  // as long as the caller's arrays are.
  void BeginDrawBatch(const ui::ImmediateDrawBatch& new_batch) override { batch = new_batch; }
  void Draw(const ui::ImmediateDraw& draw) override {
    if (on_draw) on_draw(draw);
  }
  void EndDrawBatch() override {}
  using ImmediateDrawer::ScissorToRenderTarget;

  int textures_created = 0;
  ui::ImmediateDrawBatch batch;
  // Optional. It runs inside Draw, when batch holds the data that the draw refers to.
  std::function<void(const ui::ImmediateDraw&)> on_draw;
};

}  // namespace qel::test
