/*
 * Builds shader containers in memory and checks their words against expected ones written out by
 * hand. A contents description goes through WriteContainer into a word vector, and ChunkWords
 * takes single chunks back out through ContainerReader. The checksum case instead feeds raw bytes
 * to CalculateContainerChecksum. Offsets inside the containers count bytes, while the vectors are
 * indexed by words.
 */
#include "dxbc/container.h"

#include <array>
#include <catch2/catch_test_macros.hpp>
#include <cstring>
#include <numeric>

#include "dxbc/container_reader.h"
#include "dxbc/test_shader.h"

namespace qel::graphics::dxbc {
namespace {

using Words = std::vector<u32>;

// Returns the chunk's payload without its code and size. The payload must be a whole number of
// words, because the vector's size is rounded down but the copy takes every byte.
Words ChunkWords(const Words& container, FourCC code) {
  const std::span<const u8> bytes =
      ContainerReader(test::BytesOf(container)).FindChunk(code).value();
  Words words(bytes.size() / sizeof(u32));
  std::memcpy(words.data(), bytes.data(), bytes.size());
  return words;
}

// The digests come from a separate implementation of the padding and of MD5.
TEST_CASE("the checksum pads each length of remainder") {
  // 55 is the longest remainder that shares its 64-byte block with the 0x80 byte and 8 bytes of
  // length data (55 + 1 + 8 = 64). 56 needs one more block, and 0 leaves no partial block.
  const struct {
    u32 remainder;
    std::array<u32, 4> digest;
  } cases[] = {
      {55, {0x766A5C99, 0x6D6F104A, 0xD4027DEE, 0x2CBCB6A5}},
      {56, {0xCF69F71A, 0xBDE9FA11, 0xB9418985, 0x08180CCA}},
      {0, {0x06ADF74B, 0x5FB916D2, 0x2EBE5340, 0x200E4EEA}},
  };
  for (const auto& [remainder, expected] : cases) {
    std::vector<u8> bytes(20 + 64 + remainder);
    std::iota(bytes.begin(), bytes.end(), u8(0));
    std::array<u32, 4> digest;
    CalculateContainerChecksum(bytes.data(), u32(bytes.size()),
                               reinterpret_cast<u8*>(digest.data()));
    CHECK(digest == expected);
  }
}

TEST_CASE("the stage and the feature flags decide the chunks") {
  // Flags of 0 still give an SFI0 chunk, while an empty optional gives none. The version has the
  // program type in its high half and 0x51, for model 5.1, below.
  const struct {
    ProgramType type;
    std::optional<u64> feature_flags;
    u32 version;
    std::string chunks;
  } cases[] = {
      {ProgramType::kVertex, 0, 0x10051, "RDEFISGNOSGNSHEXSFI0STAT"},
      {ProgramType::kDomain, 0, 0x40051, "RDEFISGNPCSGOSGNSHEXSFI0STAT"},
      {ProgramType::kGeometry, {}, 0x20051, "RDEFISGNOSG5SHEXSTAT"},
  };
  for (const auto& [type, feature_flags, version, chunks] : cases) {
    const Words declarations = {1}, code = {2, 3};
    Words container = {0xDEAD};
    WriteContainer({.program_type = type,
                    .declarations = declarations,
                    .code = code,
                    .feature_flags = feature_flags},
                   container);
    std::string found;
    // A header of 32 bytes is followed by one offset for each chunk, so the six chunks of the
    // vertex row start at 32 + 4 * 6 = 56.
    u32 offset = 32 + 4 * container[7];
    for (u32 i = 0; i < container[7]; ++i) {
      REQUIRE(container[8 + i] == offset);
      found.append(reinterpret_cast<const char*>(&container[offset / 4]), 4);
      offset += 8 + container[offset / 4 + 1];
    }
    CHECK(found == chunks);
    CHECK(container[6] == offset);
    CHECK(ChunkWords(container, FourCC::kProgram) == Words{version, 5, 1, 2, 3});
  }
}

TEST_CASE("a signature stores each name once and the unwritten components of outputs") {
  // For inputs, the second byte of an element's last word is the used mask. For outputs it is the
  // complement of the component mask, so 0b0011 gives 0x0C. Each output element also starts with a
  // stream word, which moves the name from 8 + 2 * 24 = 56 to 8 + 2 * 28 = 64.
  const Signature signature = {
      {"ABCD", 0, Name::kUndefined, ComponentType::kFloat, 0, 0b0011, 0b0001},
      {"ABCD", 1, Name::kClipDistance, ComponentType::kUInt, 5, 0b0100, 0}};
  Words container;
  WriteContainer(
      {.program_type = ProgramType::kGeometry, .inputs = signature, .outputs = signature},
      container);
  CHECK(ChunkWords(container, FourCC::kInputs) ==
        Words{2, 8, 56, 0, 0, 3, 0, 0x0103, 56, 1, 2, 1, 5, 0x0004, 0x44434241, 0xABABAB00});
  CHECK(ChunkWords(container, FourCC::kStreamOutputs) ==
        Words{2, 8, 0, 64, 0, 0, 3, 0, 0x0C03, 0, 64, 1, 2, 1, 5, 0x0B04, 0x44434241, 0xABABAB00});
  CHECK(ContainerReader(test::BytesOf(container)).ReadInputs() == signature);
}

TEST_CASE("reflection data links its tables and sorts constant buffers by id") {
  // Buffer "a" is given first but has id 1, so "b" precedes it in the sorted table. "b" has no
  // variables, and its variable offset, 156, is just the end of the variable of "a", 116 + 40.
  const Reflection reflection{
      .types = {{"f", VariableBaseType::kFloat, 4, 6}},
      .constant_buffers = {{"a", 1, 96, {{"v", 0, 96, 0, false}}}, {"b", 0, 16, {}}},
      .bindings = {Binding::ForTexture("t", 2, 3, BindingDimension::kTexture3D,
                                       ResourceReturnType::kFloat, 4),
                   Binding::ForConstantBuffer("a", 1, 4)}};
  Words container;
  WriteContainer({ProgramType::kPixel, reflection}, container);
  // clang-format off
  CHECK(ChunkWords(container, FourCC::kReflection) == Words{
      2, 164, 2, 216, 0xFFFF0501, 0x2500, 60, 0x25441313, 60, 24, 40, 40, 36, 12, 0,
      0x6C6C6550, 0x72646E61, 0xABAB0061,                     //  60: the creator
      0xABAB0066,                                             //  72: "f"
      0x00030001, 0x00040001, 6, 0, 0, 0, 0, 0, 72,           //  76: the type
      0xABAB0076,                                             // 112: "v"
      112, 0, 96, 0, 76, 0, 0xFFFFFFFF, 0, 0xFFFFFFFF, 0,     // 116: the variable
      0xABAB0061, 0xABAB0062,                                 // 156: "a", "b"
      160, 0, 156, 16, 0, 0,                                  // 164: buffer 0
      156, 1, 116, 96, 0, 0,                                  //      buffer 1
      0xABAB0074,                                             // 212: "t"
      212, 2, 5, 8, 0xFFFFFFFF, 3, 1, 12, 0, 2,               // 216: the bindings
      156, 0, 0, 0, 0, 4, 1, 1, 0, 1});
  // clang-format on
}

}  // namespace
}  // namespace qel::graphics::dxbc
