/*
 * Runs guest PowerPC code in software, one instruction at a time, on a register context and a
 * memory block that the caller owns. `Run` decodes the whole text once, then fetches by address
 * and hands each instruction to `Execute`, whose switch changes registers, memory or `next_`.
 * Registers are kept in host byte order, so loads and stores swap bytes on the way. The switch
 * knows a limited set of instructions and ends the process at any other.
 */
#include "interpreter.h"

#include <qel/memory/byte_order.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <vector>

#include "codegen/guest_image.h"
#include "codegen/instructions/disassembler.h"

namespace qel::codegen {
namespace {

// Has to differ from the address of every word in the text, or the run would stop there.
constexpr u32 kReturnAddress = 0x10;  // Of the first function.
constexpr u64 kSign = 0x8000000000000000;

// Loads and stores keep every bit of what is not a number. The host's conversions do not.
double Widen(u32 word) {
  const float value = std::bit_cast<float>(word);
  if (!std::isnan(value)) return value;
  // The sign moves up 32 places and the 23 fraction bits go to the top of the 52. The signalling
  // 0x7F800001 becomes 0x7FF0000020000000; a conversion by the host would set the quiet bit too.
  return std::bit_cast<double>((u64{word} << 32 & kSign) | 0x7FF0000000000000 |
                               u64{word & 0x7FFFFF} << 29);
}
// Undoes `Widen`: any word that went through it comes back unchanged.
u32 Narrow(double value) {
  const u64 bits = std::bit_cast<u64>(value);
  if (!std::isnan(value)) return std::bit_cast<u32>(static_cast<float>(value));
  return static_cast<u32>((bits & kSign) >> 32 | 0x7F800000 | (bits >> 29 & 0x7FFFFF));
}

class Interpreter {
 public:
  Interpreter(const RandomProgram& program, PPCContext& context, u8* memory)
      : program_(program), context_(context), memory_(memory) {}

  void Run() {
    context_.fpscr.InitHost();
    for (u32 i = 0; i < program_.text.size(); ++i) {
      // Entry i belongs to address kText + 4 * i. Words without an opcode matter only if execution
      // reaches them.
      code_.push_back(DisassembleInstruction(kText + 4 * i, program_.text[i]));
    }
    context_.lr = kReturnAddress;
    next_ = program_.entry_point;
    while (next_ != kReturnAddress) {
      const u32 index = (next_ - kText) / 4;
      // Advanced before `Execute`, so that calls find their return address here and jumps can
      // overwrite it.
      next_ += 4;
      Execute(code_.at(index));
    }
  }

 private:
  // The context holds r3, r0, r1, r2, r4 and so on: r0 is slot 1, r2 is slot 3, and from r4 the
  // number is the slot.
  u64& R(u32 n) {
    return (&context_.r3)[n == 3 ? 0 : n < 3 ? n + 1 : n].u64;  // It comes before r0.
  }
  double& F(u32 n) { return (&context_.f0)[n].f64; }
  // The same register as `F`, for moves and sign changes that must not alter a NaN through
  // arithmetic.
  u64& FBits(u32 n) { return (&context_.f0)[n].u64; }
  PPCVRegister& V(u32 n) { return (&context_.v0)[n]; }
  PPCCRRegister& Cr(u32 n) { return (&context_.cr0)[n]; }
  // As a base, register number 0 means the value zero and not r0. Addresses have 32 bits, so the
  // upper half is dropped.
  u32 Base(u32 n) { return n == 0 ? 0 : static_cast<u32>(R(n)); }

  template <typename T>
  T Load(u32 address) {
    return memory::load_and_swap<T>(memory_ + address);
  }
  template <typename T>
  void Store(u32 address, T value) {
    memory::store_and_swap<T>(memory_ + address, value);
  }

  // T decides the order: 0xFFFFFFFF against 1 is less as i32 and greater as u32.
  template <typename T>
  void Compare(u32 field, T left, T right) {
    Cr(field) = {left<right, left> right, left == right, context_.xer.so};
  }

  void Jump(bool is_taken, u32 target) {
    if (is_taken) next_ = target;
  }

  void Execute(const Instruction& insn) {
    using enum InstructionId;
    // What an operand means depends on the instruction. Branch targets are absolute addresses.
    const auto [a, b, c, d, e] = insn.operands;
    // A displacement of -8 is 0xFFFFFFF8 here, and the sum wraps to 8 below the base.
    const auto address = [&] { return Base(c) + b; };  // 8(r1)
    // Vector accesses ignore the low four bits: 0x1238 becomes 0x1230.
    const auto indexed = [&] { return (Base(b) + static_cast<u32>(R(c))) & ~15u; };
    const auto signed_word = [&](u32 n) { return static_cast<i64>(static_cast<i32>(R(n))); };
    switch (insn.opcode ? insn.opcode->id : kNone) {
      case kLi:
        R(a) = static_cast<i32>(b);
        break;
      case kLis:
        R(a) = static_cast<i64>(static_cast<i32>(b)) << 16;
        break;
      case kAddi:
        R(a) = (b == 0 ? 0 : R(b)) + static_cast<i32>(c);
        break;
      case kAddic: {
        // A low word that wrapped is smaller than before: 0xFFFFFFFF plus 1 gives 0 and a carry, 5
        // plus 1 gives 6 and none.
        const u64 sum = R(b) + static_cast<i32>(c);
        // The carry is that of the low word.
        context_.xer.ca = static_cast<u32>(sum) < static_cast<u32>(R(b));
        // Written last, because a and b may be the same register and the carry needs the old
        // value.
        R(a) = sum;
        break;
      }
      case kAddze: {
        // Takes the old carry before the next line replaces it.
        const u64 sum = R(b) + context_.xer.ca;
        context_.xer.ca = static_cast<u32>(sum) < static_cast<u32>(R(b));
        R(a) = sum;
        break;
      }
      case kAdd:
        R(a) = R(b) + R(c);
        break;
      case kSubf:
        R(a) = R(c) - R(b);
        break;
      case kMullw:
        R(a) = signed_word(b) * signed_word(c);
        break;
      case kXor:
        R(a) = R(b) ^ R(c);
        break;
      case kClrlwi:
        // The shift binds first: a c of 29 gives the mask 7. The upper half of the register is
        // cleared as well.
        R(a) = static_cast<u32>(R(b)) & 0xFFFFFFFF >> c;
        break;
      case kRlwinm:
        R(a) = static_cast<u32>(R(b)) << c;  // Only as slwi.
        break;
      case kCmpwi:
        Compare(a, static_cast<i32>(R(b)), static_cast<i32>(c));
        break;
      case kCmpw:
        Compare(a, static_cast<i32>(R(b)), static_cast<i32>(R(c)));
        break;
      case kCmplwi:
        Compare(a, static_cast<u32>(R(b)), c);
        break;

      case kLwz:
        R(a) = Load<u32>(address());
        break;
      case kLwzx:
        R(a) = Load<u32>(Base(b) + static_cast<u32>(R(c)));
        break;
      case kLd:
        R(a) = Load<u64>(address());
        break;
      case kLfd:
        F(a) = Load<double>(address());
        break;
      case kLfs:
        F(a) = Widen(Load<u32>(address()));
        break;
      case kStw:
        Store(address(), static_cast<u32>(R(a)));
        break;
      case kStwu:
        // Stores before the update. When r1 is both value and base, the new frame must hold the
        // old stack pointer.
        Store(address(), static_cast<u32>(R(a)));
        R(c) = address();
        break;
      case kStd:
        Store(address(), R(a));
        break;
      case kStfd:
        Store(address(), F(a));
        break;
      case kStfs:
        Store(address(), Narrow(F(a)));
        break;
      case kLvx:
      case kLvx128:
        // Reversing all 16 bytes puts each element in host order, with the guest's first element
        // last. Arithmetic can then use the lanes directly.
        std::reverse_copy(&memory_[indexed()], &memory_[indexed() + 16], V(a).u8);
        break;
      case kStvx:
      case kStvx128:
        std::reverse_copy(V(a).u8, V(a).u8 + 16, &memory_[indexed()]);
        break;

      case kFadd:
        F(a) = F(b) + F(c);
        break;
      case kFadds:
        F(a) = static_cast<float>(F(b) + F(c));
        break;
      case kFsub:
        F(a) = F(b) - F(c);
        break;
      case kFsubs:
        F(a) = static_cast<float>(F(b) - F(c));
        break;
      case kFrsp:
        F(a) = static_cast<float>(F(b));
        break;
      case kFmadd:
        F(a) = std::fma(F(b), F(c), F(d));
        break;
      case kFmadds:
        F(a) = ppc::MultiplyAdd(F(b), F(c), F(d));
        break;
      case kFsel:
        // -0.0 counts as at least 0 and picks c; a NaN fails the comparison and picks d.
        FBits(a) = F(b) >= 0 ? FBits(c) : FBits(d);
        break;
      case kFmr:
        FBits(a) = FBits(b);
        break;
      case kFneg:
        FBits(a) = FBits(b) ^ kSign;
        break;
      case kFabs:
        FBits(a) = FBits(b) & ~kSign;
        break;
      case kFnabs:
        FBits(a) = FBits(b) | kSign;
        break;
      case kFcmpu:
        Cr(a).compare(F(b), F(c));
        break;
      case kVaddfp128:
        // Flush mode is for vector arithmetic alone, so it ends before a scalar instruction can
        // run in it.
        context_.fpscr.enableFlushMode();
        simde_mm_store_ps(V(a).f32,
                          simde_mm_add_ps(simde_mm_load_ps(V(b).f32), simde_mm_load_ps(V(c).f32)));
        context_.fpscr.disableFlushMode();
        break;
      case kVxor128:
        for (int i = 0; i < 2; ++i) V(a).u64[i] = V(b).u64[i] ^ V(c).u64[i];
        break;

      case kMflr:
        R(a) = context_.lr;
        break;
      case kMtlr:
        context_.lr = R(a);
        break;
      case kMfctr:
        R(a) = context_.ctr.u64;
        break;
      case kMtctr:
        context_.ctr.u64 = R(a);
        break;

      case kBctrl:
        context_.lr = next_;
        next_ = context_.ctr.u32;
        break;
      case kBl:
        context_.lr = next_;
        [[fallthrough]];
      case kB:
        next_ = a;
        break;
      case kBlr:
        next_ = static_cast<u32>(context_.lr);
        break;
      case kBctr:
        next_ = context_.ctr.u32;
        break;
      case kBdnz:
        // Only the low word is tested. A counter of 1 falls through, while 0 wraps around and
        // jumps.
        Jump(static_cast<u32>(--context_.ctr.u64) != 0, a);
        break;
      case kBlt:
        Jump(Cr(a).lt, b);
        break;
      case kBge:
        // Tests for not less, so it also jumps when neither lt nor gt nor eq is set. The same
        // holds for ble.
        Jump(!Cr(a).lt, b);
        break;
      case kBgt:
        Jump(Cr(a).gt, b);
        break;
      case kBle:
        Jump(!Cr(a).gt, b);
        break;
      case kBeq:
        Jump(Cr(a).eq, b);
        break;
      case kBne:
        Jump(!Cr(a).eq, b);
        break;
      default:
        // Stops at once, since going on without the instruction's effect would give wrong results.
        // Words without an opcode come here too.
        std::fprintf(stderr, "The interpreter lacks %s %s\n", insn.opcode ? insn.opcode->name : "",
                     insn.text.c_str());
        std::abort();
    }
  }

  // The program, context and memory belong to the caller and have to outlive this object.
  const RandomProgram& program_;
  PPCContext& context_;
  u8* const memory_;
  std::vector<Instruction> code_;
  // During `Execute`, the address of the following instruction until a jump replaces it.
  u32 next_ = 0;
};

}  // namespace

// Of the guest registers only lr is set up here. The stack pointer in r1, the data pointer in r13
// and the arguments have to be in the context already.
void Interpret(const RandomProgram& program, PPCContext& context, u8* memory) {
  Interpreter(program, context, memory).Run();
}

}  // namespace qel::codegen
