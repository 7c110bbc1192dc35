// Translating DXBC must be a small part of creating a pipeline: the driver should take at least 20
// times as long.
#include <qel/platform/env.h>
#include <qel/ui/d3d12/d3d12_util.h>

#include <cstdio>
#include <cstdlib>

#include "bench.h"
#include "dxbc/spirv_translator.h"
#include "dxbc/test_shader.h"

namespace qel::bench {

namespace {

using namespace graphics::dxbc;
namespace util = ui::d3d12::util;

// The generated shader stops near this count rather than exactly at it, because the loop in
// MakeShader finishes any round it has begun.
constexpr u32 kInstructionCount = 1500;
constexpr u32 kTemps = 8;

// Resembles a translated guest shader: arithmetic on constants, with a predicate now and then.
// Every result feeds the output, so that the driver can drop nothing.
std::vector<u32> MakeShader() {
  // Values pass through the registers like a chain: each round rewrites one of eight registers
  // from its old value, a constant and another register, so no round can be dropped without
  // changing what is stored at the end.
  test::TestShader shader(ProgramType::kCompute);
  Assembler a = shader.assembler();
  a.OpDclConstantBuffer(Src::DclCB(0, 0, 0), 256);
  a.OpDclUnorderedAccessViewRaw(0, Src::DclU(0, 0, 0));
  a.OpDclTemps(kTemps + 1);
  a.OpDclThreadGroup(64, 1, 1);
  // Starting from the thread ID keeps the driver from working out the results at compile time.
  for (u32 i = 0; i < kTemps; ++i) a.OpUToF(Dest::R(i), Src::VThreadID());
  // The assembler's running count ends the loop, since rounds differ in length: five instructions,
  // or seven in every fourth. The bound leaves room for the eight stores that follow.
  for (u32 i = 0; shader.contents.statistics.instruction_count < kInstructionCount - kTemps; ++i) {
    const Dest result = Dest::R(i % kTemps);
    const Src own = Src::R(i % kTemps);
    // Never the same register as own. In round 10, own is r2 and other is r5, last written in
    // round 5.
    const Src other = Src::R((i + 3) % kTemps, Swizzle("yzwx"));
    const Src constant = Src::CB(0, 0, i % 256);
    const Src scratch = Src::R(kTemps);
    a.OpMin(Dest::R(kTemps), own.Abs(), constant.Abs());
    // The minimum of the two magnitudes is zero where either factor is zero, so r8 becomes a mask
    // of those components. MOVC then puts other there and keeps the MAD result elsewhere.
    a.OpEQ(Dest::R(kTemps), scratch, Src::LF(0));
    a.OpMAD(result, own, constant, -other);
    a.OpMovC(result, scratch, other, own);
    if (i % 4 == 0) a.OpIf(true, scratch);
    a.OpDP4(result.Mask(0b0010), own, other, true);
    if (i % 4 == 0) a.OpEndIf();
  }
  // The offsets run from 0 to 112 and are the same for all threads, because the stores serve only
  // to keep the results alive.
  for (u32 i = 0; i < kTemps; ++i) a.OpStoreRaw(Dest::U(0, 0), Src::LU(16 * i), Src::R(i));
  return shader.Container();
}

[[noreturn]] void Fail(const char* what) {
  std::fprintf(stderr, "gpu_dxbc: %s\n", what);
  std::exit(1);
}

}  // namespace

void gpu_dxbc() {
  // Set before the provider exists, so that the driver sees it when it starts. With the cache on,
  // repeated creations of this one pipeline could skip the compilation that is to be timed.
  if (!platform::env::set("MESA_SHADER_CACHE_DISABLE", "true"))
    Fail("cannot turn the shader cache off");
  const auto provider = ui::d3d12::D3D12Provider::Create();
  if (!provider) Fail("there is no graphics device");
  const D3D12_DESCRIPTOR_RANGE range = {D3D12_DESCRIPTOR_RANGE_TYPE_UAV, 1};
  const D3D12_ROOT_PARAMETER parameters[] = {util::RootCBV(0), util::RootTable(range)};
  const auto root_signature = util::CreateRootSignature(*provider, {2, parameters});

  const std::vector<u32> container = MakeShader();
  std::vector<u32> spirv;
  // The words of the last run stay in spirv, which the pipeline creation below needs.
  const double translation = Measure(
      [&] { spirv = TranslateToSpirv(test::BytesOf(container), {Stage::kCompute}).value().words; });
  const double creation = Measure([&] {
    if (!util::CreateComputePipeline(provider->GetDevice(), spirv.data(),
                                     spirv.size() * sizeof(u32), root_signature.Get())) {
      Fail("cannot create the pipeline");
    }
  });
  Print("translate 1,500 DXBC instructions", translation);
  Print("the driver creates their pipeline", creation, "the translation", translation);
}

}  // namespace qel::bench
