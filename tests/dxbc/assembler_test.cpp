#include "dxbc/assembler.h"

#include <array>
#include <catch2/catch_test_macros.hpp>

namespace qel::graphics::dxbc {
namespace {

using Words = std::vector<u32>;

TEST_CASE("instructions are encoded token for token") {
  using A = Assembler&;
  const struct {
    const char* text;
    void (*write)(A);
    Words words;
  } cases[] = {
      {"mov r0.x, l(1.0)",
       [](A a) { a.OpMov(Dest::R(0, 1), Src::LF(1)); },
       {0x05000036, 0x00100012, 0, 0x00004001, 0x3F800000}},
      {"mov_sat r1, r2.xxxx",
       [](A a) { a.OpMov(Dest::R(1), Src::R(2, Src::kXXXX), true); },
       {0x05002036, 0x001000F2, 1, 0x00100006, 2}},
      {"unread swizzle fields repeat the lowest read one",
       [](A a) { a.OpMov(Dest::R(0, 0b0110), Src::R(1)); },
       {0x05000036, 0x00100062, 0, 0x00100656, 1}},
      {"unread literals are 0",
       [](A a) { a.OpMov(Dest::R(0, 0b0101), Src::LU(1, 2, 3, 4)); },
       {0x08000036, 0x00100052, 0, 0x00004E46, 1, 0, 3, 0}},
      {"modifiers fold into float literals",
       [](A a) { a.OpAdd(Dest::R(0, 1), -Src::LF(0), Src::LF(-2).Abs()); },
       {0x07000000, 0x00100012, 0, 0x4001, 0x80000000, 0x4001, 0x40000000}},
      {"modifiers fold into integer literals",
       [](A a) {
         a.OpIMAD(Dest::R(0, 1), -Src::LI(5), Src::LU(0x80000000).Abs(), Src::LI(-3).Abs());
       },
       {0x09000023, 0x00100012, 0, 0x4001, 0xFFFFFFFB, 0x4001, 0x80000000, 0x4001, 3}},
      {"mov r0.y, -|x0[r7.z].y|",
       [](A a) { a.OpMov(Dest::R(0, 2), -Src::X(0, Index::Relative(7, 2)).Abs()); },
       {0x08000036, 0x00100022, 0, 0x8420301A, 0xC1, 0, 0x0010002A, 7}},
      {"mov oDepth, CB1[2][r0.x + 3].x",
       [](A a) { a.OpMov(Dest::ODepth(), Src::CB(1, 2, Index::Relative(0, 0, 3))); },
       {0x08000036, 0x0000C001, 0x3030800A, 1, 2, 3, 0x0010000A, 0}},
      {"sincos null, r0.z, r1.z",
       [](A a) { a.OpSinCos(Dest::Null(), Dest::R(0, 4), Src::R(1)); },
       {0x0600004D, 0x0000D000, 0x00100042, 0, 0x0010002A, 1}},
      {"sample_l(1, -1, 0) r0.x, r1.xyxx, T2[3].xxxx, S4[5], l(0)",
       [](A a) {
         a.OpSampleL(Dest::R(0, 1), Src::R(1), 2, Src::T(2, 3), Src::S(4, 5), Src::LF(0), 1, -1);
       },
       {0x8E000048, 0x0001E201, 0x00100012, 0, 0x00100046, 1, 0x00207006, 2, 3, 0x00206000, 4, 5,
        0x4001, 0}},
      {"atomic_or U0[1], r2.x, l(9)",
       [](A a) { a.EmitAtomicOp(Opcode::kAtomicOr, Dest::U(0, 1, 0), Src::R(2), 1, Src::LU(9)); },
       {0x080000AA, 0x0021E000, 0, 1, 0x0010000A, 2, 0x4001, 9}},
      {"retc_nz r0.w",
       [](A a) { a.OpRetC(true, Src::R(0, Src::kWWWW)); },
       {0x0304003F, 0x0010003A, 0}},
      {"dcl_input_ps_sgv v3.x, is_front_face",
       [](A a) { a.OpDclInputPSSGV(Dest::V(3, 1), Name::kIsFrontFace); },
       {0x04000863, 0x00101012, 3, 9}},
      {"dcl_input vCoverage",
       [](A a) { a.OpDclInput(Dest::VCoverage()); },
       {0x0200005F, 0x00023001}},
      {"dcl_sampler S0[0:*], space=2",
       [](A a) { a.OpDclSampler(Src::DclS(0, 0, kUnbounded), {}, 2); },
       {0x0600005A, 0x00306E46, 0, 0, 0xFFFFFFFF, 2}},
      {"a comment", [](A a) { a.Comment("exec"); }, {53, 4, 0x63657865, 0xABABAB00}},
  };
  for (const auto& [text, write, words] : cases) {
    INFO(text);
    Words code;
    Statistics statistics;
    Assembler assembler(code, statistics);
    write(assembler);
    CHECK(code == words);
  }
}

TEST_CASE("statistics count instructions by kind, and declarations apart") {
  Words code;
  Statistics statistics;
  Assembler a(code, statistics);
  a.OpDclOutput(Dest::O(0));
  const std::size_t temps = a.OpDclTemps(3);
  a.Comment("not counted");
  a.OpMov(Dest::X(0, 1), Src::R(0));
  a.OpMov(Dest::R(0), Src::R(1));
  a.OpDP2(Dest::R(0), Src::R(0), Src::R(1));
  a.OpRet();
  CHECK(code[temps - 1] == 0x02000068);
  CHECK(code[temps] == 3);
  const Statistics expected{.instruction_count = 4,
                            .temp_register_count = 3,
                            .dcl_count = 1,
                            .float_instruction_count = 1,
                            .static_flow_control_count = 1,
                            .array_instruction_count = 1,
                            .mov_instruction_count = 1};
  using Counters = std::array<u32, 37>;
  CHECK(std::bit_cast<Counters>(statistics) == std::bit_cast<Counters>(expected));
}

}  // namespace
}  // namespace qel::graphics::dxbc
