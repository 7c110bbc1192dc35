#pragma once

#include <qel/d3d12/d3d12.h>
#include <qel/types.h>

#include <array>

#include "graphics/command_processor.h"
#include "graphics/d3d12/descriptor_handles.h"
#include "graphics/gamma_ramp.h"

namespace qel::graphics::d3d12 {

class D3D12CommandProcessor;

// Turns the guest's front buffer into the presenter's image: one compute pass applies the display's
// gamma ramp, and an optional second one FXAA.
class SwapRenderer {
 public:
  // The display uses the table for 8-bit front buffers and the piecewise-linear ramp for 10-bit
  // ones.
  enum Ramp : u32 { kTable, kPwl, kRampCount };

  struct Source {
    ID3D12Resource* texture;  // in the non-pixel shader resource state
    D3D12_SHADER_RESOURCE_VIEW_DESC view;
    xenos::TextureFormat format;
    u32 width;  // of the part that is shown, in host pixels
    u32 height;
  };

  // The length in host pixels of the part of a swap texture that the guest shows.
  static u32 GetOutputExtent(u32 host_texture, u32 guest_texture, u32 front_buffer);

  SwapRenderer(D3D12CommandProcessor& command_processor, const GammaRamp& ramps)
      : command_processor_(command_processor), ramps_(ramps) {}
  bool Initialize();

  void OnRampWritten(Ramp ramp) { ramp_up_to_date_[ramp] = false; }
  void WriteGammaRampSRV(Ramp ramp, D3D12_CPU_DESCRIPTOR_HANDLE handle) const;

  // Records the passes into the open submission. `output` arrives and is left in the presenter's
  // state. Returns false, with nothing recorded, when there are no descriptors.
  bool Render(const Source& source, CommandProcessor::SwapPostEffect effect, ID3D12Resource* output,
              bool& is_8bpc);

 private:
  struct Target {
    ID3D12Resource* texture;
    DXGI_FORMAT format;
    D3D12_RESOURCE_STATES resting_state;
  };

  bool CreateRampBuffers();
  bool CreateGammaPipelines();
  bool CreateFxaaPipelines();
  bool EnsureFxaaInput(u32 width, u32 height);
  void UploadRamp(Ramp ramp);
  void TransitionRampBuffer(D3D12_RESOURCE_STATES state);
  void RecordGammaPass(const Source& source, Ramp ramp, bool before_fxaa, const Target& target,
                       const DescriptorHandlePair* views);
  void RecordFxaaPass(const Source& source, bool extreme, const Target& target,
                      const DescriptorHandlePair* views);
  void Dispatch(const Source& source, ID3D12PipelineState* pipeline, const Target& target,
                DescriptorHandlePair target_view);

  D3D12CommandProcessor& command_processor_;
  const GammaRamp& ramps_;

  ComPtr<ID3D12Resource> ramp_buffer_;
  D3D12_RESOURCE_STATES ramp_buffer_state_ = D3D12_RESOURCE_STATE_COPY_DEST;
  ComPtr<ID3D12Resource> ramp_upload_buffer_;  // one copy for each frame in flight
  u8* ramp_upload_mapping_ = nullptr;
  std::array<bool, kRampCount> ramp_up_to_date_{};

  ComPtr<ID3D12RootSignature> gamma_root_signature_;
  ComPtr<ID3D12PipelineState> gamma_pipelines_[kRampCount][2];  // without and with luma in alpha
  ComPtr<ID3D12RootSignature> fxaa_root_signature_;
  ComPtr<ID3D12PipelineState> fxaa_pipelines_[2];  // normal and extreme quality
  ComPtr<ID3D12Resource> fxaa_input_;
};

}  // namespace qel::graphics::d3d12
