// A generated shader loads eight working registers, changes them with random statements, and
// exports them as o0 to o7. Statements may also export to o8 to o10; o11 gets the final ps and p0.
// Results that are only approximate go straight to o12 to o15 and are never read again.

#include "ucode/random_shader.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <set>
#include <utility>
#include <vector>

#include "graphics/pipeline/shader/ucode.h"
#include "ucode/comparison.h"
#include "ucode/random.h"
#include "ucode/shader_inputs.h"

namespace qel::ucode_tool {
namespace {

using namespace graphics;
using namespace graphics::ucode;
using StreamKind = ShaderInputs::StreamKind;

constexpr u32 kWorkingRegisterCount = 8;
constexpr u32 kMaxLoopDepth = 4;

// What an opcode's first operand must be kept to.
enum class Domain { kAny, kNoNaN, kNoNaNOrMixedZeros, kSmall };

Domain GetDomain(AluVectorOpcode opcode) {
  using enum AluVectorOpcode;
  // With NaN kept out, max() leaves -infinity in its place, so comparisons in this opcode have an
  // order to work with.
  if (opcode == kCube) return Domain::kNoNaN;
  if (opcode == kMax4) return Domain::kNoNaNOrMixedZeros;
  // kMaxA also loads a0. Keeping its operand between -8 and 8 is what lets Constant() add a0 to an
  // index without leaving the constants.
  return opcode == kMaxA ? Domain::kSmall : Domain::kAny;
}

Domain GetDomain(AluScalarOpcode opcode) {
  using enum AluScalarOpcode;
  if (opcode == kSetpGt || opcode == kSetpGe || opcode == kSetpPop) return Domain::kNoNaN;
  // kMaxAs and kMaxAsf load a0 too, so they need the same limit as kMaxA. Sine and cosine are kept
  // to small arguments as well.
  const bool is_small = opcode == kMaxAs || opcode == kMaxAsf || opcode == kSin || opcode == kCos;
  return is_small ? Domain::kSmall : Domain::kAny;
}

Tolerance GetTolerance(AluScalarOpcode opcode) {
  using enum AluScalarOpcode;
  // Logarithms near 1 and sines near a multiple of pi come close to zero, where a tiny absolute
  // error is a huge relative one. These opcodes therefore must be caught before the range test
  // below.
  if (opcode == kLog || opcode == kLogc || opcode == kSin || opcode == kCos) {
    return Tolerance::kAbsolute;
  }
  // The range test depends on the order of the enumerators: whatever lies from kExp to kRsq counts
  // as approximate unless it was returned above.
  const bool is_approximate = (opcode >= kExp && opcode <= kRsq) || opcode == kSqrt;
  return is_approximate ? Tolerance::kRelative : Tolerance::kExact;
}

// Operations whose result can have the wrong sign of zero when lavapipe knows at compile time that
// an operand is zero: it folds them although the module asks for exact arithmetic.
bool IsFoldedWithZero(AluVectorOpcode opcode) {
  using enum AluVectorOpcode;
  return std::ranges::count(std::array{kAdd, kMad, kDp4, kDp3, kDp2Add, kMax, kMin, kMaxA}, opcode);
}

bool IsFoldedWithZero(AluScalarOpcode opcode) {
  using enum AluScalarOpcode;
  return std::ranges::count(std::array{kAdds, kAddsPrev, kSubs, kSubsPrev, kAddsc0, kAddsc1,
                                       kSubsc0, kSubsc1, kMaxs, kMins, kMaxAs, kMaxAsf},
                            opcode);
}

StreamKind GetStreamKind(const VertexFormatInfo& format) {
  // Only the width of the first component tells half floats from full floats, and the result
  // selects the streams that a fetch may read.
  if (!format.is_float) return StreamKind::kIntegers;
  return format.component_bits[0] == 16 ? StreamKind::kHalfFloats : StreamKind::kFloats;
}

// Writes the shader as text, from top to bottom. The Make functions draw instructions and return
// them as a group, AddGroup() places a group in an exec, and AddControlFlow() closes that exec.
// Since each choice comes from random_, adding or moving a draw changes the rest of the shader for
// a given seed.
class Generator {
 public:
  explicit Generator(u64 seed) : random_(seed) {}

  std::string Generate();

 private:
  // Instructions that must run together, and therefore share an exec.
  using Group = std::vector<std::string>;

  // What the constants of one instruction must agree on.
  struct ConstantModes {
    bool is_absolute_value = false;
    const char* index_register = nullptr;
    // Constant() uses this flag for the operand at hand and then replaces it with
    // are_later_relative. The first constant of an instruction thus has a choice of its own, and
    // the later ones share another.
    bool is_next_relative = false;
    bool are_later_relative = false;
  };

  void AddBlock(u32 statement_count);
  void AddLoop();
  void AddJump();
  void AddControlFlow(const std::string& line);
  // A group must fit into one exec. With may_be_conditional false, a new exec has neither a bool
  // condition nor a predicate, but a group that still fits joins the open exec, whatever its
  // condition. Callers that need unconditional execution set exec_room_ to 0 first.
  void AddGroup(const Group& group, bool may_be_conditional = true);

  void HideKnownZeros(bool also_in_ps);

  Group MakeAluGroup();
  Group MakeApproximateGroup();
  Group MakeFetchGroup();
  std::string MakeFetchOptions(const VertexFormatInfo& format, bool is_normalized, i32 min_offset);
  std::string MakeVectorOperands(AluVectorOpcode opcode, Group& group);
  std::string MakeScalarOperands(AluScalarOpcode opcode, Group& group);
  std::pair<std::string, std::string> MakeExportResults(bool has_scalar_half);
  std::string Restrict(Domain domain, u32 scratch, Group& group);

  AluScalarOpcode PickScalarOpcode(bool is_approximate);
  void PickConstantModes();
  std::string WorkingRegister(bool may_be_relative, bool is_absolute_value = false);
  std::string Constant();
  std::string Operand(u32 component_count);
  std::string Components(u32 count, std::string_view names = "xyzw");
  std::string WriteMask();
  std::string ApproximateExport(Tolerance tolerance);
  std::string BoolCondition();
  const char* Predicate(u32 chance);
  const char* Sign() { return random_.Percent(25) ? "-" : ""; }
  const char* Clamp() { return random_.Percent(12) ? "_sat" : ""; }
  // Scratch registers follow directly after the working ones: with a base of 45, the working
  // registers are r45 to r52 and scratch 0 is r53. Number 0 serves vector operands and normalized
  // fetches, number 1 scalar operands and fetch indices.
  std::string Scratch(u32 number) const {
    return fmt::format("r{}", first_register_ + kWorkingRegisterCount + number);
  }

  // Must stay ahead of the constants below, whose initializers draw from it: members are
  // initialized in the order of their declaration.
  Random random_;
  // r0 keeps the vertex index. The high bases exercise all bits of a register number.
  const u32 first_register_ = random_.Pick<u32>({1, 1, 22, 45});
  // Either changes how the whole shader is translated, so many shaders should go without.
  const bool has_relative_registers_ = random_.Percent(30);
  const bool has_relative_constants_ = random_.Percent(50);

  std::string text_;
  // Instructions that still fit into the open exec. Zero means that none is open and makes
  // AddGroup() start one.
  u32 exec_room_ = 0;
  u32 loop_depth_ = 0;
  u32 label_count_ = 0;
  // Shared by all nesting levels, so it bounds the whole shader however blocks are nested.
  u32 statements_left_ = 16;
  ConstantModes constant_modes_;
  std::set<std::string> registers_read_;  // by the ALU instruction being made
};

std::string Generator::Generate() {
  // vf0 to vf3 hold floats, one stream for each endian mode. A stride of 8 words gives every
  // vertex two vectors, at offsets 0 and 4, for the first two working registers.
  const u32 stream = random_.Below(4);
  for (u32 i = 0; i < kWorkingRegisterCount; ++i) {
    const u32 target = first_register_ + i;
    if (i == 0) {
      AddGroup(
          {fmt::format("vfetch_full r{}, r0.x, vf{}, DataFormat=FMT_32_32_32_32_FLOAT, Stride=8",
                       target, stream)},
          false);
    } else if (i == 1) {
      // The mini fetch takes its stream and index from the full fetch before it, so this must
      // directly follow the first register's load.
      AddGroup({fmt::format("vfetch_mini r{}, DataFormat=FMT_32_32_32_32_FLOAT, Offset=4", target)},
               false);
    } else {
      // A choice between a fetched value and a constant costs the driver less than another fetch.
      const std::string selector = Components(4);
      // Drawn in a statement of its own, like the selector: C++ leaves the order in which
      // arguments are evaluated open, so two draws within one call could swap.
      const std::string value = Components(4);
      // Selector and value come from different fetched registers, in turn: register 2 tests the
      // first and may copy the second, register 3 does the reverse. The constant starts at c2
      // because c0 and c1 are the same for every seed.
      AddGroup({fmt::format("cndgt r{}, r{}.{}, r{}.{}, c{}", target, first_register_ + i % 2,
                            selector, first_register_ + 1 - i % 2, value, random_.Between(2, 255))},
               false);
    }
  }

  while (statements_left_) AddBlock(statements_left_);

  // The last exec may have a condition, and exports that joined it could be skipped.
  exec_room_ = 0;
  for (u32 i = 0; i < kWorkingRegisterCount; ++i) {
    AddGroup({fmt::format("max o{0}, r{1}, r{1}", i, first_register_ + i)}, false);
  }
  // `retain_prev` brings out ps, and the predicated `max` writes 1 to o11.y only if p0 is set,
  // which makes the predicate visible in a comparison.
  return text_ + "exece\n  retain_prev o11.x\n  (p0) max o11._1, r0, r0\n";
}

// Ends at its own count or when the shared budget runs out, whichever comes first. Loops and jumps
// call it again for their bodies, and a body may stay empty if its loop or jump took the last
// statement.
void Generator::AddBlock(u32 statement_count) {
  for (; statement_count && statements_left_; --statement_count) {
    // Counted before the statement is made, because a nested block may use up all that is left,
    // and a later decrement would then wrap below zero.
    --statements_left_;
    // Outside loops, of 100 statements about 8 are loops, 64 ALU groups, 10 approximate groups, 10
    // fetches and 8 jumps. Inside, loops take 25 and ALU groups 47. At the greatest depth, the
    // loops' share falls to ALU groups, which then take 72.
    const u32 kind = random_.Below(100);
    // Loops are likelier inside loops, so that all four levels occur.
    if (kind < (loop_depth_ ? 25 : 8) && loop_depth_ < kMaxLoopDepth) {
      AddLoop();
    } else if (kind < 72) {
      AddGroup(MakeAluGroup());
    } else if (kind < 82) {
      AddGroup(MakeApproximateGroup());
    } else if (kind < 92) {
      AddGroup(MakeFetchGroup());
    } else {
      AddJump();
    }
  }
}

void Generator::AddLoop() {
  // Taken before the body is made, since nested loops and jumps draw labels from the same counter.
  const u32 label = label_count_++;
  const u32 constant = random_.Below(xenos::kLoopConstantCount);
  AddControlFlow(fmt::format("loop i{0}, after{1}\nlabel body{1}", constant, label));
  ++loop_depth_;
  AddBlock(random_.Between(1, 4));
  --loop_depth_;
  AddControlFlow(
      fmt::format("{0}endloop i{1}, body{2}\nlabel after{2}", Predicate(30), constant, label));
}

// Jumps only go forward, past a block that closes its own loops, so they can neither repeat code
// nor enter or leave a loop. About one in ten (0.65 * 0.15) has no condition and always skips its
// block.
void Generator::AddJump() {
  const u32 label = label_count_++;
  AddControlFlow(random_.Percent(35) ? fmt::format("cjmp {}, after{}", BoolCondition(), label)
                                     : fmt::format("{}jmp after{}", Predicate(85), label));
  AddBlock(random_.Between(1, 2));
  AddControlFlow(fmt::format("label after{}", label));
}

void Generator::AddControlFlow(const std::string& line) {
  text_ += line + "\n";
  // Instructions must directly follow their exec, so after any other control flow line or label
  // the next group needs a new one.
  exec_room_ = 0;
}

void Generator::AddGroup(const Group& group, bool may_be_conditional) {
  // Even a group that fits starts a new exec in 30 of 100 cases, which varies the lengths and
  // conditions of execs.
  if (group.size() > exec_room_ || (may_be_conditional && random_.Percent(30))) {
    // Below 12 gives a bool condition, 12 to 29 a predicate, and the rest a plain exec. The value
    // 100 always ends up as plain.
    const u32 kind = may_be_conditional ? random_.Below(100) : 100;
    // An early end hides the working registers, so it is rare.
    const char* end = kind < 30 && random_.Percent(5) ? "e" : "";
    if (kind < 12) {
      AddControlFlow(fmt::format("cexec{} {}", end, BoolCondition()));
    } else {
      // A chance of 100 always yields one of the two predicates, and 0 never does.
      AddControlFlow(fmt::format("{}exec{}", Predicate(kind < 30 ? 100 : 0), end));
    }
    // Has to come after AddControlFlow(), which sets the room to zero.
    exec_room_ = kExecSequenceLength;
  }
  for (const std::string& instruction : group) text_ += "  " + instruction + "\n";
  // Would wrap for a group longer than an exec. The longest groups made here have five entries,
  // such as two restricting instructions for each half of an ALU instruction and then the
  // instruction itself.
  exec_room_ -= static_cast<u32>(group.size());
}

// Passes the registers through a selection that changes nothing but that the driver cannot see
// through.
void Generator::HideKnownZeros(bool also_in_ps) {
  Group group;
  for (const std::string& name : registers_read_) {
    // `cndeq` picks its third operand when the first is not zero. As c0.w holds 4, the register
    // always gets its own value back, but the driver sees only an unknown constant.
    group.push_back(fmt::format("cndeq {0}, {1}, {1}, {0}", name, ShaderInputs::kFour));
  }
  // Adds zero to ps, which hides its value in the same way. The empty mask leaves r0 with the
  // vertex index.
  if (also_in_ps) group.push_back(fmt::format("adds_prev r0._, {}", ShaderInputs::kZero));
  if (group.empty()) return;
  exec_room_ = 0;  // The current exec may have a condition that is known to be false.
  AddGroup(group, false);
}

Generator::Group Generator::MakeAluGroup() {
  Group group;
  PickConstantModes();
  // Relies on kMaxA being the last vector opcode.
  const auto vector = static_cast<AluVectorOpcode>(random_.Between(0, u32(AluVectorOpcode::kMaxA)));
  const AluVectorOpcodeInfo& vector_info = GetAluVectorOpcodeInfo(vector);
  const AluScalarOpcode scalar = PickScalarOpcode(false);
  const AluScalarOpcodeInfo& scalar_info = GetAluScalarOpcodeInfo(scalar);
  const bool has_vector = random_.Percent(80);
  // The scalar half has no operand of its own next to three vector operands.
  const bool has_scalar =
      !has_vector ||
      (random_.Percent(70) && (vector_info.operand_count() < 3 || !scalar_info.operand_count));

  std::pair<std::string, std::string> results;
  if (has_vector && random_.Percent(15)) {
    // Both halves export to the same register here, so their masks have to be made together.
    results = MakeExportResults(has_scalar);
  } else {
    for (std::string* result : {&results.first, &results.second}) {
      *result = WorkingRegister(true);
      *result += WriteMask();
    }
  }

  // WorkingRegister() also recorded the destinations. Forgetting them leaves only the operands for
  // HideKnownZeros().
  registers_read_.clear();
  std::string line = Predicate(20);
  if (has_vector) {
    line += fmt::format("{}{} {}", vector_info.name, Clamp(), results.first);
    line += MakeVectorOperands(vector, group);
  }
  if (has_scalar) {
    // The scalar half is appended to the same string, so that AddGroup() counts the pair as one
    // instruction and the predicate in front covers both halves.
    line += fmt::format("{}{}{} {}", has_vector ? "\n  + " : "", scalar_info.name, Clamp(),
                        results.second);
    line += MakeScalarOperands(scalar, group);
  }
  if ((has_vector && IsFoldedWithZero(vector)) || (has_scalar && IsFoldedWithZero(scalar))) {
    // Goes into the text at once, while this group is only returned. The selection therefore runs
    // before the instructions from Restrict(), which read the same registers.
    HideKnownZeros(scalar == AluScalarOpcode::kAddsPrev || scalar == AluScalarOpcode::kSubsPrev);
  }
  group.push_back(line);
  return group;
}

// The operation and the replacement of ps share a group and have no predicate of their own, so no
// condition can run the first without the second.
Generator::Group Generator::MakeApproximateGroup() {
  Group group;
  PickConstantModes();
  const AluScalarOpcode opcode = PickScalarOpcode(true);
  std::string line = fmt::format("{}{} ", GetAluScalarOpcodeInfo(opcode).name, Clamp());
  line += ApproximateExport(GetTolerance(opcode));
  line += "." + Components(1);
  // Any restricting instructions enter the group here, ahead of the line that reads their result.
  line += MakeScalarOperands(opcode, group);
  group.push_back(line);
  // Replaces the approximate ps.
  group.push_back(fmt::format("maxs r0._, c2.{}", Components(2)));
  return group;
}

Generator::Group Generator::MakeFetchGroup() {
  const std::span<const VertexFormatInfo> formats = GetVertexFormatInfos();
  const VertexFormatInfo* format = &formats[random_.Below(formats.size())];
  const StreamKind kind = GetStreamKind(*format);
  const bool is_normalized = kind == StreamKind::kIntegers && random_.Percent(50);
  // Zero is allowed and makes all indices read the same place.
  const u32 stride = random_.Below(9);

  Group group;
  std::string index = "r0.x";
  i32 min_offset = 0;
  if (random_.Percent(30)) {
    const std::string scratch = Scratch(1);
    group = {
        fmt::format("max {}, {}, {}", scratch, WorkingRegister(true, true), ShaderInputs::kFour),
        fmt::format("min {0}, {0}, {1}", scratch, ShaderInputs::kEight)};
    // The index now lies between 4 and 8, even if the register held NaN, for which `max` returns
    // the 4.
    index = scratch + "." + Components(1);
    // With an index of at least 4 and a stride of at least 1, the address 4 * 1 - 4 = 0 is still
    // inside the stream. A vertex index can be 0, and a stride of 0 cancels the index, so both
    // need offsets from 0 up. At the other end, vertex 63 reads at most word 63 * 8 + 8 + 3 = 515
    // of 1024.
    if (stride) min_offset = -4;
  }
  const auto destination = [&] {
    // Normalized values are approximate and must not reach a working register, so they wait in
    // scratch 0 for their export below.
    const std::string name = is_normalized ? Scratch(0) : WorkingRegister(true);
    return name + "." + Components(4, "xyzwxyzw01_");
  };

  // A mini fetch may only run if its full fetch did, so both have the same predicate.
  const char* predicate = Predicate(15);
  std::string line = fmt::format("{}vfetch_full {}, {}", predicate, destination(), index);
  // Follows the stream layout of ShaderInputs: integers (2) with endian mode 3 are vf11.
  line += fmt::format(", vf{}, Stride={}", 4 * static_cast<u32>(kind) + random_.Below(4), stride);
  if (random_.Percent(50)) line += ", RoundIndex=true";
  group.push_back(line + MakeFetchOptions(*format, is_normalized, min_offset));
  if (random_.Percent(30)) {
    // The mini fetch reads the same stream, so its format must be of the same kind. The loop ends
    // because at least the first format qualifies.
    do {
      format = &formats[random_.Below(formats.size())];
    } while (GetStreamKind(*format) != kind);
    line = fmt::format("{}vfetch_mini {}", predicate, destination());
    group.push_back(line + MakeFetchOptions(*format, is_normalized, min_offset));
  }
  if (is_normalized) {
    group.push_back(
        fmt::format("max {0}, {1}, {1}", ApproximateExport(Tolerance::kRelative), Scratch(0)));
  }
  return group;
}

std::string Generator::MakeFetchOptions(const VertexFormatInfo& format, bool is_normalized,
                                        i32 min_offset) {
  std::string options =
      fmt::format(", DataFormat={}, Offset={}", format.name, random_.Between(min_offset, 8));
  // Without this option integers are scaled to fractions. Float formats get it too, as
  // is_normalized is only set for integers.
  if (!is_normalized) options += ", NumFormat=integer";
  if (random_.Percent(60)) options += ", Signed=true";
  if (random_.Percent(50)) options += ", SignedRFMode=true";
  if (random_.Percent(25)) options += fmt::format(", ExpAdjust={}", random_.Between(-8, 8));
  return options;
}

std::string Generator::MakeVectorOperands(AluVectorOpcode opcode, Group& group) {
  // operand keeps its text from one pass to the next, so the second operand can repeat the first
  // with another last component, for example r5.xyzw and then r5.xyzz. Constants contain no 'r'
  // and are not repeated this way.
  std::string text, operand;
  for (u32 i = 0; i < GetAluVectorOpcodeInfo(opcode).operand_count(); ++i) {
    if (i == 0 && GetDomain(opcode) != Domain::kAny) {
      operand = Restrict(GetDomain(opcode), 0, group);
      operand += "." + Components(4);
    } else if (i == 1 && operand.contains('r') && random_.Percent(15)) {
      // The translator has shorter code for components that two operands have in common.
      operand.back() = Components(1)[0];
    } else {
      operand = Operand(4);
    }
    text += ", " + operand;
  }
  return text;
}

std::string Generator::MakeScalarOperands(AluScalarOpcode opcode, Group& group) {
  const AluScalarOpcodeInfo& info = GetAluScalarOpcodeInfo(opcode);
  if (info.operand_count == 0) return "";
  if (info.operand_count == 2) {
    const char* sign = Sign();
    const std::string constant = Constant();
    // Both operands share the sign and the absolute value mode, and the register is never
    // relative. A result is ", -c_abs[17].x, -r_abs[5].w".
    const std::string temp = WorkingRegister(false, constant_modes_.is_absolute_value);
    const std::string components = Components(2);
    return fmt::format(", {0}{1}.{2}, {0}{3}.{4}", sign, constant, components[0], temp,
                       components[1]);
  }
  const u32 component_count = info.is_two_component ? 2 : 1;
  if (GetDomain(opcode) == Domain::kAny) return ", " + Operand(component_count);
  // Uses scratch 1, because the vector half of the same instruction may be reading scratch 0.
  const std::string source = Restrict(GetDomain(opcode), 1, group);
  return fmt::format(", {}.{}", source, Components(component_count));
}

// Gives each component to at most one half, for example "o9.x_1_" for the vector and "o9._y__" for
// the scalar. Constants 0 and 1 only appear in the vector's mask.
std::pair<std::string, std::string> Generator::MakeExportResults(bool has_scalar_half) {
  std::string vector = fmt::format("o{}.", random_.Between(8, 10));
  std::string scalar = vector;
  const char unwritten = random_.Percent(30) ? '0' : '_';
  for (char component : std::string_view("xyzw")) {
    const char from_vector = random_.Pick<char>({component, component, '1', unwritten});
    const bool is_from_scalar = has_scalar_half && random_.Percent(30);
    vector += is_from_scalar ? '_' : from_vector;
    scalar += is_from_scalar ? component : '_';
  }
  return {vector, scalar};
}

// Adds instructions that bring a working register into the domain, and returns the operand that
// reads their result. `max` and `min` return their second operand for NaN.
std::string Generator::Restrict(Domain domain, u32 scratch_number, Group& group) {
  const std::string scratch = Scratch(scratch_number);
  group.push_back(fmt::format(
      "max {}, {}, {}", scratch, WorkingRegister(true),
      domain == Domain::kSmall ? ShaderInputs::kMinusEight : ShaderInputs::kMinusInfinity));
  if (domain == Domain::kSmall) {
    // Together with the `max` above, this maps infinity to 8 and both -infinity and NaN to -8.
    group.push_back(fmt::format("min {0}, {0}, {1}", scratch, ShaderInputs::kEight));
  } else if (domain == Domain::kNoNaNOrMixedZeros) {
    // Adding +0 turns -0 into +0 and keeps all other values, so zeros of different signs can no
    // longer meet in one operand.
    group.push_back(fmt::format("add {0}, {0}, {1}", scratch, ShaderInputs::kZero));
  }
  // A sign is harmless here: -8 to 8 is symmetric, and negation changes all zeros alike.
  return Sign() + scratch;
}

// Draws until an opcode has a real name and is exact or approximate as asked.
AluScalarOpcode Generator::PickScalarOpcode(bool is_approximate) {
  for (;;) {
    const auto opcode = static_cast<AluScalarOpcode>(random_.Below(kAluScalarOpcodeCount));
    const bool has_name =
        !std::string_view(GetAluScalarOpcodeInfo(opcode).name).starts_with("opcode_");
    if (has_name && (GetTolerance(opcode) != Tolerance::kExact) == is_approximate) return opcode;
  }
}

// Must run before the operands of each instruction are made, since Constant() uses up part of this
// state. aL is chosen only within a loop.
void Generator::PickConstantModes() {
  constant_modes_ = {.is_absolute_value = random_.Percent(15),
                     .index_register = loop_depth_ && random_.Percent(60) ? "aL" : "a0",
                     .is_next_relative = has_relative_constants_ && random_.Percent(50),
                     .are_later_relative = has_relative_constants_ && random_.Percent(50)};
}

std::string Generator::WorkingRegister(bool may_be_relative, bool is_absolute_value) {
  const char* name = is_absolute_value ? "r_abs" : "r";
  if (may_be_relative && has_relative_registers_ && random_.Percent(loop_depth_ ? 50 : 10)) {
    // The offset is 2 to 4. With aL from -2 to 3 this reaches 2 - 2 = 0 to 4 + 3 = 7, exactly the
    // working registers. A change to the loop limits or the register count moves these bounds.
    const i32 offset = random_.Between(-ShaderInputs::kMinLoopIndex,
                                       kWorkingRegisterCount - 1 - ShaderInputs::kMaxLoopIndex);
    // Recorded without the absolute value, because HideKnownZeros() also writes to this name.
    registers_read_.insert(fmt::format("r[{}+aL]", first_register_ + offset));
    return fmt::format("{}[{}+aL]", name, first_register_ + offset);
  }
  const u32 index = first_register_ + random_.Below(kWorkingRegisterCount);
  registers_read_.insert(fmt::format("r{}", index));
  return is_absolute_value ? fmt::format("r_abs[{}]", index) : fmt::format("r{}", index);
}

std::string Generator::Constant() {
  const char* name = constant_modes_.is_absolute_value ? "c_abs" : "c";
  // Yields the flag for this operand and stores the one for the next. Relative indices reach from
  // 8 - 8 = 0 to 247 + 8 = 255.
  if (std::exchange(constant_modes_.is_next_relative, constant_modes_.are_later_relative)) {
    // a0 stays within 8 of zero.
    return fmt::format("{}[{}+{}]", name, random_.Between(8, 247), constant_modes_.index_register);
  }
  return fmt::format("{}[{}]", name, random_.Below(kStageFloatConstantCount));
}

std::string Generator::Operand(u32 component_count) {
  std::string text = Sign();
  text += random_.Percent(30) ? Constant() : WorkingRegister(true, random_.Percent(15));
  return text + "." + Components(component_count);
}

// Letters may repeat, and repeats in names weight the choice: "xyzwxyzw01_" gives a component in 8
// of 11 cases. names must not be empty, as Below() takes a remainder.
std::string Generator::Components(u32 count, std::string_view names) {
  std::string text;
  while (text.size() < count) text += names[random_.Below(names.size())];
  return text;
}

std::string Generator::WriteMask() {
  if (random_.Percent(30)) return "";
  std::string mask = ".";
  // All four may stay unwritten. The instruction then only has side effects, such as a new ps or
  // p0.
  for (char component : std::string_view("xyzw")) mask += random_.Percent(50) ? component : '_';
  return mask;
}

// Draws until an interpolator is compared with the given tolerance, so at least one must exist for
// each tolerance that callers pass.
std::string Generator::ApproximateExport(Tolerance tolerance) {
  for (;;) {
    const u32 interpolator = random_.Below(xenos::kMaxInterpolators);
    if (GetInterpolatorTolerance(interpolator) == tolerance)
      return fmt::format("o{}", interpolator);
  }
}

// A few constants only, so that neighbouring execs often test the same one.
std::string Generator::BoolCondition() {
  const char* negation = random_.Percent(50) ? "!" : "";
  return fmt::format("{}b{}", negation, random_.Pick<u32>({0, 77, 255}));
}

const char* Generator::Predicate(u32 chance) {
  return random_.Percent(chance) ? random_.Pick({"(p0) ", "(!p0) "}) : "";
}

}  // namespace

std::string GenerateRandomShader(u64 seed) { return Generator(seed).Generate(); }

}  // namespace qel::ucode_tool
