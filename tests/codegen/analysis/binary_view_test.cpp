#include "codegen/analysis/binary_view.h"

#include <qel/system/module.h>

#include <catch2/catch_test_macros.hpp>

#include "codegen/guest_image.h"

namespace qel::codegen {
namespace {

using runtime::BinarySymbol;

class LoadedModule : public runtime::Module {
 public:
  LoadedModule() : Module(nullptr) {
    const auto add = [&](const char* name, u32 address, u32 size, const u8* data, bool executable) {
      sections_.push_back({name, address, size, data, executable});
    };
    add(".text", 0x82010000, 8, bytes_.data(), true);
    add(".bss", 0x82010008, 8, nullptr, false);
    add(".rdata", 0x82010010, 4, bytes_.data() + 4, false);
    add(".late", 0x82010011, 4, bytes_.data(), false);  // One byte past the image's end.
  }
  void AddImport(u32 address, const char* name) {
    symbols_.push_back({name, address, 4, BinarySymbol::Type::kUndefined});
  }

  const std::string& name() const override { return name_; }
  bool is_executable() const override { return true; }
  u32 base_address() const override { return 0x82010000; }
  u32 image_size() const override { return 0x14; }
  u32 entry_point() const override { return 0x82010004; }

 private:
  std::string name_ = "game";
  std::vector<u8> bytes_ = GuestBytes({0x60000000, 0x4E800020});
};

TEST_CASE("A view copies the imports, and the sections that lie in the image") {
  auto module = std::make_unique<LoadedModule>();
  module->AddImport(0x82010004, "xam.xex@3");
  BinaryView original = BinaryView::fromModule(*module);
  module.reset();
  const BinaryView view = std::move(original);

  REQUIRE(view.imports.size() == 1);
  CHECK(view.imports[0].address == 0x82010004);
  CHECK(view.imports[0].name == "xam.xex@3");
  REQUIRE(view.sections.size() == 2);
  CHECK(view.entry_point == 0x82010004);
  CHECK(view.readWord(0x82010004) == 0x4E800020);
  CHECK(view.readWord(0x82010006) == std::nullopt);
  CHECK(view.translate(0x82010008) == nullptr);
  CHECK(view.isExecutable(0x82010007));
  CHECK_FALSE(view.isExecutable(0x82010010));
  CHECK(view.findSectionByName(".rdata") == &view.sections[1]);
  CHECK(view.findSectionByName(".late") == nullptr);
}

}  // namespace
}  // namespace qel::codegen
