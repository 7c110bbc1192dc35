/*
 * Checks section and symbol lookup on a module filled by hand, and the reading of symbols from an
 * nm-style listing. TestModule fills the tables that the base class searches. The parser runs on a
 * temporary file, first without options and then with filters, and its errors are checked last.
 */
#include <qel/system/module.h>

#include <catch2/catch_test_macros.hpp>

#include "temp_dir.h"

namespace {

using namespace qel::runtime;

struct TestModule : Module {
  TestModule() : Module(nullptr) {
    sections_ = {{".text", 0x82000000, 0x100, nullptr, true},
                 {".data", 0x82000100, 0x100, nullptr, false}};
    // The symbol end has size 0 and so covers no address, not even its own, as the last lookup
    // shows.
    symbols_ = {{"start", 0x82000000, 0x10, BinarySymbol::Type::kCode},
                {"end", 0x82000010, 0, BinarySymbol::Type::kCode}};
  }
  const std::string& name() const override { return name_; }
  bool is_executable() const override { return true; }

  std::string name_ = "test";
};

TEST_CASE("a module finds its sections and symbols") {
  const TestModule module;
  CHECK(module.FindSectionByName(".data") == &module.binary_sections()[1]);
  CHECK(module.FindSectionByName(".bss") == nullptr);
  // Ranges are half-open: .text covers 0x82000000 to 0x820000FF, and .data begins at the next
  // byte.
  CHECK(module.FindSectionByAddress(0x820000FF)->name == ".text");
  CHECK(module.FindSectionByAddress(0x82000100)->name == ".data");
  CHECK(module.FindSectionByAddress(0x82000200) == nullptr);
  CHECK(module.FindSymbolByName("start")->address == 0x82000000);
  // This lookup wants the exact start of a symbol, unlike the next, which accepts an address
  // within its size.
  CHECK(module.FindSymbolByAddress(0x82000004) == nullptr);
  CHECK(module.FindSymbolContainingAddress(0x82000004)->name == "start");
  CHECK(module.FindSymbolContainingAddress(0x82000010) == nullptr);
}

TEST_CASE("symbols are read from a listing, and lines that are none are passed over") {
  qel::test::TempDir dir;
  const auto path = dir.Write("symbols.map",
                              "0000000082000000 T start\r\n"
                              "82000010   t  operator new(unsigned int)\n"
                              "\n"
                              "                 U printf\n"
                              "82000020 U puts\n"
                              "82000030 d table\n"
                              "82000040 A top\n"
                              "182000000 T too_far\n"
                              "82000050 T\n"
                              "82000060 T start_again");
  // Six of the ten lines survive. The blank line goes, as do those that lack an address or a name,
  // and 182000000, which does not fit in 32 bits and must not be cut to 0x82000000. The carriage
  // return is dropped, but spaces inside a name stay.
  const auto all = ParseNmMap(path, {});
  REQUIRE(all);
  using Type = BinarySymbol::Type;
  struct {
    const char* name;
    u32 address;
    Type type;
  } expected[] = {{"start", 0x82000000, Type::kCode},
                  {"operator new(unsigned int)", 0x82000010, Type::kCode},
                  {"puts", 0x82000020, Type::kUndefined},
                  {"table", 0x82000030, Type::kData},
                  {"top", 0x82000040, Type::kOther},
                  {"start_again", 0x82000060, Type::kCode}};
  REQUIRE(all->size() == std::size(expected));
  for (std::size_t i = 0; i < all->size(); ++i) {
    CHECK((*all)[i].name == expected[i].name);
    CHECK((*all)[i].address == expected[i].address);
    CHECK((*all)[i].type == expected[i].type);
  }

  // The offset is added to the listed address, so 0x82000060 becomes 0x82001060.
  const auto some =
      ParseNmMap(path, {.address_offset = 0x1000, .code_only = true, .name_prefix = "start"});
  REQUIRE(some);
  REQUIRE(some->size() == 2);
  CHECK((*some)[1].address == 0x82001060);

  // A filter that leaves nothing is an error, not an empty list.
  CHECK(ParseNmMap(path, {.name_prefix = "none"}).error() == MapParseError::kNoSymbols);
  CHECK(ParseNmMap(dir.path() / "missing", {}).error() == MapParseError::kFileNotFound);
}

}  // namespace
