/*
 * Runs guest file objects against a real folder on the host: transfers, buffer checks, completion
 * ports, directory listings, symbolic links and deletion. The fixture mounts a temporary folder as
 * \Device\Test, so a test can put files there through the host, open them by their guest path, and
 * then compare the returned status with what the host folder holds. Transfers use a small block of
 * guest memory from the fixture unless a test allocates pages of its own. Where lifetime matters,
 * a test drops the handle and its own reference separately, because either one keeps the object
 * open.
 */
#include <qel/filesystem/devices/host_path_device.h>
#include <qel/filesystem/vfs.h>
#include <qel/system/xfile.h>
#include <qel/system/xiocompletion.h>
#include <qel/system/xsymboliclink.h>
#include <qel/thread/mutex.h>

#include <barrier>
#include <catch2/catch_test_macros.hpp>
#include <cstring>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#define QEL_COUNT_FILE_QUERIES
#include "file_queries.h"
#include "system/kernel_fixture.h"

namespace {

using namespace qel;
using namespace qel::system;
using filesystem::FileDisposition;

constexpr X_STATUS kAccessViolation = 0xC0000005;
constexpr X_STATUS kEndOfFile = 0xC0000011;

struct Fixture : test::KernelFixture {
  // The members are built before this body runs, so the folder already exists when the device is
  // mounted on it. The device has to be initialized while this function still owns it, as
  // registering moves it into the file system.
  Fixture() {
    auto device =
        std::make_unique<filesystem::HostPathDevice>("\\Device\\Test", disk.path(), false, false);
    REQUIRE(device->Initialize());
    kernel->file_system()->RegisterDevice(std::move(device));
  }

  // With the default disposition a missing file is created rather than refused. The REQUIRE also
  // guards the raw pointer, which has no value until OpenFile succeeds.
  object_ref<XFile> Open(std::string_view path,
                         FileDisposition disposition = FileDisposition::kOpenIf) {
    filesystem::File* file;
    filesystem::FileAction action;
    const u32 access = filesystem::kAccessGenericRead | filesystem::kAccessGenericWrite;
    REQUIRE(kernel->file_system()->OpenFile(nullptr, "\\Device\\Test\\" + std::string(path),
                                            disposition, access, false, false, &file,
                                            &action) == 0);
    return make_object<XFile>(kernel, file, true);
  }

  // A view straight into guest memory, not a copy: the next transfer into the same place changes
  // what it shows.
  std::string_view Text(u32 address, u32 length) {
    return {memory.TranslateVirtual<const char*>(address), length};
  }

  test::TempDir disk;
  // The initializer may use the guest memory because the base fixture, which owns it, is
  // constructed first.
  const u32 buffer = memory.SystemHeapAlloc(256);
};

TEST_CASE_METHOD(Fixture, "transfers go on where the last one ended, or where they are told to") {
  disk.Write("file", "0123456789");
  const auto file = Open("file");
  u32 count;
  CHECK(file->Read(buffer, 4, XFile::kCurrentPosition, &count, 0) == 0);
  CHECK(file->Read(buffer + 4, 4, XFile::kCurrentPosition, &count, 0) == 0);
  CHECK(Text(buffer, 8) == "01234567");
  // An explicit offset also moves the position. Eight bytes are asked for at offset 7 of a
  // ten-byte file, so three arrive and the call still succeeds; only a read that finds nothing at
  // all, like the next one, reports the end of the file.
  CHECK(file->Read(buffer, 8, 7, &count, 0) == 0);
  CHECK(count == 3);
  CHECK(file->Read(buffer, 1, XFile::kCurrentPosition, &count, 0) == kEndOfFile);
  CHECK(count == 0);
  CHECK(file->position() == 10);

  // The buffer now begins with "789" from the short read. Writing two bytes at offset 1 gives
  // "0783456789" and leaves the position at 3; cutting that to five bytes leaves "07834".
  file->set_position(1);
  CHECK(file->Write(buffer, 2, XFile::kCurrentPosition, nullptr, 0) == 0);
  CHECK(file->position() == 3);
  CHECK(file->SetLength(5) == 0);
  CHECK(test::ReadAll(disk.path() / "file") == "07834");
}

TEST_CASE_METHOD(Fixture, "buffers outside guest memory are refused") {
  disk.Write("file", "0123456789");
  const auto file = Open("file");
  // Two bytes from 0xFFFFFFFF run past the end of the 32-bit address space, and two from
  // 0x3FFFFFFF cross into the range at 0x40000000, so checking only the first address or adding
  // without regard to overflow would not do.
  for (const u32 address : {0x7F000000u, 0xFFFFFFFFu, 0x3FFFFFFFu}) {
    CAPTURE(address);
    u32 count;
    CHECK(file->Read(address, 2, 0, &count, 0) == kAccessViolation);
    CHECK(file->Write(address, 2, 0, &count, 0) == kAccessViolation);
  }
}

TEST_CASE_METHOD(Fixture, "a read needs a buffer that is writable throughout") {
  using namespace qel::memory;
  disk.Write("file", "0123456789");
  const auto file = Open("file");
  for (const bool physical : {false, true}) {
    CAPTURE(physical);
    BaseHeap* const heap = memory.LookupHeapByType(physical, 0x1000);
    u32 address;
    REQUIRE(heap->Alloc(0x2000, 0, kMemoryAllocationReserve | kMemoryAllocationCommit,
                        kMemoryProtectRead | kMemoryProtectWrite, false, &address));
    // The second page becomes read-only. Four bytes at 0xFFC end exactly at the page boundary and
    // are accepted, while a fifth would fall on the protected page, so the whole read is refused.
    REQUIRE(heap->Protect(address + 0x1000, 0x1000, kMemoryProtectRead));
    CHECK(file->Read(address + 0xFFC, 4, 0, nullptr, 0) == 0);
    CHECK(file->Read(address + 0xFFC, 5, 0, nullptr, 0) == kAccessViolation);
    REQUIRE(heap->Release(address));
    // Once released, the same address that was good a moment ago must be refused.
    CHECK(file->Read(address, 1, 0, nullptr, 0) == kAccessViolation);
  }
}

TEST_CASE_METHOD(Fixture, "what is read into watched memory arrives, and the watch is told") {
  constexpr u32 kSize = 0x30000;
  // The file is five bytes shorter than the buffer, and its first and last characters differ from
  // the filling, so a shifted or truncated transfer shows up in the comparison.
  std::string content(kSize - 5, 'x');
  content.front() = 'a';
  content.back() = 'z';
  disk.Write("file", content);
  u32 address;
  REQUIRE(memory.LookupHeapByType(true, 0x10000)
              ->Alloc(kSize, 0x10000,
                      memory::kMemoryAllocationReserve | memory::kMemoryAllocationCommit,
                      memory::kMemoryProtectRead | memory::kMemoryProtectWrite, false, &address));
  u32 reported = 0;
  void* const watch = memory.RegisterPhysicalMemoryInvalidationCallback(
      [](void* context, u32 start, u32 length, bool) {
        *static_cast<u32*>(context) += length;
        return std::pair(start, length);
      },
      &reported);
  // The watch has to be armed before the read. It works on physical addresses, hence the
  // conversion from the guest address.
  memory.EnablePhysicalMemoryAccessCallbacks(memory.GetPhysicalAddress(address), kSize, true,
                                             false);
  u32 count;
  CHECK(Open("file")->Read(address, kSize, 0, &count, 0) == 0);
  CHECK(count == content.size());
  CHECK(Text(address, count) == content);
  // The whole requested range is reported, although the file fills five bytes less than that.
  CHECK(reported == kSize);
  // The callback holds a pointer to a local variable, so it must be gone before this function
  // returns.
  memory.UnregisterPhysicalMemoryInvalidationCallback(watch);
}

TEST_CASE_METHOD(Fixture, "a finished transfer is told to the file's completion port") {
  disk.Write("file", "0123456789");
  const auto file = Open("file");
  const auto port = make_object<XIOCompletion>(kernel);
  file->RegisterIOCompletionPort(5, port);
  // A timeout of zero only polls: 0x102 means that nothing was ready.
  const u64 now = 0;
  XIOCompletion::Packet packet;
  CHECK(file->Wait(0, 0, 0, &now) == 0x102);
  CHECK(port->Remove(&now, &packet) == 0x102);
  // The three reads differ in what they leave at the port. The first succeeds, the second starts
  // at the end of the file and fails but is still posted with its status, and the third passes
  // false as its last argument and posts nothing. Hence two packets, in the order of the reads,
  // and then an empty port.
  file->Read(buffer, 4, 0, nullptr, 77);
  file->Read(buffer, 4, 10, nullptr, 78);
  file->Read(buffer, 4, 0, nullptr, 79, false);
  CHECK(file->Wait(0, 0, 0, &now) == 0);
  CHECK(port->Remove(&now, &packet) == 0);
  CHECK((packet.key == 5 && packet.apc_context == 77 && packet.byte_count == 4));
  CHECK(port->Remove(&now, &packet) == 0);
  CHECK((packet.apc_context == 78 && packet.status == kEndOfFile));
  CHECK(port->Remove(&now, &packet) == 0x102);
}

TEST_CASE_METHOD(Fixture, "a folder is listed entry by entry") {
  disk.Write("folder/a.bin", "12345");
  disk.Write("folder/b.txt", "");
  disk.Write("folder/c.bin", "");
  disk.Write("folder/data/file", "");
  const auto folder = Open("folder");
  alignas(8) u8 storage[80];
  auto* const info = reinterpret_cast<X_FILE_DIRECTORY_INFORMATION*>(storage);
  // Gives either the name found or the status as a decimal number, so that one comparison covers
  // success and failure. The name is taken with its length, not up to a terminator.
  const auto next = [&](std::string_view pattern, bool restart = false) {
    const X_STATUS result = folder->QueryDirectory(info, sizeof(storage), pattern, restart);
    return result == 0 ? std::string(info->file_name, info->file_name_length)
                       : std::to_string(result);
  };
  CHECK(next("*.bin") == "a.bin");
  CHECK(info->end_of_file == 5);
  // An empty pattern goes on with the search under way, so b.txt is passed over.
  CHECK(next("") == "c.bin");
  CHECK(next("") == std::to_string(0x80000006));
  CHECK(next("", true) == "a.bin");
  CHECK(next("*", true) == "a.bin");
  CHECK(next("") == "b.txt");
  CHECK(next("*.*", true) == "a.bin");
  CHECK(next("") == "b.txt");
  // A new pattern without a restart does not take over the search. The next call still finds
  // "data", which "*.bin" would exclude; it also shows that "*.*" matches names without a dot.
  CHECK(next("*.bin") == "c.bin");
  CHECK(next("") == "data");
  // Finding nothing from the start has a status of its own, different from the one that ends a
  // listing which had matches.
  CHECK(next("*.none", true) == std::to_string(0xC000000F));
  // 66 bytes hold the fixed part of the record but not all five characters of "a.bin", which is a
  // different failure from 63 bytes, too few even for the fixed part.
  CHECK(folder->QueryDirectory(info, 66, "a*", true) == 0x80000005);
  CHECK(folder->QueryDirectory(info, 63, "a*", true) == 0xC0000004);
}

TEST_CASE_METHOD(Fixture, "no thread waits for the files that another one lists") {
  for (const char* name : {"a", "b", "c"}) disk.Write("folder/" + std::string(name), "12345");
  const auto folder = Open("folder");
  folder->BeginSearch("*");
  test::FileQueries queries;
  std::string names, name;
  while (const filesystem::Entry* const entry = folder->NextMatch(&name)) {
    names += name;
    CHECK(entry->size() == 5);
  }
  CHECK(names == "abc");
  // Without this lower bound the next check would also pass if no queries were counted at all.
  CHECK(queries.count >= 3);
  CHECK(queries.blocking_count == 0);
}

TEST_CASE_METHOD(Fixture, "a listing ends although every file that it finds is written anew") {
  for (const bool deletes_first : {false, true}) {
    CAPTURE(deletes_first);
    disk.Write("folder/a", "");
    disk.Write("folder/b", "");
    const auto folder = Open("folder");
    folder->BeginSearch("?");
    std::string names, name;
    // The limit on the length of the names stops a listing that keeps finding the rewritten files,
    // so the test fails instead of running for ever.
    while (folder->NextMatch(&name) && names.size() < 10) {
      names += name;
      const std::string path = "\\Device\\Test\\folder\\" + name;
      // The temporary name is longer than one character, so "?" cannot match it; only the final
      // name could turn up a second time.
      filesystem::Entry* const fresh =
          kernel->file_system()->CreatePath(path + ".new", filesystem::kAttributeNormal);
      REQUIRE(fresh);
      if (deletes_first) kernel->file_system()->DeletePath(path);
      // Covers both ways to replace a file: deleting the old one first, or letting the rename
      // replace it.
      CHECK(fresh->Rename(path, !deletes_first) == 0);
    }
    CHECK(names == "ab");
  }
}

TEST_CASE_METHOD(Fixture, "a link leads to its target as long as the object lives") {
  disk.Write("file", "");
  auto& files = *kernel->file_system();
  auto link = make_object<XSymbolicLink>(kernel);
  link->Initialize("save:", "\\Device\\Test");
  auto second = make_object<XSymbolicLink>(kernel);
  // Both objects register the same name and target. Dropping the second must not take the name
  // away from the first, which still lives.
  second->Initialize("save:", "\\Device\\Test");
  second->ReleaseHandle();
  second.reset();
  CHECK(files.ResolvePath("save:\\file"));
  link->ReleaseHandle();
  link.reset();
  CHECK_FALSE(files.ResolvePath("save:\\file"));
}

TEST_CASE_METHOD(Fixture, "a file marked for deletion goes with the last object that has it open") {
  disk.Write("file", "");
  auto first = Open("file");
  auto second = Open("file");
  // The mark is set through one object but concerns the file itself, so it waits until the other
  // object is closed too.
  first->entry()->set_delete_on_close(true);
  first->ReleaseHandle();
  first.reset();
  CHECK(std::filesystem::exists(disk.path() / "file"));
  second->ReleaseHandle();
  second.reset();
  CHECK_FALSE(std::filesystem::exists(disk.path() / "file"));
}

TEST_CASE_METHOD(Fixture, "what is written after its place was marked for deletion stays") {
  disk.Write("save", "old");
  std::filesystem::create_directory(disk.path() / "folder");
  auto& files = *kernel->file_system();
  for (const char* name : {"save", "folder"}) {
    auto forgotten = Open(name);
    // The mark is set before the new content arrives. Closing this object at the end of the round
    // must then remove neither the overwritten file nor the folder that has gained an entry.
    forgotten->entry()->set_delete_on_close(true);
    if (forgotten->entry()->is_directory()) {
      CHECK(files.CreatePath("\\Device\\Test\\folder\\new", filesystem::kAttributeNormal));
    } else {
      Open(name, FileDisposition::kOverwriteIf)->ReleaseHandle();
    }
    forgotten->ReleaseHandle();
  }
  CHECK(std::filesystem::exists(disk.path() / "save"));
  CHECK(std::filesystem::exists(disk.path() / "folder" / "new"));
}

TEST_CASE_METHOD(Fixture, "what is created in a folder while that is removed stays") {
  constexpr int kRounds = 3000;
  auto& files = *kernel->file_system();
  // Each round passes the barrier twice: the first time releases both threads into the race
  // together, the second makes sure that both are done before the result is looked at.
  std::barrier round(2);
  std::thread creator([&] {
    for (int i = 0; i < kRounds; ++i) {
      round.arrive_and_wait();
      files.CreatePath("\\Device\\Test\\folder\\new", filesystem::kAttributeNormal);
      round.arrive_and_wait();
    }
  });
  int lost = 0;
  for (int i = 0; i < kRounds; ++i) {
    std::filesystem::create_directory(disk.path() / "folder");
    auto folder = Open("folder");
    folder->entry()->set_delete_on_close(true);
    folder->ReleaseHandle();
    round.arrive_and_wait();
    // The handle is already gone, so this drops the last reference and triggers the removal while
    // the other thread creates its file. Whichever comes first, folder\new must exist afterwards.
    folder.reset();
    round.arrive_and_wait();
    if (!std::filesystem::exists(disk.path() / "folder" / "new")) ++lost;
    // Clears the folder away so that the next round again starts with an empty one.
    files.DeletePath("\\Device\\Test\\folder");
  }
  creator.join();
  CHECK(lost == 0);
}

}  // namespace
