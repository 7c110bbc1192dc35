/*
 * Turns the noted state into Vulkan dynamic state, opens and closes rendering scopes, and records
 * draws and clears. Setters here touch only state_, so setting a value twice before a draw records
 * it once. BeginDraw has a fixed order: the pipeline first, because it decides which attachments
 * and buffers matter; then the scope, because the scissor is clipped to its size; then the marked
 * values. Clears run as commands inside a scope of their own target, which a following draw can
 * share if its attachments match.
 */
#include <algorithm>
#include <cmath>

#include "d3d12_vulkan/command_list.h"

namespace qel::d3d12_vulkan {
namespace {

constexpr float kMaxViewportSize = 16384;

// Vulkan allows no negative scissor offset and no area outside the render area. With a limit of
// 256 x 256, left -10, top 5, right 300 and bottom 100 become offset (0, 5) and size 256 x 95.
VkRect2D Clip(const D3D12_RECT& rect, VkExtent2D limit) {
  const i32 left = std::clamp<i32>(rect.left, 0, limit.width),
            top = std::clamp<i32>(rect.top, 0, limit.height);
  // The lower bound is the clamped left, so an inverted rectangle gets width 0 instead of a
  // wrapped unsigned number.
  const i32 right = std::clamp<i32>(rect.right, left, limit.width);
  const i32 bottom = std::clamp<i32>(rect.bottom, top, limit.height);
  return {{left, top}, {u32(right - left), u32(bottom - top)}};
}

// Written as a negated test so that a NaN size also counts as empty.
bool IsEmpty(const D3D12_VIEWPORT& viewport) {
  return !(viewport.Width > 0 && viewport.Height > 0);
}

// Also turns NaN into 0.
float Saturate(float value) { return value > 0 ? std::min(value, 1.0f) : 0; }

// Nothing is returned for a topology without a case here, and ApplyTopology then fails the list
// rather than draw something else.
std::optional<VkPrimitiveTopology> ToTopology(D3D_PRIMITIVE_TOPOLOGY topology) {
  switch (topology) {
    case D3D_PRIMITIVE_TOPOLOGY_POINTLIST:
      return VK_PRIMITIVE_TOPOLOGY_POINT_LIST;
    case D3D_PRIMITIVE_TOPOLOGY_LINELIST:
      return VK_PRIMITIVE_TOPOLOGY_LINE_LIST;
    case D3D_PRIMITIVE_TOPOLOGY_LINESTRIP:
      return VK_PRIMITIVE_TOPOLOGY_LINE_STRIP;
    case D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST:
      return VK_PRIMITIVE_TOPOLOGY_TRIANGLE_LIST;
    case D3D_PRIMITIVE_TOPOLOGY_TRIANGLESTRIP:
      return VK_PRIMITIVE_TOPOLOGY_TRIANGLE_STRIP;
    case D3D_PRIMITIVE_TOPOLOGY_LINELIST_ADJ:
      return VK_PRIMITIVE_TOPOLOGY_LINE_LIST_WITH_ADJACENCY;
    // The number of control points is the one that the pipeline's hull shader declares.
    case D3D_PRIMITIVE_TOPOLOGY_1_CONTROL_POINT_PATCHLIST:
    case D3D_PRIMITIVE_TOPOLOGY_3_CONTROL_POINT_PATCHLIST:
    case D3D_PRIMITIVE_TOPOLOGY_4_CONTROL_POINT_PATCHLIST:
      return VK_PRIMITIVE_TOPOLOGY_PATCH_LIST;
    default:
      return std::nullopt;
  }
}

// Contents are loaded and stored each time, so a scope can end and begin again at any point
// without losing pixels. A null view gives a null image view, which Vulkan treats as an unused
// attachment.
VkRenderingAttachmentInfo Attach(const View* view) {
  return {.sType = VK_STRUCTURE_TYPE_RENDERING_ATTACHMENT_INFO,
          .imageView = view ? VkImageView(view->image) : VK_NULL_HANDLE,
          .imageLayout = VK_IMAGE_LAYOUT_GENERAL,
          .loadOp = VK_ATTACHMENT_LOAD_OP_LOAD,
          .storeOp = VK_ATTACHMENT_STORE_OP_STORE};
}

// An integer target takes the floats' values, not their bits.
VkClearColorValue ToClearColor(const float color[4], FormatKind kind) {
  VkClearColorValue value;
  for (u32 i = 0; i < 4; ++i) {
    // Converting NaN to an integer is undefined, so it becomes 0 first. The clamp works in double
    // because float cannot hold UINT32_MAX and would round it up to 4294967296, which is out of
    // range for u32. For an unsigned target, 2.7 becomes 2 and -1 becomes 0.
    const double number = std::isnan(color[i]) ? 0 : color[i];
    if (kind == FormatKind::kUInt) {
      value.uint32[i] = u32(std::clamp<double>(number, 0, UINT32_MAX));
    } else if (kind == FormatKind::kSInt) {
      value.int32[i] = i32(std::clamp<double>(number, INT32_MIN, INT32_MAX));
    } else {
      value.float32[i] = color[i];
    }
  }
  return value;
}

}  // namespace

void CommandList::IASetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY topology) {
  state_.topology = topology;
  state_.changed |= kTopology;
}

void CommandList::IASetIndexBuffer(const D3D12_INDEX_BUFFER_VIEW* view) {
  state_.index_buffer = view ? *view : D3D12_INDEX_BUFFER_VIEW{};
  state_.changed |= kIndexBuffer;
}

void CommandList::IASetVertexBuffers(u32 start_slot, u32 count,
                                     const D3D12_VERTEX_BUFFER_VIEW* views) {
  // Adds in 64 bits, so that a huge start slot cannot wrap around to a small sum.
  if (u64(start_slot) + count > kMaxVertexBuffers) {
    Fail("a vertex buffer slot above 15");
    return;
  }
  // Null views clear the slots. Slots outside the given range keep what they had.
  for (u32 i = 0; i < count; ++i)
    state_.vertex_buffers[start_slot + i] = views ? views[i] : D3D12_VERTEX_BUFFER_VIEW{};
  state_.changed |= kVertexBuffers;
}

void CommandList::RSSetViewports(u32 count, const D3D12_VIEWPORT* viewports) {
  // The count is tested first, so viewports is not read when there are none. A NaN size passes
  // these comparisons and is later handled as an empty viewport.
  if (count != 1 || viewports->Width > kMaxViewportSize || viewports->Height > kMaxViewportSize) {
    Fail("anything but one viewport of at most 16384 x 16384");
    return;
  }
  state_.viewport = *viewports;
  // The scissor is marked too, because GetScissor returns an empty one for an empty viewport.
  state_.changed |= kViewport | kScissor;
}

void CommandList::RSSetScissorRects(u32 count, const D3D12_RECT* rects) {
  if (count != 1) {
    Fail("anything but one scissor rectangle");
    return;
  }
  state_.scissor = *rects;
  // This bit also sends the next draw through EnterDrawScope, as a scope without attachments takes
  // its size from the scissor.
  state_.changed |= kScissor;
}

void CommandList::OMSetBlendFactor(const float factor[4]) {
  state_.blend_factor = {1, 1, 1, 1};
  if (factor) std::copy_n(factor, 4, state_.blend_factor.begin());
  state_.changed |= kBlendFactor;
}

void CommandList::OMSetStencilRef(u32 reference) {
  state_.stencil_reference = reference;
  state_.changed |= kStencilReference;
}

void CommandList::OMSetRenderTargets(u32 count, const D3D12_CPU_DESCRIPTOR_HANDLE* render_targets,
                                     BOOL single_handle_to_range,
                                     const D3D12_CPU_DESCRIPTOR_HANDLE* depth_stencil) {
  // After Fail, can_record is false, so the next line returns before the loop could write past the
  // array.
  if (count > kMaxRenderTargets) Fail("more than 8 render targets");
  if (!can_record()) return;
  // Slots from count on lose their old targets.
  state_.color_targets = {};
  for (u32 i = 0; i < count; ++i) {
    // With a single handle, the targets are consecutive descriptors from that handle on; otherwise
    // each has its own handle. Descriptors are read right here, since Direct3D lets the
    // application overwrite them once the call returns.
    const Descriptor& descriptor = single_handle_to_range ? Descriptor::At(*render_targets, i)
                                                          : Descriptor::At(render_targets[i]);
    state_.color_targets[i] = allocator_->Retain(descriptor.view);
  }
  state_.depth_target =
      depth_stencil ? allocator_->Retain(Descriptor::At(*depth_stencil).view) : nullptr;
  state_.changed |= kTargets;
}

void CommandList::DrawInstanced(u32 vertex_count, u32 instance_count, u32 start_vertex,
                                u32 start_instance) {
  if (BeginDraw())
    vk_.CmdDraw(commands(), vertex_count, instance_count, start_vertex, start_instance);
}

void CommandList::DrawIndexedInstanced(u32 index_count, u32 instance_count, u32 start_index,
                                       i32 base_vertex, u32 start_instance) {
  // The index buffer comes last, because only indexed draws need it. If any step fails, nothing is
  // drawn.
  if (index_count == 0 || !BeginDraw() || !ApplyIndexBuffer()) return;
  vk_.CmdDrawIndexed(commands(), index_count, instance_count, start_index, base_vertex,
                     start_instance);
}

bool CommandList::BeginDraw() {
  if (!can_record() || !BindPipeline(VK_PIPELINE_BIND_POINT_GRAPHICS, state_.graphics_arguments))
    return false;
  // Other changes cannot alter the attachments or the size of the scope, so most draws in a row
  // skip this.
  if (state_.changed & (kTargets | kScissor)) EnterDrawScope();
  return ApplyDrawState();
}

void CommandList::EnterDrawScope() {
  const Pipeline::DrawInfo& info = state_.pipeline->draw_info();
  Scope scope = {.color_count = info.color_target_count, .samples = info.samples};
  // Starts from the device's limit and shrinks to the smallest attachment, since the render area
  // must lie within all of them.
  VkExtent2D extent = {logical().limits().maxFramebufferWidth,
                       logical().limits().maxFramebufferHeight};
  bool has_attachments = false;
  const auto attach = [&](const View* view) {
    if (view)
      extent = {std::min(extent.width, view->extent.width),
                std::min(extent.height, view->extent.height)};
    has_attachments |= view != nullptr;
    return view;
  };
  for (u32 i = 0; i < info.color_target_count; ++i) {
    // A target that the pipeline does not write stays null, so changing it does not split the
    // scope.
    if (info.color_target_mask & (1u << i)) scope.colors[i] = attach(state_.color_targets[i]);
  }
  if (info.has_depth_target) scope.depth = attach(state_.depth_target);

  // The cost of a scope grows with its area, so one without attachments is only as large as the
  // scissor.
  if (!has_attachments) {
    // The render area starts at the origin, so it must reach the scissor's far edges: an offset of
    // (100, 50) with size 200 x 100 needs 300 x 150. At least 1 x 1 is kept, because Vulkan allows
    // no empty render area.
    const VkRect2D scissor = GetScissor(extent);
    extent = {std::max(scissor.offset.x + scissor.extent.width, 1u),
              std::max(scissor.offset.y + scissor.extent.height, 1u)};
  }
  EnterScope(scope, extent);
}

void CommandList::EnterScope(const Scope& scope, VkExtent2D extent) {
  // A scope that is larger than needed will do, as the scissor limits the draw. This lets draws
  // without attachments share a scope while their scissors shrink. Callers must have checked
  // can_record.
  if (state_.scope == scope && extent.width <= state_.scope_extent.width &&
      extent.height <= state_.scope_extent.height) {
    return;
  }
  // Ends the old scope and records the barrier that its end asks for. Both have to happen before
  // rendering begins again.
  BeginWorkOutsideScope();

  std::array<VkRenderingAttachmentInfo, kMaxRenderTargets> colors;
  std::ranges::transform(scope.colors, colors.begin(), Attach);
  const VkRenderingAttachmentInfo depth = Attach(scope.depth);
  // Vulkan takes depth and stencil as separate attachments, but here both use the same view.
  const bool has_stencil = scope.depth && scope.depth->format.kind == FormatKind::kDepthStencil;
  const VkRenderingInfo info = {.sType = VK_STRUCTURE_TYPE_RENDERING_INFO,
                                .renderArea = {{}, extent},
                                .layerCount = 1,
                                .colorAttachmentCount = scope.color_count,
                                .pColorAttachments = colors.data(),
                                .pDepthAttachment = scope.depth ? &depth : nullptr,
                                .pStencilAttachment = has_stencil ? &depth : nullptr};
  vk_.CmdBeginRendering(commands(), &info);
  state_.scope = scope;
  state_.scope_extent = extent;
  // The scissor that was last recorded was clipped to the previous scope's size.
  state_.changed |= kScissor;
}

// Direct3D orders the writes to a target across draws, which Vulkan only does within a scope.
void CommandList::EndScope() {
  if (!state_.scope) return;
  vk_.CmdEndRendering(commands());
  state_.scope.reset();
  // The barrier makes this scope's writes visible to whatever follows, including a new scope on
  // the same targets.
  state_.is_barrier_pending = true;
  // Without this bit, a draw with no other change would skip EnterDrawScope and be recorded
  // outside any scope.
  state_.changed |= kTargets;
}

// Vulkan has no empty viewport, and the draw must still run for the stores of its vertex shader.
VkRect2D CommandList::GetScissor(VkExtent2D limit) const {
  return IsEmpty(state_.viewport) ? VkRect2D{} : Clip(state_.scissor, limit);
}

bool CommandList::ApplyDrawState() {
  const u32 changed = state_.changed;
  // The bits are cleared in one go, after a copy was taken. kTargets goes as well: EnterDrawScope
  // has dealt with it, though closing the previous scope may have set it again. The index buffer's
  // bit stays for the next indexed draw.
  state_.changed &= kIndexBuffer;
  if (changed & kViewport) ApplyViewport();
  if (changed & kScissor) {
    // Relies on scope_extent, so the scope must already be open.
    const VkRect2D scissor = GetScissor(state_.scope_extent);
    vk_.CmdSetScissor(commands(), 0, 1, &scissor);
  }
  if (changed & kBlendFactor) vk_.CmdSetBlendConstants(commands(), state_.blend_factor.data());
  if (changed & kStencilReference) {
    vk_.CmdSetStencilReference(commands(), VK_STENCIL_FACE_FRONT_AND_BACK,
                               state_.stencil_reference);
  }
  if (changed & kVertexBuffers) ApplyVertexBuffers();
  // The only step that can fail, and its result decides whether the draw is recorded.
  return !(changed & kTopology) || ApplyTopology();
}

// With a negative height, y, winding and the top-left rule all agree with Direct3D.
void CommandList::ApplyViewport() {
  // An empty viewport is replaced by one of 1 x 1, as Vulkan needs a positive width. Nothing gets
  // drawn in it, because GetScissor is empty in the same case.
  const D3D12_VIEWPORT viewport =
      IsEmpty(state_.viewport) ? D3D12_VIEWPORT{.Width = 1, .Height = 1} : state_.viewport;
  // The origin moves to the bottom edge: top 0 and height 720 become y = 720 and height -720.
  // Depths are limited to 0 to 1, the range that Vulkan accepts without an extension.
  const VkViewport flipped = {
      viewport.TopLeftX, viewport.TopLeftY + viewport.Height, viewport.Width,
      -viewport.Height,  Saturate(viewport.MinDepth),         Saturate(viewport.MaxDepth)};
  vk_.CmdSetViewport(commands(), 0, 1, &flipped);
}

bool CommandList::ApplyTopology() {
  const std::optional<VkPrimitiveTopology> topology = ToTopology(state_.topology);
  if (!topology) return Fail("a draw with this primitive topology");
  // Core Vulkan allows primitive restart only for strips and fans, so a pipeline with a strip cut
  // must not turn it on for a list.
  const bool is_strip = topology == VK_PRIMITIVE_TOPOLOGY_LINE_STRIP ||
                        topology == VK_PRIMITIVE_TOPOLOGY_TRIANGLE_STRIP;
  vk_.CmdSetPrimitiveTopology(commands(), *topology);
  vk_.CmdSetPrimitiveRestartEnable(commands(),
                                   is_strip && state_.pipeline->draw_info().has_strip_cut);
  return true;
}

void CommandList::ApplyVertexBuffers() {
  // Visits the set bits from the lowest up, as slots & (slots - 1) removes the lowest one. A mask
  // of 0b101 binds slot 0, then slot 2.
  for (u32 slots = state_.pipeline->draw_info().vertex_buffer_mask; slots; slots &= slots - 1) {
    const u32 slot = std::countr_zero(slots);
    const D3D12_VERTEX_BUFFER_VIEW& view = state_.vertex_buffers[slot];
    const VkDescriptorBufferInfo range =
        device().addresses().Find(view.BufferLocation, view.SizeInBytes);
    const VkDeviceSize stride = view.StrideInBytes;
    // Without the view's size, as for index buffers: lavapipe leaks 536 bytes for every command
    // buffer that binds one.
    vk_.CmdBindVertexBuffers2(commands(), slot, 1, &range.buffer, &range.offset, nullptr, &stride);
  }
}

bool CommandList::ApplyIndexBuffer() {
  // Draws without indices may have come in between, so the bit can be older than the latest state
  // changes.
  if (!(state_.changed & kIndexBuffer)) return true;
  state_.changed &= ~kIndexBuffer;
  const D3D12_INDEX_BUFFER_VIEW& view = state_.index_buffer;
  const VkDescriptorBufferInfo range =
      device().addresses().Find(view.BufferLocation, view.SizeInBytes);
  if (!range.buffer) return Fail("an indexed draw without an index buffer");
  // Any format other than R16_UINT is read as 32-bit indices.
  vk_.CmdBindIndexBuffer(
      commands(), range.buffer, range.offset,
      view.Format == DXGI_FORMAT_R16_UINT ? VK_INDEX_TYPE_UINT16 : VK_INDEX_TYPE_UINT32);
  return true;
}

void CommandList::ClearRenderTargetView(D3D12_CPU_DESCRIPTOR_HANDLE handle, const float color[4],
                                        u32 rect_count, const D3D12_RECT* rects) {
  // can_record is tested first, so a closed or failed list touches neither the allocator nor the
  // descriptor. A descriptor without a view makes the clear do nothing.
  const View* view = can_record() ? allocator_->Retain(Descriptor::At(handle).view) : nullptr;
  if (!view) return;
  // If this target is already the only attachment of the open scope, the clear joins it and no
  // barrier is needed.
  EnterScope({.colors = {view}, .color_count = 1, .samples = view->samples}, view->extent);
  Clear(*view, {VK_IMAGE_ASPECT_COLOR_BIT, 0, {.color = ToClearColor(color, view->format.kind)}},
        {rects, rect_count});
}

void CommandList::ClearDepthStencilView(D3D12_CPU_DESCRIPTOR_HANDLE handle, D3D12_CLEAR_FLAGS flags,
                                        float depth, u8 stencil, u32 rect_count,
                                        const D3D12_RECT* rects) {
  const View* view = can_record() ? allocator_->Retain(Descriptor::At(handle).view) : nullptr;
  if (!view) return;
  // Aspects that the format lacks are dropped, so a stencil clear of a depth-only view returns
  // without opening a scope.
  const VkImageAspectFlags aspects =
      view->format.aspects() &
      ((flags & D3D12_CLEAR_FLAG_DEPTH ? VK_IMAGE_ASPECT_DEPTH_BIT : 0) |
       (flags & D3D12_CLEAR_FLAG_STENCIL ? VK_IMAGE_ASPECT_STENCIL_BIT : 0));
  if (!aspects) return;
  depth = Saturate(depth);
  // The image stores floats in place of 24-bit integers, so the clear value is rounded to a step
  // that real D24 could hold.
  if (view->format.is_emulated_d24) depth = RoundDepthToUnorm24(depth);
  EnterScope({.depth = view, .samples = view->samples}, view->extent);
  Clear(*view, {aspects, 0, {.depthStencil = {depth, stencil}}}, {rects, rect_count});
}

void CommandList::Clear(const View& view, const VkClearAttachment& clear,
                        std::span<const D3D12_RECT> rects) {
  // The next draw may need other attachments.
  state_.changed |= kTargets;
  // Stands in for an empty list of rectangles, and Clip cuts it down to the size of the view.
  const D3D12_RECT whole = {0, 0, INT32_MAX, INT32_MAX};
  for (const D3D12_RECT& rect : rects.empty() ? std::span(&whole, 1) : rects) {
    const VkClearRect area = {Clip(rect, view.extent), 0, 1};
    // Vulkan does not allow a clear rectangle of zero width or height, which is what Clip leaves
    // of one outside the view.
    if (area.rect.extent.width && area.rect.extent.height)
      vk_.CmdClearAttachments(commands(), 1, &clear, 1, &area);
  }
}

}  // namespace qel::d3d12_vulkan
