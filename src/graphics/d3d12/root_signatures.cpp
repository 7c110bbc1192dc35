/*
 * Builds the root signatures of draws and compute passes, and assigns the parameter indices that
 * the code setting root arguments has to use as well. RootLayout decides which parameter is where,
 * and Create turns a layout into a signature through RootSignatureBuilder, which drops the
 * parameters a layout lacks. Bindless draws use two signatures made in Initialize, one for each
 * tessellation state. Bindful ones are made on first use and cached by their binding counts.
 */
#include "graphics/d3d12/root_signatures.h"

#include <qel/logging.h>
#include <qel/ui/d3d12/d3d12_util.h>

#include <deque>
#include <utility>
#include <vector>

#include "graphics/d3d12/descriptor_handles.h"
#include "graphics/d3d12/shader.h"
#include "graphics/pipeline/shader/dxbc/bindings.h"

namespace qel::graphics::d3d12 {
namespace {

using std::to_underlying;
using Ranges = std::vector<D3D12_DESCRIPTOR_RANGE>;

constexpr u32 kUnbounded = 0xFFFFFFFF;
constexpr auto kSrv = D3D12_DESCRIPTOR_RANGE_TYPE_SRV;
constexpr auto kUav = D3D12_DESCRIPTOR_RANGE_TYPE_UAV;
constexpr auto kSampler = D3D12_DESCRIPTOR_RANGE_TYPE_SAMPLER;

class RootSignatureBuilder {
 public:
  // Each parameter below the count should be set before Create: one left out stays zeroed, which
  // Direct3D takes for a descriptor table without ranges.
  explicit RootSignatureBuilder(std::size_t parameter_count) : parameters_(parameter_count) {}

  void SetConstants(u32 parameter, u32 count) {
    parameters_[parameter] = ui::d3d12::util::RootConstants(0, count);
  }

  // Both ignore a parameter that the layout does not have.
  void SetConstantBuffer(u32 parameter, CbufferRegister buffer,
                         D3D12_SHADER_VISIBILITY visibility = D3D12_SHADER_VISIBILITY_ALL) {
    if (parameter == RootLayout::kAbsent) return;
    parameters_[parameter] = ui::d3d12::util::RootCBV(to_underlying(buffer), visibility);
  }
  void SetTable(u32 parameter, Ranges ranges,
                D3D12_SHADER_VISIBILITY visibility = D3D12_SHADER_VISIBILITY_ALL) {
    if (parameter == RootLayout::kAbsent) return;
    // The parameter points into the stored ranges. A deque does not move its elements when it
    // grows at the end, so earlier pointers hold until the builder is destroyed.
    const Ranges& kept = tables_.emplace_back(std::move(ranges));
    parameters_[parameter] = {.ParameterType = D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE,
                              .DescriptorTable = {static_cast<u32>(kept.size()), kept.data()},
                              .ShaderVisibility = visibility};
  }

  ComPtr<ID3D12RootSignature> Create(const ui::d3d12::D3D12Provider& provider,
                                     const D3D12_STATIC_SAMPLER_DESC* sampler = nullptr) const {
    return ui::d3d12::util::CreateRootSignature(
        provider, {static_cast<u32>(parameters_.size()), parameters_.data(), sampler ? 1u : 0u,
                   sampler, D3D12_ROOT_SIGNATURE_FLAG_NONE});
  }

 private:
  std::vector<D3D12_ROOT_PARAMETER> parameters_;
  std::deque<Ranges> tables_;
};

// The offset counts from the start of the table: 2 behind the shared memory views, or the view's
// own slot when the table is the whole heap.
D3D12_DESCRIPTOR_RANGE EdramRange(u32 offset) {
  return {kUav, 1, to_underlying(UavRegister::kEdram), 0, offset};
}

}  // namespace

BindingCounts BindingCounts::Of(const D3D12Shader* shader) {
  if (!shader) return {};
  return {static_cast<u32>(shader->GetTextureBindingsAfterTranslation().size()),
          static_cast<u32>(shader->GetSamplerBindingsAfterTranslation().size())};
}

// Indices 0 to 2 are left to the fetch constants and the two float constant buffers, which keep
// their default places. The descriptor indices are at 4 for the vertex stage and 3 for the pixel
// stage.
RootLayout RootLayout::Bindless() {
  return {.system_constants = 5,
          .bool_loop_constants = 6,
          .shared_memory = 7,
          .descriptor_indices = {4, 3},
          .sampler_heap = 8,
          .view_heap = 9,
          .parameter_count = 10};
}

RootLayout RootLayout::Bindful(const StageBindingCounts& counts) {
  RootLayout layout{
      .system_constants = 3, .bool_loop_constants = 4, .shared_memory = 5, .parameter_count = 6};
  // Tables are numbered from 6, and an empty one takes no index. With 2 textures and 1 sampler in
  // the pixel stage and 1 texture in the vertex stage, they get 6, 7 and 8, and the count ends at
  // 9.
  for (const ShaderStage stage : {kPixelStage, kVertexStage}) {
    if (counts[stage].textures) layout.textures[stage] = layout.parameter_count++;
    if (counts[stage].samplers) layout.samplers[stage] = layout.parameter_count++;
  }
  return layout;
}

RootSignatures::RootSignatures(const ui::d3d12::D3D12Provider& provider, bool bindless,
                               bool pixel_shader_interlock)
    : provider_(provider), bindless_(bindless), pixel_shader_interlock_(pixel_shader_interlock) {}

bool RootSignatures::Initialize() {
  if (!bindless_) return true;
  for (const bool tessellated : {false, true}) {
    // The bindless layout ignores the binding counts, so empty ones will do.
    bindless_signatures_[tessellated] = Create({}, tessellated);
    if (!bindless_signatures_[tessellated]) {
      QEL_LOG_ERROR(log::gpu,
                    "Failed to create the global root signature for bindless resources, the "
                    "version for use {} tessellation",
                    tessellated ? "with" : "without");
      return false;
    }
  }
  return true;
}

ID3D12RootSignature* RootSignatures::GetRootSignature(const D3D12Shader& vertex_shader,
                                                      const D3D12Shader* pixel_shader,
                                                      bool tessellated) {
  // Not checked for null here: Initialize has to have succeeded.
  if (bindless_) return bindless_signatures_[tessellated].Get();

  const BindingCounts vertex = BindingCounts::Of(&vertex_shader);
  const BindingCounts pixel = BindingCounts::Of(pixel_shader);
  static_assert(kMaxTextureBindings < 1 << 8 && kMaxSamplerBindings < 1 << 7);
  // Bits 0 to 7 are pixel textures, 8 to 14 pixel samplers, 15 to 22 vertex textures, 23 to 29
  // vertex samplers, and bit 30 is tessellation. The assertion keeps a count from spilling into
  // its neighbor. Two pixel textures, one pixel sampler and one vertex texture give 2 + 256 +
  // 32768 = 33026.
  const u32 key = pixel.textures | pixel.samplers << 8 | vertex.textures << 15 |
                  vertex.samplers << 23 | u32{tessellated} << 30;

  // A failed creation leaves a null entry, so the next draw with this key tries again. The map
  // keeps ownership, and the caller gets a plain pointer.
  ComPtr<ID3D12RootSignature>& signature = bindful_signatures_[key];
  if (!signature) signature = Create({vertex, pixel}, tessellated);
  if (!signature) {
    QEL_LOG_ERROR(log::gpu,
                  "Failed to create a root signature with {} pixel textures, {} pixel samplers, {} "
                  "vertex textures and {} vertex samplers",
                  pixel.textures, pixel.samplers, vertex.textures, vertex.samplers);
  }
  return signature.Get();
}

ComPtr<ID3D12RootSignature> RootSignatures::Create(const StageBindingCounts& counts,
                                                   bool tessellated) const {
  const RootLayout layout = bindless_ ? RootLayout::Bindless() : RootLayout::Bindful(counts);
  RootSignatureBuilder builder(layout.parameter_count);
  builder.SetConstantBuffer(layout.fetch_constants, CbufferRegister::kFetchConstants);
  builder.SetConstantBuffer(layout.system_constants, CbufferRegister::kSystemConstants);
  builder.SetConstantBuffer(layout.bool_loop_constants, CbufferRegister::kBoolLoopConstants);

  for (const ShaderStage stage : {kVertexStage, kPixelStage}) {
    // With tessellation the guest's vertex shader runs as the domain shader, so its parameters
    // have to be visible there.
    const auto visibility = stage == kPixelStage ? D3D12_SHADER_VISIBILITY_PIXEL
                            : tessellated        ? D3D12_SHADER_VISIBILITY_DOMAIN
                                                 : D3D12_SHADER_VISIBILITY_VERTEX;
    builder.SetConstantBuffer(layout.float_constants[stage], CbufferRegister::kFloatConstants,
                              visibility);
    builder.SetConstantBuffer(layout.descriptor_indices[stage], CbufferRegister::kDescriptorIndices,
                              visibility);
    builder.SetTable(
        layout.textures[stage],
        {{kSrv, counts[stage].textures, to_underlying(SrvMainRegister::kBindfulTexturesStart)}},
        visibility);
    builder.SetTable(layout.samplers[stage], {{kSampler, counts[stage].samplers}}, visibility);
  }

  Ranges shared_memory = {{kSrv, 1, to_underlying(SrvMainRegister::kSharedMemory), 0, 0},
                          {kUav, 1, to_underlying(UavRegister::kSharedMemory), 0, 1}};
  // In bindful mode the EDRAM view travels with the shared memory table; in bindless mode it is
  // part of the view heap table below.
  if (pixel_shader_interlock_ && !bindless_) shared_memory.push_back(EdramRange(2));
  builder.SetTable(layout.shared_memory, std::move(shared_memory));

  Ranges view_heap;
  if (pixel_shader_interlock_)
    view_heap.push_back(EdramRange(to_underlying(SystemBindlessView::kEdramR32UintUAV)));
  for (const SrvSpace space : {SrvSpace::kBindlessTextures2D, SrvSpace::kBindlessTextures3D,
                               SrvSpace::kBindlessTexturesCube}) {
    // The three ranges cover the same descriptors in different register spaces, so one index can
    // be read as a 2D, 3D or cube texture. The explicit offset is required, since nothing can be
    // appended after an unbounded range.
    view_heap.push_back({kSrv, kUnbounded, 0, to_underlying(space), kBindlessTextureRangeStart});
  }
  // A bindful layout has neither of these two tables, and the builder then ignores the calls.
  builder.SetTable(layout.view_heap, std::move(view_heap));
  builder.SetTable(layout.sampler_heap, {{kSampler, kUnbounded}});
  return builder.Create(provider_);
}

ComPtr<ID3D12RootSignature> CreateComputeRootSignature(
    const ui::d3d12::D3D12Provider& provider, u32 constant_count,
    std::initializer_list<SingleViewTable> tables, const D3D12_STATIC_SAMPLER_DESC* sampler) {
  // Parameter 0 holds the constants and the tables follow in the order given, one view each: two
  // tables become parameters 1 and 2 of three.
  RootSignatureBuilder builder(1 + tables.size());
  builder.SetConstants(0, constant_count);
  u32 parameter = 1;
  for (const SingleViewTable& table : tables)
    builder.SetTable(parameter++, {{table.type, 1, table.shader_register}});
  return builder.Create(provider, sampler);
}

}  // namespace qel::graphics::d3d12
