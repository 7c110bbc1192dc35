#include "oracle/answers.h"

#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <stdexcept>
#include <string>

#include "oracle/fields.h"
#include "oracle/vmx128_models.h"

namespace qel::oracle {
namespace {

using codegen::Opcode;
using codegen::Operand;

// ---- The emulators

struct Emulator {
  const char* command;
  const char* runner;
};
constexpr Emulator k32Bit = {"qemu-ppc -cpu 7450", QEL_ORACLE_RUNNERS "/runner32"};
constexpr Emulator k64Bit = {"qemu-ppc64 -cpu power7", QEL_ORACLE_RUNNERS "/runner64"};

// Runs the cases and puts the states after them in their place.
void Run(const Emulator& emulator, std::vector<GuestCase>& cases) {
  if (cases.empty()) return;
  const std::string input =
      std::filesystem::temp_directory_path() / fmt::format("oracle-{}", getpid());
  // The temporary stream is closed at the end of this statement, so the file is complete before
  // the emulator opens it. The input goes through a file because the pipe of popen is taken by the
  // output.
  std::ofstream(input, std::ios::binary)
      .write(reinterpret_cast<const char*>(cases.data()),
             static_cast<std::streamsize>(cases.size() * sizeof(GuestCase)));
  std::FILE* output =
      popen(fmt::format("{} {} < {}", emulator.command, emulator.runner, input).c_str(), "r");
  const std::size_t count =
      output ? std::fread(cases.data(), sizeof(GuestCase), cases.size(), output) : 0;
  const int status = output ? pclose(output) : -1;
  std::filesystem::remove(input);
  // The number of whole cases read is also the index of the first one without an answer. This test
  // comes before that of the status because it can name the instruction.
  if (count < cases.size()) {
    throw std::runtime_error(
        fmt::format("{} failed at the word {:08x}", emulator.command, cases[count].words[1].get()));
  }
  if (status != 0) throw std::runtime_error(fmt::format("{} failed", emulator.command));
}

GuestCase MakeCase(const GuestState& state, const Words& words) {
  return {state, {words[0], words[1], kNop, kNop}};
}

// The instructions on doublewords, which 32-bit processors lack, and some that the emulated one
// lacks.
bool Needs64Bit(const Opcode& opcode) {
  static constexpr std::string_view kNames[] = {
      "cmpd",   "cmpld",  "cmpdi",  "cmpldi", "mulld",  "mulhd",  "mulhdu",   "divd",  "divdu",
      "rotldi", "clrldi", "rldicl", "rldicr", "rldic",  "rldimi", "rldcl",    "rldcr", "sld",
      "srd",    "srad",   "sradi",  "extsw",  "cntlzd", "lwa",    "lwax",     "lwaux", "ld",
      "ldu",    "ldx",    "ldux",   "ldarx",  "std",    "stdu",   "stdx",     "stdux", "stdcx",
      "fcfid",  "fctid",  "fctidz", "fsqrt",  "fsqrts", "fre",    "frsqrtes", "dcbzl"};
  return std::ranges::find(kNames, BaseName(opcode)) != std::end(kNames);
}

// The console runs its 64-bit processor in 32-bit mode. Its registers then are those of a 64-bit
// one, but the carry and the comparison with zero are those of a 32-bit one, so most instructions
// are put to both.
bool NeedsNarrow(const Opcode& opcode) { return !Needs64Bit(opcode); }
// An instruction with a general register goes to both emulators, one with floating-point or vector
// registers alone to the 32-bit one, and one of the list above to the 64-bit one.
bool NeedsWide(const Opcode& opcode) {
  return Needs64Bit(opcode) || std::ranges::any_of(opcode.operands, [](Operand operand) {
           return RegisterKindOf(operand) == RegisterKind::kGeneral;
         });
}

// What is not copied, such as memory, cr and xer, stays as the 32-bit processor left it.
void TakeWideRegisters(const GuestState& wide, GuestState& state) {
  state.r = wide.r;
  state.lr = wide.lr;
  state.ctr = wide.ctr;
}

void CompareLowWordWithZero(const Opcode& opcode, const Words& words, GuestState& state) {
  const bool is_integer = RegisterKindOf(opcode.operands[0]) == RegisterKind::kGeneral;
  // The flags of stdcx. tell whether it has stored, which is no comparison with zero.
  if (!std::string_view(opcode.name).ends_with('.') || !is_integer || BaseName(opcode) == "stdcx")
    return;
  const i32 result = static_cast<i32>(state.r[FieldOf(opcode.operands[0]).Read(words[1])].get());
  // From the highest bit down: less, greater, equal, and summary overflow from xer. A result of
  // 0x0000000180000000 is positive as a doubleword, but its low word is negative, so the flags are
  // 8 when xer is 0.
  const u32 flags = (result < 0) << 3 | (result > 0) << 2 | (result == 0) << 1 | state.xer >> 31;
  state.cr = (state.cr & 0x0FFFFFFF) | flags << 28;
}

// ---- The console's own vector instructions

// The ordinary instruction with the same effect. Its operands have the same order.
const Opcode* FindTwin(const Trial& trial) {
  struct Row {
    std::string_view name, twin;
  };
  // Taking 128 out of these names would not give the twin's. vmulfp128 becomes a multiplication
  // with an addend, which AskTwin supplies.
  static constexpr Row kRows[] = {{"vcfpsxws128", "vctsxs"},  {"vcfpuxws128", "vctuxs"},
                                  {"vcsxwfp128", "vcfsx"},    {"vcuxwfp128", "vcfux"},
                                  {"vmaddcfp128", "vmaddfp"}, {"vmulfp128", "vmaddfp"}};
  std::string name = trial.opcode->name;
  const auto row = std::ranges::find(kRows, name, &Row::name);
  if (row != std::end(kRows)) {
    name = row->twin;
  } else {
    // Only the digits go, so a dot at the end stays. A name without 128 would make erase throw;
    // AskProcessor has looked for it before.
    name.erase(name.find("128"), 3);
  }
  // One number in place of its second source makes an unpack of bytes one of halfwords.
  if (name.starts_with("vupk") && FieldOf(Operand::VA128).Read(trial.words[1]) == 96)
    name.back() = 'h';

  const auto opcodes = codegen::AllOpcodes();
  const auto twin = std::ranges::find(opcodes, name, &Opcode::name);
  if (twin == opcodes.end())
    throw std::runtime_error(std::string(trial.opcode->name) + " has no twin");
  return &*twin;
}

// A trial in the form in which an emulator can run it. Its vector registers from 0 on hold the
// values of `registers`.
struct Question {
  Words words;
  GuestState before;
  std::vector<u32> registers;

  // The emulator's register for one of the console's.
  u32 StandIn(u32 number) {
    // The twin has 5 bits for a register, too few for the console's 128. Operands that name v100,
    // v5 and v100 get 0, 1 and 0, so a register that is both source and result stays one register.
    const auto known = std::ranges::find(registers, number);
    const u32 index = static_cast<u32>(known - registers.begin());
    if (known == registers.end()) registers.push_back(number);
    return index;
  }
};

Question AskTwin(const Trial& trial) {
  const Opcode& opcode = *trial.opcode;
  const Opcode& twin = *FindTwin(trial);
  Question question{{trial.words[0], twin.value}, trial.before, {}};
  for (std::size_t i = 0; i < codegen::kMaxOperands; ++i) {
    if (twin.operands[i] == Operand::kNoOperand) break;
    u32 value;
    if (opcode.operands[i] == Operand::kNoOperand) {
      // The multiplication has no addend; that of its twin is -0.0 in a register beyond the last.
      value = question.StandIn(128);
    } else {
      value = FieldOf(opcode.operands[i]).Read(trial.words[1]);
      if (RegisterKindOf(opcode.operands[i]) == RegisterKind::kVector)
        value = question.StandIn(value);
    }
    // The word starts as the bare twin, and each operand is added at the place that the twin's own
    // layout gives it. Numbers that are no vector registers pass unchanged.
    question.words[1] |= FieldOf(twin.operands[i]).Write(value);
  }
  for (std::size_t i = 0; i < question.registers.size(); ++i) {
    GuestVector& vector = question.before.v[i];
    if (question.registers[i] < 128) {
      // Taken from the trial, since the question's own registers are being overwritten.
      vector = trial.before.v[question.registers[i]];
    } else {
      // Adding +0.0 would turn a product of -0.0 into +0.0, while -0.0 keeps the sign of either
      // zero.
      for (int word = 0; word < 4; ++word) vector.Set(word, -0.0f);
    }
  }
  return question;
}

GuestState TranslateBack(const Question& question, const GuestState& before, GuestState after) {
  const auto results = after.v;
  after.v = before.v;
  for (std::size_t i = 0; i < question.registers.size(); ++i) {
    if (question.registers[i] < 128) after.v[question.registers[i]] = results[i];
  }
  return after;
}

// ---- What generated code leaves out on purpose

u32 OperandOf(const Trial& trial, int index) {
  return FieldOf(trial.opcode->operands[index]).Read(trial.words[1]);
}

void DropStatus(const Trial& trial, GuestState& after) {
  // Of fpscr the direction of rounding remains, of xer summary overflow, overflow and carry.
  after.fpscr = after.fpscr & 3;
  after.xer = after.xer & 0xE0000000;
  const u32 primary = trial.opcode->value >> 26;
  const bool is_record_form = std::string_view(trial.opcode->name).ends_with('.');
  // With a dot, these floating-point instructions copy status from fpscr into cr, so cr returns to
  // its former value.
  if ((primary == 59 || primary == 63) && is_record_form) after.cr = trial.before.cr;
}

void ClearImpossibleQuotient(const Trial& trial, GuestState& after) {
  const std::string_view name = BaseName(*trial.opcode);
  // Words are moved to the upper half, so one test serves both widths: 0x80000000 becomes 1 << 63
  // and a word of -1 becomes minus_one. The shift also drops the upper halves of the registers.
  const int unused_bits = name[3] == 'w' ? 32 : 0;
  const u64 dividend = trial.before.r[OperandOf(trial, 1)] << unused_bits;
  const u64 divisor = trial.before.r[OperandOf(trial, 2)] << unused_bits;
  const u64 minus_one = ~u64{0} << unused_bits;
  const bool overflows = !name.ends_with('u') && dividend == u64{1} << 63 && divisor == minus_one;
  if (divisor != 0 && !overflows) return;
  after.r[OperandOf(trial, 0)] = 0;
  // The flags of a record form must match the new result, 0.
  CompareLowWordWithZero(*trial.opcode, trial.words, after);
}

void KeepSummaryOverflow(const Trial& trial, GuestState& after) {
  after.cr = (after.cr & ~0x10000000u) | (trial.before.cr & 0x10000000);
}

void ClearUpperHalfOfBase(const Trial& trial, GuestState& after) {
  const u32 base = FieldOf(Operand::RA).Read(trial.words[1]);
  // The instruction has written its address to the base register; 0x110000010 becomes 0x10000010.
  after.r[base] = static_cast<u32>(after.r[base]);
}

void LoadWholeBlock(const Trial& trial, GuestState& after) {
  const u32 base = OperandOf(trial, 1);
  const u64 address =
      (base == 0 ? 0 : trial.before.r[base].get()) + trial.before.r[OperandOf(trial, 2)];
  // The subtraction binds tighter than the and. An address of 0x10000025 gives the block at 0x20,
  // which must lie in the state's 128 bytes of memory.
  const u32 block = static_cast<u32>(address) - kStateAddress & ~15u;
  std::copy_n(trial.before.memory.begin() + block, 16, after.v[OperandOf(trial, 0)].bytes.begin());
}

// Calls function(a, b, lane) for the words of both sources.
template <typename Function>
void ForEachLane(const Trial& trial, Function function) {
  for (int i = 0; i < 4; ++i) {
    function(trial.before.v[OperandOf(trial, 1)].Get<float>(i),
             trial.before.v[OperandOf(trial, 2)].Get<float>(i), i);
  }
}

void DivideByZero(const Trial& trial, GuestState& after) {
  const u64 divisor = trial.before.f[OperandOf(trial, 1)];
  // The shift drops the sign, so both zeros match; -0.0 gives 0xFFF0000000000000, minus infinity.
  if (divisor << 1 == 0) after.f[OperandOf(trial, 0)] = divisor | 0x7FF0000000000000;
}

void TakeSecondUnlessOrdered(const Trial& trial, GuestState& after) {
  auto flush = [](float x) {
    return std::fpclassify(x) == FP_SUBNORMAL ? std::copysign(0.0f, x) : x;
  };
  ForEachLane(trial, [&](float a, float b, int lane) {
    a = flush(a);
    b = flush(b);
    // Written this way, the test also holds when either is a NaN. For -0.0 and +0.0 the result is
    // the second, +0.0.
    if (!(a < b || a > b)) after.v[OperandOf(trial, 0)].Set(lane, b);
  });
}

void PassNoNumber(const Trial& trial, GuestState& after) {
  GuestVector& result = after.v[OperandOf(trial, 0)];
  bool all_fail = true, all_pass = true;
  ForEachLane(trial, [&](float a, float b, int lane) {
    if (std::isunordered(a, b)) result.Set<u32>(lane, 0);
    (result.Get<u32>(lane) == 0 ? all_fail : all_pass) = false;
  });
  if (std::string_view(trial.opcode->name).ends_with('.')) {
    after.cr = (after.cr & ~0xF0u) | (all_fail ? 0x80 : 0) | (all_pass ? 0x20 : 0);
  }
}

// Each row changes the processor's answer into that of generated code.
struct Simplification {
  std::string_view reason;
  std::initializer_list<std::string_view> names;  // All instructions when empty.
  void (*apply)(const Trial& trial, GuestState& after);
};
// All rows that match apply, from top to bottom, so divw first loses its status and then an
// impossible quotient.
const Simplification kSimplifications[] = {
    {"games do not read the status that floating-point instructions leave", {}, DropStatus},
    {"an impossible quotient is open to the processor, and 0 here",
     {"divw", "divwu", "divd", "divdu"},
     ClearImpossibleQuotient},
    {"no instruction here sets the flag that would be copied",
     {"stwcx", "stdcx"},
     KeepSummaryOverflow},
    {"an address has 32 bits",
     {"lbzux", "lhzux", "lhaux", "lwzux", "lwaux", "ldux", "stbux", "sthux", "stwux", "stdux",
      "lfsux", "lfdux", "stfsux", "stfdux"},
     ClearUpperHalfOfBase},
    {"the elements beside the addressed one are open",
     {"lvebx", "lvehx", "lvewx", "lvewx128"},
     LoadWholeBlock},
    {"the emulator answers 0.5", {"fres"}, DivideByZero},
    {"the host's instruction gives its second operand when neither is larger",
     {"vmaxfp", "vminfp", "vmaxfp128", "vminfp128"},
     TakeSecondUnlessOrdered},
    {"what is no number is within all bounds", {"vcmpbfp", "vcmpbfp128"}, PassNoNumber},
};

void Simplify(const Trial& trial, GuestState& after) {
  for (const Simplification& row : kSimplifications) {
    if (row.names.size() == 0 ||
        std::ranges::find(row.names, BaseName(*trial.opcode)) != row.names.end()) {
      row.apply(trial, after);
    }
  }
}

}  // namespace

std::vector<GuestState> AskProcessor(const std::vector<Trial>& trials) {
  std::vector<GuestState> answers;
  std::vector<Question> questions(trials.size());
  std::vector<GuestCase> narrow, wide;
  for (std::size_t i = 0; i < trials.size(); ++i) {
    const Trial& trial = trials[i];
    answers.push_back(trial.before);
    // The model writes into the copy of the state in answers. The question stays empty, and its
    // zero second word makes the loop below pass over the trial, so a model's answer is not
    // simplified.
    if (AnswerByModel(*trial.opcode, trial.words[1], answers[i])) continue;
    const bool is_foreign = std::string_view(trial.opcode->name).contains("128");
    questions[i] = is_foreign ? AskTwin(trial) : Question{trial.words, trial.before, {}};
    const GuestCase guest_case = MakeCase(questions[i].before, questions[i].words);
    if (NeedsNarrow(*trial.opcode)) narrow.push_back(guest_case);
    if (NeedsWide(*trial.opcode)) wide.push_back(guest_case);
  }
  Run(k32Bit, narrow);
  Run(k64Bit, wide);

  // Each iterator must move on under the condition that added a case above, or the later answers
  // go to the wrong trials.
  auto next_narrow = narrow.begin();
  auto next_wide = wide.begin();
  for (std::size_t i = 0; i < trials.size(); ++i) {
    const Opcode& opcode = *trials[i].opcode;
    const Question& question = questions[i];
    if (question.words[1] == 0) continue;  // A model has answered.
    GuestState state;
    if (NeedsNarrow(opcode)) state = (next_narrow++)->state;
    if (NeedsNarrow(opcode) && NeedsWide(opcode)) {
      TakeWideRegisters((next_wide++)->state, state);
    } else if (NeedsWide(opcode)) {
      state = (next_wide++)->state;
      // With no 32-bit answer to take them from, the flags are made again from the low word.
      CompareLowWordWithZero(opcode, question.words, state);
    }
    answers[i] =
        question.registers.empty() ? state : TranslateBack(question, trials[i].before, state);
    Simplify(trials[i], answers[i]);
  }
  return answers;
}

}  // namespace qel::oracle
