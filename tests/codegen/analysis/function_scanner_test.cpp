#include "codegen/analysis/function_scanner.h"

#include <catch2/catch_test_macros.hpp>
#include <string>

#include "codegen/guest_image.h"

namespace qel::codegen {
namespace {

constexpr u32 kCode = 0x82010000;
constexpr u32 kTable = 0x82020000;
constexpr u32 kBctr = 0x4E800420;
constexpr u32 kBlr = 0x4E800020;

struct Case {
  std::string name;
  std::vector<u32> code;  // Up to the `bctr`.
  std::vector<u32> table;
  std::vector<u32> targets = {};  // None: no table is to be found.
  CodeRegion function = {0, 0xFFFFFFFF};
  std::vector<u32> next_code = {};  // After the `bctr`.
};

std::optional<JumpTable> Detect(const Case& test) {
  std::vector<u32> code = test.code;
  code.push_back(kBctr);
  const u32 bctr = kCode + 4 * static_cast<u32>(code.size() - 1);
  code.insert(code.end(), test.next_code.begin(), test.next_code.end());
  code.resize(0x9000 / 4, 0x60000000);

  BinaryView view;
  view.sections.push_back(CodeSection(kCode, code));
  view.sections.push_back({".rdata", kTable, GuestBytes(test.table), false});
  return FunctionScanner(view).detect_jump_table(bctr, test.function);
}

TEST_CASE("A jump table is read from the code that computes the jump") {
  const Case kCases[] = {
      {"addresses, bounded by a comparison",
       {
           0x2B030002,  // cmplwi cr6,r3,2
           0x3D808202,  // lis r12,-32254
           0x398C0000,  // addi r12,r12,0
           0x5460103A,  // slwi r0,r3,2
           0x7C0C002E,  // lwzx r0,r12,r0
           0x7C0903A6,  // mtctr r0
       },
       {0x82010100, 0x82010200, 0x82010100, 0x82010300},
       {0x82010100, 0x82010200, 0x82010100}},
      {"two cases, bounded by a comparison of a copy of the index",
       {
           0x2B0B0001,  // cmplwi cr6,r11,1
           0x41990100,  // bgt cr6,256
           0x3D808202,  // lis r12,-32254
           0x398C0000,  // addi r12,r12,0
           0x5460103A,  // slwi r0,r3,2
           0x7C0C002E,  // lwzx r0,r12,r0
           0x7C0903A6,  // mtctr r0
       },
       {0x82010100, 0x82010200, 0x82010300},
       {0x82010100, 0x82010200},
       {kCode, 0x82010300}},
      {"operands of the load exchanged, index scaled first",
       {
           0x2B030002,  // cmplwi cr6,r3,2
           0x3D808202,  // lis r12,-32254
           0x5460103A,  // slwi r0,r3,2
           0x398C0000,  // addi r12,r12,0
           0x7C00602E,  // lwzx r0,r0,r12
           0x7C0903A6,  // mtctr r0
       },
       {0x82010100, 0x82010200, 0x82010300},
       {0x82010100, 0x82010200, 0x82010300}},
      {"shifted bytes on a base whose low half has its top bit set, bounded by a mask",
       {
           0x548A07BE,  // clrlwi r10,r4,30
           0x3D608202,  // lis r11,-32254
           0x396B0000,  // addi r11,r11,0
           0x7C0B50AE,  // lbzx r0,r11,r10
           0x5400103A,  // slwi r0,r0,2
           0x3D808201,  // lis r12,-32255
           0x618C8000,  // ori r12,r12,32768
           0x7D806214,  // add r12,r0,r12
           0x7D8903A6,  // mtctr r12
       },
       {0x00014000, 0},
       {0x82018000, 0x82018004, 0x82018100, 0x82018000}},
      {"shifted halfwords, one of which leads out of the code",
       {
           0x2B0A0002,  // cmplwi cr6,r10,2
           0x3D608202,  // lis r11,-32254
           0x396B0000,  // addi r11,r11,0
           0x5549083C,  // slwi r9,r10,1
           0x7C0B4A2E,  // lhzx r0,r11,r9
           0x5400103A,  // slwi r0,r0,2
           0x3D808201,  // lis r12,-32255
           0x398C0000,  // addi r12,r12,0
           0x7D8C0214,  // add r12,r12,r0
           0x7D8903A6,  // mtctr r12
       },
       {0x0040FFFF, 0x00800000},
       {0x82010100, 0, 0x82010200}},
      {"a table address that an earlier switch built",
       {
           0x3D808202,  // lis r12,-32254
           0x398C0000,  // addi r12,r12,0
           kBctr,
           0x2B030001,  // cmplwi cr6,r3,1: too small to be the bounds of a switch
           0x2B030002,  // cmplwi cr6,r3,2
           0x5460103A,  // slwi r0,r3,2
           0x7C0C002E,  // lwzx r0,r12,r0
           0x7C0903A6,  // mtctr r0
       },
       {0x82010100, 0x82010200, 0x82010300},
       {0x82010100, 0x82010200, 0x82010300}},
      {"bounded before a comparison that singles out one case",
       {
           0x28030003,  // cmplwi r3,3
           0x41810100,  // bgt 256
           0x28030002,  // cmplwi r3,2
           0x41820100,  // beq 256
           0x3D808202,  // lis r12,-32254
           0x5460103A,  // slwi r0,r3,2
           0x7C0C002E,  // lwzx r0,r12,r0
           0x7C0903A6,  // mtctr r0
       },
       {0x82010100, 0x82010200, 0x82010300, 0x82010400, 0x82010500},
       {0x82010100, 0x82010200, 0x82010300, 0x82010400}},
      {"the case number comes out of another table, so the function bounds this one",
       {
           0x2B030013,  // cmplwi cr6,r3,19
           0x41990100,  // bgt cr6,256
           0x7C6B18AE,  // lbzx r3,r11,r3
           0x3D808202,  // lis r12,-32254
           0x5460103A,  // slwi r0,r3,2
           0x7C0C002E,  // lwzx r0,r12,r0
           0x7C0903A6,  // mtctr r0
       },
       {0x82010100, 0x82010200, 0x82018000},
       {0x82010100, 0x82010200},
       {kCode, 0x82018000}},
      {"the greatest number in the other table is that of a case, and an earlier one is outside",
       {
           0x2B030004,  // cmplwi cr6,r3,4
           0x41990100,  // bgt cr6,256
           0x3D608202,  // lis r11,-32254
           0x396B0010,  // addi r11,r11,16
           0x7C6B18AE,  // lbzx r3,r11,r3
           0x3D808202,  // lis r12,-32254
           0x5460103A,  // slwi r0,r3,2
           0x7C0C002E,  // lwzx r0,r12,r0
           0x7C0903A6,  // mtctr r0
       },
       {0x82010100, 0x82018004, 0x82010200, 0x82018008, 0x01000200, 0x02030000},
       {0x82010100, 0x82018004, 0x82010200},
       {kCode, 0x82018000}},
      {"the other table has greater numbers, which are the default case",
       {
           0x3D608202,  // lis r11,-32254
           0x396B0010,  // addi r11,r11,16
           0x7C6B18AE,  // lbzx r3,r11,r3
           0x2B030001,  // cmplwi cr6,r3,1
           0x41990100,  // bgt cr6,256
           0x3D808202,  // lis r12,-32254
           0x5460103A,  // slwi r0,r3,2
           0x7C0C002E,  // lwzx r0,r12,r0
           0x7C0903A6,  // mtctr r0
       },
       {0x82010100, 0x82010200, 0x82010300, 0x82010400, 0x01000203},
       {0x82010100, 0x82010200},
       {kCode, 0x82018000}},
      {"the other table has no bounds either, but follows this one",
       {
           0x3D608202,  // lis r11,-32254
           0x396B000C,  // addi r11,r11,12
           0x7C6B18AE,  // lbzx r3,r11,r3
           0x3D808202,  // lis r12,-32254
           0x5460103A,  // slwi r0,r3,2
           0x7C0C002E,  // lwzx r0,r12,r0
           0x7C0903A6,  // mtctr r0
       },
       {0x82010100, 0x82018004, 0x82010200, 0x00010200},
       {0x82010100, 0x82018004, 0x82010200},
       {kCode, 0x82018000}},
      {"on another path the number comes from elsewhere, and is greater than those in the table",
       {
           0x39400002,  // li r10,2
           0x2B030003,  // cmplwi cr6,r3,3
           0x41990010,  // bgt cr6,16
           0x3D608202,  // lis r11,-32254
           0x396B000C,  // addi r11,r11,12
           0x7D4B18AE,  // lbzx r10,r11,r3
           0x3D808202,  // lis r12,-32254
           0x5540103A,  // slwi r0,r10,2
           0x7C0C002E,  // lwzx r0,r12,r0
           0x7C0903A6,  // mtctr r0
       },
       {0x82010100, 0x82010200, 0x82010300, 0x01000001},
       {0x82010100, 0x82010200, 0x82010300}},
      {"the first index of the other table is 8, which the compiler has taken off its address",
       {
           0x3D608202,  // lis r11,-32254
           0x396B0008,  // addi r11,r11,8
           0x7D4B18AE,  // lbzx r10,r11,r3
           0x3D808202,  // lis r12,-32254
           0x5540103A,  // slwi r0,r10,2
           0x7C0C002E,  // lwzx r0,r12,r0
           0x7C0903A6,  // mtctr r0
       },
       {0x82010100, 0x82010200, 0x82010300, 0x82010400, 0x00010203},
       {0x82010100, 0x82010200, 0x82010300, 0x82010400}},
      {"the comparison before the other table is of something else",
       {
           0x2B040001,  // cmplwi cr6,r4,1
           0x41990100,  // bgt cr6,256
           0x3D608202,  // lis r11,-32254
           0x396B000C,  // addi r11,r11,12
           0x7D4B18AE,  // lbzx r10,r11,r3
           0x3D808202,  // lis r12,-32254
           0x5540103A,  // slwi r0,r10,2
           0x7C0C002E,  // lwzx r0,r12,r0
           0x7C0903A6,  // mtctr r0
       },
       {0x82010100, 0x82010200, 0x82010300, 0x00000102},
       {0x82010100, 0x82010200, 0x82010300}},
      {"the numbers are in another section, where they can change",
       {
           0x2B030003,  // cmplwi cr6,r3,3
           0x41990100,  // bgt cr6,256
           0x3D608201,  // lis r11,-32255
           0x7D4B18AE,  // lbzx r10,r11,r3
           0x3D808202,  // lis r12,-32254
           0x5540103A,  // slwi r0,r10,2
           0x7C0C002E,  // lwzx r0,r12,r0
           0x7C0903A6,  // mtctr r0
       },
       {0x82010100, 0x82010200, 0x82018004, 0x82010300},
       {0x82010100, 0x82010200},
       {kCode, 0x82018000}},
      {"offsets, which what follows them resembles up to the other table",
       {
           0x3D608202,  // lis r11,-32254
           0x396B0008,  // addi r11,r11,8
           0x7D4B18AE,  // lbzx r10,r11,r3
           0x3D808202,  // lis r12,-32254
           0x7C0C50AE,  // lbzx r0,r12,r10
           0x5400103A,  // slwi r0,r0,2
           0x3D808201,  // lis r12,-32255
           0x7D8C0214,  // add r12,r12,r0
           0x7D8903A6,  // mtctr r12
       },
       {0x4080FF40, 0x80FF4080, 0x00010001},
       {0x82010100, 0x82010200},
       {kCode, 0x82010300}},
      {"the index seems to be the address of something else",
       {
           0x3CC08202,  // lis r6,-32254
           0x38C60010,  // addi r6,r6,16
           0x3D008202,  // lis r8,-32254
           0x7CC6402E,  // lwzx r6,r6,r8
           0x7CC903A6,  // mtctr r6
       },
       {0x82010100, 0x82010200, 0x82010300, 0, 0},
       {0x82010100, 0x82010200, 0x82010300}},
      {"a mask that allows more cases than there are, one of them outside the function",
       {
           0x3D808202,  // lis r12,-32254
           0x5460F6FA,  // rlwinm r0,r3,30,27,29
           0x7C0C002E,  // lwzx r0,r12,r0
           0x7C0903A6,  // mtctr r0
       },
       {0x82010100, 0x82018000, 0x82010200, 0x82018004, 0x82018008},
       {0x82010100, 0x82018000, 0x82010200},
       {kCode, 0x82018000}},
      {"a conversion to a byte, which is no sign of 256 cases",
       {
           0x5463063E,  // clrlwi r3,r3,24
           0x3D808202,  // lis r12,-32254
           0x5460103A,  // slwi r0,r3,2
           0x7C0C002E,  // lwzx r0,r12,r0
           0x7C0903A6,  // mtctr r0
       },
       {0x82010100, 0x82010200, 0x82018004, 0x82010300},
       {0x82010100, 0x82010200},
       {kCode, 0x82018000}},
      {"a call computes the case number from the masked one",
       {
           0x546307BE,  // clrlwi r3,r3,30
           0x48001001,  // bl 4096
           0x3D808202,  // lis r12,-32254
           0x5460103A,  // slwi r0,r3,2
           0x7C0C002E,  // lwzx r0,r12,r0
           0x7C0903A6,  // mtctr r0
       },
       {0x82010100, 0x82010200, 0x82010300, 0x82010400, 0x82010500, 0x82010600},
       {0x82010100, 0x82010200, 0x82010300, 0x82010400, 0x82010500, 0x82010600}},
      {"the masked number becomes a larger one, and what is compared is something else",
       {
           0x28050001,  // cmplwi r5,1
           0x41810100,  // bgt 256
           0x546307FE,  // clrlwi r3,r3,31
           0x7C632214,  // add r3,r3,r4
           0x3D808202,  // lis r12,-32254
           0x5460103A,  // slwi r0,r3,2
           0x7C0C002E,  // lwzx r0,r12,r0
           0x7C0903A6,  // mtctr r0
       },
       {0x82010100, 0x82010200, 0x82010300},
       {0x82010100, 0x82010200, 0x82010300}},
      {"bounded before the jump to a default case that is far away",
       {
           0x2B030002,  // cmplwi cr6,r3,2
           0x40990008,  // ble cr6,8
           0x48007000,  // b 28672
           0x3D808202,  // lis r12,-32254
           0x5460103A,  // slwi r0,r3,2
           0x7C0C002E,  // lwzx r0,r12,r0
           0x7C0903A6,  // mtctr r0
       },
       {0x82010100, 0x82010200, 0x82010300, 0x82010400},
       {0x82010100, 0x82010200, 0x82010300},
       {kCode, 0x82019000}},
      {"a branch that only passes some code, and so bounds nothing",
       {
           0x2B030001,  // cmplwi cr6,r3,1
           0x41990008,  // bgt cr6,8
           0x38800000,  // li r4,0
           0x3D808202,  // lis r12,-32254
           0x5460103A,  // slwi r0,r3,2
           0x7C0C002E,  // lwzx r0,r12,r0
           0x7C0903A6,  // mtctr r0
       },
       {0x82010100, 0x82010200, 0x82010300, 0x82019000},
       {0x82010100, 0x82010200, 0x82010300},
       {kCode, 0x82019000}},
      {"a second branch on the comparison, which excludes the last case",
       {
           0x2B030002,  // cmplwi cr6,r3,2
           0x4099000C,  // ble cr6,12
           0x38600000,  // li r3,0
           kBlr,
           0x40980100,  // bge cr6,256
           0x3D808202,  // lis r12,-32254
           0x5460103A,  // slwi r0,r3,2
           0x7C0C002E,  // lwzx r0,r12,r0
           0x7C0903A6,  // mtctr r0
       },
       {0x82010100, 0x82010200, 0x82018004},
       {0x82010100, 0x82010200},
       {kCode, 0x82018000}},
      {"the table's address was on the stack, where another value was before",
       {
           0x3D608201,  // lis r11,-32255
           0x91610050,  // stw r11,80(r1)
           0x3D608202,  // lis r11,-32254
           0x91610050,  // stw r11,80(r1)
           0x48001001,  // bl 4096
           0x81210050,  // lwz r9,80(r1)
           0x5460103A,  // slwi r0,r3,2
           0x7C09002E,  // lwzx r0,r9,r0
           0x7C0903A6,  // mtctr r0
       },
       {0x82010100, 0x82010200, 0x82019000},
       {0x82010100, 0x82010200},
       {kCode, 0x82019000}},
      {"the same with a frame pointer, and a store of the whole register",
       {
           0x7C3F0B78,  // mr r31,r1
           0x3FC08202,  // lis r30,-32254
           0xFBDF0050,  // std r30,80(r31)
           0x3BC00005,  // li r30,5
           0x819F0054,  // lwz r12,84(r31)
           0x5460103A,  // slwi r0,r3,2
           0x7C0C002E,  // lwzx r0,r12,r0
           0x7C0903A6,  // mtctr r0
       },
       {0x82010100, 0x82010200, 0x82019000},
       {0x82010100, 0x82010200},
       {kCode, 0x82019000}},
      {"the same in a loop, with another value on the stack at an earlier switch",
       {
           0x3CA08201,  // lis r5,-32255
           0x90A10050,  // stw r5,80(r1)
           kBctr,
           0x3D608202,  // lis r11,-32254
           0x91610050,  // stw r11,80(r1)
           0x81810050,  // lwz r12,80(r1)
           0x5460103A,  // slwi r0,r3,2
           0x7C0C002E,  // lwzx r0,r12,r0
           0x7C0903A6,  // mtctr r0
       },
       {0x82010100, 0x82010200, 0x82019000},
       {0x82010100, 0x82010200},
       {kCode, 0x82019000},
       {0x4BFFFFEC}},  // b -20
      {"a function from an array whose address a callee has put into a variable",
       {
           0x3BE10050,  // addi r31,r1,80
           0x7FE3FB78,  // mr r3,r31
           0x48001001,  // bl 4096
           0x3D608202,  // lis r11,-32254
           0x817F0004,  // lwz r11,4(r31)
           0x5460103A,  // slwi r0,r3,2
           0x7C0B002E,  // lwzx r0,r11,r0
           0x7C0903A6,  // mtctr r0
       },
       {0x82010100, 0x82010200},
       {},
       {kCode, 0x82019000}},
      {"a function from one of two arrays, whose address is on the stack",
       {
           0x3D608202,  // lis r11,-32254
           0x91610050,  // stw r11,80(r1)
           0x2C040000,  // cmpwi r4,0
           0x4182000C,  // beq 12
           0x396B0008,  // addi r11,r11,8
           0x91610050,  // stw r11,80(r1)
           0x81810050,  // lwz r12,80(r1)
           0x5460103A,  // slwi r0,r3,2
           0x7C0C002E,  // lwzx r0,r12,r0
           0x7C0903A6,  // mtctr r0
       },
       {0x82010100, 0x82010200, 0x82010300, 0x82010400},
       {},
       {kCode, 0x82019000}},
      {"a function from an array that a callee may have chosen",
       {
           0x3D608202,  // lis r11,-32254
           0x91610050,  // stw r11,80(r1)
           0x38610050,  // addi r3,r1,80
           0x48001001,  // bl 4096
           0x81810050,  // lwz r12,80(r1)
           0x5460103A,  // slwi r0,r3,2
           0x7C0C002E,  // lwzx r0,r12,r0
           0x7C0903A6,  // mtctr r0
       },
       {0x82010100, 0x82010200},
       {},
       {kCode, 0x82019000}},
      {"in a loop: the table's address stays in a register, the case number does not",
       {
           0x38A00000,  // li r5,0
           0x3F858202,  // addis r28,r5,-32254
           0x48000014,  // b 20
           0x8381001C,  // lwz r28,28(r1)
           kBlr,
           0x5463103A,  // slwi r3,r3,2
           0x7C63E02E,  // lwzx r3,r3,r28
           0x7C6903A6,  // mtctr r3
       },
       {0x82010100, 0x82010200, 0x82019000},
       {0x82010100, 0x82010200},
       {kCode, 0x82019000}},
      {"the table's register is also set on a path that never reaches the jump",
       {
           0x3D608202,  // lis r11,-32254
           0x2C040000,  // cmpwi r4,0
           0x4182000C,  // beq 12
           0x3D608201,  // lis r11,-32255
           kBlr,
           0x5460103A,  // slwi r0,r3,2
           0x7C0B002E,  // lwzx r0,r11,r0
           0x7C0903A6,  // mtctr r0
       },
       {0x82010100, 0x82010200},
       {0x82010100, 0x82010200},
       {kCode, 0x82018000}},
      {"no bounds, and impossible cases that point to the function's end",
       {
           0x3D608202,  // lis r11,-32254
           0x5460103A,  // slwi r0,r3,2
           0x7C0B002E,  // lwzx r0,r11,r0
           0x7C0903A6,  // mtctr r0
       },
       {0x82010100, 0x82010200, 0x82018000, 0x82010300, 0x82018000, 0x82018004},
       {0x82010100, 0x82010200, 0, 0x82010300},
       {kCode, 0x82018000}},
      {"a virtual call",
       {
           0x81630000,  // lwz r11,0(r3)
           0x800B0008,  // lwz r0,8(r11)
           0x7C0903A6,  // mtctr r0
       },
       {}},
      {"another function before the load",
       {
           0x3D808202,  // lis r12,-32254
           0x398C0000,  // addi r12,r12,0
           kBlr,
           0x5460103A,  // slwi r0,r3,2
           0x7C0C002E,  // lwzx r0,r12,r0
           0x7C0903A6,  // mtctr r0
       },
       {0x82010100, 0x82010200}},
      {"one entry only",
       {
           0x3D808202,  // lis r12,-32254
           0x398C0000,  // addi r12,r12,0
           0x5460103A,  // slwi r0,r3,2
           0x7C0C002E,  // lwzx r0,r12,r0
           0x7C0903A6,  // mtctr r0
       },
       {0x82010100, 0}},
  };
  for (const Case& test : kCases) {
    INFO(test.name);
    const std::optional<JumpTable> table = Detect(test);
    REQUIRE(table.has_value() == !test.targets.empty());
    if (!table) continue;
    CHECK(table->table_address == kTable);
    CHECK(table->index_register == JumpTable::kNoIndexRegister);
    CHECK(table->targets == test.targets);
  }
}

TEST_CASE("A jump table without bounds ends at the limit") {
  const Case test{.name = "",
                  .code =
                      {
                          0x3D608202,  // lis r11,-32254
                          0x396B0000,  // addi r11,r11,0
                          0x7C0B50AE,  // lbzx r0,r11,r10
                          0x5400103A,  // slwi r0,r0,2
                          0x3D808201,  // lis r12,-32255
                          0x398C0000,  // addi r12,r12,0
                          0x7D8C0214,  // add r12,r12,r0
                          0x7D8903A6,  // mtctr r12
                      },
                  .table = std::vector<u32>(1000)};
  const std::optional<JumpTable> table = Detect(test);
  REQUIRE(table);
  CHECK(table->targets.size() == 512);
}

TEST_CASE("A comparison bounds a jump table of any length, also before another block") {
  const Case test{.name = "",
                  .code =
                      {
                          0x2B030257,  // cmplwi cr6,r3,599
                          0x40990010,  // ble cr6,16
                          0x48007000,  // b 28672
                          0x38600000,  // li r3,0
                          kBlr,
                          0x3D808202,  // lis r12,-32254
                          0x5460103A,  // slwi r0,r3,2
                          0x7C0C002E,  // lwzx r0,r12,r0
                          0x7C0903A6,  // mtctr r0
                      },
                  .table = std::vector<u32>(1000, 0x82010100),
                  .function = {kCode, 0x82019000}};
  const std::optional<JumpTable> table = Detect(test);
  REQUIRE(table);
  CHECK(table->targets.size() == 600);
}

}  // namespace
}  // namespace qel::codegen
