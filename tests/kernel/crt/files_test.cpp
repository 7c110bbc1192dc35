/*
 * Checks the guest's file routines on two temporary folders, mounted as the devices behind save:
 * and other:, and compares what the calls report with what the disk then holds. Open, On, Write,
 * Read and List wrap the calls and put their texts into guest memory, while OnDisk reads the
 * host's file directly. The transfers share one count in guest memory, which the next call
 * overwrites. OddDevice adds files that end early, to tell a failed read from the end of a file.
 */
#include <qel/filesystem/devices/host_path_device.h>
#include <qel/filesystem/devices/null_device.h>
#include <qel/filesystem/vfs.h>

#include <algorithm>
#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include "captured_log.h"
#include "kernel/crt/crt_fixture.h"

namespace {

using namespace qel;

// Results are cut to u32 before they are compared with this, because a call returns all 64 bits of
// r3.
constexpr u32 kInvalid = 0xFFFFFFFF;
constexpr u32 kFindDataSize = 320;

enum Disposition : u32 { kCreateNew = 1, kCreateAlways, kOpenExisting, kOpenAlways, kTruncate };
enum Method : u32 { kBegin, kCurrent, kEnd };

// Files of which 50 bytes can be read, whatever their sizes.
class OddDevice : public filesystem::NullDevice {
 public:
  OddDevice() : NullDevice("\\Device\\Odd", {}) {}

  bool Initialize() override {
    // Must come first, as the entries below are added to root_entry_.
    NullDevice::Initialize();
    for (const auto& [name, sizes] : std::initializer_list<std::pair<const char*, Sizes>>{
             {"\\broken", {100, 100, 100}},
             // Other threads append to it and truncate it.
             {"\\growing", {50, 100, 100}},
             {"\\truncated", {100, 100, 50}}}) {
      root_entry_->AddChild(std::make_unique<OddEntry>(this, root_entry_.get(), name, sizes));
    }
    return true;
  }

 private:
  // Before the end is read, afterwards, and what the disk knows then.
  struct Sizes {
    u64 before, after, updated;
  };
  struct OddEntry : filesystem::Entry {
    OddEntry(Device* device, Entry* parent, const char* path, const Sizes& sizes)
        : Entry(device, parent, path), sizes(sizes) {}
    X_STATUS Open(u32, filesystem::File** out_file) override {
      // Set at each opening, so CopyFileA later meets the file in the same state as the reads
      // before it did.
      size_ = sizes.before;
      *out_file = new OddFile(this);
      return status::kSuccess;
    }
    bool update() override {
      size_ = sizes.updated;
      return true;
    }
    void EndRead() { size_ = sizes.after; }
    const Sizes sizes;
  };
  struct OddFile : filesystem::File {
    explicit OddFile(OddEntry* entry) : File(filesystem::kAccessReadData, entry) {}
    X_STATUS ReadSync(std::span<u8> buffer, u64 offset, u64* out_bytes_read) override {
      // The first read reports 50 bytes and leaves the buffer as it is; a read further on meets
      // the end. The size changes before that read returns, as if another thread had appended
      // meanwhile.
      if (offset > 0) {
        static_cast<OddEntry*>(entry())->EndRead();
        return status::kEndOfFile;
      }
      *out_bytes_read = 50;
      return status::kSuccess;
    }
    X_STATUS WriteSync(std::span<const u8>, u64, u64*) override { return status::kAccessDenied; }
  };
};

struct Fixture : test::CrtFixture {
  Fixture() {
    Mount<filesystem::HostPathDevice>("\\Device\\Save", disk.path(), false, false);
    Mount<filesystem::HostPathDevice>("\\Device\\Other", other_disk.path(), false, false);
    kernel->file_system()->RegisterSymbolicLink("save:", "\\Device\\Save");
    kernel->file_system()->RegisterSymbolicLink("other:", "\\Device\\Other");
  }

  template <typename Device, typename... Args>
  void Mount(const Args&... args) {
    // The device is initialized while it is still owned here; registering it hands it over to the
    // file system.
    auto device = std::make_unique<Device>(args...);
    REQUIRE(device->Initialize());
    kernel->file_system()->RegisterDevice(std::move(device));
  }

  u32 Open(std::string_view path, u32 disposition) {
    constexpr u32 kReadAndWrite = 0xC0000000;
    return u32(Call("CreateFileA", NewText(path), kReadAndWrite, 0, 0, disposition, 0, 0));
  }
  // What the routine did with a path, or with two.
  u32 On(const char* name, std::string_view path, u64 argument = 0) {
    return u32(Crt(name, NewText(path), argument));
  }
  u32 On(const char* name, std::string_view path, std::string_view second, u32 argument = 0) {
    return u32(Crt(name, NewText(path), NewText(second), argument));
  }
  void Write(u32 file, std::string_view text) {
    CHECK(Call("WriteFile", file, NewText(text), text.size(), count, 0) == 1);
    CHECK(*count == text.size());
  }
  std::string Read(u32 file, u32 size) {
    const auto buffer = NewText(std::string(size, '.'));
    // A read at the end of the file succeeds too, with a count of 0, and so gives an empty string.
    CHECK(Call("ReadFile", file, buffer, size, count, 0) == 1);
    return {buffer.host_address(), *count};
  }
  std::string OnDisk(const char* name) { return test::ReadAll(disk.path() / name); }

  std::vector<std::string> List(std::string_view pattern) {
    const auto data = NewArray<char>(kFindDataSize);
    std::vector<std::string> names;
    const u32 search = u32(Crt("FindFirstFileA", NewText(pattern), data));
    // A pattern that matches nothing gives no search handle, so there is nothing to close.
    if (search == kInvalid) return names;
    // FindFirstFileA has already filled in the first name, so it is taken before the next one is
    // asked for.
    do {
      // The name starts at byte 44 of the find data and ends with a zero.
      names.emplace_back(data.host_address() + 44);
    } while (Crt("FindNextFileA", search, data));
    CHECK(Crt("FindClose", search) == 1);
    return names;
  }

  test::TempDir disk;
  test::TempDir other_disk;
  const MappedPtr<be_u32> count = New<be_u32>();
};

TEST_CASE_METHOD(Fixture, "a disposition says what opening does with a file") {
  // The values 0 and 6 lie outside the enumeration and act like kOpenExisting: the file opens if
  // it is there, and is not made if it is missing.
  const struct {
    u32 disposition;
    const char* existing;  // what is in the file afterwards; null: it cannot be opened
    const char* missing;
  } kCases[] = {
      {kCreateNew, nullptr, ""}, {kCreateAlways, "", ""},  {kOpenExisting, "old", nullptr},
      {kOpenAlways, "old", ""},  {kTruncate, "", nullptr}, {0, "old", nullptr},
      {6, "old", nullptr},
  };
  OnThread([&] {
    for (const auto& [disposition, existing, missing] : kCases) {
      CAPTURE(disposition);
      disk.Write("file", "old");
      // The first pass finds the file with "old" in it, the second finds none.
      for (const char* const expected : {existing, missing}) {
        const u32 file = Open("save:\\file", disposition);
        REQUIRE((file != kInvalid) == (expected != nullptr));
        if (expected) {
          CHECK(OnDisk("file") == expected);
          // Closed before the deletion, because an open file cannot be deleted.
          CHECK(Crt("CloseHandle", file) == 1);
          CHECK(On("DeleteFileA", "save:\\file") == 1);
        }
        // Clears away what a refused opening left, such as the old file under kCreateNew, so that
        // the second pass starts without one.
        std::filesystem::remove(disk.path() / "file");
      }
    }
    std::filesystem::create_directory(disk.path() / "folder");
    CHECK(Open("save:\\folder", kOpenExisting) == kInvalid);
    CHECK(u32(Call("CreateFileA", 0, 0, 0, 0, kCreateAlways, 0, 0)) == kInvalid);
  });
}

TEST_CASE_METHOD(Fixture, "what is appended comes behind what was there") {
  OnThread([&] {
    const u32 file = Open("save:\\file", kCreateNew);
    Write(file, "one");
    CHECK(Crt("SetFilePointer", file, 0, 0, kEnd) == 3);
    Write(file, "two");
    CHECK(Crt("GetFileSize", file, count) == 6);
    CHECK(*count == 0);
    // Without a high word the distance is a signed 32-bit number, so this goes back from 6 to 2,
    // and the read gives the last four letters of "onetwo".
    CHECK(Crt("SetFilePointer", file, u32(-4), 0, kCurrent) == 2);
    CHECK(Read(file, 10) == "etwo");
    CHECK(Read(file, 10) == "");
    CHECK(Crt("SetFilePointer", file, 4, 0, kBegin) == 4);
    // Cuts the file at the current position, 4, which leaves "onet".
    CHECK(Crt("SetEndOfFile", file) == 1);
    CHECK(Crt("FlushFileBuffers", file) == 1);
    CHECK(OnDisk("file") == "onet");
    CHECK(Crt("GetFileType", file) == 1);
    CHECK(Crt("CloseHandle", file) == 1);
  });
}

TEST_CASE_METHOD(Fixture, "positions have 64 bits, in each of the forms that they come in") {
  OnThread([&] {
    const u32 file = Open("save:\\file", kCreateNew);
    const auto high = New<be_u32>(0u);
    // With a high word the lower one is unsigned, so this is 2 GB forwards. The next call has no
    // high word, and the same bits mean 2 GB backwards, to 0.
    CHECK(Crt("SetFilePointer", file, 0x80000000, high, kBegin) == 0x80000000);
    CHECK(*high == 0);
    CHECK(Crt("SetFilePointer", file, 0x80000000, 0, kCurrent) == 0);
    *high = 1u;
    // The distance is 0x100000005; its lower half is returned and its upper half written to high.
    CHECK(Crt("SetFilePointer", file, 5, high, kCurrent) == 5);
    CHECK(*high == 1);
    // There is no fourth method. The refusal must leave the position alone, since the write below
    // relies on it.
    CHECK(u32(Crt("SetFilePointer", file, 0, 0, 3)) == kInvalid);
    Write(file, "far");
    const auto position = New<be_u64>(0u);
    CHECK(Crt("GetFileSizeEx", file, position) == 1);
    // The position 0x100000005 and the three bytes of "far".
    CHECK(*position == 0x100000008);
    CHECK(Crt("SetFilePointerEx", file, u64{5} << 32, position, kBegin) == 1);
    // A negative distance across the 32-bit border: from 5 << 32 back to 5, stored with the high
    // byte first.
    CHECK(Crt("SetFilePointerEx", file, 5 - (i64{5} << 32), position, kCurrent) == 1);
    CHECK(std::string(position.as<char*>(), 8) == std::string("\0\0\0\0\0\0\0\5", 8));
    CHECK(Crt("SetFilePointerEx", file, 0, 0, 3) == 0);

    // A transfer with an offset, and an event for its completion.
    const auto event = New<be_u32>();
    REQUIRE(Call("NtCreateEvent", event, 0, 1, 0) == 0);
    const auto buffer = NewText("....");
    const auto overlapped = NewArray<be_u32>(5);
    // The two nines are there to be overwritten by status and count. Then come the lower and upper
    // half of the offset, 0x100000005, where "far" was written, and the event.
    std::ranges::copy(std::array<be_u32, 5>{9u, 9u, 5u, 1u, *event}, overlapped.host_address());
    CHECK(Crt("ReadFile", file, buffer, 4, 0, overlapped) == 1);
    // Only three bytes are left in the file, so the last dot of the buffer stays.
    CHECK(buffer.value() == "far.");
    CHECK(overlapped.host_address()[0] == 0);
    CHECK(overlapped.host_address()[1] == 3);
    // The timeout is 0, so the event must have been set by the time ReadFile returned.
    CHECK(Call("NtWaitForSingleObjectEx", *event, 1, 0, New<be_u64>(0u)) == 0);

    // The end of the file is an error only for such a transfer, as on the console.
    overlapped.host_address()[2] = 8u;
    CHECK(Crt("ReadFile", file, buffer, 4, 0, overlapped) == 0);
    CHECK(system::XThread::GetLastError() == error::kEndOfFile);
  });
}

TEST_CASE_METHOD(Fixture,
                 "a read that the disk fails is no end of the file, whoever resizes that") {
  Mount<OddDevice>();
  OnThread([&] {
    // Reading ends at byte 50 each time. That is the true end if the size was 50 before the read,
    // as for "growing", or is 50 once updated, as for "truncated". For "broken" it is 100
    // throughout, so the read has failed, and a copy must fail with it.
    for (const auto& [name, ends] : {std::pair("broken", 0u), {"growing", 1u}, {"truncated", 1u}}) {
      CAPTURE(name);
      const std::string path = "\\Device\\Odd\\" + std::string(name);
      const u32 file = Open(path, kOpenExisting);
      const auto buffer = NewText(std::string(100, '.'));
      CHECK(Crt("ReadFile", file, buffer, 100, count, 0) == 1);
      CHECK(*count == 50);
      CHECK(Crt("ReadFile", file, buffer, 50, count, 0) == ends);
      CHECK(*count == 0);
      Crt("CloseHandle", file);
      CHECK(On("CopyFileA", path, "save:\\copy") == ends);
    }
  });
}

TEST_CASE_METHOD(Fixture, "handles that are no file's are refused") {
  OnThread([&] {
    REQUIRE(Call("NtCreateEvent", count, 0, 1, 0) == 0);
    // Copied, because count is overwritten by the transfers below.
    const u32 event = *count;
    // A live handle of another kind, null, the invalid handle and a number that was not handed out
    // here.
    for (const u32 handle : {event, 0u, kInvalid, 0x1234u}) {
      CAPTURE(handle);
      for (const char* name : {"ReadFile", "WriteFile"}) {
        *count = 7u;
        CHECK(Crt(name, handle, NewText("...."), 4, count, 0) == 0);
        CHECK(*count == 0);
      }
      CHECK(u32(Crt("SetFilePointer", handle, 0, 0, kBegin)) == kInvalid);
      CHECK(u32(Crt("GetFileSize", handle, 0)) == kInvalid);
      CHECK(Crt("GetFileSizeEx", handle, 0) == 0);
      CHECK(Crt("SetEndOfFile", handle) == 0);
      CHECK(Crt("FindNextFileA", handle, NewArray<char>(kFindDataSize)) == 0);
      CHECK(Crt("GetFileType", handle) == 0);
    }
    CHECK(Crt("CloseHandle", event) == 1);
    // Closing null or the invalid handle fails silently, while closing the event a second time
    // fails with one message.
    const test::CapturedLog log;
    CHECK(Crt("CloseHandle", 0) == 0);
    CHECK(Crt("CloseHandle", kInvalid) == 0);
    CHECK(log.Messages().empty());
    CHECK(Crt("CloseHandle", event) == 0);
    CHECK(log.Messages().size() == 1);
  });
}

TEST_CASE_METHOD(Fixture, "a folder's files are listed in its order") {
  OnThread([&] {
    // Made out of alphabetical order, so that the lists below show the order of creation and not a
    // sorted one.
    for (const char* name : {"b.sav", "a.sav", "plain", "c.txt"}) {
      Crt("CloseHandle", Open("save:\\" + std::string(name), kCreateNew));
    }
    using Names = std::vector<std::string>;
    CHECK(List("save:\\*.SAV") == Names{"b.sav", "a.sav"});
    CHECK(List("save:\\*") == Names{"b.sav", "a.sav", "plain", "c.txt"});
    // The pattern *.* also finds "plain", which has no dot, and a slash serves as well as a
    // backslash.
    CHECK(List("save:/*.*") == List("save:\\*"));
    CHECK(List("save:c.txt") == Names{"c.txt"});
    CHECK(List("save:\\*.dat").empty());
    CHECK(List("save:\\missing\\*").empty());

    Mount<filesystem::NullDevice>("\\Device\\Null",
                                  std::initializer_list<std::string>{"\\" + std::string(300, 'n')});
    // The name of 300 letters is cut to 259, which leaves room for the closing zero in a field of
    // 260.
    CHECK(List("\\Device\\Null\\*") == Names{std::string(259, 'n')});
  });
}

TEST_CASE_METHOD(Fixture, "a file is described by its path") {
  disk.Write("file", "12345");
  // The size has 1 in its upper half and 5 in its lower, so the checks of words 7 and 8 would
  // notice if they were swapped.
  std::filesystem::resize_file(disk.path() / "file", 0x100000005);
  OnThread([&] {
    CHECK(On("GetFileAttributesA", "save:\\FILE") == 0x80);
    CHECK(On("GetFileAttributesA", "save:\\") == 0x10);
    CHECK(On("GetFileAttributesA", "save:\\none") == kInvalid);
    const auto data = NewArray<be_u32>(9);
    CHECK(Crt("GetFileAttributesExA", NewText("save:\\file"), 0, data) == 1);
    CHECK(data.host_address()[0] == 0x80);
    CHECK(data.host_address()[7] == 1);
    CHECK(data.host_address()[8] == 5);
    CHECK(Crt("GetFileAttributesExA", NewText("save:\\none"), 0, data) == 0);
    // The host and the guest address must name the same place: word 5, which is byte 20, where the
    // time of the last write begins.
    const MappedPtr<be_u32> written(data.host_address() + 5, data + 20);
    CHECK(Crt("CompareFileTime", written, written) == 0);
    // The lower word comes first.
    const auto early = New<std::array<be_u32, 2>>({9u, 1u});
    const auto late = New<std::array<be_u32, 2>>({0u, 2u});
    // The upper words decide, 1 against 2. Read as one big-endian number, early would be the
    // larger. The cast checks that the -1 fills all 64 bits of the result.
    CHECK(i64(Crt("CompareFileTime", early, late)) == -1);
    CHECK(Crt("CompareFileTime", late, early) == 1);
    const auto free = New<be_u64>();
    const auto total = New<be_u64>();
    CHECK(Call("GetDiskFreeSpaceExA", NewText("save:\\"), free, total, 0) == 1);
    CHECK(*free > 0);
    CHECK(*free <= *total);
    CHECK(Call("GetDiskFreeSpaceExA", NewText("none:\\"), free, total, 0) == 0);
  });
}

TEST_CASE_METHOD(Fixture, "a copy is a success when it is whole") {
  const std::string content(150'000, 'x');
  disk.Write("from", content);
  disk.Write("to", "old");
  OnThread([&] {
    // The last argument forbids replacing a file that exists; without it, the same copy succeeds
    // below.
    CHECK(On("CopyFileA", "save:\\from", "save:\\to", 1) == 0);
    CHECK(OnDisk("to") == "old");
    CHECK(On("CopyFileA", "save:\\from", "save:\\to") == 1);
    CHECK(OnDisk("to") == content);
    CHECK(On("CopyFileA", "save:\\from", "other:\\new", 1) == 1);
    CHECK(test::ReadAll(other_disk.path() / "new") == content);
    // Both paths name one file, as case does not count. The copy must be refused before the target
    // is emptied, or the content would be lost.
    CHECK(On("CopyFileA", "save:\\from", "save:\\FROM") == 0);
    CHECK(OnDisk("from") == content);
    // A missing source must be noticed before the target is touched.
    CHECK(On("CopyFileA", "save:\\none", "save:\\to") == 0);
    CHECK(OnDisk("to") == content);
  });
}

TEST_CASE_METHOD(Fixture, "files move on their own device, and onto nothing") {
  disk.Write("a", "first");
  disk.Write("b", "second");
  OnThread([&] {
    // The three refusals are for a target that exists, a source that does not, and another device.
    // None may change a file on either side.
    CHECK(On("MoveFileA", "save:\\a", "save:\\b") == 0);
    CHECK(On("MoveFileA", "save:\\none", "save:\\c") == 0);
    CHECK(On("MoveFileA", "save:\\a", "other:\\a") == 0);
    CHECK(OnDisk("a") == "first");
    CHECK(OnDisk("b") == "second");
    CHECK(std::filesystem::is_empty(other_disk.path()));
    // Makes both folders in one call, although x does not exist yet.
    CHECK(On("CreateDirectoryA", "save:\\x\\y") == 1);
    CHECK(On("MoveFileA", "save:\\a", "save:\\x\\y\\c") == 1);
    CHECK(OnDisk("x/y/c") == "first");
    // The new name finds the file itself, which must not count as a target in the way.
    CHECK(On("MoveFileA", "save:\\b", "save:\\B") == 1);
    CHECK(OnDisk("B") == "second");
  });
}

TEST_CASE_METHOD(Fixture, "only what may go is deleted") {
  disk.Write("folder/file", "content");
  OnThread([&] {
    const u32 file = Open("save:\\folder\\file", kOpenExisting);
    // The open handle protects the file, and the file protects its folder; the read shows that the
    // refused calls left the handle usable.
    CHECK(On("DeleteFileA", "save:\\folder\\file") == 0);
    CHECK(On("RemoveDirectoryA", "save:\\folder") == 0);
    CHECK(Read(file, 20) == "content");
    Crt("CloseHandle", file);
    // Each routine refuses the other's kind: no folder goes through DeleteFileA, and no file
    // through RemoveDirectoryA.
    CHECK(On("DeleteFileA", "save:\\folder") == 0);
    CHECK(On("RemoveDirectoryA", "save:\\folder") == 0);
    CHECK(On("RemoveDirectoryA", "save:\\folder\\file") == 0);
    CHECK(OnDisk("folder/file") == "content");
    CHECK(On("DeleteFileA", "save:\\folder\\file") == 1);
    // Written straight to the disk after the guest emptied the folder, so only a look at the disk
    // itself can show that removing the folder would take this file along.
    disk.Write("folder/unseen", "the player's");
    CHECK(On("RemoveDirectoryA", "save:\\folder") == 0);
    CHECK(OnDisk("folder/unseen") == "the player's");
    std::filesystem::remove(disk.path() / "folder/unseen");
    CHECK(On("RemoveDirectoryA", "save:\\folder") == 1);
    CHECK(std::filesystem::is_empty(disk.path()));
  });
}

TEST_CASE_METHOD(Fixture, "a null path is none") {
  OnThread([&] {
    for (const char* name : {"DeleteFileA", "RemoveDirectoryA", "CreateDirectoryA", "MoveFileA",
                             "GetFileAttributesExA", "CopyFileA"}) {
      CAPTURE(name);
      // Three zeros serve routines with fewer parameters as well, since the registers left over
      // are not looked at.
      CHECK(Crt(name, 0, 0, 0) == 0);
    }
    // These two report failure by kInvalid, because 0 is not their sign of it.
    for (const char* name : {"FindFirstFileA", "GetFileAttributesA"}) {
      CAPTURE(name);
      CHECK(u32(Crt(name, 0, 0)) == kInvalid);
    }
  });
}

}  // namespace
