#include "codegen/instructions/decoded_instruction.h"

#include <catch2/catch_test_macros.hpp>

#include "codegen/analysis/decoded_image.h"
#include "codegen/guest_image.h"
#include "codegen/instructions/opcode_table.h"

namespace qel::codegen {
namespace {

using enum InstructionId;

TEST_CASE("Words are known by what chooses the instruction") {
  const struct {
    u32 word;
    InstructionId encoding;
    InstructionId simplified;
  } kCases[] = {
      {0x4E800020, kBclr, kBclr},              // blr
      {0x4E800420, kBcctr, kBcctr},            // bctr
      {0x419A0010, kBc, kBc},                  // beq cr6
      {0x429F0005, kBcl, kBcl},                // bcl 20,31
      {0x60000000, kOri, kNop},                //
      {0x60630000, kOri, kOri},                // ori r3,r3,0
      {0x38600005, kAddi, kLi},                //
      {0x3C601234, kAddis, kLis},              //
      {0x7C832378, kOr, kMr},                  // mr r3,r4
      {0x7C832B78, kOr, kOr},                  // or r3,r4,r5
      {0x7C0802A6, kMfspr, kMflr},             //
      {0x7C6902A6, kMfspr, kMfctr},            //
      {0x7C6102A6, kMfspr, kMfspr},            // mfxer r3
      {0x7C0803A6, kMtspr, kMtlr},             //
      {0x7C0903A6, kMtspr, kMtctr},            //
      {0x2C030005, kCmpi, kCmpi},              // cmpwi r3,5
      {0x7C632214, kAdd, kAdd},                // add r3,r3,r4
      {0x7C632215, kAdd, kAdd},                // add. r3,r3,r4
      {0x7C632614, kNone, kNone},              // addo r3,r3,r4
      {0x14821C70, kVsubfp128, kVsubfp128},    // vsubfp128 v4,v98,v3
      {0x18CF1F98, kVpermwi128, kVpermwi128},  // vrlimi128
      {0x54830000, kRlwinm, kRlwinm},          //
      {0x50830000, kNone, kNone},              // rlwimi
      {0x08000000, kNone, kNone},              // tdi
      {0x00000000, kNone, kNone},
  };
  for (const auto& [word, encoding, simplified] : kCases) {
    INFO(std::hex << word);
    CHECK(DecodeInstructionId(word) == encoding);
    CHECK(DecodeInstruction(0x82010000, word).id == simplified);
  }
  CHECK(GetOpcodeInfo(kBclr).form == InstructionForm::XL);
  CHECK(GetOpcodeInfo(kBclr).category == InstructionCategory::kBranch);
  CHECK(GetOpcodeInfo(kStdu).form == InstructionForm::DS);
  CHECK(GetOpcodeInfo(kMtvscr).category == InstructionCategory::kVector);
}

TEST_CASE("Branches know their target and their kind") {
  constexpr u32 kAddress = 0x82010000;
  struct Kind {
    bool branch = true, call = false, returns = false, conditional = false;
    bool operator==(const Kind&) const = default;
  };
  const struct {
    u32 word;
    std::optional<u32> target;
    Kind kind;
  } kCases[] = {
      {0x4BFFFFFC, kAddress - 4, {}},                         // b
      {0x4BFFFFFE, 0xFFFFFFFC, {}},                           // ba
      {0x48000009, kAddress + 8, {.call = true}},             // bl
      {0x4182FF00, kAddress - 0x100, {.conditional = true}},  // beq
      {0x4182FF02, 0xFFFFFF00, {.conditional = true}},        // beqa
      {0x42800008, kAddress + 8, {.conditional = true}},      // bc 20: always taken
      {0x4E800020, std::nullopt, {.returns = true}},          // blr
      {0x4E800021, std::nullopt, {.call = true}},             // blrl
      {0x4C820020, std::nullopt, {.conditional = true}},      // bnelr
      {0x4E800420, std::nullopt, {}},                         // bctr
      {0x4E800421, std::nullopt, {.call = true}},             // bctrl
      {0x38600005, std::nullopt, {.branch = false}},          // li
  };
  for (const auto& [word, target, kind] : kCases) {
    INFO(std::hex << word);
    const DecodedInstruction insn = DecodeInstruction(kAddress, word);
    CHECK(insn.branch_target == target);
    CHECK(Kind{insn.isBranch(), insn.InBranchIdSet(), insn.isReturn(),
               insn.isConditionalBranch()} == kind);
  }
}

TEST_CASE("A summary names the registers an instruction uses") {
  const InstructionSummary load =
      SummarizeInstruction(DecodeInstruction(0, 0x80640008));  // lwz r3,8(r4)
  CHECK(load.reads == std::vector<u8>{4});
  CHECK(load.writes == std::vector<u8>{3});
  CHECK(load.is_load);
  const InstructionSummary rotate =
      SummarizeInstruction(DecodeInstruction(0, 0x54830000));  // rlwinm r3,r4,0,0,0
  CHECK(rotate.reads == std::vector<u8>{4});
  CHECK(rotate.writes == std::vector<u8>{3});
  CHECK(SummarizeInstruction(DecodeInstruction(0, 0x4E800020)).reads_lr);    // blr
  CHECK(SummarizeInstruction(DecodeInstruction(0, 0x7C0903A6)).writes_ctr);  // mtctr
}

TEST_CASE("An image is decoded into regions of code") {
  constexpr u32 kBlr = 0x4E800020;
  const struct {
    std::vector<u32> words;
    std::vector<std::pair<u32, u32>> regions;
  } kCases[] = {
      {{kBlr, 0, kBlr}, {{0x1000, 0x100C}}},
      {{kBlr, 0, 0xFFFFFFFF, kBlr}, {{0x1000, 0x1004}, {0x100C, 0x1010}}},
      {{0, 0, 0, kBlr, 0}, {{0x100C, 0x1014}}},
      {{kBlr, 0, 0}, {{0x1000, 0x1004}}},
      {{0, 0}, {}},
  };
  for (const auto& [words, expected] : kCases) {
    BinaryView view;
    view.sections.push_back(CodeSection(0x1000, words));
    std::vector<std::pair<u32, u32>> regions;
    for (const CodeRegion& region : DecodedImage(view).regions()) {
      regions.emplace_back(region.start, region.end);
    }
    CHECK(regions == expected);
  }
}

TEST_CASE("An image finds instructions in code only and bytes anywhere") {
  BinaryView view;
  view.sections.push_back({".rdata", 0x2000, GuestBytes({0x4E800020}), false});
  view.sections.push_back(CodeSection(0x1000, {0x60000000, 0x4E800020}));
  const DecodedImage image(view);

  CHECK(image.instructionCount() == 2);
  REQUIRE(image.findInstruction(0x1007));
  CHECK(image.findInstruction(0x1007)->address == 0x1004);
  CHECK(image.findInstruction(0x1008) == nullptr);
  CHECK(image.findInstruction(0xFFC) == nullptr);
  CHECK(image.findInstruction(0x2000) == nullptr);
  REQUIRE(image.readBytes(0x2000, 4));
  CHECK(*image.readBytes(0x2000, 4) == 0x4E);
  CHECK(image.readBytes(0x2002, 4) == nullptr);
}

}  // namespace
}  // namespace qel::codegen
