#pragma once

#include <qel/thread/fence.h>
#include <qel/ui/imgui_drawer.h>

#include <memory>
#include <string>
#include <vector>

namespace qel::ui {

// Something that an ImGuiDrawer draws every frame. UI thread only. A dialog ends when its owner
// deletes it, or deletes itself at the end of the frame in which it called Close.
class ImGuiDialog {
 public:
  // The box destroys itself when the user dismisses it.
  static ImGuiDialog* ShowMessageBox(ImGuiDrawer* drawer, std::string title, std::string body);

  virtual ~ImGuiDialog();
  ImGuiDialog(const ImGuiDialog&) = delete;
  ImGuiDialog& operator=(const ImGuiDialog&) = delete;

  // Signals the fence when the dialog is destroyed, however that happens.
  void Then(thread::Fence* fence) { fences_.push_back(fence); }
  // Expires when the dialog is destroyed. Locking it does not keep the dialog alive.
  std::weak_ptr<ImGuiDialog> weak_handle() const { return self_; }

  ImGuiDrawer* imgui_drawer() const { return drawer_; }

  // Whether the mouse pointer stays on the picture while the dialog is drawn, and is not the
  // game's. Override this for what is drawn while the game is played.
  virtual bool NeedsPointer() const { return true; }

  // Called by the drawer. Either may delete the dialog.
  void Draw();
  void Finish();

 protected:
  // The drawer must outlive the dialog.
  explicit ImGuiDialog(ImGuiDrawer* drawer);

  void Close() { close_requested_ = true; }
  ImGuiIO& GetIO() { return drawer_->GetIO(); }

  // For derived classes; the drawer does not call it.
  virtual void OnShow() {}
  // Called just before Close takes effect.
  virtual void OnClose() {}
  virtual void OnDraw(ImGuiIO& /*io*/) {}

 private:
  ImGuiDrawer* const drawer_;
  bool close_requested_ = false;
  std::vector<thread::Fence*> fences_;
  const std::shared_ptr<ImGuiDialog> self_{this, [](ImGuiDialog*) {}};
};

}  // namespace qel::ui
