/*
 * Turns a translated shader's DXBC binary into readable listings and creates the Direct3D 12
 * translation objects. DisassembleDxbcAndDxil passes the same binary to two helpers, one reading
 * it directly and one going through DXIL, and stores the joined text in the translation. The
 * helpers return nullopt on failure, so one listing can be lost without the other.
 */
#include "graphics/d3d12/shader.h"

#include <qel/logging.h>

#include <cstdlib>
#include <cstring>
#include <optional>
#include <span>

namespace qel::graphics::d3d12 {
namespace {

// The length stops at the first null character or at the end of the blob, so the text may come
// with or without a terminator.
std::string TextOf(ID3DBlob& blob) {
  const auto* text = static_cast<const char*>(blob.GetBufferPointer());
  return {text, strnlen(text, blob.GetBufferSize())};
}

std::optional<std::string> DisassembleDxbc(PFN_D3D_DISASSEMBLE disassemble,
                                           std::span<const u8> dxbc, u64 hash) {
  constexpr u32 kFlags =
      D3D_DISASM_ENABLE_INSTRUCTION_NUMBERING | D3D_DISASM_ENABLE_INSTRUCTION_OFFSET;
  ComPtr<ID3DBlob> text;
  // A missing disassembler function takes the same path as a failed call.
  if (!disassemble || FAILED(disassemble(dxbc.data(), dxbc.size(), kFlags, nullptr,
                                         text.ReleaseAndGetAddressOf()))) {
    QEL_LOG_ERROR(log::gpu, "Failed to disassemble DXBC shader {:016X}", hash);
    return std::nullopt;
  }
  return TextOf(*text);
}

std::optional<std::string> DisassembleDxil(const DxilDisassembler& tools, std::span<const u8> dxbc,
                                           u64 hash) {
  void* dxil = nullptr;
  u32 dxil_size = 0;
  if (FAILED(tools.converter->Convert(dxbc.data(), static_cast<u32>(dxbc.size()), nullptr, &dxil,
                                      &dxil_size, nullptr)) ||
      !dxil) {
    QEL_LOG_ERROR(log::gpu, "Failed to convert shader {:016X} to DXIL", hash);
    return std::nullopt;
  }
  const std::unique_ptr<void, decltype(&std::free)> dxil_owner(dxil, &std::free);

  // CreateBlobFromPinned refers to the DXIL without copying it, so these blobs are declared after
  // the owner of that memory and released before it.
  ComPtr<IDxcBlob> program, text, utf8;
  if (FAILED(tools.utils->CreateBlobFromPinned(dxil, dxil_size, 0,
                                               program.ReleaseAndGetAddressOf()))) {
    QEL_LOG_ERROR(log::gpu, "Failed to create a blob with DXIL shader {:016X}", hash);
  } else if (FAILED(tools.compiler->Disassemble(program.Get(), text.ReleaseAndGetAddressOf()))) {
    QEL_LOG_ERROR(log::gpu, "Failed to disassemble DXIL shader {:016X}", hash);
  } else if (FAILED(tools.utils->GetBlobAsUtf8(text.Get(), utf8.ReleaseAndGetAddressOf()))) {
    QEL_LOG_ERROR(log::gpu, "Failed to get DXIL shader {:016X} disassembly as UTF-8", hash);
  } else {
    return TextOf(*utf8);
  }
  return std::nullopt;
}

}  // namespace

void D3D12Translation::DisassembleDxbcAndDxil(bool disassemble_dxbc,
                                              PFN_D3D_DISASSEMBLE dxbc_disassembler,
                                              const DxilDisassembler& dxil) {
  const u64 hash = shader().ucode_hash();
  std::optional<std::string> text;
  if (disassemble_dxbc) text = DisassembleDxbc(dxbc_disassembler, translated_binary(), hash);
  if (dxil) {
    if (const auto listing = DisassembleDxil(dxil, translated_binary(), hash)) {
      // The blank line appears only between two listings. If the DXBC one is absent, the DXIL one
      // stands alone.
      text = text ? *text + "\n\n" + *listing : *listing;
    }
  }
  set_host_disassembly(std::move(text).value_or(""));
}

D3D12Translation* D3D12Shader::GetTranslation(u64 modification) const {
  const auto found = translations().find(modification);
  return found != translations().end() ? static_cast<D3D12Translation*>(found->second.get())
                                       : nullptr;
}

// The downcasts to D3D12Translation, here and in the header, rely on this factory creating no
// other type.
std::unique_ptr<Shader::Translation> D3D12Shader::CreateTranslationInstance(u64 modification) {
  return std::make_unique<D3D12Translation>(*this, modification);
}

}  // namespace qel::graphics::d3d12
