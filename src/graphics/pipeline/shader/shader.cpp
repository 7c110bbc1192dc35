/*
 * Holds a guest shader's microcode in host byte order, hands out its host translations and writes
 * both to disk for debugging. Translations are created on first request, one for each modification
 * value, and belong to the shader. The interpolator mask and the microcode's text dump draw on
 * results of AnalyzeUcode, so that has to run first for them to be meaningful.
 */
#include "graphics/pipeline/shader/shader.h"

#include <qel/memory/byte_order.h>

#include <algorithm>
#include <fstream>

namespace qel::graphics {
namespace {

namespace fs = std::filesystem;

// Writes "STEM.bin.STAGE" and, when there is text, "STEM.STAGE". Dumps are a debugging aid, so a
// file that cannot be opened is skipped.
ShaderDumpPaths WriteDump(fs::path folder, const std::string& stem, xenos::ShaderType type,
                          std::span<const std::byte> binary, const std::string* text) {
  // An empty folder means the current directory and must skip this step, as there is nothing to
  // create. Failure to create a folder throws, unlike failure to open a file.
  if (!folder.empty()) {
    folder = fs::absolute(folder);
    fs::create_directories(folder);
  }
  const char* stage = type == xenos::ShaderType::kVertex ? "vert" : "frag";
  ShaderDumpPaths paths{folder / fmt::format("{}.bin.{}", stem, stage)};
  std::ofstream(paths.binary, std::ios::binary)
      .write(reinterpret_cast<const char*>(binary.data()), std::ssize(binary));
  if (text) {
    paths.text = folder / fmt::format("{}.{}", stem, stage);
    std::ofstream(paths.text) << *text;
  }
  return paths;
}

}  // namespace

ShaderDumpPaths Shader::Translation::Dump(const fs::path& folder, const char* kind) const {
  if (!is_valid_) return {};
  // Hash and modification together keep translations of one shader from overwriting each other.
  return WriteDump(
      folder, fmt::format("shader_{:016X}_{:016X}.{}", shader_.ucode_hash(), modification_, kind),
      shader_.type(), std::as_bytes(std::span(translated_binary_)),
      host_disassembly_.empty() ? nullptr : &host_disassembly_);
}

Shader::Shader(xenos::ShaderType type, u64 ucode_hash, const u32* dwords, std::size_t dword_count,
               bool byte_swap)
    : type_(type), ucode_dwords_(dwords, dwords + dword_count), ucode_hash_(ucode_hash) {
  // The initializer has already sized the vector, so this only overwrites its contents with the
  // swapped dwords.
  if (byte_swap) memory::copy_and_swap_32_unaligned(ucode_dwords_.data(), dwords, dword_count);
}

Shader::~Shader() = default;

u32 Shader::GetInterpolatorInputMask(reg::SQ_PROGRAM_CNTL program_control,
                                     reg::SQ_CONTEXT_MISC context_misc,
                                     u32* param_gen_interpolator) const {
  u32 count = temp_register_count_;
  // With relative addressing, the highest absolute index no longer bounds what is read, so the
  // register count of the program does: a ps_num_reg of 7 means 8 registers.
  if (temps_dynamically_addressed_) count = std::max<u32>(count, program_control.ps_num_reg + 1);
  count = std::min(count, xenos::kMaxInterpolators);
  const u32 mask = (1u << count) - 1;
  // With a count of 5 the mask is 0b11111, and position 2 reduces it to 0b11011. A position at or
  // past the count is not read, so nothing is removed.
  if (program_control.param_gen && context_misc.param_gen_pos < count) {
    *param_gen_interpolator = context_misc.param_gen_pos;
    return mask & ~(1u << context_misc.param_gen_pos);
  }
  *param_gen_interpolator = kNoParamGenInterpolator;
  return mask;
}

Shader::Translation* Shader::GetOrCreateTranslation(u64 modification, bool* is_new) {
  // The lookup inserts a null entry for a new modification, so is_new has to be set before the
  // entry is filled.
  std::unique_ptr<Translation>& translation = translations_[modification];
  if (is_new) *is_new = !translation;
  if (!translation) translation = CreateTranslationInstance(modification);
  return translation.get();
}

// Pointers from GetOrCreateTranslation to this translation dangle afterwards; an unknown
// modification is ignored.
void Shader::DestroyTranslation(u64 modification) { translations_.erase(modification); }

ShaderDumpPaths Shader::DumpUcode(const fs::path& folder) const {
  return WriteDump(folder, fmt::format("shader_{:016X}.ucode", ucode_hash_), type_,
                   std::as_bytes(std::span(ucode_dwords_)),
                   analyzed_ ? &disassembly_text_ : nullptr);
}

std::unique_ptr<Shader::Translation> Shader::CreateTranslationInstance(u64 modification) {
  return std::make_unique<Translation>(*this, modification);
}

}  // namespace qel::graphics
