#include "codegen/instructions/disassembler.h"

#include <catch2/catch_test_macros.hpp>
#include <string>

namespace qel::codegen {
namespace {

std::string Text(u32 address, u32 word) {
  const Instruction insn = DisassembleInstruction(address, word);
  if (!insn.opcode) return insn.text;
  return insn.text.empty() ? insn.opcode->name : std::string(insn.opcode->name) + ' ' + insn.text;
}

struct Case {
  u32 word;
  const char* text;
};

TEST_CASE("Instructions read as an assembler writes them") {
  // clang-format off
  const Case kCases[] = {
      {0x7C642A14, "add r3,r4,r5"},
      {0x7C642A15, "add. r3,r4,r5"},
      {0x7C642D10, "subfeo r3,r4,r5"},
      {0x3861FFF0, "addi r3,r1,-16"},
      {0x38617FFF, "addi r3,r1,32767"},
      {0x3860FFFF, "li r3,-1"},
      {0x3C648000, "addis r3,r4,-32768"},
      {0x3C608000, "lis r3,-32768"},
      {0x2C03FFFB, "cmpwi r3,-5"},
      {0x2B03FFFF, "cmplwi cr6,r3,65535"},
      {0x7FA32000, "cmpd cr7,r3,r4"},
      {0x7C832378, "mr r3,r4"},
      {0x7C832379, "mr. r3,r4"},
      {0x7C832B78, "or r3,r4,r5"},
      {0x7C8320F8, "not r3,r4"},
      {0x7C8328F8, "nor r3,r4,r5"},
      {0x60000000, "nop"},
      {0x60630001, "ori r3,r3,1"},
      {0x7083FFFF, "andi. r3,r4,65535"},
      {0x5483283E, "rotlwi r3,r4,5"},
      {0x5483063E, "clrlwi r3,r4,24"},
      {0x5483298E, "rlwinm r3,r4,5,6,7"},
      {0x5C83283E, "rotlw r3,r4,r5"},
      {0x5083F83F, "rlwimi. r3,r4,31,0,31"},
      {0x7883F802, "rotldi r3,r4,63"},
      {0x78830020, "clrldi r3,r4,32"},
      {0x788308A2, "rldicl r3,r4,33,34"},
      {0x78830FA6, "rldicr r3,r4,33,62"},
      {0x78832FF0, "rldcl r3,r4,r5,63"},
      {0x7C83FE70, "srawi r3,r4,31"},
      {0x7C83FE76, "sradi r3,r4,63"},
      {0x8061FFFC, "lwz r3,-4(r1)"},
      {0x80600008, "lwz r3,8(0)"},
      {0x84640008, "lwzu r3,8(r4)"},
      {0xE8648000, "ld r3,-32768(r4)"},
      {0xE8640006, "lwa r3,4(r4)"},
      {0xF821FF91, "stdu r1,-112(r1)"},
      {0x7C60282E, "lwzx r3,0,r5"},
      {0x7C64292D, "stwcx. r3,r4,r5"},
      {0xBDC1FFB8, "stmw r14,-72(r1)"},
      {0xC9CCFF70, "lfd f14,-144(r12)"},
      {0xEC2220FA, "fmadds f1,f2,f3,f4"},
      {0xFF011000, "fcmpu cr6,f1,f2"},
      {0xFDFE1D8E, "mtfsf 255,f3"},
      {0x4C9C0000, "mcrf cr1,cr7"},
      {0x4CC0F982, "crxor 4*cr1+eq,lt,4*cr7+so"},
      {0x4CC63182, "crxor 4*cr1+eq,4*cr1+eq,4*cr1+eq"},
      {0x4C231842, "crnor gt,so,so"},
      {0x7C0802A6, "mflr r0"},
      {0x7C6042A6, "mfspr r3,256"},
      {0x7C600026, "mfcr r3"},
      {0x7C720026, "mfocrf r3,32"},
      {0x7C681120, "mtcrf 129,r3"},
      {0x7C701120, "mtocrf 1,r3"},
      {0x0C830005, "tweqi r3,5"},
      {0x7C632008, "tw 3,r3,r4"},
      {0x7FE00008, "trap"},
      {0x7C2004AC, "lwsync"},
      {0x7C0004AC, "sync"},
      {0x7C001FEC, "dcbz 0,r3"},
      {0x7C03222C, "dcbt r3,r4"},
      {0x102220EE, "vmaddfp v1,v2,v3,v4"},
      {0x1022192B, "vperm v1,v2,v3,v4"},
      {0x10221E06, "vcmpgtub. v1,v2,v3"},
      {0x1030038C, "vspltisw v1,-16"},
      {0x10221BEC, "vsldoi v1,v2,v3,15"},
      {0x103F13CA, "vctsxs v1,v2,31"},
      {0x7C2020CE, "lvx v1,0,r4"},
      {0x4E800020, "blr"},
      {0x4E800421, "bctrl"},
      {0x4D820020, "beqlr"},
      {0x4C9A0020, "bnelr cr6"},
      {0x4E000020, "bdnzlr"},

      // The assemblers at hand do not know these.
      {0x149F003F, "vaddfp128 v100,v63,v96"},
      {0x142015C0, "vperm128 v1,v64,v2,v7"},
      {0x14221914, "vmaddcfp128 v33,v2,v33,v3"},
      {0x14221B50, "vsel128 v1,v2,v3,v1"},
      {0x10221BD0, "vsldoi128 v1,v2,v3,15"},
      {0x180413D8, "vpermwi128 v64,v2,228"},
      {0x18CF1F98, "vrlimi128 v70,v3,15,2"},
      {0x183616D0, "vpkd3d128 v1,v2,5,2,3"},
      {0x182417F0, "vupkd3d128 v1,v2,4"},
      {0x181F0778, "vspltisw128 v64,-1"},
      {0x182017A0, "vupkhsb128 v1,v2,v96"},
      {0x18221840, "vcmpeqfp128. v1,v2,v3"},
      {0x100B60CB, "lvx128 v64,r11,r12"},
      {0x100B61CB, "stvx128 v64,r11,r12"},
      {0x7FFFFB78, "db16cyc"},
      {0x00000000, ".long 0x0"},
      {0x7C0002FF, ".long 0x7c0002ff"},
  };
  // clang-format on
  for (const auto& [word, text] : kCases) CHECK(Text(0, word) == text);
}

TEST_CASE("Branch targets are absolute") {
  const Case kCases[] = {
      {0x48000010, "b 0x82010020"},
      {0x4BFFFFF1, "bl 0x82010000"},
      {0x48000012, "ba 0x10"},
      {0x419AFFF8, "beq cr6,0x82010008"},
      {0x4200FFF8, "bdnz 0x82010008"},
      {0x4006FFF0, "bdnzf 4*cr1+eq,0x82010000"},
      {0x429F0005, "bcl 20,4*cr7+so,0x82010014"},
  };
  for (const auto& [word, text] : kCases) CHECK(Text(0x82010010, word) == text);
}

TEST_CASE("Operands left out of the text keep their place") {
  const Instruction compare = DisassembleInstruction(0, 0x2C03FFFB);  // cmpwi r3,-5
  CHECK(compare.operands == std::array<u32, kMaxOperands>{0, 3, 0xFFFFFFFB});
  const Instruction negation = DisassembleInstruction(0, 0x7C8320F8);  // not r3,r4
  CHECK(negation.operands == std::array<u32, kMaxOperands>{3, 4, 0});
}

// A row after a more general one would never match.
TEST_CASE("Every instruction of the table can be met") {
  for (const Opcode& opcode : AllOpcodes()) {
    bool met = false;
    for (u32 operands : {0x00000000u, 0xFFFFFFFFu, 0x00642800u, 0x03FF0040u}) {
      met |= FindOpcode((operands & ~opcode.mask) | opcode.value) == &opcode;
    }
    INFO(opcode.name);
    CHECK(met);
  }
}

}  // namespace
}  // namespace qel::codegen
