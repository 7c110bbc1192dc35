#pragma once

#include <qel/d3d12/d3d12.h>
#include <qel/types.h>

#include <array>
#include <atomic>
#include <cstring>

#include "graphics/d3d12/deferred_command_list.h"

namespace qel::graphics::d3d12 {

// Remembers the graphics state of the open submission and records only what changes it. Guest draws
// and the caches' own passes both go through it.
class CommandState {
 public:
  static constexpr u32 kMaxRootParameters = 10;

  explicit CommandState(DeferredCommandList& commands) : commands_(commands) {}

  // A new command list starts without any state.
  void Reset() { state_ = {}; }

  void SetViewport(const D3D12_VIEWPORT& viewport) {
    if (state_.viewport.Change(viewport)) commands_.RSSetViewport(viewport);
  }
  void SetScissorRect(const D3D12_RECT& rect) {
    if (state_.scissor.Change(rect)) commands_.RSSetScissorRect(rect);
  }
  void SetBlendFactor(const std::array<float, 4>& factor) {
    if (state_.blend_factor.Change(factor)) commands_.OMSetBlendFactor(factor.data());
  }
  void SetStencilReference(u32 reference) {
    if (state_.stencil_reference.Change(reference)) commands_.OMSetStencilRef(reference);
  }
  void SetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY topology) {
    if (state_.topology.Change(topology)) commands_.IASetPrimitiveTopology(topology);
  }
  void SetIndexBuffer(const D3D12_INDEX_BUFFER_VIEW& view) {
    if (state_.index_buffer.Change(view)) commands_.IASetIndexBuffer(&view);
  }

  void SetPipeline(ID3D12PipelineState* pipeline) {
    if (state_.pipeline.Change(pipeline)) commands_.SetPipelineState(pipeline);
  }
  void SetPipelineHandle(const std::atomic<ID3D12PipelineState*>* slot) {
    if (state_.pipeline.Change(slot)) commands_.SetPipelineStateHandle(slot);
  }

  void SetRootSignature(ID3D12RootSignature* root_signature) {
    if (!state_.root_signature.Change(root_signature)) return;
    commands_.SetGraphicsRootSignature(root_signature);
    ForgetRootArguments();
  }
  // For passes that record their root arguments themselves.
  void ForgetRootArguments() { state_.root_arguments = {}; }
  void SetRootConstantBuffer(u32 parameter, D3D12_GPU_VIRTUAL_ADDRESS address) {
    if (state_.root_arguments[parameter].Change(address)) {
      commands_.SetGraphicsRootConstantBufferView(parameter, address);
    }
  }
  void SetRootTable(u32 parameter, D3D12_GPU_DESCRIPTOR_HANDLE table) {
    if (state_.root_arguments[parameter].Change(table.ptr)) {
      commands_.SetGraphicsRootDescriptorTable(parameter, table);
    }
  }

 private:
  // T has no padding.
  template <typename T>
  struct Tracked {
    T value;
    bool known;

    // Returns whether the command list needs the new value.
    bool Change(const T& new_value) {
      if (known && std::memcmp(&value, &new_value, sizeof(T)) == 0) return false;
      value = new_value;
      known = true;
      return true;
    }
  };

  DeferredCommandList& commands_;
  struct {
    Tracked<D3D12_VIEWPORT> viewport;
    Tracked<D3D12_RECT> scissor;
    Tracked<std::array<float, 4>> blend_factor;
    Tracked<u32> stencil_reference;
    Tracked<D3D_PRIMITIVE_TOPOLOGY> topology;
    Tracked<D3D12_INDEX_BUFFER_VIEW> index_buffer;
    Tracked<const void*> pipeline;  // a pipeline state object or the slot of a guest pipeline
    Tracked<ID3D12RootSignature*> root_signature;
    std::array<Tracked<u64>, kMaxRootParameters> root_arguments;
  } state_{};
};

}  // namespace qel::graphics::d3d12
