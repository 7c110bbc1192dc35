#pragma once

#include <fmt/format.h>
#include <qel/types.h>

#include <array>
#include <cstddef>
#include <iterator>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "codegen/analysis/function_node.h"
#include "codegen/builders/emit_environment.h"
#include "codegen/builders/float_flow.h"
#include "codegen/config/jump_table.h"
#include "codegen/instructions/disassembler.h"

namespace qel::codegen {

// Whether the upper half of a guest address is that of the graphics processor's or the audio
// decoder's registers.
constexpr bool IsMmioUpperHalf(u32 half) {
  return (half >= 0x7FC8 && half <= 0x7FCF) || half == 0x7FEA;
}

// The bits of a condition field, in the guest's order.
inline constexpr std::array<std::string_view, 4> kConditionBits = {"lt", "gt", "eq", "so"};

// The locals of one generated function: a flag is set when the body uses that local, so that the
// function declares it.
struct LocalsUsage {
  bool ctr = false;
  bool xer = false;
  bool reserved = false;
  std::array<bool, 8> cr{};
  std::array<bool, 32> r{};
  std::array<bool, 32> f{};
  std::array<bool, 128> v{};
  bool env = false;
  bool temp = false;
  bool vtemp = false;
  bool ea = false;
  // Floating-point registers as floats, where FloatState::singles has them.
  std::array<bool, 32> s{};
  // The list of the locals that a change of the floating-point mode concerns.
  bool mode = false;

  // General registers known to hold the upper half of a device register's address. The set follows
  // the text of the function, not its control flow.
  u32 mmio_base_regs = 0;
};

// The state for an instruction's emitter: the instruction, its function, and the generated text.
// Emission creates one context for each function, and calls DispatchInstruction for one instruction
// after the other. The context does not own the objects that it refers to.
struct BuilderContext {
  std::string& out;
  const EmitEnvironment& environment;
  const FunctionNode& function;

  Instruction insn{};
  u32 address = 0;                        // Of `insn`.
  const JumpTable* jump_table = nullptr;  // The table of a `bctr`, if known.

  LocalsUsage locals{};
  // The registers for which the function leaves out the compiler's routine that saves them.
  LocalsUsage saved{};
  // Whether the text calls lend_registers, which passes the function's registers on to a piece of
  // it that is a function of its own. Emission defines it when all locals are known.
  bool lends_registers = false;

  // What the text can rely on as to the floating-point mode and registers.
  FloatFlow floats{};

  // The labels that the text jumps to, one entry for each jump.
  std::vector<u32> goto_targets{};
  // Records the target of a `goto` that is about to be written, and returns it.
  u32 label(u32 target) {
    floats.Jump(target);
    return goto_targets.emplace_back(target);
  }

  // An operand of the current instruction, in the order of its opcode row.
  u32 operand(std::size_t index) const { return insn.operands[index]; }

  // The text that names a register: a local of the generated function, which is then marked as
  // used, or a field of the guest context. The configuration decides which.
  std::string_view gpr(u32 number);
  std::string_view fpr(u32 number);
  std::string_view vr(u32 number);
  std::string_view cr(u32 field);
  std::string_view ctr();
  std::string_view xer();
  std::string_view reserved();
  // Whether the function follows an option that keeps registers in locals. One that works on
  // another function's registers, as the compiler's routines that save them do, finds them in the
  // context.
  bool keeps_local(bool option) const {
    return option && !function.share_registers && function.authority != FunctionAuthority::helper;
  }

  // Scratch locals.
  std::string_view temp();
  std::string_view v_temp();
  std::string_view env();
  std::string_view ea();

  // Appends one formatted line.
  template <typename... Args>
  void emit_line(fmt::format_string<Args...> format, Args&&... args) {
    fmt::format_to(std::back_inserter(out), format, std::forward<Args>(args)...);
    out += '\n';
  }

  // Appends text in which these placeholders are replaced:
  //   $g1 $f1 $v1  the general-purpose, floating-point or vector register in operand 1
  //   $n1 $w1      the floating-point register in operand 1 as a double, and as the word that a
  //                single-precision store writes
  //   $s1          the local that holds that register as a float
  //   $c1 $b1      the condition field, or the condition bit (as in cr6.eq), in operand 1
  //   $i1 $u1 $h1  operand 1 as a signed number, an unsigned one, or an unsigned upper half
  //   $a1          general-purpose register 1 and "+", for a base address; nothing for r0
  //   $cr6 $ctr $xer $reserved $temp $vTemp $ea $env
  //                that register or scratch local
  //   $mmd $mmx    in a memory accessor's name: selects the variant for device registers if an
  //                access with a displacement, or with an index, may need it
  //   $x $y $z     the arguments
  void append_text(std::string_view text, std::string_view x = {}, std::string_view y = {},
                   std::string_view z = {});
  // The same as a line of its own.
  void emit_text(std::string_view text, std::string_view x = {}, std::string_view y = {},
                 std::string_view z = {}) {
    append_text(text, x, y, z);
    out += '\n';
  }

  // Whether the instruction also writes a condition field: its mnemonic then ends in a dot.
  bool is_record_form() const { return std::string_view(insn.opcode->name).ends_with('.'); }

  // The comparison with zero that an integer instruction's record form adds.
  void emit_record_form();

  // Brings the generated code into the floating-point mode that the next line needs.
  void set_flush_mode(bool enable);
  // Writes a statement that changes the floating-point mode.
  void emit_mode_change(std::string_view statement);
  // For the end of the function: set_flush_mode and the placeholders $n and $w write a text for
  // each possible state of the floating-point unit, and this removes those that do not apply.
  void resolve_floats();

  // Notes whether a general register holds the upper half of a device register's address.
  void set_mmio_base(u32 number, bool is_base);
  bool is_mmio_base(u32 number) const { return locals.mmio_base_regs >> number & 1; }

  // Whether the access may refer to a device register: its base is known to be the address of one,
  // or an `eieio` follows.
  bool is_mmio_access() const;
  bool is_mmio_access_indexed() const;

  // Ends the generated function.
  void emit_return() {
    out += "\treturn;\n";
    floats.End();
  }

  // Calls a generated function or an import.
  void emit_call(std::string_view indent, const FunctionNode& callee);

  // Calls the function that the current instruction branches to. For an unresolved target, the
  // generated code ends the program.
  void emit_function_call(u32 target);

  // Jumps to any address when the condition, a text with placeholders, is true. Another function is
  // called, and then the generated function returns.
  void emit_conditional_branch(std::string_view condition, u32 target);

  // Calls the project's hook at the current address, if it has one there.
  void emit_midasm_hook();
};

// The type of the parameter with which a hook receives a guest register; empty for a name that is
// no register.
std::string_view HookParameterType(std::string_view name);

}  // namespace qel::codegen
