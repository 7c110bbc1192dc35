#pragma once

#include <functional>
#include <optional>
#include <span>
#include <vector>

#include "graphics/conversion_cache.h"
#include "graphics/index_conversion.h"
#include "graphics/pipeline/shader/shader.h"
#include "graphics/register_file.h"

namespace qel::graphics {

class SharedMemory;

// How the host draws the current guest draw. HostIndices has the index buffer's fields.
struct PrimitiveProcessingResult : HostIndices {
  bool IsTessellated() const { return IsDomainShader(host_vertex_shader_type); }

  xenos::PrimitiveType guest_primitive_type{};
  xenos::PrimitiveType host_primitive_type{};
  HostVertexShaderType host_vertex_shader_type{};
  xenos::TessellationMode tessellation_mode{};
  u32 guest_draw_vertex_count = 0;
  // In a line loop without indices, the vertex that the shader must replace with vertex 0.
  u32 line_loop_closing_index = 0;
  u32 guest_index_base = 0;
};

// Turns the guest's primitive type and indices into ones that the host can draw. In order of
// preference, a draw uses no indices, a range of a built-in buffer, the guest's buffer in place, or
// indices converted on the CPU and cached for the frame. Runs on the command thread.
class PrimitiveProcessor {
 public:
  virtual ~PrimitiveProcessor() = default;

  // False, with the reason in the log and `result` untouched, when the draw must be skipped.
  bool Process(PrimitiveProcessingResult& result);
  // Converted indices live for one frame.
  void EndFrame() { cache_.Clear(); }
  // For a write to guest memory that no watch notices.
  void ForgetIndices(u32 address, u32 length) { cache_.Invalidate(address, length, true); }

 protected:
  // What the host draws by itself.
  struct HostFeatures {
    bool full_32bit_indices = false;
    bool triangle_fans = false;
    bool line_loops = false;
    bool quad_lists = false;
    bool point_sprites = false;
    bool rectangle_lists = false;
  };

  PrimitiveProcessor(const RegisterFile& register_file, memory::Memory& memory,
                     SharedMemory& shared_memory);

  bool InitializeCommon(const HostFeatures& features);

  // Creates the buffer, and calls `fill` once with a writable mapping of it.
  virtual bool InitializeBuiltinIndexBuffer(size_t size_bytes,
                                            const std::function<void(void* mapping)>& fill) = 0;
  // Writable memory that is valid until the end of the frame, or null. With `coalign_for_simd` its
  // address equals the source's modulo kSimdAlignment.
  virtual void* RequestHostConvertedIndexBufferForCurrentFrame(xenos::IndexFormat format,
                                                               u32 index_count,
                                                               bool coalign_for_simd,
                                                               u32 coalignment_source_address,
                                                               u64& handle_out) = 0;
  static constexpr u32 kSimdAlignment = 16;

 private:
  using Result = PrimitiveProcessingResult;

  // primitive_processor.cpp
  bool ChooseTessellatedPrimitive(Result& result) const;
  bool ChoosePrimitive(Result& result) const;
  void UseExpansionIndices(Result& result) const;
  bool ProcessAutoIndices(Result& result) const;
  bool ProcessGuestIndices(Result& result);
  std::optional<ConversionCacheKey> DescribeGuestIndices(const Result& result) const;

  // primitive_processor_conversion.cpp
  std::optional<HostIndices> GetHostIndices(ConversionCacheKey key, const Result& result);
  std::optional<HostIndices> ReplaceResets16(const ConversionCacheKey& key);
  std::optional<HostIndices> ReplaceResets32(const ConversionCacheKey& key);
  std::optional<HostIndices> MaskTo24Bits(const ConversionCacheKey& key);
  template <typename Guest>
  std::optional<HostIndices> ConvertPrimitives(const ConversionCacheKey& key);
  template <typename Host, typename Write>
  std::optional<HostIndices> WriteConverted(const ConversionCacheKey& key, HostIndices indices,
                                            Write write);
  template <typename Guest>
  std::span<const Guest> GuestIndices(const ConversionCacheKey& key) const;

  const RegisterFile& register_file_;
  memory::Memory& memory_;
  SharedMemory& shared_memory_;

  HostFeatures features_;  // minus what the configuration forces to be converted
  u64 builtin_strip_indices_offset_ = HostIndices::kNoHandle;
  u64 builtin_fan_list_indices_offset_ = HostIndices::kNoHandle;
  u64 builtin_quad_list_indices_offset_ = HostIndices::kNoHandle;

  std::vector<index_conversion::ConversionSegment> conversion_segments_;
  ConversionCache cache_;
};

}  // namespace qel::graphics
