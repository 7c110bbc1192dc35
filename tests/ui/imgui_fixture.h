#pragma once

#include <imgui_internal.h>
#include <qel/ui/imgui_dialog.h>

#include <catch2/catch_test_macros.hpp>
#include <functional>
#include <initializer_list>
#include <span>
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

  // A widget, by the name of its window and the labels or ids that lead to it from there.
  using Path = std::initializer_list<const char*>;
  void Click(Path path) {
    const ImVec2 center = Find(path).GetCenter();
    Click(static_cast<i32>(center.x), static_cast<i32>(center.y));
  }
  // Its rectangle, scrolled into view.
  ImRect Find(Path path) {
    CAPTURE(path);
    ImGuiContext& imgui = *drawer.GetIO().Ctx;
    ImGuiWindow* window = ImGui::FindWindowByName(*path.begin());
    REQUIRE(window);
    ImGuiID id = window->ID;
    for (const char* const label : std::span(path).subspan(1)) {
      id = ImGui::GetIDWithSeed(label, nullptr, id);
      for (ImGuiWindow* const child : imgui.Windows) {
        if (child->ChildId != id) continue;
        window = child;
        id = child->ID;
        break;
      }
    }
    // ImGui keeps the rectangle of one widget, from which the arrow keys would go on.
    imgui.NavWindow = window;
    imgui.NavId = id;
    Settle();
    REQUIRE(imgui.NavIdIsAlive);
    const auto rectangle = [&] {
      return ImGui::WindowRectRelToAbs(window, window->NavRectRel[imgui.NavLayer]);
    };
    ImGui::ScrollToRect(window, rectangle());
    Settle();
    return rectangle();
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
