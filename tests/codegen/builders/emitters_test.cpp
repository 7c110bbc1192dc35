/*
 * Feeds single PowerPC instruction words through the disassembler and the emitters and compares
 * the C++ text that comes out, mostly to the letter. Table rows run through Check, which gives
 * each row an Emission of its own, so nothing that one instruction leaves behind reaches the next.
 * The tests about remembered state, such as the floating-point mode, floats kept in locals or
 * registers that hold device addresses, share one Emission over several calls, and there the order
 * of the calls is part of the test. The last test uses no words: it runs through the instruction
 * ids and compares the emitters with the opcode table.
 */
#include <spdlog/logger.h>

#include <catch2/catch_test_macros.hpp>
#include <initializer_list>
#include <iterator>
#include <limits>
#include <map>
#include <set>
#include <sstream>
#include <string>
#include <vector>

#include "captured_log.h"
#include "codegen/builders/emission.h"
#include "codegen/log.h"

namespace qel::codegen {
namespace {

// The disassembly is checked along with the lines, so that a mistyped word shows up as a wrong
// instruction and not just as puzzling output.
struct Case {
  u32 word;
  std::string instruction;
  std::string lines;
};

void Check(const std::vector<Case>& cases) {
  for (const Case& c : cases) {
    // A new Emission does not know the floating-point mode yet. That is why floating-point rows
    // expect a mode line first, even if the row before them needed the same mode.
    Emission emission;
    const std::string lines = emission.Emit(c.word);
    // Emit leaves the decoded instruction in the builder. The name includes the dot of a record
    // form, as in "adde.", and the text holds just the operands.
    const Instruction& insn = emission.builder.insn;
    CHECK(std::string(insn.opcode->name) + " " + insn.text == c.instruction);
    CHECK(lines == c.lines);
  }
}

// Carries are computed before the result is written, because the target may also be a source. In
// the adde. row r3 is both, and the old carry is an input too, so the new one waits in temp until
// the sum is done. For addic with -1 the carry becomes a plain test: r4 + 0xFFFFFFFF overflows 32
// bits exactly when r4 is not 0. The immediate of addis is shifted first: -32768 * 65536 is
// -2147483648.
TEST_CASE("integer instructions become one or a few lines") {
  Check({
      {0x7C632115, "adde. r3,r3,r4",
       "\ttemp.u8 = (ctx.r3.u32 + ctx.r4.u32 < ctx.r3.u32) | "
       "(ctx.r3.u32 + ctx.r4.u32 + ctx.xer.ca < ctx.xer.ca);\n"
       "\tctx.r3.u64 = ctx.r3.u64 + ctx.r4.u64 + ctx.xer.ca;\n"
       "\tctx.xer.ca = temp.u8;\n"
       "\tctx.cr0.compare<int32_t>(ctx.r3.s32, 0, ctx.xer);\n"},
      {0x3864FFFF, "addi r3,r4,-1", "\tctx.r3.s64 = ctx.r4.s64 + -1;\n"},
      {0x3C648000, "addis r3,r4,-32768", "\tctx.r3.s64 = ctx.r4.s64 + -2147483648;\n"},
      {0x3064FFFF, "addic r3,r4,-1",
       "\tctx.xer.ca = ctx.r4.u32 > 0;\n\tctx.r3.s64 = ctx.r4.s64 + -1;\n"},
      {0x2064FFFF, "subfic r3,r4,-1",
       "\tctx.xer.ca = ctx.r4.u32 <= 4294967295;\n"
       "\tctx.r3.u64 = static_cast<uint64_t>(-1) - ctx.r4.u64;\n"},
      // Record forms compare the low word, also after a doubleword instruction.
      {0x7C6429D3, "mulld. r3,r4,r5",
       "\tctx.r3.s64 = static_cast<int64_t>(ctx.r4.u64 * ctx.r5.u64);\n"
       "\tctx.cr0.compare<int32_t>(ctx.r3.s32, 0, ctx.xer);\n"},
      {0x74838000, "andis. r3,r4,32768",
       "\tctx.r3.u64 = ctx.r4.u64 & 2147483648;\n"
       "\tctx.cr0.compare<int32_t>(ctx.r3.s32, 0, ctx.xer);\n"},
      {0x6883FFFF, "xori r3,r4,65535", "\tctx.r3.u64 = ctx.r4.u64 ^ 65535;\n"},
      {0x2F03FFFF, "cmpwi cr6,r3,-1", "\tctx.cr6.compare<int32_t>(ctx.r3.s32, -1, ctx.xer);\n"},
      {0x2803FFFF, "cmplwi r3,65535", "\tctx.cr0.compare<uint32_t>(ctx.r3.u32, 65535, ctx.xer);\n"},
      {0x7CA32000, "cmpd cr1,r3,r4",
       "\tctx.cr1.compare<int64_t>(ctx.r3.s64, ctx.r4.s64, ctx.xer);\n"},
      {0x4C400902, "crandc eq,lt,gt", "\tctx.cr0.eq = ctx.cr0.lt & !(ctx.cr0.gt);\n"},
      {0x4FDDE042, "crnor 4*cr7+eq,4*cr7+gt,4*cr7+lt",
       "\tctx.cr7.eq = !(ctx.cr7.gt | ctx.cr7.lt);\n"},
  });
}

// A word rotation doubles the word into both halves, so that a 64-bit rotation moves its bits as a
// 32-bit one would. Masks count bits from the most significant one: 24 to 7 wraps round and gives
// 0xFF for bits 24 to 31, 0xFF000000 for bits 0 to 7, and ones in the whole upper word. The carry
// of srawi needs a negative value that loses one bits, hence the mask 0xF for a shift by 4 and a
// constant 0 for a shift by 0.
TEST_CASE("rotate masks are constants, and a wrapping one covers the upper word") {
  Check({
      {0x5483001E, "rlwinm r3,r4,0,0,15",
       "\tctx.r3.u64 = __builtin_rotateleft64(ctx.r4.u32 | (ctx.r4.u64 << 32), 0) & 0xFFFF0000;\n"},
      {0x5483160E, "rlwinm r3,r4,2,24,7",
       "\tctx.r3.u64 = __builtin_rotateleft64(ctx.r4.u32 | (ctx.r4.u64 << 32), 2) & "
       "0xFFFFFFFFFF0000FF;\n"},
      {0x5083442E, "rlwimi r3,r4,8,16,23",
       "\tctx.r3.u64 = (__builtin_rotateleft64(ctx.r4.u32 | (ctx.r4.u64 << 32), 8) & 0xFF00) | "
       "(ctx.r3.u64 & 0xFFFFFFFFFFFF00FF);\n"},
      {0x78830020, "clrldi r3,r4,32", "\tctx.r3.u64 = ctx.r4.u64 & 0xFFFFFFFF;\n"},
      {0x788347C4, "rldicr r3,r4,8,31",
       "\tctx.r3.u64 = __builtin_rotateleft64(ctx.r4.u64, 8) & 0xFFFFFFFF00000000;\n"},
      {0x78830028, "rldic r3,r4,0,32", "\tctx.r3.u64 = ctx.r4.u64 & 0xFFFFFFFF;\n"},
      {0x7883E20A, "rldic r3,r4,60,8",
       "\tctx.r3.u64 = __builtin_rotateleft64(ctx.r4.u64, 60) & 0xF0FFFFFFFFFFFFFF;\n"},
      {0x7C832670, "srawi r3,r4,4",
       "\tctx.xer.ca = (ctx.r4.s32 < 0) & ((ctx.r4.u32 & 0xF) != 0);\n"
       "\tctx.r3.s64 = ctx.r4.s32 >> 4;\n"},
      {0x7C830670, "srawi r3,r4,0", "\tctx.xer.ca = 0;\n\tctx.r3.s64 = ctx.r4.s32;\n"},
  });
}

// The field masks count from the top: 32 is 0x20 and picks cr2, whose four bits lie at 23 to 20,
// and 129 is 0x81 and picks cr0 and cr7. For mtmsrd the register number decides about the global
// lock, not the value: r13 enters it and r12 leaves it. The address of dcbz is rounded down to 32
// bytes before the line is cleared.
TEST_CASE("registers and machine state are copied") {
  Check({
      {0x3C608200, "lis r3,-32256", "\tctx.r3.s64 = -2113929216;\n"},
      {0x7C720026, "mfocrf r3,32",
       "\tctx.r3.u64 = uint32_t((ctx.cr2.lt << 23) | (ctx.cr2.gt << 22) | (ctx.cr2.eq << 21) | "
       "(ctx.cr2.so << 20));\n"},
      {0x7C681120, "mtcrf 129,r3",
       "\tctx.cr0.lt = (ctx.r3.u32 & 0x80000000) != 0;\n"
       "\tctx.cr0.gt = (ctx.r3.u32 & 0x40000000) != 0;\n"
       "\tctx.cr0.eq = (ctx.r3.u32 & 0x20000000) != 0;\n"
       "\tctx.cr0.so = (ctx.r3.u32 & 0x10000000) != 0;\n"
       "\tctx.cr7.lt = (ctx.r3.u32 & 0x8) != 0;\n"
       "\tctx.cr7.gt = (ctx.r3.u32 & 0x4) != 0;\n"
       "\tctx.cr7.eq = (ctx.r3.u32 & 0x2) != 0;\n"
       "\tctx.cr7.so = (ctx.r3.u32 & 0x1) != 0;\n"},
      {0xFC02158E, "mtfsf 1,f2",
       "\tctx.fpscr.storeFromGuest((ctx.fpscr.loadFromHost() & 0xFFFFFFF0) | "
       "(ctx.f2.u32 & 0x0000000F));\n"},
      {0x7DA00164, "mtmsrd r13",
       "\tctx.msr = (ctx.r13.u32 & 0x8020) | (ctx.msr & ~0x8020);\n\tQEL_ENTER_GLOBAL_LOCK();\n"},
      {0x7D800164, "mtmsrd r12",
       "\tctx.msr = (ctx.r12.u32 & 0x8020) | (ctx.msr & ~0x8020);\n\tQEL_LEAVE_GLOBAL_LOCK();\n"},
      {0x7C0027EC, "dcbz 0,r4",
       "\tea = (ctx.r4.u32) & ~31;\n\tmemset((void*)QEL_RAW_ADDR(ea), 0, 32);\n"},
  });
}

// The condition is a sum of 16 for signed less, 8 for signed greater, 4 for equal, 2 for unsigned
// less and 1 for unsigned greater. So twlgei has 5 and tests equal or unsigned greater, 31 traps
// without a test, and 0 leaves no code at all. The immediate reaches ppc_trap just for the
// unconditional twi on r0; the same word with r3, or as tdi, passes 0. An immediate is
// sign-extended before an unsigned comparison, so -1 becomes 18446744073709551615.
TEST_CASE("traps compare what their condition bits say") {
  Check({
      {0x0FE00014, "twi 31,r0,20", "\tppc_trap(ctx, base, 20);\n"},
      {0x0FE30014, "twi 31,r3,20", "\tppc_trap(ctx, base, 0);\n"},
      {0x0BE00014, "tdi 31,r0,20", "\tppc_trap(ctx, base, 0);\n"},
      {0x0C030001, "twi 0,r3,1", ""},
      {0x0CA30005, "twlgei r3,5",
       "\tif (ctx.r3.s32 == 5 || ctx.r3.u32 > 5u) ppc_trap(ctx, base, 0);\n"},
      {0x0843FFFF, "tdllti r3,-1",
       "\tif (ctx.r3.u64 < 18446744073709551615ull) ppc_trap(ctx, base, 0);\n"},
      {0x7F032008, "twne r3,r4",
       "\tif (ctx.r3.s32 < ctx.r4.s32 || ctx.r3.s32 > ctx.r4.s32) ppc_trap(ctx, base, 0);\n"},
  });
}

// Base register 0 means the number zero, not r0, so it vanishes from the address. The update forms
// hold the address in ea because the base must keep its old value until the access is done: stwu
// r1,-16(r1) stores the old r1 at the new address. For stvewx the low bits of ea choose the
// element, counted from the other end: an address ending in 4 gives 3 - 1, element 2.
TEST_CASE("loads and stores name their address and write it back last") {
  Check({
      {0x8061FFF0, "lwz r3,-16(r1)", "\tctx.r3.u64 = QEL_LOAD_U32(ctx.r1.u32 + -16);\n"},
      {0x80600010, "lwz r3,16(0)", "\tctx.r3.u64 = QEL_LOAD_U32(16);\n"},
      {0x7C6020AE, "lbzx r3,0,r4", "\tctx.r3.u64 = QEL_LOAD_U8(ctx.r4.u32);\n"},
      {0xAC61FFFE, "lhau r3,-2(r1)",
       "\tea = -2 + ctx.r1.u32;\n"
       "\tctx.r3.s64 = int16_t(QEL_LOAD_U16(ea));\n"
       "\tctx.r1.u64 = ea;\n"},
      {0x7C60262C, "lhbrx r3,0,r4",
       "\tctx.r3.u64 = __builtin_bswap16(QEL_LOAD_U16(ctx.r4.u32));\n"},
      {0x9421FFF0, "stwu r1,-16(r1)",
       "\tea = -16 + ctx.r1.u32;\n\tQEL_STORE_U32(ea, ctx.r1.u32);\n\tctx.r1.u64 = ea;\n"},
      {0xBFC1FFF8, "stmw r30,-8(r1)",
       "\tea = ctx.r1.u32 + -8;\n"
       "\tQEL_STORE_U32(ea + 0, ctx.r30.u32);\n"
       "\tQEL_STORE_U32(ea + 4, ctx.r31.u32);\n"},
      {0x7C64292D, "stwcx. r3,r4,r5",
       "\tea = ctx.r4.u32 + ctx.r5.u32;\n"
       "\tctx.cr0.lt = 0;\n"
       "\tctx.cr0.gt = 0;\n"
       "\tctx.cr0.eq = reinterpret_cast<std::atomic<uint32_t>*>(QEL_RAW_ADDR(ea))->"
       "compare_exchange_strong(ctx.reserved.u32, __builtin_bswap32(ctx.r3.u32), "
       "std::memory_order_acq_rel, std::memory_order_acquire);\n"},
      {0x7C23256E, "stfsux f1,r3,r4",
       "\tctx.fpscr.disableFlushMode();\n"
       "\tea = ctx.r3.u32 + ctx.r4.u32;\n"
       "\tQEL_STORE_U32(ea, qel::ppc::NarrowSingle(ctx.f1.f64));\n"
       "\tctx.r3.u64 = ea;\n"},
      {0x7C64298E, "stvewx v3,r4,r5",
       "\tea = (ctx.r4.u32 + ctx.r5.u32) & ~0x3;\n"
       "\tQEL_STORE_U32(ea, ctx.v3.u32[3 - ((ea & 0xF) >> 2)]);\n"},
  });
}

TEST_CASE("accesses that may reach a device register go through its handler") {
  constexpr u32 kEieio = 0x7C0006AC;
  constexpr u32 kNop = 0x60000000;
  constexpr u32 kLwz = 0x806B0000;    // lwz r3,0(r11)
  constexpr u32 kLwzu = 0x846B0004;   // lwzu r3,4(r11)
  constexpr u32 kStwux = 0x7C64596E;  // stwux r3,r4,r11

  Emission emission;
  // The same load takes the plain macro before a nop and the device macro before an eieio, so the
  // emitter looks one word ahead in guest memory. Nothing is known about r11 at this point.
  CHECK(emission.EmitBefore(kNop, kLwz) == "\tctx.r3.u64 = QEL_LOAD_U32(ctx.r11.u32 + 0);\n");
  CHECK(emission.EmitBefore(kEieio, kLwz) == "\tctx.r3.u64 = QEL_MM_LOAD_U32(ctx.r11.u32 + 0);\n");
  // What follows the function's last instruction is not its business.
  CHECK(emission.EmitBefore(kEieio, kLwz, kSize - 4).contains("QEL_LOAD_U32"));

  // The flag describes r11 after this step and all the steps before it, not the step alone.
  struct Step {
    u32 word;
    bool r11_is_device;
  };
  // The rows build on each other and cannot be reordered. The copy in r10 keeps its mark while lis
  // gives r11 an ordinary address, and mr r11,r10 brings the mark back two rows later. The oris
  // rows show that a device address sets the mark and that another value does not clear it.
  for (const Step& step : {
           Step{0x3D607FC8, true},   // lis r11,0x7FC8
           Step{0x616B1000, true},   // ori r11,r11,0x1000
           Step{0x7D6A5B78, true},   // mr r10,r11
           Step{0x7D6B1A14, true},   // add r11,r11,r3 leaves the mark
           Step{0x3D608200, false},  // lis r11,0x8200
           Step{0x7D4B5378, true},   // mr r11,r10
           Step{0x7C8B2378, false},  // mr r11,r4
           Step{0x658B7FEA, true},   // oris r11,r12,0x7FEA
           Step{0x658B1234, true},   // oris r11,r12,0x1234 is no device address
           Step{0x3D607FD0, false},  // lis r11,0x7FD0
       }) {
    // The nop replaces the eieio that the checks above left in guest memory. It stays there for
    // the three calls below, so their choice of macro rests on the mark of r11 alone.
    emission.EmitBefore(kNop, step.word);
    INFO(emission.builder.insn.opcode->name << ' ' << emission.builder.insn.text);
    CHECK(emission.Emit(kLwz).contains("QEL_MM_LOAD_U32") == step.r11_is_device);
    // Here r11 is the index and r4 the base, so a mark on either part of the address must count.
    // The updated r4 gets no mark from this: the row mr r11,r4 expects a plain access afterwards.
    CHECK(emission.Emit(kStwux).contains("QEL_MM_STORE_U32") == step.r11_is_device);
    // A load with update takes the plain macro even when r11 is marked; the device macro's name
    // does not contain this text. Writing r11 back leaves the mark alone, which the rows after the
    // first one rely on.
    CHECK(emission.Emit(kLwzu).contains("QEL_LOAD_U32"));
  }
}

TEST_CASE("the floating-point mode is written where it changes or is not known") {
  constexpr u32 kFadd = 0xFC22182B;   // fadd. f1,f2,f3
  constexpr u32 kVrfim = 0x106022CA;  // vrfim v3,v4
  constexpr u32 kVaddubm = 0x10642800;
  const std::string fadd = "\tctx.f1.f64 = ctx.f2.f64 + ctx.f3.f64;\n";

  // The calls follow one state. The first fadd. finds the mode unknown and asks for a switch, the
  // second finds it right and writes nothing, and vaddubm works on integers and needs no mode. At
  // the first vrfim the other mode is known to be set, so the unconditional switch is enough; once
  // the state is forgotten, the form for an unknown mode returns.
  Emission emission;
  CHECK(emission.Emit(kFadd) == "\tctx.fpscr.disableFlushMode();\n" + fadd);
  CHECK(emission.Emit(kFadd) == fadd);
  CHECK_FALSE(emission.Emit(kVaddubm).contains("FlushMode"));
  CHECK(emission.Emit(kVrfim).starts_with("\tctx.fpscr.enableFlushModeUnconditional();\n"));
  emission.builder.floats.Forget();  // As after a call.
  CHECK(emission.Emit(kVrfim).starts_with("\tctx.fpscr.enableFlushMode();\n"));
}

// A local such as s1 holds the single-precision bits of a register next to the double in the
// context. As long as both are known to agree, arithmetic and stores read the local and skip the
// conversion. An instruction that changes one must change the other, as fneg does by flipping both
// signs, or end the use of the local.
TEST_CASE("arithmetic takes a float as such until the register may hold something else") {
  constexpr u32 kLfs = 0xC0230008;    // lfs f1,8(r3)
  constexpr u32 kFadds = 0xEC41082A;  // fadds f2,f1,f1
  const std::string result = "\tctx.f2.f64 = double(s2.f32);\n";
  const std::string as_float = "\ts2.f32 = float(double(s1.f32) + double(s1.f32));\n" + result;
  const std::string as_double = "\ts2.f32 = float(ctx.f1.f64 + ctx.f1.f64);\n" + result;

  Emission emission;
  CHECK(emission.Emit(kLfs) ==
        "\tctx.fpscr.disableFlushMode();\n"
        "\ts1.u32 = QEL_LOAD_U32(ctx.r3.u32 + 8);\n"
        "\tctx.f1.f64 = qel::ppc::WidenSingle(s1.u32);\n");
  // Using s1 marks it here, so that whoever writes the whole function knows which locals to
  // declare.
  CHECK(emission.builder.locals.s[1]);
  CHECK(emission.Emit(0xD0230008) ==  // stfs f1,8(r3)
        "\tQEL_STORE_U32(ctx.r3.u32 + 8, s1.u32);\n");
  CHECK(emission.Emit(0xFC200850) ==  // fneg f1,f1
        "\ts1.u32 = s1.u32 ^ 0x80000000;\n"
        "\tctx.f1.u64 = ctx.f1.u64 ^ 0x8000000000000000;\n");
  struct Row {
    u32 word;
    bool keeps_float;
  };
  // What counts is whether f1 is still known to be a float. An fsel between f1 and f1 keeps that,
  // but one between f3 and f4 does not, since nothing is known about them. The last three rows do
  // not write f1 and still end it, so a look at the target register is not enough.
  for (const Row& row : {
           Row{0xD0230008, true},                       // stfs f1,8(r3)
           Row{0xFC811000, true},                       // fcmpu cr1,f1,f2
           Row{0xEC210072, true},                       // fmuls f1,f1,f1
           Row{0xFC200818, true},                       // frsp f1,f1
           Row{0xFC22086E, true},                       // fsel f1,f2,f1,f1
           Row{0xFC2220EE, false},                      // fsel f1,f2,f3,f4
           Row{0xFC201090, false},                      // fmr f1,f2
           Row{0xC8230008, false},                      // lfd f1,8(r3)
           Row{0xFC21082A, false},                      // fadd f1,f1,f1
           Row{0xFC20048E, false},                      // mffs f1
           Row{0xFDFE158E, false},                      // mtfsf 255,f2
           Row{0x106022CA, false},                      // vrfim v3,v4
           Row{0x48000001 | (kOther - kStart), false},  // bl
       }) {
    // Each row starts from f1 as a float and f2 as a double, whatever the row before left. The
    // kFadds at the end of a pass makes f2 a float, and without this reload fmr f1,f2 would copy
    // that float.
    emission.Emit(0xC8430008);  // lfd f2,8(r3)
    emission.Emit(kLfs);
    emission.Emit(row.word);
    INFO(emission.builder.insn.opcode->name << ' ' << emission.builder.insn.text);
    // Just the end is compared, because a row that changes or forgets the mode puts a mode line in
    // front.
    CHECK(emission.Emit(kFadds).ends_with(row.keeps_float ? as_float : as_double));
  }
}

// In the encoding the register that is added or subtracted comes before the second factor, and in
// assembler it comes last. For fmsubs f1,f2,f3,f4 the fields read 1, 2, 4, 3, and the result must
// be f2 * f3 - f4. Swapped fields would still give code that compiles.
TEST_CASE("floating-point operands stand in assembler order") {
  const std::string mode = "\tctx.fpscr.disableFlushMode();\n";
  Check({
      {0xEC2220F8, "fmsubs f1,f2,f3,f4",
       mode + "\ts1.f32 = float(qel::ppc::MultiplySubtract(ctx.f2.f64, ctx.f3.f64, ctx.f4.f64));\n"
              "\tctx.f1.f64 = double(s1.f32);\n"},
      {0xFC2220EE, "fsel f1,f2,f3,f4",
       mode + "\tctx.f1.f64 = ctx.f2.f64 >= 0.0 ? ctx.f3.f64 : ctx.f4.f64;\n"},
      {0xFF011000, "fcmpu cr6,f1,f2", mode + "\tctx.cr6.compare(ctx.f1.f64, ctx.f2.f64);\n"},
  });
}

// Registers are kept in reverse byte order, so guest element n of a splat is host element 15 - n
// for bytes, 7 - n for halfwords and 3 - n for words: byte 0 becomes 0xF, and halfword 0 becomes
// the byte pair 0xF0E. A selection of 27 takes each word from its own place, which is 0xE4 for the
// host. The scale of a conversion is a power of two: 1 gives 0.5, the bits 0x3F000000, for vcfsx,
// and 31 gives 2147483648 for vctsxs. Of these rows just those two need the floating-point mode.
TEST_CASE("numbers of vector elements are counted from the other end") {
  const std::string mode = "\tctx.fpscr.enableFlushMode();\n";
  Check({
      {0x1060220C, "vspltb v3,v4,0",
       "\tsimde_mm_store_si128((simde__m128i*)ctx.v3.u8, simde_mm_shuffle_epi8("
       "simde_mm_load_si128((simde__m128i*)ctx.v4.u8), simde_mm_set1_epi8(char(0xF))));\n"},
      {0x1060224C, "vsplth v3,v4,0",
       "\tsimde_mm_store_si128((simde__m128i*)ctx.v3.u16, simde_mm_shuffle_epi8("
       "simde_mm_load_si128((simde__m128i*)ctx.v4.u16), simde_mm_set1_epi16(short(0xF0E))));\n"},
      {0x1063228C, "vspltw v3,v4,3",
       "\tsimde_mm_store_si128((simde__m128i*)ctx.v3.u32, simde_mm_shuffle_epi32("
       "simde_mm_load_si128((simde__m128i*)ctx.v4.u32), 0x0));\n"},
      // An element that does not exist wraps, so that the constant stays one the host accepts.
      {0x107F228C, "vspltw v3,v4,31",
       "\tsimde_mm_store_si128((simde__m128i*)ctx.v3.u32, simde_mm_shuffle_epi32("
       "simde_mm_load_si128((simde__m128i*)ctx.v4.u32), 0x0));\n"},
      {0x187B2210, "vpermwi128 v3,v4,27",
       "\tsimde_mm_store_si128((simde__m128i*)ctx.v3.u32, simde_mm_shuffle_epi32("
       "simde_mm_load_si128((simde__m128i*)ctx.v4.u32), 0xE4));\n"},
      {0x18682750, "vrlimi128 v3,v4,8,1",
       "\tsimde_mm_store_ps(ctx.v3.f32, simde_mm_blend_ps(simde_mm_load_ps(ctx.v3.f32), "
       "simde_mm_permute_ps(simde_mm_load_ps(ctx.v4.f32), 147), 8));\n"},
      {0x107F030C, "vspltisb v3,-1",
       "\tsimde_mm_store_si128((simde__m128i*)ctx.v3.u8, simde_mm_set1_epi8(char(0xFF)));\n"},
      {0x1064282C, "vsldoi v3,v4,v5,0",
       "\tsimde_mm_store_si128((simde__m128i*)ctx.v3.u8, simde_mm_alignr_epi8("
       "simde_mm_load_si128((simde__m128i*)ctx.v4.u8), "
       "simde_mm_load_si128((simde__m128i*)ctx.v5.u8), 16));\n"},
      {0x1064288C, "vmrghw v3,v4,v5",
       "\tsimde_mm_store_si128((simde__m128i*)ctx.v3.u32, simde_mm_unpackhi_epi32("
       "simde_mm_load_si128((simde__m128i*)ctx.v5.u32), "
       "simde_mm_load_si128((simde__m128i*)ctx.v4.u32)));\n"},
      {0x1061234A, "vcfsx v3,v4,1",
       mode + "\tsimde_mm_store_ps(ctx.v3.f32, simde_mm_mul_ps(simde_mm_cvtepi32_ps("
              "simde_mm_load_si128((simde__m128i*)ctx.v4.u32)), "
              "simde_mm_castsi128_ps(simde_mm_set1_epi32(int(0x3F000000)))));\n"},
      {0x107F23CA, "vctsxs v3,v4,31",
       mode + "\tsimde_mm_store_si128((simde__m128i*)ctx.v3.s32, qel::ppc::simde_mm_vctsxs("
              "simde_mm_mul_ps(simde_mm_load_ps(ctx.v4.f32), simde_mm_set1_ps(2147483648))));\n"},
      {0x10642C06, "vcmpequb. v3,v4,v5",
       "\tsimde_mm_store_si128((simde__m128i*)ctx.v3.u8, simde_mm_cmpeq_epi8("
       "simde_mm_load_si128((simde__m128i*)ctx.v4.u8), "
       "simde_mm_load_si128((simde__m128i*)ctx.v5.u8)));\n"
       "\tctx.cr6.setFromMask(simde_mm_load_si128((simde__m128i*)ctx.v3.s8), 0xFFFF);\n"},
  });
}

TEST_CASE("a vector combined with itself is a constant or a copy") {
  Emission emission;
  emission.config.non_volatile_as_local = true;
  CHECK(emission.Emit(0x1074A4C4) ==  // vxor v3,v20,v20
        "\tsimde_mm_store_si128((simde__m128i*)ctx.v3.u8, simde_mm_setzero_si128());\n");
  // The zero does not depend on v20, so the local stays unmarked and need not be declared. The
  // copy below does read it and marks it.
  CHECK_FALSE(emission.builder.locals.v[20]);
  CHECK(emission.Emit(0x1074A484) ==  // vor v3,v20,v20
        "\tsimde_mm_store_si128((simde__m128i*)ctx.v3.u8, "
        "simde_mm_load_si128((simde__m128i*)v20.u8));\n");
  CHECK(emission.builder.locals.v[20]);
}

// One mnemonic covers both widths: with v0 as third operand it widens bytes, with v96 halfwords.
// The halfword forms have ids of their own without an entry in the opcode table, so the last test
// adds their names by hand.
TEST_CASE("the third operand of a VMX128 unpack selects halfwords") {
  Emission emission;
  CHECK(emission.Emit(0x18602380).contains("simde_mm_cvtepi8_epi16"));   // vupkhsb128 v3,v4,v0
  CHECK(emission.Emit(0x186027A0).contains("simde_mm_cvtepi16_epi32"));  // vupkhsb128 v3,v4,v96
  CHECK(emission.Emit(0x186027E0).contains("simde_mm_cvtepi16_epi32"));  // vupklsb128 v3,v4,v96
}

// vpkd3d128
u32 PackInstruction(u32 target, u32 source, u32 type, u32 mode, u32 position) {
  // Nothing is masked, so arguments must fit their fields: 3 bits for the type, 2 for the mode and
  // the position, 5 for a register. For example, target 3, source 4, type 1, mode 0 and position 2
  // give 0x18642690.
  return 0x18000610 | target << 21 | type << 18 | mode << 16 | source << 11 | position << 6;
}

TEST_CASE("packed Direct3D data is written piece by piece") {
  Emission emission;
  // With the mode already set, no mode line comes first and the texts can be compared from their
  // first character.
  emission.builder.floats.SetMode(FloatState::kFlushesDenormals);

  // Two 16-bit integers into the word at position 2.
  const std::string clamp =
      "\ttemp.s32 = temp.s32 > 32767 ? 32767 : (temp.s32 < -32767 ? -32767 : temp.s32);\n";
  // Guest elements 0 and 1 are host elements 3 and 2, hence the order of the reads. Each is
  // reduced by the bias and clamped to 32767 either way, so -32768 becomes -32767. The first fills
  // the upper half of the word and the second the lower.
  CHECK(emission.Emit(PackInstruction(3, 4, 1, 0, 2)) ==
        "\ttemp.s32 = ctx.v4.s32[3] - 0x40400000;\n" + clamp +
            "\tvTemp.u32[0] = uint32_t(uint16_t(temp.s32)) << 16;\n"
            "\ttemp.s32 = ctx.v4.s32[2] - 0x40400000;\n" +
            clamp +
            "\tvTemp.u32[0] |= uint16_t(temp.s32);\n"
            "\tctx.v3.u32[2] = vTemp.u32[0];\n");

  // A source that is the destination is copied first.
  const std::string same = emission.Emit(PackInstruction(3, 3, 1, 0, 2));
  // The pieces are written one after the other, so a later one could read what an earlier one has
  // already overwritten. The braces keep the name of the copy to itself, and several such
  // instructions can stand in one function.
  CHECK(
      same.starts_with("\t{\n\tPPCVRegister vPackSrc = ctx.v3;\n"
                       "\ttemp.s32 = vPackSrc.s32[3] - 0x40400000;\n"));
  CHECK(same.ends_with("\t}\n"));

  // Colours may clear the word above theirs.
  CHECK(emission.Emit(PackInstruction(3, 4, 0, 2, 1))
            .ends_with("\tctx.v3.u32[1] = temp.u32;\n\tctx.v3.u32[2] = 0;\n"));
  // Word 3 is the last one, so the count goes round and word 0 is cleared.
  CHECK(emission.Emit(PackInstruction(3, 4, 0, 3, 3))
            .ends_with("u8[12]) << 16;\n\tctx.v3.u32[0] = 0;\n"));

  // Of four halfwords at position 3, two fall outside the register.
  for (u32 type : {4, 5}) {
    // Position 3 starts at halfword 2 * 3 = 6, and four of them would be 6 to 9. The register ends
    // at 7, so a write to 8 or 9 would land in whatever lies behind it.
    const std::string lines = emission.Emit(PackInstruction(3, 4, type, 0, 3));
    CHECK(lines.contains("ctx.v3.u16[7]"));
    CHECK(lines.contains("ctx.v3.u16[6]"));
    CHECK_FALSE(lines.contains("ctx.v3.u16[8]"));
    CHECK_FALSE(lines.contains("ctx.v3.u16[9]"));
  }
  CHECK(emission.Emit(PackInstruction(3, 4, 7, 0, 0)) == "\t__builtin_debugtrap();\n");
}

TEST_CASE("instructions without an emitter fail only when they run") {
  Emission emission;
  // The log has to be captured before Emit, since the message is written during emission and not
  // by the generated code.
  const test::CapturedLog log;
  CHECK(emission.Emit(0x7C642E14, 0x10) ==
        "\t// UNIMPLEMENTED: addo\n\tQEL_UNIMPLEMENTED(0x82010010, \"addo\");\n");
  CHECK(log.Messages() == std::vector<std::string>{"Unimplemented: addo at 0x82010010"});
}

TEST_CASE("the opcode table and the emitters have the same ids") {
  std::istringstream list(
      "ba bc bca bcctr bcctrl bcl bcla bclr bclrl bla fre frsqrtes mfspr mfvscr mtfsb0 mtfsb1 "
      "mtfsfi mtspr mtvscr sc vavguw vmuleub vmuleuh vmuloub vmulouh vrlb");
  // Names leave this set as the sweep below meets their ids.
  std::set<std::string> known_to_analysis_only(std::istream_iterator<std::string>(list), {});
  // An operand selects these two.
  std::map<InstructionId, std::string> names = {{InstructionId::kVupkhsh128, "vupkhsh128"},
                                                {InstructionId::kVupklsh128, "vupklsh128"}};
  // Mismatches are collected and compared once at the end, so that one run shows them all.
  std::vector<std::string> faults;
  for (const Opcode& opcode : AllOpcodes()) {
    std::string name = opcode.name;
    // The traps share their ids.
    const bool is_trap = name.starts_with("tw") || name.starts_with("td");
    // An entry without an id is skipped, but a trap must have one to reach its emitter.
    if (opcode.id == InstructionId::kNone) {
      if (is_trap) faults.push_back(name + " has no id");
      continue;
    }
    // A record form shares its id with the plain form, so the dot must go before the names are
    // compared.
    if (name.ends_with('.')) name.pop_back();
    // emplace keeps a name that is already there and returns it. A second, different name for the
    // same id is therefore compared with the first one.
    const std::string& first = names.emplace(opcode.id, name).first->second;
    if (first != name && !is_trap) faults.push_back(name + " has the id of " + first);
  }

  Emission emission;
  // The sweep decodes nothing, but the instruction still needs an opcode to point to. Which one
  // does not matter, as the text is searched just for the mark of a missing emitter.
  emission.builder.insn.opcode = &AllOpcodes().front();
  // Each id without an emitter would log a message, and most of the 65535 values tried have none.
  GetLogger(log::codegen())->set_level(spdlog::level::off);
  // The counter is wider than an id: a u16 would wrap from 65535 to 0 and the loop would not end.
  for (u32 value = 1; value <= std::numeric_limits<u16>::max(); ++value) {
    const auto id = static_cast<InstructionId>(value);
    emission.builder.out.clear();
    DispatchInstruction(id, emission.builder);
    const bool has_emitter = !emission.builder.out.contains("UNIMPLEMENTED");
    const auto name = names.find(id);
    // An id without a name must have no emitter. For a named one, erase both looks the name up and
    // removes it: an emitter and a place on the list contradict each other, and so do no emitter
    // and no place.
    if (name == names.end()) {
      if (has_emitter) faults.push_back("no instruction has the emitter of" + emission.builder.out);
    } else if (has_emitter == (known_to_analysis_only.erase(name->second) != 0)) {
      faults.push_back(name->second + (has_emitter ? " has an emitter, so take it off the list"
                                                   : " has no emitter"));
    }
  }
  GetLogger(log::codegen())->set_level(spdlog::level::info);
  CHECK(faults == std::vector<std::string>{});
}

}  // namespace
}  // namespace qel::codegen
