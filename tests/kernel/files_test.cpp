/*
 * Drives the kernel's file calls against a temporary host folder that is mounted as `save:`, and
 * compares what the guest is told with what is on the disk. The helpers share one guest handle and
 * one status block: `Open` fills them, and the helpers that read, write, rename or list work on
 * whatever was opened last. A test that needs two open files therefore has to keep a copy of the
 * first handle. Several cases look at the disk only after `NtClose`, since deletion takes effect
 * there.
 */
#include <fmt/format.h>
#include <qel/filesystem/devices/host_path_device.h>
#include <qel/filesystem/vfs.h>
#include <qel/system/xfile.h>

#include <algorithm>
#include <atomic>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "kernel/export_fixture.h"

namespace {

using namespace qel;
using namespace qel::kernel::xboxkrnl;

// Access bits, dispositions and options go to different parameters, so equal values such as
// `kOpen` and `kDirectory` do not clash. The unsigned type keeps `kRead` from being sign-extended
// when it is passed as an argument.
enum : u32 {
  kRead = 0x80000000,
  kWrite = 0x40000000,
  kDelete = 0x10000,
  kOpen = 1,
  kCreate = 2,
  kOpenIf = 3,
  kOverwriteIf = 5,
  kDirectory = 0x1,
  kNoDirectory = 0x40,
  kDeleteOnClose = 0x1000,
};

// Tell `NtSetInformationFile` and `NtQueryInformationFile` which structure the buffer holds. The
// buffer's length has to suit the kind.
enum : u32 {
  kBasic = 4,
  kStandard = 5,
  kRename = 10,
  kDisposition = 13,
  kPosition = 14,
  kEndOfFile = 20,
  kCompletion = 30,
};

struct Fixture : test::ExportFixture {
  Fixture() {
    // The base class has already set up the kernel, and `disk` exists before this body runs, so
    // the device can be mounted here. Paths under `save:` reach it through the symbolic link.
    auto device =
        std::make_unique<filesystem::HostPathDevice>("\\Device\\Save", disk.path(), false, false);
    REQUIRE(device->Initialize());
    kernel->file_system()->RegisterDevice(std::move(device));
    kernel->file_system()->RegisterSymbolicLink("save:", "\\Device\\Save");
  }

  // Overwrites `handle` and `block` and does not close what was open before. A `root` other than 0
  // is the handle of the folder that `path` starts from.
  X_STATUS Open(std::string_view path, u32 disposition, u32 access = kRead | kWrite,
                u32 options = 0, u32 root = 0) {
    return X_STATUS(Call("NtCreateFile", handle, access, Name(path, 0, root), block, 0, 0, 0,
                         disposition, options));
  }
  // The length leaves the terminator out. `offset` is a byte position, or `kCurrent` or `kAtEnd`.
  X_STATUS Write(std::string_view text, u64 offset) {
    return X_STATUS(Call("NtWriteFile", *handle, 0, 0, 0, block, NewText(text), text.size(),
                         New<be_u64>(offset)));
  }
  // The text that was read, or the status.
  std::string Read(u32 length, u64 offset) {
    const auto buffer = NewArray<char>(length + 1);
    const X_STATUS result =
        X_STATUS(Call("NtReadFile", *handle, 0, 0, 0, block, buffer, length, New<be_u64>(offset)));
    // The status has to arrive both as the return value and in the block.
    CHECK(block->status == result);
    // `information` is the number of bytes read, so a read that meets the end of the file gives a
    // shorter text.
    return result == 0 ? std::string(buffer.host_address(), block->information)
                       : fmt::format("{:08X}", result);
  }
  // `T` is copied to guest memory as it is, so it needs the guest's layout and big-endian fields,
  // and its size is passed as the length.
  template <typename T>
  X_STATUS Set(u32 kind, const T& information) {
    return X_STATUS(
        Call("NtSetInformationFile", *handle, block, New<T>(information), sizeof(T), kind));
  }
  X_STATUS Rename(std::string_view name, bool replace) {
    // The padding puts `root` at offset 4 and `name` at offset 8. Only the string's lengths and
    // address are part of the structure, while its characters stay elsewhere in guest memory.
    struct Information {
      u8 replace;
      u8 padding[3];
      be_u32 root;
      X_ANSI_STRING name;
    };
    return Set(kRename, Information{replace, {}, 0u, *NewString(name)});
  }
  // The next name in the open folder, or the status.
  std::string Next(u32 pattern) {
    // A pattern of 0 goes on with the listing that an earlier call began.
    const X_STATUS result =
        X_STATUS(Call("NtQueryDirectoryFile", *handle, 0, 0, 0, block, info, 128, pattern, 0));
    // The name is taken by its length, as a terminator is not relied on.
    return result == 0 ? std::string(info->file_name, info->file_name_length)
                       : fmt::format("{:08X}", result);
  }

  test::TempDir disk;
  const MappedPtr<be_u32> handle = New<be_u32>();
  const MappedPtr<X_IO_STATUS_BLOCK> block = New<X_IO_STATUS_BLOCK>();
  // The second one is room for the first one's name.
  const MappedPtr<system::X_FILE_DIRECTORY_INFORMATION> info =
      NewArray<system::X_FILE_DIRECTORY_INFORMATION>(2);
};

// Offsets with a special meaning: the file's current position, and its end at the time of the
// write.
constexpr u64 kCurrent = u64(-2);
constexpr u64 kAtEnd = u64(-1);

TEST_CASE_METHOD(Fixture, "a file is created, written, read, resized and queried") {
  OnThread([&] {
    REQUIRE(Open("\\??\\save:\\game.sav", kCreate) == 0);
    CHECK(block->information == 2);
    CHECK(Write("0123456789", kCurrent) == 0);
    // Goes behind the ten digits, which makes the file 12 bytes long.
    CHECK(Write("ab", kAtEnd) == 0);
    CHECK(Set(kPosition, be_u64(4)) == 0);
    // Reads bytes 4 to 6 and moves the position to 7, where the next read goes on.
    CHECK(Read(3, kCurrent) == "456");
    CHECK(Read(3, kCurrent) == "789");
    // Nine bytes are asked for and the two that are left are returned. Reading at 12, where
    // nothing is left, is an error instead.
    CHECK(Read(9, 10) == "ab");
    CHECK(Read(1, 12) == "C0000011");
    CHECK(Set(kEndOfFile, be_u64(5)) == 0);

    // Three values of eight bytes are the 24 that this kind needs, and one byte less is refused.
    // The second value is the file's size.
    const auto standard = NewArray<be_u64>(3);
    CHECK(Call("NtQueryInformationFile", *handle, block, standard, 24, kStandard) == 0);
    CHECK((standard.host_address()[1] == 5 && block->information == 24));
    CHECK(Call("NtQueryInformationFile", *handle, block, standard, 23, kStandard) ==
          status::kInfoLengthMismatch);
    CHECK(Call("NtQueryInformationFile", *handle, block, standard, 24, 99) ==
          status::kInvalidInfoClass);
    CHECK(Call("NtQueryVolumeInformationFile", *handle, block, standard, 24, 3) == 0);
    CHECK(standard.host_address()[0] > 0);
    CHECK(Call("NtClose", *handle) == 0);
    CHECK(test::ReadAll(disk.path() / "game.sav") == "01234");

    const auto attributes = NewArray<be_u64>(7);
    CHECK(Call("NtQueryFullAttributesFile", Name("save:\\game.sav"), attributes) == 0);
    // The sixth value is the size, 5 after the file was cut.
    CHECK(attributes.host_address()[5] == 5);
    CHECK(Call("NtQueryFullAttributesFile", Name("save:\\none"), attributes) ==
          status::kNoSuchFile);
  });
}

TEST_CASE_METHOD(Fixture, "threads that append to one file keep what the others have written") {
  constexpr u32 kThreads = 4, kCount = 500, kSize = 8;
  std::vector<system::object_ref<system::XHostThread>> threads;
  // Catch's macros are kept out of the threads, so they only count here and the check follows once
  // they have ended.
  std::atomic<u32> failures = 0;
  for (u32 i = 0; i < kThreads; ++i) {
    // `i` is captured by value because the loop goes on changing it while the thread runs.
    threads.push_back(system::make_object<system::XHostThread>(kernel, 0, 0, [&, i] {
      // Each thread opens the file through a handle of its own, so the shared end of the file is
      // the only thing that keeps the writes apart. `kOpenIf` lets whichever comes first create
      // it.
      const auto file = New<be_u32>();
      const auto text = NewText(std::string(kSize, char('a' + i)));
      failures += Call("NtCreateFile", file, kWrite, Name("save:\\log"), New<X_IO_STATUS_BLOCK>(),
                       0, 0, 0, kOpenIf, 0) != 0;
      const auto end = New<be_u64>(kAtEnd);
      for (u32 n = 0; n < kCount; ++n) {
        failures += Call("NtWriteFile", *file, 0, 0, 0, 0, text, kSize, end) != 0;
      }
      return 0;
    }));
    REQUIRE(threads.back()->Create() == 0);
  }
  for (const auto& thread : threads) thread->Wait();
  CHECK(failures == 0);
  const std::string log = test::ReadAll(disk.path() / "log");
  for (u32 i = 0; i < kThreads; ++i) {
    // 500 writes of 8 bytes make 4000 of each letter. If two threads wrote at the same offset, one
    // letter would fall short.
    CHECK(std::ranges::count(log, char('a' + i)) == kCount * kSize);
  }
}

TEST_CASE_METHOD(Fixture, "opening tells what is wrong") {
  disk.Write("file", "x");
  disk.Write("folder/inside", "y");
  OnThread([&] {
    REQUIRE(Open("save:\\folder", kOpen, kRead, kDirectory) == 0);
    // Kept because the `Open` calls below overwrite `handle`.
    const u32 folder = *handle;
    // The cases with a `root` differ: 0x1234 is no handle, `folder` makes `inside` a relative
    // path, and 0xFFFFFFFD is accepted together with a full path. Deleting on close is refused as
    // early as the opening when the folder still has entries.
    const struct {
      const char* path;
      u32 disposition;
      u32 options;
      u32 root;
      X_STATUS status;
    } cases[] = {
        {"save:\\none", kOpen, 0, 0, status::kNoSuchFile},
        {"save:\\file", kCreate, 0, 0, status::kObjectNameCollision},
        {"save:\\file", kOpen, kDirectory, 0, status::kNotADirectory},
        {"save:\\folder", kOpen, kNoDirectory, 0, status::kFileIsADirectory},
        {"save:\\folder", kOpen, kDeleteOnClose, 0, status::kDirectoryNotEmpty},
        {"game:\\", kOpen, kDeleteOnClose, 0, status::kAccessDenied},
        {"save:\\file", 6, 0, 0, status::kInvalidParameter},
        {"file", kOpen, 0, 0x1234, status::kInvalidHandle},
        {"inside", kOpen, 0, folder, 0},
        {"save:\\file", kOpen, 0, 0xFFFFFFFD, 0},
        {"save:\\new", kOpenIf, kDirectory, 0, 0},
    };
    for (const auto& [path, disposition, options, root, status] : cases) {
      CAPTURE(path, disposition, options);
      CHECK(Open(path, disposition, kRead, options, root) == status);
      // A failed call has to clear the handle, which otherwise still holds the value from before.
      CHECK((*handle != 0) == (status == 0));
      CHECK(block->status == status);
    }
    CHECK(Call("NtReadFile", 0x1234, 0, 0, 0, block, 0, 0, 0) == status::kInvalidHandle);
    // The second argument should be an event. A valid handle to something else is refused like an
    // unknown one.
    CHECK(Call("NtReadFile", folder, folder, 0, 0, block, 0, 0, 0) == status::kInvalidHandle);
    CHECK(Call("NtOpenFile", handle, kRead, Name("save:\\file"), block, 0, 0) == 0);
    CHECK(Call("NtFlushBuffersFile", *handle, block) == 0);
  });
}

TEST_CASE_METHOD(Fixture, "a renamed file replaces another one only when told to") {
  disk.Write("new", "new");
  disk.Write("old", "old");
  OnThread([&] {
    REQUIRE(Open("save:\\new", kOpen) == 0);
    // A bare name stays in the file's own folder, so this meets the existing `old`.
    CHECK(Rename("old", false) == status::kObjectNameCollision);
    CHECK(Rename("save:\\old", true) == 0);
    // The handle follows the file to its new name.
    CHECK(Read(9, 0) == "new");
    CHECK(Rename("folder\\none", true) != 0);
    // Keeps the renamed file open while `handle` is used for another one.
    const u32 renamed = *handle;
    REQUIRE(Open("save:\\other", kCreate) == 0);
    // Even a replacing rename is refused as long as `renamed` has `old` open.
    CHECK(Rename("old", true) == status::kObjectNameCollision);
    Call("NtClose", renamed);
  });
  CHECK(test::ReadAll(disk.path() / "old") == "new");
  CHECK_FALSE(std::filesystem::exists(disk.path() / "new"));
}

TEST_CASE_METHOD(Fixture, "a file is renamed in its folder while another thread renames that") {
  disk.Write("x/file", "");
  OnThread([&] {
    REQUIRE(Open("save:\\x\\file", kOpen) == 0);
    std::atomic<bool> done = false;
    std::thread other([&] {
      filesystem::Entry* const folder = kernel->file_system()->ResolvePath("save:\\x");
      while (!done) {
        // The folder keeps changing between two names, so a path that was put together a moment
        // ago may no longer exist when it is used.
        for (const char* name : {"save:\\y", "save:\\x"}) folder->Rename(name);
      }
    });
    int failures = 0;
    // The two names alternate, so the target is never the name that the file already has. Failures
    // are counted, since a `REQUIRE` that threw before `join` would destroy a running thread
    // object and end the program.
    for (int i = 0; i < 1000; ++i) failures += Rename(i % 2 ? "odd" : "even", false) != 0;
    done = true;
    other.join();
    CHECK(failures == 0);
  });
}

TEST_CASE_METHOD(Fixture, "what is marked for deletion goes when it is closed") {
  disk.Write("file", "");
  disk.Write("kept", "");
  disk.Write("folder/inside", "");
  const auto exists = [&](const char* name) { return std::filesystem::exists(disk.path() / name); };
  OnThread([&] {
    REQUIRE(Open("save:\\file", kOpen, kDelete) == 0);
    CHECK(Set(kDisposition, u8{1}) == 0);
    // Marking alone removes nothing; the file goes with `NtClose`.
    CHECK(exists("file"));
    Call("NtClose", *handle);
    CHECK_FALSE(exists("file"));

    REQUIRE(Open("save:\\kept", kOpen, kDelete, kDeleteOnClose) == 0);
    // A disposition of 0 takes back the deletion that was asked for when the file was opened.
    CHECK(Set(kDisposition, u8{0}) == 0);
    Call("NtClose", *handle);
    CHECK(exists("kept"));

    REQUIRE(Open("save:\\folder", kOpen, kDelete, kDirectory) == 0);
    // A folder can be marked only once it is empty, so the same call succeeds after `inside` is
    // gone.
    CHECK(Set(kDisposition, u8{1}) == status::kDirectoryNotEmpty);
    CHECK(Call("NtDeleteFile", Name("save:\\folder\\inside")) == 0);
    CHECK(Set(kDisposition, u8{1}) == 0);
    Call("NtClose", *handle);
    CHECK_FALSE(exists("folder"));
  });
}

TEST_CASE_METHOD(Fixture, "a folder's entries are listed by pattern") {
  disk.Write("folder/a.bin", "12345");
  disk.Write("folder/b.txt", "");
  disk.Write("folder/c.bin", "");
  OnThread([&] {
    REQUIRE(Open("save:\\folder", kOpen, kRead, kDirectory) == 0);
    CHECK(Next(NewString("*.bin")) == "a.bin");
    // The name starts at offset 64, and its five letters make 69 bytes in all. The size of 5 comes
    // from the content `12345`.
    CHECK((info->end_of_file == 5 && block->information == 69));
    // The first call's pattern still holds, so `b.txt` is passed over.
    CHECK(Next(0) == "c.bin");
    CHECK(Next(0) == "80000006");
  });
}

TEST_CASE_METHOD(Fixture, "a title finds its files again whose names are ISO-8859-1") {
  OnThread([&] {
    REQUIRE(Open("save:\\J\xFCrgen", kCreate, kRead, kDirectory) == 0);
    // `Next` lists whatever `handle` refers to, so the folder's handle is kept here and put back
    // after the file is closed.
    const u32 folder = *handle;
    REQUIRE(Open("save:\\J\xFCrgen\\new", kCreate) == 0);
    CHECK(Rename("J\xFCrgen.sav", false) == 0);
    Call("NtClose", *handle);
    *handle = folder;
    CHECK(Next(NewString("J\xFC*.sav")) == "Jürgen.sav");
  });
}

TEST_CASE_METHOD(Fixture, "the end of a transfer is told in every way that was asked for") {
  disk.Write("file", "0123456789");
  // Static because the function set below must not capture anything. It is reset for the same
  // reason that a static keeps its value between runs.
  static u32 called;
  called = 0;
  REQUIRE(dispatcher.SetFunction(kCode, [](PPCContext& ctx, u8*) { called = ctx.r3.u32; }));
  OnThread([&] {
    const auto event = New<be_u32>();
    const auto port = New<be_u32>();
    const auto packet = NewArray<be_u32>(4);
    // Stays zero and serves twice: as the offset of the reads, and as a timeout that makes a wait
    // return at once.
    const auto now = New<be_u64>();
    REQUIRE(Call("NtCreateEvent", event, 0, 0, 1) == 0);
    REQUIRE(Call("NtCreateIoCompletion", port, 0, 0, 0) == 0);
    REQUIRE(Open("save:\\file", kOpen, kRead) == 0);
    // Two words in a row: the port, and the key 5 that its packets will carry.
    CHECK(Set(kCompletion, std::pair(be_u32(*port), be_u32(5))) == 0);
    // The event is signalled although the lowest bit of its handle is set, so that bit does not
    // count as part of the handle. The guest function at `kCode` gets 77 as its argument.
    CHECK(Call("NtReadFile", *handle, *event | 1, kCode, 77, block, NewArray<char>(4), 4, now) ==
          0);
    // With no time to wait, this succeeds only if the read has already signalled the event.
    CHECK(Call("NtWaitForSingleObjectEx", *event, 1, 0, now) == 0);
    // The callback does not run by itself: the thread has to enter an alertable wait, which
    // reports that it was interrupted.
    CHECK(Call("KeDelayExecutionThread", 1, 1, now) == status::kUserApc);
    CHECK(called == 77);
    CHECK(Call("NtRemoveIoCompletion", *port, packet, packet + 4, packet + 8, now) == 0);
    const be_u32* const words = packet.host_address();
    // The key, the context, the status and the number of bytes, in this order.
    CHECK((words[0] == 5 && words[1] == 77 && words[2] == 0 && words[3] == 4));
    // Without a context to identify the transfer, no packet is queued.
    CHECK(Call("NtReadFile", *handle, 0, 0, 0, block, NewArray<char>(4), 4, now) == 0);
    CHECK(Call("NtRemoveIoCompletion", *port, packet, 0, 0, now) == status::kTimeout);
  });
}

TEST_CASE_METHOD(Fixture, "symbolic links are made, read and removed") {
  disk.Write("file", "x");
  OnThread([&] {
    const auto link = NewString("\\??\\cache:");
    CHECK(Call("ObCreateSymbolicLink", link, NewString("\\Device\\Save")) == 0);
    // An existing link is not redirected, and the opening below still reaches the first target.
    CHECK(Call("ObCreateSymbolicLink", link, NewString("\\Device\\Other")) ==
          status::kObjectNameCollision);
    CHECK(Open("cache:\\file", kOpen, kRead) == 0);
    // The string's length also sets the room for the answer: 16 characters, of which
    // `\Device\Save` takes 12.
    const auto target = NewString("................");
    CHECK(Call("NtOpenSymbolicLinkObject", handle, Name("\\??\\cache:")) == 0);
    CHECK(Call("NtQuerySymbolicLinkObject", *handle, target, 0) == 0);
    CHECK(Text(target.host_address()) == "\\Device\\Save");
    CHECK(Call("NtClose", *handle) == 0);
    CHECK(Call("ObDeleteSymbolicLink", link) == 0);
    CHECK(Call("ObDeleteSymbolicLink", link) == status::kObjectNameNotFound);
    // Without the link the path leads nowhere, although the file is still on the disk.
    CHECK(Open("cache:\\file", kOpen, kRead) == status::kNoSuchFile);
  });
}

}  // namespace
