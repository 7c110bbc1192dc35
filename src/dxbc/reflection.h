// The contents of the RDEF chunk: what tools show about a shader's constants and resources.
#pragma once

#include <qel/types.h>

#include <string_view>
#include <vector>

#include "dxbc/tokens.h"

namespace qel::graphics::dxbc {

// No preshader, prefer flow control, IEEE strictness.
constexpr u32 kCompileFlagsDefault = 0x2500;
constexpr u32 kCompileFlagUnboundedDescriptorTables = 0x100000;
constexpr u32 kCompileFlagAllResourcesBound = 0x200000;

enum class VariableBaseType : u16 { kFloat = 3, kUInt = 19 };

// A scalar (one column) or a vector; an array of them when `elements` is not 0.
struct VariableType {
  std::string_view name;
  VariableBaseType base_type;
  u16 columns = 1;
  u16 elements = 0;
};

struct Variable {
  std::string_view name;
  u32 offset;
  u32 size;
  u32 type;  // Index into Reflection::types.
  bool is_used = true;
};

struct ConstantBuffer {
  std::string_view name;
  u32 id;
  u32 size;
  std::vector<Variable> variables;
};

enum class BindingType : u32 {
  kConstantBuffer = 0,
  kTexture = 2,
  kSampler = 3,
  kTypedUAV = 4,
  kByteAddress = 7,
  kByteAddressUAV = 8,
};

enum class BindingDimension : u32 {
  kUnknown = 0,
  kBuffer = 1,
  kTexture2D = 4,
  kTexture2DArray = 5,
  kTexture2DMS = 6,
  kTexture3D = 8,
  kTextureCube = 9,
};

struct Binding {
  std::string_view name;
  BindingType type;
  ResourceReturnType return_type = ResourceReturnType::kVoid;
  BindingDimension dimension = BindingDimension::kUnknown;
  u32 sample_count = 0;
  u32 bind_point = 0;
  u32 bind_count = 1;  // 0 is unbounded.
  u32 flags = 0;
  u32 space = 0;
  u32 id = 0;

  // These make one descriptor in space 0. For an unbounded array, change `bind_count` and `space`.
  static Binding ForConstantBuffer(std::string_view name, u32 id, u32 reg);
  static Binding ForSampler(std::string_view name, u32 id, u32 reg);
  static Binding ForTexture(std::string_view name, u32 id, u32 reg, BindingDimension dimension,
                            ResourceReturnType return_type, u32 components);
  static Binding ForTypedBufferUAV(std::string_view name, u32 id, u32 reg,
                                   ResourceReturnType return_type, u32 components);
  static Binding ForRawBuffer(std::string_view name, u32 id, u32 reg);
  static Binding ForRawBufferUAV(std::string_view name, u32 id, u32 reg);
};

// Everything is written in the order given, except that the descriptions of the constant buffers
// are sorted by id. Equal names are stored once. The names must outlive WriteContainer.
struct Reflection {
  u32 compile_flags = kCompileFlagsDefault;
  std::vector<VariableType> types;
  std::vector<ConstantBuffer> constant_buffers;
  std::vector<Binding> bindings;  // Those of the constant buffers too.
};

class ChunkWriter;
void WriteReflection(const Reflection& reflection, ProgramType program_type, ChunkWriter& chunk);

}  // namespace qel::graphics::dxbc
