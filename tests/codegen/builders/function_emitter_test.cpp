/*
 * Emits whole functions from a few hand-assembled words and compares the C++ text, or the part of
 * it that matters. Most tests build a Module, change its configuration, graph or blocks, and then
 * call Emit, which reads them at that moment. One test runs the full analysis instead, because it
 * is about where the analysis splits code. The last tests reduce the text to labels, mode switches
 * and float arithmetic, to show what is known at places where several paths meet.
 */
#include <fmt/format.h>

#include <catch2/catch_test_macros.hpp>
#include <sstream>
#include <string>
#include <string_view>
#include <unordered_set>
#include <utility>
#include <vector>

#include "codegen/analysis/analyze.h"
#include "codegen/analysis/codegen_context.h"
#include "codegen/analysis/function_graph.h"
#include "codegen/builders/emit_environment.h"
#include "codegen/config/config.h"
#include "codegen/guest_image.h"

namespace qel::codegen {
namespace {

using enum FunctionAuthority;

// It cannot be moved alone: the expected texts spell out addresses, and some words encode them,
// such as the lis and addi that make 0x8201002C.
constexpr u32 kStart = 0x82010000;

// One function at kStart, in a module that also has a function at kStart + 0x100 and an import at
// kStart + 0x200.
struct Module {
  // The graph has to be declared before the function pointer, since this initializer already adds
  // to it. All the words become one block; tests that need less overwrite the blocks afterwards.
  explicit Module(const std::vector<u32>& words, FunctionAuthority authority = discovered)
      : function(graph.addFunction(kStart, 4 * static_cast<u32>(words.size()), authority)) {
    view.sections.push_back(CodeSection(kStart, words));
    function->discover({{kStart, function->size}}, {}, {});
    graph.addFunction(kStart + 0x100, 0x10, discovered);
    graph.addImportFunction(kStart + 0x200, "__imp__XamShowMessage");
  }

  // The environment is built anew on each call, so a change of the configuration between two calls
  // shows in the second text. The names add up over the calls.
  std::string Emit() {
    return function->emitCpp({.binary_view = &view,
                              .config = &config,
                              .graph = &graph,
                              .entry_point = entry_point,
                              .referenced_names = &names});
  }

  BinaryView view;
  RecompilerConfig config;
  FunctionGraph graph;
  FunctionNode* function;
  u32 entry_point = 0;
  std::unordered_set<std::string> names;
};

// Each kind of target has its form. The bl at 0x1C leads into the function itself and becomes a
// goto after setting lr. A table entry inside the function is a goto, one that is another function
// is a call and a return, and the entry 0 ends the program. The bne at 0x14 leads back to 0x4,
// which is why the place behind the first call has a label.
TEST_CASE("A function is written with its labels, its jump table and its calls") {
  Module module({
      0x48000101,  // bl +0x100
      0x2B030001,  // cmplwi cr6,r3,1
      0x41990014,  // bgt cr6,+0x14
      0x4E800420,  // bctr
      0x7DCE1A14,  // add r14,r14,r3
      0x4082FFF0,  // bne -0x10
      0x480001E8,  // b +0x1e8
      0x4BFFFFF5,  // bl -0xc
  });
  module.config.non_volatile_as_local = true;
  module.function->addJumpTable({.bctr_address = kStart + 12,
                                 .index_register = 3,
                                 .targets = {kStart + 0x10, 0, kStart + 0x100}});
  // The second argument is the place of the jump and the third its target: the b at 0x18 with
  // +0x1E8 reaches the import at 0x200.
  module.graph.addResolvedJump(kStart, kStart, kStart + 0x100);
  module.graph.addResolvedJump(kStart, kStart + 0x18, kStart + 0x200);
  // An instruction without operands leaves a space behind its name in the comment line; it stands
  // just before the cut in the string and belongs to the expected text.
  CHECK(module.Emit() == R"(DEFINE_QEL_FUNC(sub_82010000) {
	QEL_FUNC_PROLOGUE();
	PPCRegister r14{};
	// bl 0x82010100
	ctx.lr = 0x82010004;
	sub_82010100(ctx, base);
loc_82010004:
	// cmplwi cr6,r3,1
	ctx.cr6.compare<uint32_t>(ctx.r3.u32, 1, ctx.xer);
	// bgt cr6,0x8201001c
	if (ctx.cr6.gt) goto loc_8201001C;
	// bctr )"
                         R"(
	switch (ctx.r3.u32) {
	case 0:
		goto loc_82010010;
	case 1:
		QEL_FATAL("Switch case without a target at bctr 0x8201000C");
	case 2:
		sub_82010100(ctx, base);
		return;
	default:
		QEL_FATAL("Switch case out of range at bctr 0x8201000C");
	}
loc_82010010:
	// add r14,r14,r3
	r14.u64 = r14.u64 + ctx.r3.u64;
	// bne 0x82010004
	if (!ctx.cr0.eq) goto loc_82010004;
	// b 0x82010200
	__imp__XamShowMessage(ctx, base);
	return;
loc_8201001C:
	// bl 0x82010010
	ctx.lr = 0x82010020;
	goto loc_82010010;
}

)");
  // The function called twice is listed once, and the jump into the function itself adds no name.
  CHECK(module.names == std::unordered_set<std::string>{"sub_82010100", "__imp__XamShowMessage"});
}

TEST_CASE("Functions without code are written short") {
  Module module({0x4E800020});
  module.entry_point = kStart;
  module.function->setName("main");
  // The entry point is called xstart even though the function has a name of its own.
  CHECK(module.Emit().starts_with("DEFINE_QEL_FUNC(xstart) {\n"));
  // An import gives no text, and a function without blocks gives a stub. Both must get by with an
  // empty environment.
  CHECK(module.graph.getFunction(kStart + 0x200)->emitCpp({}) == "");
  CHECK(module.graph.getFunction(kStart + 0x100)->emitCpp({}) ==
        "// STUB: Function at 0x82010100 has no discovered code blocks\n"
        "DEFINE_QEL_FUNC(sub_82010100) {\n"
        "\tQEL_FUNC_PROLOGUE();\n"
        "}\n\n");
}

TEST_CASE("Hooks are declared, called and given their labels") {
  Module module({
      0x60000000,  // nop
      0x00000000,
      0x4E800020,  // blr
  });
  module.config.cr_as_local = true;
  // Registers become parameters in the order given, except lr, which is left out. The jump on true
  // makes the hook return bool, and its target gets a label although no instruction leads there.
  // The argument for cr6 is the local, as the condition registers are kept in locals here.
  module.config.midasm_hooks[kStart] = {.name = "Decide",
                                        .registers = {"r3", "lr", "cr6", "ctr"},
                                        .jump_address_on_true = kStart + 8};
  module.config.midasm_hooks[kStart + 8] = {.name = "Leave", .after_instruction = true};
  CHECK(module.Emit() ==
        R"(extern bool Decide(PPCRegister& r3, PPCCRRegister& cr6, PPCRegister& ctr);

extern void Leave();

DEFINE_QEL_FUNC(sub_82010000) {
	QEL_FUNC_PROLOGUE();
	PPCCRRegister cr6{};
	// nop )"
        R"(
	if (Decide(ctx.r3, cr6, ctx.ctr)) {
		goto loc_82010008;
	}
	else {
	}
	// .long 0x0
loc_82010008:
	// blr )"
        R"(
	return;
	Leave();
}

)");
}

// The generated file must compile whatever the guest code looks like.
TEST_CASE("The game's longjmp jumps also when it is called through a pointer") {
  // The body is replaced as a whole, so the lwz does not appear. A direct call could be translated
  // where it stands, but a pointer arrives here.
  Module module({0x80230000});  // lwz r1,0(r3)
  module.config.longjmp_address = kStart;
  CHECK(module.Emit() == R"(DEFINE_QEL_FUNC(sub_82010000) {
	QEL_FUNC_PROLOGUE();
	ppc_longjmp(ctx.r3.u32, ctx.r4.s32);
}

)");
}

TEST_CASE("A jump to a place without code ends the program when it runs") {
  Module module({0x48000010, 0x4E800020, 0x4E800020, 0x4E800020, 0x4E800020}, pdata);
  // The function spans five words, but its single block holds just the first, so the target 0x10
  // lies inside the function and in no block. A goto without its label would not compile, so the
  // label is added at the end, behind a return that keeps other paths from running into it.
  module.function->blocks = {{kStart, 4}};
  const std::string text = module.Emit();
  CHECK(
      text.ends_with("\tgoto loc_82010010;\n"
                     "\treturn;\n"
                     "loc_82010010:\n"
                     "\tQEL_FATAL(\"Jump to 0x82010010, which no block of sub_82010000 holds\");\n"
                     "}\n\n"));
}

TEST_CASE("A table that the analysis missed is found when the function is written") {
  Module module({
      0x4E800020,  // blr: the second case
      0x2B030002,  // cmplwi cr6,r3,2
      0x3D808201,  // lis r12,-32255
      0x398C002C,  // addi r12,r12,44
      0x5460103A,  // slwi r0,r3,2
      0x7C0C002E,  // lwzx r0,r12,r0
      0x7C0903A6,  // mtctr r0
      0x60000000,
      0x60000000,  // nop, nop
      0x4E800420,  // bctr
      0x4E800020,  // blr: the first and the third case
      kStart + 0x28,
      kStart,
      kStart + 0x28,
  });
  // The block ends at 0x2C, where the table begins, so that its entries are not written as
  // instructions.
  module.function->blocks = {{kStart, 0x2C}};
  const std::string text = module.Emit();
  // This case lies before the bctr that leads to it, so the table must be known before the first
  // label is written.
  CHECK(text.find("loc_82010000:\n\t// blr") != std::string::npos);
  // The limit 2 gives three entries, but the first and the third are the same address. The switch
  // is on the address itself, and C++ does not allow two equal case labels, so the target appears
  // once.
  CHECK(text.find("\tswitch (ctx.ctr.u32) {\n"
                  "\tcase 0x82010000:\n\t\tgoto loc_82010000;\n"
                  "\tcase 0x82010028:\n\t\tgoto loc_82010028;\n"
                  "\tdefault:") != std::string::npos);
}

TEST_CASE(
    "Code goes on behind a call that another entry follows, unless the call ends a function") {
  // The function jumps to a piece at 0x1C, which jumps back to the call at 0xC.
  const std::vector<u32> kWords = {
      0x7D8802A6,  // mflr r12
      0x9421FFA0,  // stwu r1,-96(r1)
      0x41820014,  // beq +0x14
      0x4800000D,  // bl +0xc
      0x38210060,  // addi r1,r1,96
      0x4E800020,  // blr
      0x4E800020,  // blr
      0x38600000,  // li r3,0
      0x4BFFFFEC,  // b -0x14
  };
  // Pairs of an address and a length in words, shifted left by 8.
  const std::vector<u32> kOthers = {kText + 0x18, 1 << 8, kText + 0x1C, 2 << 8};
  const struct {
    const char* name;
    u32 words;  // As the exception directory lists the function, or 0.
    u32 caller;
    bool goes_on;
  } kCases[] = {
      {"the function's piece", 6, kText + 0xC, true},
      {"a function of unknown size", 0, kText, true},
      {"a function that ends there", 4, kText, false},
  };
  // The size decides what the call at 0xC does on return. Six words reach to 0x18 and hold the
  // entry at 0x10, so the code goes on there. Four words end exactly at 0x10, so nothing follows.
  // Without an entry in the directory there is no known end, and the code goes on as well.
  for (const auto& [name, words, caller, goes_on] : kCases) {
    INFO(name);
    std::vector<u32> directory = kOthers;
    if (words != 0) directory.insert(directory.end(), {kText, words << 8});
    RecompilerConfig config;
    // This makes 0x10 an entry of its own, which splits the code behind the call.
    config.indirect_calls = {kText + 0x10};
    CodegenContext context(GuestView(kWords, {0}, directory), std::move(config));
    context.binary_view->entry_point = kText;
    REQUIRE(Analyze(context));
    const std::string text =
        context.graph.getFunction(caller)->emitCpp({.binary_view = context.binary_view.get(),
                                                    .config = &context.config,
                                                    .graph = &context.graph});
    CHECK(text.contains("sub_82010018(ctx, base);\n\tsub_82010010(ctx, base);\n") == goes_on);
    // The entry at 0x10 counts as a piece that works with its caller's registers, also when the
    // caller does not go on to it.
    CHECK(context.graph.getFunction(kText + 0x10)->share_registers);
  }
}

TEST_CASE("A call in a case behind a function's declared end returns to an entry that follows") {
  Module module({
      0x4E800020,  // blr
      0x480000FD,  // bl +0xfc
  });
  module.graph.addFunction(kStart + 8, 4, config);
  module.config.functions[kStart + 8] = {};
  // With a size of 4 the bl at 0x4 lies behind the declared end and goes on to the entry at 0x8.
  // With 8 it is the last instruction of the function itself, and nothing may follow it.
  for (u32 declared_size : {4, 8}) {
    module.function->declared_size = declared_size;
    CHECK(module.Emit().contains("sub_82010008(ctx, base);") == (declared_size == 4));
  }
}

TEST_CASE("An exception runs the termination handlers") {
  Module module({0x7FC3F378});  // mr r3,r30
  module.graph.addFunction(kStart + 0x80, 8, pdata)->setName("Cleanup");
  module.graph.addFunction(kStart + 0x90, 8, helper)->setName("__restgprlr_30");
  // The handlers run in the reverse of this order, so Cleanup comes first. The third scope, whose
  // last value is not 0, gives no call. The frame size of 112 leads from r1 on entry to the frame
  // that the handlers expect in r31 and r12.
  module.function->exception_info =
      SehInfo{.scopes = {{kStart, kStart + 4, kStart + 0x100, 0},
                         {kStart, kStart + 4, kStart + 0x80, 0},
                         {kStart, kStart + 4, kStart + 4, kStart + 0x100}},
              .frame_size = 112,
              .restore_helper = kStart + 0x90};
  module.graph.getFunction(kStart + 0x80)->share_registers = true;
  CHECK(module.Emit().find("SEH") == std::string::npos);

  module.config.generate_exception_handlers = true;
  CHECK(module.Emit() == R"(DEFINE_QEL_FUNC(sub_82010000) {
	QEL_FUNC_PROLOGUE();
	const uint32_t entry_r1 = ctx.r1.u32;
	SEH_TRY {
		// mr r3,r30
		ctx.r3.u64 = ctx.r30.u64;
			} SEH_CATCH_ALL {
				QELLOG_WARN("SEH exception caught in sub_82010000");
				ctx.r31.u64 = entry_r1 - 112;
				if (ctx.r1.u32 > ctx.r31.u32) ctx.r1.u64 = ctx.r31.u64;
				ctx.r12.s64 = ctx.r31.s64 + 112;  // Establisher frame pointer
				Cleanup(ctx, base);
				sub_82010100(ctx, base);
				__restgprlr_30(ctx, base);
				SEH_RETHROW;
			} SEH_END
		}

)");

  // The handler that shares registers finds them in the context, and they need no restoring.
  module.config.non_volatile_as_local = true;
  CHECK(module.Emit().find(R"(
				ctx.r12.s64 = r31.s64 + 112;  // Establisher frame pointer
				lend_registers(Cleanup);
				sub_82010100(ctx, base);
				SEH_RETHROW;
)") != std::string::npos);
}

TEST_CASE("A function lends a piece of it the registers that it keeps in locals or has saved") {
  Module module({
      0x48000081,  // bl +0x80
      0x419A00FC,  // beq cr6,+0xfc
      0x7FFEFB78,  // mr r30,r31
  });
  // The call to the helper leaves just its comment, but it tells which registers are saved: r29
  // gets a local although no instruction here names it. Lending puts the locals into the context
  // for the call, reads them back, and then restores what the context held for the callers further
  // out.
  module.graph.addFunction(kStart + 0x80, 8, helper)->setName("__savegprlr_29");
  module.graph.getFunction(kStart + 0x100)->share_registers = true;
  module.config.non_volatile_as_local = module.config.cr_as_local = module.config.skip_lr = true;
  CHECK(module.Emit() == R"(DEFINE_QEL_FUNC(sub_82010000) {
	QEL_FUNC_PROLOGUE();
	PPCCRRegister cr6{};
	PPCRegister r29{};
	PPCRegister r30{};
	PPCRegister r31{};
	const auto lend_registers = [&](PPCFunc& piece) __attribute__((always_inline)) {
		ctx.cr6 = cr6;
		const auto outer_r29 = ctx.r29;
		ctx.r29 = r29;
		const auto outer_r30 = ctx.r30;
		ctx.r30 = r30;
		const auto outer_r31 = ctx.r31;
		ctx.r31 = r31;
		piece(ctx, base);
		cr6 = ctx.cr6;
		r29 = ctx.r29;
		ctx.r29 = outer_r29;
		r30 = ctx.r30;
		ctx.r30 = outer_r30;
		r31 = ctx.r31;
		ctx.r31 = outer_r31;
	};
	// bl 0x82010080
	// beq cr6,0x82010100
	if (cr6.eq) {
		lend_registers(sub_82010100);
		return;
	}
	// mr r30,r31
	r30.u64 = r31.u64;
}

)");
}

// The labels, the changes of the floating-point mode, and the statements that use floats as such.
std::string FloatLines(Module& module) {
  std::istringstream text(module.Emit());
  std::string lines;
  for (std::string line; std::getline(text, line);) {
    // A line counts once even if two parts match. Jumps also contain "loc_" and are left out, so
    // that just the labels themselves remain.
    for (std::string_view part : {"loc_", "FlushMode", "float("}) {
      if (!line.contains(part) || line.contains("goto")) continue;
      lines += line + '\n';
      break;
    }
  }
  return lines;
}

TEST_CASE("Labels know the floating-point mode and the floats of all that leads to them") {
  constexpr u32 kLfs = 0xC0230008;     // lfs f1,8(r3)
  constexpr u32 kLfd = 0xC8230008;     // lfd f1,8(r3)
  constexpr u32 kFadds = 0xEC41082A;   // fadds f2,f1,f1
  constexpr u32 kVaddfp = 0x1021080A;  // vaddfp v1,v1,v1
  constexpr u32 kBlr = 0x4E800020;
  // Distances count in words from the branch itself. The mask keeps a negative one inside its
  // field: -1 becomes 0xFFFC.
  const auto bdnz = [](i32 words) { return 0x42000000 | (4 * words & 0xFFFC); };
  const auto b = [](i32 words) { return 0x48000000 | (4 * words & 0x03FFFFFC); };

  // The first form stands where the mode is unknown, the second where the other mode is known to
  // be set. No line at all means that the mode is already right.
  const std::string test = "\tctx.fpscr.disableFlushMode();\n";
  const std::string change = "\tctx.fpscr.disableFlushModeUnconditional();\n";
  const std::string enable = "\tctx.fpscr.enableFlushModeUnconditional();\n";
  const std::string as_float = "\ts2.f32 = float(double(s1.f32) + double(s1.f32));\n";
  const std::string as_double = "\ts2.f32 = float(ctx.f1.f64 + ctx.f1.f64);\n";
  const auto label = [](u32 word) { return fmt::format("loc_{:X}:\n", kStart + 4 * word); };

  struct Case {
    std::string name;
    std::vector<u32> words;
    std::string lines;
  };
  // A label keeps just what all paths to it agree on. In the plain loop the entry and the jump
  // back both bring a float and the same mode, so nothing is repeated. If the jump back brings a
  // double, the float is lost, and if it brings the other mode, the mode is tested again. With the
  // jump into the middle, word 2 is reached from below alone, so its state must travel backwards.
  // The word 0 writes no code, but it still passes the mode from word 1 on to word 5.
  for (const Case& c : {
           Case{"a loop", {kLfs, kFadds, bdnz(-1)}, test + label(1) + as_float},
           {"a loop that ends with a double",
            {kLfs, kFadds, kLfd, bdnz(-2)},
            test + label(1) + as_double},
           {"a loop that ends in the other mode",
            {kLfs, kFadds, kVaddfp, bdnz(-2)},
            test + label(1) + test + as_double + enable},
           {"a loop that always starts in the other mode",
            {kVaddfp, kFadds, kVaddfp, bdnz(-2)},
            "\tctx.fpscr.enableFlushMode();\n" + label(1) + change + as_double + enable},
           {"a loop with a call",
            {kLfs, kFadds, 0x480000F9, bdnz(-2)},
            test + label(1) + test + as_double},
           {"a jump into the middle of a loop",
            {kLfs, b(2), kFadds, kFadds, bdnz(-2)},
            test + label(2) + as_float + label(3) + as_float},
           {"a word that is no instruction behind a jump",
            {kVaddfp, bdnz(3), kLfs, b(2), 0, kFadds, kBlr},
            "\tctx.fpscr.enableFlushMode();\n" + change + label(4) + label(5) + test + as_double},
       }) {
    INFO(c.name);
    Module module(c.words);
    CHECK(FloatLines(module) == c.lines);
  }

  Module module({kLfs, kFadds, kFadds});
  // A hook may change registers and the mode, so the instruction behind it tests the mode again
  // and reads the double.
  module.config.midasm_hooks[kStart + 8] = {.name = "ChangeAnything"};
  CHECK(FloatLines(module) == test + as_float + test + as_double);
}

}  // namespace
}  // namespace qel::codegen
