/*
 * Runs an ImGuiDrawer on a fake window and checks how dialogs live, how they are drawn and how
 * input reaches them. Tests put widgets into a FunctionDialog, often through Panel, send window
 * events and call Settle, which paints until ImGui's input queue is empty. The callbacks run
 * inside those paints and change local variables that the test then reads, so the variables must
 * outlive the drawing.
 */
#include <catch2/catch_test_macros.hpp>
#include <memory>

#include "ui/imgui_fixture.h"

namespace {

using namespace qel;
using namespace qel::ui;
using test::FunctionDialog;
using test::ImGuiFixture;

// Draws widgets in a window that starts at the top left corner and has no padding.
FunctionDialog Panel(ImGuiDrawer& drawer, std::function<void()> widgets) {
  // The dialog is built directly in the caller's variable, without a move, so its address does not
  // change. The inner lambda keeps its own copy of widgets because the parameter is gone when
  // Panel returns.
  return {drawer, [widgets] {
            ImGui::SetNextWindowPos({0, 0});
            ImGui::SetNextWindowSize({200, 200});
            ImGui::Begin("panel", nullptr, ImGuiWindowFlags_NoDecoration);
            ImGui::SetCursorPos({0, 0});
            widgets();
            ImGui::End();
          }};
}

TEST_CASE_METHOD(ImGuiFixture, "dialogs may come and go while they are drawn") {
  std::string drawn;
  thread::Fence b_gone;
  auto a = std::make_unique<FunctionDialog>(drawer, [&] { drawn += 'a'; });
  // Within one frame, b destroys the dialog before it and closes itself, then c adds d and deletes
  // itself. The drawer's walk over its dialogs has to survive both, and d still gets its turn in
  // the same frame.
  FunctionDialog* b = new FunctionDialog(drawer, [&] {
    drawn += 'b';
    a.reset();
    b->Close();
  });
  b->Then(&b_gone);
  FunctionDialog* d = nullptr;
  FunctionDialog* c = new FunctionDialog(drawer, [&] {
    drawn += 'c';
    d = new FunctionDialog(drawer, [&] {
      drawn += 'd';
      d->Close();
    });
    delete c;
  });
  window.PaintIfRequested();
  CHECK(drawn == "abcd");
  b_gone.Wait();

  // One more paint removes their picture. Then all is quiet.
  CHECK(window.PaintIfRequested());
  CHECK_FALSE(window.PaintIfRequested());
  presenter.Publish(1);
  // ImGui has begun one frame in total: neither the paint that cleared the picture nor Publish
  // started another.
  CHECK(FrameCount() == 1);
}

TEST_CASE_METHOD(ImGuiFixture, "a dialog that closes itself outlives the drawing of its picture") {
  FunctionDialog* dialog = new FunctionDialog(drawer, [&] {
    ImGui::GetForegroundDrawList()->AddRectFilled({0, 0}, {9, 9}, ~0u);
    dialog->Close();
  });
  const auto handle = dialog->weak_handle();
  u32 draws = 0, late_draws = 0;
  // The picture is submitted after the dialogs have run, so Close has been called by now. An
  // expired handle here would mean that the dialog, and whatever its picture refers to, went too
  // early.
  immediate_drawer.on_draw = [&](const ImmediateDraw&) {
    ++(handle.expired() ? late_draws : draws);
  };
  window.PaintIfRequested();
  CHECK((draws == 1 && late_draws == 0));
  CHECK(handle.expired());

  // The owner may still delete a dialog that has asked to close.
  std::unique_ptr<FunctionDialog> owned;
  owned = std::make_unique<FunctionDialog>(drawer, [&] { owned->Close(); });
  const FunctionDialog owner(drawer, [&] { owned.reset(); });
  window.PaintIfRequested();
  CHECK(!owned);
}

TEST_CASE_METHOD(ImGuiFixture, "a draw list may have more vertices than 16-bit indices address") {
  constexpr u32 kRectangles = 40000;
  constexpr u32 kOpaque = 0xFF000000;
  const FunctionDialog dialog(drawer, [] {
    for (u32 i = 0; i < kRectangles; ++i) {
      ImGui::GetForegroundDrawList()->AddRectFilled({0, 0}, {9, 9}, kOpaque | i);
    }
  });
  u32 corners = 0, wrong_corners = 0;
  immediate_drawer.on_draw = [&](const ImmediateDraw& draw) {
    const ImmediateDrawBatch& batch = immediate_drawer.batch;
    for (u32 i = 0; i < draw.count; ++i, ++corners) {
      // 40000 rectangles have 160000 vertices, so 16-bit indices reach the later ones through
      // base_vertex. With six indices to a rectangle, corner 120000 belongs to rectangle 20000,
      // whose number it must find in the colour.
      const int vertex = draw.base_vertex + batch.indices[draw.index_offset + i];
      wrong_corners +=
          vertex >= batch.vertex_count || batch.vertices[vertex].color != (kOpaque | corners / 6);
    }
  };
  window.PaintIfRequested();
  CHECK(corners == 6 * kRectangles);
  CHECK(wrong_corners == 0);
}

TEST_CASE_METHOD(ImGuiFixture, "at 192 dpi, a quick click hits a button at twice its coordinates") {
  window.dpi = 192;
  window.Resize(1920, 1080);
  int clicks = 0;
  const auto panel = Panel(drawer, [&] { clicks += ImGui::Button("button", {100, 100}); });
  Settle();
  CHECK(drawer.GetIO().DisplaySize.x == 960);
  CHECK(drawer.GetIO().DisplaySize.y == 540);
  // 192 dpi is a scale of 2, so x = 210 is 105 in ImGui's units, just outside the button, and 190
  // is 95, inside it.
  Click(210, 190);
  CHECK(clicks == 0);
  Click(190, 190);
  CHECK(clicks == 1);
}

TEST_CASE_METHOD(ImGuiFixture, "the wheel turns by notches of 120") {
  float notches = 0;
  // ImGui clears MouseWheel after each frame, so the sum counts a turn once: -180 / 120 = -1.5.
  const auto panel = Panel(drawer, [&] { notches += ImGui::GetIO().MouseWheel; });
  Settle();
  window.Wheel(5, 5, -180);
  Settle();
  CHECK(notches == -1.5f);
}

TEST_CASE_METHOD(ImGuiFixture,
                 "Ctrl+A selects a field's text, and text input lasts while it is needed") {
  char buffer[16] = "old";
  {
    const auto panel = Panel(drawer, [&] { ImGui::InputText("##field", buffer, sizeof(buffer)); });
    Settle();
    CHECK_FALSE(window.IsTextInputActive());
    Click(100, 5);
    CHECK(window.IsTextInputActive());
    SelectAll();
    Type("new");
    CHECK(std::string(buffer) == "new");
  }
  CHECK_FALSE(window.IsTextInputActive());

  // A second dialog gets text input as the first did.
  bool focus = true;
  const auto panel = Panel(drawer, [&] {
    if (std::exchange(focus, false)) ImGui::SetKeyboardFocusHere();
    ImGui::InputText("##field", buffer, sizeof(buffer));
  });
  Settle();
  CHECK(window.IsTextInputActive());
}

TEST_CASE_METHOD(ImGuiFixture, "the game gets the characters that no text field takes") {
  struct Game : WindowInputListener {
    void OnKeyChar(KeyEvent& event) override { text += static_cast<char>(event.virtual_key()); }
    std::string text;
  } game;
  window.AddInputListener(&game, 0);
  char buffer[16] = "";
  {
    const auto panel = Panel(drawer, [&] { ImGui::InputText("##field", buffer, sizeof(buffer)); });
    Settle();
    Type("a");
    Click(100, 5);
    Type("b");
  }
  // The field was in use to the end.
  const FunctionDialog toast(drawer, [] {});
  // No frame has run since the field's dialog went, so in ImGui's last frame the field still
  // wanted text. The character must reach the game all the same.
  window.Character('c');
  CHECK(std::string(buffer) == "b");
  CHECK(game.text == "ac");
  window.RemoveInputListener(&game);
}

TEST_CASE_METHOD(ImGuiFixture, "the mouse is captured once while any button is down") {
  std::optional<FunctionDialog> dialog(std::in_place, drawer, [] {});
  window.Mouse(Button::kLeft, true, 0, 0);
  window.Mouse(Button::kRight, true, 0, 0);
  window.Mouse(Button::kLeft, false, 0, 0);
  CHECK(std::pair(window.captures, window.releases) == std::pair(1, 0));
  // The right button is still down, so the capture has to end with the last dialog instead of a
  // button release.
  dialog.reset();
  CHECK(std::pair(window.captures, window.releases) == std::pair(1, 1));
}

TEST_CASE_METHOD(ImGuiFixture, "the first touch clicks, and leaves nothing hovered") {
  using enum TouchEvent::Action;
  int clicks = 0;
  const auto panel = Panel(drawer, [&] { clicks += ImGui::Button("button", {100, 100}); });
  Settle();
  window.Touch(kDown, 1, 50, 50);
  // The lifted finger is not the one that pressed, so it must not complete the click.
  window.Touch(kUp, 2, 500, 500);
  Settle();
  CHECK(clicks == 0);
  window.Touch(kUp, 1, 50, 50);
  Settle();
  CHECK(clicks == 1);
  CHECK_FALSE(ImGui::IsMousePosValid());
}

TEST_CASE_METHOD(ImGuiFixture, "a message box ends when another popup displaces it") {
  // The returned pointer is dropped, so this box has to destroy itself; the handle shows when it
  // has.
  const auto first = ImGuiDialog::ShowMessageBox(&drawer, "", "first")->weak_handle();
  Settle();
  CHECK(text.contains("first"));
  const std::unique_ptr<ImGuiDialog> second(
      ImGuiDialog::ShowMessageBox(&drawer, "Title", "second"));
  Settle();
  CHECK(first.expired());
}

TEST_CASE_METHOD(ImGuiFixture, "message boxes with the same title have fields of their own") {
  using Box = std::unique_ptr<ImGuiDialog>;
  const Box first(ImGuiDialog::ShowMessageBox(&drawer, "Title", "a long first message"));
  const Box second(ImGuiDialog::ShowMessageBox(&drawer, "Title", "second"));
  Settle();
  const ImVec2 corner = ImGui::FindWindowByName("Title")->Pos;
  Click(static_cast<i32>(corner.x) + 50, static_cast<i32>(corner.y) + 40);
  SelectAll();
  window.Key(VirtualKey::kControl, true);
  Press(VirtualKey{'C'});
  CHECK(ImGui::GetClipboardText() == std::string("a long first message"));
}

}  // namespace
