/*
 * Runs an ImGui context for a window, draws the registered dialogs in it and passes the resulting
 * triangles to an immediate drawer. The first dialog attaches the drawer to the window's input and
 * to the presenter, and the removal of the last one detaches it. Draw builds a frame from the
 * dialogs, renders it, finishes those that asked to close, and then either detaches or requests
 * another paint. Dialogs may be added or removed while the frame is being built, so the loop
 * position is a member that removal can correct.
 */
#include <SDL3/SDL_clipboard.h>
#include <SDL3/SDL_init.h>
#include <qel/chrono/clock.h>
#include <qel/ui/imgui_dialog.h>
#include <qel/ui/imgui_drawer.h>
#include <qel/ui/presenter.h>
#include <qel/ui/window.h>

#include <algorithm>
#include <cstddef>
#include <span>
#include <string>
#include <utility>

#include "ui/imgui_theme.h"

// The context, the dialog list and drawing. Input is in imgui_drawer_input.cpp.

namespace qel::ui {

using chrono::Clock;

// The vertices are passed on by reinterpreting ImGui's array, so a difference in layout would
// garble the drawing.
static_assert(sizeof(ImDrawVert) == sizeof(ImmediateVertex) &&
              offsetof(ImDrawVert, uv) == offsetof(ImmediateVertex, u) &&
              offsetof(ImDrawVert, col) == offsetof(ImmediateVertex, color));

namespace {

// On Linux, ImGui's default clipboard is private to its context.
void UseSystemClipboard(ImGuiPlatformIO& platform) {
  platform.Platform_SetClipboardTextFn = [](ImGuiContext*, const char* text) {
    SDL_SetClipboardText(text);
  };
  platform.Platform_GetClipboardTextFn = [](ImGuiContext*) {
    static std::string copy;  // ImGui reads it after the call
    // SDL hands over ownership of the text, so it is freed here once it has been copied.
    const std::unique_ptr<char, void (*)(void*)> text(SDL_GetClipboardText(), SDL_free);
    copy = text ? text.get() : "";
    return copy.c_str();
  };
}

// The commands share one vertex offset, from which their 16-bit indices count. Uploading only the
// vertices that they can reach keeps the batch within one upload page.
void DrawBatch(ImmediateDrawer& drawer, const ImDrawList& list,
               std::span<const ImDrawCmd> commands) {
  // With 100000 vertices in the list and an offset of 60000, 40000 are passed on; from offset 0 it
  // would be 65536, the most that a 16-bit index can address.
  constexpr int kReachableVertices = 1 << 16;
  const auto first_vertex = static_cast<int>(commands.front().VtxOffset);
  drawer.BeginDrawBatch({
      .vertices = reinterpret_cast<const ImmediateVertex*>(list.VtxBuffer.Data) + first_vertex,
      .vertex_count = std::min(list.VtxBuffer.Size - first_vertex, kReachableVertices),
      .indices = list.IdxBuffer.Data,
      .index_count = list.IdxBuffer.Size,
  });
  for (const ImDrawCmd& command : commands) {
    drawer.Draw({
        .count = command.ElemCount,
        .index_offset = command.IdxOffset,
        .texture = reinterpret_cast<ImmediateTexture*>(command.TexRef.GetTexID()),
        .scissor = true,
        .scissor_left = command.ClipRect.x,
        .scissor_top = command.ClipRect.y,
        .scissor_right = command.ClipRect.z,
        .scissor_bottom = command.ClipRect.w,
    });
  }
  drawer.EndDrawBatch();
}

}  // namespace

ImGuiDrawer::ImGuiDrawer(Window* window, u64 z_order, FontSetupCallback font_setup,
                         StyleCallback style_setup)
    : window_(window),
      z_order_(z_order),
      context_(ImGui::CreateContext()),
      last_frame_time_ticks_(Clock::QueryHostTickCount()) {
  ImGuiIO& io = GetIO();
  // A console that fills a 4K screen has more vertices than 16-bit indices can address. Without
  // RendererHasTextures, ImGui keeps one static font texture.
  io.BackendFlags |= ImGuiBackendFlags_RendererHasVtxOffset;
  // Keeps ImGui from saving window positions to a file and loading them back.
  io.IniFilename = nullptr;
  ImGuiPlatformIO& platform = ImGui::GetPlatformIO();
  platform.Platform_SetImeDataFn = PlatformSetImeData;
  platform.Platform_ImeUserData = this;
  // SDL's clipboard belongs to its video subsystem; without that, ImGui's default handlers stay in
  // place.
  if (SDL_WasInit(SDL_INIT_VIDEO)) UseSystemClipboard(platform);

  // The defaults are applied before the callbacks, so that the callbacks can extend or override
  // them.
  AddDefaultFonts(*io.Fonts);
  if (font_setup) font_setup(io.Fonts);
  ApplyDefaultStyle(ImGui::GetStyle());
  if (style_setup) style_setup(ImGui::GetStyle(), style_);
}

ImGuiDrawer::~ImGuiDrawer() {
  while (!dialogs_.empty()) RemoveDialog(dialogs_.back());
  // Removing the last dialog has detached the drawer from the window and the presenter, so neither
  // calls into a context that is gone.
  ImGui::DestroyContext(context_);
}

// ImGui works on one current context, so this selects the drawer's own before returning its state.
// Other methods rely on that effect: ImGui calls made after GetIO reach the right context.
ImGuiIO& ImGuiDrawer::GetIO() {
  ImGui::SetCurrentContext(context_);
  return ImGui::GetIO();
}

void ImGuiDrawer::SetPresenter(Presenter* presenter) {
  Presenter* old_presenter = std::exchange(presenter_, presenter);
  // Without dialogs the drawer is not registered with a presenter, so storing the pointer is
  // enough; AddDialog registers it later.
  if (presenter == old_presenter || dialogs_.empty()) return;
  if (old_presenter) old_presenter->RemoveUIDrawerFromUIThread(this);
  if (presenter) presenter->AddUIDrawerFromUIThread(this, z_order_);
}

void ImGuiDrawer::SetImmediateDrawer(ImmediateDrawer* immediate_drawer) {
  if (immediate_drawer == immediate_drawer_) return;
  // The font texture was made by the previous immediate drawer, so it is released before the
  // switch, and the atlas is cleared first so that it does not keep the ID of a destroyed texture.
  if (font_texture_) {
    GetIO().Fonts->SetTexID(ImTextureID_Invalid);
    font_texture_.reset();
  }
  immediate_drawer_ = immediate_drawer;
  if (presenter_) SetupFontTexture();
}

// Can be called repeatedly: it does nothing while the texture exists or no immediate drawer is
// set.
void ImGuiDrawer::SetupFontTexture() {
  if (font_texture_ || !immediate_drawer_) return;
  ImFontAtlas& atlas = *GetIO().Fonts;
  u8* pixels;
  int width, height;
  atlas.GetTexDataAsRGBA32(&pixels, &width, &height);
  font_texture_ =
      immediate_drawer_->CreateTexture(static_cast<u32>(width), static_cast<u32>(height),
                                       ImmediateTextureFilter::kLinear, true, pixels);
  atlas.SetTexID(ToImTextureID(font_texture_.get()));
}

void ImGuiDrawer::AddDialog(ImGuiDialog* dialog) {
  if (std::ranges::find(dialogs_, dialog) != dialogs_.end()) return;
  // While dialogs are being drawn, the list can be empty although the drawer is still attached,
  // because detaching waits for the end of the frame. Attaching again at that point would register
  // it twice.
  if (dialogs_.empty() && !IsDrawingDialogs()) {
    window_->AddInputListener(this, z_order_);
    if (presenter_) presenter_->AddUIDrawerFromUIThread(this, z_order_);
  }
  dialogs_.push_back(dialog);
}

void ImGuiDrawer::RemoveDialog(ImGuiDialog* dialog) {
  const auto found = std::ranges::find(dialogs_, dialog);
  if (found == dialogs_.end()) return;
  // Removing an entry that the loop has passed shifts the rest down by one. With A, B and C, and B
  // being drawn, the next index is 2; if A is removed, it becomes 1, which is again C.
  if (IsDrawingDialogs() && std::cmp_less(found - dialogs_.begin(), *dialog_loop_next_index_)) {
    --*dialog_loop_next_index_;
  }
  dialogs_.erase(found);
  DetachIfLastDialogRemoved();
}

void ImGuiDrawer::DetachIfLastDialogRemoved() {
  // During a frame this does nothing, and Draw calls it again once the loop index is reset.
  if (!dialogs_.empty() || IsDrawingDialogs()) return;
  SetWindowTextInputActive(false);
  window_->SetPointerNeeded(false);
  if (presenter_) presenter_->RemoveUIDrawerFromUIThread(this);
  window_->RemoveInputListener(this);
  ClearInput();
}

// With a medium DPI of 96 and a window at 192, the scale is 0.5, so 3840 physical pixels become
// 1920 logical ones.
float ImGuiDrawer::PhysicalToLogicalScale() const {
  return static_cast<float>(window_->GetMediumDpi()) / static_cast<float>(window_->GetDpi());
}

void ImGuiDrawer::BeginFrame() {
  ImGuiIO& io = GetIO();
  const u64 now = Clock::QueryHostTickCount();
  const u64 last = std::exchange(last_frame_time_ticks_, now);
  // ImGui insists on a positive interval.
  io.DeltaTime =
      now > last ? static_cast<float>(now - last) / Clock::QueryHostTickFrequency() : 1.0f / 60;
  const float scale = PhysicalToLogicalScale();
  io.DisplaySize = {window_->GetActualPhysicalWidth() * scale,
                    window_->GetActualPhysicalHeight() * scale};
  ImGui::NewFrame();
}

void ImGuiDrawer::Draw(UIDrawContext& context) {
  if (!immediate_drawer_) return;
  SetupFontTexture();
  if (dialogs_.empty()) return;

  BeginFrame();
  // The reference is to the member itself, so RemoveDialog can adjust it during the loop. The size
  // is read again on each pass, so a dialog added by another one is drawn in the same frame.
  for (size_t& next = dialog_loop_next_index_.emplace(0); next < dialogs_.size();) {
    // The index moves on before the call, so a dialog that is deleted during its own Draw counts
    // as passed and the one after it is not skipped.
    dialogs_[next++]->Draw();
  }
  ImGui::Render();
  SetWindowTextInputActive(wants_text_input_);
  window_->SetPointerNeeded(std::ranges::any_of(dialogs_, &ImGuiDialog::NeedsPointer));
  if (ImDrawData* data = ImGui::GetDrawData()) RenderDrawLists(data, context);

  // Closing waits until the draw lists have been rendered, so that deleting a dialog cannot pull
  // away anything they refer to. The loop index is still set at this point, which keeps the drawer
  // attached even if a closing dialog opens another.
  FinishClosingDialogs();
  dialog_loop_next_index_.reset();
  DetachIfLastDialogRemoved();
  // Requests a paint after each frame for as long as dialogs remain, so they keep being redrawn.
  if (!dialogs_.empty() && presenter_) presenter_->RequestUIPaintFromUIThread();
}

// Their owners may have deleted them since they asked to close.
void ImGuiDrawer::FinishClosingDialogs() {
  // The list is moved out first, so changes to the member while dialogs are finishing do not
  // disturb this loop.
  for (const std::weak_ptr<ImGuiDialog>& handle : std::exchange(closing_dialogs_, {})) {
    // The temporary shared pointer is gone before Finish runs; holding it would keep the dialog's
    // handle from expiring, and Finish relies on that to avoid deleting twice.
    if (ImGuiDialog* const dialog = handle.lock().get()) dialog->Finish();
  }
}

void ImGuiDrawer::RenderDrawLists(ImDrawData* data, UIDrawContext& context) {
  immediate_drawer_->Begin(context, data->DisplaySize.x, data->DisplaySize.y);
  for (const ImDrawList* list : data->CmdLists) {
    for (const ImDrawCmd* first = list->CmdBuffer.begin(); first != list->CmdBuffer.end();) {
      // Groups neighbouring commands with the same vertex offset, since a batch has one base for
      // its indices. Offsets of 0, 0 and 60000 give two batches, and the drawing order is kept.
      const ImDrawCmd* end = std::find_if(first, list->CmdBuffer.end(), [&](const ImDrawCmd& next) {
        return next.VtxOffset != first->VtxOffset;
      });
      DrawBatch(*immediate_drawer_, *list, {first, end});
      first = end;
    }
  }
  immediate_drawer_->End();
}

}  // namespace qel::ui
