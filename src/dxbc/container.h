// The container around a program. Every generator of shaders describes its shader with a
// ContainerContents and leaves the bytes to WriteContainer.
#pragma once

#include <qel/types.h>

#include <optional>
#include <span>
#include <vector>

#include "dxbc/reflection.h"
#include "dxbc/signature.h"
#include "dxbc/statistics.h"
#include "dxbc/tokens.h"

namespace qel::graphics::dxbc {

constexpr u64 kFeatureUAVsAtEveryStage = 0x4;
constexpr u64 kFeatureStencilRef = 0x200;
constexpr u64 kFeatureROVs = 0x1000;

struct ContainerContents {
  ProgramType program_type;
  Reflection reflection;      // RDEF.
  Signature inputs;           // ISGN.
  Signature patch_constants;  // PCSG, written for domain shaders only.
  Signature outputs;          // OSGN, or OSG5 for a geometry shader.
  // SHEX: its version and length, then these two. A generator with one vector leaves one empty.
  std::span<const u32> declarations;
  std::span<const u32> code;
  std::optional<u64> feature_flags;  // SFI0, written when present.
  Statistics statistics;             // STAT.
};

// Replaces the contents of `container`, keeping its capacity, with the finished container. The
// tokens must not be in that same vector.
void WriteContainer(const ContainerContents& contents, std::vector<u32>& container);

// The checksum of a whole container of `size` bytes, header included, which belongs at byte 4.
void CalculateContainerChecksum(const void* container, u32 size, u8 digest[16]);

}  // namespace qel::graphics::dxbc
