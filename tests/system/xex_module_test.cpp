/*
 * Checks how executables get from a file into guest memory. The fixture supplies the memory, the
 * export tables and one small program, which the tests pack into files in different ways. Loading
 * has two steps: Load reads the file and refuses a damaged one, then LoadContinue takes the memory
 * at the image's base, checks the records of the header and binds the imports. A patch goes
 * between the two steps of the module it changes. Since the images here want the same address, the
 * order in which modules are unloaded or destroyed matters in several tests.
 */
#include <qel/cvar.h>
#include <qel/kernel/export_tables.h>
#include <qel/system/elf_module.h>
#include <qel/system/export_resolver.h>
#include <qel/system/function_dispatcher.h>
#include <qel/system/xex_module.h>
#include <qel/system/xmemory.h>

#include <algorithm>
#include <catch2/catch_test_macros.hpp>
#include <cstring>
#include <set>

#include "captured_log.h"
#include "system/image_fixture.h"
#include "system/loader/lzx.h"
#include "system/loader/lzx_store.h"

namespace {

using namespace qel;
using namespace qel::runtime;
using qel::mkxex::Bytes;

// The ordinal of a variable that the program imports from xboxkrnl.exe. The fixture maps it to
// kNameAddress, which is compared with a slot and not read through.
constexpr u32 kLoadedImageName = 431;
constexpr u32 kNameAddress = 0x12345678;
constexpr const char* kKey = "00112233445566778899AABBCCDDEEFF";

// The key setting goes back to nothing with the test.
struct Fixture {
  Fixture() {
    REQUIRE(ready);
    kernel::xboxkrnl::RegisterExportTable(&exports);
    kernel::xam::RegisterExportTable(&exports);
    exports.SetVariableMapping("xboxkrnl.exe", kLoadedImageName, kNameAddress);
  }
  ~Fixture() { cvar::ResetToDefault("xex_image_key"); }

  bool Load(XexModule& module, const Bytes& file) {
    return module.Load("library", "game:\\library.xex", file.data(), file.size());
  }
  // Guest memory is big-endian, so the value is read through be_u32 and comes back in the order of
  // the host.
  u32 Word(u32 address) { return *memory.TranslateVirtual<be_u32*>(address); }

  memory::Memory memory;
  const bool ready = memory.Initialize();
  ExportResolver exports;
  FunctionDispatcher dispatcher{&memory, &exports};
  const mkxex::GuestProgram program = mkxex::MakeProgram(test::ReadLibrary(), {{"DATA", {1, 2}}});
};

TEST_CASE_METHOD(Fixture, "an image is the same however it is packed") {
  for (const auto compression :
       {xex2_compression::kNone, xex2_compression::kBasic, xex2_compression::kNormal}) {
    for (const bool encrypted : {false, true}) {
      CAPTURE(int(compression), encrypted);
      mkxex::XexOptions options{.module_flags = kXexDll, .compression = compression};
      if (encrypted) options.console_key = ParseImageKey(kKey);
      // Set before Load, which needs the key already, and on each pass, so that the key of an
      // encrypted image does not stay for the next plain one.
      cvar::SetFlagByName("xex_image_key", encrypted ? kKey : "");
      // The module ends with each pass and has to give its memory back, or LoadContinue would find
      // the address taken on the next one.
      XexModule module(&dispatcher);
      REQUIRE(Load(module, WriteXex(program, options)));
      REQUIRE(module.LoadContinue());

      CHECK_FALSE(module.is_executable());
      CHECK(module.base_address() == 0x84000000);
      CHECK(module.entry_point() == 0x84010000);
      CHECK(module.FindSectionByAddress(module.entry_point())->executable);
      CHECK(module.FindSectionByName(".pdata")->address == module.exception_directory_address());
      // The entry point, guest_main and guest_call: the other two functions have no frame.
      CHECK(module.exception_directory_size() == 3 * 8);
      // All but what the imports were bound to.
      const u32 slots = module.FindSectionByName(".idata")->address - module.base_address();
      // This compares the bytes from the base up to .idata, so the bound slots are left out.
      CHECK(std::memcmp(memory.TranslateVirtual(0x84000000), program.image.data(), slots) == 0);
      CHECK(module.image_size() == program.image.size());
    }
  }
}

TEST_CASE_METHOD(Fixture, "an image is bound to what it imports, and found by what it exports") {
  XexModule module(&dispatcher);
  REQUIRE(Load(module, WriteXex(program, {})));
  REQUIRE(module.LoadContinue());

  REQUIRE(module.binary_symbols().size() == 1);
  // The one function the program imports. Its symbol is named after the library and the ordinal
  // with '@' between them: "lib@12" would give "lib" and 12.
  const BinarySymbol& thunk = module.binary_symbols()[0];
  const std::string library = thunk.name.substr(0, thunk.name.find('@'));
  const u16 ordinal = u16(std::stoi(thunk.name.substr(library.size() + 1)));
  CHECK(exports.GetExportByOrdinal(library, ordinal)->name == std::string("OutputDebugStringA"));
  CHECK(thunk.type == BinarySymbol::Type::kUndefined);
  CHECK(thunk.size == 16);

  const BinarySection* slots = module.FindSectionByName(".idata");
  REQUIRE(slots->size == 8);
  std::vector<u32> bound = {Word(slots->address), Word(slots->address + 4)};
  // The order of the two slots is left open, so they are sorted. The variable's address then comes
  // first, because 0x12345678 is below the image's base of 0x84000000 and the thunk lies within
  // the image.
  std::ranges::sort(bound);
  CHECK(bound == std::vector{kNameAddress, thunk.address});

  const u32 triple = module.GetProcAddress(2);
  CHECK(module.FindSectionByAddress(triple)->executable);
  CHECK(module.GetProcAddress("triple") == triple);
  CHECK(module.GetProcAddress("count") == module.GetProcAddress(5));
  CHECK(module.GetProcAddress("count") != triple);
  // The program exports ordinals 2 and 5. These lie before the first, between the two and after
  // the last, and 0 is the answer for an export that is not there.
  for (const u16 missing : {0, 1, 3, 6}) CHECK(module.GetProcAddress(missing) == 0);
  // The beginning of a name is no match for it.
  CHECK(module.GetProcAddress("coun") == 0);
  const std::vector<u32> exported = module.exported_addresses();
  // As sets, so that neither the order of the addresses nor a repeated one matters.
  CHECK(std::set(exported.begin(), exported.end()) == std::set{triple, module.GetProcAddress(5)});

  const xex2_opt_tls_info* tls;
  REQUIRE(module.GetOptHeader(xex2_header_keys::kTlsInfo, &tls));
  CHECK(Word(tls->raw_data_address) == 5);
  CHECK(tls->data_size == 4);
  const xex2_opt_resource_info* resources;
  REQUIRE(module.GetOptHeader(xex2_header_keys::kResourceInfo, &resources));
  // The entries follow the fixed part of the record directly.
  const auto* resource = reinterpret_cast<const xex2_opt_resource_info::Entry*>(resources + 1);
  // The resource is the bytes 1 and 2 from the fixture. A whole word is read, so the two zero
  // bytes behind them are part of the value.
  CHECK(Word(resource->address) == 0x01020000);
}

TEST_CASE_METHOD(Fixture, "a variable that nobody has yet leaves its number in the slot") {
  // A resolver without any tables, in place of the fixture's, so that neither import can be found.
  ExportResolver nothing;
  FunctionDispatcher other(&memory, &nothing);
  XexModule module(&other);
  REQUIRE(Load(module, WriteXex(program, {})));
  REQUIRE(module.LoadContinue());
  const u32 slots = module.FindSectionByName(".idata")->address;
  // The ordinal sits in the upper half of the mark: 431 is 0x1AF, and 0x01AF0000 + 0xD000BEEF is
  // 0xD1AFBEEF. Either slot may be the variable's.
  const u32 mark = (kLoadedImageName << 16) + 0xD000BEEF;
  CHECK((Word(slots) == mark || Word(slots + 4) == mark));
}

TEST_CASE_METHOD(Fixture, "a bad image says in one line what is wrong with it") {
  const Bytes plain = WriteXex(program, {});
  const Bytes compressed = WriteXex(program, {.compression = xex2_compression::kNormal});
  const Bytes encrypted = WriteXex(program, {.console_key = ParseImageKey(kKey)});
  // Flips all bits of one byte, so that it surely changes. Like cut, it works on a copy and leaves
  // the good file for the other cases.
  const auto damage = [](Bytes file, std::size_t offset) {
    file[offset] ^= 0xFF;
    return file;
  };
  const auto cut = [](Bytes file, std::size_t size) {
    file.resize(size);
    return file;
  };
  struct {
    Bytes file;
    const char* key;
    const char* reason;
  } cases[] = {
      {{}, "", "it is no executable of the console"},
      {damage(plain, 3), "", "it is no executable of the console"},
      {damage(plain, 0x14), "", "the header is damaged"},
      {cut(plain, plain.size() - 0x10000), "", "the image is damaged"},
      {cut(compressed, compressed.size() - 1), "", "the image is damaged"},
      {damage(compressed, compressed.size() - 1), "", "the image is damaged"},
      {encrypted, "", "the image is encrypted, and xex_image_key is not set"},
      {encrypted, "123", "xex_image_key is not 32 hexadecimal digits"},
      {encrypted, "00000000000000000000000000000000",
       "the image is damaged, or xex_image_key is not its key"},
  };
  for (const auto& [file, key, reason] : cases) {
    cvar::SetFlagByName("xex_image_key", key);
    XexModule module(&dispatcher);
    // Created right before Load, so that it holds the messages of this load alone. The comparison
    // with a list of one also fails if a second line is logged.
    const test::CapturedLog log;
    CHECK_FALSE(Load(module, file));
    CHECK(log.Messages() == std::vector{std::string("Cannot load game:\\library.xex: ") + reason});
  }
}

TEST_CASE_METHOD(Fixture, "an image with a bad record in its header is refused") {
  const struct {
    xex2_header_keys key;
    // Counted in words of 4 bytes from the start of the record, so 3 means byte 12.
    std::size_t word;  // of the record
    u32 value;
    const char* reason;
  } cases[] = {
      {xex2_header_keys::kResourceInfo, 3, 0xFFFFFFFE, "a resource is outside the image"},
      {xex2_header_keys::kResourceInfo, 4, 0xFFFFFFFE, "a resource is outside the image"},
      {xex2_header_keys::kTlsInfo, 0, 0xFFFFFFFF, "the number of thread-local slots is 0xFFFFFFFF"},
      {xex2_header_keys::kTlsInfo, 1, 0xFFFFFFFE, "the thread-local data is outside the image"},
      {xex2_header_keys::kTlsInfo, 2, 0x10000000,
       "the size of the thread-local data is 0x10000000"},
  };
  for (const auto& [key, word, value, reason] : cases) {
    Bytes file = WriteXex(program, {});
    void* record;
    // The record pointer leads into the file's own bytes, so the write below changes the file that
    // is loaded next.
    REQUIRE(XexModule::GetOptHeader(reinterpret_cast<xex2_header*>(file.data()), key, &record));
    static_cast<be_u32*>(record)[word] = value;
    XexModule module(&dispatcher);
    // Load accepts these files. The records are checked in LoadContinue, and so the log starts
    // between the two.
    REQUIRE(Load(module, file));
    const test::CapturedLog log;
    CHECK_FALSE(module.LoadContinue());
    CHECK(log.Messages().at(0).ends_with(reason));
  }
}

TEST_CASE_METHOD(Fixture, "an image that ends within its header is refused") {
  const Bytes file = WriteXex(program, {.compression = xex2_compression::kNormal});
  const u32 header_size = reinterpret_cast<const xex2_header*>(file.data())->header_size;
  // The last size is the header without any image data, which has to be refused as well.
  for (u32 size = 0; size <= header_size; size += 4) {
    // In memory of its own, so that reading further is noticed.
    const Bytes part(file.begin(), file.begin() + size);
    XexModule module(&dispatcher);
    if (Load(module, part)) FAIL("loaded from " << size << " bytes");
  }
}

TEST_CASE_METHOD(Fixture, "no two images share memory") {
  const Bytes file = WriteXex(program, {});
  XexModule first(&dispatcher);
  XexModule second(&dispatcher);
  REQUIRE((Load(first, file) && first.LoadContinue()));
  // Load succeeds while the first image is in place, because the memory is not taken before
  // LoadContinue.
  REQUIRE(Load(second, file));
  CHECK_FALSE(second.LoadContinue());
  CHECK(first.Unload());
  // A second Unload has nothing left to give back and says so.
  CHECK_FALSE(first.Unload());
  // The attempt that failed above leaves the module fit for another Load.
  CHECK((Load(second, file) && second.LoadContinue()));
  REQUIRE(second.Unload());

  // Something at the other address of the same memory is in the way, too.
  const u32 other_address = program.base + 0x10000000 + 0x1000;
  REQUIRE(memory.ReserveForImage(other_address, 0x1000));
  const test::CapturedLog log;
  REQUIRE(Load(first, file));
  CHECK_FALSE(first.LoadContinue());
  CHECK(log.Messages().back().ends_with("the memory at 84000000 is taken"));
  // With the page released, the same module loads, so the refusal left nothing behind.
  memory.LookupHeap(other_address)->Release(other_address);
  CHECK((Load(first, file) && first.LoadContinue()));
}

TEST_CASE_METHOD(Fixture, "an update makes the new version of the old one") {
  constexpr u32 kPage = 0x1000;
  // The new image is the old one made 0x10000 bytes longer, with three changes: the last page
  // repeats the first page of the code, 16 bytes of the code are cleared, and the page before the
  // last starts with 7.
  mkxex::GuestProgram newer = program;
  newer.image.resize(program.image.size() + 0x10000);
  const auto text = program.entry_point - program.base;
  std::copy_n(program.image.begin() + text, kPage, newer.image.end() - kPage);
  std::fill_n(newer.image.begin() + text + 0x100, 0x10, 0);
  newer.image[newer.image.size() - 2 * kPage] = 7;
  // The blocks make the same three changes to the old image. The copy comes before the zeros,
  // because the new last page has the code as it was, with the bytes from 0x100 to 0x10F still in
  // place.
  const Bytes patch_file =
      test::WritePatch(WriteXex(newer, {}),
                       {{text, u32(newer.image.size()) - kPage, kPage, xex2_delta_patch::kCopy, {}},
                        {0, text + 0x100, 0x10, xex2_delta_patch::kZeros, {}},
                        {0, u32(newer.image.size()) - 2 * kPage, 1, 0, StoreAsLzx({{7}})}});

  XexModule patch(&dispatcher);
  REQUIRE(Load(patch, patch_file));
  CHECK(patch.is_patch());
  {
    const test::CapturedLog log;
    // A patch cannot run by itself, but the refusal does not use it up: it is applied below.
    CHECK_FALSE(patch.LoadContinue());
    CHECK(log.Messages().at(0).ends_with("it is a patch and not a program"));
  }
  XexModule module(&dispatcher);
  const Bytes old_file = WriteXex(program, {.compression = xex2_compression::kBasic});
  REQUIRE(Load(module, old_file));
  // Applied after Load and before LoadContinue, so that the imports are bound in the new image. 0
  // means success.
  REQUIRE(patch.ApplyPatch(&module) == 0);
  REQUIRE(module.LoadContinue());
  CHECK(module.image_size() == newer.image.size());
  const u32 slots = module.FindSectionByName(".idata")->address - module.base_address();
  const u8* image = memory.TranslateVirtual(module.base_address());
  CHECK(std::memcmp(image, newer.image.data(), slots) == 0);
  // The last two pages hold the copied code and the 7, and they are compared apart because the
  // bound slots lie before them.
  CHECK(std::equal(newer.image.end() - 2 * kPage, newer.image.end(),
                   image + newer.image.size() - 2 * kPage));

  // What is no update, and one that reaches beyond the image, change nothing.
  XexModule other(&dispatcher);
  REQUIRE(Load(other, old_file));
  // This module is a whole program and no patch, so it is refused as an update.
  CHECK(module.ApplyPatch(&other) != 0);
  const Bytes bad_file =
      test::WritePatch(WriteXex(program, {}), {{0, u32(program.image.size()), 1, 0, {}}});
  XexModule bad(&dispatcher);
  REQUIRE(Load(bad, bad_file));
  CHECK(bad.ApplyPatch(&other) != 0);
  // Both modules want the same address, so this one has to go before the other can continue. The
  // other then still has its old size.
  REQUIRE(module.Unload());
  CHECK(other.LoadContinue());
  CHECK(other.image_size() == program.image.size());
}

TEST_CASE("compressed data refers back to what it replaces") {
  // A letter, and twice eight bytes from a distance of 17.
  constexpr u8 kStream[] = {0x00, 0x10, 0x12, 0x01, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00,
                            0x02, 0x00, 0x0F, 0x22, 0x5F, 0xFC, 0xFF, 0xFF, 0x40, 0xD4,
                            0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x44, 0x00, 0xFE, 0x41,
                            0xFF, 0xF7, 0xF6, 0xFF, 0x00, 0x10, 0x00, 0x00, 0x00, 0x00,
                            0x00, 0x00, 0x10, 0x11, 0xFF, 0x7F, 0xFF, 0xFF, 0xD8, 0x95};
  const std::string reference = "0123456789abcdef";
  // One letter and two times eight bytes make 17. The reference counts as the 16 bytes before the
  // output, so at position 1 a distance of 17 leads to its first byte and at position 9 to its
  // ninth.
  u8 output[17];
  REQUIRE(DecompressLzx(kStream, 0x8000,
                        {reinterpret_cast<const u8*>(reference.data()), reference.size()}, output));
  CHECK(std::string(std::begin(output), std::end(output)) == "X" + reference);
  // Without the reference, the same distance leads to before the start of the data, which has to
  // fail instead of being read.
  CHECK_FALSE(DecompressLzx(kStream, 0x8000, {}, output));
  CHECK_FALSE(DecompressLzx(kStream, 0x1234, {}, output));
}

TEST_CASE_METHOD(Fixture, "a linked program loads without the container") {
  const Bytes file = test::ReadLibrary();
  {
    ElfModule module(&dispatcher);
    REQUIRE(module.Load("library", "library.elf", file.data(), file.size()));
    CHECK(module.entry_point() == program.entry_point);
    CHECK(Word(module.entry_point()) == 0x7D8802A6);
    ElfModule second(&dispatcher);
    // This kind of module takes its memory in Load already, so the second one fails here and not
    // in a later step.
    CHECK_FALSE(second.Load("library", "library.elf", file.data(), file.size()));
  }
  // Each part is a copy of its own size, from nothing up to 0xFC bytes, and none of them may load.
  for (std::size_t size = 0; size < 0x100; size += 4) {
    const Bytes part(file.begin(), file.begin() + size);
    ElfModule module(&dispatcher);
    CHECK_FALSE(module.Load("library", "library.elf", part.data(), part.size()));
  }
}

}  // namespace
