/*
 * Tests the smaller groups of kernel exports, mostly by calling them by name on a guest thread and
 * comparing what they return or leave in guest memory. Tables of cases pair an input with its
 * expected result, and CAPTURE names the case that failed. The GPU and sound tests compare whole
 * runs of words, so that a stray write shows up as well. The test of the fatal export needs a
 * program that ends, so it goes through RunToDeath.
 */
#include <qel/chrono/clock.h>
#include <qel/cvar.h>
#include <qel/graphics/video_mode_util.h>
#include <qel/kernel/video_mode.h>

#include <algorithm>
#include <array>

#include "captured_log.h"
#include "death.h"
#include "kernel/export_fixture.h"
#include "kernel/xboxkrnl/calls.h"

// The small families: time, errors, video, settings, cryptography and debugging.

namespace {

using namespace qel;
using test::ExportFixture;

TEST_CASE_METHOD(ExportFixture, "times become dates and dates become times") {
  // Times count units of 100 ns from the start of 1601. The fields are year, month, day, hour,
  // minute, second, millisecond and weekday, with Sunday as 0. The second case is the last
  // millisecond of a leap day: its final 9990000 units are 999 ms.
  const struct {
    u64 time;
    std::array<be_u16, 8> fields;
  } cases[] = {
      {0, {1601, 1, 1, 0, 0, 0, 0, 1}},
      {127225727999990000, {2004, 2, 29, 23, 59, 59, 999, 0}},
  };
  OnThread([&] {
    const auto time = New<be_u64>();
    for (const auto& [value, expected] : cases) {
      CAPTURE(value);
      const auto fields = New<std::array<be_u16, 8>>();
      Call("RtlTimeToTimeFields", New<be_u64>(value), fields);
      // The fields lie in guest byte order, so both sides are unwrapped with get before they are
      // compared.
      CHECK(std::ranges::equal(*fields, expected, {}, &be_u16::get, &be_u16::get));
      CHECK(Call("RtlTimeFieldsToTime", fields, time) == 1);
      CHECK(*time == value);
    }
    // 2023 has no 29 February, so the conversion must refuse the date by returning 0.
    const auto leap_day = New<std::array<be_u16, 8>>({2023, 2, 29, 0, 0, 0, 0, 0});
    CHECK(Call("RtlTimeFieldsToTime", leap_day, time) == 0);
    const u64 before = chrono::Clock::QueryGuestSystemTime();
    Call("KeQuerySystemTime", time);
    // The clock runs on during the test, so the time is checked to lie between two readings
    // instead of against one value.
    CHECK((before <= *time && *time <= chrono::Clock::QueryGuestSystemTime()));
    CHECK(Call("KeQueryPerformanceFrequency") == 50'000'000);
  });
}

TEST_CASE("statuses have the codes that programs know") {
  using kernel::xboxkrnl::plRtlNtStatusToDosError;
  // Besides known codes there are three rules here: 0xC0070057 carries its error in the low 16
  // bits (0x57 is 87), 0xE0001234 comes back unchanged, and 0xC0123456, which has no counterpart,
  // becomes 317.
  const struct {
    X_STATUS status;
    u32 error;
  } cases[] = {{0, 0},           {0xC0000034, 2},          {0x80000006, 18}, {0xC0000263, 127},
               {0xC0070057, 87}, {0xE0001234, 0xE0001234}, {0xC0123456, 317}};
  for (const auto& [status, error] : cases) {
    CAPTURE(status);
    CHECK(plRtlNtStatusToDosError(status) == error);
  }
}

TEST_CASE("a resolution is a preset's name or two numbers") {
  using graphics::video_mode_util::TryParseResolutionPreset;
  // A width of 0 marks text that must be refused. Spaces, letter case and dashes do not matter,
  // which is why "-1920x1080" gives 1920 and not a negative width. A missing or zero number is
  // refused, and so is one too large for 32 bits.
  const struct {
    const char* text;
    i32 width;
    i32 height;
  } cases[] = {{"1920-x-1080", 1920, 1080},
               {" 4K ", 3840, 2160},
               {"720P", 1280, 720},
               {"-1920x1080", 1920, 1080},
               {"FullHD", 0, 0},
               {"x1080", 0, 0},
               {"1920x", 0, 0},
               {"0x720", 0, 0},
               {"1x99999999999", 0, 0},
               {"", 0, 0}};
  for (const auto& [text, width, height] : cases) {
    CAPTURE(text);
    i32 parsed[] = {0, 0};
    CHECK(TryParseResolutionPreset(text, parsed[0], parsed[1]) == (width != 0));
    CHECK((parsed[0] == width && parsed[1] == height));
  }
}

TEST_CASE_METHOD(ExportFixture, "the video mode follows the settings") {
  const auto mode = New<system::X_VIDEO_MODE>();
  OnThread([&] { Call("VdQueryVideoMode", mode); });
  CHECK((mode->display_width == 1280 && mode->display_height == 720 && mode->refresh_rate == 60));
  CHECK((mode->is_widescreen == 1 && mode->is_hi_def == 1));
  // The flag is global to the program, so it goes back to its default right after the call, before
  // later tests can see 480p.
  cvar::SetFlagByName("resolution", "480p");
  kernel::xboxkrnl::VdQueryVideoMode(mode.host_address());
  cvar::ResetToDefault("resolution");
  CHECK((mode->display_width == 640 && mode->display_height == 480));
  CHECK((mode->is_widescreen == 0 && mode->is_hi_def == 0));
}

TEST_CASE_METHOD(ExportFixture, "without a GPU its calls are ignored, and said to be once") {
  // The log must be capturing before the first call, since the second one adds no message.
  test::CapturedLog log;
  OnThread([&] {
    Call("VdInitializeRingBuffer", 0, 0);
    Call("VdInitializeRingBuffer", 0, 0);
  });
  CHECK(std::ranges::count(log.Messages(),
                           "VdInitializeRingBuffer: no GPU emulation loaded (gpu_plugin not set); "
                           "call ignored") == 1);
}

TEST_CASE_METHOD(ExportFixture, "a swap is a command for the GPU") {
  // The swap fills 64 words. The 65th is there to show that nothing is written past them.
  const auto commands = NewArray<be_u32>(65);
  const auto value = [&](u32 number) { return New<be_u32>(number); };
  OnThread([&] {
    Call("VdSwap", commands, 0, 0, 0, 0, value(0x1F00000), value(0), value(0), value(1280),
         value(720));
  });
  // Without a description the swap command comes first. Its address, width and height are the
  // values behind the pointers passed above, and they land in words 2 to 4.
  const u32 expected[] = {0xC0036400, 0x53574150, 0x1F00000, 1280, 720, 0x80000000};
  CHECK(std::equal(std::begin(expected), std::end(expected), commands.host_address()));
  CHECK((commands.host_address()[63] == 0x80000000 && commands.host_address()[64] == 0));
}

TEST_CASE_METHOD(ExportFixture, "a swap first makes the front buffer fetch constant 0") {
  // The second word of the description loses its top three bits. With 0xE at the top, 0x1000 is
  // added as well: 0xE1F00086 becomes 0x01F01086, while 0xA1F00086 becomes just 0x01F00086.
  const struct {
    u32 given, written;
  } addresses[] = {{0xA1F00086, 0x01F00086}, {0xE1F00086, 0x01F01086}, {0x01F00086, 0x01F00086}};
  for (const auto& [given, written] : addresses) {
    const auto commands = NewArray<be_u32>(65);
    const auto description = NewArray<be_u32>(6);
    std::ranges::copy(std::array<u32, 6>{10, given, 12, 13, 14, 15}, description.host_address());
    const auto one = New<be_u32>(1u);
    OnThread([&] { Call("VdSwap", commands, description, 0, 0, 0, one, one, one, one, one); });
    // One header and the six words of the description precede the swap command, which therefore
    // starts at word 7 instead of 0. The other five words of the description are copied unchanged.
    const u32 expected[] = {0x00054800, 10, written, 12, 13, 14, 15, 0xC0036400, 0x53574150};
    CHECK(std::equal(std::begin(expected), std::end(expected), commands.host_address()));
    CHECK((commands.host_address()[63] == 0x80000000 && commands.host_address()[64] == 0));
  }
}

TEST_CASE_METHOD(ExportFixture, "a title tells the sound decoder what to decode") {
  using Record = std::array<be_u32, 16>;
  const struct {
    const char* name;
    u32 word;
    u32 bits;  // of the word, for the greatest value
    const char* getter;
  } fields[] = {
      {"XMASetInputBuffer0Valid", 0, 0x00100000, "XMAIsInputBuffer0Valid"},
      {"XMASetInputBuffer1Valid", 0, 0x00200000, "XMAIsInputBuffer1Valid"},
      {"XMASetOutputBufferValid", 1, 0x80000000, "XMAIsOutputBufferValid"},
      {"XMASetInputBufferReadOffset", 2, 0x03FFFFFF, "XMAGetInputBufferReadOffset"},
      {"XMASetOutputBufferReadOffset", 9, 0x0000001F, "XMAGetOutputBufferReadOffset"},
  };
  OnThread([&] {
    for (const auto& [name, word, bits, getter] : fields) {
      CAPTURE(name);
      const auto context = New<Record>();
      CHECK(Call(getter, context) == 0);
      // All ones is more than the fields can hold, so the setter has to cut the value down and
      // keep it out of the neighbouring bits. The comparison of the whole record below would show
      // a spill.
      CHECK(Call(name, context, 0xFFFFFFFF) == 0);
      Record expected{};
      expected[word] = bits;
      CHECK(std::ranges::equal(*context, expected, {}, &be_u32::get, &be_u32::get));
      // The getter returns the field moved down to bit 0: 0x80000000 reads as 1, and 0x03FFFFFF
      // stays as it is.
      CHECK(Call(getter, context) == bits >> std::countr_zero(bits));
    }
    // The bits around the packet counts are already set, so a setter that overwrote the whole word
    // would be noticed. Words 0 and 4 also hold five set bits in a row, which read as 31 below.
    const auto context = New<Record>({0xF8FFF000, 0xFFFFF000, 0, 0, 0x7C000000});
    CHECK(Call("XMASetInputBuffer0", context, 0x1000, 3) == 0);
    CHECK(Call("XMASetInputBuffer1", context, 0x2000, 4) == 0);
    // The counts 3 and 4 went into the low 12 bits, and the rest of both words survived.
    CHECK(((*context)[0] == 0xF8FFF003 && (*context)[1] == 0xFFFFF004));
    CHECK(((*context)[5] == 0x1000 && (*context)[6] == 0x2000));
    CHECK(Call("XMAGetOutputBufferWriteOffset", context) == 31);
    CHECK(Call("XMAGetPacketMetadata", context) == 31);
  });
}

TEST_CASE_METHOD(ExportFixture, "the title reads the console's settings") {
  OnThread([&] {
    const auto value = New<be_u32>();
    const auto size = New<be_u16>();
    CHECK(Call("ExGetXConfigSetting", 3, 9, value, 4, size) == 0);
    CHECK((*value == 1 && *size == 4));
    // The setting takes 4 bytes, so room for 2 is an error and not a partial copy.
    CHECK(Call("ExGetXConfigSetting", 3, 9, value, 2, size) == status::kBufferTooSmall);
    // A null buffer of size 0 asks just for the size of the setting.
    CHECK(Call("ExGetXConfigSetting", 3, 14, 0, 0, size) == 0);
    CHECK(*size == 1);
    CHECK(Call("ExGetXConfigSetting", 9, 9, value, 4, size) == status::kInvalidParameter1);
  });
}

TEST_CASE_METHOD(ExportFixture, "a number is encrypted with a public key") {
  // 65 to the 17th, modulo 3233; and once more with a modulus of two words.
  const auto small_key = New<std::array<be_u64, 3>>({0x0000000100000011, 0, 3233});
  // The high half of the first word is the length of the modulus in 64-bit words, the low half the
  // exponent: 2 and 3 here, 1 and 17 above. The modulus starts at the third word, lowest word
  // first, so this one is 2^64 + 1.
  const auto large_key = New<std::array<be_u64, 4>>({0x0000000200000003, 0, 1, 1});
  OnThread([&] {
    const auto output = New<std::array<be_u64, 2>>();
    CHECK(Call("XeCryptBnQwNeRsaPubCrypt", New<be_u64>(65), output, small_key) == 1);
    CHECK((*output)[0] == 2790);
    // The number must be less than the modulus; one equal to it is refused.
    CHECK(Call("XeCryptBnQwNeRsaPubCrypt", New<be_u64>(3233), output, small_key) == 0);
    // 2^40 to the third is 2^120, which is -2^56 modulo 2^64 + 1.
    const auto input = New<std::array<be_u64, 2>>({u64{1} << 40, 0});
    CHECK(Call("XeCryptBnQwNeRsaPubCrypt", input, output, large_key) == 1);
    // The remainder 2^64 + 1 - 2^56 fits in the low word, where the subtraction from 0 wraps
    // around to it, and the high word is 0.
    CHECK(((*output)[0] == u64{0} - (u64{1} << 56) + 1 && (*output)[1] == 0));
  });
}

TEST_CASE_METHOD(ExportFixture, "threads take the names that titles raise for debuggers") {
  std::string name;
  OnThread([&] {
    const auto record = New<std::array<be_u32, 20>>();
    (*record)[0] = 0x406D1388;
    (*record)[6] = NewText("Renderer").guest_address();
    (*record)[7] = 0xFFFFFFFF;
    Call("RtlRaiseException", record);
    // The name is read on the guest thread, since GetCurrentThread has to mean the thread that
    // raised the exception.
    name = system::XThread::GetCurrentThread()->name();
  });
  CHECK(name.starts_with("Renderer ("));
}

TEST_CASE("a title that gives up ends the program and says why") {
  const test::Death death = test::RunToDeath([] {
    // The rest of the context is zero and there is no guest memory, so the export has to manage
    // with registers alone. The code 0xF4 and the argument 1 appear in the message as eight hex
    // digits, followed by the zeros.
    PPCContext ctx{};
    ctx.r3.u64 = 0xF4;
    ctx.r4.u64 = 1;
    ppc::FindPPCFuncByName("__imp__KeBugCheckEx")(ctx, nullptr);
  });
  CHECK(death.signal == SIGABRT);
  CHECK(death.errors.find("000000F4 (00000001, 00000000") != std::string::npos);
}

}  // namespace
