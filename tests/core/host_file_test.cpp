/*
 * Tests the host's file layer against real files in a temporary folder: handles, folder listings,
 * stdio streams and memory mappings. Each case makes its own TempDir, acts through the library and
 * then often reads the result back by another route, such as ReadAll or std::filesystem. Sizes and
 * offsets are chosen to fall just inside or just outside a file or a page of 4096 bytes. The case
 * about the limit on open files runs in RunToDeath, as its body ends the process.
 */
#include <fcntl.h>
#include <qel/filesystem/host_file.h>
#include <qel/memory/mapped_memory.h>
#include <sys/mman.h>
#include <sys/stat.h>

#include <catch2/catch_test_macros.hpp>
#include <catch2/generators/catch_generators.hpp>
#include <string>
#include <vector>

#include "captured_log.h"
#include "death.h"
#include "temp_dir.h"

namespace {

using namespace qel::filesystem;
using qel::memory::ChunkedMappedMemoryWriter;
using qel::memory::MappedMemory;
using qel::test::Death;
using qel::test::RunToDeath;
using qel::test::TempDir;

constexpr u32 kRead = 0x1;
constexpr u32 kWrite = 0x2;
constexpr u32 kAppend = 0x4;

TEST_CASE("reads and writes go where they say, and reading at the end fails") {
  TempDir dir;
  const auto path = dir.Write("file", "0123456789");
  auto file = FileHandle::OpenExisting(path, kRead | kWrite);
  REQUIRE(file);
  std::string buffer(4, ' ');
  std::size_t count = 0;
  // Of the ten bytes only two lie beyond offset 8, and a short read still counts as success.
  CHECK(file->Read(8, buffer.data(), 4, &count));
  CHECK(count == 2);
  CHECK(buffer.substr(0, 2) == "89");
  // Offset 10 is the end, so a read of four bytes fails with a count of 0, while a read of no
  // bytes succeeds there.
  CHECK_FALSE(file->Read(10, buffer.data(), 4, &count));
  CHECK(count == 0);
  CHECK(file->Read(10, buffer.data(), 0, &count));

  // Writing beyond the end leaves a gap at offsets 10 and 11, and the length becomes 12 + 2 = 14.
  CHECK(file->Write(12, "xy", 2, &count));
  CHECK(file->GetLength() == 14);
  CHECK(file->SetLength(3));
  CHECK(qel::test::ReadAll(path) == "012");
}

TEST_CASE("a file opens with the rights it was asked for") {
  TempDir dir;
  const auto path = dir.Write("file", "old");
  std::size_t count = 0;
  char byte = 0;
  CHECK_FALSE(FileHandle::OpenExisting(path, kRead)->Write(0, "x", 1, &count));
  CHECK_FALSE(FileHandle::OpenExisting(path, kWrite)->Read(0, &byte, 1, &count));
  // With append access the offset does not matter: the byte goes after the three that are there,
  // not to 0.
  CHECK(FileHandle::OpenExisting(path, kAppend)->Write(0, "+", 1, &count));
  CHECK(qel::test::ReadAll(path) == "old+");
  CHECK(FileHandle::OpenExisting(path, 0));
  // A folder opens even when writing is asked for, which a plain open() refuses on Linux.
  CHECK(FileHandle::OpenExisting(dir.path(), kRead | kWrite));
  CHECK_FALSE(FileHandle::OpenExisting(dir.path() / "missing", kWrite));
}

TEST_CASE("a program can have more files open than the limit that it starts with") {
  const Death death = RunToDeath([] {
    rlimit limit;
    ::getrlimit(RLIMIT_NOFILE, &limit);
    // Only the soft limit goes down, so there is still a higher hard limit to raise it to. Without
    // that the loop below would stop short of 50.
    limit.rlim_cur = 50;
    ::setrlimit(RLIMIT_NOFILE, &limit);
    RaiseOpenFileLimit();
    // The files stay open so that they add up. The count leaves through the exit status, which has
    // room for 0 to 255.
    int count = 0;
    while (count < 100 && ::open("/dev/null", O_RDONLY) >= 0) ++count;
    ::_exit(count);
  });
  CHECK(death.exit_status == 100);
}

TEST_CASE("a write that fails says why") {
  const TempDir dir;
  dir.Write("file", "");
  const auto path = dir.path() / "file";
  const qel::test::CapturedLog log;
  std::size_t count = 0;
  // The file itself may be written, but this descriptor is read-only, and the system reports that
  // as EBADF, the text expected below.
  CHECK_FALSE(FileHandle::OpenExisting(path, kRead)->Write(0, "x", 1, &count));
  CHECK(log.Messages() ==
        std::vector{"Cannot write to " + path.string() + ": Bad file descriptor"});
}

TEST_CASE("reading into memory that cannot be written fails") {
  TempDir dir;
  auto file = FileHandle::OpenExisting(dir.Write("file", "data"), kRead);
  // A system call that stores into a read-only page fails with EFAULT and raises no signal, so the
  // error can be returned.
  void* page = ::mmap(nullptr, 4096, PROT_READ, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  std::size_t count = 0;
  CHECK_FALSE(file->Read(0, page, 4, &count));
  ::munmap(page, 4096);
}

TEST_CASE("a folder lists its entries by name, whatever their case") {
  TempDir dir;
  dir.Write("b", "12345");
  dir.Write("C/inside", "");
  dir.Write("A_", "");
  dir.Write("ab", "");
  std::filesystem::create_symlink("nowhere", dir.path() / "dangling");
  std::string names;
  for (const FileInfo& info : ListFiles(dir.path())) {
    names += info.name.string() + " ";
    CHECK(info.path == dir.path());
  }
  // Names compare as if in upper case: B is 0x42 and the underscore 0x5F, so "ab" precedes "A_".
  // Lower case would turn them round, as b is 0x62. The dangling link is left out, and "inside"
  // belongs to the folder below.
  CHECK(names == "ab A_ b C ");
  CHECK(ListFiles(dir.path() / "missing").empty());

  FileInfo info;
  REQUIRE(GetInfo(dir.path() / "b", &info));
  CHECK(info.type == FileInfo::Type::kFile);
  CHECK(info.total_size == 5);
  // The year 2020 and the year 2200.
  CHECK(info.create_timestamp > 132'223'104'000'000'000);
  // The unit is 100 nanoseconds, counted from 1601: this bound is 18.9 billion seconds, or about
  // 599 years.
  CHECK(info.write_timestamp < 189'000'000'000'000'000);
  REQUIRE(GetInfo(dir.path() / "C", &info));
  CHECK(info.type == FileInfo::Type::kDirectory);
  // A folder has size 0 here, whatever the file system says that it takes up.
  CHECK(info.total_size == 0);
  CHECK(info.name == "C");
  CHECK_FALSE(GetInfo(dir.path() / "missing", &info));
}

TEST_CASE("the folder of a path is created unless a file is in the way") {
  TempDir dir;
  CHECK(CreateParentFolder(dir.path() / "a" / "b" / "file"));
  CHECK(CreateParentFolder(dir.path() / "a" / "b" / "file"));
  CHECK(std::filesystem::is_directory(dir.path() / "a" / "b"));
  // A bare name has no folder to create, which is a success.
  CHECK(CreateParentFolder("file"));
  CHECK_FALSE(CreateParentFolder(dir.Write("file", "") / "below" / "file"));
}

TEST_CASE("cutting a stream moves a position that is no longer inside") {
  TempDir dir;
  const auto path = dir.Write("file", std::string(100, 'x'));
  // Cut to 10 bytes, the file no longer reaches position 50, which moves to the new end. Position
  // 5 is still inside and stays.
  for (auto [before, after] : {std::pair{50, 10}, {5, 5}}) {
    FILE* file = OpenFile(path, "r+b");
    REQUIRE(file);
    CHECK(Seek(file, before, SEEK_SET));
    CHECK(TruncateStdioFile(file, 10));
    CHECK(Tell(file) == after);
    std::fclose(file);
    CHECK(std::filesystem::file_size(path) == 10);
  }
}

TEST_CASE("a mapping holds what the file holds, and no more") {
  TempDir dir;
  const auto path = dir.Write("file", std::string(4096, 'a') + std::string(1000, 'b'));
  using Mode = MappedMemory::Mode;
  auto all = MappedMemory::Open(path, Mode::kRead);
  REQUIRE(all);
  CHECK(all->size() == 5096);
  CHECK(all->data()[4096] == 'b');
  // A mapping has to start on a page, so this one begins at 4096, and its size is the 16 bytes
  // asked for plus the 4 before them.
  auto part = MappedMemory::Open(path, Mode::kRead, 4100, 16);
  REQUIRE(part);
  CHECK(part->data()[0] == 'b');
  CHECK(part->size() == 20);
  // 5000 + 97 is 5097, one byte more than the file has.
  CHECK_FALSE(MappedMemory::Open(path, Mode::kRead, 5000, 97));
  // The sum of offset and length wraps round to 4095, which would look as if it were inside the
  // file.
  CHECK_FALSE(MappedMemory::Open(path, Mode::kRead, 4096, ~std::size_t{0}));
  // The system cannot map zero bytes.
  CHECK_FALSE(MappedMemory::Open(dir.Write("empty", ""), Mode::kRead));

  CHECK(part->Remap(0, 10));
  CHECK(part->data()[0] == 'a');
  // A remap that fails does not bring the old view back: the data pointer is null afterwards.
  CHECK_FALSE(part->Remap(8192, 1));
  CHECK(part->data() == nullptr);
}

TEST_CASE("a mapping for writing grows the file and may cut it at the end") {
  TempDir dir;
  const auto path = dir.Write("file", "");
  auto mapping = MappedMemory::Open(path, MappedMemory::Mode::kReadWrite, 0, 5000);
  REQUIRE(mapping);
  mapping->data()[2] = '!';
  // The file had grown for the 5000 mapped bytes, and closing with a length cuts it to the three
  // that count. The two untouched bytes read as zero.
  mapping->Close(3);
  CHECK(qel::test::ReadAll(path) == std::string("\0\0!", 3));
}

TEST_CASE("chunks of mapped memory end up in numbered files") {
  TempDir dir;
  // Catch2 runs the whole case once for each value. The low variant wants addresses below 4 GiB.
  const bool low = GENERATE(false, true);
  {
    // The chunk size of 100 becomes a full page, as the file size at the end shows. One block of
    // 3000 bytes fits into 4096, two do not, so the second opens a new file.
    auto writer = ChunkedMappedMemoryWriter::Open(dir.path() / "base.dat", 100, low);
    u8* first = writer->Allocate(3000);
    u8* second = writer->Allocate(3000);
    REQUIRE(first);
    REQUIRE(second);
    if (low) CHECK(reinterpret_cast<std::uintptr_t>(second) < 0x100000000);
    first[0] = '1';
    second[0] = '2';
    // One byte more than a whole chunk can never fit, so no further chunk would help.
    CHECK_FALSE(writer->Allocate(4097));
    writer->FlushNew();
  }
  CHECK(qel::test::ReadAll(dir.path() / "base.0").at(0) == '1');
  CHECK(qel::test::ReadAll(dir.path() / "base.1").at(0) == '2');
  CHECK(std::filesystem::file_size(dir.path() / "base.1") == 4096);
}

TEST_CASE("a named pipe is refused instead of waited for") {
  const TempDir dir;
  const auto pipe = dir.path() / "pipe";
  REQUIRE(::mkfifo(pipe.c_str(), 0600) == 0);
  // Opening a pipe normally blocks until somebody opens the other end, so a mistake here would
  // hang the test instead of failing it.
  for (const u32 access : {0u, kRead, kWrite, kRead | kWrite}) {
    CHECK_FALSE(FileHandle::OpenExisting(pipe, access));
  }
  CHECK_FALSE(CreateEmptyFile(pipe));
}

}  // namespace
