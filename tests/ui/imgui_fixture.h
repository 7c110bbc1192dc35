#pragma once

#include <imgui_internal.h>
#include <qel/ui/imgui_dialog.h>

#include <functional>
#include <string>
#include <string_view>

#include "ui/fakes.h"

namespace qel::test {

struct FunctionDialog : ui::ImGuiDialog {
  FunctionDialog(ui::ImGuiDrawer& drawer, std::function<void()> on_draw)
      : ImGuiDialog(&drawer), on_draw(std::move(on_draw)) {}
  void OnDraw(ImGuiIO&) override {
    const auto copy = on_draw;  // it may delete the dialog
    copy();
  }
  using ImGuiDialog::Close;

  std::function<void()> on_draw;
};

// An ImGuiDrawer on a fake window, and a user in front of it.
struct ImGuiFixture {
  using Button = ui::MouseEvent::Button;

  ImGuiFixture() {
    window.Open();
    window.SetPresenter(&presenter);
    immediate_drawer.SetPresenter(&presenter);
    drawer.SetPresenter(&presenter);
    drawer.SetImmediateDrawer(&immediate_drawer);
    // ImGui's text log records every widget, also those that are scrolled out of view.
    AddHook(ImGuiContextHookType_NewFramePost,
            [](ImGuiContext*, ImGuiContextHook*) { ImGui::LogToBuffer(); });
    AddHook(ImGuiContextHookType_EndFramePre, [](ImGuiContext* context, ImGuiContextHook* hook) {
      static_cast<ImGuiFixture*>(hook->UserData)->text = context->LogBuffer.c_str();
    });
  }

  void AddHook(ImGuiContextHookType type, ImGuiContextHookCallback callback) {
    ImGuiContextHook hook;
    hook.Type = type;
    hook.Callback = callback;
    hook.UserData = this;
    ImGui::AddContextHook(drawer.GetIO().Ctx, &hook);
  }

  // Paints until ImGui has worked off its input, and a little more for the layout to follow.
  void Settle() {
    for (int idle = 0; idle < 3; idle += drawer.GetIO().Ctx->InputEventsQueue.empty()) {
      text.clear();
      context.ExecutePendingFunctionsFromUIThread();
      window.PaintIfRequested();
    }
  }
  void Press(ui::VirtualKey key) {
    window.Key(key, true);
    window.Key(key, false);
    Settle();
  }
  void Type(std::string_view characters) {
    for (const char character : characters) window.Character(character);
    Settle();
  }
  void SelectAll() {
    window.Key(ui::VirtualKey::kControl, true);
    Press(ui::VirtualKey::kA);
    window.Key(ui::VirtualKey::kControl, false);
    Settle();
  }
  // The press and the release arrive between two frames, as from a touchpad.
  void Click(i32 x, i32 y, Button button = Button::kLeft) {
    window.Mouse(button, true, x, y);
    window.Mouse(button, false, x, y);
    Settle();
  }
  int FrameCount() { return drawer.GetIO().Ctx->FrameCount; }

  ui::ConsoleAppContext context;
  FakeWindow window{context};
  FakePresenter presenter;
  FakeImmediateDrawer immediate_drawer;
  ui::ImGuiDrawer drawer{&window, 64};
  std::string text;  // that the last frame showed
};

}  // namespace qel::test
