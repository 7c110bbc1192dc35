/*
 * Collects instruction words and statistics through an Assembler, then packs them into a container
 * that can be viewed as bytes.
 */
#pragma once

#include <span>
#include <vector>

#include "dxbc/assembler.h"
#include "dxbc/container.h"

namespace qel::test {

// A shader under construction.
struct TestShader {
  explicit TestShader(graphics::dxbc::ProgramType type) : contents{type} {}

  graphics::dxbc::Assembler assembler() { return {code, contents.statistics}; }

  // Completes a copy of contents, so instructions can still be added after a call, for a later
  // container.
  std::vector<u32> Container() const {
    graphics::dxbc::ContainerContents complete = contents;
    complete.code = code;
    std::vector<u32> container;
    WriteContainer(complete, container);
    return container;
  }

  graphics::dxbc::ContainerContents contents;
  std::vector<u32> code;
};

inline std::span<const u8> BytesOf(std::span<const u32> words) {
  return {reinterpret_cast<const u8*>(words.data()), words.size_bytes()};
}

}  // namespace qel::test
