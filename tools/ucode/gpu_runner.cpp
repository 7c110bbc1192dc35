/*
 * Runs a translated vertex shader on the GPU by drawing one point for each input vertex, and
 * returns the interpolators that the geometry shader stored. The constructor makes what lasts: the
 * root signature, a heap of three views and one command list, left open for recording. Run records
 * the bindings, the draw and a copy to a readback buffer, then submits the list and blocks until
 * the GPU is done. Because of that wait, the next run may release the old buffers, overwrite the
 * descriptors and record into the same list.
 */
#include "ucode/gpu_runner.h"

#include <qel/bits.h>
#include <qel/ui/d3d12/d3d12_util.h>

#include <cstring>
#include <stdexcept>

#include "graphics/pipeline/shader/dxbc/bindings.h"
#include "shaders/store_interpolators_geom.h"

namespace qel::ucode_tool {
namespace {

using namespace graphics;
namespace util = ui::d3d12::util;

// Root parameters 0 to 3 are b0 to b3; one table for each view follows.
constexpr u32 kConstantBufferCount = static_cast<u32>(CbufferRegister::kDescriptorIndices);
// A view's number is its slot in the descriptor heap, its entry in kViewRanges and, added to
// kConstantBufferCount, its root parameter.
enum View : u32 { kMemorySrv, kMemoryUav, kResultsUav, kViewCount };
constexpr D3D12_DESCRIPTOR_RANGE kViewRanges[kViewCount] = {
    {D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 1, static_cast<u32>(SrvMainRegister::kSharedMemory)},
    {D3D12_DESCRIPTOR_RANGE_TYPE_UAV, 1, static_cast<u32>(UavRegister::kSharedMemory)},
    {D3D12_DESCRIPTOR_RANGE_TYPE_UAV, 1, 2},
};

// BindViews describes the same bytes as kMaxInterpolators elements of four dwords for each vertex,
// so Interpolators must keep that layout.
constexpr u32 kResultsSize = ShaderInputs::kVertexCount * sizeof(Interpolators);

void Require(bool succeeded, const char* action) {
  if (!succeeded) throw std::runtime_error(fmt::format("the graphics layer cannot {}", action));
}

// Buffers are never unmapped: D3D12 lets one stay mapped until it is released.
void* Map(ID3D12Resource* buffer) {
  void* data = nullptr;
  Require(buffer->Map(0, nullptr, &data) == S_OK, "map a buffer");
  return data;
}

// Moves the constants that the shader uses to the front, in ascending order and without gaps. If
// it uses only constants 3 and 70, which are bit 3 of word 0 and bit 6 of word 1, they land in
// dwords 0 to 3 and 4 to 7.
std::vector<u32> PackFloatConstants(const Shader& shader, const RegisterFile& registers) {
  std::vector<u32> packed;
  for (u32 i = 0; i < ucode::kStageFloatConstantCount; ++i) {
    if (!((shader.float_constants_used()[i / 64] >> (i % 64)) & 1)) continue;
    const u32* constant = &registers[reg::kSHADER_CONSTANT_000_X + 4 * i];
    packed.insert(packed.end(), constant, constant + 4);
  }
  // Zeros fill the tail, so a shader without float constants still yields data; D3D12 cannot
  // create a buffer of zero bytes.
  packed.resize(4 * ucode::kStageFloatConstantCount);
  return packed;
}

}  // namespace

GpuRunner::GpuRunner() {
  std::vector<D3D12_ROOT_PARAMETER> parameters;
  // Register bN becomes root parameter N; BindConstants relies on this when it casts a
  // CbufferRegister to a parameter index.
  for (u32 i = 0; i < kConstantBufferCount; ++i) parameters.push_back(util::RootCBV(i));
  for (const auto& range : kViewRanges) parameters.push_back(util::RootTable(range));
  root_signature_ = util::CreateRootSignature(
      *provider_, {static_cast<u32>(parameters.size()), parameters.data()});
  Require(root_signature_.Get(), "create the root signature");

  const D3D12_DESCRIPTOR_HEAP_DESC heap = {D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV, kViewCount,
                                           D3D12_DESCRIPTOR_HEAP_FLAG_SHADER_VISIBLE};
  Require(device()->CreateDescriptorHeap(&heap, IID_PPV_ARGS(&view_heap_)) == S_OK,
          "create a descriptor heap");
  constexpr auto kDirect = D3D12_COMMAND_LIST_TYPE_DIRECT;
  // D3D12 creates a command list open for recording, so the first run needs no reset.
  Require(device()->CreateCommandAllocator(kDirect, IID_PPV_ARGS(&allocator_)) == S_OK &&
              device()->CreateCommandList(0, kDirect, allocator_.Get(), nullptr,
                                          IID_PPV_ARGS(&list_)) == S_OK,
          "create a command list");
  Require(tracker_.Initialize(device(), provider_->GetDirectQueue()), "create a fence");
}

// No vertex of the draw has the closing index, as they count up from 0.
SystemConstants GpuRunner::GetDefaultSystemConstants() {
  return {.flags = SystemFlagVtxW0Fmt,
          .line_loop_closing_index = ~u32{0},
          .vertex_index_min_max = {0, xenos::kVertexIndexMask}};
}

std::vector<Interpolators> GpuRunner::Run(const Shader::Translation& translation,
                                          const ShaderInputs& inputs,
                                          SystemConstants system_constants) {
  const ComPtr<ID3D12PipelineState> pipeline = CreatePipeline(translation.translated_binary());
  // D3D12 does not keep a resource alive for the commands that use it, so this relies on the
  // previous run having waited.
  buffers_.clear();
  ID3D12Resource* results =
      CreateBuffer(D3D12_HEAP_TYPE_DEFAULT, kResultsSize, D3D12_RESOURCE_STATE_UNORDERED_ACCESS);
  ID3D12Resource* readback =
      CreateBuffer(D3D12_HEAP_TYPE_READBACK, kResultsSize, D3D12_RESOURCE_STATE_COPY_DEST);
  // The flag must agree with BindViews, which leaves the other view of the memory null.
  if (inputs.is_memory_bound_as_uav) system_constants.flags |= SystemFlagSharedMemoryIsUav;

  list_->SetGraphicsRootSignature(root_signature_.Get());
  BindConstants(translation.shader(), inputs.registers, system_constants);
  BindViews(inputs, results);
  const D3D12_VIEWPORT viewport = {0, 0, 1, 1, 0, 1};
  const D3D12_RECT scissor = {0, 0, 1, 1};
  list_->RSSetViewports(1, &viewport);
  list_->RSSetScissorRects(1, &scissor);
  list_->SetPipelineState(pipeline.Get());
  list_->IASetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY_POINTLIST);
  list_->DrawInstanced(ShaderInputs::kVertexCount, 1, 0, 0);
  // The barrier also makes the copy wait for the geometry shader's writes.
  Transition(results, D3D12_RESOURCE_STATE_UNORDERED_ACCESS, D3D12_RESOURCE_STATE_COPY_SOURCE);
  list_->CopyBufferRegion(readback, 0, results, 0, kResultsSize);
  SubmitAndWait();

  const auto* vertices = static_cast<const Interpolators*>(Map(readback));
  return {vertices, vertices + ShaderInputs::kVertexCount};
}

// The fields left out are zero: no pixel shader, no render target, no depth test. Fill and cull
// mode are set because zero is not a valid value for either.
ComPtr<ID3D12PipelineState> GpuRunner::CreatePipeline(std::span<const u8> vertex_shader) const {
  const D3D12_GRAPHICS_PIPELINE_STATE_DESC desc = {
      .pRootSignature = root_signature_.Get(),
      .VS = {vertex_shader.data(), vertex_shader.size()},
      .GS = util::Bytecode(shaders::store_interpolators_geom),
      .SampleMask = ~u32{0},
      .RasterizerState = {D3D12_FILL_MODE_SOLID, D3D12_CULL_MODE_NONE},
      .PrimitiveTopologyType = D3D12_PRIMITIVE_TOPOLOGY_TYPE_POINT,
      .SampleDesc = {.Count = 1}};
  ComPtr<ID3D12PipelineState> pipeline;
  Require(device()->CreateGraphicsPipelineState(&desc, IID_PPV_ARGS(&pipeline)) == S_OK,
          "create a pipeline with the translated shader");
  return pipeline;
}

ID3D12Resource* GpuRunner::CreateBuffer(D3D12_HEAP_TYPE heap, u64 size,
                                        D3D12_RESOURCE_STATES state) {
  const D3D12_HEAP_PROPERTIES properties = {heap};
  // Upload and readback heaps do not permit unordered access, so only default heaps get the flag.
  const D3D12_RESOURCE_DESC desc = util::BufferDesc(
      size, heap == D3D12_HEAP_TYPE_DEFAULT ? D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS
                                            : D3D12_RESOURCE_FLAG_NONE);
  // buffers_ owns the resource. The plain pointer returned stays valid when the vector grows,
  // since only the ComPtrs move.
  ComPtr<ID3D12Resource>& buffer = buffers_.emplace_back();
  Require(device()->CreateCommittedResource(&properties, D3D12_HEAP_FLAG_NONE, &desc, state,
                                            nullptr, IID_PPV_ARGS(&buffer)) == S_OK,
          "create a buffer");
  return buffer.Get();
}

// Constant buffers are sized in blocks of 256 bytes, so 300 bytes take a buffer of 512.
ID3D12Resource* GpuRunner::Upload(std::span<const std::byte> bytes) {
  ID3D12Resource* buffer = CreateBuffer(D3D12_HEAP_TYPE_UPLOAD, round_up(bytes.size(), 256),
                                        D3D12_RESOURCE_STATE_GENERIC_READ);
  std::memcpy(Map(buffer), bytes.data(), bytes.size());
  return buffer;
}

void GpuRunner::BindConstants(const Shader& shader, const RegisterFile& registers,
                              const SystemConstants& system_constants) {
  const auto bind = [&](CbufferRegister slot, const auto* data, std::size_t count) {
    list_->SetGraphicsRootConstantBufferView(
        static_cast<u32>(slot),
        Upload(std::as_bytes(std::span(data, count)))->GetGPUVirtualAddress());
  };
  const std::vector<u32> floats = PackFloatConstants(shader, registers);
  bind(CbufferRegister::kSystemConstants, &system_constants, 1);
  bind(CbufferRegister::kFloatConstants, floats.data(), floats.size());
  // One span covers the bool constants, 32 to a dword, and the loop constants in the registers
  // right after them, one dword each.
  bind(CbufferRegister::kBoolLoopConstants, &registers[reg::kSHADER_CONSTANT_BOOL_000_031],
       xenos::kBoolConstantCount / 32 + xenos::kLoopConstantCount);
  bind(CbufferRegister::kFetchConstants, &registers[reg::kSHADER_CONSTANT_FETCH_00_0],
       2 * xenos::kVertexFetchConstantCount);
}

void GpuRunner::BindViews(const ShaderInputs& inputs, ID3D12Resource* results) {
  const auto bytes = std::as_bytes(std::span(inputs.memory));
  const auto size = static_cast<u32>(bytes.size());
  const bool is_uav = inputs.is_memory_bound_as_uav;
  // The shader may write to this memory, which an upload heap does not permit, so the data is
  // copied into a default heap.
  ID3D12Resource* memory =
      CreateBuffer(D3D12_HEAP_TYPE_DEFAULT, size, D3D12_RESOURCE_STATE_COPY_DEST);
  list_->CopyBufferRegion(memory, 0, Upload(bytes), 0, size);
  Transition(memory, D3D12_RESOURCE_STATE_COPY_DEST,
             is_uav ? D3D12_RESOURCE_STATE_UNORDERED_ACCESS
                    : D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE);

  // The view that the shader must not use is null, so that using it shows.
  const auto handle = [&](View view) {
    return provider_->OffsetViewDescriptor(view_heap_->GetCPUDescriptorHandleForHeapStart(), view);
  };
  util::CreateBufferRawSRV(device(), handle(kMemorySrv), is_uav ? nullptr : memory, size);
  util::CreateBufferRawUAV(device(), handle(kMemoryUav), is_uav ? memory : nullptr, size);
  // The integer format keeps the stored bits exact, with no float conversion on the way.
  util::CreateBufferTypedUAV(device(), handle(kResultsUav), results, DXGI_FORMAT_R32G32B32A32_UINT,
                             ShaderInputs::kVertexCount * xenos::kMaxInterpolators);
  ID3D12DescriptorHeap* heaps[] = {view_heap_.Get()};
  list_->SetDescriptorHeaps(1, heaps);
  for (u32 view = 0; view < kViewCount; ++view) {
    list_->SetGraphicsRootDescriptorTable(
        kConstantBufferCount + view,
        provider_->OffsetViewDescriptor(view_heap_->GetGPUDescriptorHandleForHeapStart(), view));
  }
}

// Nothing tracks states here, so `from` must be the state in which the earlier commands left the
// buffer.
void GpuRunner::Transition(ID3D12Resource* buffer, D3D12_RESOURCE_STATES from,
                           D3D12_RESOURCE_STATES to) {
  const D3D12_RESOURCE_BARRIER barrier = util::TransitionBarrier(buffer, from, to);
  list_->ResourceBarrier(1, &barrier);
}

void GpuRunner::SubmitAndWait() {
  Require(list_->Close() == S_OK, "record the draw");
  ID3D12CommandList* lists[] = {list_.Get()};
  provider_->GetDirectQueue()->ExecuteCommandLists(1, lists);
  Require(tracker_.NextSubmission() && tracker_.AwaitAllSubmissionsCompletion(), "run the draw");
  // An allocator may be reset only after the GPU has finished its commands, hence the wait first.
  // Resetting the list opens it for the next run.
  Require(allocator_->Reset() == S_OK && list_->Reset(allocator_.Get(), nullptr) == S_OK,
          "reset the command list");
}

}  // namespace qel::ucode_tool
