/*
 * Keeps the constant buffers of guest draws in upload memory and binds them as root constant
 * buffers. Register writes, changed system constants and a new frame mark a binding stale, and
 * Update copies the stale ones before it sets any root argument. Float constants are packed by a
 * bitmap of those the shader uses, so the bitmap decides both the layout and which register writes
 * matter. BeginFrame has to come before a frame's first Update, or addresses from an earlier frame
 * would be bound again.
 */
#include "graphics/d3d12/constant_buffers.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "graphics/d3d12/shader.h"

namespace qel::graphics::d3d12 {
namespace {

constexpr u32 kPageSize = 2 << 20;
constexpr u32 kFloatConstantSize = 4 * sizeof(float);
// Bool and loop registers are uploaded as one block, and the + 1 includes the last loop register.
constexpr u32 kBoolLoopConstantsSize =
    (reg::kSHADER_CONSTANT_LOOP_31 + 1 - reg::kSHADER_CONSTANT_BOOL_000_031) * sizeof(u32);
constexpr u32 kFetchConstantsSize =
    xenos::kTextureFetchConstantCount * sizeof(xenos::pl_gpu_texture_fetch_t);

}  // namespace

ConstantBuffers::ConstantBuffers(const ui::d3d12::D3D12Provider& provider, const RegisterFile& regs,
                                 const SubmissionQueue& submissions)
    : regs_(regs), submissions_(submissions), pool_(provider, kPageSize) {}

void ConstantBuffers::BeginFrame() {
  system_ = bool_loop_ = fetch_ = {};
  // This clears the bitmaps too, so float writes before the next upload find nothing to mark
  // stale.
  floats_ = {};
  pool_.Reclaim(submissions_.completed_frame());
}

void ConstantBuffers::OnFloatConstantsWritten(u32 first, u32 last) {
  constexpr u32 kWordsPerStage = kFloatConstantsPerStage / 64;
  // For first 70 and last 130, word 1 keeps bits 6 to 63 and word 2 keeps bits 0 to 2. Words 4 to
  // 7 belong to the second stage.
  for (u32 word = first / 64; word <= last / 64; ++word) {
    u64 written = ~u64{0};
    if (word == first / 64) written &= ~u64{0} << (first % 64);
    if (word == last / 64) written &= ~u64{0} >> (63 - last % 64);
    FloatConstants& stage = floats_[word / kWordsPerStage];
    if (stage.used[word % kWordsPerStage] & written) stage.binding.up_to_date = false;
  }
}

void ConstantBuffers::SetSystemConstants(const SystemConstants& constants) {
  // Bytes are compared, because the clamp range of a float render target is NaN in every draw.
  if (std::memcmp(&constants, &system_constants_, sizeof(constants)) == 0) return;
  system_constants_ = constants;
  system_.up_to_date = false;
}

bool ConstantBuffers::Update(const StageShaders& shaders, const RootLayout& layout,
                             CommandState& state) {
  // The chain stops at the first failure with no root argument changed. Buffers uploaded before it
  // stay up to date, so a later call does not copy them again.
  if (!Upload(system_, &system_constants_, sizeof(system_constants_)) ||
      !UploadFloatConstants(kVertexStage, shaders[kVertexStage]) ||
      !UploadFloatConstants(kPixelStage, shaders[kPixelStage]) ||
      !Upload(bool_loop_, &regs_[reg::kSHADER_CONSTANT_BOOL_000_031], kBoolLoopConstantsSize) ||
      !Upload(fetch_, &regs_[reg::kSHADER_CONSTANT_FETCH_00_0], kFetchConstantsSize)) {
    return false;
  }
  state.SetRootConstantBuffer(layout.fetch_constants, fetch_.address);
  for (const ShaderStage stage : {kVertexStage, kPixelStage}) {
    state.SetRootConstantBuffer(layout.float_constants[stage], floats_[stage].binding.address);
  }
  state.SetRootConstantBuffer(layout.system_constants, system_.address);
  state.SetRootConstantBuffer(layout.bool_loop_constants, bool_loop_.address);
  return true;
}

u8* ConstantBuffers::Allocate(Binding& binding, u32 size) {
  u8* mapping = pool_.Request(submissions_.current_frame(), size,
                              D3D12_CONSTANT_BUFFER_DATA_PLACEMENT_ALIGNMENT, nullptr, nullptr,
                              &binding.address);
  binding.up_to_date = mapping != nullptr;
  return mapping;
}

bool ConstantBuffers::Upload(Binding& binding, const void* data, u32 size) {
  if (binding.up_to_date) return true;
  u8* mapping = Allocate(binding, size);
  if (mapping) std::memcpy(mapping, data, size);
  return mapping != nullptr;
}

bool ConstantBuffers::UploadFloatConstants(ShaderStage stage, const D3D12Shader* shader) {
  FloatConstants& floats = floats_[stage];
  // A shader that reads no constant can use any buffer, so the previous one is kept for the next.
  const u32 count = shader ? shader->float_constant_count() : 0;
  // Another bitmap means another packing, even if no register changed.
  if (count && floats.used != shader->float_constants_used()) floats.binding.up_to_date = false;
  if (floats.binding.up_to_date) return true;

  floats.used = count ? shader->float_constants_used() : decltype(floats.used){};
  // Room for at least one constant gives the root argument a valid address when nothing is copied.
  u8* mapping = Allocate(floats.binding, std::max(count, 1u) * kFloatConstantSize);
  if (!mapping) return false;
  const u32* constants = &regs_[reg::kSHADER_CONSTANT_000_X + 4 * kFloatConstantsPerStage * stage];
  for (const u64 word : floats.used) {
    // Clearing the lowest set bit visits constants in ascending order: 0, 5 and 65 land at bytes
    // 0, 16 and 32.
    for (u64 bits = word; bits; bits &= bits - 1) {
      std::memcpy(mapping, constants + 4 * std::countr_zero(bits), kFloatConstantSize);
      mapping += kFloatConstantSize;
    }
    constants += 4 * 64;
  }
  return true;
}

}  // namespace qel::graphics::d3d12
