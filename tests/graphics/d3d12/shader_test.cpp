/*
 * Checks the text and the log messages that a translation produces when it disassembles its DXBC
 * and DXIL. Fakes stand in for the converter and compiler interfaces, and the global failing_step
 * names the one call that fails. The program goes from Convert through a pinned blob to
 * Disassemble and then to UTF-8, and the fakes ignore its content. The blobs are globals that
 * count references, so a leak in one case can be seen after it.
 */
#include "graphics/d3d12/shader.h"

#include <catch2/catch_test_macros.hpp>
#include <cstdlib>

#include "captured_log.h"

namespace qel::graphics::d3d12 {
namespace {

// An object that lives outside the heap and only counts its references.
template <typename Interface>
struct Fake : Interface {
  HRESULT QueryInterface(const IID&, void**) override { return E_NOINTERFACE; }
  uint32_t AddRef() override { return ++references; }
  // Nothing is deleted at zero, so the same objects serve all cases.
  uint32_t Release() override { return --references; }
  // Starts at 0, not at 1 as for a created COM object, so balanced calls end at 0 again.
  uint32_t references = 0;
};

struct Blob final : Fake<ID3DBlob> {
  explicit Blob(std::string text) : text(std::move(text)) {}
  void* GetBufferPointer() override { return text.data(); }
  // Counts the terminating zero too: 5 for "dxbc".
  size_t GetBufferSize() override { return text.size() + 1; }
  // The caller receives a reference of its own and has to release it.
  HRESULT Return(ID3DBlob** out) {
    AddRef();
    *out = this;
    return S_OK;
  }
  std::string text;
};

Blob dxbc_text("dxbc"), dxil_program("program"), dxil_text("dxil");
enum Step { kNoStep, kConvert, kPin, kDisassemble, kUtf8 } failing_step;

struct Converter final : Fake<IDxbcConverter> {
  HRESULT Convert(const void*, uint32_t, const char16_t*, void** dxil, uint32_t* size,
                  char16_t**) override {
    if (failing_step == kConvert) return E_FAIL;
    *dxil = std::malloc(*size = 4);
    return S_OK;
  }
};
struct Utils final : Fake<IDxcUtils> {
  HRESULT CreateBlobFromPinned(const void*, uint32_t, uint32_t, IDxcBlob** blob) override {
    return failing_step == kPin ? E_FAIL : dxil_program.Return(blob);
  }
  HRESULT GetBlobAsUtf8(IDxcBlob* text, IDxcBlob** utf8) override {
    // The cast holds because the text comes from Compiler, which returns a Blob. The same object
    // goes out again with a second reference.
    return failing_step == kUtf8 ? E_FAIL : static_cast<Blob*>(text)->Return(utf8);
  }
};
struct Compiler final : Fake<IDxcCompiler> {
  HRESULT Disassemble(IDxcBlob*, IDxcBlob** text) override {
    return failing_step == kDisassemble ? E_FAIL : dxil_text.Return(text);
  }
};

HRESULT Disassemble(const void*, size_t, uint32_t, const char*, ID3DBlob** text) {
  return dxbc_text.Return(text);
}

TEST_CASE("The host disassembly joins the listings that could be made") {
  // A case without errors expects an empty log. With dxbc false, the entry point is given but must
  // go unused.
  const struct {
    bool dxbc;
    PFN_D3D_DISASSEMBLE entry;
    bool dxil;
    Step failure;
    const char* text;
    std::vector<std::string> errors;
  } kCases[] = {
      {true, Disassemble, true, kNoStep, "dxbc\n\ndxil"},
      {false, Disassemble, false, kNoStep, ""},
      {false, Disassemble, true, kNoStep, "dxil"},
      {true,
       nullptr,
       true,
       kNoStep,
       "dxil",
       {"Failed to disassemble DXBC shader 00000000000000AB"}},
      {true,
       Disassemble,
       true,
       kConvert,
       "dxbc",
       {"Failed to convert shader 00000000000000AB to DXIL"}},
      {true,
       Disassemble,
       true,
       kPin,
       "dxbc",
       {"Failed to create a blob with DXIL shader 00000000000000AB"}},
      {true,
       Disassemble,
       true,
       kDisassemble,
       "dxbc",
       {"Failed to disassemble DXIL shader 00000000000000AB"}},
      {true,
       Disassemble,
       true,
       kUtf8,
       "dxbc",
       {"Failed to get DXIL shader 00000000000000AB disassembly as UTF-8"}},
  };
  Converter converter;
  Utils utils;
  Compiler compiler;
  const DxilDisassembler tools{&converter, &utils, &compiler};
  D3D12Shader shader(xenos::ShaderType::kPixel, 0xAB, nullptr, 0, false);
  // One translation serves all cases, so its text must be replaced each time: the second case
  // expects an empty text after "dxbc\n\ndxil".
  D3D12Translation& translation = *shader.GetOrCreateTranslation(0);
  for (const auto& [dxbc, entry, dxil, failure, text, errors] : kCases) {
    const test::CapturedLog log;
    failing_step = failure;
    translation.DisassembleDxbcAndDxil(dxbc, entry, dxil ? tools : DxilDisassembler{});
    CHECK(translation.host_disassembly() == text);
    CHECK(log.Messages() == errors);
    // A missing Release leaves the sum above 0, and one too many wraps a count around to
    // 0xFFFFFFFF.
    CHECK(dxbc_text.references + dxil_program.references + dxil_text.references == 0);
  }
}

}  // namespace
}  // namespace qel::graphics::d3d12
