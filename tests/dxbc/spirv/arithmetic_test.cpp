/*
 * Runs a table of single instructions with edge-case operands on the GPU and compares the results
 * bit for bit where possible. The test turns all of kCases into one compute shader: Emit writes
 * each row's instruction twice, and Output stores three result words for the row. One call of Run
 * executes everything, and Matches then judges each word. Rows are found again only by position,
 * so each row must output exactly three words, in table order.
 */
#include <cmath>
#include <limits>

#include "dxbc/compute_fixture.h"

namespace qel::graphics::dxbc {
namespace {

using enum Opcode;

// A register component, written as whichever type reads best.
struct Word {
  constexpr Word(int value) : bits(u32(value)) {}
  constexpr Word(u32 value) : bits(value) {}
  // Only this constructor sets is_float. It matters for expected values: kNaN accepts any NaN,
  // whereas an integer such as 0x7F800001 demands those exact bits, which is how the kMov rows
  // check that a move keeps a NaN's payload.
  constexpr Word(float value) : bits(std::bit_cast<u32>(value)), is_float(true) {}

  u32 bits;
  bool is_float = false;
};

constexpr float kInf = std::numeric_limits<float>::infinity();
constexpr float kNaN = std::numeric_limits<float>::quiet_NaN();
// A true comparison, a division by zero and a bit scan that finds nothing all give this value.
constexpr u32 kOnes = 0xFFFFFFFF;
constexpr u32 kSign = 0x80000000;

enum Option : u32 {
  // Emit passes this on only for the general one-source and two-source forms, so it has no effect
  // in other rows.
  kSaturate = 1,
  kNegate = 2,       // The first source.
  kAbsolute = 4,     // The first source.
  kSecondDest = 8,   // The result is that of the second destination.
  kApproximate = 16  // The driver chooses the last bits.
};

struct Case {
  Opcode opcode;
  // One to four operands in instruction order; their number selects the emitter. For kUBFE that is
  // width, offset, value: {8, 4, 0xABCD} gives (0xABCD >> 4) & 0xFF = 0xBC. Only the low five bits
  // of width and offset count, so {36, 36, 0xAB} acts as {4, 4, 0xAB} and gives 0xA.
  std::vector<Word> sources;
  Word expected;
  u32 options = 0;
};

// (1 + 2^-12)^2 is 1 + 2^-11 + 2^-24, and only a fused operation keeps the last term.
constexpr float kNearOne = 1 + 0x1p-12f;

// clang-format off
const Case kCases[] = {
    {kMov, {0x7F800001}, 0x7F800001},        {kMov, {1}, 1},
    {kMov, {1}, kSign | 1, kNegate},         {kMov, {-2.0f}, 2.0f, kAbsolute},
    {kMov, {kNaN}, 0.0f, kSaturate},         {kMov, {kInf}, 1.0f, kSaturate},
    {kMov, {-1.0f}, 0.0f, kSaturate},        {kMov, {0.25f}, 0.25f, kSaturate},
    {kMovC, {-0.0f, 1, 2}, 1},               {kMovC, {0, 1, 0xFF800001}, 0xFF800001},

    {kAdd, {kInf, -kInf}, kNaN},             {kAdd, {-0.0f, 0.0f}, 0.0f},
    {kAdd, {2.0f, 0.5f}, -1.5f, kNegate | kAbsolute},
    {kAdd, {kInf, -kInf}, 0.0f, kSaturate},
    {kMul, {0.0f, kInf}, kNaN},              {kMul, {-1.0f, 0.0f}, -0.0f},
    {kMAD, {kNearOne, kNearOne, -1.0f}, 0x1p-11f},
    {kDiv, {1.0f, -0.0f}, -kInf},            {kDiv, {0.0f, 0.0f}, kNaN},
    {kDiv, {3.0f, 2.0f}, 1.5f},
    {kRcp, {0.0f}, kInf},                    {kRcp, {-kInf}, -0.0f},     {kRcp, {4.0f}, 0.25f},
    {kMin, {kNaN, 2.0f}, 2.0f},              {kMin, {2.0f, kNaN}, 2.0f}, {kMin, {-1.0f, 1.0f}, -1.0f},
    {kMax, {kNaN, 2.0f}, 2.0f},              {kMax, {2.0f, kNaN}, 2.0f}, {kMax, {-1.0f, 1.0f}, 1.0f},
    {kFrc, {-1.25f}, 0.75f},                 {kFrc, {0x1p30f}, 0.0f},
    {kExp, {3.0f}, 8.0f, kApproximate},      {kExp, {-kInf}, 0.0f},      {kExp, {kInf}, kInf},
    {kLog, {8.0f}, 3.0f, kApproximate},      {kLog, {0.0f}, -kInf},      {kLog, {-1.0f}, kNaN},
    {kRSQ, {4.0f}, 0.5f, kApproximate},      {kRSQ, {0.0f}, kInf},       {kRSQ, {-1.0f}, kNaN},
    {kSqrt, {9.0f}, 3.0f, kApproximate},     {kSqrt, {-1.0f}, kNaN},
    {kSinCos, {0.5235988f}, 0.5f, kApproximate},
    {kSinCos, {3.1415927f}, -1.0f, kApproximate | kSecondDest},
    {kRoundNE, {2.5f}, 2.0f},                {kRoundNE, {-3.5f}, -4.0f},
    {kRoundNI, {-0.5f}, -1.0f},              {kRoundNI, {1.75f}, 1.0f},
    {kRoundZ, {-1.75f}, -1.0f},              {kRoundZ, {kInf}, kInf},
    {kDerivRTXCoarse, {5.0f}, 0},            {kDerivRTXFine, {5.0f}, 0}, {kDerivRTYCoarse, {kNaN}, 0},

    {kEQ, {0.0f, -0.0f}, kOnes},             {kEQ, {kNaN, kNaN}, 0},
    {kNE, {kNaN, kNaN}, kOnes},              {kNE, {0.0f, -0.0f}, 0},
    {kGE, {1.0f, 1.0f}, kOnes},              {kGE, {kNaN, 1.0f}, 0},     {kGE, {0.0f, 1.0f}, 0},
    {kLT, {-kInf, 1.0f}, kOnes},             {kLT, {kNaN, 1.0f}, 0},     {kLT, {1.0f, 1.0f}, 0},
    {kIEq, {kOnes, kOnes}, kOnes},           {kIEq, {kSign, 0}, 0},
    {kINE, {kSign, 0}, kOnes},               {kINE, {kOnes, kOnes}, 0},
    {kILT, {-1, 0}, kOnes},                  {kILT, {3, 3}, 0},
    {kULT, {0, kOnes}, kOnes},               {kULT, {3, 3}, 0},
    {kUGE, {3, 3}, kOnes},                   {kUGE, {0, kOnes}, 0},

    {kIAdd, {kOnes, 2}, 1},                  {kIAdd, {5, 1}, -4, kNegate},
    {kIAdd, {-5, 1}, 6, kAbsolute},          {kIAdd, {kSign, 0}, kSign, kAbsolute},
    {kIMAD, {-3, 4, 5}, -7},                 {kUMAD, {0x10001, 0x10000, 1}, 0x10001},
    {kUMul, {kOnes, kOnes}, 0xFFFFFFFE},     {kUMul, {kOnes, kOnes}, 1, kSecondDest},
    {kUDiv, {kOnes, 10}, 429496729},         {kUDiv, {kOnes, 10}, 5, kSecondDest},
    {kUDiv, {7, 0}, kOnes},                  {kUDiv, {7, 0}, kOnes, kSecondDest},
    {kIMin, {-1, 1}, -1},                    {kIMax, {-1, 1}, 1},
    {kUMin, {kOnes, 1}, 1},                  {kUMax, {kOnes, 1}, kOnes},

    {kAnd, {0b1100, 0b1010}, 0b1000},        {kOr, {0b1100, 0b1010}, 0b1110},
    {kXOr, {0b1100, 0b1010}, 0b0110},        {kNot, {1}, 0xFFFFFFFE},
    {kIShL, {1, 31}, kSign},                 {kIShL, {1, 33}, 2},
    {kUShR, {kSign, 31}, 1},                 {kUShR, {kSign, 32}, kSign},
    {kUBFE, {8, 4, 0xABCD}, 0xBC},           {kUBFE, {0, 4, kOnes}, 0},  {kUBFE, {32, 0, kOnes}, 0},
    {kUBFE, {8, 28, kOnes}, 0xF},            {kUBFE, {36, 36, 0xAB}, 0xA},
    {kIBFE, {8, 4, 0xF80}, -8},              {kIBFE, {8, 4, 0xF7F0}, 127},
    {kIBFE, {32, 4, kOnes}, 0},              {kIBFE, {8, 28, kSign}, -8}, {kIBFE, {33, 33, 2}, -1},
    {kBFI, {8, 4, 0xF12, 0xAAAA}, 0xA12A},   {kBFI, {32, 4, kOnes, 7}, 7},
    {kBFI, {8, 60, 0xFF, 1}, 0xF0000001},
    {kBFRev, {0x80000006}, 0x60000001},
    {kFirstBitHi, {kOnes}, 0},               {kFirstBitHi, {1}, 31},     {kFirstBitHi, {0}, kOnes},
    {kFirstBitLo, {kSign}, 31},              {kFirstBitLo, {6}, 1},      {kFirstBitLo, {0}, kOnes},

    {kFToI, {-1.75f}, -1},                   {kFToI, {kNaN}, 0},
    {kFToI, {0x1p31f}, 0x7FFFFFFF},          {kFToI, {-kInf}, kSign},
    {kFToU, {3e9f}, 3000000000u},            {kFToU, {kNaN}, 0},
    {kFToU, {0x1p32f}, kOnes},               {kFToU, {-1.0f}, 0},
    {kIToF, {kSign}, -0x1p31f},              {kIToF, {0x1000001}, 0x1p24f},
    {kUToF, {kOnes}, 0x1p32f},
    {kF32ToF16, {-65504.0f}, 0xFBFF},        {kF32ToF16, {kInf}, 0x7C00},
    {kF32ToF16, {0x1p-24f}, 1},
    {kF16ToF32, {0xFFFF3C00}, 1.0f},         {kF16ToF32, {1}, 0x1p-24f}, {kF16ToF32, {0x7E00}, kNaN},

    // Every component of a source has the same value here.
    {kDP2, {3.0f, 2.0f}, 12.0f},             {kDP4, {3.0f, 2.0f}, 24.0f}, {kDP4, {0.0f, kInf}, kNaN},
};
// clang-format on

void Emit(Assembler& a, const Case& row, const Dest& dest, std::vector<Src> s) {
  // The absolute value comes first, so both options together mean -|x|: the kAdd row with 2 and
  // 0.5 gives -2 + 0.5 = -1.5.
  if (row.options & kAbsolute) s[0] = s[0].Abs();
  if (row.options & kNegate) s[0] = -s[0];
  const Opcode opcode = row.opcode;
  // kIAdd needs its sources marked as integers for the modifiers to work on two's complement:
  // negating 5 and adding 1 gives -4. In the kMov row, negating 1 flips just the top bit and gives
  // kSign | 1.
  const u32 integers = opcode == kIAdd ? 0b1111 : 0;
  const bool saturate = row.options & kSaturate;
  // An instruction with two results has just one of them written per row; the other goes to null.
  // kUMul of kOnes by itself thus has a row for the high half, 0xFFFFFFFE, and one for the low
  // half, 1.
  const Dest first = row.options & kSecondDest ? Dest::Null() : dest;
  const Dest second = row.options & kSecondDest ? dest : Dest::Null();
  if (opcode == kDP2) return a.OpDP2(dest, s[0], s[1]);
  if (opcode == kDP4) return a.OpDP4(dest, s[0], s[1]);
  // The opcodes with two destinations must be caught before the checks on the number of sources,
  // which would otherwise send them to the forms with one destination.
  if (opcode == kSinCos) return a.OpSinCos(first, second, s[0]);
  if (opcode == kUDiv) return a.OpUDiv(first, second, s[0], s[1]);
  if (opcode == kUMul) return a.OpUMul(first, second, s[0], s[1]);
  if (s.size() == 1) return a.EmitAluOp(opcode, integers, dest, s[0], saturate);
  if (s.size() == 2) return a.EmitAluOp2(opcode, integers, dest, s[0], s[1], saturate);
  if (s.size() == 3) return a.EmitAluOp3(opcode, integers, dest, s[0], s[1], s[2]);
  a.EmitAluOp4(opcode, integers, dest, s[0], s[1], s[2], s[3]);
}

// The NaN check comes first, as no comparison with a NaN can succeed. Without kApproximate the
// bits must agree, which tells -0.0 from 0.0. A row that expects an infinity can't use
// kApproximate, because the difference of two equal infinities is NaN.
bool Matches(const Case& row, u32 bits) {
  const float expected = std::bit_cast<float>(row.expected.bits);
  const float actual = std::bit_cast<float>(bits);
  if (row.expected.is_float && std::isnan(expected)) return std::isnan(actual);
  // The tolerance is absolute and suits the small expected values here: near 8, the largest, it
  // allows about ten steps of a float.
  if (row.options & kApproximate) return std::abs(actual - expected) < 1e-5f;
  return bits == row.expected.bits;
}

// The driver folds literals with other code than it runs, so each case takes both routes: from
// memory into a vector, and from literals into a scalar.
TEST_CASE_METHOD(test::ComputeFixture, "arithmetic gives the specified results for edge values") {
  std::vector<u32> inputs;
  for (const Case& row : kCases) {
    std::vector<Src> loaded, literals;
    // The address must be taken before this row's words are appended, so that its first source
    // lands in r0.x. Components past the row's last source hold unrelated words and are not used.
    a.OpLdRaw(Dest::R(0), Src::LU(u32(4 * inputs.size())), Src::T(0, 0));
    for (const Word& source : row.sources) {
      loaded.push_back(Src::R(0).Select(u32(loaded.size())));
      literals.push_back(Src::LU(source.bits));
      inputs.push_back(source.bits);
    }
    // The masks are disjoint, so both routes share r1: y and w hold the results from memory, z the
    // one from literals.
    Emit(a, row, Dest::R(1, 0b1010), loaded);
    Emit(a, row, Dest::R(1, 0b0100), literals);
    Output(Src::R(1, Swizzle("ywz")), 3);
  }
  const std::vector<u32> results = Run(inputs);
  for (std::size_t i = 0; i < results.size(); ++i) {
    // Word 7, for example, belongs to case 2 and is its second result from memory (w); a remainder
    // of 2 means literals.
    const Case& row = kCases[i / 3];
    INFO("case " << i / 3 << ", opcode " << u32(row.opcode) << (i % 3 == 2 ? ", literals" : "")
                 << std::hex << ": " << row.sources[0].bits << " gives " << results[i] << ", not "
                 << row.expected.bits);
    CHECK(Matches(row, results[i]));
  }
}

}  // namespace
}  // namespace qel::graphics::dxbc
