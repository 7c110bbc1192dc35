/*
 * Writes the C++ text for guest instructions, one function at a time, into the string that the
 * context refers to. Templates are expanded through the register accessors, which choose between a
 * context field and a local and record which locals the function must declare. Calls, branches and
 * hooks add control flow, with their targets taken from the function graph. Floating-point text is
 * first written in several alternatives, and FloatFlow learns when each applies. Therefore
 * resolve_floats has to run after the whole body is written, and the record of used locals is
 * complete only after it.
 */
#include "codegen/builders/context.h"

#include <qel/logging.h>

#include <algorithm>
#include <charconv>

#include "codegen/analysis/binary_view.h"
#include "codegen/analysis/function_graph.h"
#include "codegen/config/config.h"
#include "codegen/log.h"

namespace qel::codegen {
namespace {

// The instruction has no operands, so comparing the whole word is enough to find it.
constexpr u32 kEieio = 0x7C0006AC;
constexpr u32 kInstructionSize = 4;
// A local has the name of its field without this prefix: "ctx.r11" becomes "r11".
constexpr std::string_view kContextPrefix = "ctx.";

// "ctx.r0", "ctx.r1" and so on: the fields of the guest context that hold a file of registers.
using FieldName = std::array<char, 8>;

template <std::size_t kCount>
constexpr std::array<FieldName, kCount> FieldNames(std::string_view file) {
  // The zeros end the shorter names. "ctx.v127" fills all 8 characters and has no zero after it.
  std::array<FieldName, kCount> names{};
  for (std::size_t number = 0; number < kCount; ++number) {
    char* out = names[number].data();
    for (char c : kContextPrefix) *out++ = c;
    for (char c : file) *out++ = c;
    // The tests look at the size of the number, not at the digit, so that 105 keeps its middle
    // zero.
    if (number >= 100) *out++ = static_cast<char>('0' + number / 100);
    if (number >= 10) *out++ = static_cast<char>('0' + number / 10 % 10);
    *out = static_cast<char>('0' + number % 10);
  }
  return names;
}

// The accessors return views into these arrays, which stay valid because the arrays live as long
// as the program.
constexpr auto kGeneralRegisters = FieldNames<32>("r");
constexpr auto kFloatRegisters = FieldNames<32>("f");
constexpr auto kVectorRegisters = FieldNames<128>("v");
constexpr auto kConditionFields = FieldNames<8>("cr");

// The name of a context field, or of its local variable, which is then marked as used.
std::string_view Name(std::string_view field, bool is_local, bool& used) {
  if (!is_local) return field;
  used = true;
  return field.substr(kContextPrefix.size());
}

std::string_view Name(const FieldName& field, bool is_local, bool& used) {
  const std::string_view padded(field.data(), field.size());
  // For a name of full length, find returns npos, and substr then takes all 8 characters.
  return Name(padded.substr(0, padded.find('\0')), is_local, used);
}

std::string_view Scratch(std::string_view name, bool& used) {
  used = true;
  return name;
}

// Whether operands or results of floating-point operations may be in local variables.
bool KeepsModeLocals(const RecompilerConfig& config) {
  return config.cr_as_local || config.non_argument_as_local || config.non_volatile_as_local;
}

// Whether any guest register may be in a local variable.
bool KeepsLocals(const RecompilerConfig& config) {
  return KeepsModeLocals(config) || config.ctr_as_local || config.xer_as_local ||
         config.reserved_as_local;
}

// The number in a register's name, such as "cr6" after its letters.
std::optional<u32> RegisterNumber(std::string_view digits, u32 count) {
  // Starting at `count` makes failure look like a number out of range: from_chars leaves the value
  // alone when there are no digits or too many, and the result is empty.
  u32 number = count;
  std::from_chars(digits.data(), digits.data() + digits.size(), number);
  return number < count ? std::optional(number) : std::nullopt;
}

// Marks the registers that one of the compiler's routines saves, such as "__savegprlr_29".
void MarkSaved(std::string_view routine, LocalsUsage& saved) {
  const auto mark = [&](std::string_view prefix, auto& registers) {
    if (!routine.starts_with(prefix)) return;
    const std::optional<u32> first =
        RegisterNumber(routine.substr(prefix.size()), static_cast<u32>(registers.size()));
    if (!first) return;
    // A routine saves from its first register up to the end of a block. "__savegprlr_29" marks r29
    // to r31; a vector routine that starts at 20 stops at v31, and one that starts at 64 goes on
    // to v127.
    const u32 end = *first < 32 ? 32 : 128;
    std::fill(&registers[*first], registers.data() + end, true);
  };
  mark("__savegprlr_", saved.r);
  mark("__savefpr_", saved.f);
  mark("__savevmx_", saved.v);
}

// The argument for a register that a hook receives.
std::string_view HookArgument(BuilderContext& builder, std::string_view name) {
  // The name must have passed HookParameterType, since the numbers are used here without a test.
  // The full names come first because "reserved" and "fpscr" would otherwise be taken for
  // registers by their first letter.
  if (name == "ctr") return builder.ctr();
  if (name == "xer") return builder.xer();
  if (name == "reserved") return builder.reserved();
  if (name == "fpscr") return "ctx.fpscr";
  if (name.starts_with("cr")) return builder.cr(*RegisterNumber(name.substr(2), 8));
  const u32 number = *RegisterNumber(name.substr(1), 128);
  return name[0] == 'r'   ? builder.gpr(number)
         : name[0] == 'f' ? builder.fpr(number)
                          : builder.vr(number);
}

// The function or import that the current branch targets, as recorded by the analysis. There is no
// record when the target was taken for a piece of this function before it became a function of its
// own.
const FunctionNode* BranchedTo(const BuilderContext& builder, u32 target) {
  // The record is looked up by the address of the branch, and `target` serves only when there is
  // none. The result may be null, so callers test it.
  const ResolvedBranch* branch = builder.function.findResolvedBranch(builder.address);
  return builder.environment.graph->getFunction(branch ? branch->target : target);
}

// The next instruction orders this one's access to memory. Guest code does that where it talks to a
// device.
bool IsBeforeEieio(const BuilderContext& builder) {
  // The bound is tested first, so that the last instruction of a function does not look at the
  // word after it.
  const u32 next = builder.address + kInstructionSize;
  return next < builder.function.address + builder.function.size &&
         builder.environment.binary_view->readWord(next) == kEieio;
}

// A placeholder of emit_text for a fixed register or scratch local, independent of the instruction.
struct Placeholder {
  std::string_view name;
  // A function instead of a fixed text, because asking for the name marks the local as used. That
  // must happen only when a template contains the placeholder.
  std::string_view (*text)(BuilderContext&);
};

constexpr Placeholder kPlaceholders[] = {
    {"xer", [](BuilderContext& builder) { return builder.xer(); }},
    {"ea", [](BuilderContext& builder) { return builder.ea(); }},
    {"temp", [](BuilderContext& builder) { return builder.temp(); }},
    {"vTemp", [](BuilderContext& builder) { return builder.v_temp(); }},
    {"cr0", [](BuilderContext& builder) { return builder.cr(0); }},
    {"cr6", [](BuilderContext& builder) { return builder.cr(6); }},
    {"ctr", [](BuilderContext& builder) { return builder.ctr(); }},
    {"reserved", [](BuilderContext& builder) { return builder.reserved(); }},
    {"env", [](BuilderContext& builder) { return builder.env(); }},
    {"mmd",
     [](BuilderContext& builder) -> std::string_view {
       return builder.is_mmio_access() ? "MM_" : "";
     }},
    {"mmx",
     [](BuilderContext& builder) -> std::string_view {
       return builder.is_mmio_access_indexed() ? "MM_" : "";
     }},
};

// Compares only the start of the text, as nothing marks the end of a placeholder. No name in the
// table begins with another, so their order does not matter.
const Placeholder* FindPlaceholder(std::string_view text) {
  for (const Placeholder& placeholder : kPlaceholders) {
    if (text.starts_with(placeholder.name)) return &placeholder;
  }
  return nullptr;
}

template <typename Number>
void AppendNumber(std::string& out, Number number) {
  // The type decides the sign: 0xFFFFFFFF is appended as -1 from an i32 and as 4294967295 from a
  // u32.
  const fmt::format_int digits(number);
  out.append(digits.data(), digits.size());
}

// Appends both forms of a floating-point operand, of which resolve_floats keeps one: `single` reads
// the local that holds the register as a float, `other` the register itself.
void AppendFloat(BuilderContext& builder, u32 number, std::string_view single,
                 std::string_view other) {
  // For register 3, the bit is 8 and "double(s3.f32)" is followed directly by "ctx.f3.f64" or
  // "f3.f64". Each form is registered with the position where it starts, taken just before it is
  // appended, so that one can be cut out later.
  const u32 bit = u32{1} << number;
  std::size_t start = builder.out.size();
  builder.append_text(single, fmt::format_int(number).c_str());
  builder.floats.KeepForSingles(bit, start, builder.out);
  start = builder.out.size();
  builder.append_text(other, builder.fpr(number));
  builder.floats.KeepForOthers(bit, start, builder.out);
}

// Appends the operand in the form that its placeholder's letter selects.
void AppendOperand(BuilderContext& builder, char letter, u32 value) {
  std::string& out = builder.out;
  switch (letter) {
    case 'g':
      out += builder.gpr(value);
      break;
    case 'f':
      out += builder.fpr(value);
      break;
    case 'n':
      AppendFloat(builder, value, "double(s$x.f32)", "$x.f64");
      break;
    case 'w':
      // The bits of the float are already the word to store, while the register holds a double
      // that has to be narrowed first.
      AppendFloat(builder, value, "s$x.u32", "qel::ppc::NarrowSingle($x.f64)");
      break;
    case 's':
      // Does not mark the local as used; resolve_floats does that from what FloatFlow reports.
      out += 's';
      AppendNumber(out, value);
      break;
    case 'v':
      out += builder.vr(value);
      break;
    case 'c':
      out += builder.cr(value);
      break;
    case 'b':
      // Condition bits are numbered through all fields, four to each: bit 26 is in field 6 at
      // position 2, which gives "cr6.eq".
      out += builder.cr(value / 4);
      out += '.';
      out += kConditionBits[value % 4];
      break;
    case 'i':
      AppendNumber(out, static_cast<i32>(value));
      break;
    case 'u':
      AppendNumber(out, value);
      break;
    case 'h':
      AppendNumber(out, value << 16);
      break;
    case 'a':
      // As a base, register 0 means the value 0, so the address consists of the other part alone.
      if (value == 0) break;
      out += builder.gpr(value);
      out += ".u32 + ";
      break;
  }
}

}  // namespace

std::string_view BuilderContext::gpr(u32 number) {
  const RecompilerConfig& config = *environment.config;
  // With r14 to r31 these are the only candidates for locals. r1, r3 to r10 and r13 stay in the
  // context under every configuration, which is why other code here can write ctx.r3 directly.
  const bool is_scratch = number == 0 || number == 2 || number == 11 || number == 12;
  const bool is_local =
      is_scratch ? config.non_argument_as_local : number >= 14 && config.non_volatile_as_local;
  return Name(kGeneralRegisters[number], keeps_local(is_local), locals.r[number]);
}

std::string_view BuilderContext::fpr(u32 number) {
  const bool is_local = (number == 0 && environment.config->non_argument_as_local) ||
                        (number >= 14 && environment.config->non_volatile_as_local);
  return Name(kFloatRegisters[number], keeps_local(is_local), locals.f[number]);
}

std::string_view BuilderContext::vr(u32 number) {
  // Tested first because these numbers are also above 14. The rest from v14 on follows the other
  // option, and v0 to v13 always stay in the context.
  const bool is_scratch = number >= 32 && number < 64;
  const bool is_local = is_scratch ? environment.config->non_argument_as_local
                                   : number >= 14 && environment.config->non_volatile_as_local;
  return Name(kVectorRegisters[number], keeps_local(is_local), locals.v[number]);
}

std::string_view BuilderContext::cr(u32 field) {
  return Name(kConditionFields[field], keeps_local(environment.config->cr_as_local),
              locals.cr[field]);
}

std::string_view BuilderContext::ctr() {
  return Name("ctx.ctr", keeps_local(environment.config->ctr_as_local), locals.ctr);
}

std::string_view BuilderContext::xer() {
  return Name("ctx.xer", keeps_local(environment.config->xer_as_local), locals.xer);
}

std::string_view BuilderContext::reserved() {
  return Name("ctx.reserved", keeps_local(environment.config->reserved_as_local), locals.reserved);
}

std::string_view BuilderContext::temp() { return Scratch("temp", locals.temp); }
std::string_view BuilderContext::v_temp() { return Scratch("vTemp", locals.vtemp); }
std::string_view BuilderContext::env() { return Scratch("env", locals.env); }
std::string_view BuilderContext::ea() { return Scratch("ea", locals.ea); }

void BuilderContext::append_text(std::string_view text, std::string_view x, std::string_view y,
                                 std::string_view z) {
  // Each round copies the text before a dollar sign and replaces one placeholder. A letter with a
  // digit is tried first, then the fixed names, then the arguments. In "$g0.s64", `g` and operand
  // 0 give the register, and ".s64" is left for the next round.
  for (std::size_t dollar; (dollar = text.find('$')) != text.npos;) {
    out.append(text, 0, dollar);
    text.remove_prefix(dollar + 1);
    if (text[1] >= '0' && text[1] <= '9') {
      AppendOperand(*this, text[0], operand(text[1] - '0'));
      text.remove_prefix(2);
    } else if (const Placeholder* placeholder = FindPlaceholder(text)) {
      out += placeholder->text(*this);
      text.remove_prefix(placeholder->name.size());
    } else {
      // What remains must be x, y or z, which select index 0, 1 or 2. The argument is inserted as
      // it is, and a dollar sign in it is not expanded.
      out += std::array{x, y, z}[text[0] - 'x'];
      text.remove_prefix(1);
    }
  }
  out += text;
}

void BuilderContext::emit_record_form() {
  // Reads operand 0 after the instruction's own lines have written it, so that operand must be the
  // destination. Only the low word counts: 0x80000000 compares as negative.
  if (is_record_form()) emit_text("\t$cr0.compare<int32_t>($g0.s32, 0, $xer);");
}

void BuilderContext::set_flush_mode(bool enable) {
  const bool keeps_locals = KeepsModeLocals(*environment.config);
  const std::string_view verb = enable ? "enable" : "disable";
  const u32 wanted = enable ? FloatState::kFlushesDenormals : FloatState::kPreservesDenormals;
  std::size_t start = out.size();
  // This form is for a mode that is unknown here. If the wanted mode is already known to be set,
  // neither this text nor the next one remains.
  emit_text(keeps_locals ? "\tQEL_CHANGE_FLUSH_MODE($y);" : "\tctx.fpscr.$xFlushMode();", verb,
            enable ? "true" : "false");
  floats.KeepInModes(FloatState::kAnyMode, start, out);

  // With the other mode known, the generated code need not test the current one.
  start = out.size();
  emit_text(keeps_locals ? "\tQEL_CHANGE_MODE(ctx.fpscr.$xFlushModeUnconditional());"
                         : "\tctx.fpscr.$xFlushModeUnconditional();",
            verb);
  floats.KeepInModes(FloatState::kAnyMode ^ wanted, start, out);
  // Comes after both texts, since they depend on the mode before the change.
  floats.SetMode(wanted);
}

void BuilderContext::emit_mode_change(std::string_view statement) {
  floats.Forget();
  if (KeepsModeLocals(*environment.config)) {
    // Set at once, because this statement is never removed. For set_flush_mode the flag has to
    // wait until resolve_floats knows whether a change remains.
    locals.mode = true;
    emit_line("\tQEL_CHANGE_MODE({});", statement);
  } else {
    emit_line("\t{};", statement);
  }
}

void BuilderContext::resolve_floats() {
  const FloatFlow::Usage usage = floats.Resolve(out);
  // Bit i of `singles` stands for local s<i>: a value of 9 marks s0 and s3.
  for (u32 i = 0; i < locals.s.size(); ++i) locals.s[i] |= usage.singles >> i & 1;
  locals.mode |= usage.mode_changes && KeepsModeLocals(*environment.config);
}

void BuilderContext::set_mmio_base(u32 number, bool is_base) {
  const u32 bit = u32{1} << number;
  locals.mmio_base_regs = is_base ? locals.mmio_base_regs | bit : locals.mmio_base_regs & ~bit;
}

bool BuilderContext::is_mmio_access() const {
  // An access with a displacement has its base register in operand 2. With an index, operands 1
  // and 2 are both registers, and either may hold the device's part of the address.
  return is_mmio_base(operand(2)) || IsBeforeEieio(*this);
}

bool BuilderContext::is_mmio_access_indexed() const {
  return is_mmio_base(operand(1)) || is_mmio_base(operand(2)) || IsBeforeEieio(*this);
}

void BuilderContext::emit_function_call(u32 target) {
  const RecompilerConfig& config = *environment.config;
  if (target == config.longjmp_address) {
    emit_line("\tppc_longjmp(ctx.r3.u32, ctx.r4.s32);");
    return;
  }
  // The copy is made before ppc_setjmp, so it holds the state at the call. r3 is assigned last, as
  // restoring the context would overwrite the returned value.
  if (target == config.setjmp_address) {
    // After a longjmp, execution continues with the registers of the first return.
    emit_text(
        "\t$env = ctx;\n"
        "\t$temp.s64 = ppc_setjmp(ctx.r3.u32);\n"
        "\tif ($temp.s64 != 0) ctx = $env;\n"
        "\tctx.r3 = $temp;");
    return;
  }

  const FunctionNode* callee = BranchedTo(*this, target);
  if (!callee) {
    QEL_LOG_ERROR(log::codegen,
                  "Unresolved function 0x{:08X} from 0x{:08X} (no CallTarget in FunctionNode)",
                  target, address);
    // Emission continues, and the generated program fails only if it reaches this call.
    emit_line("\t// FATAL: unresolved function 0x{:08X} (no CallTarget in FunctionNode)", target);
    emit_line("\tQEL_FATAL(\"Unresolved call from 0x{:08X} to 0x{:08X}\");", address, target);
    return;
  }
  emit_call("\t", *callee);
}

void BuilderContext::emit_call(std::string_view indent, const FunctionNode& callee) {
  const RecompilerConfig& config = *environment.config;
  // The compiler's routines that save and restore preserved registers have nothing to do on locals.
  if (callee.authority == FunctionAuthority::helper && keeps_local(config.non_volatile_as_local)) {
    MarkSaved(callee.name, saved);
    return;
  }
  const std::string name = callee.generatedName(environment.entry_point);
  if (environment.referenced_names) environment.referenced_names->insert(name);
  // The callee expects this function's registers in the context, but some may be in locals here,
  // so a direct call would not pass them on.
  if (callee.share_registers && keeps_local(KeepsLocals(config))) {
    lends_registers = true;
    emit_line("{}lend_registers({});", indent, name);
    return;
  }
  // These routines take an address in r12.
  if (callee.authority == FunctionAuthority::helper && gpr(12) == "r12") {
    emit_line("{}ctx.r12 = r12;", indent);
  }
  emit_line("{}{}(ctx, base);", indent, name);
}

void BuilderContext::emit_conditional_branch(std::string_view condition, u32 target) {
  const BranchTarget kind =
      environment.graph->classifyBranchTarget(target, function.address, BranchTarget::kLabel);
  if (kind == BranchTarget::kLabel) {
    out += "\tif (";
    append_text(condition);
    return emit_line(") goto loc_{:X};", label(target));
  }

  // An unknown target is not looked up. It and a known target without a function both leave
  // `callee` null and end in the fatal statement below.
  const FunctionNode* callee = kind == BranchTarget::kUnknown ? nullptr : BranchedTo(*this, target);
  if (kind != BranchTarget::kUnknown && !callee) {
    QEL_LOG_ERROR(log::codegen,
                  "Unresolved conditional branch to 0x{:08X} from 0x{:08X} (no CallTarget)", target,
                  address);
  }
  if (kind == BranchTarget::kUnknown) {
    QEL_LOG_ERROR(log::codegen, "Unresolved conditional branch to 0x{:08X} from 0x{:08X}", target,
                  address);
    emit_line("\t// ERROR: conditional branch to unknown address 0x{:08X}", target);
  }
  out += "\tif (";
  append_text(condition);
  if (callee) {
    emit_line(") {{");
    emit_call("\t\t", *callee);
    // Written as plain text and not with emit_return, which would end the floating-point flow
    // although execution continues here when the condition is false.
    emit_line("\t\treturn;\n\t}}");
  } else {
    emit_line(") QEL_FATAL(\"Unresolved branch from 0x{:08X} to 0x{:08X}\");", address, target);
  }
}

std::string_view HookParameterType(std::string_view name) {
  if (name == "ctr" || name == "reserved") return "PPCRegister";
  if (name == "xer") return "PPCXERRegister";
  if (name == "fpscr") return "PPCFPSCRRegister";
  if (name.starts_with("cr")) return RegisterNumber(name.substr(2), 8) ? "PPCCRRegister" : "";
  // The test for an empty name protects the access to its first letter. "v100" passes and "r100"
  // does not; a name such as "x5" passes here but gets an empty type from the last line.
  if (name.empty() || !RegisterNumber(name.substr(1), name[0] == 'v' ? 128 : 32)) return "";
  if (name[0] == 'v') return "PPCVRegister";
  return name[0] == 'r' || name[0] == 'f' ? "PPCRegister" : "";
}

void BuilderContext::emit_midasm_hook() {
  const auto found = environment.config->midasm_hooks.find(address);
  if (found == environment.config->midasm_hooks.end()) return;
  const MidAsmHook& hook = found->second;
  floats.Forget();  // The hook may change anything.

  out += hook.isConditional() ? "\tif (" : "\t";
  out += hook.name;
  out += '(';
  std::string_view separator;
  for (const std::string& name : hook.registers) {
    if (HookParameterType(name).empty()) {
      QEL_LOG_ERROR(log::codegen, "Hook {} at 0x{:08X} names a register '{}' that does not exist",
                    hook.name, address, name);
      // The separator is unchanged, so a skipped name leaves no stray comma: r3, an unknown name
      // and r4 give two arguments.
      continue;
    }
    out += separator;
    out += HookArgument(*this, name);
    separator = ", ";
  }
  out += ')';

  // A return takes precedence over a jump, and an address of 0 means no jump. With neither,
  // nothing is written and execution goes on after the hook.
  const auto emit_outcome = [this](std::string_view indent, bool returns, u32 jump_address) {
    if (returns) {
      emit_line("{}return;", indent);
    } else if (jump_address != 0) {
      emit_line("{}goto loc_{:X};", indent, label(jump_address));
    }
  };
  if (hook.isConditional()) {
    out += ") {\n";
    emit_outcome("\t\t", hook.return_on_true, hook.jump_address_on_true);
    out += "\t}\n\telse {\n";
    emit_outcome("\t\t", hook.return_on_false, hook.jump_address_on_false);
    out += "\t}\n";
  } else {
    out += ";\n";
    emit_outcome("\t", hook.return_, hook.jump_address);
  }
}

}  // namespace qel::codegen
