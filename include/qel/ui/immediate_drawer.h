#pragma once

#include <qel/types.h>
#include <qel/ui/ui_drawer.h>

#include <memory>
#include <vector>

namespace qel::ui {

class ImmediateTexture {
 public:
  virtual ~ImmediateTexture() = default;

  const u32 width;
  const u32 height;

 protected:
  ImmediateTexture(u32 width, u32 height) : width(width), height(height) {}
};

enum class ImmediateTextureFilter { kNearest, kLinear };
enum class ImmediatePrimitiveType { kLines, kTriangles };

// Dear ImGui's vertex layout, so its buffers need no conversion.
struct ImmediateVertex {
  float x, y;
  float u, v;
  u32 color;  // RGBA, red in the low byte
};

// BeginDrawBatch copies the arrays.
struct ImmediateDrawBatch {
  const ImmediateVertex* vertices = nullptr;
  i32 vertex_count = 0;
  const u16* indices = nullptr;  // null for non-indexed drawing
  i32 index_count = 0;
};

struct ImmediateDraw {
  ImmediatePrimitiveType primitive_type = ImmediatePrimitiveType::kTriangles;
  u32 count = 0;  // indices, or vertices in a non-indexed batch
  u32 index_offset = 0;
  i32 base_vertex = 0;
  ImmediateTexture* texture = nullptr;  // null samples as opaque white

  bool scissor = false;
  // In the coordinate space passed to Begin.
  float scissor_left = 0;
  float scissor_top = 0;
  float scissor_right = 0;
  float scissor_bottom = 0;
};

// Draws 2D geometry inside a presenter's paint. UI thread only. A pass is Begin, any number of
// batches (BeginDrawBatch, Draw..., EndDrawBatch), and End.
class ImmediateDrawer {
 public:
  virtual ~ImmediateDrawer() = default;

  // Not allowed during a pass.
  void SetPresenter(Presenter* presenter);
  Presenter* presenter() const { return presenter_; }

  // `data` is tightly packed RGBA, top row first. Allowed at any time outside a batch; the texture
  // may outlive the drawer.
  virtual std::unique_ptr<ImmediateTexture> CreateTexture(u32 width, u32 height,
                                                          ImmediateTextureFilter filter,
                                                          bool repeat, const u8* data) = 0;

  // Without a positive size, coordinates are render target pixels.
  virtual void Begin(UIDrawContext& context, float coordinate_space_width,
                     float coordinate_space_height);
  virtual void BeginDrawBatch(const ImmediateDrawBatch& batch) = 0;
  virtual void Draw(const ImmediateDraw& draw) = 0;
  virtual void EndDrawBatch() = 0;
  virtual void End() { ui_draw_context_ = nullptr; }

 protected:
  virtual void OnLeavePresenter() {}
  virtual void OnEnterPresenter() {}

  UIDrawContext* ui_draw_context() const { return ui_draw_context_; }
  float coordinate_space_width() const { return coordinate_space_width_; }
  float coordinate_space_height() const { return coordinate_space_height_; }

  // The draw's scissor rectangle in render target pixels. Returns false if it covers no pixel.
  bool ScissorToRenderTarget(const ImmediateDraw& draw, u32& x, u32& y, u32& width,
                             u32& height) const;

 private:
  Presenter* presenter_ = nullptr;
  UIDrawContext* ui_draw_context_ = nullptr;
  float coordinate_space_width_ = 0;
  float coordinate_space_height_ = 0;
};

// Decodes an image file for CreateTexture. On failure the result is empty and the size 0 x 0.
std::vector<u8> DecodeImageRGBA(const u8* data, u64 size, int& width, int& height);

}  // namespace qel::ui
