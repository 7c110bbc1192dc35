/*
 * Calls the guest's block routines by name on a kernel thread and compares both the address they
 * return and the bytes left in guest memory. Routines that must behave alike share one loop, where
 * `CAPTURE` tells which name failed. Dots mark memory whose bytes must stay untouched.
 */
#include <string>
#include <string_view>

#include "kernel/crt/crt_fixture.h"

namespace {

using namespace qel;
using test::CrtFixture;

TEST_CASE_METHOD(CrtFixture, "blocks are copied, also onto themselves, and give their address") {
  OnThread([&] {
    const auto text = NewText("0123456789");
    for (const char* name : {"memcpy", "memmove", "XMemCpy"}) {
      CAPTURE(name);
      const auto copy = NewText("..........");
      CHECK(Crt(name, copy, text, 10) == copy);
      // Source and target overlap by four bytes: a plain forward copy would repeat `01` instead of
      // giving `0101234589`.
      CHECK(Crt(name, copy + 2, copy, 6) == copy + 2);
      CHECK(copy.value() == "0101234589");
      CHECK(Crt(name, 0, text, 10) == 0);
    }
  });
}

TEST_CASE_METHOD(CrtFixture, "a block in physical memory keeps its address") {
  OnThread([&] {
    const u32 address = memory.SystemHeapAlloc(64, 32, memory::kSystemHeapPhysical);
    REQUIRE(address >= 0xE0000000);
    // The fourth byte is the terminator, which the `string_view` below needs to find its end.
    CHECK(Crt("memcpy", address, NewText("abc"), 4) == address);
    CHECK(Crt("memchr", address, 'c', 4) == address + 2);
    CHECK(std::string_view(memory.TranslateVirtual<char*>(address)) == "abc");
  });
}

TEST_CASE_METHOD(CrtFixture, "blocks are filled with the lowest byte") {
  OnThread([&] {
    for (const char* name : {"memset", "XMemSet", "XMemSet128", "memset_vmx"}) {
      CAPTURE(name);
      const auto text = NewText("012345");
      CHECK(Crt(name, text + 1, 0x1FF, 3) == text + 1);
      // 0x1FF is cut to 0xFF. The literal is split because `\xFF45` would be read as one escape.
      CHECK(text.value() ==
            "0\xFF\xFF\xFF"
            "45");
    }
    const auto text = NewText("012345");
    CHECK(Crt("memchr", text, 0x134, 6) == text + 4);
    // The `4` lies at offset 4, just past the four bytes searched.
    CHECK(Crt("memchr", text, '4', 4) == 0);
  });
}

TEST_CASE_METHOD(CrtFixture, "checked copies refuse what does not fit") {
  OnThread([&] {
    const auto source = NewText("abcdefghi");
    for (const char* name : {"memcpy_s", "memmove_s"}) {
      CAPTURE(name);
      const auto dest = NewText("........");
      CHECK(Crt(name, dest, 8, source, 9) == 22);
      // A null source is refused even when zero bytes are asked for.
      CHECK(Crt(name, dest, 8, 0, 0) == 22);
      CHECK(Crt(name, 0, 8, source, 1) == 22);
      CHECK(dest.value() == "........");
      CHECK(Crt(name, dest, 8, source, 8) == 0);
      CHECK(dest.value() == "abcdefgh");
    }
  });
}

}  // namespace
