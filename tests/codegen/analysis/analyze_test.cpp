/*
 * Runs the function analysis on small guest programs written as PowerPC instruction words. Load
 * turns a program into an image and a configuration, Analyze fills the context's graph, and
 * Describe prints that graph as one line of authorities and ranges to compare. Tests that need
 * more, such as a switch's targets or shared registers, keep the context and ask its graph. In the
 * expected lines, pdata marks functions from the image's list, config those from the
 * configuration, discovered those reached by calls, the entry point or exception data, and
 * gap_fill other pieces of code.
 */
#include "codegen/analysis/analyze.h"

#include <fmt/format.h>

#include <catch2/catch_test_macros.hpp>
#include <string>
#include <utility>
#include <vector>

#include "codegen/analysis/codegen_context.h"
#include "codegen/guest_image.h"
#include "codegen/progress_reporter.h"

namespace qel::codegen {
namespace {

constexpr u32 kNop = 0x60000000;
constexpr u32 kLi = 0x38600000;  // li r3,0
constexpr u32 kBctr = 0x4E800420;
constexpr u32 kBlr = 0x4E800020;
// Distances count words from the jump itself, so Jump(1) goes to the next word. The mask keeps a
// negative distance out of the opcode bits: -3 words become 0x03FFFFF4.
constexpr u32 Jump(int words) { return 0x48000000 | (words * 4 & 0x03FFFFFC); }  // b
constexpr u32 Call(int words) { return Jump(words) | 1; }                        // bl
// There is no mask here, so the distance must not be negative, and it must stay below 0x2000 words
// to keep out of the sign bit.
constexpr u32 JumpIfEqual(int words) { return 0x41820000 | words * 4; }          // beq

// Code behind a switch over three cases, whose table begins the data.
std::vector<u32> AfterSwitch(const std::vector<u32>& code) {
  // These 7 words put the code that follows at offset 0x1C. The lis loads 0x82020000, where the
  // data begin, and the comparison with 2 bounds the table to three entries.
  std::vector<u32> text = {
      0x2B030002,  // cmplwi cr6,r3,2
      0x3D808202,  // lis r12,-32254
      0x398C0000,  // addi r12,r12,0
      0x5460103A,  // slwi r0,r3,2
      0x7C0C002E,  // lwzx r0,r12,r0
      0x7C0903A6,  // mtctr r0
      kBctr,
  };
  text.insert(text.end(), code.begin(), code.end());
  return text;
}

// A function as the image lists it.
struct Listed {
  u32 offset;
  u32 words;
  bool has_handler = false;
};

struct Program {
  std::string name;
  std::vector<u32> text;
  std::vector<Listed> listed;
  // Ranges are hexadecimal and exclude their end. They may overlap: a range reaches to the end of
  // the function's last piece, and what lies between its pieces is listed on its own.
  std::string functions;  // What is to be found, by offsets into the text.
  std::vector<u32> rdata = {0};
  u32 entry_point = 0;
  // Keyed by address, unlike the list, the exports and the entry point, which use offsets.
  std::map<u32, FunctionConfig> configured = {};
  std::vector<u32> exported = {};  // By offsets, too.
  int error = 0;
};

CodegenContext Load(const Program& program) {
  std::vector<u32> directory;
  for (const Listed& function : program.listed) {
    directory.push_back(kText + function.offset);
    // A directory entry's second word holds the length in words from bit 8 upwards and, in its top
    // bit, whether the function has an exception handler.
    directory.push_back(function.words << 8 | u32{function.has_handler} << 31);
  }
  BinaryView view = GuestView(program.text, program.rdata, directory);
  view.entry_point = kText + program.entry_point;
  for (u32 offset : program.exported) view.exports.push_back(kText + offset);
  RecompilerConfig config;
  config.functions = program.configured;
  return {std::move(view), std::move(config)};
}

std::string Describe(const FunctionGraph& graph) {
  std::string text;
  for (const FunctionNode& node : graph.functions()) {
    const u32 start = node.address - kText;
    fmt::format_to(std::back_inserter(text), "{}{} {:X}-{:X}", text.empty() ? "" : ", ",
                   FunctionAuthorityName(node.authority), start, start + node.size);
  }
  return text;
}

void Check(const Program& program) {
  INFO(program.name);
  CodegenContext context = Load(program);
  const auto result = Analyze(context);
  // Success counts as code 0. The graph is compared after a failed analysis too, so a program with
  // an error also states what was found up to then.
  CHECK((result ? 0 : result.error().code) == program.error);
  CHECK(Describe(context.graph) == program.functions);
}

// In the first program the call at 0 leads to 0x10, while nothing leads to 8, so that piece is a
// gap. In the one with several pieces left, they begin at 0xC behind the listed function, at 0x14
// behind the bctr, and at 0x20 behind the nop, which is filling and belongs to no function.
TEST_CASE("An analysis finds a program's functions and where they end") {
  // In the programs with a switch the code behind it starts at 0x1C. With cases at 0x1C, 0x20 and
  // 0x28 and a listed end of 0x20, the function grows over the case at 0x20 up to 0x28, where
  // another listed function stops it. In the next program the case at 0x28 stretches the range to
  // 0x2C, yet 0x20 to 0x28 stays a piece of its own, because no jump of the function leads there.
  const Program kPrograms[] = {
      {.name = "a call leads to a function, and nothing to what is left",
       .text = {Call(4), kBlr, kLi, kBlr, kBlr},
       .listed = {{0, 2}},
       .functions = "pdata 0-8, gap_fill 8-10, discovered 10-14"},
      {.name = "the entry point is not listed, and a listed length is 0",
       .text = {kNop, kBlr, kBlr},
       .listed = {{8, 0}},
       .functions = "discovered 0-8, pdata 8-C"},
      {.name = "a configured function replaces a listed one, and its calls count wherever they are",
       .text = {kBlr, Call(2), kBlr, kBlr},
       .listed = {{0, 1}},
       .functions = "config 0-C, discovered C-10",
       .configured = {{kText, {.size = 12}}}},
      {.name = "a configured function in another module is left out",
       .text = {kBlr},
       .listed = {{0, 1}},
       .functions = "pdata 0-4",
       .configured = {{0x84010000, {.name = "Elsewhere"}}, {kText - 4, {}}}},
      {.name = "a zero word ends a function",
       .text = {kNop, 0, kBlr, kBlr},
       .listed = {{12, 1}},
       .functions = "discovered 0-4, gap_fill 8-C, pdata C-10"},
      {.name = "filling between functions is none",
       .text = {kBlr, kNop, kNop, kBlr},
       .listed = {{0, 1}, {12, 1}},
       .functions = "pdata 0-4, pdata C-10"},
      {.name = "what is left begins behind a listed function, a jump or filling",
       .text = {JumpIfEqual(2), kBlr, Jump(-1), kLi, kBctr, kLi, Jump(-3), kNop, kLi, kBlr},
       .listed = {{0, 3}},
       .functions = "pdata 0-C, gap_fill C-14, gap_fill 14-1C, gap_fill 20-28"},
      {.name = "what one piece of left code takes in is no function of its own",
       .text = {JumpIfEqual(3), kNop, kBlr, kNop, kBlr, kBlr},
       .listed = {{0x14, 1}},
       .functions = "gap_fill 0-14, pdata 14-18",
       .entry_point = 0x14},
      {.name = "unless another function jumps there",
       .text = {JumpIfEqual(3), kNop, kBlr, kLi, kBlr, Jump(-2)},
       .listed = {{0x14, 1}},
       .functions = "gap_fill 0-14, gap_fill C-14, pdata 14-18",
       .entry_point = 0x14},
      {.name = "unless a pointer leads there",
       .text = {kLi, Jump(3), kLi, kBlr, kLi, kBlr, kBlr},
       .listed = {{0x18, 1}},
       .functions = "gap_fill 0-18, gap_fill 8-10, gap_fill 10-18, pdata 18-1C",
       .rdata = {kText, kText + 0x10},
       .entry_point = 0x18},
      {.name = "a case behind a function's end belongs to it, unless a function starts there",
       .text = AfterSwitch({kBlr, kNop, kBlr, kBlr}),
       .listed = {{0, 8}, {0x28, 1}},
       .functions = "pdata 0-28, pdata 28-2C",
       .rdata = {kText + 0x1C, kText + 0x20, kText + 0x28}},
      {.name = "what lies between a function and its case behind the end does not belong to it",
       .text = AfterSwitch({kBlr, kLi, kBlr, kBlr, kBlr}),
       .listed = {{0, 8}, {0x2C, 1}},
       .functions = "pdata 0-2C, gap_fill 20-28, pdata 2C-30",
       .rdata = {kText + 0x1C, kText + 0x28, kText + 0x1C}},
      {.name = "nor does what it calls there, although it also jumps to it",
       .text = AfterSwitch({Call(2), Jump(1), kLi, kBlr, kBlr}),
       .listed = {{0, 9}},
       .functions = "pdata 0-30, discovered 24-2C",
       .rdata = {kText + 0x1C, kText + 0x2C, kText + 0x1C}},
      {.name = "nor does what lies between the pieces of a function that is only named",
       .text = {JumpIfEqual(4), kBlr, kLi, kBlr, kBlr, kBlr},
       .listed = {{0x14, 1}},
       .functions = "config 0-14, gap_fill 8-10, pdata 14-18",
       .configured = {{kText, {.name = "Named"}}}},
      {.name = "a table of functions, one of which stands behind another function",
       .text =
           {
               0x2B030002,  // cmplwi cr6,r3,2
               0x3D808202,  // lis r12,-32254
               0x5460103A,  // slwi r0,r3,2
               0x7C0C002E,  // lwzx r0,r12,r0
               0x7C0903A6,  // mtctr r0
               0x4E800420,  // bctr
               kBlr,
               kLi,
               kBlr,
           },
       .listed = {{0, 6}, {0x18, 1}},
       .functions = "pdata 0-18, pdata 18-1C, gap_fill 1C-24",
       .rdata = {kText + 0x18, kText + 0x1C, kText + 0x18}},
      {.name = "two functions that share an end",
       .text = {kLi, kLi, kBlr, kLi, Jump(-3)},
       .listed = {{0, 3}, {0xC, 2}},
       .functions = "pdata 0-C, gap_fill 4-C, pdata C-14"},
      {.name = "a jump that leads nowhere",
       .text = {Jump(0x1000)},
       .listed = {{0, 1}},
       .functions = "pdata 0-4",
       .error = Error::kBadProject},
      {.name = "an image without a list of functions",
       .text = {kBlr},
       .listed = {},
       .functions = "",
       .error = Error::kBadImage},
  };
  for (const Program& program : kPrograms) Check(program);
}

// The table is the eight bytes at 0x28, which look like a zero word and a call. Each byte times 4
// is added to 0x30: 0 gives 0x30, 1 gives 0x34, and 0x48 gives 0x150. Taken for code, the zero
// word would end the function at 0x28, and the call would make a new one at 0x2C + 0x100 = 0x12C.
TEST_CASE("A table that stands in the code is none, whatever its bytes look like") {
  std::vector<u32> text = {
      0x2B030007,  // cmplwi cr6,r3,7
      0x3D808201,  // lis r12,-32255
      0x398C0028,  // addi r12,r12,40
      0x7C0C18AE,  // lbzx r0,r12,r3
      0x5400103A,  // slwi r0,r0,2
      0x3D808201,  // lis r12,-32255
      0x398C0030,  // addi r12,r12,48
      0x7D8C0214,  // add r12,r12,r0
      0x7D8903A6,  // mtctr r12
      0x4E800420,  // bctr
      0x00000000,  // the end of a function?
      0x48000101,  // bl 256?
      kBlr,       kBlr,
  };
  // Filling reaches up to 0x150, so that the furthest case lands on a return and the function ends
  // at 0x154.
  text.resize(0x150 / 4, kNop);
  text.insert(text.end(), {kBlr, kBlr});
  Check({.name = "in a listed function",
         .text = text,
         .listed = {{0, 0x154 / 4}, {0x154, 1}},
         .functions = "pdata 0-154, pdata 154-158"});
  // The entry point gives only the start here, so the end has to come from the cases.
  Check({.name = "in any other",
         .text = text,
         .listed = {{0x154, 1}},
         .functions = "discovered 0-154, pdata 154-158"});
}

TEST_CASE("A zero word ends a function, unless it is part of a switch's table") {
  // A switch over halfwords, whose table of two words follows the code, and the cases the table.
  const auto add_switch = [](std::vector<u32> text, std::vector<u32> table_and_cases) {
    const u32 table = 4 * static_cast<u32>(text.size() + 9);
    // The addresses are put together with a bitwise or, which works while the table lies below
    // 0x8000, where addi does not extend a sign.
    text.insert(text.end(), {
                                0x3D808201,              // lis r12,-32255
                                0x398C0000 | table,      // addi r12,r12,table
                                0x5460083C,              // slwi r0,r3,1
                                0x7C0C022E,              // lhzx r0,r12,r0
                                0x3D808201,              // lis r12,-32255
                                0x398C0000 | table + 8,  // addi r12,r12,table+8
                                0x7D8C0214,              // add r12,r12,r0
                                0x7D8903A6,              // mtctr r12
                                kBctr,
                            });
    text.insert(text.end(), table_and_cases.begin(), table_and_cases.end());
    return text;
  };
  const std::vector<u32> kJumpThroughData = {
      0x3D808202,  // lis r12,-32254
      0x5460103A,  // slwi r0,r3,2
      0x7C0C002E,  // lwzx r0,r12,r0
      0x7C0903A6,  // mtctr r0
      kBctr,
  };
  // Both table entries lead behind a zero word, to 0x18 and 0x24, so they are functions that this
  // one calls last and not its cases. It ends at 0x14.
  std::vector<u32> tail_call = kJumpThroughData;
  tail_call.insert(tail_call.end(), {0, kLi, kBlr, 0, kLi, kBlr, kBlr});
  // Where a second table numbers the cases, the bytes at 0x2C choose one of the two addresses at
  // 0x24, so the zero word at 0x2C is data. In the program after that, the function in front
  // leaves 0x82020000 in r3, but in the switch behind it r3 is the case number: the table is at
  // 0x2C, and its byte 2 leads to 0x34 + 2 * 4 = 0x3C.
  const Program kPrograms[] = {
      {.name = "at the start of the table",
       .text = add_switch({}, {0, 0x000C0004, kBlr, kLi, kBlr, kBlr, 0, kLi, kBlr, kBlr}),
       .listed = {{0x48, 1}},
       .functions = "discovered 0-3C, gap_fill 40-48, pdata 48-4C"},
      {.name = "in a switch within a case, with another case behind it",
       .text = add_switch(kJumpThroughData, {0x00040000, 0, kBlr, kBlr, kLi, kBlr, kBlr}),
       .listed = {{0x50, 1}},
       .functions = "discovered 0-50, gap_fill 14-48, gap_fill 48-50, pdata 50-54",
       .rdata = {kText + 0x14, kText + 0x48}},
      {.name = "in a second table, which numbers the cases",
       .text =
           {
               0x3D808201,  // lis r12,-32255
               0x398C002C,  // addi r12,r12,44
               0x7C0C18AE,  // lbzx r0,r12,r3
               0x3D808201,  // lis r12,-32255
               0x398C0024,  // addi r12,r12,36
               0x5400103A,  // slwi r0,r0,2
               0x7C0C002E,  // lwzx r0,r12,r0
               0x7C0903A6,  // mtctr r0
               kBctr,
               kText + 0x34,
               kText + 0x38,
               0x00000000,
               0x00010000,
               kBlr,
               kLi,
               kBlr,
               kBlr,
           },
       .listed = {{0x40, 1}},
       .functions = "discovered 0-40, gap_fill 34-38, gap_fill 38-40, pdata 40-44"},
      {.name = "behind a function that returns the address of data in the register of the case",
       .text =
           {
               0x3C608202,  // lis r3,-32254
               kBlr,
               0x3D808201,  // lis r12,-32255
               0x398C002C,  // addi r12,r12,44
               0x7C0360AE,  // lbzx r0,r3,r12
               0x5400103A,  // slwi r0,r0,2
               0x3D808201,  // lis r12,-32255
               0x398C0034,  // addi r12,r12,52
               0x7D8C0214,  // add r12,r12,r0
               0x7D8903A6,  // mtctr r12
               kBctr,
               0x00000000,
               0x00000002,
               kLi,
               kBlr,
               kLi,
               kBlr,
               kBlr,
           },
       .listed = {{0x44, 1}},
       .functions = "gap_fill 0-8, discovered 8-44, pdata 44-48",
       .entry_point = 8},
      {.name = "behind a tail call through a table of functions",
       .text = tail_call,
       .listed = {{0x2C, 1}},
       .functions = "discovered 0-14, gap_fill 18-20, gap_fill 24-2C, pdata 2C-30",
       .rdata = {kText + 0x18, kText + 0x24}},
  };
  for (const Program& program : kPrograms) Check(program);
}

TEST_CASE("A table without bounds does not run on into the next function's") {
  // The data list 0x14, 0x18, 0x20 and 0x24, and no comparison says how many belong to the table.
  // The third lies inside the listed function at 0x1C, so the table ends after two. Both cases
  // also appear as gaps, since pointers in the data lead to them.
  Check({.name = "in a function of unknown size",
         .text =
             {
                 0x3D808202,  // lis r12,-32254
                 0x5460103A,  // slwi r0,r3,2
                 0x7C0C002E,  // lwzx r0,r12,r0
                 0x7C0903A6,  // mtctr r0
                 kBctr,
                 kBlr,
                 kBlr,
                 kLi,
                 kLi,
                 kBlr,
             },
         .listed = {{0x1C, 3}},
         .functions = "discovered 0-1C, gap_fill 14-18, gap_fill 18-1C, pdata 1C-28",
         .rdata = {kText + 0x14, kText + 0x18, kText + 0x20, kText + 0x24}});

  // The table is the single word at 0x24, with the bytes 0, 2, 0 and 2. It has to end at 0x28, the
  // lowest case it leads to; the next byte, 0x38, would give 0x28 + 0xE0 = 0x108.
  std::vector<u32> text = {
      0x3D808201,  // lis r12,-32255
      0x398C0024,  // addi r12,r12,36
      0x7C0C18AE,  // lbzx r0,r12,r3
      0x5400103A,  // slwi r0,r0,2
      0x3D808201,  // lis r12,-32255
      0x398C0028,  // addi r12,r12,40
      0x7D8C0214,  // add r12,r12,r0
      0x7D8903A6,  // mtctr r12
      kBctr,
      0x00020002,  // The cases begin at 0x28 and 0x30.
      kLi,         // Its first byte would be a case at 0x108.
      kBlr,       kLi, kBlr,
  };
  // A sound function is placed right at 0x108, so a table that ran on would draw it into the
  // function at 0.
  text.resize(0x108 / 4, kNop);
  text.insert(text.end(), {kLi, kBlr, kBlr});
  Check({.name = "in the code, nor into the cases behind it",
         .text = text,
         .listed = {{0x110, 1}},
         .functions = "discovered 0-38, gap_fill 108-110, pdata 110-114"});
}

// In the first program lis loads 0x82010000 into r3, and the addi at 0xC, which the branch reaches
// around the return, adds 0x1C. Register values must follow the flow of control, not the order of
// the words: in the second program the li at 8 stands before the addi at 0x10 but is not on the
// way to it.
TEST_CASE("A function that only a pointer leads to is found behind any other") {
  constexpr u32 kLisText = 0x3C608201;  // lis r3,-32255
  constexpr u32 kTrap = 0x7FE00008;
  // One case sets r4 to 0, the other adds to what it was before the switch.
  std::vector<u32> before_switch =
      AfterSwitch({0x38800000, kBlr, 0x38840038, kBlr, JumpIfEqual(2), kBlr, kLi, kBlr});
  // The extra word moves the rest by 4, so the cases are at 0x20 and 0x28. The addi at 0x28
  // completes the address 0x82010038.
  before_switch.insert(before_switch.begin(), 0x3C808201);  // lis r4,-32255
  // Of the two exports in the fourth program, 8 is accepted although it lies within a larger
  // piece, while 0x10 holds a number and is passed over. In the last program the function at 0x28
  // loads the table's address too, so the table is not the switch's alone: its entries count as
  // pointers and give pieces at 0x1C and 0x20 besides the function's own range.
  const Program kPrograms[] = {
      {.name = "the code builds its address, with a return in between",
       .text = {kLisText, JumpIfEqual(2), kBlr, 0x3863001C, kBlr, JumpIfEqual(2), kBlr, kLi, kBlr},
       .listed = {{0, 5}},
       .functions = "pdata 0-14, gap_fill 14-24, gap_fill 1C-24"},
      {.name = "the other side of a branch uses the register for something else",
       .text = {kLisText, JumpIfEqual(3), kLi, kBlr, 0x38630020, kBlr, JumpIfEqual(2), kBlr, kLi,
                kBlr},
       .listed = {{0, 6}},
       .functions = "pdata 0-18, gap_fill 18-28, gap_fill 20-28"},
      {.name = "so does another case of a switch",
       .text = before_switch,
       .listed = {{0, 12}},
       .functions = "pdata 0-30, gap_fill 30-40, gap_fill 38-40",
       .rdata = {kText + 0x20, kText + 0x28, kText + 0x20}},
      {.name = "the image exports it, and a number behind it",
       .text = {kLi, JumpIfEqual(2), kLi, kBlr, 0x49742400, kBlr},
       .listed = {{0x14, 1}},
       .functions = "gap_fill 0-10, gap_fill 8-10, pdata 14-18",
       .entry_point = 0x14,
       .exported = {8, 0x10}},
      {.name = "it follows a trap",
       .text = {kTrap, kLi, kBlr, kBlr},
       .listed = {{0xC, 1}},
       .functions = "gap_fill 0-4, gap_fill 4-C, pdata C-10",
       .entry_point = 0xC},
      {.name = "its address is in the code, in front of it",
       .text = {JumpIfEqual(3), kBlr, kText + 0xC, kLi, kBlr, kBlr},
       .listed = {{0x14, 1}},
       .functions = "gap_fill 0-14, gap_fill C-14, pdata 14-18",
       .entry_point = 0x14},
      {.name = "its address is in a table that a switch uses, and others too",
       .text = AfterSwitch({kBlr, kLi, kBlr, 0x3D808202, 0x398C0000, kBlr}),
       .listed = {{0x28, 3}},
       .functions = "discovered 0-28, gap_fill 1C-20, gap_fill 20-28, pdata 28-34",
       .rdata = {kText + 0x1C, kText + 0x20, kText + 0x1C}},
  };
  for (const Program& program : kPrograms) Check(program);
}

TEST_CASE("Texts and numbers between functions are no functions") {
  constexpr u32 kLong = 0x6C6F6E67;     // "long"
  constexpr u32 kMillion = 0x49742400;  // As an instruction, a jump out of the code.
  // In the first program the pointer leads to 4, but the text and the number there are passed over
  // and code starts at 0xC. In the second the branch at 0 would land on the number at 0xC, so the
  // piece is taken for no code and nothing of it is kept. In the third the jump belongs to a
  // listed function, so its target stands; the number is then read as a jump out of the code, and
  // the analysis fails.
  const Program kPrograms[] = {
      {.name = "also if a pointer leads there",
       .text = {kBlr, kLong, kMillion, kLi, kBlr, kBlr},
       .listed = {{0, 1}, {0x14, 1}},
       .functions = "pdata 0-4, gap_fill C-14, pdata 14-18",
       .rdata = {kText + 4}},
      {.name = "also if what comes before them seems to jump there",
       .text = {JumpIfEqual(3), kLi, kBlr, kMillion, kBlr},
       .listed = {{0x10, 1}},
       .functions = "pdata 10-14",
       .entry_point = 0x10},
      {.name = "unless a function does so",
       .text = {Jump(1), kMillion, kBlr},
       .listed = {{0, 1}},
       .functions = "pdata 0-4, gap_fill 4-8, gap_fill 8-C",
       .error = Error::kBadProject},
  };
  for (const Program& program : kPrograms) Check(program);
}

// The case at 0x1C ends with the call at 0x20, and a number follows that would be a jump out of
// the code. It must not cost the table this case, so both targets are expected.
TEST_CASE("A case may end in a call that does not return, with data behind it") {
  CodegenContext context = Load({.text =
                                     {
                                         0x3D808202,  // lis r12,-32254
                                         0x5460103A,  // slwi r0,r3,2
                                         0x7C0C002E,  // lwzx r0,r12,r0
                                         0x7C0903A6,  // mtctr r0
                                         kBctr,
                                         kLi,
                                         kBlr,
                                         kLi,
                                         Call(2),
                                         0x49742400,  // As an instruction, a jump out of the code.
                                         kBlr,
                                     },
                                 .listed = {{0, 9}, {0x28, 1}},
                                 .rdata = {kText + 0x14, kText + 0x1C}});
  REQUIRE(Analyze(context));
  const std::vector<JumpTable>& tables = context.graph.getFunction(kText)->jump_tables;
  REQUIRE(tables.size() == 1);
  CHECK(tables[0].targets == std::vector<u32>{kText + 0x14, kText + 0x1C});
}

// The rlwinm computes r3 * 4 & 0x1C, which allows eight entries. The second table starts at 0x10
// in the data, so the first ends after four; the second ends after two, where the data do.
TEST_CASE("A mask allows a table to go on, but not into the next one") {
  constexpr u32 kSharedCase = kText + 0x38;
  constexpr u32 kCaseBehindEnd = kText + 0x40;
  const Program program{
      .name = "",
      .text =
          {
              0x3D808202,  // lis r12,-32254
              0x546016FA,  // rlwinm r0,r3,2,27,29
              0x7C0C002E,  // lwzx r0,r12,r0
              0x7C0903A6,  // mtctr r0
              kBctr,
              kBlr,
              kBlr,
              0x3D808202,  // lis r12,-32254
              0x398C0010,  // addi r12,r12,16
              0x546016FA,  // rlwinm r0,r3,2,27,29
              0x7C0C002E,  // lwzx r0,r12,r0
              0x7C0903A6,  // mtctr r0
              kBctr,
              kBlr,
              kLi,
              kBlr,
              kLi,
              kBlr,
          },
      .listed = {{0, 7}, {0x1C, 9}},
      .functions = "pdata 0-1C, pdata 1C-40, gap_fill 38-40, gap_fill 40-48",
      .rdata = {kText + 0x14, kCaseBehindEnd, kText + 0x18, kSharedCase, kText + 0x34, kSharedCase},
  };
  Check(program);
  CodegenContext context = Load(program);
  REQUIRE(Analyze(context));
  const FunctionNode& first = *context.graph.getFunction(kText);
  CHECK(first.jump_tables.at(0).targets ==
        std::vector<u32>{kText + 0x14, kCaseBehindEnd, kText + 0x18, kSharedCase});
  // Switches jump to both pieces, to one of them from two functions, so the pieces work with the
  // registers of those functions.
  for (u32 piece : {kSharedCase, kCaseBehindEnd}) {
    CHECK(context.graph.getFunction(piece)->share_registers);
  }
}

TEST_CASE("What a function jumps to outside itself shares its registers, what it calls does not") {
  CodegenContext context = Load({
      .name = "",
      .text = {JumpIfEqual(5), Call(2), kBlr, kLi, kBlr, kLi, kBlr},
      .listed = {{0, 3}},
      .functions = "",
  });
  REQUIRE(Analyze(context));
  CHECK(Describe(context.graph) == "pdata 0-C, discovered C-14, gap_fill 14-1C");
  CHECK_FALSE(context.graph.getFunction(kText + 0xC)->share_registers);
  CHECK(context.graph.getFunction(kText + 0x14)->share_registers);
}

TEST_CASE("A piece shares registers if its function runs on into it, or is given as its parent") {
  // The first configured function ends at 4 without a jump or a return, so control runs on into
  // the piece there. No code leads to the one at 0xC; it shares registers because of its
  // configured parent.
  CodegenContext context = Load({
      .name = "",
      .text = {kLi, kLi, kBlr, kLi, kBlr, kBlr},
      .listed = {{0x14, 1}},
      .functions = "",
      .configured = {{kText, {.end = kText + 4}}, {kText + 0xC, {.size = 8, .parent = kText}}},
  });
  REQUIRE(Analyze(context));
  CHECK(Describe(context.graph) == "config 0-4, gap_fill 4-C, config C-14, pdata 14-18");
  CHECK(context.graph.getFunction(kText + 4)->share_registers);
  CHECK(context.graph.getFunction(kText + 0xC)->share_registers);
}

// The function at 8 is flagged as having a handler. The two words in front of it hold the
// handler's address, 0x14, and the address of the handler's data.
TEST_CASE("An analysis finds the functions that exceptions lead to") {
  constexpr u32 kCxxMagic = 0x19930522;
  const std::string with_body = "pdata 8-14, pdata 14-18, discovered 18-1C";
  const std::string unknown = "pdata 8-C, gap_fill C-14, pdata 14-18, gap_fill 18-1C";
  // What the data point to counts all the same.
  const std::string pointed_to =
      "pdata 8-C, gap_fill C-14, gap_fill 10-14, pdata 14-18, gap_fill 18-1C";
  // The first kind of data begins with a count of scopes, each of four words: start, end, filter
  // or handler, and body. A body of 0 marks a termination handler. The C++ data begin with a magic
  // number and point to two lists further on, at words 28 / 4 = 7 and 36 / 4 = 9. The first gives
  // the action at 0x18, the second a state that begins at 0x10.
  const struct {
    std::string name;
    std::vector<u32> data;
    std::string functions;
  } kCases[] = {
      {"a filter, and the body of its block in the function",
       {1, kText + 8, kText + 12, kText + 0x18, kText + 0x10},
       with_body},
      {"a termination handler",
       {1, kText + 8, kText + 12, kText + 0x18, 0},
       "pdata 8-C, gap_fill C-14, pdata 14-18, discovered 18-1C"},
      {"an action of C++, and a state further on in the function",
       {kCxxMagic, 1, kRdata + 28, 0, 0, 1, kRdata + 36, 0, kText + 0x18, kText + 0x10, 0},
       with_body},
      {"no scopes", {0, kText + 8, kText + 12, kText + 0x18, kText + 0x10}, pointed_to},
      {"data that the section cuts off", {1, kText + 8, kText + 12, kText + 0x18}, unknown},
      {"too many states",
       {kCxxMagic, 101, kRdata + 28, 0, 0, 1, kRdata + 36, 0, kText + 0x18, kText + 0x10, 0},
       pointed_to},
  };
  for (const auto& [name, data, functions] : kCases) {
    Check({.name = name,
           .text = {kText + 0x14, kRdata, kBlr, kLi, kBlr, kBlr, kBlr},
           .listed = {{8, 1, true}, {0x14, 1}},
           .functions = functions,
           .rdata = data,
           .entry_point = 8});
  }

  // So many scopes are no sound table, although all of them are there.
  for (u32 count : {100, 101}) {
    std::vector<u32> data = {count};
    // The section holds the four words of each scope, so with 101 of them only the count can be
    // the reason for refusal.
    for (u32 i = 0; i < count; ++i) data.insert(data.end(), {kText + 8, 0, kText + 0x18, 0});
    Check({.name = fmt::format("{} scopes", count),
           .text = {kText + 0x14, kRdata, kBlr, kLi, kBlr, kBlr, kBlr},
           .listed = {{8, 1, true}, {0x14, 1}},
           .functions =
               count == 101 ? unknown : "pdata 8-C, gap_fill C-14, pdata 14-18, discovered 18-1C",
           .rdata = data,
           .entry_point = 8});
  }
}

// The data name a catch block at 0x20 and states at 8, 0x24 and 0x30. The state at 0x24 is behind
// the catch block and the one at 0x30 behind the listed function at 0x2C, so neither stretches the
// function at 8 beyond 0x10. Both addresses still count as pointers and give pieces of their own.
TEST_CASE("What a function's exceptions name behind its handler or another function is not in it") {
  // The states of a function with a catch block at 0x20, and of a piece that was moved to 0x30.
  const std::vector<u32> kStates = {0x19930522,
                                    0,
                                    0,
                                    1,
                                    kRdata + 28,
                                    3,
                                    kRdata + 64,
                                    0,
                                    0,
                                    0,
                                    1,
                                    kRdata + 48,
                                    0,
                                    0,
                                    0,
                                    kText + 0x20,
                                    kText + 8,
                                    0,
                                    kText + 0x24,
                                    1,
                                    kText + 0x30,
                                    0};
  const std::vector<u32> kCode = {kText + 0x2C, kRdata, kLi, kBlr, JumpIfEqual(2), kLi, kLi,
                                  kBlr,         kLi,    kLi, kBlr};
  std::vector<u32> with_piece = kCode;
  with_piece.insert(with_piece.end(), {kBlr, kLi, kBlr});
  Check({.name = "",
         .text = with_piece,
         .listed = {{8, 2, true}, {0x2C, 1}},
         .functions = "pdata 8-10, gap_fill 10-20, discovered 20-2C, gap_fill 24-2C, pdata 2C-30, "
                      "gap_fill 30-38",
         .rdata = kStates,
         .entry_point = 8});
}

TEST_CASE("A configured size leaves a function its handlers") {
  // The configured end, 0x10, cuts off the last of the three listed words, but the handler's data
  // are still read: their scope names 0x18, which is found and shares registers although no jump
  // leads there.
  CodegenContext context = Load({
      .name = "",
      .text = {kText + 0x14, kRdata, kLi, kBlr, kBlr, kBlr, kLi, kBlr},
      .listed = {{8, 3, true}, {0x14, 1}},
      .functions = "",
      .rdata = {1, kText + 8, kText + 12, kText + 0x18, 0},
      .entry_point = 8,
      .configured = {{kText + 8, {.end = kText + 0x10}}},
  });
  REQUIRE(Analyze(context));
  CHECK(Describe(context.graph) == "config 8-10, gap_fill 10-14, pdata 14-18, discovered 18-20");
  CHECK(context.graph.getFunction(kText + 0x18)->share_registers);
}

TEST_CASE("A function goes on behind an entry that the configuration adds in its middle") {
  // The empty configuration starts a function at 8, in the middle of the listed one. The return at
  // 0xC must then be in both, since control from 0 runs through 8 without a jump.
  CodegenContext context = Load({
      .name = "",
      .text = {kLi, kLi, kLi, kBlr, 0, kBlr},
      .listed = {{0, 4}, {0x14, 1}},
      .functions = "",
      .configured = {{kText + 8, {}}},
  });
  REQUIRE(Analyze(context));
  CHECK(context.graph.getFunction(kText)->hasBlockAt(kText + 12));
  CHECK(context.graph.getFunction(kText + 8)->hasBlockAt(kText + 12));
}

// The first function jumps to the other four. Those at 0x20 and 0x2C make a frame or fetch the
// link register, so they stand on their own. The one at 0x38 also moves r1, but it stores r11 and
// not r1 at the new top, which extends a frame that exists; it stays a piece although the call at
// 0x30 leads to it as well.
TEST_CASE(
    "A listed function shares the registers of those that jump to it, unless it has a prolog") {
  constexpr u32 kMflr = 0x7D8802A6;         // mflr r12
  constexpr u32 kMakeFrame = 0x9421FFA0;    // stwu r1,-96(r1)
  constexpr u32 kEndFrame = 0x38210060;     // addi r1,r1,96
  constexpr u32 kExtendFrame = 0x9561FFA0;  // stwu r11,-96(r1)
  CodegenContext context = Load({
      .name = "",
      .text =
          {kMflr, kMakeFrame, JumpIfEqual(4), JumpIfEqual(5), JumpIfEqual(7), Jump(9),
           // A piece, functions with a frame and a link register, and a piece that calls alloca.
           kEndFrame, kBlr, kLi, kMakeFrame, kBlr, kMflr, Call(2), kBlr, kExtendFrame, kBlr},
      .listed = {{0, 6}, {0x18, 2}, {0x20, 3}, {0x2C, 3}, {0x38, 2}},
      .functions = "",
  });
  REQUIRE(Analyze(context));
  std::vector<u32> pieces;
  for (const FunctionNode& node : context.graph.functions()) {
    if (node.share_registers) pieces.push_back(node.address - kText);
  }
  CHECK(pieces == std::vector<u32>{0x18, 0x38});
}

// A function at 0 jumps to the one under test at 8. Both are listed, so the list does not tell
// whether 8 is a function that is called last or a piece that was moved. The registers decide:
// reading one that it has not set, changing r31 without saving it, or taking down a frame that it
// did not make shows a piece.
TEST_CASE("What a listed function does with registers shows whether it is a moved piece") {
  constexpr u32 kMflr = 0x7D8802A6;       // mflr r12
  constexpr u32 kMakeFrame = 0x9421FFA0;  // stwu r1,-96(r1)
  constexpr u32 kEndFrame = 0x38210060;   // addi r1,r1,96
  constexpr u32 kSave30 = 0xFBC1FFE8;     // std r30,-24(r1)
  constexpr u32 kLoad30 = 0xEBC1FFE8;
  constexpr u32 kSave31 = 0xFBE1FFF0;  // std r31,-16(r1)
  constexpr u32 kLoad31 = 0xEBE1FFF0;
  constexpr u32 kPass31 = 0x93E10054;  // stw r31,84(r1)
  constexpr u32 kSet11 = 0x39600000;   // li r11,0
  constexpr u32 kSet31 = 0x3BE00000;
  constexpr u32 kUse11 = 0x7D635B78;  // mr r3,r11
  constexpr u32 kUse31 = 0x7FE3FB78;
  constexpr u32 kUseCount = 0x7C6902A6;  // mfctr r3
  constexpr u32 kTest = 0x2B030000;      // cmplwi cr6,r3,0
  constexpr u32 kIfEqual = 0x419A0000;   // beq cr6
  // __savegprlr_14: std r14,-152(r1) up to r31, and stw r12,-8(r1)
  std::vector<u32> save_routine;
  // Each step adds 1 to the register number and 8 to the displacement. The last std is 0xF9C1FF68
  // + 17 * 0x00200008 = 0xFBE1FFF0, the same word as kSave31.
  for (u32 i = 0; i < 18; ++i) save_routine.push_back(0xF9C1FF68 + i * 0x00200008);
  save_routine.insert(save_routine.end(), {0x9181FFF8, kBlr});
  // Distances in the cases depend on the layout built below. Behind code of 7 words, next starts
  // at 0x24, so Call(23) from 0xC leads to 0x68, the routine's last std. Jump(-2), Jump(-3) and
  // Jump(-4) at the end of a case's code lead to 4, back into the first function; what differs is
  // whether the code has made and removed a frame of its own.
  const struct {
    std::string name;
    std::vector<u32> code;
    bool is_piece;
    std::vector<u32> next = {kBlr};  // Another listed function.
  } kCases[] = {
      {"a leaf function", {kSet11, kUse11, kBlr}, false},
      {"the function has set a register", {kUse11, kBlr}, true},
      {"it has counted", {kUseCount, kBlr}, true},
      {"it has compared", {kIfEqual | 8, kLi, kBlr}, true},
      {"it has saved a register", {kSet31, kBlr}, true},
      {"it has made the frame", {kEndFrame, kBlr}, true},
      {"a test before anything is saved",
       {kTest, kIfEqual | 32, kMflr, kSave31, kMakeFrame, kSet31, kEndFrame, kLoad31, kLi, kBlr},
       false},
      {"a branch before the register is saved",
       {kTest, kIfEqual | 12, kSave31, kSet31, kUse31, kLoad31, kBlr},
       true},
      {"one more register is saved", {kSave30, kUse31, kLoad30, kBlr}, true},
      {"the saved value is used again", {kSave31, kSet31, kLoad31, kUse31, kBlr}, true},
      {"a frame of its own, but not the register",
       {kMflr, kMakeFrame, kUse11, kEndFrame, kBlr},
       true},
      {"a frame of its own, and the register as an argument in it",
       {kMflr, kMakeFrame, kPass31, kEndFrame, kBlr},
       true},
      // stfd f31,-32(r1); lwz r3,-28(r1); lfd f31,-16(r1)
      {"half of the function's number", {0xDBE1FFE0, 0x8061FFE4, 0xCBE1FFF0, kBlr}, true},
      // stvx v31,r1,r11
      {"the function's vector is passed on", {kSet11, 0x7FE159CE, kBlr}, true},
      // subfic r10,r3,0; subfe r11,r11,r11
      {"a mask from the carry", {0x21430000, 0x7D6B5910, kUse11, kBlr}, false},
      // mfocrf r3,2
      {"a result in one condition field", {kTest, 0x7C702026, kBlr}, false},
      // mfcr r12; stw r12,-12(r1); cmpwi cr2,r3,0; lwz r12,-12(r1); mtcrf 32,r12
      {"condition fields are saved",
       {0x7D800026, kSet11, 0x9181FFF4, 0x2D030000, 0x8181FFF4, 0x7D820120, kBlr},
       false},
      {"an exit that never returns, where the saved register is not set",
       {kMflr, kSave31, kMakeFrame, kTest, kIfEqual | 12, kSet31, Jump(2), Call(5), kUse31,
        kEndFrame, kLoad31, kBlr},
       false},
      {"an end that two functions share, before the saved register is set",
       {kMflr, kSave31, kMakeFrame, Jump(5)},
       false,
       {kMflr, kSave31, kMakeFrame, kSet31, kEndFrame, kLoad31, kBlr}},
      {"an end that functions with different frames share",
       {kMflr, kSave31, kMakeFrame, kSet31, kEndFrame, Jump(6)},
       false,
       {kMflr, kSave31, kMakeFrame, kSet31, kEndFrame, kLoad31, kBlr}},
      {"the compiler's routine has saved what a single load restores",
       {kMflr, Call(23), kMakeFrame, kSet31, kEndFrame, kLoad31, kBlr},
       false,
       save_routine},
      {"it goes on in the function", {kLi, Jump(-2)}, true},
      {"it is called last by its own piece", {kMflr, kMakeFrame, kEndFrame, Jump(-4)}, false},
      {"the same without a link register", {kMakeFrame, kEndFrame, Jump(-3)}, false},
      {"it is called, and reads what nobody has set",
       {kMflr, kMakeFrame, kUse11, kEndFrame, kBlr},
       false,
       {kMflr, Call(-6), kBlr}},
      {"it is called, and reads what its function has set before it makes a frame",
       {kUse11, kMflr, kMakeFrame, kEndFrame, kBlr},
       true,
       {kMflr, Call(-6), kBlr}},
      {"it jumps to a piece", {kLi, Jump(1)}, true, {kUse31, kBlr}},
      {"it jumps to a piece of its own", {kSet11, Jump(1)}, false, {kUse11, kBlr}},
      {"two functions end with calls of each other", {kLi, Jump(1)}, false, {kLi, Jump(-3)}},
  };
  for (const auto& [name, code, is_piece, next] : kCases) {
    INFO(name);
    const u32 size = static_cast<u32>(code.size());
    std::vector<u32> text = {kMflr, Jump(1)};
    text.insert(text.end(), code.begin(), code.end());
    text.insert(text.end(), next.begin(), next.end());
    CodegenContext context =
        Load({.name = "",
              .text = text,
              .listed = {{0, 2}, {8, size}, {8 + 4 * size, static_cast<u32>(next.size())}},
              .functions = ""});
    REQUIRE(Analyze(context));
    CHECK(context.graph.getFunction(kText + 8)->share_registers == is_piece);
  }
}

// The real routine is 18 loads, lwz, mtlr and blr, so its blr is 20 words behind the first load.
// In the function at 0 the loads begin at word 2, and word 22 is a blr too; only the two words
// between them differ. Matching the loads and the last word is therefore not enough.
TEST_CASE("A function that restores all registers by itself is not the routine that does so") {
  constexpr u32 kRestoreR14 = 0xE9C1FF68;  // ld r14,-152(r1)
  constexpr u32 kNextRegister = 0x00200008;
  std::vector<u32> text = {0x8181FFF8, 0x7D8803A6};  // lwz r12,-8(r1) and mtlr r12
  const auto restore = [&] {
    for (u32 i = 0; i < 18; ++i) text.push_back(kRestoreR14 + i * kNextRegister);
  };
  restore();
  text.insert(text.end(), {kBlr, kLi, kBlr});  // The last word is where the routine has its own.
  // This is word 23, or offset 0x5C. The entry for r15 is one word further on, where the
  // configuration names a function.
  const u32 routine = kText + 4 * static_cast<u32>(text.size());
  restore();
  text.insert(text.end(), {0x8181FFF8, 0x7D8803A6, kBlr});
  CodegenContext context = Load({.name = "",
                                 .text = text,
                                 .listed = {{0, 21}},
                                 .functions = "",
                                 .configured = {{routine + 4, {.name = "RestoreFrom15"}}}});
  REQUIRE(Analyze(context));
  CHECK(context.image.save_restore_helpers.restgprlr_14 == routine);
  // Its callers must still know it.
  CHECK(context.graph.getFunction(routine + 4)->authority == FunctionAuthority::helper);
}

TEST_CASE("A piece that begins in the middle of a function has all cases of its switch") {
  // The piece at 0x34 jumps back to 0x18, where the code in front of the switch begins, so 0x18
  // becomes a piece as well. Two of the cases, at 8 and 0x10, lie in front of its start and must
  // not be dropped for that.
  CodegenContext context = Load({
      .name = "",
      .text =
          {
              JumpIfEqual(13),
              Jump(5),
              kLi,
              kBlr,
              kLi,
              kBlr,
              0x3D808202,  // lis r12,-32254
              0x5460103A,  // slwi r0,r3,2
              0x7C0C002E,  // lwzx r0,r12,r0
              0x7C0903A6,  // mtctr r0
              kBctr,
              kLi,
              kBlr,
              kLi,  // This piece was moved here, and jumps back.
              Jump(-8),
              kBlr,
          },
      .listed = {{0, 13}, {0x3C, 1}},
      .functions = "",
      .rdata = {kText + 8, kText + 0x10, kText + 0x2C},
  });
  REQUIRE(Analyze(context));
  const std::vector<JumpTable>& tables = context.graph.getFunction(kText + 0x18)->jump_tables;
  REQUIRE(tables.size() == 1);
  CHECK(tables[0].targets == std::vector<u32>{kText + 8, kText + 0x10, kText + 0x2C});
}

TEST_CASE(
    "A piece of a function that ends with a jump to another one has all cases of its switch") {
  // The listed part ends at 0x10 with a jump to the switch behind it, and the moved piece at 0x34
  // jumps back to 8, which makes 8 a piece. From there the switch must keep its cases at 0x24 and
  // 0x2C, beyond the listed end.
  CodegenContext context = Load({
      .name = "",
      .text =
          {
              JumpIfEqual(13),
              kLi,
              kLi,  // The piece: what was moved behind the other function jumps back here.
              Jump(1),
              0x3D808202,  // lis r12,-32254
              0x5460103A,  // slwi r0,r3,2
              0x7C0C002E,  // lwzx r0,r12,r0
              0x7C0903A6,  // mtctr r0
              kBctr,
              kLi,
              kBlr,
              kLi,
              kBlr,
              kLi,
              Jump(-12),
              kBlr,
          },
      .listed = {{0, 4}, {0x3C, 1}},
      .functions = "",
      .rdata = {kText + 0x24, kText + 0x2C},
  });
  REQUIRE(Analyze(context));
  // The bctr at 0x20 has to be in the piece first; without it a missing case would say nothing
  // about the table.
  REQUIRE(context.graph.getFunction(kText + 8)->hasBlockAt(kText + 0x20));
  CHECK(context.graph.getFunction(kText + 8)->hasBlockAt(kText + 0x2C));
}

TEST_CASE("A switch whose table is in the code has cases elsewhere") {
  // Only the target 0x24 is in the function itself: 0x30 starts another listed function, and 0x38
  // lies behind that. No comparison gives the count, but 0x24, the lowest target, is also where
  // the three words of the table at 0x18 end.
  CodegenContext context = Load({
      .name = "",
      .text =
          {
              0x3D808201,  // lis r12,-32255
              0x398C0018,  // addi r12,r12,24
              0x5460103A,  // slwi r0,r3,2
              0x7C0C002E,  // lwzx r0,r12,r0
              0x7C0903A6,  // mtctr r0
              kBctr,
              kText + 0x30,
              kText + 0x24,
              kText + 0x38,
              kLi,
              kBlr,
              kNop,
              kLi,
              kBlr,
              kLi,
              kBlr,
          },
      .listed = {{0, 11}, {0x30, 2}},
      .functions = "",
  });
  REQUIRE(Analyze(context));
  const std::vector<JumpTable>& tables = context.graph.getFunction(kText)->jump_tables;
  REQUIRE(tables.size() == 1);
  CHECK(tables[0].targets == std::vector<u32>{kText + 0x30, kText + 0x24, kText + 0x38});
}

TEST_CASE("An analysis ends with the phase that fails") {
  // Keeps the phases' names in the order in which the analysis announces them; other reports are
  // ignored.
  struct Phases : ProgressReporter {
    void OnPhase(std::string_view phase) override { names.emplace_back(phase); }
    void OnModuleStart(std::string_view, std::size_t, std::size_t) override {}
    void OnModuleDone(i64) override {}
    void OnProjectPhaseStart(std::string_view) override {}
    void OnProjectPhaseDone() override {}
    std::vector<std::string> names;
  };
  const auto run = [](const Program& program) {
    CodegenContext context = Load(program);
    Phases phases;
    (void)Analyze(context, &phases);
    return phases.names;
  };
  CHECK(run({.text = {kBlr}, .listed = {{0, 1}}}) ==
        std::vector<std::string>{"Register", "Scan", "Discover", "GapFill", "Merge", "Validate"});
  // An image without a list of functions fails in the first phase, so no later one is announced.
  CHECK(run({.text = {kBlr}}) == std::vector<std::string>{"Register"});
}

}  // namespace
}  // namespace qel::codegen
