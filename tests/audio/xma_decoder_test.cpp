/*
 * Drives the XMA decoder as a guest does, by its registers and by context records in guest memory.
 * Register values are big-endian, so the fixture swaps them on the way in and out, and it turns an
 * index into the address of a 32-bit register. It also sets the decoder up, which has to happen
 * before a test allocates or kicks a context.
 */
#include "audio/xma/xma_decoder.h"

#include "audio/xma/xma_context_data.h"
#include "system/kernel_fixture.h"

namespace {

using namespace qel;
using namespace qel::audio;
using namespace qel::audio::xma_register;

struct Fixture : test::KernelFixture {
  Fixture() { REQUIRE(decoder.Setup(kernel) == 0); }
  u32 Read(u32 index) { return byte_swap(decoder.ReadRegister(0x7FEA0000 + 4 * index)); }
  void Write(u32 index, u32 value) {
    decoder.WriteRegister(0x7FEA0000 + 4 * index, byte_swap(value));
  }
  XmaDecoder decoder{kernel->function_dispatcher()};
};

TEST_CASE_METHOD(Fixture, "there are 320 XMA contexts, handed out lowest first") {
  const u32 first = decoder.AllocateContext();
  CHECK(Read(kContextArrayAddress) == memory.GetPhysicalAddress(first));
  // Contexts are 64 bytes apart, so 320 of them take 0x5000 bytes, and first + 0x5000 below is the
  // first address behind the last.
  for (u32 id = 1; id < 320; ++id) REQUIRE(decoder.AllocateContext() == first + 64 * id);
  CHECK(decoder.AllocateContext() == 0);

  const u32 context = first + 64 * 70;
  memory.Fill(context, 64, 0xFF);
  const u32 in_other_window = 0xA0000000 + memory.GetPhysicalAddress(context);
  CHECK((context != in_other_window && decoder.ReleaseContext(in_other_window)));
  CHECK(XMA_CONTEXT_DATA::Load(memory.TranslateVirtual(context)) == XMA_CONTEXT_DATA{});
  // The first of these was valid but has been released by now; a second release must fail.
  for (const u32 bad : {context, first - 1, first + 0x5000}) CHECK(!decoder.ReleaseContext(bad));
  CHECK(decoder.AllocateContext() == context);
}

TEST_CASE_METHOD(Fixture, "an XMA command acts on the contexts of its set bits") {
  std::vector<void*> records;
  for (u32 id = 0; id < 36; ++id) {
    records.push_back(memory.TranslateVirtual(decoder.AllocateContext()));
    // A pass flags this output buffer as ending beyond memory.
    XMA_CONTEXT_DATA{.input_buffer_0_packet_count = 1,
                     .output_buffer_block_count = 2,
                     .output_buffer_valid = 1,
                     .output_buffer_ptr = 0x1FFFFF00}
        .Store(records.back());
  }
  // The second register of each kind starts at context 32: the kick reaches 32 and 34, the clear
  // 33 and 34. Context 34 shows that a clear resets the read offset but leaves the error of the
  // pass before it.
  Write(kKick + 1, 0b0101);
  Write(kClear + 1, 0b0110);
  for (u32 id = 0; id < 36; ++id) {
    CAPTURE(id);
    const auto data = XMA_CONTEXT_DATA::Load(records[id]);
    CHECK((data.error_status == 4) == (id == 32 || id == 34));
    CHECK((data.input_buffer_read_offset == 32 && !data.output_buffer_valid) ==
          (id == 33 || id == 34));
  }
}

TEST_CASE_METHOD(Fixture, "the XMA context index cycles, and other registers are plain storage") {
  for (u32 i = 1; i <= 321; ++i) REQUIRE(Read(kCurrentContextIndex) == i % 320);
  Write(0x3FFF, 0x01020304);
  CHECK(Read(0x3FFF) == 0x01020304);
  CHECK(XmaRegisterFile::GetRegisterInfo(0x693)->name == "Context3Lock");
  CHECK(!XmaRegisterFile::GetRegisterInfo(0x69A));
}

}  // namespace
