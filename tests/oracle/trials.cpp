/*
 * Makes the instruction words and the start states of trials, all drawn from a generator seeded
 * with the caller's seed, the instruction and an index. MakeWords fills the free fields of an
 * opcode and draws again until the word has a defined meaning. MakeState then needs that finished
 * word, since it fills the registers to suit the instruction and finally bends the address
 * registers so that the access hits the state's memory. The order and number of draws are part of
 * the result: one draw more changes all later values, and recorded results no longer fit.
 */
#include "oracle/trials.h"

#include <qel/ppc/single.h>

#include <algorithm>
#include <bit>
#include <limits>
#include <span>

#include "oracle/fields.h"

namespace qel::oracle {
namespace {

using codegen::Opcode;
using codegen::Operand;

constexpr u32 kLwarx = 0x7C000028;
constexpr u32 kLdarx = 0x7C0000A8;
constexpr int kMemorySize = sizeof(GuestState::memory);

// The same numbers for the same seed on every machine, unlike the standard library's distributions.
class Random {
 public:
  explicit Random(u64 seed) : state_(seed) {}

  u64 operator()() {
    // The state moves on by an odd constant, so it takes every 64-bit value before it repeats. The
    // lines below only mix a copy of it.
    u64 value = state_ += 0x9E3779B97F4A7C15;
    value = (value ^ value >> 30) * 0xBF58476D1CE4E5B9;
    value = (value ^ value >> 27) * 0x94D049BB133111EB;
    return value ^ value >> 31;
  }

  // A number below `limit`.
  int Below(int limit) { return static_cast<int>((*this)() % static_cast<u64>(limit)); }

  template <typename T, std::size_t N>
  T OneOf(const T (&values)[N]) {
    return values[Below(N)];
  }

 private:
  u64 state_;
};

template <typename Range, typename T>
bool Contains(const Range& range, const T& value) {
  return std::ranges::find(range, value) != std::end(range);
}

bool Has(const Opcode& opcode, Operand operand) { return Contains(opcode.operands, operand); }

u32 Read(Operand operand, u32 word) { return FieldOf(operand).Read(word); }

void Write(Operand operand, u32 value, u32& word) {
  const Field field = FieldOf(operand);
  // Writing all ones gives the mask of the field, so the old value is cleared before the new one
  // goes in.
  word = (word & ~field.Write(~0u)) | field.Write(value);
}

bool IsConditionalStore(const Opcode& opcode) {
  return opcode.name == std::string_view("stwcx.") || opcode.name == std::string_view("stdcx.");
}

bool HasDisplacement(const Opcode& opcode) {
  return Has(opcode, Operand::D) || Has(opcode, Operand::DS);
}

// Loads and stores that leave the address in its base register.
bool IsUpdateForm(const Opcode& opcode) {
  const std::string_view name = BaseName(opcode);
  // A final "u" counts only beside a displacement, as names like "mftbu" end in it too.
  return (HasDisplacement(opcode) && name.ends_with('u')) || name.ends_with("ux");
}

bool AccessesMemory(const Opcode& opcode) {
  return HasDisplacement(opcode) || IsUpdateForm(opcode) ||
         (Has(opcode, Operand::RA0) && Has(opcode, Operand::RB));
}

bool TakesVectorFloats(std::string_view name) {
  return (name.contains("fp") && !name.contains("xwfp")) || name.starts_with("vrfi") ||
         name.starts_with("vct") || name.starts_with("vpkd3d");
}

// Numbers that have no meaning, or one that is left to the processor.
bool IsMeaningful(const Opcode& opcode, u32 word) {
  // The random bits may have turned the word into another instruction that shares the opcode's
  // fixed bits.
  if (codegen::FindOpcode(word) != &opcode) return false;
  const std::string_view name = BaseName(opcode);
  const u32 number = Read(Operand::UIMM, word);
  if (name == "vspltb") return number < 16;
  if (name == "vsplth") return number < 8;
  if (name == "vspltw" || name == "vspltw128") return number < 4;
  if (name == "vrlimi128") return number < 16;
  if (name == "vupkd3d128") return number >> 2 < 7;
  if (name == "dcbf") return Read(Operand::RT, word) == 0;
  if (name == "vpkd3d128") return Read(Operand::X, word) < 7;
  // These forms name a single condition field, so exactly one of the eight mask bits has to be
  // set.
  if (name == "mfocrf" || name == "mtocrf") return std::has_single_bit(word >> 12 & 0xFF);

  const u32 base = Read(Operand::RA, word);
  if (IsUpdateForm(opcode)) {
    // A load that updates its base cannot also load into it. Only a general target can clash,
    // hence the test for RT.
    const bool is_load = name.starts_with('l') && Has(opcode, Operand::RT);
    return base != 0 && !(is_load && base == Read(Operand::RT, word));
  }
  // Base 0 means the number zero and not r0, so a displacement alone could not reach the state's
  // memory.
  return !HasDisplacement(opcode) || base != 0;
}

u32 PickRegister(Operand operand, bool few, Random& random) {
  const RegisterKind kind = RegisterKindOf(operand);
  // A field of all ones gives the highest number: 31 for five bits, so 32 registers.
  const int count = static_cast<int>(FieldOf(operand).Read(~0u)) + 1;
  // Few registers, so that one often is several operands.
  u32 number = random.Below(few ? 4 : count);
  // r1 keeps the state's address, which MakeState puts there, so no operand may use it. Among few
  // registers r3 thus comes up twice as often as r0 or r2.
  if (kind == RegisterKind::kGeneral && number == 1) number = 3;
  return number;
}

// ---- Register contents

u64 IntegerBits(Random& random) {
  static constexpr u64 kEdges[] = {0,
                                   1,
                                   2,
                                   31,
                                   32,
                                   33,
                                   40,
                                   63,
                                   64,
                                   127,
                                   0xFFFFFFFFFFFFFFFF,
                                   0x8000000000000000,
                                   0x7FFFFFFFFFFFFFFF,
                                   0x80000000,
                                   0xFFFFFFFF80000000,
                                   0x7FFFFFFF,
                                   0xFFFFFFFF,
                                   0x100000000};
  // A quarter are any bits, a quarter are shifted right by 0 to 63 so that all magnitudes occur,
  // and half are edges of shifts and of 32-bit and 64-bit ranges.
  switch (random.Below(4)) {
    case 0:
      return random();
    case 1:
      return random() >> random.Below(64);
    default:
      return random.OneOf(kEdges);
  }
}

// A quarter of a small number. Products of two, and sums of a few of these, are exact.
float SmallNumber(Random& random) { return static_cast<float>(random.Below(4001) - 2000) / 4; }

// All can be written as a float.
double SimpleFloat(Random& random) {
  static constexpr double kInfinity = std::numeric_limits<double>::infinity();
  // 0x1.8p31 is too large for a signed word but not for an unsigned one, and 0x1p-127 is a
  // denormal as a float, though not as a double.
  static constexpr double kEdges[] = {
      0.0,      -0.0,      1.0,       -1.0,
      0.5,      1.5,       2.5,       -2.5,
      0x1.8p31, -0x1.8p31, kInfinity, -kInfinity,
      0x1p63,   -0x1p63,   0x1p-127,  std::numeric_limits<double>::quiet_NaN(),
      0x1p31,   -0x1p31,   0x1p32,    9.0};
  return random.Below(3) == 0 ? random.OneOf(kEdges) : SmallNumber(random);
}

// A word for a single-precision load or store: a simple number, any word, or mostly a NaN.
u32 SingleWord(Random& random) {
  if (random.Below(2) == 0) return std::bit_cast<u32>(static_cast<float>(SimpleFloat(random)));
  const u32 word = static_cast<u32>(random());
  return random.Below(2) == 0 ? word : word | 0x7F800000;
}

u64 FloatBits(const Opcode& opcode, Random& random) {
  // These move, test or convert the register's raw bits, so they need no sensible float.
  static constexpr std::string_view kTakeAnyBits[] = {"fcfid", "fmr",    "fneg",  "fabs",
                                                      "fnabs", "fsel",   "stfd",  "stfdu",
                                                      "stfdx", "stfdux", "stfiwx"};
  const std::string_view name = BaseName(opcode);
  if (Contains(kTakeAnyBits, name)) return IntegerBits(random);
  if (name == "mtfsf") return random.Below(4);  // Traps on floating-point errors stay off.
  // The register holds a widened single, so the store has an exact word to give back.
  if (name.starts_with("stfs")) return std::bit_cast<u64>(ppc::WidenSingle(SingleWord(random)));
  return std::bit_cast<u64>(SimpleFloat(random));
}

// Floats that carry packed numbers in their lowest bits, and some that do not fit.
float PackedFloat(Random& random) {
  // Around the limits of a half: 65504 is its largest number, 0x1p-14 its smallest normal one,
  // 0x1p-20 a denormal, and 0x1.8p-25 is below the smallest denormal.
  static constexpr float kEdges[] = {
      0.0f,      -0.0f,    1.0f,     65504.0f,   65505.0f,
      -65536.0f, 0x1p-14f, 0x1p-20f, 0x1.8p-25f, std::numeric_limits<float>::quiet_NaN()};
  const int three = std::bit_cast<int>(3.0f);
  switch (random.Below(4)) {
    case 0:
      return random.OneOf(kEdges);
    case 1:
      return SmallNumber(random);
    case 2:
      // Reaches from -550 to 549 and so just past the 10-bit limits of -511 and 511. The case
      // below does the same for halfwords, whose limits are -32767 and 32767.
      return std::bit_cast<float>(three + random.Below(1100) - 550);
    default:
      return std::bit_cast<float>(three + random.Below(70000) - 35000);
  }
}

GuestVector VectorBits(const Opcode& opcode, Random& random) {
  static constexpr u8 kByteEdges[] = {0, 1, 0x7F, 0x80, 0xFF};
  static constexpr u16 kHalfwordEdges[] = {0,     1,      0x7F,   0x80,   0xFF,
                                           0x100, 0x7FFF, 0x8000, 0xFF7F, 0xFFFF};
  static constexpr u32 kWordEdges[] = {0,          0x7FFF,     0x8000,     0x10000,
                                       0x7FFFFFFF, 0x80000000, 0xFFFF7FFF, 0xFFFFFFFF};
  const std::string_view name = BaseName(opcode);
  GuestVector vector;
  if (TakesVectorFloats(name)) {
    for (int i = 0; i < 4; ++i) {
      // Dot products get small quarters, whose sums are exact, so the order of the additions
      // cannot show.
      vector.Set(i, name == "vpkd3d128"         ? PackedFloat(random)
                    : name.starts_with("vmsum") ? SmallNumber(random)
                                                : static_cast<float>(SimpleFloat(random)));
    }
    return vector;
  }
  // Kind 0 has byte edges, 1 halfword edges, 2 word edges, and 3 and 4 stay random. Kinds 1 and 2
  // overwrite all sixteen bytes drawn first, yet those draws still advance the generator.
  const int kind = random.Below(5);
  for (int i = 0; i < 16; ++i)
    vector.Set(i, kind == 0 ? random.OneOf(kByteEdges) : static_cast<u8>(random()));
  if (kind == 1) {
    for (int i = 0; i < 8; ++i) vector.Set(i, random.OneOf(kHalfwordEdges));
  } else if (kind == 2) {
    for (int i = 0; i < 4; ++i) vector.Set(i, random.OneOf(kWordEdges));
  }
  return vector;
}

// Chooses the base and index registers so that the access falls into the state's memory.
void PlaceAddress(const Opcode& opcode, u32 word, int offset, GuestState& state) {
  const u32 base = Read(Operand::RA, word);
  const u32 index = Read(Operand::RB, word);
  const u64 address = kStateAddress + offset;
  if (HasDisplacement(opcode)) {
    // The lowest two bits of a DS form belong to the opcode and are cleared. The cast keeps the
    // sign: a word ending in FFF9 gives -8, so the base becomes the address plus 8.
    const i16 displacement = static_cast<i16>(Has(opcode, Operand::DS) ? word & ~3u : word);
    state.r[base] = address - displacement;
  } else if (base == 0) {
    // Base 0 counts as zero here too, so the index carries the whole address.
    state.r[index] = address;
  } else if (base == index) {
    // The register is added to itself, so it holds half. MakeState has made the offset even for
    // this.
    state.r[base] = address / 2;
  } else {
    // The index keeps its random content. The difference may wrap, and the sum wraps back to the
    // address.
    state.r[base] = address - state.r[index];
  }
}

// Beside the nearest number, the other directions take their turn where a processor, its emulator
// and generated code agree about them: vector instructions heed the direction here and not there,
// and the emulator rounds a negated sum after the negation.
u64 RoundingMode(const Opcode& opcode, int index) {
  const bool is_vector = opcode.value >> 26 <= 6;
  if (is_vector || BaseName(opcode).starts_with("fnm") || index % 8 < 4) return 0;
  // Of eight indexes the first five round to nearest, then 5, 6 and 7 give modes 1, 2 and 3.
  // Recorded results use only indexes 0 and 1, so other modes appear in random runs alone.
  return index % 4;
}

// The product is a tie between two floats, and a tiny addend decides how the result is rounded.
void PlaceTie(u32 word, Random& random, GuestState& state) {
  // An odd multiple of 0x1p-23 times 1.5 ends in half a unit of a float. With 1 the product is 1.5
  // + 1.5 * 0x1p-23, midway between two floats. The factor stays below 1.25, so the product stays
  // below 2 and the unit holds. The addend is too small for a double, so rounding to a double
  // first would lose it.
  const double factor = 1 + (2 * random.Below(0x100000) + 1) * 0x1p-23;
  state.f[Read(Operand::FRA, word)] = std::bit_cast<u64>(factor);
  state.f[Read(Operand::FRC, word)] = std::bit_cast<u64>(1.5);
  // Written last, so if FRB shares a register with a factor, the addend replaces it and there is
  // no tie.
  state.f[Read(Operand::FRB, word)] = std::bit_cast<u64>(random.Below(2) == 0 ? 0x1p-60 : -0x1p-60);
}

void FillMemory(const Opcode& opcode, Random& random, GuestState& state) {
  const bool holds_floats = BaseName(opcode).starts_with("lfs");
  for (int i = 0; i < kMemorySize; i += 4) {
    const u32 word = holds_floats ? SingleWord(random) : static_cast<u32>(random());
    memory::store_and_swap<u32>(&state.memory[i], word);
  }
}

}  // namespace

std::string_view BaseName(const Opcode& opcode) {
  std::string_view name = opcode.name;
  if (name.ends_with('.')) name.remove_suffix(1);
  return name;
}

std::string_view ReasonToSkip(const Opcode& opcode) {
  const std::string_view name = opcode.name;
  const u32 primary = opcode.value >> 26;
  // Primary opcode 19 mixes branches with operations on the condition register, and only the
  // latter and isync are tried. The text equals that of the next line because the report groups
  // names by their reason.
  if (primary == 19 && !name.starts_with("cr") && name != "mcrf" && name != "isync")
    return "since whole programs show branches";
  if (primary >= 16 && primary <= 18) return "since whole programs show branches";
  if (name.starts_with("tw") || name.starts_with("td")) return "since traps only leave a message";
  if (name.starts_with("mffs")) return "since the flags of results are not kept";
  static constexpr std::string_view kMachine[] = {"mfmsr", "mtmsrd", "mftb", "mftbu", "attn"};
  if (Contains(kMachine, name)) return "since the machine decides and not the processor";
  return {};
}

int WordCount(const Opcode& opcode) {
  const std::string_view name = BaseName(opcode);
  const bool has_many_cases = name.ends_with("d3d128") || name.starts_with("lvlx") ||
                              name.starts_with("lvrx") || name.starts_with("stvlx") ||
                              name.starts_with("stvrx");
  return has_many_cases ? 16 : 4;
}

Words MakeWords(const Opcode& opcode, int index, u64 seed) {
  // The opcode fills the upper half and the index the lower one, so each instruction has its own
  // sequence, whatever other instructions the table holds.
  Random random(seed ^ u64{opcode.value} << 32 ^ index);
  // Collects the bits that random numbers must not touch: those of the opcode and the register
  // fields, which PickRegister fills.
  u32 fixed = opcode.mask;
  for (Operand operand : opcode.operands) {
    if (RegisterKindOf(operand) != RegisterKind::kNone) fixed |= FieldOf(operand).Write(~0u);
  }
  u32 word;
  // Beside random numbers, the highest and the lowest are tried.
  u32 numbers = index == 2 ? ~0u : index == 3 ? 0 : static_cast<u32>(random());
  do {
    // An odd index draws from few registers, an even one from all.
    word = opcode.value | (numbers & ~fixed);
    for (Operand operand : opcode.operands) {
      if (RegisterKindOf(operand) != RegisterKind::kNone) {
        Write(operand, PickRegister(operand, index % 2 == 1, random), word);
      }
      if (operand == Operand::RB_RT) Write(Operand::RB, Read(Operand::RT, word), word);
    }
    // The extremes of indexes 2 and 3 get one attempt. For vspltw a field of all ones is above 3,
    // so index 2 goes on with random numbers.
    numbers = static_cast<u32>(random());
  } while (!IsMeaningful(opcode, word));

  // A conditional store needs a reservation, so a load of the same width goes before it, with the
  // RA and RB fields copied to reach the same address.
  if (!IsConditionalStore(opcode)) return {kNop, word};
  // The register that the load needs has to be none of the store's.
  u32 load = (BaseName(opcode) == "stwcx" ? kLwarx : kLdarx) | (word & 0x001FF800);
  // At most three numbers are excluded, so the search ends at 28 or above. Loading into one of
  // them would change the stored value or the address.
  u32 target = 31;
  while (target == Read(Operand::RT, word) || target == Read(Operand::RA, word) ||
         target == Read(Operand::RB, word)) {
    --target;
  }
  Write(Operand::RT, target, load);
  return {load, word};
}

GuestState MakeState(const Opcode& opcode, const Words& words, int index, u64 seed) {
  // Seeded with the word and not the opcode, so two words of one instruction meet different
  // registers.
  Random random(seed ^ u64{words[1]} << 32 ^ index);
  GuestState state{};
  for (be_u64& r : state.r) r = IntegerBits(random);
  for (be_u64& f : state.f) f = FloatBits(opcode, random);
  for (GuestVector& v : state.v) v = VectorBits(opcode, random);
  // Has to follow the random fill, which also covers r1.
  state.r[1] = kStateAddress;
  state.lr = random();
  state.ctr = random();
  state.cr = static_cast<u32>(random());
  state.xer = static_cast<u32>(random()) & 0xE0000000;
  state.fpscr = RoundingMode(opcode, index);
  FillMemory(opcode, random, state);
  // fsel has the same three operands but only selects one, so a tie would mean nothing to it.
  const bool is_multiply_add =
      Has(opcode, Operand::FRC) && Has(opcode, Operand::FRB) && BaseName(opcode) != "fsel";
  if (is_multiply_add && index % 2 == 1) PlaceTie(words[1], random, state);

  // The offset leaves at least 16 bytes up to the end of the memory. Steps of 17 move the distance
  // by one: index 1 gives offset 17 and distance 1, index 2 gives 34 and 2.
  if (AccessesMemory(opcode)) {
    // Steps through all distances from a 16-byte boundary.
    int offset = index * 17 % (kMemorySize - 15);
    // Reservations need aligned addresses, and 8 bytes suit both widths.
    if (IsConditionalStore(opcode) || BaseName(opcode).ends_with("arx")) offset &= ~7;
    // Keeps the load on one of the words that FillMemory prepared as a single.
    if (BaseName(opcode).starts_with("lfs")) offset &= ~3;
    if (Read(Operand::RA, words[1]) == Read(Operand::RB, words[1])) offset &= ~1;
    // It stores up to 32 registers, or 128 bytes, far more than the 16 that the offset leaves.
    if (BaseName(opcode) == "stmw") offset = 0;
    // Comes last because it computes the base from the final content of the index register.
    PlaceAddress(opcode, words[1], offset, state);
  }
  return state;
}

}  // namespace qel::oracle
