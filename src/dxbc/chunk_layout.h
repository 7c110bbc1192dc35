// The records of a container as they are stored, shared by its writer and its reader.
#pragma once

#include <qel/types.h>

#include <algorithm>
#include <string_view>
#include <vector>

#include "dxbc/reflection.h"
#include "dxbc/signature.h"

namespace qel::graphics::dxbc {

constexpr u32 kContainerMagic = 0x43425844;  // DXBC

enum class FourCC : u32 {
  kReflection = 0x46454452,      // RDEF
  kInputs = 0x4E475349,          // ISGN
  kPatchConstants = 0x47534350,  // PCSG
  kOutputs = 0x4E47534F,         // OSGN
  kStreamOutputs = 0x3547534F,   // OSG5
  kProgram = 0x58454853,         // SHEX
  kFeatureFlags = 0x30494653,    // SFI0
  kStatistics = 0x54415453,      // STAT
};

// Followed by the offset of each chunk.
struct ContainerHeader {
  u32 magic;
  u8 checksum[16];
  u32 version;
  u32 size;
  u32 chunk_count;
};

struct ChunkHeader {
  FourCC code;
  u32 size;
};

struct SignatureHeader {
  u32 element_count;
  u32 elements_offset;
};

// In OSG5, a u32 stream number precedes each of these.
struct SignatureRecord {
  u32 name_offset;
  u32 semantic_index;
  Name system_value;
  ComponentType component_type;
  u32 register_index;
  u8 mask;
  u8 usage_mask;  // Inputs: the components read. Outputs: the components never written.
  u16 padding;
};

// The start of the RDEF chunk.
struct ReflectionTables {
  u32 constant_buffer_count;
  u32 constant_buffers_offset;
  u32 binding_count;
  u32 bindings_offset;
};

struct BindingRecord {
  u32 name_offset;
  BindingType type;
  ResourceReturnType return_type;
  BindingDimension dimension;
  u32 sample_count;
  u32 bind_point;
  u32 bind_count;
  u32 flags;
  u32 space;
  u32 id;
};

struct ProgramHeader {
  VersionToken version;
  u32 length;  // In words, with this header.
};

constexpr std::size_t PaddedStringWords(std::string_view text) { return text.size() / 4 + 1; }

// Appends the text, a NUL, and 0xAB bytes up to a whole word.
inline void AppendPaddedString(std::vector<u32>& words, std::string_view text) {
  const std::size_t start = words.size();
  words.resize(start + PaddedStringWords(text), 0xABABABAB);
  *std::ranges::copy(text, reinterpret_cast<char*>(&words[start])).out = '\0';
}

}  // namespace qel::graphics::dxbc
