/*
 * Checks the system dialogs a title can open, and the controller calls beside them. A blocking
 * dialog call runs on a kernel thread of its own, while the test's thread acts as the UI thread:
 * it paints frames, feeds keys, clicks and gamepad states, and then waits for the calling thread
 * or the request. The fake pads are global and are read both by the dialogs and by the guest's
 * input calls. A dialog has to be answered or closed before a test waits for its caller, or the
 * wait would never end.
 */
#include <qel/input/input_system.h>
#include <qel/kernel/xam.h>
#include <qel/log_config.h>
#include <qel/platform/env.h>
#include <qel/ui/overlay/console_overlay.h>

#include <algorithm>
#include <atomic>
#include <catch2/generators/catch_generators.hpp>
#include <cstdio>
#include <optional>

#include "death.h"
#include "kernel/xam/xam_fixture.h"
#include "temp_dir.h"
#include "ui/imgui_fixture.h"
#include "wait_until.h"

namespace {

using namespace qel;
using namespace qel::test;
using input::DeviceId;
using kernel::xam::plXamIsUIActive;
using namespace input::button;

// The gamepads of the first two players.
struct {
  // Atomic because the test changes these while kernel threads may read them through the driver.
  std::atomic<bool> connected = true;
  std::atomic<u16> buttons = 0;
  std::atomic<i16> stick_x = 0;
  std::vector<u16> earlier_buttons;  // since the last frame
} pads[2];

struct FakePads : input::InputDriver {
  FakePads() : InputDriver(nullptr, 0) {}
  X_STATUS Setup() override { return 0; }
  void EnumerateDevices(std::vector<input::DeviceInfo>& out) override {
    // The ids 77 and 78 stand for the two pads. A disconnected pad is left out here, which is how
    // a player comes to be without a gamepad.
    for (const u64 id : {0, 1}) {
      if (pads[id].connected) out.push_back({.id = DeviceId{kFirstId + id}});
    }
  }
  X_RESULT GetDeviceState(DeviceId id, input::X_INPUT_STATE* state) override {
    const auto& pad = pads[u64(id) - kFirstId];
    *state = {.gamepad = {.buttons = pad.buttons.load(), .thumb_lx = pad.stick_x.load()}};
    return 0;
  }
  void TakeRecentStates(DeviceId id, std::vector<input::X_INPUT_GAMEPAD>& out) override {
    // Taking the list empties it, so each of these presses is delivered once, and before whatever
    // the base class adds.
    for (const u16 buttons : std::exchange(pads[u64(id) - kFirstId].earlier_buttons, {})) {
      out.push_back({.buttons = buttons});
    }
    InputDriver::TakeRecentStates(id, out);
  }
  X_RESULT GetDeviceCapabilities(DeviceId, u32, input::X_INPUT_CAPABILITIES* caps) override {
    *caps = FullGamepadCapabilities();
    return 0;
  }
  X_RESULT SetDeviceVibration(DeviceId, const input::X_INPUT_VIBRATION*) override { return 0; }
  X_RESULT GetDeviceKeystroke(DeviceId, u32, input::X_INPUT_KEYSTROKE*) override {
    return input::kErrorEmpty;
  }

  static constexpr u64 kFirstId = 77;
};

std::unique_ptr<input::InputSystem> CreateInput(bool tool_mode) {
  auto system = input::CreateDefaultInputSystem(tool_mode);
  system->AddDriver(std::make_unique<FakePads>());
  return system;
}

// The test's own thread is the UI thread.
struct DialogFixture : ImGuiFixture, XamFixture {
  // The base classes are built in order, so the context and the drawer exist before the runtime is
  // given them.
  DialogFixture() : XamFixture(CreateInput) {
    runtime.set_app_context(&context);
    runtime.set_imgui_drawer(&drawer);
  }
  // Closing the dialogs first releases threads that still wait for an answer. The pads outlive the
  // fixture, so a changed state would leak into the next test. Some tests have already quit by
  // then, so Quit must bear being called twice.
  ~DialogFixture() {
    Quit();
    for (auto& pad : pads) {
      pad.connected = true;
      pad.buttons = 0;
    }
  }

  void Quit() {
    context.QuitFromUIThread();
    kernel::xam::CloseDialogsFromUIThread();
  }
  bool PaintUntil(const std::function<bool()>& condition) {
    // Dialogs are requested by other threads and appear only in a painted frame, so each attempt
    // paints before it looks.
    return WaitUntil([&] {
      Settle();
      return condition();
    });
  }
  // Paints on after a dialog's first frame, because only then its field gets the keyboard.
  bool Shows(const char* words) {
    if (!PaintUntil([&] { return text.contains(words); })) return false;
    Settle();
    return true;
  }
  // A message box's buttons have their index in their id.
  void Activate(const char* title, const char* label, int index = -1) {
    // Rebuilds the id ImGui gives the button: the label is hashed with the window's id as seed or,
    // for a message box, with the id made from that and the index. Without an index the button
    // sits directly in the window.
    const ImGuiID popup = ImGui::FindWindowByName(title)->ID;
    ImGui::ActivateItemByID(ImGui::GetIDWithSeed(
        label, nullptr, index < 0 ? popup : ImGui::GetIDWithSeed(index, popup)));
    Settle();
  }

  template <typename T>
  void Tap(std::atomic<T>& control, int value) {
    // Press and release each get their own frames. Tapping with value 0 just lets go of what was
    // held.
    control = static_cast<T>(value);
    Settle();
    control = 0;
    Settle();
  }

  // Its default is "No". Needs a kernel thread.
  u64 MessageBox(std::u16string_view question, MappedPtr<be_u32> button, u32 overlapped,
                 u32 user = 0) {
    // Three labels, but the call passes a count of 2, so the third must never be shown. The 1
    // after the labels selects "No" as default.
    const auto labels = NewWords({NewWideText(u"Yes"), NewWideText(u"No"), NewWideText(u"Hidden")});
    return Call("XamShowMessageBoxUI", user, 0, NewWideText(question), 2, labels, 1, 0, button,
                overlapped);
  }
  system::object_ref<system::XThread> AskAndWait(const char16_t* question, MappedPtr<be_u32> button,
                                                 u32 user = 0) {
    // Without an overlapped request the call blocks until it is answered, so it cannot run on the
    // thread that paints. The arguments are captured by value because this function returns first,
    // but the question's characters must stay alive until the thread has read them.
    auto thread = system::make_object<system::XHostThread>(kernel, 0, 0, [=, this] {
      return static_cast<int>(MessageBox(question, button, 0, user));
    });
    REQUIRE(thread->Create() == 0);
    return thread;
  }
  u16 GuestButtons() {
    const auto state = New<input::X_INPUT_STATE>();
    CHECK(Run("XamInputGetState", 0, 0, state) == 0);
    return state->gamepad.buttons;
  }
};

TEST_CASE_METHOD(DialogFixture, "a message box pauses the game and hides the closing button") {
  const u32 listener = Run("XamNotifyCreateListener", 1, 10);
  CHECK(GuestButtons() == 0);  // which also announces the gamepads
  Drain(listener);
  // 9 is no button's index, so it shows whether an answer was written.
  const auto button = New<be_u32>(9);
  const auto thread = AskAndWait(u"Really?", button);
  REQUIRE(Shows("Really?"));
  CHECK_FALSE(text.contains("Hidden"));
  CHECK(WaitUntil(plXamIsUIActive));
  CHECK(Drain(listener) == Notifications{{9, 1}});
  // Pressed while the box is open and not released until after it has closed. The game sees
  // neither that press nor its remainder: at the end, with X and B down, only B is reported.
  pads[0].buttons = kX;
  CHECK(GuestButtons() == 0);
  CHECK(Run("XamInputGetState", 2, 0, New<input::X_INPUT_STATE>()) == 1167);

  Activate("Message Box", "Yes", 0);
  thread->Wait();
  CHECK((*button == 0 && thread->exit_status() == 0));
  CHECK(Run("XamIsUIActive") == 0);
  CHECK(std::ranges::count(Drain(listener), std::pair(9u, 0u)) == 1);
  pads[0].buttons = kX | kB;
  CHECK(GuestButtons() == kB);
}

TEST_CASE_METHOD(DialogFixture, "a gamepad answers a message box, but not with what it held") {
  // Held before the box appears, so it must not count as an answer. Each section below lets go of
  // it in its own way and leaves the pad released.
  pads[0].buttons = kA;
  const auto button = New<be_u32>(9);
  const auto thread = AskAndWait(u"Really?", button);
  REQUIRE(Shows("Really?"));
  u32 expected = 1;
  SECTION("A alone") { Tap(pads[0].buttons, 0); }
  SECTION("the directional pad first") {
    Tap(pads[0].buttons, kDpadLeft);
    expected = 0;
  }
  SECTION("the stick first") {
    Tap(pads[0].buttons, 0);
    Tap(pads[0].stick_x, -20000);
    // From "No" the stick goes left to 0, right to 1 and left to 0 again, so each deflection must
    // count once.
    Tap(pads[0].stick_x, 20000);
    Tap(pads[0].stick_x, -20000);
    expected = 0;
  }
  SECTION("several presses between two frames") {
    Tap(pads[0].buttons, 0);
    // Replayed in order within one frame: left, right and left end on "Yes", then A confirms. The
    // move to the right comes after the answer and must not change it to 1.
    pads[0].earlier_buttons = {kDpadLeft, 0, kDpadRight, 0, kDpadLeft, 0, kA, kDpadRight, 0};
    expected = 0;
  }
  SECTION("what is held when an overlay closes") {
    std::optional<ui::ConsoleDialog> console(std::in_place, &drawer, nullptr);
    Settle();
    pads[0].buttons = 0;
    Settle();
    // Pressed while the console is open and still held when it closes, so the box must not take it
    // for a new press.
    pads[0].buttons = kA;
    Settle();
    console.reset();
    Settle();
    REQUIRE(text.contains("Really?"));
    pads[0].buttons = 0;
    Settle();
  }
  // The box must still be open in every section. The queued presses are not played yet, as no
  // frame has been painted since they were set.
  CHECK(text.contains("Really?"));
  Tap(pads[0].buttons, kA);
  thread->Wait();
  CHECK(*button == expected);
}

TEST_CASE_METHOD(DialogFixture, "a gamepad's press counts from a dialog's first frame on") {
  const auto thread = AskAndWait(u"Really?", New<be_u32>());
  // Paints by hand instead of using Shows, which would paint on after the first frame and miss the
  // moment this test is about.
  REQUIRE(WaitUntil([&] {
    context.ExecutePendingFunctionsFromUIThread();
    window.PaintIfRequested();
    return text.contains("Really?");
  }));
  Tap(pads[0].buttons, kA);
  CHECK_FALSE(text.contains("Really?"));
  // Closes the box if the gamepad did not, so that a failed check does not leave the test waiting
  // forever.
  Press(ui::VirtualKey::kReturn);
  thread->Wait();
}

TEST_CASE_METHOD(DialogFixture, "only the player who is asked answers, unless without a gamepad") {
  // has_pad concerns the first player's pad only. User 0 without a pad can be answered for by the
  // second player, and 0xFF lets either of them answer.
  const struct {
    u32 asked_user;
    bool has_pad, first_answers, second_answers;
  } cases[] = {{0, true, true, false},
               {0, false, false, true},
               {1, true, false, true},
               {0xFF, true, true, true}};
  for (const auto& row : cases) {
    for (const int player : {0, 1}) {
      CAPTURE(row.asked_user, row.has_pad, player);
      pads[0].connected = row.has_pad;
      const auto thread = AskAndWait(u"Really?", New<be_u32>(), row.asked_user);
      REQUIRE(Shows("Really?"));
      Tap(pads[player].buttons, kA);
      CHECK(text.contains("Really?") != (player == 0 ? row.first_answers : row.second_answers));
      // Where the gamepad was not allowed to answer, the box is still open and its thread blocked.
      // Enter ends both.
      Press(ui::VirtualKey::kReturn);
      thread->Wait();
    }
  }
}

TEST_CASE_METHOD(DialogFixture, "the keyboard answers a message box, starting at its default") {
  const auto button = New<be_u32>(9);
  const auto thread = AskAndWait(u"Really?", button);
  REQUIRE(Shows("Really?"));
  u32 expected = 1;
  // Catch2 runs the test once for each section, so this empty one gives a run without the arrow
  // key.
  SECTION("Enter alone") {}
  SECTION("an arrow key first") {
    Press(ui::VirtualKey::kLeft);
    expected = 0;
  }
  Press(ui::VirtualKey::kReturn);
  thread->Wait();
  CHECK(*button == expected);
}

TEST_CASE_METHOD(DialogFixture, "what is typed into the console is no answer to a message box") {
  const auto button = New<be_u32>(9);
  const auto thread = AskAndWait(u"Delete this save?", button);
  REQUIRE(Shows("Delete this save?"));
  std::optional<ui::ConsoleDialog> console(std::in_place, &drawer, nullptr);
  Settle();
  Type("echo typed");
  Press(ui::VirtualKey::kLeft);
  Press(ui::VirtualKey::kReturn);
  REQUIRE(text.contains("> echo typed"));
  REQUIRE(text.contains("Delete this save?"));
  console.reset();
  Click(1, 1);  // beside the box, which keeps the keyboard
  // The default still answers, so the arrow key typed into the console did not move the choice to
  // "Yes".
  Press(ui::VirtualKey::kReturn);
  thread->Wait();
  CHECK(*button == 1);
}

TEST_CASE_METHOD(DialogFixture, "a message box does not take the keys from an open console") {
  std::optional<ui::ConsoleDialog> console(std::in_place, &drawer, nullptr);
  Settle();
  Type("echo ty");
  const auto button = New<be_u32>(9);
  const auto thread = AskAndWait(u"Delete this save?", button);
  REQUIRE(Shows("Delete this save?"));
  // The command is split around the box's appearance: it only comes out as "echo typed" if the
  // console kept the keyboard.
  Type("ped");
  Press(ui::VirtualKey::kLeft);
  Press(ui::VirtualKey::kReturn);
  CHECK(text.contains("> echo typed"));
  console.reset();
  Settle();
  Press(ui::VirtualKey::kReturn);
  thread->Wait();
  CHECK(*button == 1);
}

TEST_CASE_METHOD(DialogFixture, "a long message is wrapped to fit the window") {
  std::u16string message;
  for (int i = 0; i < 40; ++i) message += u"words ";
  const auto thread = AskAndWait(message.c_str(), New<be_u32>());
  REQUIRE(Shows("words"));
  // No horizontal scroll range means that none of the 240 characters lies outside the box.
  CHECK(ImGui::FindWindowByName("Message Box")->ScrollMax.x == 0);
  Press(ui::VirtualKey::kReturn);
  thread->Wait();
}

TEST_CASE_METHOD(DialogFixture, "a dialog shows its whole title") {
  const std::string question = "Do you want to overwrite your saved game?";
  std::string story;
  for (int i = 0; i < 9; ++i) story += question + ' ';
  // Awkward cases for ImGui: a title wider than the window, one with "##", behind which a label is
  // normally hidden, and one with a line break.
  const std::string titles[] = {question, story, "Save ##2", "Two\nlines"};
  for (const std::string& title : titles) {
    const Overlapped request = NewOverlapped();
    REQUIRE(Run("XamShowKeyboardUI", 0, 0, 0, NewWideText(string::to_utf16(title)), 0,
                NewWideText(u"----"), 4, request) == 997);
    CHECK(Shows(title.c_str()));
    const ImGuiWindow* const window = ImGui::FindWindowByName(title.c_str());
    CHECK(window->ScrollMax.x == 0);
    // A dialog may do without a title bar and show the title in its body. Only a bar has to be
    // wide enough for the text.
    if (!(window->Flags & ImGuiWindowFlags_NoTitleBar)) {
      CHECK(window->Size.x > ImGui::CalcTextSize(title.c_str()).x);
    }
    Press(ui::VirtualKey::kReturn);
    CHECK(Await(request) == 0);
  }
}

TEST_CASE_METHOD(DialogFixture, "a second message box waits for the first") {
  const auto first = New<be_u32>(9), second = New<be_u32>(9);
  const auto first_thread = AskAndWait(u"First?", first);
  REQUIRE(Shows("First?"));
  const auto second_thread = AskAndWait(u"Second?", second);
  const u64 moment = u64(-100'000);
  // Twenty rounds of 10 ms give the second box time to appear wrongly. The frames are painted in
  // between, as it could not show up without them.
  for (int i = 0; i < 20; ++i) {
    second_thread->Wait(&moment);
    Settle();
    REQUIRE((text.contains("First?") && !text.contains("Second?")));
  }
  Activate("Message Box", "Yes", 0);
  first_thread->Wait();
  REQUIRE(Shows("Second?"));
  CHECK((*first == 0 && *second == 9));

  Quit();
  second_thread->Wait();
  CHECK(*second == 1);
  // A box asked for after closing is refused at once and leaves the variable alone, whereas the
  // one that was waiting got its default.
  OnThread([&] { CHECK(MessageBox(u"Too late?", first, 0) == 1223); });
  CHECK(*first == 0);
}

TEST_CASE_METHOD(DialogFixture, "closing the window answers no question and touches no save") {
  game.Write(saves / "slot/data", "kept");
  // Starts at the index of "Yes", so a box that wrote nothing on closing would look like consent
  // to the deletion.
  const auto button = New<be_u32>(0);
  const auto thread = AskAndWait(u"Delete this save?", button);
  REQUIRE(Shows("Delete"));
  Quit();
  thread->Wait();
  CHECK((thread->exit_status() == 1223 && *button == 1));

  // The game may go on for a moment as if the answer had been "Yes".
  const auto data = New(Package("slot"));
  CHECK(Run("XamContentDelete", 0, data, 0) == 995);
  CHECK(Run("XamContentDeleteInternal", data, 0) == 995);
  CHECK(Run("XamContentCreate", 0, NewText("save"), data, 2, 0, 0, 0) == 995);
  CHECK(ReadAll(saves / "slot/data") == "kept");
}

TEST_CASE_METHOD(DialogFixture, "a game that ends itself does not wait for the player's answers") {
  const auto button = New<be_u32>(9), late_button = New<be_u32>(9);
  const auto thread = AskAndWait(u"Really?", button);
  REQUIRE(Shows("Really?"));
  kernel->EndGuestThreads();
  const auto late_thread = AskAndWait(u"Too late?", late_button);
  // The window may be hidden, so nothing is painted.
  REQUIRE(WaitUntil([&] {
    // Only queued functions run here, without a frame. The waits have a zero time-out, so this
    // thread never blocks while the others may need it.
    context.ExecutePendingFunctionsFromUIThread();
    const u64 at_once = 0;
    return thread->Wait(&at_once) == 0 && late_thread->Wait(&at_once) == 0;
  }));
  CHECK((thread->exit_status() == 1223 && *button == 1));
  CHECK((late_thread->exit_status() == 1223 && *late_button == 1));
}

TEST_CASE_METHOD(DialogFixture, "the keyboard dialog returns its text, or that it was cancelled") {
  // Seven characters, but the call is told 6: five and the terminator. The element at index 6 must
  // never be touched.
  const auto buffer = NewWideText(u"-------");
  const Overlapped request = NewOverlapped();
  REQUIRE(Run("XamShowKeyboardUI", 0, 0, NewWideText(u"abcde"), 0, NewWideText(u"Name"), buffer, 6,
              request) == 997);
  REQUIRE(Shows("abcde"));
  std::u16string expected = u"-------";
  // Starts with the outcome of a cancelled dialog, and the sections that accept a text replace it.
  // The request itself completes with 0 either way, so only the extended error tells the two
  // apart.
  u32 extended_error = 1223;
  SECTION("Enter") {
    SelectAll();
    Type("long name");
    Press(ui::VirtualKey::kReturn);
    expected = u"long ";
    extended_error = 0;
  }
  SECTION("Escape, which leaves the field, and then another text") {
    Press(ui::VirtualKey::kEscape);
    Type("new");
    Press(ui::VirtualKey::kReturn);
    expected = u"new";
    extended_error = 0;
  }
  SECTION("a click beside the field, and then more text") {
    SelectAll();
    Type("ab");
    Click(1, 1);
    // Must be added to "ab", so the field has to get the keyboard back without selecting its text.
    Type("c");
    Press(ui::VirtualKey::kReturn);
    expected = u"abc";
    extended_error = 0;
  }
  SECTION("A on a gamepad") {
    Tap(pads[0].buttons, kA);
    expected = u"abcde";
    extended_error = 0;
  }
  SECTION("B on a gamepad") { Tap(pads[0].buttons, kB); }
  SECTION("Cancel") { Activate("Name", "Cancel"); }
  SECTION("the window closes") { Quit(); }
  CHECK(Await(request) == 0);
  CHECK(request->extended_error == extended_error);
  CHECK(WideText(buffer) == expected);
  CHECK(buffer.host_address()[6] == u'-');
}

TEST_CASE_METHOD(DialogFixture, "a click beside the keyboard dialog takes nothing from the text") {
  const auto buffer = NewWideText(u"---------");
  const Overlapped request = NewOverlapped();
  REQUIRE(Run("XamShowKeyboardUI", 0, 0, 0, 0, NewWideText(u"Name"), buffer, 10, request) == 997);
  REQUIRE(Shows("Name"));
  Type("Sir ");
  // The test runs twice, with the mouse events in one batch and with frames between them. If the
  // drag selected text in the field, "Robin" would replace "Sir " instead of following it.
  const bool is_slow = GENERATE(false, true);
  const auto pause = [&] {
    if (is_slow) Settle();
  };
  window.Mouse(Button::kLeft, true, 2, 2);
  for (const i32 x : {5, 3, 9}) {
    pause();
    window.MoveMouse(x, 3);
  }
  pause();
  window.Mouse(Button::kLeft, false, 9, 3);
  Type("Robin");
  Press(ui::VirtualKey::kReturn);
  CHECK(Await(request) == 0);
  CHECK(WideText(buffer) == u"Sir Robin");
}

TEST_CASE_METHOD(DialogFixture, "the keyboard dialog accepts as much text as the buffer holds") {
  // The buffer takes seven UTF-16 units and the terminator, so the limit must not count UTF-8
  // bytes, of which six of these characters need 18. The emoji needs two units where one is left
  // and is dropped whole.
  const struct {
    std::u16string_view text;
    const char* typed;
    std::u16string_view result;
  } cases[] = {
      {u"\u30AB\u30BF\u30AB\u30CA\u6587\u5B57", "", u"\u30AB\u30BF\u30AB\u30CA\u6587\u5B57"},
      {u"\u30AB\u30BF\u30AB\u30CA\u6587\u5B57!?", "", u"\u30AB\u30BF\u30AB\u30CA\u6587\u5B57!"},
      {u"start \U0001F600", "", u"start "},  // half of the last character would fit
      {u"start", "long name", u"long na"},
  };
  for (const auto& [text, typed, result] : cases) {
    const auto buffer = NewWideText(u"--------");
    const Overlapped request = NewOverlapped();
    REQUIRE(Run("XamShowKeyboardUI", 0, 0, NewWideText(text), 0, NewWideText(u"Your name"), buffer,
                8, request) == 997);
    REQUIRE(Shows("Cancel"));
    Type(typed);
    Press(ui::VirtualKey::kReturn);
    CHECK(Await(request) == 0);
    CHECK(WideText(buffer) == result);
  }
}

TEST_CASE_METHOD(DialogFixture, "headless requests answer with their defaults") {
  // Nothing is painted in this test, so a call that still opened a dialog would not get its
  // answer.
  const ScopedFlag headless("headless", "true");
  const u32 listener = Run("XamNotifyCreateListener", 1, 10);
  Drain(listener);
  const auto answer = New<be_u32>(9);
  OnThread([&] { CHECK(MessageBox(u"Really?", answer, 0) == 0); });
  CHECK(*answer == 1);
  const auto buffer = NewWideText(u"-----");
  // Fails on the missing buffer before any dialog is announced: the list below has two pairs for
  // three calls.
  CHECK(Run("XamShowKeyboardUI", 0, 0, 0, 0, 0, 0, 4, 0) == 87);
  CHECK(Run("XamShowKeyboardUI", 0, 0, NewWideText(u"default"), 0, 0, buffer, 4, 0) == 0);
  CHECK(WideText(buffer) == u"def");
  CHECK(Drain(listener) == Notifications{{9, 1}, {9, 0}, {9, 1}, {9, 0}});

  const Overlapped request = NewOverlapped();
  *answer = 9;
  // The size does not fit into 32 bits, and its lower half alone would be 0. Device 1 is the
  // answer all the same.
  CHECK(Run("XamShowDeviceSelectorUI", 0, 1, 0, u64{1} << 40, answer, request) == 997);
  CHECK(Await(request) == 0);
  CHECK(*answer == 1);
}

TEST_CASE("a disc read error is shown or logged, and ends the program with status 1") {
  // The child does not live to remove its files.
  const TempDir folder;
  const auto run = [&](auto&& report_error) {
    const Death death = RunToDeath([&] {
      (void)platform::env::set("TMPDIR", folder.path().string());
      // Sends standard output to the error stream, so that the console log reaches death.errors as
      // well.
      dup2(STDERR_FILENO, STDOUT_FILENO);
      InitLogging({.console = true});
      report_error();
    });
    CHECK(death.exit_status == 1);
    return death.errors;
  };
  CHECK(run([] {
          XamFixture().Run("XamShowDirtyDiscErrorUI", 0);
        }).contains("FATAL: Disc Read Error (no UI to display)"));
  CHECK(run([] {
          DialogFixture fixture;
          const auto thread = system::make_object<system::XHostThread>(fixture.kernel, 0, 0, [&] {
            return static_cast<int>(fixture.Call("XamShowDirtyDiscErrorUI", 0));
          });
          // If the dialog fails to appear, the child returns without the word "confirming" and the
          // check fails.
          if (thread->Create() != 0 || !fixture.Shows("reading content from the game disc")) return;
          // Written before the button is pressed, which shows that the program was still alive
          // until the player confirmed.
          std::fputs("confirming\n", stderr);
          fixture.Activate("Disc Read Error", "OK", 0);
          thread->Wait();
        }).contains("confirming"));
}

TEST_CASE_METHOD(DialogFixture, "controller queries select their user and device type") {
  // The flag 0x40000000 makes the user number irrelevant. Flags of 2 match no gamepad, and user
  // 0x100 is refused rather than cut down to its low byte, which would be 0.
  const struct {
    u32 user, flags, result;
  } cases[] = {{0, 0, 0}, {0xFF, 1, 0}, {0x12345678, 0x40000000, 0},
               {0, 3, 0}, {0, 2, 1167}, {0x100, 0, 1167}};
  const auto record = NewArray<u8>(20);
  for (const auto& row : cases) {
    CAPTURE(row.user, row.flags);
    // The state's address is 0, so the query must work without a place to store it.
    CHECK(Run("XamInputGetState", row.user, row.flags, 0) == row.result);
    CHECK(Run("XamInputGetCapabilities", row.user, row.flags, record) == row.result);
  }
  CHECK(Run("XamInputGetCapabilitiesEx", 0, 0, 2, 0) == 160);
  // Less strict than the queries above: it accepts a user beyond one byte together with flags of
  // 2.
  CHECK(Run("XamInputSetState", 0x1FF, 2, record) == 0);
  CHECK(Run("XamInputGetKeystroke", 0, 0, record) == 4306);
  // The user is also an output: even with no keystroke to report, the index 2 from the record is
  // copied into it.
  const auto user = New<be_u32>(0xFF);
  CHECK(Run("XamInputGetKeystrokeEx", user, 0, New<input::X_INPUT_KEYSTROKE>({.user_index = 2})) ==
        4306);
  CHECK(*user == 2);
}

TEST_CASE_METHOD(XamFixture, "without an input system no controller is connected") {
  CHECK(Run("XamInputGetState", 0, 0, 0) == 1167);
}

}  // namespace
