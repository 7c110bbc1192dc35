// Runs the conversion emitters on the GPU and compares them with the CPU's conversions.

#include <qel/bits.h>
#include <qel/graphics/float_formats.h>

#include <catch2/generators/catch_generators.hpp>
#include <cmath>
#include <functional>
#include <limits>

#include "dxbc/test_shader.h"
#include "gpu_device.h"
#include "graphics/pipeline/shader/dxbc/dxbc_translator.h"

namespace qel::graphics {
namespace {

namespace util = ui::d3d12::util;
using dxbc::Assembler;
using dxbc::Dest;
using dxbc::Src;
using Translator = DxbcShaderTranslator;

// Every conversion works in place on kValue.
constexpr dxbc::TempComponent kValue{0, 0}, kTemp1{0, 1}, kTemp2{0, 2};

u32 Bits(float value) { return std::bit_cast<u32>(value); }

// Thread i loads word i of the buffer into kValue, runs the emitted code and stores kValue back
// over the same word, so the result has one output for each input, in the same order.
std::vector<u32> Convert(const std::vector<u32>& inputs,
                         const std::function<void(Assembler&)>& emit) {
  test::TestShader shader(dxbc::ProgramType::kCompute);
  Assembler a = shader.assembler();
  constexpr dxbc::TempComponent kAddress{0, 3};
  a.OpDclUnorderedAccessViewRaw(0, Src::DclU(0, 0, 0));
  a.OpDclInput(Dest::VThreadID(0b001));
  a.OpDclTemps(1);
  a.OpDclThreadGroup(1, 1, 1);
  a.OpIShL(kAddress, Src::VThreadID(Src::kXXXX), Src::LU(2));
  a.OpLdRaw(kValue, kAddress, Src::U(0, 0));
  // The emitted code must leave its result in kValue and may use kTemp1 and kTemp2, but not
  // component 3, which still holds the address for the store below.
  emit(a);
  a.OpStoreRaw(Dest::U(0, 0, 0b0001), kAddress, kValue);
  a.OpRet();

  test::GpuDevice gpu;
  const u64 size = inputs.size() * sizeof(u32);
  // The buffer is rounded up to 16 bytes, while only `size` bytes are copied in and only the input
  // words are read back.
  ID3D12Resource* buffer = gpu.CreateBuffer(round_up(size, 16));
  gpu.list()->CopyBufferRegion(buffer, 0, gpu.Upload(inputs), 0, size);
  gpu.Barrier();
  const auto views = gpu.CreateHeap(D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV, 1);
  util::CreateBufferRawUAV(gpu.device(), views.cpu(0), buffer, round_up(size, 16));
  const D3D12_DESCRIPTOR_RANGE range = {D3D12_DESCRIPTOR_RANGE_TYPE_UAV, 1};
  ID3D12RootSignature* root = gpu.CreateRootSignature({util::RootTable(range)});
  gpu.list()->SetDescriptorHeaps(1, &views.heap);
  gpu.list()->SetComputeRootSignature(root);
  gpu.list()->SetPipelineState(gpu.CreateComputePipeline(root, shader.Container()));
  gpu.list()->SetComputeRootDescriptorTable(0, views.gpu(0));
  // One group per input, as a group is a single thread; D3D12 allows at most 65535 groups in a
  // dimension.
  gpu.list()->Dispatch(inputs.size(), 1, 1);
  return gpu.ReadBuffer(buffer, inputs.size());
}

struct Cases {
  void Add(u32 input, u32 output) {
    inputs.push_back(input);
    outputs.push_back(output);
  }
  // All cases go through one dispatch, and outputs are compared as bit patterns, so a float result
  // must match to the last bit.
  void Check(const std::function<void(Assembler&)>& emit) const {
    const std::vector<u32> actual = Convert(inputs, emit);
    for (std::size_t i = 0; i < inputs.size(); ++i) {
      INFO(fmt::format("{:08X} gives {:08X}, not {:08X}", inputs[i], actual[i], outputs[i]));
      REQUIRE(actual[i] == outputs[i]);
    }
  }

  std::vector<u32> inputs, outputs;
};

// Both sides are floats that represent integer codes; their last bit depends on whether the GPU
// fuses a multiply and an add.
void EmitToCode(Assembler& a, float maximum) {
  a.OpMul(kValue, kValue, Src::LF(maximum));
  a.OpRoundNE(kValue, kValue);
  a.OpFToU(kValue, kValue);
}

TEST_CASE("Gamma conversions agree with the CPU for every code") {
  Cases decode, encode, round_trip;
  for (u32 code = 0; code < 256; ++code) {
    decode.Add(Bits(code / 255.0f), std::lround(xenos::PWLGammaToLinear(code / 255.0f) * 1023));
    round_trip.Add(Bits(code / 255.0f), code);
  }
  // Inputs outside 0 to 1 must saturate to the end codes.
  decode.Add(Bits(1.5f), 1023);
  decode.Add(Bits(-1.0f), 0);
  for (u32 code = 0; code < 1024; ++code) {
    encode.Add(Bits(code / 1023.0f), std::lround(xenos::LinearToPWLGamma(code / 1023.0f) * 255));
  }

  decode.Check([](Assembler& a) {
    Translator::PWLGammaToLinear(a, kValue, kValue, false, kTemp1, kTemp2);
    EmitToCode(a, 1023);
  });
  encode.Check([](Assembler& a) {
    Translator::LinearToPWLGamma(a, kValue, kValue, kTemp1, kTemp2);
    EmitToCode(a, 255);
  });
  // Decodes and encodes again in one shader, adding the bias to the linear value in between. Each
  // of the 256 codes must come back unchanged.
  round_trip.Check([](Assembler& a) {
    Translator::PWLGammaToLinear(a, kValue, kValue, true, kTemp1, kTemp2);
    a.OpAdd(kValue, kValue, Src::LF(Translator::kGammaRoundTripBias));
    Translator::LinearToPWLGamma(a, kValue, kValue, kTemp1, kTemp2);
    EmitToCode(a, 255);
  });
}

TEST_CASE("7e3 conversions agree with the CPU for every code, and round to even") {
  Cases decode, encode;
  for (u32 code = 0; code < 1024; ++code) {
    const float value = xenos::Float7e3To32(code);
    // The code sits in bits 10 to 19 with ones below it and in the top two bits, so a decoder that
    // fails to mask its field gives a wrong value. Code 1 becomes 0xC00007FF.
    decode.Add(0xC00003FF | code << 10, Bits(value));
    encode.Add(Bits(value), code);
    if (code == 1023) break;
    // A tie goes to the even neighbour: halfway above code 4 gives 4, halfway above code 5 gives
    // 6. Moving 256 float steps off the tie must give the nearer code. The last code has no
    // successor, hence the break.
    const float halfway = (value + xenos::Float7e3To32(code + 1)) / 2;
    encode.Add(Bits(halfway), code + (code & 1));
    encode.Add(Bits(halfway) - 256, code);
    encode.Add(Bits(halfway) + 256, code + 1);
  }
  // This check must come before the cases below are added, since only the unclamped emitter is
  // given negative, NaN and too large inputs.
  encode.Check([](Assembler& a) { Translator::PreClampedFloat32To7e3(a, kValue, kValue, kTemp1); });
  for (const float value : {-1.0f, -0.0f, std::numeric_limits<float>::quiet_NaN()}) {
    encode.Add(Bits(value), 0);
  }
  for (const float value : {32.0f, std::numeric_limits<float>::infinity()}) {
    encode.Add(Bits(value), 1023);
  }

  // The source doubles as the exponent temporary.
  decode.Check(
      [](Assembler& a) { Translator::Float7e3To32(a, kValue, kValue, 10, kValue, kTemp1); });
  encode.Check([](Assembler& a) { Translator::UnclampedFloat32To7e3(a, kValue, kValue, kTemp1); });
}

TEST_CASE("20e4 conversions agree with the CPU around every power of two") {
  const bool halved = GENERATE(false, true);
  const float scale = halved ? 0.5f : 1.0f;
  const float largest = xenos::Float20e4To32(0xFFFFFF);

  std::vector<float> values = {0.0f, largest};
  // A float has three more mantissa bits than 20e4, so normal codes are 8 float steps apart, and
  // 20 steps to each side cross several rounding ties. Negative steps work through unsigned
  // wraparound.
  for (i32 exponent = -40; exponent <= 1; ++exponent) {
    for (const float mantissa : {1.0f, 1.5f}) {
      for (i32 ulps = -20; ulps <= 20; ++ulps) {
        const auto value = std::bit_cast<float>(Bits(std::ldexp(mantissa, exponent)) + ulps);
        if (value <= largest) values.push_back(value);
      }
    }
  }

  // Decoding doesn't depend on the rounding mode, so the codes of both modes are collected here
  // and checked once after the loop.
  Cases decode;
  for (const bool round : {false, true}) {
    Cases encode;
    for (const float value : values) {
      const u32 code = xenos::Float32To20e4(value, round);
      encode.Add(Bits(value * scale), code);
      // The code is in the upper 24 bits, and the low 8 are all ones to show that they don't leak
      // into the depth. When halved, the float side is scaled by 0.5, so a value of 1 is 0.5
      // there.
      decode.Add(code << 8 | 0xFF, Bits(xenos::Float20e4To32(code) * scale));
    }
    encode.Check([&](Assembler& a) {
      Translator::PreClampedDepthTo20e4(a, kValue, kValue, kTemp1, round, halved);
    });
  }
  decode.Check([&](Assembler& a) {
    Translator::Depth20e4To32(a, kValue, kValue, 8, kTemp1, kTemp2, halved);
  });
}

}  // namespace
}  // namespace qel::graphics
