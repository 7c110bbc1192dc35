/*
 * Compares the C++ text written for single PowerPC branches, register names and hooks with the
 * exact text expected. A case sets up an Emission, which joins the function graph, the
 * configuration, the current function and the builder, then encodes a branch at one fixed place
 * and emits it. The calls recorded in the function, the graph and the configuration together
 * decide the text. The builder outlives each emission, so goto targets and the flags for needed
 * locals add up within a case, and the order of the calls matters.
 */
#include <catch2/catch_test_macros.hpp>
#include <string>
#include <vector>

#include "codegen/builders/emission.h"

namespace qel::codegen {
namespace {

constexpr u32 kAt = 0x40;  // Offset of the branch in its function.
constexpr u32 kHere = kStart + kAt;

// Unsigned wraparound makes backward distances work: from 0x82010040 to 0x82010000 it is
// 0xFFFFFFC0, which B masks to 0x03FFFFC0. The two lowest bits are flags of the instruction, and
// Bl sets the last to save the return address.
constexpr u32 Distance(u32 target) { return target - kHere; }
constexpr u32 B(u32 target) { return 0x48000000 | (Distance(target) & 0x03FFFFFC); }
constexpr u32 Bl(u32 target) { return B(target) | 1; }
// The field has 16 bits with a sign, and nothing here checks the reach. kOther is 0xFFC0 away and
// would be read as -0x40, hence kNear.
constexpr u32 Conditional(u32 opcode, u32 target) { return opcode | (Distance(target) & 0xFFFC); }

// The condition asks for a clear bit, and the bit number is 26, that is 4*6+2, the eq bit of cr6.
constexpr u32 kBneCr6 = 0x409A0000;
constexpr u32 kBdnz = 0x42000000;
constexpr u32 kBdnzfCr1Eq = 0x40060000;  // Counts and tests 4*cr1+eq.
constexpr u32 kBctr = 0x4E800420;
constexpr u32 kNear = kStart + 0x4000;  // Another function in reach of a conditional branch.

TEST_CASE("branches jump inside a function and call outside of it") {
  Emission emission;
  emission.graph.addFunction(kNear, kSize, FunctionAuthority::discovered)->setName("Near");
  emission.graph.addImportFunction(kNear + kSize, "__imp__NtClose");
  // A function may start between two pieces of another.
  emission.graph.addFunction(kStart + 0x80, 0x10, FunctionAuthority::discovered)->setName("Inner");
  // A target of 0 means that no call is recorded, so the emitter has to judge by the address in
  // the instruction.
  struct Row {
    u32 word;
    u32 target;
    std::string lines;
  };
  // The counter is lowered outside the condition, because it drops even when the branch is not
  // taken. The last row jumps to the old link register, which must be saved before the return
  // address overwrites it.
  for (const Row& row : {
           // Both this row and the next lead to the function's own entry: without a link it is a
           // loop, with one a recursive call.
           Row{B(kStart), kStart, "\tgoto loc_82010000;\n"},
           Row{Bl(kStart), kStart, "\tctx.lr = 0x82010044;\n\tsub_82010000(ctx, base);\n"},
           Row{B(kOther), kOther, "\tsub_82020000(ctx, base);\n\treturn;\n"},
           Row{Bl(kNear + kSize), kNear + kSize,
               "\tctx.lr = 0x82010044;\n\t__imp__NtClose(ctx, base);\n"},
           Row{Bl(kStart + 8), 0, "\tctx.lr = 0x82010044;\n\tgoto loc_82010008;\n"},
           Row{Bl(kOther + 8), 0,
               "\tctx.lr = 0x82010044;\n"
               "\t// ERROR: unresolved bl target 0x82020008\n"
               "\tQEL_FATAL(\"Unresolved call from 0x82010040 to 0x82020008\");\n"},
           Row{Conditional(kBneCr6, kStart + 8), 0, "\tif (!ctx.cr6.eq) goto loc_82010008;\n"},
           Row{Conditional(kBneCr6, kNear), kNear,
               "\tif (!ctx.cr6.eq) {\n\t\tNear(ctx, base);\n\t\treturn;\n\t}\n"},
           // The target was a piece of this function when the analysis read it.
           Row{B(kNear), 0, "\tNear(ctx, base);\n\treturn;\n"},
           Row{Conditional(kBneCr6, kNear + 8), 0,
               "\t// ERROR: conditional branch to unknown address 0x82014008\n"
               "\tif (!ctx.cr6.eq) QEL_FATAL(\"Unresolved branch from 0x82010040 to "
               "0x82014008\");\n"},
           Row{Conditional(kBdnz, kStart + 8), 0,
               "\t--ctx.ctr.u64;\n\tif (ctx.ctr.u32 != 0) goto loc_82010008;\n"},
           Row{Conditional(kBdnzfCr1Eq, kNear), kNear,
               "\t--ctx.ctr.u64;\n"
               "\tif (ctx.ctr.u32 != 0 && !ctx.cr1.eq) {\n\t\tNear(ctx, "
               "base);\n\t\treturn;\n\t}\n"},
           Row{Conditional(kBdnz, kStart + 0x80), kStart + 0x80,
               "\t--ctx.ctr.u64;\n"
               "\tif (ctx.ctr.u32 != 0) {\n\t\tInner(ctx, base);\n\t\treturn;\n\t}\n"},
           Row{0x4E800021, 0,
               "\t{ auto old_lr = ctx.lr;\n"
               "\tctx.lr = 0x82010044;\n"
               "\tQEL_CALL_INDIRECT_FUNC(uint32_t(old_lr)); }\n"},
       }) {
    // All rows share one address, so a record left from the row before would answer for this one.
    emission.function.calls.clear();
    if (row.target != 0) emission.function.calls.push_back({kHere, row.target});
    CHECK(emission.Emit(row.word, kAt) == row.lines);
  }
  CHECK(emission.names == std::unordered_set<std::string>{"sub_82010000", "sub_82020000",
                                                          "__imp__NtClose", "Near", "Inner"});
  // Each goto is noted in order, duplicates included; calls and unresolved targets add nothing.
  CHECK(emission.builder.goto_targets ==
        std::vector<u32>{kStart, kStart + 8, kStart + 8, kStart + 8});
}

TEST_CASE("a callee is the one recorded for the place of the call") {
  Emission emission;
  emission.function.calls.push_back({kHere, kOther});
  emission.other.setName("Renamed");
  emission.config.skip_lr = true;
  // The instruction itself leads to kStart, but the record says kOther and wins. The name is read
  // when the call is emitted, so the later renaming shows.
  CHECK(emission.Emit(Bl(kStart), kAt) == "\tRenamed(ctx, base);\n");
}

TEST_CASE("a computed branch with a table becomes a switch") {
  Emission emission;
  CHECK(emission.Emit(kBctr, kAt) == "\tQEL_CALL_INDIRECT_FUNC(ctx.ctr.u32);\n\treturn;\n");

  // The position in the list is the case number, so the missing target and the repeated one keep
  // their places. The last target is inside another function, not at its start, and cannot be
  // called.
  JumpTable table = {.bctr_address = kHere,
                     .index_register = 11,
                     .targets = {kStart + 8, 0, kStart + 8, kOther, kOther + 8}};
  const std::string expected =
      "\tswitch (ctx.r11.u32) {\n"
      "\tcase 0:\n\t\tgoto loc_82010008;\n"
      "\tcase 1:\n\t\tQEL_FATAL(\"Switch case without a target at bctr 0x82010040\");\n"
      "\tcase 2:\n\t\tgoto loc_82010008;\n"
      "\tcase 3:\n\t\tsub_82020000(ctx, base);\n\t\treturn;\n"
      "\tcase 4:\n"
      "\t\tQEL_FATAL(\"Jump target 0x82020008 unresolved at bctr 0x82010040\");\n"
      "\tdefault:\n\t\tQEL_FATAL(\"Switch case out of range at bctr 0x82010040\");\n\t}\n";
  emission.builder.jump_table = &table;
  CHECK(emission.Emit(kBctr, kAt) == expected);
  // Without a table handed to the builder, the one stored in the function is found by the address
  // of its branch.
  emission.builder.jump_table = nullptr;
  emission.function.jump_tables.push_back(table);
  CHECK(emission.Emit(kBctr, kAt) == expected);

  // With no index known, the switch is on the target address itself. The 0 is dropped and the
  // repeated address appears once, since C++ forbids equal case labels; other addresses become an
  // indirect call instead of an error. The builder's table also takes precedence over the stored
  // copy, which still has register 11.
  table.index_register = JumpTable::kNoIndexRegister;
  table.targets = {kStart + 8, 0, kStart + 8, kOther};
  emission.builder.jump_table = &table;
  CHECK(emission.Emit(kBctr, kAt) ==
        "\tswitch (ctx.ctr.u32) {\n"
        "\tcase 0x82010008:\n\t\tgoto loc_82010008;\n"
        "\tcase 0x82020000:\n\t\tsub_82020000(ctx, base);\n\t\treturn;\n"
        "\tdefault:\n\t\tQEL_CALL_INDIRECT_FUNC(ctx.ctr.u32);\n\t\treturn;\n\t}\n");
}

TEST_CASE("the guest's setjmp and longjmp become the host's") {
  Emission emission;
  emission.config.skip_lr = true;
  emission.config.setjmp_address = kOther;
  // The registers are copied first, because a later return through longjmp finds them changed; a
  // result other than 0 marks that return and brings the copy back.
  CHECK(emission.Emit(Bl(kOther), kAt) ==
        "\tenv = ctx;\n"
        "\ttemp.s64 = ppc_setjmp(ctx.r3.u32);\n"
        "\tif (temp.s64 != 0) ctx = env;\n"
        "\tctx.r3 = temp;\n");
  CHECK(emission.builder.locals.env);
  CHECK(emission.builder.locals.temp);
  // Both addresses are now the same, and longjmp takes precedence.
  emission.config.longjmp_address = kOther;
  CHECK(emission.Emit(Bl(kOther), kAt) == "\tppc_longjmp(ctx.r3.u32, ctx.r4.s32);\n");
}

TEST_CASE("registers live in locals where the configuration allows it") {
  Emission emission;
  RecompilerConfig& config = emission.config;
  BuilderContext& builder = emission.builder;
  CHECK(builder.gpr(12) == "ctx.r12");
  CHECK(builder.vr(127) == "ctx.v127");
  CHECK(builder.cr(6) == "ctx.cr6");
  CHECK_FALSE(builder.locals.r[12]);

  config.non_argument_as_local = true;
  // r1 and r13 stay in the context though they carry no arguments, as do the argument registers r3
  // to r10.
  for (u32 n : {0, 2, 11, 12}) CHECK(builder.gpr(n) == "r" + std::to_string(n));
  for (u32 n : {1, 3, 10, 13, 14}) CHECK(builder.gpr(n) == "ctx.r" + std::to_string(n));
  CHECK(builder.fpr(0) == "f0");
  CHECK(builder.fpr(1) == "ctx.f1");
  CHECK(builder.vr(31) == "ctx.v31");
  CHECK(builder.vr(32) == "v32");
  CHECK(builder.vr(64) == "ctx.v64");
  // Asking for the name of a local is what marks it as needed; a name in the context leaves no
  // mark.
  CHECK(builder.locals.r[12]);
  CHECK_FALSE(builder.locals.r[13]);

  config.non_argument_as_local = false;
  config.non_volatile_as_local = true;
  // A function that shares registers must see its caller's values, so its names go back to the
  // context whatever the configuration says.
  for (bool shares : {false, true}) {
    emission.function.share_registers = shares;
    const std::string prefix = shares ? "ctx." : "";
    CHECK(builder.gpr(14) == prefix + "r14");
    CHECK(builder.fpr(31) == prefix + "f31");
    CHECK(builder.vr(14) == prefix + "v14");
    CHECK(builder.vr(127) == prefix + "v127");
    CHECK(builder.vr(63) == "ctx.v63");
    CHECK(builder.vr(13) == "ctx.v13");
  }

  config.cr_as_local = config.ctr_as_local = config.xer_as_local = config.reserved_as_local = true;
  for (bool shares : {false, true}) {
    emission.function.share_registers = shares;
    const std::string prefix = shares ? "ctx." : "";
    CHECK(builder.cr(6) == prefix + "cr6");
    CHECK(builder.ctr() == prefix + "ctr");
    CHECK(builder.xer() == prefix + "xer");
    CHECK(builder.reserved() == prefix + "reserved");
  }
}

TEST_CASE("a callee that shares registers is lent those in locals") {
  Emission emission;
  emission.config.skip_lr = true;
  emission.config.non_volatile_as_local = true;
  emission.function.calls.push_back({kHere, kOther});
  emission.other.share_registers = true;
  // The callee looks for these registers in the context, while the caller has them in locals, so a
  // plain call would not do.
  CHECK(emission.Emit(Bl(kOther), kAt) == "\tlend_registers(sub_82020000);\n");
  CHECK(emission.builder.lends_registers);
  // A caller that shares registers too has them in the context already.
  emission.function.share_registers = true;
  CHECK(emission.Emit(Bl(kOther), kAt) == "\tsub_82020000(ctx, base);\n");

  // Saving registers has no sense when they are locals. A function of the game may have such a
  // name.
  emission.other.setName("__savegprlr_14");
  emission.function.share_registers = emission.other.share_registers = false;
  CHECK(emission.Emit(Bl(kOther), kAt) == "\t__savegprlr_14(ctx, base);\n");
  // The authority, not the name alone, makes it a helper whose call can be dropped.
  emission.other.authority = FunctionAuthority::helper;
  CHECK(emission.Emit(Bl(kOther), kAt).empty());
  emission.config.non_volatile_as_local = false;

  // Otherwise they store where r12 says.
  emission.config.non_argument_as_local = true;
  // The helper reads r12 from the context, so the local has to be written back before the call.
  CHECK(emission.Emit(Bl(kOther), kAt) == "\tctx.r12 = r12;\n\t__savegprlr_14(ctx, base);\n");
  emission.function.authority = FunctionAuthority::helper;
  CHECK(emission.builder.gpr(12) == "ctx.r12");
  // The authority is reset so that sharing registers alone accounts for the next result.
  emission.function.authority = FunctionAuthority::pdata;
  emission.function.share_registers = true;
  CHECK(emission.builder.gpr(12) == "ctx.r12");
}

TEST_CASE("a hook gets its registers and decides how to go on") {
  Emission emission;
  // The hook is looked up by the builder's address. The output is cleared for each hook, but the
  // goto targets are not.
  const auto emit = [&](const MidAsmHook& hook) {
    emission.config.midasm_hooks[kStart] = hook;
    emission.builder.address = kStart;
    emission.builder.out.clear();
    emission.builder.emit_midasm_hook();
    return emission.builder.out;
  };
  CHECK(emit({.name = "Hook"}) == "\tHook();\n");
  // The plain return wins over the jump address, so no goto is written or noted.
  CHECK(emit({.name = "Hook", .return_ = true, .jump_address = kStart}) ==
        "\tHook();\n\treturn;\n");
  CHECK(emit({.name = "Hook", .jump_address = kStart + 8}) == "\tHook();\n\tgoto loc_82010008;\n");
  CHECK(emit({.name = "Hook",
              .registers = {"r3", "cr6", "ctr", "f1", "fpscr", "v127", "xer", "reserved"},
              .return_on_true = true,
              .jump_address_on_false = kStart + 8}) ==
        "\tif (Hook(ctx.r3, ctx.cr6, ctx.ctr, ctx.f1, ctx.fpscr, ctx.v127, ctx.xer, ctx.reserved)) "
        "{\n"
        "\t\treturn;\n"
        "\t}\n"
        "\telse {\n"
        "\t\tgoto loc_82010008;\n"
        "\t}\n");
  // Names of no register are reported and left out.
  CHECK(emit({.name = "Hook", .registers = {"lr", "r32", "cr8", "v128", "r", "", "r31"}}) ==
        "\tHook(ctx.r31);\n");
  // One goto comes from the plain jump and one from the else branch.
  CHECK(emission.builder.goto_targets == std::vector<u32>{kStart + 8, kStart + 8});
}

}  // namespace
}  // namespace qel::codegen
