#include "random_program.h"

#include <algorithm>
#include <array>
#include <bitset>
#include <initializer_list>
#include <random>
#include <ranges>
#include <set>
#include <utility>

#include "codegen/guest_image.h"

namespace qel::codegen {
namespace {

// A set of registers. Those of a kind have consecutive numbers.
using Registers = std::bitset<202>;
struct Kind {
  u32 first;
  u32 count;
};
constexpr Kind kGeneral = {0, 32};
constexpr Kind kFloat = {32, 32};
constexpr Kind kVector = {64, 128};
constexpr Kind kCondition = {192, 8};
constexpr u32 kCtr = 200;
constexpr u32 kCarry = 201;

void Add(Registers& set, Kind kind, u32 from, u32 to) {
  for (u32 n = from; n <= to; ++n) set.set(kind.first + n);
}

// What a call may change. r1 is the stack and r13 the data.
Registers Volatile() {
  Registers set;
  set.set(0);
  Add(set, kGeneral, 2, 12);
  Add(set, kFloat, 0, 13);
  Add(set, kVector, 0, 13);
  Add(set, kVector, 32, 63);
  Add(set, kCondition, 0, 1);
  Add(set, kCondition, 5, 7);
  set.set(kCtr);
  set.set(kCarry);
  return set;
}

// Those that are always in the context of generated code, because callers pass values in them.
Registers Arguments() {
  Registers set;
  Add(set, kGeneral, 3, 10);
  Add(set, kFloat, 1, 13);
  Add(set, kVector, 0, 13);
  return set;
}

// Arithmetic works on three of four floating-point registers. The others hold floats of any kind,
// signalling NaNs among them, which are only moved.
Registers MovedFloats() {
  Registers set;
  for (u32 n = 3; n < 32; n += 4) set.set(kFloat.first + n);
  return set;
}

constexpr u32 kBlr = 0x4E800020;
constexpr u32 kB = 0x48000000;
constexpr u32 kBl = 0x48000001;
constexpr u32 kBdnz = 0x42000000;
constexpr u32 kBgt = 0x41810000;
constexpr u32 kBctr = 0x4E800420;
constexpr u32 kBctrl = 0x4E800421;
constexpr u32 kNop = 0x60000000;

constexpr u32 Immediate(u32 opcode, u32 rt, u32 ra, u32 value) {
  return opcode << 26 | rt << 21 | ra << 16 | (value & 0xFFFF);
}
constexpr u32 Addi(u32 rt, u32 ra, u32 value) { return Immediate(14, rt, ra, value); }
constexpr u32 Stw(u32 rs, u32 offset, u32 ra) { return Immediate(36, rs, ra, offset); }
constexpr u32 Stwu(u32 rs, u32 offset, u32 ra) { return Immediate(37, rs, ra, offset); }
constexpr u32 Lwz(u32 rt, u32 offset, u32 ra) { return Immediate(32, rt, ra, offset); }
constexpr u32 Std(u32 rs, u32 offset, u32 ra) { return Immediate(62, rs, ra, offset); }
constexpr u32 Ld(u32 rt, u32 offset, u32 ra) { return Immediate(58, rt, ra, offset); }
constexpr u32 Stfd(u32 fs, u32 offset, u32 ra) { return Immediate(54, fs, ra, offset); }
constexpr u32 Lfd(u32 ft, u32 offset, u32 ra) { return Immediate(50, ft, ra, offset); }
constexpr u32 Stfs(u32 fs, u32 offset, u32 ra) { return Immediate(52, fs, ra, offset); }
constexpr u32 Lfs(u32 ft, u32 offset, u32 ra) { return Immediate(48, ft, ra, offset); }

constexpr u32 Fields(u32 word, u32 a, u32 b, u32 c) { return word | a << 21 | b << 16 | c << 11; }
constexpr u32 Mflr(u32 r) { return Fields(0x7C0802A6, r, 0, 0); }
constexpr u32 Mtlr(u32 r) { return Fields(0x7C0803A6, r, 0, 0); }
constexpr u32 Mfctr(u32 r) { return Fields(0x7C0902A6, r, 0, 0); }
constexpr u32 Mtctr(u32 r) { return Fields(0x7C0903A6, r, 0, 0); }
constexpr u32 Stvx(u32 v, u32 ra, u32 rb) {
  return Fields(v < 32 ? 0x7C0001CE : 0x100001C3 | v / 32 << 2, v % 32, ra, rb);
}
constexpr u32 Lvx(u32 v, u32 ra, u32 rb) {
  return Fields(v < 32 ? 0x7C0000CE : 0x100000C3 | v / 32 << 2, v % 32, ra, rb);
}
constexpr u32 kVxor = 0x14000310;
constexpr u32 kVaddfp = 0x14000010;
constexpr u32 Vector(u32 word, u32 d, u32 a, u32 b) {
  return Fields(word, d % 32, a % 32, b % 32) | d / 32 << 2 | (a / 32 & 1) << 5 | a / 64 << 10 |
         b / 32;
}

// Registers that a function has to preserve. The compiler has a routine for each bank that saves
// them, from any register to the last, and one that restores them.
struct Bank {
  Kind kind;
  u32 first;
  u32 last;
  u32 area;  // From the caller's stack pointer down to the address that the routines take in r12.
};
constexpr Bank kBanks[] = {
    {kGeneral, 14, 31, 0},
    {kFloat, 14, 31, 0xA0},
    {kVector, 14, 31, 0x140},
    {kVector, 64, 127, 0x260},
};
constexpr u32 kFrameSize = 0x700;

struct Label {
  u32 number = 0;  // 0 is none.
};

class Writer {
 public:
  explicit Writer(u64 seed) : random_(seed) {}

  RandomProgram Write() {
    WriteRoutines();
    handler_ = NewChunk();
    Emit(handler_, {kBlr});
    entries_.resize(2 + Random(3));
    for (Label& entry : entries_) entry = NewLabel();
    for (u32 i = 1; i < entries_.size(); ++i) {
      if (Chance(30)) called_by_pointer_.insert(i);
    }
    for (u32 i = 0; i < entries_.size(); ++i) WriteFunction(i);
    return Place();
  }

 private:
  // Code that stays together.
  struct Chunk {
    std::vector<u32> words;
    u32 start = 0;           // The first instruction. A function with a handler has data before it.
    bool is_listed = false;  // The exception directory has it as a function.
    u32 parent = 0;          // The function behind which it is placed; 0 for any place.
  };
  // A word of data: a number or the address of a label.
  struct Datum {
    u32 number = 0;
    Label label = {};
  };
  struct Position {
    u32 chunk = 0;
    u32 word = 0;
  };
  struct Reference {
    Position from;
    Label to;
  };
  // How a function begins and ends.
  struct Frame {
    bool calls;                // It may call others.
    bool has_routines;         // The compiler's routines save its registers, not single stores.
    std::array<u32, 4> saved;  // The first register that it saves of each bank.
    bool operator==(const Frame&) const = default;
  };

  u32 Random(u32 count) { return static_cast<u32>(random_() % count); }
  bool Chance(u32 percent) { return Random(100) < percent; }
  u32 Any(std::initializer_list<u32> values) { return values.begin()[Random(values.size())]; }

  // A register of the set, by its number in its kind. There has to be one.
  u32 Pick(const Registers& set, Kind kind) {
    std::vector<u32> numbers;
    for (u32 n = 0; n < kind.count; ++n) {
      if (set[kind.first + n]) numbers.push_back(n);
    }
    return numbers[Random(static_cast<u32>(numbers.size()))];
  }
  static bool HasAny(const Registers& set, Kind kind) {
    for (u32 n = 0; n < kind.count; ++n) {
      if (set[kind.first + n]) return true;
    }
    return false;
  }

  Label NewLabel() {
    labels_.emplace_back();
    return {static_cast<u32>(labels_.size() - 1)};
  }
  void Bind(Label label, u32 chunk) {
    labels_[label.number] = {chunk, static_cast<u32>(chunks_[chunk].words.size())};
  }
  u32 NewChunk() {
    chunks_.emplace_back();
    return static_cast<u32>(chunks_.size() - 1);
  }
  void Emit(u32 chunk, std::initializer_list<u32> words) {
    chunks_[chunk].words.insert(chunks_[chunk].words.end(), words);
  }
  void Branch(u32 chunk, u32 word, Label target) {
    branches_.push_back({{chunk, static_cast<u32>(chunks_[chunk].words.size())}, target});
    Emit(chunk, {word});
  }

  // Saves or restores one register. All but the general ones are at r12.
  void Transfer(u32 chunk, const Bank& bank, u32 n, bool saves) {
    if (&bank == &kBanks[0]) {
      Emit(chunk, {saves ? Std(n, 8 * n - 0x108, 1) : Ld(n, 8 * n - 0x108, 1)});
    } else if (&bank == &kBanks[1]) {
      Emit(chunk, {saves ? Stfd(n, 8 * n - 0x100, 12) : Lfd(n, 8 * n - 0x100, 12)});
    } else {
      Emit(chunk,
           {Addi(11, 0, 16 * (n - bank.last - 1)), saves ? Stvx(n, 11, 12) : Lvx(n, 11, 12)});
    }
  }

  void WriteRoutines() {
    for (bool saves : {false, true}) {
      for (const Bank& bank : kBanks) {
        const u32 chunk = NewChunk();
        for (u32 n = bank.first; n <= bank.last; ++n) {
          routines_[saves][&bank - kBanks].push_back(NewLabel());
          Bind(routines_[saves][&bank - kBanks].back(), chunk);
          Transfer(chunk, bank, n, saves);
        }
        // Those for the general registers include the link register.
        if (&bank == kBanks && saves) Emit(chunk, {Stw(12, -8, 1)});
        if (&bank == kBanks && !saves) Emit(chunk, {Lwz(12, -8, 1), Mtlr(12)});
        Emit(chunk, {kBlr});
      }
    }
  }

  // Saves or restores the function's registers of one bank.
  void TransferBank(u32 chunk, const Bank& bank, bool saves, u32 call = kBl) {
    const u32 first = frame_.saved[&bank - kBanks];
    if (first > bank.last) return;
    if (bank.area != 0) Emit(chunk, {Addi(12, 1, -bank.area)});
    if (frame_.has_routines) {
      return Branch(chunk, call, routines_[saves][&bank - kBanks][first - bank.first]);
    }
    for (u32 n = first; n <= bank.last; ++n) Transfer(chunk, bank, n, saves);
  }

  void WriteFunction(u32 number) {
    number_ = number;
    frame_.calls = number == 0 || Chance(70);
    frame_.has_routines = frame_.calls && Chance(60);
    frame_.saved = {Any({27, 28, 29, 30, 30, 31, 31}), Any({29, 30, 31, 32, 32, 32}),
                    Any({29, 31, 32, 32, 32}), Any({125, 127, 128, 128, 128})};
    if (frame_.has_routines && Chance(20)) frame_.saved[0] = frame_.saved[1] = 14;
    writable_ = Volatile();
    for (const Bank& bank : kBanks) {
      Add(writable_, bank.kind, frame_.saved[&bank - kBanks], bank.last);
    }

    function_ = NewChunk();
    functions_.push_back(function_);
    const bool catches = frame_.calls && Chance(20),
               cleans_up = frame_.calls && !catches && Chance(20);
    if (catches || cleans_up) {
      Emit(function_, {0, 0});  // The addresses of the handler and of its data.
      chunks_[function_].start = 2;
    }
    const std::size_t first_label = labels_.size();
    Bind(entries_[number], function_);
    Registers live;
    Add(live, kGeneral, 3, 5);
    if (Chance(30)) WriteEarlyBranch(live);
    WriteStart(function_, live);
    for (u32 i = 0; i < 5; ++i) WriteOperation(function_, live);
    WriteStatements(function_, live, 2 + Random(4), 0);
    if (cleans_up) WriteCleanUp(live);
    WriteEnd(function_, live);
    if (catches) WriteCatchBlock(live, first_label);
    chunks_[function_].is_listed =
        number == 0 || catches || cleans_up || Chance(frame_.calls ? 85 : 50);
  }

  // Saves registers and makes the frame.
  void WriteStart(u32 chunk, Registers& live) {
    if (frame_.calls) Emit(chunk, {Mflr(12)});
    if (frame_.calls && !frame_.has_routines) Emit(chunk, {Stw(12, -8, 1)});
    for (const Bank& bank : kBanks) TransferBank(chunk, bank, true);
    if (frame_.calls) Emit(chunk, {Stwu(1, -kFrameSize, 1)});
    for (u32 n : {11u, 12u}) live.reset(n);
  }

  // The function may work and branch before it saves anything. A piece that it branches to then
  // returns at once, or makes the frame by itself and goes on with the function's registers.
  void WriteEarlyBranch(Registers& live) {
    const Registers writable = std::exchange(writable_, Volatile());
    for (u32 i = 0; i < 4; ++i) WriteOperation(function_, live);
    WriteCompare(function_, live, 3, 4);
    const Label target = NewLabel();
    const u32 piece = NewPlace();
    Branch(function_, Any({0x40810000, 0x41810000}) | Pick(live, kCondition) << 18, target);
    Bind(target, piece);
    Registers inner = live;
    WriteOperation(piece, inner);
    const bool returns = Chance(50);
    if (returns) {
      for (u32 i = 0; i < 3; ++i) WriteStore(piece, inner);
      Emit(piece, {kBlr});
    }
    writable_ = writable;
    if (returns) return;
    WriteStart(piece, inner);
    WriteStatements(piece, inner, 1 + Random(2), 1);
    WriteEnd(piece, inner);
  }

  // A guarded range and its termination handler. That is a function of its own, which the function
  // calls at the end of the range, and works on its registers.
  void WriteCleanUp(Registers& live) {
    const Label begin = NewLabel(), end = NewLabel(), handler = NewLabel();
    Bind(begin, function_);
    WriteOperation(function_, live);
    Bind(end, function_);
    Branch(function_, kBl, handler);
    const u32 piece = NewPlace();
    Bind(handler, piece);
    for (u32 i = 0; i < 4; ++i) WriteOperation(piece, live);
    Emit(piece, {kBlr});
    chunks_[function_].words[1] = AddData({{1}, {0, begin}, {0, end}, {0, handler}, {0}});
  }

  // A handler that never runs. The data about it say which state each part of the function is in,
  // wherever the compiler has placed it.
  void WriteCatchBlock(Registers live, std::size_t first_label) {
    const Label handler = NewLabel(), middle = NewLabel();
    const u32 piece = NewPlace();
    Bind(handler, piece);
    WriteOperation(piece, live);
    Bind(middle, piece);
    WriteStore(piece, live);
    Emit(piece, {kBlr});
    std::vector<Datum> states;
    for (std::size_t n = first_label; n < labels_.size(); ++n) {
      if (Chance(30)) states.insert(states.end(), {{0, {static_cast<u32>(n)}}, {1}});
    }
    const u32 state_count = static_cast<u32>(states.size() / 2);
    const u32 handlers = AddData({{0}, {0}, {0}, {0, handler}});
    const u32 blocks = AddData({{0}, {0}, {1}, {1}, {handlers}});
    const u32 state_map = AddData(states);
    chunks_[function_].words[1] =
        AddData({{0x19930522}, {0}, {0}, {1}, {blocks}, {state_count}, {state_map}});
  }

  // Returns the address.
  u32 AddData(const std::vector<Datum>& words) {
    const u32 address = kRdata + 4 * static_cast<u32>(tables_.size());
    tables_.insert(tables_.end(), words.begin(), words.end());
    return address;
  }

  // Vector arithmetic leaves another floating-point mode than scalar arithmetic needs. So loops and
  // functions often end with the one, and what follows their labels and calls begins with the
  // other.
  void LeaveVectorMode(u32 chunk) {
    if (Chance(40)) Emit(chunk, {Vector(kVaddfp, 0, 0, 0)});
  }
  void UseFloats(u32 chunk, Registers& live) {
    if (Chance(50)) return;
    for (int i = 0; i < 3; ++i) WriteFloatOperation(chunk, live);
    WriteFloatStore(chunk, live);
  }

  // Stores some of what the registers hold, so that a wrong value is seen, and leaves the function.
  void WriteEnd(u32 chunk, const Registers& live) {
    for (u32 i = 0; i < 6; ++i) WriteStore(chunk, live);
    // Functions that end in the same way may share the code for it.
    if (const auto same = std::ranges::find(ends_, frame_, &std::pair<Frame, Label>::first);
        same != ends_.end() && Chance(30)) {
      return Branch(chunk, kB, same->second);
    }
    const bool calls_last = !frame_.has_routines && number_ + 1 < entries_.size() && Chance(30);
    if (!calls_last) {
      ends_.emplace_back(frame_, NewLabel());
      Bind(ends_.back().second, chunk);
    }
    if (frame_.calls) Emit(chunk, {Addi(1, 1, kFrameSize)});
    for (const Bank& bank : std::views::drop(kBanks, 1)) TransferBank(chunk, bank, false);
    LeaveVectorMode(chunk);
    TransferBank(chunk, kBanks[0], false, kB);
    if (frame_.has_routines) return;  // The last one returns to the caller.
    if (frame_.calls) Emit(chunk, {Lwz(12, -8, 1), Mtlr(12)});
    if (!calls_last) return Emit(chunk, {kBlr});
    for (u32 n : {3, 4, 5}) Emit(chunk, {Addi(n, 0, Random(100))});
    Branch(chunk, kB, entries_[Callee()]);
  }

  u32 Callee() { return number_ + 1 + Random(static_cast<u32>(entries_.size()) - number_ - 1); }

  void WriteStatements(u32 chunk, Registers& live, u32 count, u32 depth) {
    for (u32 i = 0; i < count; ++i) {
      const u32 kind = depth == 2 ? 0 : Random(10);
      if (kind < 4) {
        WriteOperation(chunk, live);
        WriteOperation(chunk, live);
      } else if (kind < 7) {
        WriteBranch(chunk, live, depth + 1);
      } else if (kind == 7) {
        if (!in_loop_) WriteLoop(chunk, live, depth + 1);
      } else if (kind == 8) {
        if (!in_loop_) WriteSwitch(chunk, live, depth + 1);
      } else if (frame_.calls && !in_loop_ && number_ + 1 < entries_.size()) {
        WriteCall(chunk, live);
      }
    }
  }

  // Code that runs on from a branch, and ends with a jump to `next` or with the function. Returns
  // whether `next` is reached.
  bool WritePiece(u32 chunk, Registers& live, u32 depth, Label next, bool may_leave) {
    WriteOperation(chunk, live);
    if (Chance(20)) WriteSavedRegister(chunk, live);
    WriteStatements(chunk, live, Random(3), depth);
    if (may_leave && Chance(30)) {
      WriteEnd(chunk, live);
      return false;
    }
    Branch(chunk, kB, next);
    return true;
  }

  // Needs another register for a while, which the function may have saved, set, both or neither.
  void WriteSavedRegister(u32 chunk, const Registers& live) {
    const u32 number = 14 + Random(18);
    const u32 offset = frame_.calls ? 16 : 16 - kFrameSize;
    Emit(chunk, {Std(number, offset, 1), Addi(number, 0, Random(1000))});
    Registers inner = live;
    inner.set(number);
    for (u32 i = 0; i < 3; ++i) WriteStore(chunk, inner);
    Emit(chunk, {Ld(number, offset, 1)});
  }

  // A place for a piece of the function: behind this function, behind another one, or anywhere.
  u32 NewPlace() {
    const u32 chunk = NewChunk();
    const u32 function = Any({function_, functions_[Random(static_cast<u32>(functions_.size()))]});
    if (Chance(60)) chunks_[chunk].parent = function;
    chunks_[chunk].is_listed = Chance(30);
    return chunk;
  }

  void WriteBranch(u32 chunk, Registers& live, u32 depth) {
    const Label next = NewLabel();
    u32 condition = 0;
    if (live[kCtr] && !in_loop_ && Chance(20)) {
      condition = kBdnz;
    } else if (HasAny(live, kCondition) && Chance(75)) {
      condition = Any({0x40800000, 0x40810000, 0x40820000, 0x41800000, 0x41810000, 0x41820000}) |
                  Pick(live, kCondition) << 18;
    }
    const bool is_conditional = condition != 0;
    Registers inner = live;
    bool returns;
    if (is_conditional && Chance(40)) {
      Branch(chunk, condition, next);
      WriteStatements(chunk, inner, 1 + Random(3), depth);
      returns = true;
    } else {
      const Label target = NewLabel();
      const u32 piece = NewPlace();
      Branch(chunk, is_conditional ? condition : kB, target);
      Bind(target, piece);
      returns = WritePiece(piece, inner, depth, next, is_conditional);
    }
    Bind(next, chunk);
    if (!is_conditional) live = inner;
    if (returns) live &= inner;
  }

  // Its last part may be a piece of its own.
  void WriteLoop(u32 chunk, Registers& live, u32 depth) {
    const u32 counter = Any({6, 7, 8, 9, 10, 11});
    Emit(chunk, {Addi(counter, 0, 1 + Random(4)), Mtctr(counter)});
    live.set(counter);
    live.set(kCtr);
    const Label top = NewLabel(), middle = NewLabel(), next = NewLabel();
    const bool starts_in_middle = Chance(30);
    if (starts_in_middle) Branch(chunk, kB, middle);
    Bind(top, chunk);
    in_loop_ = true;
    if (starts_in_middle) {
      Registers inner = live;
      UseFloats(chunk, inner);
      WriteStatements(chunk, inner, 1 + Random(2), depth);
      Bind(middle, chunk);
    }
    UseFloats(chunk, live);
    WriteStatements(chunk, live, 1 + Random(3), depth);
    u32 end = chunk;
    if (Chance(30)) {
      const Label target = NewLabel();
      end = NewPlace();
      Branch(chunk, kB, target);
      Bind(target, end);
      WriteStatements(end, live, 1 + Random(2), depth);
    }
    in_loop_ = false;
    LeaveVectorMode(end);
    Branch(end, kBdnz, top);
    if (end != chunk) Branch(end, kB, next);
    Bind(next, chunk);
  }

  void WriteSwitch(u32 chunk, Registers& live, u32 depth) {
    const u32 count = 2 + Random(4);
    const u32 index = Any({6, 7, 8, 9, 10, 11});
    const std::size_t table = tables_.size();
    const u32 address = kRdata + 4 * static_cast<u32>(table);
    tables_.resize(table + count);
    const Label next = NewLabel();
    Emit(chunk, {Fields(0x54000000, Pick(live, kGeneral), index, 0) | 29 << 6 | 31 << 1,  // clrlwi
                 Immediate(10, 6 << 2, index, count - 1)});                               // cmplwi
    Branch(chunk, kBgt | 6 << 18, next);
    Emit(chunk, {Immediate(15, 12, 0, address >> 16), Addi(12, 12, address),
                 Fields(0x54000000, index, 0, 2) | 29 << 1,  // slwi
                 Fields(0x7C00002E, 0, 12, 0),               // lwzx
                 Mtctr(0), kBctr});
    live.set(index);
    live.set(kCondition.first + 6);
    Registers in_cases = live;
    for (u32 n : {0u, 12u, kCtr}) in_cases.set(n);
    for (u32 i = 0; i < count; ++i) {
      const u32 piece = Chance(50) ? chunk : NewPlace();
      tables_[table + i].label = NewLabel();
      Bind(tables_[table + i].label, piece);
      Registers inner = in_cases;
      if (WritePiece(piece, inner, depth, next, true)) live &= inner;
    }
    Bind(next, chunk);
  }

  void WriteCall(u32 chunk, Registers& live) {
    for (u32 n = 3; n <= 5; ++n) {
      if (!live[n] || Chance(30)) Emit(chunk, {Addi(n, 0, Random(1000))});
    }
    if (const u32 callee = Callee(); called_by_pointer_.contains(callee)) {
      Emit(chunk, {Lwz(11, RandomProgram::kPointers + 4 * callee, 13), Mtctr(11), kBctrl});
    } else {
      Branch(chunk, kBl, entries_[callee]);
    }
    behind_calls_.push_back({chunk, static_cast<u32>(chunks_[chunk].words.size())});
    live &= ~Volatile();
    live.set(3);
    UseFloats(chunk, live);
  }

  // A register to write to. Those that settings of the recompiler keep in local variables come more
  // often than the others.
  u32 Target(Kind kind) {
    const Registers special = writable_ & ~Arguments();
    return Pick(Chance(60) ? special : writable_, kind);
  }

  void WriteOperation(u32 chunk, Registers& live) {
    const auto set = [&](Kind kind, u32 number) {
      live.set(kind.first + number);
      return number;
    };
    const u32 a = Pick(live, kGeneral), b = Pick(live, kGeneral);
    switch (Random(20)) {
      case 0:
        return Emit(chunk, {Addi(set(kGeneral, Target(kGeneral)), 0, Random(0x10000))});
      case 1:
        return Emit(chunk, {Lwz(set(kGeneral, Target(kGeneral)), 4 * Random(64), 13)});
      case 2:
      case 3: {
        // add, subf, mullw
        const u32 word = Any({0x7C000214, 0x7C000050, 0x7C0001D6});
        return Emit(chunk, {Fields(word, set(kGeneral, Target(kGeneral)), a, b)});
      }
      case 4:  // xor
        return Emit(chunk, {Fields(0x7C000278, a, set(kGeneral, Target(kGeneral)), b)});
      case 5:
        return WriteCompare(chunk, live, a, b);
      case 6:
      case 7:
      case 8:
      case 9:
        return WriteFloatOperation(chunk, live);
      case 10:
      case 11:
      case 12:
        if (HasAny(live, kVector) && Chance(70)) {
          const u32 from = Pick(live, kVector), other = Pick(live, kVector);
          return Emit(chunk, {Vector(Any({kVxor, kVaddfp, kVaddfp}), set(kVector, Target(kVector)),
                                     from, other)});
        }
        set(kGeneral, 12);
        return Emit(chunk, {Addi(12, 0, RandomProgram::kVectors + 16 * Random(16)),
                            Lvx(set(kVector, Target(kVector)), 13, 12)});
      case 13:  // addze, or addic
        if (live[kCarry]) {
          return Emit(chunk, {Fields(0x7C000194, set(kGeneral, Target(kGeneral)), a, 0)});
        }
        live.set(kCarry);
        return Emit(chunk, {Immediate(12, set(kGeneral, Target(kGeneral)), a, Random(0x10000))});
      case 14:  // mfctr
        if (live[kCtr]) {
          return Emit(chunk, {Mfctr(set(kGeneral, Target(kGeneral)))});
        }
        live.set(kCtr);
        return Emit(chunk, {Mtctr(a)});
      default:
        return WriteStore(chunk, live);
    }
  }

  // The recompiler remembers which registers hold floats, so many of these held something else
  // before, on another path or soon after.
  void WriteFloatOperation(u32 chunk, Registers& live) {
    const Registers used = live & writable_;
    const u32 target = HasAny(used, kFloat) && Chance(70) ? Pick(used, kFloat) : Target(kFloat);
    const bool is_moved = MovedFloats()[kFloat.first + target];
    const Registers numbers = live & ~MovedFloats();
    const Registers sources = is_moved ? live & MovedFloats() : numbers;
    const auto emit = [&](u32 word) {
      Emit(chunk, {word | target << 21});
      live.set(kFloat.first + target);
    };
    if (!HasAny(sources, kFloat) || Chance(30)) return emit(AccessFloat(0, is_moved, false));

    const u32 a = Pick(sources, kFloat), b = Pick(sources, kFloat), c = Pick(sources, kFloat);
    switch (Random(is_moved ? 4 : 12)) {
      case 0:
        if (HasAny(numbers, kFloat)) {  // fsel
          return emit(0xFC00002E | Pick(numbers, kFloat) << 16 | b << 11 | c << 6);
        }
        [[fallthrough]];
      case 1:
      case 2:
      case 3:  // fmr, fneg, fabs, fnabs
        return emit(Any({0xFC000090, 0xFC000050, 0xFC000210, 0xFC000110}) | b << 11);
      case 4:  // frsp
        return emit(0xFC000018 | b << 11);
      case 5:
      case 6:  // fmadd, fmadds
        return emit(Any({0xFC00003A, 0xEC00003A}) | a << 16 | b << 11 | c << 6);
      case 7: {  // fcmpu
        const u32 field = Pick(writable_, kCondition);
        live.set(kCondition.first + field);
        return Emit(chunk, {Fields(0xFC000000, field << 2, a, b)});
      }
      default:  // fadd, fadds, fsub, fsubs
        return emit(Any({0xFC00002A, 0xEC00002A, 0xFC000028, 0xEC000028}) | a << 16 | b << 11);
    }
  }

  // A load or store of a floating-point register at a place for its kind.
  u32 AccessFloat(u32 number, bool is_moved, bool stores) {
    if (is_moved) {
      return (stores ? Stfs : Lfs)(number, RandomProgram::kMovedFloats + 4 * Random(16), 13);
    }
    // The upper word of a double in the data is a float.
    const u32 offset = RandomProgram::kDoubles + 8 * Random(24);
    if (Chance(60)) return (stores ? Stfs : Lfs)(number, offset, 13);
    return (stores ? Stfd : Lfd)(number, offset, 13);
  }

  void WriteCompare(u32 chunk, Registers& live, u32 a, u32 b) {
    const u32 field = Pick(writable_, kCondition);
    live.set(kCondition.first + field);
    Emit(chunk, {Chance(50) ? Immediate(11, field << 2, a, Random(0x10000))  // cmpwi
                            : Fields(0x7C000000, field << 2, a, b)});        // cmpw
  }

  void WriteFloatStore(u32 chunk, const Registers& live) {
    const u32 number = Pick(live, kFloat);
    Emit(chunk, {AccessFloat(number, MovedFloats()[kFloat.first + number], true)});
  }

  void WriteStore(u32 chunk, const Registers& live) {
    const u32 kind = Random(4);
    if (kind == 0 && HasAny(live, kFloat)) {
      WriteFloatStore(chunk, live);
    } else if (kind == 1 && HasAny(live, kVector)) {
      Emit(chunk, {Addi(12, 0, RandomProgram::kVectors + 16 * Random(16)),
                   Stvx(Pick(live, kVector), 13, 12)});
    } else {
      Emit(chunk, {Stw(Pick(live, kGeneral), 4 * Random(64), 13)});
    }
  }

  RandomProgram Place() {
    std::vector<u32> order;
    for (u32 i = 1; i < chunks_.size(); ++i) {
      if (chunks_[i].parent == 0) order.push_back(i);
    }
    std::ranges::shuffle(order, random_);
    RandomProgram program;
    std::vector<u32> starts(chunks_.size());
    const auto add = [&](u32 chunk) {
      starts[chunk] = kText + 4 * static_cast<u32>(program.text.size());
      const std::vector<u32>& words = chunks_[chunk].words;
      program.text.insert(program.text.end(), words.begin(), words.end());
    };
    for (u32 first : order) {
      add(first);
      std::vector<u32> behind;
      for (u32 i = 1; i < chunks_.size(); ++i) {
        if (chunks_[i].parent == first) behind.push_back(i);
      }
      std::ranges::shuffle(behind, random_);
      for (u32 i : behind) add(i);
      program.text.resize(program.text.size() + Random(3), Any({0, kNop}));
    }
    const auto address = [&](Position position) {
      return starts[position.chunk] + 4 * position.word;
    };
    for (const Reference& branch : branches_) {
      const u32 from = address(branch.from);
      u32& word = program.text[(from - kText) / 4];
      const u32 distance = address(labels_[branch.to.number]) - from;
      word |= distance & (word >> 26 == 18 ? 0x03FFFFFC : 0xFFFC);
    }
    for (const Datum& word : tables_) {
      program.tables.push_back(word.label.number == 0 ? word.number
                                                      : address(labels_[word.label.number]));
    }
    for (u32 i = 1; i < chunks_.size(); ++i) {
      const Chunk& chunk = chunks_[i];
      const u32 start = address({i, chunk.start});
      if (chunk.start != 0) program.text[(start - kText) / 4 - 2] = starts[handler_];
      const u32 length = static_cast<u32>(chunk.words.size()) - chunk.start;
      if (chunk.is_listed) program.directory[start] = length << 8 | u32{chunk.start != 0} << 31;
    }
    for (u32 i = 0; i < functions_.size(); ++i) {
      program.functions.push_back(address({functions_[i], chunks_[functions_[i]].start}));
      if (called_by_pointer_.contains(i)) program.exports.push_back(program.functions[i]);
    }
    program.entry_point = program.functions[0];
    for (Position place : behind_calls_) program.places_behind_calls.push_back(address(place));
    for (const Reference& branch : branches_) {
      const Position target = labels_[branch.to.number];
      if (std::ranges::count(functions_, target.chunk) != 0 &&
          target.word > chunks_[target.chunk].start) {
        program.places_in_middle.push_back(address(target));
      }
    }
    return program;
  }

  std::mt19937_64 random_;
  std::vector<Chunk> chunks_{1};  // The first is none, so that 0 can stand for no chunk.
  std::vector<Position> labels_{1};
  std::vector<Reference> branches_;
  std::vector<Datum> tables_;
  std::vector<Label> routines_[2][std::size(kBanks)];  // Those that restore, those that save.
  std::vector<Label> entries_;
  std::vector<std::pair<Frame, Label>> ends_;
  std::vector<Position> behind_calls_;
  std::vector<u32> functions_;
  std::set<u32> called_by_pointer_;
  u32 handler_ = 0;  // Its chunk.
  bool in_loop_ = false;

  // The function that is being written.
  u32 number_ = 0;
  u32 function_ = 0;
  Frame frame_{};
  Registers writable_;
};

}  // namespace

RandomProgram MakeRandomProgram(u64 seed) { return Writer(seed).Write(); }

}  // namespace qel::codegen
