/*
 * Carries one guest draw from register state to commands in the deferred list. IssueDraw passes a
 * GuestDraw through a fixed row of steps, and later steps read what earlier ones stored in it:
 * shaders, processed primitives, depth and color state, pipeline, texture mask. The shaders are
 * chosen before a submission is opened, so a draw without effect can end without one. Render
 * targets come before the pipeline, and the pipeline before textures, constants and bindings,
 * because each needs results of the one before. A draw that exports memory is recorded through
 * RecordMemExport, which requests the written ranges around RecordDraw and marks them afterwards.
 */
#include <qel/logging.h>
#include <qel/perf/counter.h>

#include <bit>
#include <utility>

#include "graphics/d3d12/command_processor.h"
#include "graphics/d3d12/constant_buffers.h"
#include "graphics/d3d12/draw_drop_log.h"
#include "graphics/d3d12/flags.h"
#include "graphics/d3d12/occlusion_queries.h"
#include "graphics/d3d12/pipeline/modifications.h"
#include "graphics/d3d12/pipeline/pipeline_cache.h"
#include "graphics/d3d12/primitive_processor.h"
#include "graphics/d3d12/readback.h"
#include "graphics/d3d12/render_target/render_target_cache.h"
#include "graphics/d3d12/resource_bindings.h"
#include "graphics/d3d12/shared_memory.h"
#include "graphics/d3d12/system_constants.h"
#include "graphics/d3d12/texture/texture_cache.h"
#include "graphics/d3d12/vertex_buffer_residency.h"
#include "graphics/flags.h"

namespace qel::graphics::d3d12 {
namespace {

using xenos::PrimitiveType;

// What every Vulkan device allows. The vertex shader makes up for a larger guest viewport.
constexpr u32 kMaxViewportExtent = 16384;

// Chooses how many control points the input assembler gathers for one patch. Lists bring their
// corners, so a triangle takes 3 and a quad 4. The patch types take 1, or in adaptive mode one for
// each edge, again 3 or 4.
D3D_PRIMITIVE_TOPOLOGY GetPatchTopology(const PrimitiveProcessingResult& primitives) {
  // A patch has one index, or in adaptive mode the tessellation factor of each edge.
  const bool adaptive = primitives.tessellation_mode == xenos::TessellationMode::kAdaptive;
  switch (primitives.host_primitive_type) {
    case PrimitiveType::kTriangleList:
      return D3D_PRIMITIVE_TOPOLOGY_3_CONTROL_POINT_PATCHLIST;
    case PrimitiveType::kQuadList:
      return D3D_PRIMITIVE_TOPOLOGY_4_CONTROL_POINT_PATCHLIST;
    case PrimitiveType::kTrianglePatch:
      return adaptive ? D3D_PRIMITIVE_TOPOLOGY_3_CONTROL_POINT_PATCHLIST
                      : D3D_PRIMITIVE_TOPOLOGY_1_CONTROL_POINT_PATCHLIST;
    case PrimitiveType::kQuadPatch:
      return adaptive ? D3D_PRIMITIVE_TOPOLOGY_4_CONTROL_POINT_PATCHLIST
                      : D3D_PRIMITIVE_TOPOLOGY_1_CONTROL_POINT_PATCHLIST;
    default:
      // RecordDraw takes undefined as an unsupported type, logs it and fails the draw.
      return D3D_PRIMITIVE_TOPOLOGY_UNDEFINED;
  }
}

// Maps the type that the primitive processor settled on, not the guest's own. Tessellated draws
// need patch lists, so they branch off first: a triangle list is a different topology there.
D3D_PRIMITIVE_TOPOLOGY GetTopology(const PrimitiveProcessingResult& primitives) {
  if (primitives.IsTessellated()) return GetPatchTopology(primitives);
  switch (primitives.host_primitive_type) {
    case PrimitiveType::kPointList:
      return D3D_PRIMITIVE_TOPOLOGY_POINTLIST;
    case PrimitiveType::kLineList:
      return D3D_PRIMITIVE_TOPOLOGY_LINELIST;
    case PrimitiveType::kLineStrip:
      return D3D_PRIMITIVE_TOPOLOGY_LINESTRIP;
    case PrimitiveType::kTriangleList:
    // The triangle list passes on three vertices at a time, the number that a guest rectangle has.
    case PrimitiveType::kRectangleList:
      return D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST;
    case PrimitiveType::kTriangleStrip:
      return D3D_PRIMITIVE_TOPOLOGY_TRIANGLESTRIP;
    // Direct3D 12 has no quad list. A line list with adjacency also takes four vertices per
    // primitive, so 8 vertices arrive as two groups of 4.
    case PrimitiveType::kQuadList:
      return D3D_PRIMITIVE_TOPOLOGY_LINELIST_ADJ;
    default:
      return D3D_PRIMITIVE_TOPOLOGY_UNDEFINED;
  }
}

// A null shader exports nothing, so callers can pass the pixel shader without checking it first.
bool ExportsMemory(const Shader* shader) { return shader && shader->memexport_eM_written(); }

}  // namespace

// One draw, filled in as it goes through the steps of IssueDraw.
struct D3D12CommandProcessor::GuestDraw {
  // Logs why the draw ends here and returns `result`.
  bool Drop(const char* reason, bool result) const {
    LogDrawDrop(reason, vertex_shader, pixel_shader, primitive_type, index_count);
    return result;
  }

  PrimitiveType primitive_type;
  u32 index_count;

  D3D12Shader* vertex_shader;
  D3D12Shader* pixel_shader;  // null unless the draw needs it
  // Both are set by SelectShaders from the registers. A draw that does not rasterize only gets
  // past that step if its vertex shader exports memory.
  bool polygonal;
  bool rasterizes;
  // True if either of the remaining shaders exports. It decides the state of the shared memory,
  // the bindings and the way in which the index buffer is supplied.
  bool exports_memory;

  PrimitiveProcessingResult primitives;
  reg::RB_DEPTHCONTROL depth_control;
  // Stays 0 without a pixel shader, so such a draw writes no color.
  u32 color_mask;
  HostBlending blending;
  // Not null once SelectPipeline has succeeded.
  const Pipeline* pipeline;
  // Bit n stands for texture n, for both stages together.
  u32 used_texture_mask;

  // Counted in indices, not bytes. It stays 0 unless the index buffer view covers the whole shared
  // memory.
  u32 start_index;
  // Held from BindIndexBuffer until the end of RecordDraw, and null when no copy of the indices
  // was needed.
  ID3D12Resource* scratch_indices;
};

// A draw may end at several points after BeginSubmission. The submission is then left open for the
// commands that follow, so an early return needs no cleanup here.
bool D3D12CommandProcessor::IssueDraw(PrimitiveType primitive_type, u32 index_count,
                                      const IndexBufferInfo* index_buffer_info,
                                      bool major_mode_explicit) {
  const RegisterFile& regs = *register_file_;
  // In copy mode the guest's draw is a resolve, so it leaves before anything is set up for
  // drawing.
  if (regs.Get<reg::RB_MODECONTROL>().edram_mode == xenos::EdramMode::kCopy) return IssueCopy();

  // The members not named here are zeroed or default-initialized. Later steps count on this for
  // the color mask, the start index and the scratch buffer, which they set only in some cases.
  GuestDraw draw{primitive_type, index_count};
  if (const auto result = SelectShaders(draw)) return *result;
  occlusion_queries_->ReserveHostQuery();
  if (!BeginSubmission(true)) return false;
  if (!primitive_processor_->Process(draw.primitives))
    return draw.Drop("primitive processing failed", false);
  if (!draw.primitives.host_draw_vertex_count) return draw.Drop("0 host vertices", true);
  // This is only a note, and the draw goes on. As draw.pixel_shader is null by now, the log is
  // given the active shader instead, to show which one was left out.
  if (!draw.pixel_shader) {
    LogDrawDrop("(not dropped) no pixel shader: depth-only or PS not needed", draw.vertex_shader,
                active_pixel_shader(), primitive_type, index_count);
  }

  // Both caches record passes of their own, so they come before any state of the draw is set.
  draw.depth_control = draw_util::GetNormalizedDepthControl(regs);
  // The mask is narrowed to the targets that the shader writes, which needs the analysis done in
  // SelectShaders.
  if (draw.pixel_shader)
    draw.color_mask =
        draw_util::GetNormalizedColorMask(regs, draw.pixel_shader->color_targets_written());
  draw_util::DropTargetsAtSameBase(regs, draw.color_mask, draw.depth_control);
  // From here on the depth control and color mask are final: the targets, the blending, the
  // pipeline and the constants must all be built from the same values.
  if (!render_target_cache_->Update(draw.rasterizes, draw.depth_control, draw.color_mask,
                                    *draw.vertex_shader)) {
    return draw.Drop("render target update failed", false);
  }
  draw.blending = GetHostBlending(regs, render_target_cache_->options(), draw.color_mask);
  // Has to follow the render target update, because on the RTV path the pipeline takes over the
  // targets and formats that this update has bound.
  if (!SelectPipeline(draw)) return draw.Drop("pipeline configure failed", false);
  Log8BitTextureFetches(regs, draw.used_texture_mask, draw.vertex_shader, draw.pixel_shader);
  // SelectPipeline has just filled in the mask. The request must also precede
  // UpdateSystemConstants, which reads the signs and scaling of these textures.
  texture_cache_->RequestTextures(draw.used_texture_mask);

  state_.SetPipelineHandle(&draw.pipeline->state);
  // This refers to the cached viewport_ member, so it holds only until GetHostViewport is next
  // called.
  const draw_util::ViewportInfo& viewport = GetHostViewport(draw);
  UpdateFixedFunctionState(draw, viewport);
  UpdateSystemConstants(draw, viewport);
  if (!UpdateBindings(draw) ||
      !vertex_buffers_->RequestForVertexShader(draw.vertex_shader->vertex_fetch_constants_used())) {
    return false;
  }
  if (draw.pixel_shader)
    vertex_buffers_->RequestForPixelShader(draw.pixel_shader->vertex_fetch_constants_used());
  return draw.exports_memory ? RecordMemExport(draw) : RecordDraw(draw);
}

// Settles which shaders take part before any GPU work is begun. An empty result means that the
// draw goes on, and only then are all the shader fields of the draw valid.
std::optional<bool> D3D12CommandProcessor::SelectShaders(GuestDraw& draw) {
  const RegisterFile& regs = *register_file_;
  draw.vertex_shader = static_cast<D3D12Shader*>(active_vertex_shader());
  draw.pixel_shader = static_cast<D3D12Shader*>(active_pixel_shader());
  if (!draw.vertex_shader) return draw.Drop("no vertex shader", false);
  // The analysis comes before the first question about the shader, which here is whether it
  // exports memory.
  pipeline_cache_->AnalyzeShaderUcode(*draw.vertex_shader);

  draw.polygonal = draw_util::IsPrimitivePolygonal(regs);
  draw.rasterizes = draw_util::IsRasterizationPotentiallyDone(regs, draw.polygonal);
  // Without rasterization, the only possible effect left is a memory export by the vertex shader.
  // A draw with neither is finished and counts as a success.
  if (!draw.rasterizes && !ExportsMemory(draw.vertex_shader)) {
    if (!regs.Get<reg::RB_SURFACE_INFO>().surface_pitch) return draw.Drop("surface pitch 0", true);
    // The result of Drop is passed over here, since the registers behind the decision are logged
    // after it.
    draw.Drop("rasterization disabled", true);
    LogRasterizationState(regs, draw.polygonal);
    return true;
  }

  // A pixel shader runs only for rasterized pixels and in the color and depth mode. Otherwise it
  // is removed here, so that no later step translates it or requests its textures.
  if (!draw.rasterizes ||
      regs.Get<reg::RB_MODECONTROL>().edram_mode != xenos::EdramMode::kColorDepth)
    draw.pixel_shader = nullptr;
  if (draw.pixel_shader) {
    pipeline_cache_->AnalyzeShaderUcode(*draw.pixel_shader);
    if (!draw_util::IsPixelShaderNeededWithRasterization(*draw.pixel_shader, regs))
      draw.pixel_shader = nullptr;
  }
  // Worked out last, so that the exports of a pixel shader removed above do not count.
  draw.exports_memory = ExportsMemory(draw.vertex_shader) || ExportsMemory(draw.pixel_shader);
  return std::nullopt;
}

// Collects the draw's state, picks the translation of each shader that suits it, and asks the
// cache for the pipeline. A false return leaves the texture mask at 0.
bool D3D12CommandProcessor::SelectPipeline(GuestDraw& draw) {
  const RegisterFile& regs = *register_file_;
  PipelineDrawState state{.primitives = &draw.primitives,
                          .polygonal = draw.polygonal,
                          .rasterizes = draw.rasterizes,
                          .normalized_depth_control = draw.depth_control,
                          .normalized_color_mask = draw.color_mask,
                          .blend_controls = draw.blending.controls};
  // Stays 0 without a pixel shader, so the vertex shader is then translated with no interpolators
  // to pass on.
  u32 interpolators = 0;
  if (draw.pixel_shader) {
    u32 param_gen;
    // Only what one stage writes and the other reads is kept: written 0b0111 and read 0b0101 give
    // 0b0101. Both translations must get this same mask for their interfaces to match, which is
    // why it is found before either. The call also fills in param_gen.
    interpolators =
        draw.vertex_shader->interpolators_written() &
        draw.pixel_shader->GetInterpolatorInputMask(regs.Get<reg::SQ_PROGRAM_CNTL>(),
                                                    regs.Get<reg::SQ_CONTEXT_MISC>(), &param_gen);
    state.pixel_shader = draw.pixel_shader->GetOrCreateTranslation(
        ComputePixelShaderModification(regs, *draw.pixel_shader, interpolators, param_gen,
                                       draw.depth_control, render_target_cache_->options())
            .value());
  }
  state.vertex_shader = draw.vertex_shader->GetOrCreateTranslation(
      ComputeVertexShaderModification(regs, *draw.vertex_shader,
                                      draw.primitives.host_vertex_shader_type, interpolators)
          .value());
  // Only this path binds host render targets. On the other, the fields keep their defaults.
  if (render_target_cache_->GetPath() == RenderTargetPath::kRtv) {
    state.bound_render_targets =
        render_target_cache_->GetLastUpdateBoundRenderTargets(state.render_target_formats.data());
  }

  draw.pipeline = pipeline_cache_->ConfigurePipeline(state);
  if (!draw.pipeline) return false;
  // The masks are results of translation, so they are read after the pipeline has been configured.
  draw.used_texture_mask =
      draw.vertex_shader->GetUsedTextureMaskAfterTranslation() |
      (draw.pixel_shader ? draw.pixel_shader->GetUsedTextureMaskAfterTranslation() : 0);
  return true;
}

// Computes the viewport only if something in the key differs from the last draw. A new register
// that influences GetHostViewportInfo must be added to the key, or draws would keep a stale
// viewport. The render target options influence it too but are not in the key, so a change of
// theirs goes unnoticed here.
const draw_util::ViewportInfo& D3D12CommandProcessor::GetHostViewport(const GuestDraw& draw) {
  const RegisterFile& regs = *register_file_;
  const RenderTargetOptions& options = render_target_cache_->options();
  const bool host_targets = options.path == RenderTargetPath::kRtv;
  const bool writes_depth = draw.pixel_shader && draw.pixel_shader->writes_depth();
  const bool float24 =
      regs.Get<reg::RB_DEPTH_INFO>().depth_format == xenos::DepthRenderTargetFormat::kD24FS8;
  // The last element packs two flags: a shader that writes depth gives 1, the float depth format
  // gives 2, and both together give 3.
  const std::array<u32, 13> key = {
      regs[reg::kPA_CL_CLIP_CNTL],          regs[reg::kPA_CL_VTE_CNTL],
      regs[reg::kPA_SU_SC_MODE_CNTL],       regs[reg::kPA_SU_VTX_CNTL],
      regs[reg::kPA_SC_WINDOW_OFFSET],      draw.depth_control.value,
      regs[reg::kPA_CL_VPORT_XSCALE],       regs[reg::kPA_CL_VPORT_XOFFSET],
      regs[reg::kPA_CL_VPORT_YSCALE],       regs[reg::kPA_CL_VPORT_YOFFSET],
      regs[reg::kPA_CL_VPORT_ZSCALE],       regs[reg::kPA_CL_VPORT_ZOFFSET],
      u32{writes_depth} | u32{float24} << 1};
  // An empty optional differs from every key, so the first draw always computes the viewport.
  if (key != viewport_key_) {
    viewport_key_ = key;
    draw_util::GetHostViewportInfo(regs, options.scale_x, options.scale_y,
                                   /*origin_bottom_left=*/true, kMaxViewportExtent,
                                   kMaxViewportExtent,
                                   /*allow_reverse_z=*/false, draw.depth_control,
                                   host_targets && options.use_depth_float24_convert_in_ps,
                                   host_targets, writes_depth, viewport_);
  }
  return viewport_;
}

void D3D12CommandProcessor::UpdateFixedFunctionState(const GuestDraw& draw,
                                                     const draw_util::ViewportInfo& viewport) {
  const RegisterFile& regs = *register_file_;
  const RenderTargetOptions& options = render_target_cache_->options();
  // The resolution scale was already given to GetHostViewportInfo, so the viewport is not
  // multiplied again. The scissor below does need it.
  state_.SetViewport({static_cast<float>(viewport.xy_offset[0]),
                      static_cast<float>(viewport.xy_offset[1]),
                      static_cast<float>(viewport.xy_extent[0]),
                      static_cast<float>(viewport.xy_extent[1]), viewport.z_min, viewport.z_max});
  draw_util::Scissor scissor;
  draw_util::GetScissor(regs, scissor);
  const auto scaled_x = [&](u32 x) {
    // The offset is added before scaling, so this yields edges rather than sizes. With offset 100,
    // extent 200 and scale 2, the left edge is 200 and the right edge 600.
    return static_cast<i32>((scissor.offset[0] + x) * options.scale_x);
  };
  const auto scaled_y = [&](u32 y) {
    return static_cast<i32>((scissor.offset[1] + y) * options.scale_y);
  };
  state_.SetScissorRect(
      {scaled_x(0), scaled_y(0), scaled_x(scissor.extent[0]), scaled_y(scissor.extent[1])});

  // With pixel shader interlock these two are system constants.
  if (options.path == RenderTargetPath::kRtv) {
    state_.SetBlendFactor(draw.blending.constant);
    state_.SetStencilReference(
        GetHostStencilRefMask(regs, draw.depth_control, draw.polygonal).reference);
  }
}

// Edits a copy of the current constants and hands it back whole. This must happen before
// UpdateBindings, which updates the constant buffers for the draw.
void D3D12CommandProcessor::UpdateSystemConstants(const GuestDraw& draw,
                                                  const draw_util::ViewportInfo& viewport) {
  SystemConstants constants = constant_buffers_->system_constants();
  UpdateSystemConstantValues(*register_file_, render_target_cache_->options(),
                             {draw.exports_memory, draw.polygonal, draw.primitives, viewport,
                              draw.depth_control, draw.color_mask, draw.blending},
                             constants);
  constants.textures_resolution_scaled = 0;
  // Visits the set bits from the lowest up, as used & (used - 1) clears the lowest one: 0b1010
  // gives textures 1 and 3. The scaling bits are rebuilt from 0, while the signs of unused
  // textures keep their old values.
  for (u32 used = draw.used_texture_mask; used; used &= used - 1) {
    const u32 index = std::countr_zero(used);
    // The signs are packed as one byte per texture, so the array is addressed in bytes whatever
    // its element type.
    reinterpret_cast<u8*>(constants.texture_swizzled_signs.data())[index] =
        texture_cache_->GetActiveTextureSwizzledSigns(index);
    constants.textures_resolution_scaled |=
        u32{texture_cache_->IsActiveTextureResolutionScaled(index)} << index;
  }
  constant_buffers_->SetSystemConstants(constants);
}

// The layout must describe the same parameters as the root signature of the pipeline. In bindless
// mode one layout serves all shaders, otherwise it follows from what the two shaders bind.
bool D3D12CommandProcessor::UpdateBindings(const GuestDraw& draw) {
  const StageShaders shaders = {draw.vertex_shader, draw.pixel_shader};
  const RootLayout layout = bindless_resources_used_
                                ? RootLayout::Bindless()
                                : RootLayout::Bindful({BindingCounts::Of(draw.vertex_shader),
                                                       BindingCounts::Of(draw.pixel_shader)});
  // Set before any root argument, because changing the root signature in Direct3D 12 invalidates
  // the arguments set so far.
  state_.SetRootSignature(draw.pipeline->runtime.root_signature);
  return constant_buffers_->Update(shaders, layout, state_) &&
         resource_bindings_->Update(shaders, layout, draw.exports_memory, state_);
}

void D3D12CommandProcessor::FindMemExportRanges(const GuestDraw& draw) {
  memexport_ranges_.clear();
  for (const Shader* shader : {draw.vertex_shader, draw.pixel_shader}) {
    if (ExportsMemory(shader))
      draw_util::AddMemExportRanges(*register_file_, *shader, memexport_ranges_);
  }
}

// A shader stores nothing to a stream that is empty or unknown.
bool D3D12CommandProcessor::RequestMemExportRanges() {
  for (const auto& [address_dwords, size] : memexport_ranges_) {
    // Addresses are kept in dwords and sizes in bytes, so only the address is multiplied: dword
    // 0x1000 is byte 0x4000. The first failure ends the draw, and an empty list succeeds.
    if (!shared_memory_->RequestRange(address_dwords * 4, size)) {
      QEL_LOG_ERROR(log::gpu,
                    "Failed to request memexport stream at 0x{:08X} (size {}) in the shared memory",
                    address_dwords * 4, size);
      return false;
    }
  }
  return true;
}

// Chooses where the indices are read from. It fails only when no scratch buffer can be had, so
// after a false return there is nothing to release.
bool D3D12CommandProcessor::BindIndexBuffer(GuestDraw& draw) {
  const PrimitiveProcessingResult& primitives = draw.primitives;
  const u32 index_size = xenos::IndexSize(primitives.host_index_format);
  const u32 guest_address = primitives.guest_index_base;
  D3D12_INDEX_BUFFER_VIEW view{0, primitives.host_draw_vertex_count * index_size,
                               index_size == 2 ? DXGI_FORMAT_R16_UINT : DXGI_FORMAT_R32_UINT};

  if (primitives.index_buffer_type == IndexBufferType::kHostConverted) {
    view.BufferLocation = primitive_processor_->GetConvertedIndexBufferGpuAddress(
        primitives.host_index_buffer_handle);
  } else if (primitives.index_buffer_type != IndexBufferType::kGuestDma) {
    view.BufferLocation =
        primitive_processor_->GetBuiltinIndexBufferGpuAddress(primitives.host_index_buffer_handle);
  } else if (draw.exports_memory) {
    // The shared memory cannot be an index buffer and a UAV at once.
    draw.scratch_indices =
        RequestScratchGPUBuffer(view.SizeInBytes, D3D12_RESOURCE_STATE_COPY_DEST);
    if (!draw.scratch_indices) return false;
    shared_memory_->UseAs(D3D12_RESOURCE_STATE_COPY_SOURCE);
    // The copy needs both buffers in their copy states, so the barriers are recorded now and not
    // with those of the draw.
    SubmitBarriers();
    commands_.CopyBufferRegion(draw.scratch_indices, 0, shared_memory_->buffer(), guest_address,
                               view.SizeInBytes);
    // Only queued here. RecordDraw submits it together with the shared memory's change to
    // unordered access.
    PushTransitionBarrier(draw.scratch_indices, D3D12_RESOURCE_STATE_COPY_DEST,
                          D3D12_RESOURCE_STATE_INDEX_BUFFER);
    view.BufferLocation = draw.scratch_indices->GetGPUVirtualAddress();
  } else if (FLAGS_d3d12_index_buffer_whole_shared_memory_storage_() &&
             guest_address % index_size == 0) {
    // The view is then the same for all such draws of one index size, and the position moves into
    // the start index: address 0x1002 with 2-byte indices gives 0x801. An address that is not a
    // multiple of the index size cannot be expressed this way and takes the branch below.
    view.BufferLocation = shared_memory_->gpu_address();
    view.SizeInBytes = SharedMemory::kBufferSize;
    draw.start_index = guest_address / index_size;
  } else {
    view.BufferLocation = shared_memory_->gpu_address() + guest_address;
  }
  state_.SetIndexBuffer(view);
  return true;
}

// Records the draw itself. The topology is checked before BindIndexBuffer, and nothing after that
// call may return early, or the scratch buffer would stay in use.
bool D3D12CommandProcessor::RecordDraw(GuestDraw& draw) {
  const PrimitiveProcessingResult& primitives = draw.primitives;
  const D3D_PRIMITIVE_TOPOLOGY topology = GetTopology(primitives);
  if (topology == D3D_PRIMITIVE_TOPOLOGY_UNDEFINED) {
    QEL_LOG_ERROR(log::gpu,
                  "Host {}primitive type {} returned by the primitive processor is not supported "
                  "by the Direct3D 12 command processor",
                  primitives.IsTessellated() ? "tessellated " : "",
                  std::to_underlying(primitives.host_primitive_type));
    return false;
  }
  state_.SetPrimitiveTopology(topology);
  const bool indexed = primitives.index_buffer_type != IndexBufferType::kNone;
  if (indexed && !BindIndexBuffer(draw)) return false;

  // Comes after BindIndexBuffer, which may have left the shared memory as a copy source. Unordered
  // access cannot be combined with the read states, so an exporting draw uses it alone.
  shared_memory_->UseAs(draw.exports_memory ? D3D12_RESOURCE_STATE_UNORDERED_ACCESS
                                            : D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE |
                                                  D3D12_RESOURCE_STATE_PIXEL_SHADER_RESOURCE |
                                                  D3D12_RESOURCE_STATE_INDEX_BUFFER);
  SubmitBarriers();
  // Resumed only here, where nothing can stop the draw any more.
  occlusion_queries_->Resume();

  SetDebugMarker("Draw of %u guest vertices", draw.index_count);
  perf::IncrementCounter(perf::CounterId::kDrawCalls);
  perf::IncrementCounter(perf::CounterId::kVerticesProcessed, primitives.host_draw_vertex_count);
  if (indexed) {
    commands_.DrawIndexedInstanced(primitives.host_draw_vertex_count, 1, draw.start_index, 0, 0);
  } else {
    commands_.DrawInstanced(primitives.host_draw_vertex_count, 1, 0, 0);
  }
  if (draw.scratch_indices)
    ReleaseScratchGPUBuffer(draw.scratch_indices, D3D12_RESOURCE_STATE_INDEX_BUFFER);
  return true;
}

// The ranges are found first, since the readback, the request and the marking all work from the
// same list.
bool D3D12CommandProcessor::RecordMemExport(GuestDraw& draw) {
  FindMemExportRanges(draw);
  // Read once, so that BeginMemExport and EndMemExport stay paired.
  const bool read_back = ResolveBackendFlagOverride(FLAGS_d3d12_readback_memexport_storage_());
  if (read_back) readback_->BeginMemExport(memexport_ranges_);
  const bool recorded = RequestMemExportRanges() && RecordDraw(draw);
  if (recorded) {
    // Done only for a recorded draw, since otherwise the GPU writes nothing to these ranges.
    shared_memory_->MarkUAVWritesCommitNeeded();
    for (const auto& [address_dwords, size] : memexport_ranges_)
      shared_memory_->RangeWrittenByGpu(address_dwords * 4, size);
  }
  if (read_back) {
    // Also called after a failure, with recorded telling the readback whether there is anything to
    // expect.
    readback_->EndMemExport(memexport_ranges_, recorded, FLAGS_readback_memexport_fast_storage_());
  }
  return recorded;
}

}  // namespace qel::graphics::d3d12
