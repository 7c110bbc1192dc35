/*
 * Checks the guest's narrow and wide text routines, from comparing and searching to copying and
 * splitting. Each case builds its texts in guest memory, calls a routine by name and looks at the
 * result and at the buffer. Buffers start as eight dots, so a terminator, padding and untouched
 * bytes can be told apart. Offsets added to a text count bytes, which makes them twice the
 * character index for wide text.
 */
#include <string>
#include <string_view>
#include <vector>

#include "kernel/crt/crt_fixture.h"

namespace {

using namespace qel;

struct Fixture : test::CrtFixture {
  // Reads all 64 bits as signed, so a negative result has to come back sign-extended. `count` is
  // passed to each routine, also to those that compare whole texts.
  i64 Compare(const char* name, std::string_view a, std::string_view b, u32 count = 0) {
    return i64(Crt(name, NewText(a), NewText(b), count));
  }
  i32 CompareWide(const char* name, std::u16string_view a, std::u16string_view b, u32 count = 0) {
    const u64 result = Crt(name, NewWideText(a), NewWideText(b), count);
    // The wide routines leave the upper half of the register zero, so a negative result is
    // negative only as 32 bits.
    CHECK(result <= 0xFFFFFFFF);
    return i32(result);
  }
  // The text in a buffer with room for eight characters.
  std::u16string Wide(MappedPtr<be_u16> buffer) {
    // Copies all eight characters, terminators included, so the buffer must really have that many.
    return {buffer.host_address(), buffer.host_address() + 8};
  }
};

TEST_CASE_METHOD(Fixture, "narrow text is compared") {
  OnThread([&] {
    CHECK(Compare("strncmp", "abcd", "abxd", 2) == 0);
    CHECK(Compare("strncmp", "abcd", "abxd", 3) < 0);
    for (const char* name : {"_stricmp", "lstrcmpiA"}) {
      CAPTURE(name);
      CHECK(Compare(name, "Save.DAT", "sAVE.dat") == 0);
      CHECK(Compare(name, "saves", "SAVE") > 0);
      // Holds only when letters are folded to lower case: `a` is 0x61 and `_` is 0x5F, but `A` is
      // 0x41.
      CHECK(Compare(name, "A", "_") > 0);
      // Bytes compare as unsigned: as a signed char, 0xE9 would be negative and sort before `a`.
      CHECK(Compare(name, "a", "\xE9") < 0);
    }
    // A null text sorts before any other here instead of faulting.
    CHECK(i64(Crt("_stricmp", 0, NewText("a"))) < 0);
  });
}

TEST_CASE_METHOD(Fixture, "narrow text is searched") {
  OnThread([&] {
    const auto text = NewText("game:\\a\\b");
    // `what` holds a character code for `strchr` and `strrchr`, but the guest address of a text
    // for `strstr`. In `game:\a\b` the backslashes are at 5 and 7 and the terminator is at 9,
    // where a search for character 0 ends.
    const struct {
      const char* name;
      u64 what;
      u64 found;
    } kCases[] = {
        {"strchr", '\\', text + 5u},
        {"strchr", 0, text + 9u},
        {"strchr", 'x', 0},
        {"strrchr", '\\', text + 7u},
        {"strstr", NewText("\\b"), text + 7u},
        {"strstr", NewText(""), text},
        {"strstr", NewText("bb"), 0},
    };
    for (const auto& [name, what, found] : kCases) {
      CAPTURE(name, what);
      CHECK(Crt(name, text, what) == found);
      CHECK(Crt(name, 0, what) == 0);
    }
    CHECK(Crt("lstrlenA", text) == 9);
    CHECK(Crt("lstrlenA", 0) == 0);
  });
}

TEST_CASE_METHOD(Fixture, "narrow text is copied within the limits that each routine has") {
  OnThread([&] {
    // The buffer's eight bytes afterwards; those that were left alone are dots.
    const auto copy = [&](const char* name, std::string_view source, u32 size, u64 result) {
      CAPTURE(name, source, size);
      const auto buffer = NewText("........");
      // The buffer's address is not known to the caller, so a `result` of 1 stands for it. Other
      // values are compared as they are.
      const u64 expected = result == 1 ? buffer : result;
      // This routine takes the size before the source, the others after it.
      if (std::string_view(name) == "strcpy_s") {
        CHECK(Crt(name, buffer, size, NewText(source)) == expected);
      } else {
        CHECK(Crt(name, buffer, NewText(source), size) == expected);
      }
      // The explicit length keeps the bytes behind a terminator, which the checks below compare
      // too.
      return std::string(buffer.host_address(), 8);
    };
    using std::string_literals::operator""s;
    constexpr u64 kBuffer = 1;
    // The rest of the count is filled with zeros: three letters and two zeros make five.
    CHECK(copy("strncpy", "abc", 5, kBuffer) == "abc\0\0..."s);
    // A count shorter than the text cuts it and writes no terminator.
    CHECK(copy("strncpy", "abc", 2, kBuffer) == "ab......");
    // This routine has no limit, so the size of 0 has no effect.
    CHECK(copy("lstrcpyA", "abc", 0, kBuffer) == "abc\0...."s);
    // Here the limit includes the terminator, which leaves room for two letters.
    CHECK(copy("lstrcpynA", "abc", 3, kBuffer) == "ab\0....."s);
    CHECK(copy("lstrcpynA", "abc", 7, kBuffer) == "abc\0...."s);
    CHECK(copy("lstrcpynA", "abc", 1, kBuffer) == "\0......."s);
    CHECK(copy("lstrcpynA", "abc", 0, kBuffer) == "........");
    // Four letters and the terminator fit exactly into five.
    CHECK(copy("strcpy_s", "abcd", 5, 0) == "abcd\0..."s);
    // What does not fit is not cut short: the buffer is left as an empty text.
    CHECK(copy("strcpy_s", "0123456789", 5, 34) == "\0......."s);
    CHECK(copy("strcpy_s", "abc", 0, 22) == "........");
    const auto buffer = NewText("ab\0.....");
    CHECK(Crt("strcpy_s", 0, 8, buffer) == 22);
    CHECK(Crt("lstrcatA", buffer, NewText("cd")) == buffer);
    CHECK(buffer.value() == "abcd");
    // A null source is refused as well, and the text already in the buffer is emptied.
    CHECK(Crt("strcpy_s", buffer, 8, 0) == 22);
    CHECK(buffer.value() == "");
  });
}

TEST_CASE_METHOD(Fixture, "each thread takes its own text apart") {
  OnThread([&] {
    const auto text = NewText("  one, two,,three");
    const auto delimiters = NewText(" ,");
    // A start of 0 goes on with the text that the calling thread began earlier.
    const auto next = [&](u64 start) {
      const u32 token = u32(Crt("strtok", start, delimiters));
      return token ? std::string(memory.TranslateVirtual<char*>(token)) : "none";
    };
    CHECK(next(text) == "one");
    // A second kernel thread runs to its end while the first one waits. It has no text of its own
    // yet, so 0 finds nothing, and starting one must not disturb the position in the outer text.
    OnThread([&] {
      CHECK(next(0) == "none");
      CHECK(next(NewText("other")) == "other");
    });
    CHECK(next(0) == "two");
    // The two commas in a row count as one gap and yield no empty token.
    CHECK(next(0) == "three");
    CHECK(next(0) == "none");
    CHECK(next(0) == "none");
  });
}

TEST_CASE_METHOD(Fixture, "wide text is compared by its characters") {
  OnThread([&] {
    for (const char* name : {"wcscmp", "wcscoll"}) {
      CAPTURE(name);
      CHECK(CompareWide(name, u"abc", u"abc") == 0);
      CHECK(CompareWide(name, u"a", u"b") == -1);
      // The result is the difference of the first characters that differ: `b` less the terminator
      // gives 98, as `a` less `b` gives -1 above.
      CHECK(CompareWide(name, u"ab", u"a") == 'b');
      // Fails if the bytes of a character are compared in the wrong order: 0x0041 and 0x0100 would
      // turn into 0x4100 and 0x0001.
      CHECK(CompareWide(name, u"A", u"\u0100") < 0);
      // Characters are unsigned: 0xFF21 less 0x41 is 0xFEE0, while a signed 16-bit reading would
      // be negative.
      CHECK(CompareWide(name, u"\uFF21", u"A") > 0);
    }
    CHECK(CompareWide("wcsncmp", u"abc", u"abd", 2) == 0);
    CHECK(CompareWide("wcsncmp", u"abc", u"abd", 3) == -1);
    // A count of 0xFFFFFFFF compares nothing, just as zero would.
    CHECK(CompareWide("wcsncmp", u"a", u"b", u32(-1)) == 0);
    CHECK(Crt("wcscoll", 0, NewWideText(u"a")) == 22);
  });
}

TEST_CASE_METHOD(Fixture, "wide text is searched") {
  OnThread([&] {
    // The fourth character holds the byte 0x5C, the code of a backslash, in its upper half. A
    // search by bytes would stop there, at offset 6, which is not a match.
    const auto text = NewWideText(u"d:\\\u5C00\\x");
    CHECK(Crt("wcslen", text) == 6);
    CHECK(Crt("wcschr", text, '\\') == text + 4);
    CHECK(Crt("wcsrchr", text, '\\') == text + 8);
    // Searching for 0 finds the terminator, six characters or 12 bytes in.
    CHECK(Crt("wcschr", text, 0) == text + 12);
    CHECK(Crt("wcsrchr", text, 0) == text + 12);
    CHECK(Crt("wcschr", text, 'y') == 0);
    CHECK(Crt("wcsrchr", text, 'y') == 0);
    CHECK(Crt("wcsstr", text, NewWideText(u"\\x")) == text + 8);
    CHECK(Crt("wcsstr", text, NewWideText(u"")) == text);
    CHECK(Crt("wcsstr", text, NewWideText(u"xy")) == 0);
  });
}

TEST_CASE_METHOD(Fixture, "wide text is copied within the limits that each routine has") {
  OnThread([&] {
    using std::string_literals::operator""s;
    const auto source = NewWideText(u"abcde");
    const auto fresh = [&] { return NewWideText(u"........"); };
    auto buffer = fresh();
    CHECK(Crt("wcscpy", buffer, source) == buffer);
    CHECK(Wide(buffer) == u"abcde\0.."s);
    // No terminator is added when the count is used up: 3 gives `abc` and 5 gives `abcde`. A count
    // of 7 pads with two zeros and leaves the eighth character alone.
    const struct {
      u32 count;
      std::u16string result;
    } kCopies[] = {{0, u"........"}, {3, u"abc....."}, {5, u"abcde..."}, {7, u"abcde\0\0."s}};
    for (const auto& [count, result] : kCopies) {
      CAPTURE(count);
      buffer = fresh();
      CHECK(Crt("wcsncpy", buffer, source, count) == buffer);
      CHECK(Wide(buffer) == result);
    }
    // The size includes the terminator, the count does not. With size 3, a count of 10 cuts the
    // text to `ab` and reports 34, while a count of 2 gives the same buffer and succeeds. A size
    // of 0 writes nothing.
    const struct {
      u32 size;
      u32 count;
      u32 status;
      std::u16string result;
    } kCheckedCopies[] = {{0, 10, 22, u"........"},
                          {3, 10, 34, u"ab\0....."s},
                          {3, 2, 0, u"ab\0....."s},
                          {8, 10, 0, u"abcde\0.."s}};
    for (const auto& [size, count, status, result] : kCheckedCopies) {
      CAPTURE(size, count);
      buffer = fresh();
      CHECK(Crt("wcsncpy_s", buffer, size, source, count) == status);
      CHECK(Wide(buffer) == result);
    }
  });
}

}  // namespace
