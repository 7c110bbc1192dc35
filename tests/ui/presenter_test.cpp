/*
 * Drives a fake presenter through frame hand-over, painting, reconnecting and device loss, and
 * checks which frame was painted and on which thread. Frames go in through Publish. A bare
 * presenter is read back with Consume, while one attached to the fake window either paints inside
 * Publish or leaves a request for PaintIfRequested. Connection state and pending requests carry
 * over from step to step, so the order of calls within a test matters.
 */
#include <catch2/catch_test_macros.hpp>

#include "ui/fakes.h"
#include "wait_until.h"

namespace {

using namespace qel;
using namespace qel::ui;
using PaintResult = test::FakePresenter::PaintResult;

struct Drawer final : UIDrawer {
  void Draw(UIDrawContext&) override { on_draw(); }
  std::function<void()> on_draw = [] {};
};

struct Fixture {
  // Connecting the presenter may cause a paint of its own. It is run and forgotten here, so that
  // tests count paints from zero.
  Fixture() {
    window.Open();
    window.SetPresenter(&presenter);
    window.PaintIfRequested();
    presenter.paints.clear();
  }
  // The temporary jthread joins at the end of the statement, so the publish and any paint it made
  // are complete on return, and `paints` can be read without a lock.
  void PublishOnOtherThread(int frame) {
    std::jthread([&] { presenter.Publish(frame); });
  }
  // With no paints, size() - 1 wraps around and at() throws, which fails the test instead of
  // reading out of bounds.
  bool LastPaintWasOnUIThread() const {
    return presenter.paints.at(presenter.paints.size() - 1).thread == std::this_thread::get_id();
  }

  // Declared before the presenter, whose callback appends to it, and so destroyed after it.
  std::string losses;
  ConsoleAppContext context;
  test::FakeWindow window{context};
  test::FakePresenter presenter{[this](bool is_responsible, bool from_ui_thread) {
    losses +=
        std::string(is_responsible ? "reset" : "removed") + (from_ui_thread ? ":ui " : ":gpu ");
  }};
};

TEST_CASE("a consumer gets the newest frame that was completed") {
  test::FakePresenter presenter;
  const auto withdraw = [&] { return presenter.RefreshGuestOutput(0, 9, 16, 9, nullptr); };
  CHECK(presenter.Consume() == 0);
  for (const int frame : {1, 2, 3}) CHECK(presenter.Publish(frame));
  CHECK(presenter.Consume() == 3);
  // The second argument makes this frame fail, so the consumer keeps getting 3.
  CHECK_FALSE(presenter.Publish(4, false));
  CHECK(presenter.Consume() == 3);
  // A refresh with a zero size withdraws the picture: it returns false, and the consumer gets 0
  // until the next publish.
  CHECK_FALSE(withdraw());
  CHECK(presenter.Consume() == 0);
  presenter.Publish(5);
  CHECK(presenter.Consume() == 5);
}

TEST_CASE("a frame that is being shown is not overwritten") {
  test::FakePresenter presenter;
  // Each round shows one frame and publishes three more while `output` still holds it: 1 is shown
  // during 2 to 4, then 5 during 6 to 8, up to 20.
  for (int frame = 0; frame < 20;) {
    presenter.Publish(++frame);
    const int shown = frame;
    const auto output = presenter.ConsumeGuestOutput();
    for (int later = 0; later < 3; ++later) presenter.Publish(++frame);
    CHECK(presenter.slots[output.slot.value()] == shown);
  }
}

TEST_CASE("a consumer never sees a frame that is being written, or an older one") {
  constexpr int kFrames = 200'000;
  test::FakePresenter presenter;
  const std::jthread producer([&] {
    for (int frame = 1; frame <= kFrames; ++frame) presenter.Publish(frame);
  });
  // Skipped and repeated frames are fine, only a step back fails. The loop ends when the last
  // frame arrives, so losing that one would hang the test.
  for (int last = 0; last < kFrames;) {
    const int frame = presenter.Consume();
    if (frame < last) FAIL(frame << " after " << last);
    last = frame;
  }
}

TEST_CASE_METHOD(Fixture, "the GPU thread presents unless there is UI to draw") {
  PublishOnOtherThread(1);
  CHECK_FALSE(LastPaintWasOnUIThread());
  CHECK_FALSE(window.PaintIfRequested());

  Drawer drawer;
  // With a drawer registered, a publish only requests a paint. Adding the drawer and publishing 2
  // and 3 merge into one paint, which shows the newer frame.
  presenter.AddUIDrawerFromUIThread(&drawer, 0);
  PublishOnOtherThread(2);
  PublishOnOtherThread(3);
  while (window.PaintIfRequested()) {
  }
  REQUIRE(presenter.paints.size() == 2);
  CHECK(presenter.paints[1].frame == 3);
  CHECK(LastPaintWasOnUIThread());

  // The drawer's picture goes away without another guest frame.
  presenter.RemoveUIDrawerFromUIThread(&drawer);
  window.PaintIfRequested();
  CHECK(presenter.paints.size() == 3);
  PublishOnOtherThread(4);
  CHECK_FALSE(LastPaintWasOnUIThread());
}

TEST_CASE_METHOD(Fixture, "presenting on the GPU thread never overlaps a resize") {
  std::jthread gpu([&](std::stop_token stop) {
    while (!stop.stop_requested()) presenter.Publish(1);
  });
  // Width passes through 0 at 50, 100 and so on, so the surface also vanishes and comes back while
  // frames are being published.
  for (u32 width = 1; width < 500; ++width) {
    window.Resize(width % 50, 100);
    window.PaintIfRequested();
  }
  // Assigning an empty jthread stops and joins the old one, so the flag is read after the last
  // publish.
  gpu = {};
  CHECK_FALSE(presenter.swap_chain_shared);
}

TEST_CASE_METHOD(Fixture, "painting resumes when the window is back on a monitor") {
  // Keeps Publish from painting by itself, so the paint has to survive as a request until the
  // window is on a display again.
  const test::ScopedFlag ui_thread_only("host_present_from_non_ui_thread", "false");
  window.Resize(640, 480);
  window.MoveToDisplay(0);
  presenter.Publish(1);
  window.PaintIfRequested();
  CHECK(presenter.paints.empty());
  window.MoveToDisplay(2);
  window.PaintIfRequested();
  REQUIRE(presenter.paints.size() == 1);
  CHECK(presenter.paints[0].frame == 1);
}

TEST_CASE_METHOD(Fixture, "a bad connection is made again, if that can help") {
  const auto reconnects_after = [&](PaintResult result) {
    const int connects = presenter.connects;
    presenter.result = result;
    presenter.Publish(1);
    window.PaintIfRequested();
    return presenter.connects - connects;
  };
  // These calls build on each other. The second replaces the connection, the third finds the new
  // one unproven and keeps it, and the fourth replaces even that, because an outdated connection
  // cannot recover.
  CHECK(reconnects_after(PaintResult::kNotPresented) == 0);
  CHECK(reconnects_after(PaintResult::kConnectionDegraded) == 1);
  // This connection has never presented.
  CHECK(reconnects_after(PaintResult::kConnectionDegraded) == 0);
  CHECK(reconnects_after(PaintResult::kConnectionOutdated) == 1);
}

TEST_CASE_METHOD(Fixture, "a lost device is reported by the thread that finds it") {
  presenter.result = PaintResult::kGpuDeviceRemoved;
  // Counts as the GPU's side although it runs on the test's own thread: the path that finds the
  // loss decides, not the thread's id.
  presenter.Publish(1);
  presenter.result = PaintResult::kGpuDeviceReset;
  window.Resize(10, 10);
  window.PaintIfRequested();
  CHECK(losses == "removed:gpu reset:ui ");
}

TEST_CASE_METHOD(Fixture, "any change of the paint config repaints") {
  GuestOutputPaintConfig config;
  // Equal to the configuration already in use, so no paint is requested.
  presenter.SetGuestOutputPaintConfigFromUIThread(config);
  CHECK_FALSE(window.PaintIfRequested());
  config.SetAllowOverscanCutoff(true);
  presenter.SetGuestOutputPaintConfigFromUIThread(config);
  window.PaintIfRequested();
  CHECK(presenter.paints.size() == 1);
}

TEST_CASE_METHOD(Fixture, "drawers that change the list in a pass are each drawn once, in order") {
  std::string drawn;
  Drawer a, b, c, d;
  // The first pass starts as a1 c3 d4. While drawing, `a` moves itself to 9, inserts `b` at 2 and
  // removes `c`, which gives "abd": `b` is still reached, and `a` is not drawn again at its new
  // place. The second pass runs b2 d4 a9 and adds "bda".
  a.on_draw = [&] {
    drawn += 'a';
    presenter.AddUIDrawerFromUIThread(&a, 9);
    presenter.AddUIDrawerFromUIThread(&b, 2);
    presenter.RemoveUIDrawerFromUIThread(&c);
  };
  b.on_draw = [&] { drawn += 'b'; };
  c.on_draw = [&] { drawn += 'c'; };
  d.on_draw = [&] { drawn += 'd'; };
  presenter.AddUIDrawerFromUIThread(&d, 4);
  presenter.AddUIDrawerFromUIThread(&c, 3);
  presenter.AddUIDrawerFromUIThread(&a, 1);
  window.PaintIfRequested();
  CHECK(drawn == "abd");
  window.PaintIfRequested();
  CHECK(drawn == "abdbda");
}

TEST_CASE("continuous UI painting takes one vblank per paint") {
  constexpr int kPaints = 20;
  // Declared before the fixture, so it outlives the presenter whose callback counts in it.
  std::atomic<int> vblanks = 0;
  Fixture fixture;
  fixture.presenter.vblank = [&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
    return ++vblanks > 0;
  };
  fixture.window.MoveToDisplay(2);
  Drawer drawer;
  // Asks for the next paint during this one, so PaintIfRequested finds a request on each round.
  drawer.on_draw = [&] { fixture.presenter.RequestUIPaintFromUIThread(); };
  fixture.presenter.AddUIDrawerFromUIThread(&drawer, 0);
  for (int i = 0; i < kPaints; ++i) REQUIRE(fixture.window.PaintIfRequested());
  // The first paint is forced, and the second uses the tick that the count starts with.
  CHECK(vblanks >= kPaints - 2);
}

TEST_CASE("a guest frame is painted at once while the UI thread awaits a vblank") {
  std::atomic<bool> was_painted = false;
  std::atomic<int> vblanks = 0;
  Fixture fixture;
  // Blocks until the test lets go, so a paint that depended on a vblank could not happen in time.
  fixture.presenter.vblank = [&] {
    test::WaitUntil([&] { return was_painted.load(); }, std::chrono::seconds(5));
    return ++vblanks > 0;
  };
  fixture.window.MoveToDisplay(2);
  Drawer drawer;
  drawer.on_draw = [&] { fixture.presenter.RequestUIPaintFromUIThread(); };
  fixture.presenter.AddUIDrawerFromUIThread(&drawer, 0);
  std::jthread guest([&](std::stop_token stop) {
    for (int frame = 1; !stop.stop_requested(); ++frame) fixture.presenter.Publish(frame);
  });
  // Only the first two need neither a vblank nor a guest frame.
  for (int i = 0; i < 3; ++i) {
    REQUIRE(test::WaitUntil([&] { return fixture.window.PaintIfRequested(); }));
  }
  CHECK(vblanks == 0);
  // Releases a callback that is still waiting, which would otherwise hold up the teardown for as
  // long as 5 seconds.
  was_painted = true;
}

TEST_CASE("captured channels are rounded to 8 bits") {
  // Red is in the low bits. 1023 becomes 0xFF, 512 * 255 / 1023 = 127.6 becomes 0x80, 2 * 255 /
  // 1023 = 0.498 becomes 0, and alpha is filled with 0xFF.
  CHECK(Presenter::Packed10bpcRGBTo8bpcBytes(1023 | 512 << 10 | 2 << 20) == 0xFF0080FF);
}

}  // namespace
