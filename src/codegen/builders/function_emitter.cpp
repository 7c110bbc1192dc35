#include <fmt/format.h>
#include <qel/logging.h>

#include <algorithm>
#include <functional>
#include <iterator>
#include <map>
#include <optional>
#include <ranges>
#include <set>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "codegen/analysis/binary_view.h"
#include "codegen/analysis/function_graph.h"
#include "codegen/analysis/function_node.h"
#include "codegen/analysis/function_scanner.h"
#include "codegen/builders/context.h"
#include "codegen/builders/emit_environment.h"
#include "codegen/builders/instruction_dispatch.h"
#include "codegen/config/config.h"
#include "codegen/instructions/decoded_instruction.h"
#include "codegen/log.h"

namespace qel::codegen {
namespace {

constexpr u32 kNop = 0x60000000;
constexpr u32 kBctr = 0x4E800420;
constexpr u32 kMtctr = 0x7C0903A6;  // From r0.
constexpr u32 kMtctrMask = 0xFC1FFFFF;

template <typename... Args>
void Append(std::string& out, fmt::format_string<Args...> format, Args&&... args) {
  fmt::format_to(std::back_inserter(out), format, std::forward<Args>(args)...);
}

void AppendHookDeclaration(std::string& out, const MidAsmHook& hook) {
  Append(out, "extern {} {}(", hook.isConditional() ? "bool" : "void", hook.name);
  std::string_view separator;
  for (const std::string& name : hook.registers) {
    const std::string_view type = HookParameterType(name);
    if (type.empty()) continue;
    Append(out, "{}{}& {}", separator, type, name);
    separator = ", ";
  }
  out += ");\n\n";
}

// Lists the locals in which floating-point operations have their operands and results.
void AppendModeLocals(std::string& out, const LocalsUsage& locals) {
  std::string_view separator;
  const auto append_each = [&](const auto& used, std::string_view name) {
    for (std::size_t i = 0; i < used.size(); ++i) {
      if (!used[i]) continue;
      Append(out, "{}{}{}", separator, name, i);
      separator = ", ";
    }
  };
  out += "\tQEL_MODE_LOCALS(";
  append_each(locals.cr, "cr");
  append_each(locals.f, "f");
  append_each(locals.v, "v");
  out += ");\n";
}

struct Local {
  std::string_view type;
  std::string name;
  bool is_preserved = false;  // By calls.
};

// The guest registers among the locals.
std::vector<Local> RegisterLocals(const LocalsUsage& locals) {
  std::vector<Local> registers;
  if (locals.ctr) registers.emplace_back("PPCRegister", "ctr");
  if (locals.xer) registers.emplace_back("PPCXERRegister", "xer");
  if (locals.reserved) registers.emplace_back("PPCRegister", "reserved");
  const auto add_each = [&](const auto& used, std::string_view type, std::string_view file,
                            auto is_preserved) {
    for (std::size_t i = 0; i < used.size(); ++i) {
      if (used[i]) registers.emplace_back(type, fmt::format("{}{}", file, i), is_preserved(i));
    }
  };
  const auto is_high = [](std::size_t i) { return i >= 14; };
  add_each(locals.cr, "PPCCRRegister", "cr", [](std::size_t i) { return i >= 2 && i <= 4; });
  add_each(locals.r, "PPCRegister", "r", is_high);
  add_each(locals.f, "PPCRegister", "f", is_high);
  add_each(locals.v, "PPCVRegister", "v",
           [](std::size_t i) { return i >= 14 && (i < 32 || i >= 64); });
  return registers;
}

// A piece of the function that is a function of its own looks for the registers in the context,
// where a caller further up may have its own. That caller expects only the preserved ones back, and
// without any, a jump to the piece needs no room on the host's stack: it may be one of a long loop.
void AppendLending(std::string& out, const std::vector<Local>& registers) {
  out += "\tconst auto lend_registers = [&](PPCFunc& piece) __attribute__((always_inline)) {\n";
  for (const Local& local : registers) {
    if (local.is_preserved) Append(out, "\t\tconst auto outer_{0} = ctx.{0};\n", local.name);
    Append(out, "\t\tctx.{0} = {0};\n", local.name);
  }
  out += "\t\tpiece(ctx, base);\n";
  for (const Local& local : registers) {
    Append(out, "\t\t{0} = ctx.{0};\n", local.name);
    if (local.is_preserved) Append(out, "\t\tctx.{0} = outer_{0};\n", local.name);
  }
  out += "\t};\n";
}

void AppendLocals(std::string& out, const BuilderContext& builder) {
  LocalsUsage locals = builder.locals;
  if (builder.lends_registers) {
    // A piece may use registers that this function has only saved.
    const auto add = [](auto& used, const auto& saved) {
      std::ranges::transform(used, saved, used.begin(), std::logical_or());
    };
    add(locals.r, builder.saved.r);
    add(locals.f, builder.saved.f);
    add(locals.v, builder.saved.v);
  }
  const std::vector<Local> registers = RegisterLocals(locals);
  for (const Local& local : registers) Append(out, "\t{} {}{{}};\n", local.type, local.name);
  if (locals.env) out += "\tPPCContext env{};\n";
  if (locals.temp) out += "\tPPCRegister temp{};\n";
  if (locals.vtemp) out += "\tPPCVRegister vTemp{};\n";
  if (locals.ea) out += "\tuint32_t ea{};\n";
  for (std::size_t i = 0; i < locals.s.size(); ++i) {
    if (locals.s[i]) Append(out, "\tPPCRegister s{}{{}};\n", i);
  }
  if (locals.mode) AppendModeLocals(out, locals);
  if (builder.lends_registers) AppendLending(out, registers);
}

// Moves every line but the labels one tab to the right.
std::string Indent(std::string_view text) {
  std::string indented;
  indented.reserve(text.size() + text.size() / 20);
  bool line_start = true;
  for (char c : text) {
    if (line_start && c == '\t') indented += '\t';
    indented += c;
    line_start = c == '\n';
  }
  return indented;
}

template <typename Map>
const typename Map::mapped_type* Find(const Map& map, u32 key) {
  const auto it = map.find(key);
  return it == map.end() ? nullptr : &it->second;
}

// Writes one function. Labels must be known before the first instruction is written, and locals are
// known only after the last one. So a first pass finds the labels, and the declarations are
// inserted before the finished body.
class FunctionEmitter {
 public:
  FunctionEmitter(const FunctionNode& function, const EmitEnvironment& environment)
      : function_(function), environment_(environment), builder_{body_, environment, function} {
    body_.reserve(4096);
  }

  std::string Emit() {
    const SehInfo* seh = std::get_if<SehInfo>(&function_.exception_info);
    if (seh && seh->scopes.empty()) seh = nullptr;
    if (seh) {
      QEL_LOG_TRACE(log::codegen, "Function 0x{:08X} has {} SEH scopes", function_.address,
                    seh->scopes.size());
      if (!environment_.config->generate_exception_handlers) seh = nullptr;
    }

    std::string text;
    for (const Block& block : function_.blocks) CollectLabels(block, text);
    for (const JumpTable& table : function_.jump_tables) AddLabels(table);
    if (function_.address == environment_.config->longjmp_address) {
      // The game may also call it through a pointer.
      builder_.emit_function_call(function_.address);
    } else {
      for (const Block& block : function_.blocks) EmitBlock(block);
      EmitMissingLabels();
    }
    builder_.resolve_floats();
    if (seh) EmitCatch(*seh);

    Append(text, "DEFINE_QEL_FUNC({}) {{\n\tQEL_FUNC_PROLOGUE();\n",
           function_.generatedName(environment_.entry_point));
    AppendLocals(text, builder_);
    if (seh) {
      if (seh->frame_size != 0) text += "\tconst uint32_t entry_r1 = ctx.r1.u32;\n";
      text += "\tSEH_TRY {\n";
      text += Indent(body_ + "\t}\n\n");
    } else {
      text += body_;
      text += "}\n\n";
    }
    return text;
  }

 private:
  // Finds the places that the block's instructions and hooks jump to, and declares the hooks.
  void CollectLabels(const Block& block, std::string& declarations) {
    for (u32 address = block.start; address < block.end(); address += 4) {
      const std::optional<u32> word = environment_.binary_view->readWord(address);
      if (!word) return;
      const DecodedInstruction insn = DecodeInstruction(address, *word);
      if (insn.branch_target && JumpsToLabel(insn)) labels_.insert(*insn.branch_target);
      if (*word == kBctr) {
        DetectJumpTable(address);
        if (const JumpTable* table = GivenJumpTable(address)) AddLabels(*table);
      }
      if (const MidAsmHook* hook = Find(environment_.config->midasm_hooks, address)) {
        AppendHookDeclaration(declarations, *hook);
        labels_.insert(
            {hook->jump_address, hook->jump_address_on_true, hook->jump_address_on_false});
      }
    }
  }

  void AddLabels(const JumpTable& table) {
    labels_.insert(table.targets.begin(), table.targets.end());
  }

  // A branch with the LK bit is a call, unless its target is a label of this function.
  bool JumpsToLabel(const DecodedInstruction& insn) const {
    return !insn.InBranchIdSet() || environment_.graph->classifyBranchTarget(
                                        *insn.branch_target, function_.address,
                                        BranchTarget::kFunction) == BranchTarget::kLabel;
  }

  // Searches for the table of a `bctr` that has none from the configuration or the analysis, as in
  // a function that was not analysed.
  void DetectJumpTable(u32 address) {
    if (environment_.config->switch_tables.contains(address) || function_.findJumpTable(address) ||
        !FollowsMtctr(address)) {
      return;
    }
    std::optional<JumpTable> table =
        FunctionScanner(*environment_.binary_view)
            .detect_jump_table(address, {function_.address, 0xFFFFFFFF});
    if (!table) return;
    QEL_LOG_TRACE(log::codegen, "Late-detected jump table at 0x{:08X} with {} entries", address,
                  table->targets.size());
    detected_jump_tables_.emplace(address, std::move(*table));
  }

  // Whether an `mtctr` precedes the address, with at most two `nop`s in between.
  bool FollowsMtctr(u32 address) const {
    for (u32 distance = 4; distance <= 12; distance += 4) {
      const std::optional<u32> word = environment_.binary_view->readWord(address - distance);
      if (word != kNop) return word && (*word & kMtctrMask) == kMtctr;
    }
    return false;
  }

  // The table that the configuration or the label pass has for the `bctr` at the address.
  const JumpTable* GivenJumpTable(u32 address) const {
    const JumpTable* configured = Find(environment_.config->switch_tables, address);
    return configured ? configured : Find(detected_jump_tables_, address);
  }

  void EmitBlock(const Block& block) {
    if (!environment_.binary_view->translate(block.start)) {
      QEL_LOG_WARN(log::codegen,
                   "Block 0x{:08X} in function 0x{:08X} has no mapped data - skipping", block.start,
                   function_.address);
      return;
    }
    for (u32 address = block.start; address < block.end(); address += 4) {
      const std::optional<u32> word = environment_.binary_view->readWord(address);
      if (!word) return;
      if (labels_.contains(address)) EmitLabel(address);
      EmitInstruction(address, *word);
    }
    EmitFallThrough(block.end());
  }

  // A function may run on into the next one.
  void EmitFallThrough(u32 end) {
    const FunctionNode* next = environment_.graph->getFunction(end);
    if (!next || function_.contains(end)) return;
    const u32 last = environment_.binary_view->readWord(end - 4).value_or(0);
    if (!function_.runsOn(DecodeInstruction(end - 4, last), *environment_.config)) return;
    builder_.emit_call("\t", *next);
    builder_.emit_return();
  }

  void EmitLabel(u32 address) {
    if (!emitted_labels_.insert(address).second) return;
    Append(body_, "loc_{:X}:\n", address);
    builder_.floats.Label(address);
  }

  void EmitInstruction(u32 address, u32 word) {
    builder_.insn = DisassembleInstruction(address, word);
    builder_.address = address;
    builder_.jump_table = word == kBctr ? GivenJumpTable(address) : nullptr;
    const Opcode* opcode = builder_.insn.opcode;
    if (!opcode) {
      Append(body_, "\t// {}\n", builder_.insn.text);
      if (word != 0) {
        QEL_LOG_WARN(log::codegen, "Unable to decode instruction {:X} at {:X}", word, address);
      }
      return;
    }
    Append(body_, "\t// {} {}\n", opcode->name, builder_.insn.text);

    const MidAsmHook* hook = Find(environment_.config->midasm_hooks, address);
    if (hook && !hook->after_instruction) builder_.emit_midasm_hook();
    if (!DispatchInstruction(opcode->id, builder_)) {
      QEL_LOG_WARN(log::codegen, "Unrecognized instruction at 0x{:X}: {}", address, opcode->name);
    }
    if (hook && hook->after_instruction) builder_.emit_midasm_hook();
  }

  // A jump may lead to an address of the function that no block holds. The program ends there, not
  // here: the rest of the function may be all that it ever runs.
  void EmitMissingLabels() {
    std::set<u32> missing(builder_.goto_targets.begin(), builder_.goto_targets.end());
    std::erase_if(missing, [&](u32 target) { return emitted_labels_.contains(target); });
    if (missing.empty()) return;
    builder_.emit_return();
    for (u32 target : missing) {
      Append(
          body_,
          "loc_{0:X}:\n\tQEL_FATAL(\"Jump to 0x{0:08X}, which no block of sub_{1:08X} holds\");\n",
          target, function_.address);
    }
  }

  // What runs when the guest raises an exception: the termination handlers, the inner ones first.
  void EmitCatch(const SehInfo& seh) {
    Append(body_,
           "\t\t}} SEH_CATCH_ALL {{\n"
           "\t\t\tQELLOG_WARN(\"SEH exception caught in sub_{:08X}\");\n",
           function_.address);
    if (seh.frame_size != 0) {
      // A callee may have changed r31, and after a fault the context may lack the latest r1 and
      // r31.
      Append(body_,
             "\t\t\t{0}.u64 = entry_r1 - {1};\n"
             "\t\t\tif (ctx.r1.u32 > {0}.u32) ctx.r1.u64 = {0}.u64;\n",
             builder_.gpr(31), seh.frame_size);
      Append(body_, "\t\t\t{}.s64 = {}.s64 + {};  // Establisher frame pointer\n", builder_.gpr(12),
             builder_.gpr(31), seh.frame_size);
    }
    for (const SehScope& scope : std::views::reverse(seh.scopes)) {
      if (scope.filter != 0 || scope.target == 0) continue;
      if (const FunctionNode* handler = environment_.graph->getFunction(scope.target)) {
        builder_.emit_call("\t\t\t", *handler);
      } else {
        Append(body_, "\t\t\tQEL_FATAL(\"Unresolved exception handler 0x{:08X}\");\n",
               scope.target);
      }
    }
    if (const FunctionNode* restore = environment_.graph->getFunction(seh.restore_helper)) {
      builder_.emit_call("\t\t\t", *restore);
    }
    body_ += "\t\t\tSEH_RETHROW;\n\t\t} SEH_END\n";
  }

  const FunctionNode& function_;
  const EmitEnvironment& environment_;
  std::string body_;
  BuilderContext builder_;
  std::set<u32> labels_;
  std::set<u32> emitted_labels_;
  std::map<u32, JumpTable> detected_jump_tables_;
};

}  // namespace

std::string FunctionNode::generatedName(u32 entry_point) const {
  if (address == entry_point) return "xstart";
  if (!given_name.empty()) return given_name;
  return name.empty() ? fmt::format("sub_{:08X}", address) : name;
}

std::string FunctionNode::emitCpp(const EmitEnvironment& environment) const {
  if (authority == FunctionAuthority::import) return "";
  if (blocks.empty()) {
    QEL_LOG_WARN(log::codegen, "Function 0x{:08X} has no blocks - generating stub", address);
    return fmt::format(
        "// STUB: Function at 0x{:08X} has no discovered code blocks\n"
        "DEFINE_QEL_FUNC({}) {{\n"
        "\tQEL_FUNC_PROLOGUE();\n"
        "}}\n\n",
        address, generatedName(environment.entry_point));
  }
  return FunctionEmitter(*this, environment).Emit();
}

}  // namespace qel::codegen
