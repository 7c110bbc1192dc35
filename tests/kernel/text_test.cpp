/*
 * Tests the exports that format, log, convert and compare text. The inputs are placed in guest
 * memory as narrow, wide or counted strings, the exports run on a guest thread, and Narrow and
 * Wide bring the results back as host strings. Several tests start from a buffer with visible
 * filler, which shows both where writing stopped and whether a terminator was added.
 */
#include <algorithm>
#include <string>
#include <vector>

#include "captured_log.h"
#include "kernel/export_fixture.h"

namespace {

using namespace qel;
using namespace qel::kernel::xboxkrnl;
using test::ExportFixture;

struct Fixture : ExportFixture {
  // The result is a copy that ends at the first zero byte, so the guest buffer can be reused
  // afterwards.
  std::string Narrow(const MappedPtr<char>& text) { return text.host_address(); }
  std::u16string Wide(u32 address) {
    // Wide text is big-endian in guest memory, so its units are swapped on the way.
    return memory::load_and_swap<std::u16string>(memory.TranslateVirtual(address));
  }
};

TEST_CASE_METHOD(Fixture, "formatted output follows its format") {
  OnThread([&] {
    const auto buffer = NewArray<char>(512);
    const auto wide = NewWideText(u"w\u00EFde\u20AC");
    const auto check = [&](const char* expected, const char* format, const auto&... arguments) {
      CAPTURE(format);
      // The return value is the number of characters without the terminator, and it has to agree
      // with the text that was written.
      CHECK(Call("sprintf", buffer, NewText(format), arguments...) == std::strlen(expected));
      CHECK(Narrow(buffer) == expected);
    };
    // %u reads the same 32 bits as unsigned: 2^32 - 5 is 4294967291.
    check("100% -5 4294967291 a", "100%% %d %u %c", -5, -5, 'a');
    check("ff 0XFF 377 0000ff |  ff|ff  |", "%x %#X %o %06x |%4x|%-4x|", 255, 255, 255, 255, 255,
          255);
    // A precision of 0 prints the value 0 as nothing, so the expected text ends with the space
    // before it.
    check("+5  5 -0005 005 ", "%+d % d %05d %.3d %.0d", 5, 5, -5, 5, 0);
    // The h size keeps just the low 16 bits, so 0xFFFF is -1 when signed and 65535 when not.
    check("-1 65535 7fffffffffffffff -9223372036854775808", "%hd %hu %llx %I64d", 0xFFFF, 0xFFFF,
          0x7FFFFFFFFFFFFFFF, 0x8000000000000000);
    // A star takes the width from the arguments, ahead of the value it applies to.
    check("  7|7  |", "%*d|%-*d|", 3, 7, 3, 7);
    check("1.500000 -0.25 +1e+10 0001.5 2", "%f %.2f %+g %06.1f %.0f", 1.5, -0.25, 1e10, 1.5, 2.0);
    // The precision first cuts "text" to two letters, then the width pads it to four. A null
    // string prints as (null).
    check("text|  te|te  |(null)", "%s|%4.2s|%-4.2s|%s", NewText("text"), NewText("text"),
          NewText("text"), 0);
    check(
        "w\xEF"
        "de? w\xEF"
        "de? A",
        "%S %ls %C", wide, wide, 'A');
    check("counted 82000010", "%Z %p", NewString("counted"), 0x82000010);
    // PowerPC passes eight integer arguments in registers, and the buffer and the format use up
    // two. The values from 7 on therefore test the step to arguments on the stack, with a
    // floating-point number among them.
    check("1 2 3 4 5 6 7 8 9.5 10", "%d %d %d %d %d %d %d %d %g %d", 1, 2, 3, 4, 5, 6, 7, 8, 9.5,
          10);
    // Neither %n nor a lone % at the end adds to the output.
    check("ab", "a%nb%", 0x1000);
  });
}

TEST_CASE_METHOD(Fixture, "output that does not fit is cut off at the limit") {
  OnThread([&] {
    const auto format = NewText("%s");
    const auto text = NewText("12345");
    // With limit 6 there is room for the terminator. With 5 the text fits exactly and gets none,
    // so the filler shows behind it. With 4 it is cut and the result is -1, and with 0 the buffer
    // stays untouched.
    const struct {
      u32 limit;
      i32 result;
      const char* buffer;
    } cases[] = {{6, 5, "12345"}, {5, 5, "12345###"}, {4, -1, "1234####"}, {0, -1, "########"}};
    for (const auto& [limit, result, expected] : cases) {
      CAPTURE(limit);
      const auto buffer = NewText("########");
      CHECK(i32(Call("_snprintf", buffer, limit, format, text)) == result);
      CHECK(Narrow(buffer) == expected);
    }
    CHECK(Call("_scprintf", format, text) == 5);
  });
}

TEST_CASE_METHOD(Fixture, "arguments that the title hands on lie in slots, for wide text too") {
  OnThread([&] {
    // Each slot is 8 bytes wide whatever it holds: a 32-bit guest address is widened, and a double
    // is stored as its bit pattern.
    const auto slots = NewArray<be_u64>(3);
    slots.host_address()[0] = NewWideText(u"\u20AC").guest_address();
    slots.host_address()[1] = NewText("b").guest_address();
    slots.host_address()[2] = std::bit_cast<u64>(0.5);
    const auto buffer = NewArray<be_u16>(32);
    // In a wide format %s means wide text and %S narrow text, the reverse of sprintf. The result
    // counts characters, not bytes: seven here.
    CHECK(Call("_vsnwprintf", buffer, 32, NewWideText(u"%s%S %.1f\u00E9"), slots) == 7);
    CHECK(Wide(buffer) == u"\u20ACb 0.5\u00E9");
    test::CapturedLog log;
    Call("DbgPrint", NewText("%d!\n"), 5);
    CHECK(std::ranges::count(log.Messages(), "DbgPrint: 5!") == 1);
  });
}

TEST_CASE_METHOD(Fixture, "what a title writes for its developers is in the log") {
  test::CapturedLog log;
  OnThread([&] {
    const auto text = NewText("Hello");
    for (const char* const name :
         {"OutputDebugStringA", "OutputDebugStringW", "RtlOutputDebugString", "RtlDebugTrace"}) {
      // A null string must add no line, as the exact list at the end shows.
      Call(name, 0);
      Call(name, name == std::string_view("OutputDebugStringW") ? NewWideText(u"H\u00E9!") : text);
    }
    Call("DbgPrint", NewText("%s %d\n"), text, 7);
  });
  std::vector<std::string> lines = log.Messages();
  // Other parts of the runtime may log too, so lines without a sign of these exports are dropped
  // before the comparison.
  std::erase_if(lines, [](std::string_view line) {
    return !line.contains("Debug") && !line.starts_with("DbgPrint");
  });
  CHECK(lines == std::vector<std::string>{"OutputDebugStringA: Hello", "OutputDebugStringW: H?!",
                                          "RtlOutputDebugString: Hello", "RtlDebugTrace: Hello",
                                          "DbgPrint: Hello 7"});
}

TEST_CASE_METHOD(Fixture, "counted strings are made, joined, compared and converted") {
  OnThread([&] {
    const auto string = New<X_ANSI_STRING>();
    const auto buffer = NewText("ab........");
    Call("RtlInitAnsiString", string, NewText("Hello"));
    // The length leaves out the terminator and the maximum includes it.
    CHECK((string->length == 5 && string->maximum_length == 6));
    Call("RtlInitAnsiString", string, 0);
    CHECK((string->length == 0 && string->buffer == 0));

    *string = {2, 6, buffer.guest_address()};
    // The string holds 2 of at most 6 bytes, so three more fit and a terminator still follows.
    CHECK(Call("RtlAppendStringToString", string, NewString("cde")) == 0);
    CHECK(Narrow(buffer) == "abcde");
    // 5 + 2 is more than 6, and the append is refused as a whole. One more byte fits exactly, this
    // time without a terminator, so the filler shows behind it.
    CHECK(Call("RtlAppendStringToString", string, NewString("fg")) == status::kBufferTooSmall);
    CHECK(Call("RtlAppendStringToString", string, NewString("f")) == 0);
    CHECK(Narrow(buffer) == "abcdef....");
    // A copy, unlike an append, is cut to the 6 bytes that fit.
    Call("RtlCopyString", string, NewString("0123456789"));
    CHECK(Text(string.host_address()) == "012345");

    CHECK(i32(Call("RtlCompareString", NewString("abc"), NewString("abd"), 0)) < 0);
    CHECK(Call("RtlCompareString",
               NewString("\xE4"
                         "Bc"),
               NewString("\xC4"
                         "bC"),
               1) == 0);
    CHECK(i32(Call("RtlCompareString", NewString("abc"), NewString("ab"), 1)) > 0);

    // The last argument asks the export to allocate the buffer itself, which is why
    // RtlFreeUnicodeString has to follow once the text has been used.
    CHECK(Call("RtlAnsiStringToUnicodeString", string, NewString("\xE9t\xE9"), 1) == 0);
    // Lengths are in bytes: three characters make 6, and 8 with the terminator.
    CHECK((string->length == 6 && string->maximum_length == 8));
    CHECK(Wide(string->buffer) == u"\u00E9t\u00E9");
    // Three letters need a fourth byte for the terminator, so a maximum of 3 overflows and 4 is
    // enough.
    const auto narrow = New<X_ANSI_STRING>({0, 3, buffer.guest_address()});
    CHECK(Call("RtlUnicodeStringToAnsiString", narrow, string, 0) == status::kBufferOverflow);
    narrow->maximum_length = 4;
    CHECK(Call("RtlUnicodeStringToAnsiString", narrow, string, 0) == 0);
    CHECK(Text(narrow.host_address()) == "\xE9t\xE9");
    Call("RtlFreeUnicodeString", string);
    CHECK(string->buffer == 0);

    const auto written = New<be_u32>();
    // The source size is 6 bytes, or three characters, but the output has room for two. Cutting it
    // off still counts as success, and the euro sign becomes a question mark.
    CHECK(Call("RtlUnicodeToMultiByteN", buffer, 2, written, NewWideText(u"a\u20ACc"), 6) == 0);
    CHECK((*written == 2 && Narrow(buffer).starts_with("a?")));
    // The result is the length of the equal beginning: the d after the difference does not count.
    CHECK(Call("RtlCompareMemory", NewText("abcd"), NewText("abXd"), 4) == 2);
  });
}

TEST_CASE_METHOD(Fixture, "letters of all alphabets have their other case") {
  OnThread([&] {
    // Some neighbours in the code table make a fixed distance between cases wrong: U+00F7 is a
    // sign without a case, and the capital of U+00FF lies outside Latin-1 at U+0178.
    const struct {
      u32 c, upper, lower;
    } cases[] = {
        {'a', 'A', 'a'},
        {u'\u00E9', u'\u00C9', u'\u00E9'},
        {u'\u0142', u'\u0141', u'\u0142'},  // Polish
        {u'\u03C9', u'\u03A9', u'\u03C9'},  // Greek
        {u'\u0416', u'\u0416', u'\u0436'},  // Russian
        {u'\u011F', u'\u011E', u'\u011F'},  // Turkish
        // Turkish, too, but no partners of the Latin ones.
        {u'\u0131', u'\u0131', u'\u0131'},
        {u'\u0130', u'\u0130', u'\u0130'},
        {u'\u00FF', u'\u0178', u'\u00FF'},
        {u'\u00F7', u'\u00F7', u'\u00F7'},
        {u'\u6587', u'\u6587', u'\u6587'},
    };
    for (const auto& [c, upper, lower] : cases) {
      CAPTURE(c);
      CHECK(Call("RtlUpcaseUnicodeChar", c) == upper);
      CHECK(Call("RtlDowncaseUnicodeChar", c) == lower);
    }
    // The capital of this letter has no single-byte code in Latin-1, so the byte stays as it is.
    CHECK(Call("RtlUpperChar", 0xFF) == 0xFF);

    const auto word = [&](std::u16string_view text) {
      // The lengths count bytes, two for each UTF-16 unit, and leave out the terminator.
      return New<X_UNICODE_STRING>({static_cast<u16>(2 * text.size()),
                                    static_cast<u16>(2 * text.size()),
                                    NewWideText(text).guest_address()});
    };
    // The same four letters, with the case of each one reversed.
    const auto a = word(u"\u0418\u0433\u0440\u0430"), b = word(u"\u0438\u0413\u0420\u0410");
    CHECK(Call("RtlCompareUnicodeString", a, b, 1) == 0);
    CHECK(Call("RtlCompareUnicodeString", a, b, 0) != 0);
  });
}

}  // namespace
