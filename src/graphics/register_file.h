/*
 * Stores the guest GPU's registers as a flat array of 32-bit words, zeroed at the start, and reads
 * them back as typed layouts. The typed getters all end in the indexed Get, which copies the bits
 * out. Indices are not checked, so callers must keep the whole read inside the array.
 */
#pragma once

#include <qel/graphics/xenos.h>

#include <bit>
#include <cstring>
#include <optional>
#include <string_view>

#include "graphics/registers.h"

namespace qel::graphics {

struct RegisterInfo {
  enum class Type : u32 { kDword, kFloat };

  Type type;
  const char* name;
};

// The guest GPU's state, by register index. Float registers hold their IEEE-754 bits.
class RegisterFile {
 public:
  static constexpr u32 kRegisterCount = 0x5003;

  // Null for an index without a name.
  static const RegisterInfo* GetRegisterInfo(u32 index);
  static std::optional<u32> FindRegister(std::string_view name);

  u32& operator[](u32 index) { return values[index]; }
  const u32& operator[](u32 index) const { return values[index]; }

  // Reads as many consecutive registers as `T` covers.
  template <typename T>
  T Get(u32 index) const {
    static_assert(sizeof(T) % sizeof(u32) == 0);
    T result;
    // Copying the bytes avoids reading the words through a pointer to another type.
    std::memcpy(&result, &values[index], sizeof(T));
    return result;
  }
  template <typename T>
  T Get() const {
    return Get<T>(T::kIndex);
  }

  // `target` must be 0 to 3, the entries of kIndices.
  reg::RB_COLOR_INFO GetColorInfo(u32 target) const {
    return Get<reg::RB_COLOR_INFO>(reg::RB_COLOR_INFO::kIndices[target]);
  }
  reg::RB_BLENDCONTROL GetBlendControl(u32 target) const {
    return Get<reg::RB_BLENDCONTROL>(reg::RB_BLENDCONTROL::kIndices[target]);
  }
  reg::SQ_VS_CONST GetConstantWindow(xenos::ShaderType stage) const {
    return Get<reg::SQ_VS_CONST>(stage == xenos::ShaderType::kVertex ? reg::kSQ_VS_CONST
                                                                     : reg::kSQ_PS_CONST);
  }
  // Texture and vertex fetch constants share registers, at six and two words apiece: texture fetch
  // 1 covers the same words as vertex fetches 3 to 5.
  xenos::pl_gpu_texture_fetch_t GetTextureFetch(u32 index) const {
    return Get<xenos::pl_gpu_texture_fetch_t>(reg::kSHADER_CONSTANT_FETCH_00_0 + 6 * index);
  }
  xenos::pl_gpu_vertex_fetch_t GetVertexFetch(u32 index) const {
    return Get<xenos::pl_gpu_vertex_fetch_t>(reg::kSHADER_CONSTANT_FETCH_00_0 + 2 * index);
  }

  u32 values[kRegisterCount] = {};
};

}  // namespace qel::graphics
