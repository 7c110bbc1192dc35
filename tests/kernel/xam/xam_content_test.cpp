/*
 * Calls the XAM content exports as a game would, and checks both their results and what they leave
 * in the host's folders. A typical test writes host files, opens a package under a root name,
 * works on guest paths below that root, and closes it before it reads the host files again. The
 * root lives only from Create to Close, while the package's folder and header stay on the host
 * until Delete. Other tests go through enumerators and overlapped requests, whose results arrive
 * in guest memory.
 */
#include <qel/filesystem/vfs.h>

#include <algorithm>
#include <atomic>
#include <catch2/generators/catch_generators.hpp>
#include <functional>

#include "captured_log.h"
#include "kernel/xam/xam_fixture.h"

namespace {

using namespace qel;
using namespace qel::test;
using system::xam::XCONTENT_AGGREGATE_DATA;
using system::xam::XCONTENT_DATA;
namespace fs = std::filesystem;

struct ContentFixture : XamFixture {
  // The values run on from 1 to 5, so 6 in the table below is a mode that none of them has.
  enum Mode { kCreateNew = 1, kCreateAlways, kOpenExisting, kOpenAlways, kTruncateExisting };

  // Every call gets a fresh guest copy of the descriptor, but all of them share one disposition
  // word, which holds the latest value written.
  u32 Create(std::string_view root, std::string_view name, u32 mode, u32 type = 1) {
    return Run("XamContentCreate", 0, NewText(root), New(Package(name, type)), mode, disposition, 0,
               0);
  }
  u32 Close(std::string_view root) { return Run("XamContentClose", NewText(root), 0); }
  u32 Delete(std::string_view name) { return Run("XamContentDelete", 0, New(Package(name)), 0); }
  // Write access with CREATE_ALWAYS: the file is made if it is missing and emptied if it exists.
  // Failure shows as 0xFFFFFFFF.
  u32 CreateFile(std::string_view path) {
    return Run("CreateFileA", NewText(path), 0x40000000, 0, 0, 2, 0, 0);
  }

  std::vector<XCONTENT_DATA> List(u32 type = 1, u32 device = 0) {
    const auto handle = New<be_u32>();
    REQUIRE(Run("XamContentCreateEnumerator", 0, device, type, 0, 1, 0, handle) == 0);
    std::vector<XCONTENT_DATA> items;
    // One guest buffer serves all the calls, so an item must be copied out before the next call
    // overwrites it. Any result but 0 ends the list.
    const auto item = New<XCONTENT_DATA>();
    while (Run("XamEnumerate", *handle, 0, item, 308, 0, 0) == 0) items.push_back(*item);
    return items;
  }

  // No test expects 99, so a call that should have written the word and did not is noticed.
  const MappedPtr<be_u32> disposition = New<be_u32>(99);
};

TEST_CASE_METHOD(ContentFixture, "each content disposition treats present and missing packages") {
  const struct {
    // Bits above the low four do not change the mode: 0x14 has to act as kOpenAlways, 4. Rows for
    // a missing package leave out keeps_data, which makes it false.
    u32 mode;
    bool present;
    u32 result, disposition;
    bool keeps_data;
  } cases[] = {
      {kCreateNew, true, 183, 0, true},
      {kCreateNew, false, 0, 1},
      {kCreateAlways, true, 0, 1, false},
      {kCreateAlways, false, 0, 1},
      {kOpenExisting, true, 0, 2, true},
      {kOpenExisting, false, 3, 0},
      {kOpenAlways | 0x10, true, 0, 2, true},
      {kOpenAlways, false, 0, 1},
      {kTruncateExisting, true, 0, 1, false},
      {kTruncateExisting, false, 3, 0},
      {6, true, 87, 0, true},
  };
  for (const auto& row : cases) {
    CAPTURE(row.mode, row.present);
    // The parent folder holds the headers as well as the saves, so no header of an earlier row can
    // satisfy the check below.
    fs::remove_all(saves.parent_path());
    if (row.present) game.Write(saves / "slot/data", "old");
    CHECK(Create("save", "slot", row.mode) == row.result);
    CHECK(*disposition == row.disposition);
    CHECK(fs::exists(saves / "slot/data") == row.keeps_data);
    // The package was written straight to the host, without a header. One may appear only when the
    // call reports 1, a new package, and not when it opens the old one with 2.
    CHECK(fs::exists(headers / "slot.header") == (row.disposition == 1));
    // A create that failed must not leave its root behind, so closing it finds nothing and returns
    // 2.
    CHECK(Close("save") == (row.result == 0 ? 0 : 2));
  }
}

TEST_CASE_METHOD(ContentFixture, "an overlapped create reports its disposition as the length") {
  const Overlapped request = NewOverlapped();
  CHECK(Run("XamContentCreateEx", 0, NewText("save"), New(Package("slot")), kOpenAlways,
            disposition, 0, 0, u64{1} << 40, request) == 997);
  CHECK(Await(request) == 0);
  CHECK(request->length == 1);

  const Overlapped second = NewOverlapped();
  // The package is new, but its root differs from the open "save" only in case, and that alone
  // makes the request fail.
  CHECK(Run("XamContentCreateInternal", NewText("SAVE"), New(Package("other")), kCreateNew,
            disposition, 0, 0, 0, second) == 997);
  CHECK(Await(second) == 183);
  // The extended error is the result in its HRESULT form: 0x80070000 + 183, which is 0xB7.
  CHECK(second->extended_error == 0x800700B7);
  // A failed create without an overlapped writes 0 here. With one, the word keeps its earlier 1.
  CHECK(*disposition == 1);
  CHECK_FALSE(fs::exists(saves / "other"));
}

TEST_CASE_METHOD(ContentFixture, "a content name cannot reach outside its package") {
  game.Write(saves / "precious/data", "kept");
  const auto count_files = [&] {
    return std::ranges::distance(fs::recursive_directory_iterator(game.path()));
  };
  // Counting everything below the content root also catches files made or lost outside the saves
  // folder.
  const auto before = count_files();
  // Joined to the saves folder, "" and "." would name the folder of all saves, ".." its parent,
  // and "/tmp" would replace the path altogether. Both kinds of slash count as separators.
  for (const char* name : {"", ".", "..", "../escaped", "..\\escaped", "precious/data", "/tmp"}) {
    CAPTURE(name);
    const auto data = New(Package(name));
    // Creating such a name is refused with 5. Calls that look for a package treat the name as one
    // that does not exist, with 3 or 2.
    CHECK(Create("save", name, kCreateAlways) == 5);
    CHECK(Create("save", name, kOpenExisting) == 3);
    CHECK(content.OpenContent("save", kXuid, *data) == 2);
    CHECK(Delete(name) == 2);
    CHECK(Run("XamContentSetThumbnail", 0, data, NewText("x"), 1, 0) == 2);
    CHECK(Run("XamContentGetThumbnail", 0, data, 0, New<be_u32>(), 0) == 2);
    CHECK(content.WriteContentHeaderFile(kXuid, *data) == 5);
  }
  CHECK(count_files() == before);
  CHECK(ReadAll(saves / "precious/data") == "kept");
}

TEST_CASE_METHOD(ContentFixture, "package names ignore ASCII case and nothing else") {
  REQUIRE(Create("save", "Slot", kCreateNew) == 0);
  // The package is open as "Slot", and the other spelling must find it, or its files would be
  // deleted under the game.
  CHECK(Delete("sLOT") == 5);
  CHECK(content.IsContentOpen(Package("sLOT")));
  CHECK_FALSE(content.IsContentOpen(Package("other")));
  CHECK(content.GetOpenPackagePath("SAVE") == saves / "Slot");
  CHECK(Close("SAVE") == 0);
  // After the close only the folder on the host is left to compare with, and it still counts as
  // the same package.
  CHECK(Create("save", "SLOT", kCreateNew) == 183);
  CHECK(Delete("SLOT") == 0);
  CHECK(fs::is_empty(saves));
  // Deleting takes the header along, though it lies in another folder than the data.
  CHECK(fs::is_empty(headers));
  CHECK(Delete("SLOT") == 2);

  // Not UTF-8, and as long as a name can be.
  for (const std::string& name :
       {std::string("\x83\xA0"), std::string("\x83\xA1"), std::string(42, 'n')}) {
    // The first two names differ only in their last byte. Folding or converting bytes beyond ASCII
    // could make the second one a duplicate, and its creation would fail with 183.
    CHECK(Create("save", name, kCreateNew) == 0);
    Close("save");
    CHECK(std::ranges::count(List(), name, &XCONTENT_DATA::file_name) == 1);
  }

  // A copy that the player made. Cut to fit, its name would be the original's.
  fs::create_directory(saves / (std::string(42, 'n') + " (copy)"));
  // The copy's name has 49 characters, 7 more than fit, so its folder is left out and the three
  // packages above remain.
  CHECK(List().size() == 3);
}

TEST_CASE_METHOD(ContentFixture, "closing a package closes the files in it and no others") {
  // Ten packages, so that one device path would be a prefix of another without its backslash.
  std::vector<u32> files;
  for (int i = 0; i < 10; ++i) {
    const std::string root = "root" + std::to_string(i);
    REQUIRE(Create(root, root, kCreateNew) == 0);
    files.push_back(CreateFile(root + ":\\file"));
    CHECK(fs::exists(saves / root / "file"));
  }
  CHECK(Close("root0") == 0);
  for (const u32 file : files) {
    // Closing the package takes its file's handle out of the table, while the nine other handles
    // still find their objects.
    CHECK(bool(kernel->object_table()->LookupObject(file)) == (file != files[0]));
  }
  CHECK(CreateFile("root0:\\file") == 0xFFFFFFFF);

  // The game closes it late, and may write to it before.
  const u32 next = CreateFile("root1:\\next");
  // The closed file's handle value stays reserved until the game closes it. Were it given out
  // again, the late calls below would write to and close the new file.
  CHECK(next != files[0]);
  CHECK(Run("WriteFile", files[0], NewText("late"), 4, 0, 0) == 0);
  // The late close succeeds although the object is gone, and it must leave the newer handle alone.
  CHECK(Run("NtClose", files[0]) == 0);
  CHECK(kernel->object_table()->LookupObject(next));
}

// The sanitizers find what a call uses after its look-up.
TEST_CASE_METHOD(ContentFixture, "a save can be closed while other threads ask for its files") {
  game.Write(saves / "slot/file", "");
  std::atomic<bool> done = false;
  std::vector<system::object_ref<system::XHostThread>> threads;
  // The body is copied into the thread, because start returns before the thread is done. What the
  // bodies capture by reference lives until the waits at the end of the test.
  const auto start = [&](std::function<void()> body) {
    threads.push_back(system::make_object<system::XHostThread>(kernel, 0, 0, [body] {
      body();
      return 0;
    }));
    REQUIRE(threads.back()->Create() == 0);
  };
  start([&] {
    const auto root = NewText("save");
    const auto data = New(Package("slot"));
    // The results are ignored: what matters is that the root appears and vanishes 300 times while
    // the other thread uses it.
    for (int i = 0; i < 300; ++i) {
      Call("XamContentCreate", 0, root, data, kOpenExisting, 0, 0, 0);
      Call("XamContentClose", root, 0);
    }
    done = true;
  });
  start([&] {
    const auto path = NewText("save:\\file"), other = NewText("save:\\other");
    const auto name = Name("save:\\file");
    const auto out = NewArray<be_u64>(8);
    // Each query may meet the package open, closed, or closing, so none of them has a fixed result
    // to check.
    while (!done) {
      Call("NtQueryFullAttributesFile", name, out);
      Call("GetFileAttributesA", path);
      Call("GetFileAttributesExA", path, 0, out);
      Call("GetDiskFreeSpaceExA", path, out, 0, 0);
      // Moved there and back, so that renaming races with the close too. A close between the two
      // calls can leave the file under either name.
      Call("MoveFileA", path, other);
      Call("MoveFileA", other, path);
    }
  });
  for (const auto& thread : threads) thread->Wait();
  // Whichever name the file ended up with, it must be there exactly once.
  CHECK(std::ranges::distance(fs::directory_iterator(saves / "slot")) == 1);
}

TEST_CASE_METHOD(ContentFixture, "a game's mistake does not make its new save count as failed") {
  game.Write(saves / "slot/file", "old");
  // The save starts as a replacement of "old", and the calls below are refused one after another.
  // The last check shows that the replacement still went through.
  REQUIRE(Create("save", "slot", kCreateAlways) == 0);
  filesystem::VirtualFileSystem& files = *kernel->file_system();
  const u32 file = CreateFile("save:\\file");
  REQUIRE(Run("WriteFile", file, NewText("new"), 3, 0, 0) == 1);
  // A file cannot have children, and the next name, with 300 characters, is longer than the 255
  // bytes that common file systems allow.
  CHECK(CreateFile("save:\\file\\below") == 0xFFFFFFFF);
  CHECK(CreateFile("save:\\" + std::string(300, 'x')) == 0xFFFFFFFF);
  const auto folder = New<be_u32>();
  // This opens the root folder itself, to get a valid handle that can be neither written to nor
  // resized.
  REQUIRE(Run("NtCreateFile", folder, 0xC0000000, Name("save:\\"), 0, 0, 0, 0, 1, 0) == 0);
  CHECK(Run("WriteFile", u32(*folder), NewText("new"), 3, 0, 0) == 0);
  CHECK(Run("SetEndOfFile", u32(*folder)) == 0);
  // Ten bytes before the start of the file: neither a write nor a new end is possible there.
  Run("SetFilePointer", file, -10, 0, 0);
  CHECK(Run("WriteFile", file, NewText("new"), 3, 0, 0) == 0);
  CHECK(Run("SetEndOfFile", file) == 0);
  // Not every file system refuses this.
  Run("SetFilePointer", file, 0, New<be_u32>(1 << 13), 0);
  // The high word 1 << 13 puts the position at 2^45 bytes, or 32 TiB. As the outcome depends on
  // the host, the results of these two calls are not checked.
  Run("WriteFile", file, NewText("new"), 3, 0, 0);
  Run("SetEndOfFile", file);
  Run("SetFilePointer", file, 3, 0, 0);
  // Cuts the file back to the three bytes of "new", whatever the calls above did to its length.
  CHECK(Run("SetEndOfFile", file) == 1);

  // Memory of which only the first page is committed.
  memory::BaseHeap& heap = *memory.LookupHeapByType(false, 0x1000);
  constexpr u32 kReadWrite = memory::kMemoryProtectRead | memory::kMemoryProtectWrite;
  u32 buffer;
  REQUIRE(heap.Alloc(0x2000, 0, memory::kMemoryAllocationReserve, kReadWrite, false, &buffer));
  REQUIRE(heap.AllocFixed(buffer, 0x1000, 0, memory::kMemoryAllocationCommit, kReadWrite));
  // With 0x1001 bytes, the first write begins in the committed page and runs one byte past it. The
  // second begins where nothing is committed. Both have to fail without adding to the file.
  for (const u32 address : {buffer, buffer + 0x1000}) {
    CHECK(Run("WriteFile", file, address, 0x1001, 0, 0) == 0);
  }

  REQUIRE(Run("CreateDirectoryA", NewText("save:\\folder"), 0) == 1);
  REQUIRE(Run("CloseHandle", CreateFile("save:\\closed")) == 1);
  // A folder cannot take the place of an existing file, even with true as the second argument.
  CHECK(files.ResolvePath("save:\\folder")->Rename("save:\\closed", true) == 0xC0000035);
  REQUIRE(Run("CloseHandle", CreateFile("save:\\folder\\file")) == 1);
  // The pointer is used after its folder is deleted, so the entry must outlive the deletion and
  // refuse to be renamed.
  filesystem::Entry* const orphan = files.ResolvePath("save:\\folder\\file");
  REQUIRE(files.DeletePath("save:\\folder"));
  CHECK(orphan->Rename("save:\\moved") != 0);
  std::string deep = "save:";
  // Fifty levels of 101 characters make a path of 5055, more than the 4096 bytes that Linux
  // accepts. Calls for the upper levels may succeed, so only the deepest folder is checked.
  for (int i = 0; i < 50; ++i) {
    deep += '\\' + std::string(100, 'x');
    Run("CreateDirectoryA", NewText(deep), 0);
  }
  CHECK_FALSE(files.ResolvePath(deep));

  CHECK(Close("save") == 0);
  CHECK(ReadAll(saves / "slot/file") == "new");
}

TEST_CASE_METHOD(ContentFixture, "a save can be written beyond 4 GiB, and from any address") {
  game.Write(saves / "slot/file", "old");
  REQUIRE(Create("save", "slot", kCreateAlways) == 0);
  const u32 file = CreateFile("save:\\file");
  // The same physical memory has several addresses, of which the heap knows only one.
  const u32 buffer = memory.SystemHeapAlloc(0x1000, 0x1000, memory::kSystemHeapPhysical);
  std::memcpy(memory.TranslateVirtual(buffer), "new", 3);
  // Both addresses lead to the same bytes, so the "new" written through the first one must reach
  // the file through this one.
  const u32 other_address = 0xA0000000 + memory.GetPhysicalAddress(buffer);
  // The high word is 1, so writing starts at 2^32 and the three bytes end at 2^32 + 3. An offset
  // cut to 32 bits would leave a file of three bytes.
  Run("SetFilePointer", file, 0, New<be_u32>(1), 0);
  CHECK(Run("WriteFile", file, other_address, 3, 0, 0) == 1);
  CHECK(Close("save") == 0);
  CHECK(fs::file_size(saves / "slot/file") == (u64{1} << 32) + 3);
}

TEST_CASE_METHOD(ContentFixture, "a save's thumbnail is none of the game's files") {
  game.Write(saves / "slot/__thumbnail.png", "png!");
  game.Write(saves / "slot/__thumbnail.png.tmp", "what a crash left");
  game.Write(saves / "slot/data", "");
  game.Write(saves / "slot/folder/__thumbnail.png", "the game's own");
  REQUIRE(Create("save", "slot", kOpenExisting) == 0);
  filesystem::VirtualFileSystem& files = *kernel->file_system();
  // Only "data" and "folder" are counted: the thumbnail and its leftover .tmp file are hidden from
  // the game.
  CHECK(files.ResolvePath("save:\\")->children().size() == 2);
  CHECK_FALSE(files.ResolvePath("save:\\__Thumbnail.png"));
  // The name is reserved only at the top of the package. In a subfolder it is an ordinary file.
  CHECK(files.ResolvePath("save:\\folder\\__thumbnail.png"));
  CHECK(CreateFile("save:\\__thumbnail.png") == 0xFFFFFFFF);
  // Renaming is the other way to reach the reserved name, and it must fail as well, or the game
  // would overwrite the thumbnail.
  CHECK(files.ResolvePath("save:\\data")->Rename("save:\\__thumbnail.png", true) != 0);
  CHECK(Close("save") == 0);
  CHECK(ReadAll(saves / "slot/__thumbnail.png") == "png!");
}

TEST_CASE_METHOD(ContentFixture, "a package that cannot be mounted does not count as open") {
  // "game" is already the root of the loaded title. The failed create must leave neither a package
  // nor a changed root behind.
  CHECK(Create("game", "slot", kCreateNew) == 5);
  CHECK(Close("game") == 2);
  CHECK(List().empty());
  CHECK(kernel->file_system()->ResolvePath("game:\\default.xex"));
}

TEST_CASE_METHOD(ContentFixture, "a save of the console is kept, and a game can use its name") {
  // A plain file lies where the package's folder would be. Calls that need an existing package
  // must treat it as missing and leave it as it is.
  game.Write(saves / "slot", "console's 1");
  CHECK(List().empty());
  CHECK(Create("save", "slot", kOpenExisting) == 3);
  CHECK(Create("save", "slot", kTruncateExisting) == 3);
  CHECK(Delete("slot") == 2);
  CHECK(content.UnmountAndDeleteContent(kXuid, Package("slot")) == 2);
  CHECK(content.ReplaceContent("save", kXuid, Package("slot")) == 2);
  CHECK(ReadAll(saves / "slot") == "console's 1");

  // Capturing begins after the refused calls, so that the messages counted below come from the
  // files moved aside.
  const CapturedLog log;
  int count = 1;
  for (const u32 mode : {kCreateNew, kCreateAlways, kOpenAlways}) {
    CAPTURE(mode);
    CHECK(Create("save", "slot", mode) == 0);
    CHECK(*disposition == 1);
    CHECK(Close("save") == 0);
    // This replaces an ordinary package, so nothing is moved aside and no message is added.
    CHECK(Create("save", "slot", kCreateAlways) == 0);
    CHECK(Close("save") == 0);
    CHECK(Delete("slot") == 0);
    // Puts the next file in the way: 2 and 3 for the modes still to come, and 4 for the thumbnail
    // call after the loop.
    game.Write(saves / "slot", "console's " + std::to_string(++count));
  }
  CHECK(Run("XamContentSetThumbnail", 0, New(Package("slot")), NewText("png!"), 4, 0) == 0);
  REQUIRE(log.Messages().size() == 4);
  for (int i = 1; i <= 4; ++i) {
    // Numbers go up and no kept file is overwritten, so the file with text i ends up as
    // "slot.kept" with the same i.
    const fs::path kept = saves / ("slot.kept" + std::to_string(i));
    CHECK(ReadAll(kept) == "console's " + std::to_string(i));
    CHECK(log.Messages()[i - 1].ends_with(kept.string()));
  }
}

TEST_CASE_METHOD(ContentFixture, "a save is not replaced by one that cannot be mounted") {
  game.Write(saves / "slot/data", "old");
  // The test runs once for each of the two modes. The root is taken, and this has to be found out
  // before the old data is removed.
  CHECK(Create("game", "slot", GENERATE(kCreateAlways, kTruncateExisting)) == 5);
  CHECK(fs::exists(saves / "slot/data"));
}

TEST_CASE_METHOD(ContentFixture, "an open save cannot be deleted through another descriptor") {
  game.Write(saves / "slot/data", "old");
  REQUIRE(Create("save", "slot", kOpenExisting) == 0);
  // Both descriptors mean the open package, one with device 0 and the other with a title id filled
  // in. Comparing whole descriptors would miss the match.
  const auto any_device = New(Package("slot")), enumerated = New(Package("slot"));
  any_device->device_id = 0;
  enumerated->title_id = kTitleId;
  CHECK(Run("XamContentDelete", 0, any_device, 0) == 5);
  CHECK(Run("XamContentDeleteInternal", enumerated, 0) == 5);
  CHECK(Run("XamContentCreate", 0, NewText("other"), any_device, kCreateAlways, 0, 0, 0) == 5);
  CHECK(fs::exists(saves / "slot/data"));
}

TEST_CASE_METHOD(ContentFixture, "host code unmounts a package by its descriptor") {
  REQUIRE(Create("save", "slot", kCreateNew) == 0);
  REQUIRE(Create("other", "other", kCreateNew) == 0);
  XCONTENT_AGGREGATE_DATA data = Package("slot");
  // The package was created with device 1, so a match here shows that the device does not decide
  // which package is unmounted.
  data.device_id = 2;
  data.title_id = kTitleId;
  CHECK(content.UnmountContent(kXuid, data) == 0);
  CHECK(content.UnmountContent(kXuid, data) == 2);
  REQUIRE(Create("save", "slot", kOpenExisting) == 0);
  CHECK(content.UnmountAndDeleteContent(kXuid, data) == 0);
  // The inner parentheses hand Catch2 a single bool, as it cannot take apart an expression with
  // &&. Only "slot" was unmounted, so "other" can still be closed.
  CHECK((Close("save") == 2 && Close("other") == 0));
  CHECK(List().size() == 1);
}

TEST_CASE_METHOD(ContentFixture, "a header that names another package is not listed") {
  REQUIRE(Create("save", "slot", kCreateNew) == 0);
  for (const char* name : {"SLOT", "copy", "zeroed"}) fs::create_directory(saves / name);
  fs::copy_file(headers / "slot.header", headers / "copy.header");
  // The file has the full 328 bytes of a header, so its length alone does not give it away.
  game.Write(headers / "zeroed.header", std::string(328, '\0'));
  const auto items = List();
  for (const char* name : {"slot", "SLOT", "copy", "zeroed"}) {
    CAPTURE(name);
    // "copy" has a header that says "slot". Were it believed, "slot" would be listed twice and
    // "copy" not at all.
    CHECK(std::ranges::count(items, name, &XCONTENT_DATA::file_name) == 1);
  }
}

TEST_CASE_METHOD(ContentFixture, "saves are listed by their headers, or else by their folders") {
  REQUIRE(Create("a", "a", kCreateNew) == 0);
  REQUIRE(Create("b", "b", kCreateNew) == 0);
  const std::string header = ReadAll(headers / "a.header");
  REQUIRE(header.size() == 328);
  CHECK(memory::load_and_swap<u32>(&header[320]) == kTitleId);
  // One byte short of a whole header, so the package must be listed by its folder's name instead.
  fs::resize_file(headers / "b.header", 327);
  fs::create_directories(saves / "c");
  // A folder in the header's place cannot be read as a file, and must not stop the listing.
  fs::create_directories(headers / "c.header");
  game.Write(saves / "stray file", "");

  const auto items = List();
  REQUIRE(items.size() == 3);
  // The text comes from the header that Create wrote. Packages b and c have no usable header, and
  // the stray file is not a package.
  CHECK(items[0].display_name() == u"Shown");
  CHECK(items[1].display_name() == u"b");
  CHECK(items[2].file_name() == "c");
  CHECK(List(1, 2).empty());
  const auto size = New<be_u32>(1);
  CHECK(Run("XamContentCreateEnumerator", 0, 3, 1, 0, 1, size, New<be_u32>()) == 0x80070057);
  // The size started as 1, so the failed call has to clear it.
  CHECK(*size == 0);
}

TEST_CASE_METHOD(ContentFixture, "downloadable content belongs to no user") {
  REQUIRE(Create("dlc", "maps", kCreateNew, 2) == 0);
  REQUIRE(Create("save", "slot", kCreateNew) == 0);
  CHECK(fs::is_directory(downloads / "maps"));
  CHECK(List(2).size() == 1);

  const auto is_creator = New<be_u32>();
  const auto creator = New<be_u64>();
  const auto ask = [&](const XCONTENT_AGGREGATE_DATA& data) {
    return Run("XamContentGetCreator", 0, New(data), is_creator, creator, 0);
  };
  CHECK(ask(Package("slot")) == 0);
  // The save was created by the user of kXuid. Downloaded content has no creator, so both outputs
  // are written as 0 further down.
  CHECK((*is_creator == 1 && *creator == kXuid));
  CHECK(ask(Package("maps", 2)) == 0);
  CHECK((*is_creator == 0 && *creator == 0));
  // The same name under the type of saves is another package, which does not exist.
  CHECK(ask(Package("maps")) == 3);
}

TEST_CASE_METHOD(ContentFixture, "a thumbnail is copied only into a buffer that holds it") {
  const auto data = New(Package("slot"));
  // No package was created before: setting the thumbnail makes the folder itself.
  REQUIRE(Run("XamContentSetThumbnail", 0, data, NewText("png!"), 4, 0) == 0);
  CHECK(ReadAll(saves / "slot/__thumbnail.png") == "png!");
  const auto buffer = NewText("-----");
  const auto size = New<be_u32>(3);
  // Three bytes are too few for four. The call leaves the buffer alone but writes 4 to the size,
  // so that the same arguments work the second time.
  CHECK(Run("XamContentGetThumbnail", 0, data, buffer, size, 0) == 122);
  CHECK(buffer.value() == "-----");
  CHECK(*size == 4);
  CHECK(Run("XamContentGetThumbnail", 0, data, buffer, size, 0) == 0);
  // The dash after the image shows that no terminator was written past the four bytes.
  CHECK(buffer.value() == "png!-");
}

TEST_CASE_METHOD(ContentFixture, "the aggregate enumerator lists the hard disk, then the disc") {
  REQUIRE(Create("dlc", "maps", kCreateNew, 2) == 0);
  game.Write("0000000000000000/51454CAA/00000002/prequel/data", "");
  // This title is neither the loaded one nor its alternate, so its content must not turn up in the
  // list.
  game.Write("0000000000000000/51454CAC/00000002/unrelated/data", "");
  game.Write("Content/0000000000000000/0x00ABCh/00000002/0123456789ABCDEF", "");
  // Unlike the name of 16 hexadecimal digits above, this one is passed over.
  game.Write("Content/0000000000000000/0x00ABCh/00000002/short", "");
  const u64 xuid = GENERATE(kXuid, u64{0});
  const auto handle = New<be_u32>(), object = New<be_u32>(), count = New<be_u32>();
  REQUIRE(Run("XamContentAggregateCreateEnumerator", xuid, 0, 2, 0, handle) == 0);
  REQUIRE(Run("XamGetPrivateEnumStructureFromHandle", *handle, object) == 0);
  // The handle is closed before the first item is asked for, so the enumerator must live on for
  // the structure that was taken from it.
  CHECK(Run("NtClose", *handle) == 0);

  const auto item = New<XCONTENT_AGGREGATE_DATA>();
  const auto next = [&](u32 size) {
    return Run("XMsgInProcessCall", 0xFE, 0x2000E,
               NewWords({0, 0, *object + 24, item, size, 0, count, 0}), 32);
  };
  // One byte too few is an error that uses up no item: the next call still returns "maps", the
  // first one.
  CHECK(next(327) == 0x8007007A);
  CHECK(next(328) == 0);
  CHECK((item->file_name() == "maps" && item->title_id == kTitleId && *count == 1));
  CHECK(next(328) == 0);
  CHECK((item->file_name() == "prequel" && item->title_id == kAlternateTitleId));
  CHECK(next(328) == 0);
  CHECK(item->file_name() == "0123456789ABCDEF");
  CHECK((item->device_id == 2 && item->title_id == 0xABC));
  CHECK(next(328) == 0x80070012);
  // The item still held the disc's device 2, so the end of the list has to clear it.
  CHECK(item->device_id == 0);
}

TEST_CASE_METHOD(XamFixture, "an enumerator returns batches until it is exhausted") {
  const auto handle = New<be_u32>(), size = New<be_u32>(), count = New<be_u32>();
  REQUIRE(Run("XamContentCreateDeviceEnumerator", 0, 0, 1, size, handle) == 0);
  REQUIRE(*size == 80);
  const auto device = NewArray<be_u32>(20);
  // An event's handle is valid but not an enumerator. This and the next two failures must not
  // advance the list, as device 1 is still the first to come.
  CHECK(Run("XamEnumerate", NewEvent(), 0, device, 80, count, 0) == 6);
  CHECK(Run("XamEnumerate", *handle, 0, 0, 80, count, 0) == 87);
  CHECK(Run("XamEnumerate", *handle, 0, device, 79, count, 0) == 122);
  CHECK(Run("XamEnumerate", *handle, 0, device, 80, count, 0) == 0);
  CHECK((*device == 1 && *count == 1));
  CHECK(WideText(device.guest_address() + 24) == u"Dummy HDD");

  *count = 99;
  // The first request gets device 2, the last one, and the second finds the end of the list.
  for (const u32 result : {0, 18}) {
    const Overlapped request = NewOverlapped();
    CHECK(Run("XamEnumerate", *handle, 0, device, 80, count, request) == 997);
    CHECK(Await(request) == result);
    CHECK(request->extended_error == (result ? 0x80070012 : 0));
    CHECK(request->length == (result ? 0 : 1));
  }
  // With an overlapped the number of items goes into its length, so the count keeps its 99.
  CHECK((*device == 2 && *count == 99));
}

TEST_CASE_METHOD(XamFixture, "storage devices are described only if they exist and fit") {
  const auto name = NewArray<be_u16>(10);
  // "Dummy ODD" has 9 characters and needs a tenth for its terminator. A buffer of 9 gets nothing,
  // not a shortened name.
  CHECK(Run("XamContentGetDeviceName", 2, name, 9) == 122);
  CHECK(*name == 0);
  CHECK(Run("XamContentGetDeviceName", 2, name, 10) == 0);
  CHECK(WideText(name) == u"Dummy ODD");
  const auto data = NewArray<be_u32>(20);
  CHECK(Run("XamContentGetDeviceData", 3, data) == 1167);
  CHECK(Run("XamContentGetDeviceData", 1, data) == 0);
  CHECK((*data == 1 && WideText(data.guest_address() + 24) == u"Dummy HDD"));
  const Overlapped request = NewOverlapped();
  CHECK(Run("XamContentGetDeviceState", 3, request) == 997);
  // Read without waiting: the failure has to be in the request by the time the call returns.
  CHECK((request->result == 1627 && request->extended_error == 1167));
}

}  // namespace
