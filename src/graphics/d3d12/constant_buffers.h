#pragma once

#include <qel/types.h>
#include <qel/ui/d3d12/d3d12_upload_buffer_pool.h>

#include <array>

#include "graphics/d3d12/command_state.h"
#include "graphics/d3d12/root_signatures.h"
#include "graphics/d3d12/submission_queue.h"
#include "graphics/pipeline/shader/dxbc/system_constants.h"
#include "graphics/register_file.h"

namespace qel::graphics::d3d12 {

// The shaders of a draw, by ShaderStage. The pixel shader may be null.
using StageShaders = std::array<const D3D12Shader*, kStageCount>;

// The constant buffers of guest draws. Each is uploaded again only after a change that its shader
// can see, or in a new frame, because uploads live for one frame.
class ConstantBuffers {
 public:
  struct Binding {
    D3D12_GPU_VIRTUAL_ADDRESS address = 0;
    bool up_to_date = false;
  };

  ConstantBuffers(const ui::d3d12::D3D12Provider& provider, const RegisterFile& regs,
                  const SubmissionQueue& submissions);

  void BeginFrame();
  void ClearCache() { pool_.ClearCache(); }

  // The range is inclusive and counts the 512 constants of both stages.
  void OnFloatConstantsWritten(u32 first, u32 last);
  void OnBoolLoopConstantsWritten() { bool_loop_.up_to_date = false; }
  void OnFetchConstantsWritten() { fetch_.up_to_date = false; }

  const SystemConstants& system_constants() const { return system_constants_; }
  void SetSystemConstants(const SystemConstants& constants);

  // Uploads what is stale and sets the root arguments. False when upload memory runs out.
  bool Update(const StageShaders& shaders, const RootLayout& layout, CommandState& state);

  // Gives the binding new memory for this frame, which the caller must fill. Null on failure.
  u8* Allocate(Binding& binding, u32 size);

 private:
  static constexpr u32 kFloatConstantsPerStage = 256;

  struct FloatConstants {
    Binding binding;
    // The constants that the buffer holds, packed in this order.
    std::array<u64, kFloatConstantsPerStage / 64> used{};
  };

  bool Upload(Binding& binding, const void* data, u32 size);
  bool UploadFloatConstants(ShaderStage stage, const D3D12Shader* shader);

  const RegisterFile& regs_;
  const SubmissionQueue& submissions_;
  ui::d3d12::D3D12UploadBufferPool pool_;

  SystemConstants system_constants_{};
  Binding system_;
  std::array<FloatConstants, kStageCount> floats_;
  Binding bool_loop_;
  Binding fetch_;
};

}  // namespace qel::graphics::d3d12
