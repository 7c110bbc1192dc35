/*
 * Writes the reflection data as a header, then types, constant buffers with their variables, and
 * bindings. Records refer to names and to each other by offsets in the chunk, so whatever is
 * pointed at is written before the record that points to it. WriteReflection therefore reserves
 * the header, lets the three table writers run in turn and stores the header last. The Binding
 * factories only fill in descriptions for that last table.
 */
#include "dxbc/reflection.h"

#include <map>

#include "dxbc/chunk_layout.h"
#include "dxbc/chunk_writer.h"

namespace qel::graphics::dxbc {

namespace {

constexpr std::string_view kCreator = "Pellandra";
// Marks a variable without textures or samplers, and the sample count of textures that are not
// multisampled.
constexpr u32 kNone = 0xFFFFFFFF;
constexpr u32 kVariableUsed = 2;
constexpr u32 kBindingUserPacked = 1;

enum class VariableClass : u16 { kScalar, kVector };

// The order and widths of the fields are the format itself, so a change here changes the bytes in
// the chunk. The fields add up to 36 bytes without padding.
struct TypeRecord {
  VariableClass variable_class;
  VariableBaseType base_type;
  u16 rows = 1;
  u16 columns;
  u16 elements;
  u16 member_count = 0;
  u32 members_offset = 0;
  u32 reserved[4] = {};
  u32 name_offset;
};

struct VariableRecord {
  u32 name_offset;
  u32 offset;
  u32 size;
  u32 flags;
  u32 type_offset;
  u32 default_value_offset = 0;
  u32 first_texture = kNone;
  u32 texture_count = 0;
  u32 first_sampler = kNone;
  u32 sampler_count = 0;
};

struct ConstantBufferRecord {
  u32 name_offset;
  u32 variable_count;
  u32 variables_offset;
  u32 size;
  u32 flags = 0;
  u32 type = 0;
};

struct ReflectionHeader {
  ReflectionTables tables;
  u8 minor_version = 1;
  u8 major_version = 5;
  u16 target;
  u32 compile_flags;
  u32 creator_offset;
  u32 extension_marker = 0x25441313;
  // A default member initializer is compiled as if the struct were complete, so sizeof can name
  // the struct it stands in.
  u32 header_size = sizeof(ReflectionHeader);
  u32 constant_buffer_size = sizeof(ConstantBufferRecord);
  u32 binding_size = sizeof(BindingRecord);
  u32 variable_size = sizeof(VariableRecord);
  u32 type_size = sizeof(TypeRecord);
  u32 member_size = 12;
  u32 interface_slot_count = 0;
};

// By ProgramType.
constexpr u16 kTargets[] = {0xFFFF, 0xFFFE, 0x4753, 0x4853, 0x4453, 0x4353};

// Takes 1 to 4 components: 1 gives 0 and 4 gives 12. Zero would wrap around.
constexpr u32 ComponentFlags(u32 components) { return (components - 1) << 2; }

// In each of the three tables below, all names come before the first record.

u32 WriteTypes(std::span<const VariableType> types, ChunkWriter& chunk) {
  // Storing the names beforehand means that the String calls in the loop below only look up
  // offsets. The records then lie back to back, which the offset arithmetic in
  // WriteConstantBuffers depends on.
  for (const VariableType& type : types) chunk.String(type.name);
  const u32 offset = chunk.size();
  for (const VariableType& type : types) {
    chunk.Append(TypeRecord{
        .variable_class = type.columns > 1 ? VariableClass::kVector : VariableClass::kScalar,
        .base_type = type.base_type,
        .columns = type.columns,
        .elements = type.elements,
        .name_offset = chunk.String(type.name)});
  }
  return offset;
}

u32 WriteConstantBuffers(std::span<const ConstantBuffer> buffers, u32 types_offset,
                         ChunkWriter& chunk) {
  for (const ConstantBuffer& buffer : buffers) {
    for (const Variable& variable : buffer.variables) chunk.String(variable.name);
  }
  // The map sorts the records by id. Ids must be unique, since a second buffer with the same id
  // would replace the first and leave fewer records than the header counts.
  std::map<u32, ConstantBufferRecord> records;
  for (const ConstantBuffer& buffer : buffers) {
    // chunk.size() is taken before the loop appends anything, so it is the offset of this buffer's
    // first variable. The name offset stays 0 until the names are stored further down.
    records[buffer.id] = {0, u32(buffer.variables.size()), chunk.size(), buffer.size};
    for (const Variable& variable : buffer.variables) {
      // Types are found by position: with records of 36 bytes, type 2 lies 72 bytes after
      // types_offset.
      chunk.Append(VariableRecord{chunk.String(variable.name), variable.offset, variable.size,
                                  variable.is_used ? kVariableUsed : 0,
                                  types_offset + variable.type * u32(sizeof(TypeRecord))});
    }
  }
  for (const ConstantBuffer& buffer : buffers)
    records[buffer.id].name_offset = chunk.String(buffer.name);
  const u32 offset = chunk.size();
  for (const auto& [id, record] : records) chunk.Append(record);
  // An empty table has the offset 0 instead of the current end of the chunk.
  return records.empty() ? 0 : offset;
}

u32 WriteBindings(std::span<const Binding> bindings, ChunkWriter& chunk) {
  for (const Binding& binding : bindings) chunk.String(binding.name);
  const u32 offset = chunk.size();
  for (const Binding& binding : bindings) {
    chunk.Append(BindingRecord{chunk.String(binding.name), binding.type, binding.return_type,
                               binding.dimension, binding.sample_count, binding.bind_point,
                               binding.bind_count, binding.flags, binding.space, binding.id});
  }
  return bindings.empty() ? 0 : offset;
}

}  // namespace

Binding Binding::ForConstantBuffer(std::string_view name, u32 id, u32 reg) {
  // The empty braces give zero for the return type and the dimension, in place of the member
  // initializers.
  return {name, BindingType::kConstantBuffer, {}, {}, 0, reg, 1, kBindingUserPacked, 0, id};
}

Binding Binding::ForSampler(std::string_view name, u32 id, u32 reg) {
  return {.name = name, .type = BindingType::kSampler, .bind_point = reg, .id = id};
}

Binding Binding::ForTexture(std::string_view name, u32 id, u32 reg, BindingDimension dimension,
                            ResourceReturnType return_type, u32 components) {
  return {.name = name,
          .type = BindingType::kTexture,
          .return_type = return_type,
          .dimension = dimension,
          .sample_count = dimension == BindingDimension::kTexture2DMS ? 0 : kNone,
          .bind_point = reg,
          .flags = ComponentFlags(components),
          .id = id};
}

Binding Binding::ForTypedBufferUAV(std::string_view name, u32 id, u32 reg,
                                   ResourceReturnType return_type, u32 components) {
  // Starting from a texture keeps its component flags and its sample count of kNone. Raw buffers
  // have 0 in both.
  Binding binding = ForTexture(name, id, reg, BindingDimension::kBuffer, return_type, components);
  binding.type = BindingType::kTypedUAV;
  return binding;
}

Binding Binding::ForRawBuffer(std::string_view name, u32 id, u32 reg) {
  return {.name = name,
          .type = BindingType::kByteAddress,
          .return_type = ResourceReturnType::kMixed,
          .dimension = BindingDimension::kBuffer,
          .bind_point = reg,
          .id = id};
}

Binding Binding::ForRawBufferUAV(std::string_view name, u32 id, u32 reg) {
  Binding binding = ForRawBuffer(name, id, reg);
  binding.type = BindingType::kByteAddressUAV;
  return binding;
}

void WriteReflection(const Reflection& reflection, ProgramType program_type, ChunkWriter& chunk) {
  // The header comes first in the chunk but needs offsets that are known only after the tables are
  // written, so its space is set aside here and filled at the end.
  const u32 header_offset = chunk.Reserve(sizeof(ReflectionHeader));
  ReflectionHeader header{
      .tables = {.constant_buffer_count = u32(reflection.constant_buffers.size()),
                 .binding_count = u32(reflection.bindings.size())},
      .target = kTargets[u32(program_type)],
      .compile_flags = reflection.compile_flags,
      .creator_offset = chunk.String(kCreator)};
  // The types go before the constant buffers because each variable record contains the offset of
  // its type.
  const u32 types_offset = WriteTypes(reflection.types, chunk);
  header.tables.constant_buffers_offset =
      WriteConstantBuffers(reflection.constant_buffers, types_offset, chunk);
  header.tables.bindings_offset = WriteBindings(reflection.bindings, chunk);
  chunk.Store(header_offset, header);
}

}  // namespace qel::graphics::dxbc
