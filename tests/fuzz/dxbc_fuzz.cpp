// Damages sample shaders and repairs their checksum. The translator must refuse the result or
// produce a valid module: a driver may crash on any other.
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "dxbc/instruction_reader.h"
#include "dxbc/sample_shaders.h"
#include "dxbc/spirv_reflection.h"
#include "dxbc/spirv_validation.h"

namespace {

using namespace qel::graphics::dxbc;
using Instructions = std::vector<std::vector<u32>>;

// The first three kinds change whole instructions in EditProgram, the others change words in
// EditContainer, and each function passes over the kinds of the other. kCount is no edit but the
// divisor in Edit::kind.
enum class EditKind : u8 { kInsert, kErase, kSetOpcode, kFlipBit, kSetWord, kTruncate, kCount };

// Copied straight from the input: eight bytes without padding, and any values form a usable edit.
// A kind_byte of 8 gives 8 % 6 = 2, which is kSetOpcode.
struct Edit {
  u8 kind_byte;
  u8 bit;
  u16 position;
  u32 value;

  EditKind kind() const { return EditKind(kind_byte % u8(EditKind::kCount)); }
};

// Relies on lengths that are above zero and stay within the code. It only gets the samples' own
// code, before any edit.
Instructions Split(std::span<const u32> code) {
  Instructions instructions;
  while (!code.empty()) {
    const std::size_t length = InstructionReader(code).length();
    instructions.emplace_back(code.begin(), code.begin() + length);
    code = code.subspan(length);
  }
  return instructions;
}

// Edits of whole instructions get past the reader, into flow control and the stages' rules.
void EditProgram(std::span<const Edit> edits, const Instructions& donors, std::vector<u32>& code) {
  Instructions program = Split(code);
  for (const Edit& edit : edits) {
    // Erasing can leave no instruction, and the modulus below needs a size above zero.
    if (program.empty()) break;
    const auto place = program.begin() + edit.position % program.size();
    if (edit.kind() == EditKind::kInsert) program.insert(place, donors[edit.value % donors.size()]);
    if (edit.kind() == EditKind::kErase) program.erase(place);
    // Only the low eight bits change, so the length in the upper bits still fits the words:
    // 0x05000036 with a `bit` of 0x38 becomes 0x05000038.
    if (edit.kind() == EditKind::kSetOpcode) place->front() = (place->front() & ~0xFFu) | edit.bit;
  }
  code.clear();
  for (const auto& words : program) code.insert(code.end(), words.begin(), words.end());
}

void EditContainer(std::span<const Edit> edits, std::vector<u32>& container) {
  constexpr std::size_t kHeaderWords = 8, kSizeWord = 6;
  for (const Edit& edit : edits) {
    const std::size_t position = edit.position % container.size();
    if (edit.kind() == EditKind::kFlipBit) container[position] ^= 1u << (edit.bit % 32);
    if (edit.kind() == EditKind::kSetWord) container[position] = edit.value;
    // The header always survives, so the size word exists and the container never becomes empty. A
    // cut at word 20 stores a size of 80 bytes.
    if (edit.kind() == EditKind::kTruncate && position >= kHeaderWords) {
      container.resize(position);
      container[kSizeWord] = u32(position * sizeof(u32));
    }
  }
  // Comes after the last edit, since any later change would make the checksum stale. It is stored
  // from word 1 on.
  CalculateContainerChecksum(container.data(), u32(container.size() * sizeof(u32)),
                             reinterpret_cast<u8*>(&container[1]));
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const u8* data, std::size_t size) {
  static const auto samples = qel::test::SampleShaders();
  static const Instructions donors = [] {
    Instructions all;
    for (const auto& sample : samples) {
      for (auto& instruction : Split(sample.shader.code)) all.push_back(std::move(instruction));
    }
    return all;
  }();
  // One byte picks the sample and at least one whole edit must follow, so 9 bytes are the minimum.
  // An incomplete edit at the end is ignored.
  if (size <= sizeof(Edit)) return 0;
  std::vector<Edit> edits((size - 1) / sizeof(Edit));
  std::memcpy(edits.data(), data + 1, edits.size() * sizeof(Edit));

  qel::test::SampleShader sample = samples[data[0] % samples.size()];
  // The top bit resets the options other than these two to their defaults.
  if (data[0] & 0x80) sample.options = {sample.options.stage, sample.options.heap_ranges};
  EditProgram(edits, donors, sample.shader.code);
  std::vector<u32> container = sample.shader.Container();
  EditContainer(edits, container);

  const auto result = TranslateToSpirv(qel::test::BytesOf(container), sample.options);
  if (!result) return 0;
  const std::string errors = qel::test::SpirvErrors(result->words);
  // A module that validates must also pass reflection; if only that fails, the message below has
  // no error text.
  if (errors.empty() && ReflectSpirv(result->words)) return 0;
  std::fprintf(stderr, "Invalid SPIR-V: %s\n", errors.c_str());
  std::abort();
}
