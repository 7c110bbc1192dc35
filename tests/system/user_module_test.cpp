/*
 * Loads library images through the kernel's file system and checks what a module then tells the
 * guest, and how failures are reported. The images are built in memory from a linked test library,
 * written to the game folder under the path that LoadFromFile gets, and told apart by their title
 * id. An update lies beside its image under the same name with a p added, and loading the image
 * applies it. Later tests cover exports called across modules and a module saved to a stream.
 */
#include <qel/filesystem/devices/null_device.h>
#include <qel/filesystem/file.h>
#include <qel/filesystem/vfs.h>
#include <qel/stream/byte_stream.h>
#include <qel/system/function_dispatcher.h>
#include <qel/system/guest_records.h>
#include <qel/system/user_module.h>
#include <qel/system/xex_module.h>

#include <algorithm>
#include <catch2/catch_test_macros.hpp>

#include "captured_log.h"
#include "file_queries.h"
#include "system/image_fixture.h"
#include "system/kernel_fixture.h"

namespace {

using namespace qel;
using namespace qel::runtime;
using namespace qel::system;
using mkxex::Bytes;

constexpr const char* kPath = "game:\\library.xex";

struct Fixture : test::KernelFixture {
  void Write(const std::string& name, const Bytes& file) {
    game.Write(name, {reinterpret_cast<const char*>(file.data()), file.size()});
  }
  // The title id is the one thing that varies between the images, so a test can see from it which
  // version was loaded.
  static Bytes Image(u32 title_id) {
    const auto program = mkxex::MakeProgram(test::ReadLibrary(), {{"DATA", {1, 2, 3}}});
    const xex2_opt_execution_info info{.title_id = title_id};
    return WriteXex(program,
                    {.module_flags = kXexDll,
                     .records = {{xex2_header_keys::kExecutionInfo, mkxex::ToBytes(info)}}});
  }

  object_ref<UserModule> module = make_object<UserModule>(kernel);
};

TEST_CASE_METHOD(Fixture, "the guest sees a module's header, records and sections") {
  Write("library.xex", Image(0x12345678));
  REQUIRE(module->LoadFromFile(kPath) == 0);
  CHECK(module->name() == "library");
  CHECK(module->path() == "\\Device\\Harddisk0\\Partition1\\library.xex");
  CHECK(module->is_dll_module());
  CHECK(module->entry_point() == 0x84010000);
  CHECK(module->stack_size() == 0x40000);
  CHECK(module->title_id() == 0x12345678);

  const X_LDR_DATA_TABLE_ENTRY* record = module->loader_record();
  CHECK(record->image_base == 0x84000000);
  CHECK(record->entry_point == 0x84010000);
  CHECK(record->xex_header == module->guest_xex_header());

  u32 value;
  // For the entry point the result is the value itself. For the execution info it is the guest
  // address of a record, which has to be translated before reading.
  CHECK(module->GetOptHeader(xex2_header_keys::kEntryPoint, &value) == 0);
  CHECK(value == 0x84010000);
  CHECK(module->GetOptHeader(xex2_header_keys::kExecutionInfo, &value) == 0);
  CHECK(memory.TranslateVirtual<xex2_opt_execution_info*>(value)->title_id == 0x12345678);
  // A key that is absent also sets the result to zero, replacing the address left by the call
  // before.
  CHECK(module->GetOptHeader(xex2_header_keys::kAlternateTitleIds, &value) == 0xC0000225);
  CHECK(value == 0);

  u32 address;
  CHECK(module->GetSection("DATA", &address, &value) == 0);
  CHECK(value == 3);
  CHECK(memory.TranslateVirtual(address)[2] == 3);
  // A name has to match in full; the beginning of one finds nothing.
  CHECK(module->GetSection("DAT", &address, &value) == 0xC0000225);
}

TEST_CASE_METHOD(Fixture,
                 "an update beside the image is applied, and a broken one stops the load") {
  Write("library.xex", Image(1));
  // The patch turns the image into the one with title id 2, so the id shows whether it was
  // applied.
  Bytes patch = test::WritePatch(Image(2), {});
  Write("library.xexp", patch);
  REQUIRE(module->LoadFromFile(kPath) == 0);
  CHECK(module->title_id() == 2);
  CHECK(module->Unload() == 0);

  // One flipped bit at the end leaves a patch that can be read but not applied. The three-byte
  // file below fails earlier, while it is loaded, and its code is the status 0xC0000001 in
  // decimal.
  patch.back() ^= 1;
  Write("library.xexp", patch);
  const test::CapturedLog log;
  CHECK(make_object<UserModule>(kernel)->LoadFromFile(kPath) == 0xC0000001);
  CHECK(log.Messages().back() == "Failed to apply XEX patch, code: 2");
  Write("library.xexp", {'X', 'E', 'X'});
  CHECK(make_object<UserModule>(kernel)->LoadFromFile(kPath) == 0xC0000001);
  CHECK(log.Messages().back() == "Failed to load XEX patch, code: 3221225473");
}

// Whoever is in the global critical region keeps the title from closing the package, but also from
// everything else.
TEST_CASE_METHOD(Fixture,
                 "a package is not closed while a library in it is opened, only while read") {
  // Keeps a reference to the bytes of its entry, so the entry has to outlive the file. A read
  // ignores the offset and copies the whole image, which needs a buffer of at least that size.
  struct PackageFile : filesystem::File {
    PackageFile(filesystem::Entry* entry, const Bytes& image)
        : File(filesystem::kAccessReadData, entry), image(image) {}
    X_STATUS ReadSync(std::span<u8> buffer, u64, u64* out_bytes_read) override {
      // Reading may take long, so the region must be free here. When the entry is opened it must
      // be held, hence the opposite check there.
      CHECK(test::IsRegionFree());
      std::ranges::copy(image, buffer.begin());
      *out_bytes_read = image.size();
      return status::kSuccess;
    }
    X_STATUS WriteSync(std::span<const u8>, u64, u64*) override { return status::kAccessDenied; }
    const Bytes& image;
  };
  struct PackageEntry : filesystem::Entry {
    PackageEntry(filesystem::Device* device, Entry* parent, const char* path, Bytes image)
        : Entry(device, parent, path), image(std::move(image)) {
      // Without this-> the name would mean the parameter, which has been moved from, and the size
      // would be wrong.
      size_ = this->image.size();
    }
    X_STATUS Open(u32, filesystem::File** out_file) override {
      CHECK_FALSE(test::IsRegionFree());
      *out_file = new PackageFile(this, image);
      return status::kSuccess;
    }
    const Bytes image;
  };
  struct Package : filesystem::NullDevice {
    Package() : NullDevice("\\Package", {}) {}
    bool Initialize() override {
      // Comes first because the entries are added to the root entry, which the base class
      // provides.
      NullDevice::Initialize();
      for (auto& [path, image] :
           {std::pair("\\a.xex", Image(1)), {"\\a.xexp", test::WritePatch(Image(2), {})}}) {
        root_entry_->AddChild(std::make_unique<PackageEntry>(this, root_entry_.get(), path, image));
      }
      return true;
    }
  };
  auto package = std::make_unique<Package>();
  REQUIRE(package->Initialize());
  kernel->file_system()->RegisterDevice(std::move(package));
  REQUIRE(module->LoadFromFile("\\Package\\a.xex") == 0);
  // The id of the update proves that the second file in the package was opened and read under the
  // same checks.
  CHECK(module->title_id() == 2);
}

TEST_CASE_METHOD(Fixture, "what cannot be loaded gives its own status and one line") {
  // The magic is printed as four bytes in file order, filled up with zeros: the three letters XEX
  // become 58455800. The letters MZ alone do not make a linked program, and a right magic with
  // nothing after it counts as a damaged header.
  struct {
    Bytes file;
    X_STATUS status;
    const char* message;
  } cases[] = {
      {{},
       0xC0000001,
       "Cannot load \\Device\\Harddisk0\\Partition1\\library.xex: the file is empty"},
      {{'X', 'E', 'X'}, 0xC0000002, "Unknown module magic: 58455800"},
      {{'M', 'Z', 0, 0, 0}, 0xC0000002, "Unknown module magic: 4D5A0000"},
      {{'X', 'E', 'X', '2'},
       0xC0000001,
       "Cannot load \\Device\\Harddisk0\\Partition1\\library.xex: the header is damaged"},
  };
  for (const auto& [file, status, message] : cases) {
    Write("library.xex", file);
    const test::CapturedLog log;
    // One module takes these attempts in turn, so a failed load must leave it fit for the next.
    // Each attempt may log a single line.
    CHECK(module->LoadFromFile(kPath) == status);
    CHECK(log.Messages() == std::vector<std::string>{message});
  }
  CHECK(module->LoadFromFile("game:\\missing.xex") == 0xC000000F);
  // Questions to a module that has loaded nothing are answered with zero.
  CHECK(module->GetProcAddressByOrdinal(2, 0) == 0);
  CHECK(module->title_id() == 0);
}

TEST_CASE_METHOD(Fixture, "a linked program without container needs no header") {
  Write("library.xex", test::ReadLibrary());
  REQUIRE(module->LoadFromFile(kPath) == 0);
  CHECK(module->entry_point() == 0x84010000);
  CHECK(module->stack_size() == 0x100000);
  CHECK_FALSE(module->is_dll_module());
  u32 value;
  // Without a container there are no optional headers at all, which gives another status than a
  // key missing from a header, 0xC0000225.
  CHECK(module->GetOptHeader(xex2_header_keys::kEntryPoint, &value) == 0xC0000001);
}

void First(PPCContext&, u8*) {}

TEST_CASE_METHOD(Fixture, "a module calls another one's exports through an address of its own") {
  Write("library.xex", Image(1));
  REQUIRE(module->LoadFromFile(kPath) == 0);
  const u32 address = module->GetProcAddressByName("triple");
  // A caller of zero stands for none and gets the address of the export itself.
  CHECK(module->GetProcAddressByOrdinal(2, 0) == address);

  constexpr u32 kCaller = 0x82010000;
  FunctionDispatcher* dispatcher = kernel->function_dispatcher();
  REQUIRE(dispatcher->InitializeFunctionTable(kCaller, 0x1000, 0x82000000, 0x20000, true));
  REQUIRE(dispatcher->InitializeFunctionTable(0x84010000, 0x1000, 0x84000000, 0x40000, false));
  // The caller has a function table, but no function is registered at the export yet, so the plain
  // address still comes back.
  CHECK(module->GetProcAddressByOrdinal(2, kCaller) == address);
  REQUIRE(dispatcher->SetFunction(address, First));
  // Now the caller gets an address in its own range that runs the same function, and from which
  // FindCallerModuleBase leads back to the caller. Asking again must return this address and not
  // use up another.
  const u32 thunk = module->GetProcAddressByOrdinal(2, kCaller);
  CHECK(dispatcher->FindCallerModuleBase(thunk) == kCaller);
  CHECK(dispatcher->GetFunction(thunk) == First);
  CHECK(module->GetProcAddressByOrdinal(2, kCaller) == thunk);
}

TEST_CASE_METHOD(Fixture, "a saved module loads its image again") {
  Write("library.xex", Image(1));
  REQUIRE(module->LoadFromFile(kPath) == 0);
  std::vector<u8> state(1000);
  stream::ByteStream stream(state.data(), state.size());
  // The handle table goes first, in saving and in restoring, because the two read the stream in
  // the order it was written. The table is restored before the module so that the module can come
  // back under its old handle.
  table.Save(&stream);
  REQUIRE(module->Save(&stream));
  const u32 handle = module->handle();
  // Unloading and the reset clear away the old state, so what is found below comes from the stream
  // and from the file, which must still be in the game folder.
  module->Unload();
  table.Reset();

  stream.set_offset(0);
  REQUIRE(table.Restore(&stream));
  const auto restored = XModule::Restore(kernel, &stream);
  REQUIRE(restored);
  // The guest's pointer to the module must lead back to the same object and not to a second one.
  CHECK(XModule::GetFromHModule(kernel, restored->hmodule_ptr()) == restored);
  CHECK(restored->handle() == handle);
  CHECK(restored->name() == "library");
}

}  // namespace
