/*
 * Checks the registers that the guest's PowerPC code works with on the host: the four-flag
 * condition field and the floating-point control register. The condition tests fill a field
 * through a comparison, a mask or a raw value and read it back with raw(). The control register
 * tests change the real control word of the running thread, so they hold a SavedControlWord and do
 * their arithmetic while the changed word is in force.
 */
#include <qel/ppc.h>

#include <catch2/catch_test_macros.hpp>
#include <limits>

namespace {

using qel::ppc::FPSCRRegister;

TEST_CASE("a condition field is four flags, the first one highest") {
  PPCCRRegister field{};
  for (u32 value = 0; value < 16; ++value) {
    // The high bits must be dropped: 5 goes in as 0xF5 and has to come back as 5.
    field.set_raw(value | 0xF0);
    CHECK(field.raw() == value);
  }
  field.set_raw(0xA);
  CHECK((field.lt == 1 && field.gt == 0 && field.eq == 1 && field.so == 0));
}

TEST_CASE("comparisons follow the type of their operands") {
  constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();
  constexpr u32 kLess = 8, kGreater = 4, kEqual = 2, kUnordered = 1;
  PPCCRRegister field{};
  const PPCXERRegister clear{};
  const PPCXERRegister overflowed{.so = 1};

  field.compare<i64>(-2, -1, clear);
  CHECK(field.raw() == kLess);
  // As u64, -1 is the largest number and so greater than 65535; a signed comparison would say
  // less. The lowest bit of the result is the so flag, copied from the register passed in.
  field.compare<u64>(-1, 65535, overflowed);
  CHECK(field.raw() == (kGreater | 1));
  field.compare<i32>(7, 7, clear);
  CHECK(field.raw() == kEqual);

  struct Case {
    double left, right;
    u32 expected;
  };
  for (const Case& c : {Case{1, 2, kLess},
                        {2, 1, kGreater},
                        {0.0, -0.0, kEqual},
                        {kNaN, 1, kUnordered},
                        {1, kNaN, kUnordered}}) {
    // This overload takes no overflow register. The lowest flag now says that the operands have no
    // order, and a NaN on either side sets that flag alone.
    field.compare(c.left, c.right);
    CHECK(field.raw() == c.expected);
  }
}

TEST_CASE("a vector comparison says whether all or no elements passed") {
  // The field starts with two stale flags, so the first check also shows that setFromMask clears
  // what was there.
  PPCCRRegister field{.gt = 1, .so = 1};
  field.setFromMask(simde_mm_set1_epi32(-1), 0xFFFF);
  CHECK(field.raw() == 8);
  field.setFromMask(simde_mm_castsi128_ps(simde_mm_setzero_si128()), 0xF);
  CHECK(field.raw() == 2);
  // Three of the four elements pass, so the byte mask is 0x0FFF. That is neither full nor zero,
  // and neither flag may be set.
  field.setFromMask(simde_mm_set_epi32(0, -1, -1, -1), 0xFFFF);
  CHECK(field.raw() == 0);
}

// Puts the thread's control word back, so that no other test computes with a changed one.
struct SavedControlWord {
  const u32 saved = FPSCRRegister::getcsr();
  ~SavedControlWord() { FPSCRRegister::setcsr(saved); }
};

TEST_CASE("the guest's rounding mode becomes the host's") {
  const SavedControlWord restore;
  FPSCRRegister fpscr{};
  struct Case {
    u32 guest_mode;
    float third;  // 1/3 as that mode rounds it
  };
  // The numbers go through volatile memory, so that the host computes them here and not the
  // compiler before.
  volatile float one = 1, three = 3;
  // One third lies between the two constants and nearer to the upper one, so modes 0 (nearest) and
  // 2 (up) give the same number, as do 1 (to zero) and 3 (down). The negative quotient tells the
  // modes of each pair apart.
  for (const Case& c :
       {Case{0, 0x1.555556p-2f}, {1, 0x1.555554p-2f}, {2, 0x1.555556p-2f}, {3, 0x1.555554p-2f}}) {
    CAPTURE(c.guest_mode);
    fpscr.storeFromGuest(0xF8 | c.guest_mode);
    volatile float third = one / three;
    volatile float minus_third = -one / three;
    CHECK(third == c.third);
    CHECK(minus_third == (c.guest_mode == 2   ? -0x1.555554p-2f
                          : c.guest_mode == 3 ? -0x1.555556p-2f
                                              : -c.third));
    CHECK(fpscr.loadFromHost() == (0xF8 | c.guest_mode));
  }
}

TEST_CASE("vector code flushes denormals and scalar code keeps them") {
  const SavedControlWord restore;
  FPSCRRegister fpscr{};
  fpscr.InitHost();
  volatile float smallest = std::numeric_limits<float>::denorm_min();
  // A denormal times one is itself, so a zero can only come from flushing.
  const auto flushes = [&] { return smallest * 1.0f == 0; };

  fpscr.disableFlushMode();
  CHECK_FALSE(flushes());
  fpscr.enableFlushMode();
  CHECK(flushes());
  fpscr.disableFlushMode();
  CHECK_FALSE(flushes());
  fpscr.enableFlushModeUnconditional();
  CHECK(flushes());
  fpscr.disableFlushModeUnconditional();
  CHECK_FALSE(flushes());
}

TEST_CASE("restoring the guest's part keeps the host's") {
  const SavedControlWord restore;
  FPSCRRegister fpscr{};
  FPSCRRegister::setcsr(0x9FC0);
  // Bits 0x6000 come from the argument, bit 0x8000 goes because the argument lacks it, and 0x1F80
  // stays from the host's word.
  fpscr.restoreGuestBits(0x6040);
  CHECK(fpscr.csr == 0x7FC0);
  CHECK(FPSCRRegister::getcsr() == 0x7FC0);
}

}  // namespace
