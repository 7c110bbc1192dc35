#pragma once

#include <qel/types.h>

#include <optional>
#include <span>
#include <vector>

#include "dxbc/chunk_layout.h"
#include "dxbc/signature.h"

namespace qel::graphics::dxbc {

// Checks a container's size and checksum and reads its chunks. The bytes must outlive the reader.
// Everything here throws MalformedShader.
class ContainerReader {
 public:
  struct Program {
    ProgramType type;
    std::vector<u32> tokens;  // Declarations and instructions, without the header.
  };

  explicit ContainerReader(std::span<const u8> bytes);

  std::optional<std::span<const u8>> FindChunk(FourCC code) const;
  Signature ReadInputs() const { return ReadSignature(FourCC::kInputs); }
  Signature ReadOutputs() const;
  Program ReadProgram() const;
  // The names point into the container.
  std::vector<Binding> ReadBindings() const;

 private:
  std::span<const u8> RequireChunk(FourCC code) const;
  Signature ReadSignature(FourCC code) const;

  std::span<const u8> bytes_;
  u32 chunk_count_;
};

}  // namespace qel::graphics::dxbc
