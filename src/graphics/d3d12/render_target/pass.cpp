/*
 * Provides what the render target passes share: pipeline creation, rectangle scaling,
 * shader-visible copies of views and filtering of root arguments. A pass adds its views to
 * PassViews, commits them, and then looks up GPU handles with the same keys it added.
 * RootArguments compares each new value with the last one it recorded and passes on only the
 * differences.
 */
#include "graphics/d3d12/render_target/pass.h"

#include <qel/logging.h>
#include <qel/ui/d3d12/d3d12_util.h>

#include <algorithm>
#include <string>

#include "graphics/d3d12/command_processor.h"

namespace qel::graphics::d3d12 {

namespace util = ui::d3d12::util;

ComPtr<ID3D12RootSignature> PassContext::CreateRootSignature(
    std::span<const D3D12_ROOT_PARAMETER> parameters, D3D12_ROOT_SIGNATURE_FLAGS flags) const {
  return util::CreateRootSignature(command_processor.provider(),
                                   {.NumParameters = static_cast<u32>(parameters.size()),
                                    .pParameters = parameters.data(),
                                    .Flags = flags});
}

ComPtr<ID3D12PipelineState> PassContext::CreateComputePipeline(ID3D12RootSignature* root_signature,
                                                               std::span<const u32> shader,
                                                               std::string_view name) const {
  // The shader is a span of 32-bit words but its length is passed in bytes, so 100 words become
  // 400.
  ComPtr<ID3D12PipelineState> pipeline = util::CreateComputePipeline(
      command_processor.device(), shader.data(), shader.size_bytes(), root_signature);
  if (pipeline) SetDebugName(*pipeline, name);
  return pipeline;
}

// Fields not named here are zero, including the color write masks, so a caller that adds a target
// must also enable its writes. The description points into the shader spans, which must stay alive
// until the pipeline is created.
D3D12_GRAPHICS_PIPELINE_STATE_DESC PassContext::DescribeFillPipeline(
    ID3D12RootSignature* root_signature, std::span<const u32> vertex_shader,
    std::span<const u32> pixel_shader, xenos::MsaaSamples msaa) const {
  // The mask and the count must come from the same `msaa`. Emulated 2x gives a count of 4 with
  // mask 0b1001, so a draw touches samples 0 and 3 alone.
  return {.pRootSignature = root_signature,
          .VS = util::Bytecode(vertex_shader),
          .PS = util::Bytecode(pixel_shader),
          .SampleMask = options.host_sample_mask(msaa),
          .RasterizerState = {.FillMode = D3D12_FILL_MODE_SOLID,
                              .CullMode = D3D12_CULL_MODE_NONE,
                              .DepthClipEnable = true},
          .PrimitiveTopologyType = D3D12_PRIMITIVE_TOPOLOGY_TYPE_TRIANGLE,
          .SampleDesc = {.Count = options.host_sample_count(msaa)}};
}

ComPtr<ID3D12PipelineState> PassContext::CreateGraphicsPipeline(
    const D3D12_GRAPHICS_PIPELINE_STATE_DESC& desc) const {
  ComPtr<ID3D12PipelineState> pipeline;
  command_processor.device()->CreateGraphicsPipelineState(&desc, IID_PPV_ARGS(&pipeline));
  return pipeline;
}

// Scales the edges rather than the size, so neighbouring rectangles still meet. With x 80, width
// 40 and scale 3, left is 240 and right is 360.
D3D12_RECT PassContext::ToHostRect(const PixelRect& rect) const {
  return {.left = static_cast<i32>(rect.x * options.scale_x),
          .top = static_cast<i32>(rect.y * options.scale_y),
          .right = static_cast<i32>((rect.x + rect.width) * options.scale_x),
          .bottom = static_cast<i32>((rect.y + rect.height) * options.scale_y)};
}

void PassContext::Dispatch(u32 groups_x, u32 groups_y) const {
  // Transitions only queue their barriers. They have to reach the list before the dispatch, or the
  // shader would run with resources still in their earlier states.
  command_processor.SubmitBarriers();
  command_processor.deferred_command_list().Dispatch(groups_x, groups_y, 1);
}

bool CheckCreated(const ComPtr<ID3D12Object>& object, std::string_view what) {
  if (!object) QEL_LOG_ERROR(log::gpu, "D3D12RenderTargetCache: Failed to create {}", what);
  return static_cast<bool>(object);
}

void SetDebugName(ID3D12Object& object, std::string_view name) {
  // Each char becomes one UTF-16 unit, which is correct for ASCII names only. The temporary string
  // also supplies the terminator that a string_view may lack.
  object.SetName(std::u16string(name.begin(), name.end()).c_str());
}

void PassViews::Add(D3D12_CPU_DESCRIPTOR_HANDLE view) {
  if (std::ranges::find(sources_, view.ptr) == sources_.end()) sources_.push_back(view.ptr);
}

void PassViews::Add(EdramView view) {
  // Bindless mode finds these views in the system descriptors instead, and the lookup below
  // branches on the same flag.
  if (!context_.bindless_resources_used) Add(context_.edram.view(view));
}

// The copies keep the order of the sources, with the extras behind them. With 2 sources and 3
// extras there are 5 copies, and extra(0) is copies_[2].
bool PassViews::Commit(u32 extra_count) {
  D3D12CommandProcessor& command_processor = context_.command_processor;
  copies_.resize(sources_.size() + extra_count);
  if (!command_processor.RequestOneUseSingleViewDescriptors(static_cast<u32>(copies_.size()),
                                                            copies_.data())) {
    return false;
  }
  for (std::size_t i = 0; i < sources_.size(); ++i) {
    command_processor.device()->CopyDescriptorsSimple(1, copies_[i].cpu, {sources_[i]},
                                                      D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV);
  }
  return true;
}

D3D12_GPU_DESCRIPTOR_HANDLE PassViews::operator[](D3D12_CPU_DESCRIPTOR_HANDLE view) const {
  // The position among the sources is also the position among the copies. The view must therefore
  // have been added before the last successful Commit, as an absent one would yield an index past
  // the sources.
  return copies_[std::ranges::find(sources_, view.ptr) - sources_.begin()].gpu;
}

D3D12_GPU_DESCRIPTOR_HANDLE PassViews::operator[](EdramView view) const {
  if (!context_.bindless_resources_used) return (*this)[context_.edram.view(view)];
  // This offset requires the system views from kEdramRawSRV onwards to follow the order of
  // EdramView.
  const u32 index = static_cast<u32>(SystemBindlessView::kEdramRawSRV) + static_cast<u32>(view);
  return context_.command_processor
      .GetSystemBindlessViewHandlePair(static_cast<SystemBindlessView>(index))
      .gpu;
}

void RootArguments::SetSignature(ID3D12RootSignature* root_signature) {
  if (std::exchange(root_signature_, root_signature) == root_signature) return;
  // A new signature invalidates the bound arguments. Emptying the cache makes the next set of
  // every parameter reach the list, even if its value is the same as before.
  values_ = {};
  if (pipeline_ == Pipeline::kGraphics) {
    command_processor_.SetExternalGraphicsRootSignature(root_signature);
  } else {
    command_processor_.deferred_command_list().SetComputeRootSignature(root_signature);
  }
}

void RootArguments::SetTable(u32 parameter, D3D12_GPU_DESCRIPTOR_HANDLE table) {
  // An empty slot equals no value, so the first set is always recorded. `parameter` must be below
  // 8, the size of the cache.
  if (std::exchange(values_[parameter], table.ptr) == table.ptr) return;
  DeferredCommandList& list = command_processor_.deferred_command_list();
  if (pipeline_ == Pipeline::kGraphics) {
    list.SetGraphicsRootDescriptorTable(parameter, table);
  } else {
    list.SetComputeRootDescriptorTable(parameter, table);
  }
}

// Values are compared as bits, as SetConstant casts them first: 1.0f arrives as 0x3F800000, and
// 0.0f and -0.0f count as different.
void RootArguments::SetWord(u32 parameter, u32 value) {
  if (std::exchange(values_[parameter], value) == value) return;
  DeferredCommandList& list = command_processor_.deferred_command_list();
  if (pipeline_ == Pipeline::kGraphics) {
    list.SetGraphicsRoot32BitConstants(parameter, 1, &value, 0);
  } else {
    list.SetComputeRoot32BitConstants(parameter, 1, &value, 0);
  }
}

}  // namespace qel::graphics::d3d12
