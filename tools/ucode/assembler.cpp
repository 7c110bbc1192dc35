/*
 * Assembles a whole shader text line by line. Control-flow lines and instructions go into two
 * separate lists, and an exec refers to its instructions by start index, count and sequence bits.
 * A vector operation stays open after its line, since the next one may begin with "+" and add a
 * scalar half; another statement or the end of the text closes it. Link runs last, when the sizes
 * are known: it resolves labels, moves the exec addresses and packs the control flow in front of
 * the instructions. Errors travel as SyntaxError, and the outer function adds the current line
 * number.
 */
#include "ucode/assembler.h"

#include <ranges>
#include <utility>

#include "ucode/alu_assembler.h"
#include "ucode/fetch_assembler.h"

namespace qel::ucode_tool {
namespace {

using namespace graphics;
using namespace graphics::ucode;

// The widths of an exec's address and of a branch target.
constexpr u32 kInstructionAddressLimit = 1 << 12;
constexpr u32 kTargetLimit = 1 << 13;

std::string RemoveBlockComments(std::string line) {
  for (std::size_t start; (start = line.find("/*")) < line.find("//");) {
    const std::size_t end = line.find("*/", start + 2);
    if (end == std::string::npos) throw SyntaxError("a /* comment must end on its line");
    line.replace(start, end + 2 - start, " ");
  }
  return line;
}

// "b3" requires constant 3 to be true and "!b3" requires it to be false.
void ReadBoolCondition(LineReader& reader, ControlFlowInstruction& cf) {
  cf.condition = !reader.Accept("!");
  cf.bool_constant = reader.Index("b", xenos::kBoolConstantCount);
}

void RefusePredicate(Predicate predicate, std::string_view name) {
  if (predicate.is_predicated) throw SyntaxError("{} cannot be predicated", name);
}

class ProgramAssembler {
 public:
  explicit ProgramAssembler(xenos::ShaderType stage) : stage_(stage) {}

  // Throws SyntaxError, which is about line_number().
  std::vector<u32> Assemble(std::string_view text);
  u32 line_number() const { return line_number_; }

 private:
  struct ControlFlow {
    // Until Link, an exec's address counts from the first ALU or fetch instruction.
    ControlFlowInstruction cf;
    // Kept as a name until Link, because a branch may refer to a label further down. Stays empty
    // for instructions without a target.
    std::string target;
    u32 line_number;
  };

  void ReadLine(LineReader& reader, std::string_view comment);
  bool ReadControlFlow(std::string_view name, Predicate predicate, LineReader& reader,
                       std::string_view comment);
  ControlFlowInstruction ReadExec(std::string_view name, Predicate predicate, LineReader& reader,
                                  bool is_predicate_clean) const;
  void ReadInstruction(std::string_view name, Predicate predicate, LineReader& reader);
  void ReadPairedScalarHalf(LineReader& reader);
  void FinishOpenAlu();
  void AddInstruction(const InstructionWords& words, bool is_fetch);
  u32 ResolveLabel(const std::string& name) const;
  std::vector<u32> Link();

  xenos::ShaderType stage_;
  u32 line_number_ = 0;
  std::vector<ControlFlow> control_flow_;
  std::vector<InstructionWords> instructions_;
  // Maps a label to the index of the control-flow instruction that comes after it.
  std::map<std::string, u32> labels_;
  // The last instruction while a "+" line may still complete it.
  std::optional<AluAssembler> open_alu_;
  // The line to blame if encoding the open instruction fails, which happens while a later line is
  // being read.
  u32 open_alu_line_number_ = 0;
  // True from an exec until the next label or other control-flow instruction; instructions are
  // accepted only in this state.
  bool in_exec_ = false;
  // Set by a serialize line and consumed by the next AddInstruction.
  bool serialize_next_ = false;
};

std::vector<u32> ProgramAssembler::Assemble(std::string_view text) {
  for (const auto& raw_line : std::views::split(text, '\n')) {
    // Counted before anything can throw, so that an unclosed comment is reported on its own line.
    ++line_number_;
    const std::string storage = RemoveBlockComments({raw_line.begin(), raw_line.end()});
    const std::string_view line = storage;
    const std::size_t comment = std::min(line.find("//"), line.size());
    LineReader reader(line.substr(0, comment));
    // Blank and comment-only lines never reach ReadLine, so they may stand between a vector
    // operation and its "+" line, or between serialize and its instruction.
    if (reader.AtEnd()) continue;
    ReadLine(reader, line.substr(comment));
    reader.ExpectEnd();
  }
  // The last instruction has no following line that would close it.
  FinishOpenAlu();
  if (serialize_next_) throw SyntaxError("serialize must be followed by an instruction");
  return Link();
}

void ProgramAssembler::ReadLine(LineReader& reader, std::string_view comment) {
  // Must come before FinishOpenAlu, which would encode the vector operation without its second
  // half.
  if (reader.Accept("+")) return ReadPairedScalarHalf(reader);
  FinishOpenAlu();

  const Predicate predicate = reader.ReadPredicate();
  const std::string_view name = reader.Word();
  if (name == "serialize") {
    RefusePredicate(predicate, name);
    serialize_next_ = true;
    return;
  }
  if (name == "label") {
    RefusePredicate(predicate, name);
    const std::string label(reader.Word());
    if (!labels_.emplace(label, control_flow_.size()).second) {
      throw SyntaxError("label {} is defined twice", label);
    }
    // A label names a control-flow index and cannot point into the middle of an exec, so
    // instructions after it need a new exec.
    in_exec_ = false;
  } else if (!ReadControlFlow(name, predicate, reader, comment)) {
    ReadInstruction(name, predicate, reader);
  }
  // AddInstruction clears the flag, so it is still set here only if a label or a control-flow line
  // followed the serialize.
  if (serialize_next_) throw SyntaxError("serialize must be followed by an instruction");
}

// Returns false, with nothing stored, when the name is not a control-flow instruction; the caller
// then reads the line as an ALU or fetch instruction.
bool ProgramAssembler::ReadControlFlow(std::string_view name, Predicate predicate,
                                       LineReader& reader, std::string_view comment) {
  ControlFlow entry{.line_number = line_number_};
  ControlFlowInstruction& cf = entry.cf;
  bool can_be_predicated = false;
  if (name == "exec" || name == "exece" || name == "cexec" || name == "cexece") {
    // This setting is read from the line's trailing comment, so here a comment does change the
    // output. Without the note the predicate counts as clean.
    cf = ReadExec(name, predicate, reader, !comment.contains("PredicateClean=false"));
    can_be_predicated = !name.starts_with('c');
  } else if (name == "loop" || name == "endloop") {
    cf.opcode = name == "loop" ? ControlFlowOpcode::kLoopStart : ControlFlowOpcode::kLoopEnd;
    cf.loop.constant = reader.Index("i", xenos::kLoopConstantCount);
    cf.loop.is_predicated_break = predicate.is_predicated;
    can_be_predicated = name == "endloop";
    reader.Expect(",");
    entry.target = reader.Word();
    Options options(reader);
    if (name == "loop") cf.loop.is_repeat = options.Flag("Repeat");
    options.ExpectEnd();
  } else if (name == "call" || name == "ccall" || name == "jmp" || name == "cjmp") {
    cf.opcode = name.ends_with("jmp") ? ControlFlowOpcode::kCondJump : ControlFlowOpcode::kCondCall;
    can_be_predicated = name == "call" || name == "jmp";
    if (can_be_predicated) {
      cf.branch.is_predicated = predicate.is_predicated;
      // A plain jmp is unconditional and a predicated one tests the predicate. The cjmp and ccall
      // forms set neither flag and test a bool constant.
      cf.branch.is_unconditional = !predicate.is_predicated;
    } else {
      ReadBoolCondition(reader, cf);
      reader.Expect(",");
    }
    entry.target = reader.Word();
  } else if (name == "alloc") {
    cf.opcode = ControlFlowOpcode::kAlloc;
    if (reader.Accept("position")) {
      cf.alloc.type = AllocType::kPosition;
    } else if (reader.Accept(stage_ == xenos::ShaderType::kVertex ? "interpolators" : "colors")) {
      cf.alloc.type = AllocType::kInterpolatorsOrColors;
    } else if (reader.Accept("export")) {
      cf.alloc.type = AllocType::kMemory;
      reader.Expect("=");
      cf.alloc.size = reader.Index("", 8);
    }
  } else if (name == "ret") {
    cf.opcode = ControlFlowOpcode::kReturn;
  } else if (name != "cnop") {
    return false;
  }
  if (!can_be_predicated) RefusePredicate(predicate, name);
  // Copied only for a predicated line, since otherwise it would overwrite the condition that
  // ReadBoolCondition stored for the c forms.
  if (predicate.is_predicated) cf.condition = predicate.condition;
  in_exec_ = IsExec(cf.opcode);
  control_flow_.push_back(std::move(entry));
  return true;
}

ControlFlowInstruction ProgramAssembler::ReadExec(std::string_view name, Predicate predicate,
                                                  LineReader& reader,
                                                  bool is_predicate_clean) const {
  using enum ControlFlowOpcode;
  // "exec" and "cexec" end in 'c', so a final 'e' marks the variants that end the program.
  const bool is_end = name.ends_with('e');
  ControlFlowInstruction cf;
  if (name.starts_with('c')) {
    // With a bool condition, a clean predicate is part of the opcode; the other forms carry it in
    // a field.
    cf.opcode = is_predicate_clean ? (is_end ? kCondExecPredCleanEnd : kCondExecPredClean)
                                   : (is_end ? kCondExecEnd : kCondExec);
    ReadBoolCondition(reader, cf);
  } else {
    cf.opcode = predicate.is_predicated ? (is_end ? kCondExecPredEnd : kCondExecPred)
                                        : (is_end ? kExecEnd : kExec);
    cf.exec.is_predicate_clean = is_predicate_clean;
  }
  cf.exec.address = static_cast<u32>(instructions_.size());
  Options options(reader);
  cf.exec.is_yield = options.Flag("Yield");
  options.ExpectEnd();
  return cf;
}

// Tries fetches, then vector operations, then scalar ones. A scalar operation or nop is encoded at
// once, so a "+" line cannot follow it.
void ProgramAssembler::ReadInstruction(std::string_view name, Predicate predicate,
                                       LineReader& reader) {
  if (const auto words = AssembleFetch(name, predicate, reader)) {
    return AddInstruction(*words, true);
  }
  AluAssembler alu(stage_, predicate);
  if (alu.ReadVectorHalf(name, reader)) {
    open_alu_ = alu;
    open_alu_line_number_ = line_number_;
    // Reserves the slot with empty words, so that the exec's count and sequence bits are right
    // before the encoding is known. FinishOpenAlu replaces the words.
    AddInstruction({}, false);
  } else if (name == "nop" || alu.ReadScalarHalf(name, reader)) {
    AddInstruction(alu.Encode(), false);
  } else {
    throw SyntaxError("there is no instruction '{}'", name);
  }
}

void ProgramAssembler::ReadPairedScalarHalf(LineReader& reader) {
  if (!open_alu_) throw SyntaxError("'+' must follow a vector operation");
  const Predicate predicate = reader.ReadPredicate();
  // The second line may leave the predicate out, but if it has one it must be the same.
  if (predicate.is_predicated && predicate != open_alu_->predicate()) {
    throw SyntaxError("both halves of an instruction share one predicate");
  }
  const std::string_view name = reader.Word();
  if (!open_alu_->ReadScalarHalf(name, reader))
    throw SyntaxError("'{}' is not a scalar operation", name);
  open_alu_line_number_ = line_number_;
  FinishOpenAlu();
}

void ProgramAssembler::FinishOpenAlu() {
  if (!open_alu_) return;
  // Encode may throw, and the error has to name the line of the open instruction. In that case the
  // number is deliberately not put back, because the outer function reads it after the throw.
  const u32 current_line_number = std::exchange(line_number_, open_alu_line_number_);
  // The reserved slot is still the last one, since the instruction is closed before another can be
  // added.
  instructions_.back() = open_alu_->Encode();
  open_alu_.reset();
  line_number_ = current_line_number;
}

void ProgramAssembler::AddInstruction(const InstructionWords& words, bool is_fetch) {
  if (!in_exec_) throw SyntaxError("an instruction must follow an exec");
  auto& exec = control_flow_.back().cf.exec;
  // Bit 0 marks a fetch and bit 1 a serialized instruction. A serialized fetch as third
  // instruction of an exec adds 3 << 4 = 0x30 to the sequence.
  const u32 sequence_bits = is_fetch | std::exchange(serialize_next_, false) << 1;
  // The sequence field covers the first kExecSequenceLength instructions. Beyond that an
  // instruction fits only if its bits are zero, which means an ALU instruction without serialize,
  // up to the larger limit.
  if (exec.count >= (sequence_bits ? kExecSequenceLength : kMaxExecInstructionCount)) {
    throw SyntaxError("this exec is full; start another one");
  }
  exec.sequence |= sequence_bits << (2 * exec.count);
  ++exec.count;
  instructions_.push_back(words);
}

u32 ProgramAssembler::ResolveLabel(const std::string& name) const {
  if (const auto label = labels_.find(name); label != labels_.end()) return label->second;
  // The disassembly has no label line for a target beyond the last control-flow instruction.
  const auto index = name.starts_with('L') ? ParseNumber<u32>(name.substr(1)) : std::nullopt;
  // With 10 control-flow instructions, "L12" stands for index 12 without a label line, while "L4"
  // has to be defined.
  if (index && *index >= control_flow_.size() && *index < kTargetLimit) return *index;
  throw SyntaxError("label {} is not defined", name);
}

std::vector<u32> ProgramAssembler::Link() {
  // Control-flow instructions are stored in pairs, so an odd count is filled up with an empty one.
  if (control_flow_.size() % 2) control_flow_.emplace_back();
  const u32 pair_count = static_cast<u32>(control_flow_.size() / 2);
  if (pair_count + instructions_.size() >= kInstructionAddressLimit) {
    throw SyntaxError("the program is too long");
  }
  for (auto& [cf, target, line_number] : control_flow_) {
    // An undefined label is then reported on the line of the branch that uses it.
    line_number_ = line_number;
    // A pair takes three dwords, as much room as one instruction, so the instructions begin
    // pair_count slots into the program.
    if (IsExec(cf.opcode)) cf.exec.address += pair_count;
    if (HasTarget(cf.opcode)) cf.target_address = ResolveLabel(target);
  }

  std::vector<u32> dwords;
  for (u32 pair = 0; pair < pair_count; ++pair) {
    // Two 48-bit values share three dwords, and the middle one holds the top of the first and the
    // bottom of the second. 0x111122223333 and 0x444455556666 become 0x22223333, 0x66661111 and
    // 0x44445555.
    const u64 first = control_flow_[2 * pair].cf.value;
    const u64 second = control_flow_[2 * pair + 1].cf.value;
    dwords.insert(dwords.end(),
                  {static_cast<u32>(first), static_cast<u32>(first >> 32 | second << 16),
                   static_cast<u32>(second >> 16)});
  }
  for (const InstructionWords& words : instructions_) {
    dwords.insert(dwords.end(), words.begin(), words.end());
  }
  return dwords;
}

}  // namespace

std::expected<std::vector<u32>, std::string> Assemble(std::string_view text,
                                                      xenos::ShaderType stage) {
  // Lives outside the try block so that the handler can still ask it for the line number.
  ProgramAssembler assembler(stage);
  try {
    return assembler.Assemble(text);
  } catch (const SyntaxError& error) {
    return std::unexpected(fmt::format("line {}: {}", assembler.line_number(), error.what()));
  }
}

}  // namespace qel::ucode_tool
