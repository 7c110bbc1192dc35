/*
 * Tests page allocation, protection and shared sections with real mappings. Memory is reserved
 * first and committed page by page; only committed pages have an access that can be changed. For a
 * section, the commit is shared by all its views, while the protection belongs to each view, and
 * the first case follows one page through two views to show this. Views end with UnmapFileView and
 * reservations with DeallocFixed, and neither kind of memory can be given back in parts.
 */
#include <qel/memory/pages.h>

#include <catch2/catch_test_macros.hpp>
#include <fstream>
#include <string>

namespace {

using namespace qel::memory;

constexpr std::size_t kPage = 0x1000;

PageAccess AccessOf(const void* page) {
  PageAccess access;
  REQUIRE(QueryProtect(page, &access));
  return access;
}

// Reserves a range only to learn where there is room, and frees it again. Nothing holds the
// addresses afterwards, so they must be used before anything else is mapped.
u8* FindFreeAddresses(std::size_t length) {
  void* const memory = AllocFixed(nullptr, length, AllocationType::kReserve, PageAccess::kNoAccess);
  REQUIRE(DeallocFixed(memory, 0, DeallocationType::kRelease));
  return static_cast<u8*>(memory);
}

TEST_CASE("a section's pages are committed for all its views, each with a protection of its own") {
  const FileMappingHandle section = CreateFileMappingHandle("test", 4 * kPage, false);
  REQUIRE(section != kInvalidFileMapping);
  u8* const base = FindFreeAddresses(0x300000);
  u8* const other = base + 0x100000;
  REQUIRE(MapFileView(section, base, 4 * kPage, PageAccess::kReadWrite, 0) == base);
  // This view starts at the section's second page, so other[0] and base[kPage] are the same byte.
  REQUIRE(MapFileView(section, other, 2 * kPage, PageAccess::kReadWrite, kPage) == other);
  // Three views are refused: one at addresses in use, one without any access, and one that would
  // end at page 5 of a section of 4.
  CHECK(MapFileView(section, base, kPage, PageAccess::kReadWrite, 0) == nullptr);
  CHECK(MapFileView(section, base + 0x200000, kPage, PageAccess::kNoAccess, 0) == nullptr);
  CHECK(MapFileView(section, base + 0x200000, 2 * kPage, PageAccess::kReadWrite, 3 * kPage) ==
        nullptr);

  // The protection given to the view waits until a page is committed; before that there is no
  // access to it.
  CHECK(AccessOf(base) == PageAccess::kNoAccess);
  CHECK_FALSE(Protect(base, kPage, PageAccess::kReadWrite));
  // This view gets the protection asked for here. The other one sees the same page with the
  // protection that it was mapped with.
  REQUIRE(AllocFixed(base + kPage, kPage, AllocationType::kCommit, PageAccess::kReadOnly));
  CHECK(AccessOf(base + kPage) == PageAccess::kReadOnly);
  CHECK(AccessOf(other) == PageAccess::kReadWrite);
  CHECK(AccessOf(other + kPage) == PageAccess::kNoAccess);
  other[0] = 42;
  CHECK(base[kPage] == 42);

  // Committing again protects anew, here only.
  REQUIRE(AllocFixed(other, 2 * kPage, AllocationType::kCommit, PageAccess::kNoAccess));
  CHECK(AccessOf(other) == PageAccess::kNoAccess);
  CHECK(AccessOf(base + kPage) == PageAccess::kReadOnly);
  // The second page of the other view is the third of this one. It was committed just now, so here
  // it takes the view's own protection, while the page before it keeps the one it had.
  CHECK(AccessOf(base + 2 * kPage) == PageAccess::kReadWrite);

  // A view keeps its pages until it is unmapped.
  CHECK_FALSE(DeallocFixed(base, 0, DeallocationType::kRelease));
  CHECK_FALSE(DeallocFixed(base + kPage, kPage, DeallocationType::kDecommit));
  CHECK(base[kPage] == 42);
  CHECK(UnmapFileView(base));
  CHECK_FALSE(UnmapFileView(base));

  // A later view finds them committed.
  REQUIRE(MapFileView(section, base, 4 * kPage, PageAccess::kReadOnly, 0) == base);
  // The first page was never committed through either view.
  CHECK(AccessOf(base) == PageAccess::kNoAccess);
  CHECK(AccessOf(base + kPage) == PageAccess::kReadOnly);
  CHECK(base[kPage] == 42);
  CHECK(UnmapFileView(base));
  CHECK(UnmapFileView(other));
  CloseFileMappingHandle(section);
}

// The kernel would allocate all of the guest's memory to dump it, once for each view.
TEST_CASE("a section's views are left out of crash dumps") {
  const FileMappingHandle section = CreateFileMappingHandle("undumped", 4 * kPage, true);
  u8* const base = FindFreeAddresses(4 * kPage);
  REQUIRE(MapFileView(section, base, 4 * kPage, PageAccess::kReadWrite, 0) == base);
  // Gives the first page a protection unlike the rest, which splits the view into two kernel
  // mappings. Both must be marked, hence the count of 2 below.
  REQUIRE(Protect(base, kPage, PageAccess::kReadOnly));
  std::ifstream mappings("/proc/self/smaps");
  int count = 0;
  bool is_view = false;
  for (std::string line; std::getline(mappings, line);) {
    // Each mapping starts with a line that has its address range, with a hyphen, and its name. The
    // lines after it belong to the same mapping until the next such line.
    if (line.contains("-")) is_view = line.contains("undumped");
    if (!is_view || !line.starts_with("VmFlags:")) continue;
    // The kernel shows this flag for memory that is not to be dumped.
    CHECK(line.contains(" dd "));
    ++count;
  }
  CHECK(count == 2);
  CHECK(UnmapFileView(base));
  CloseFileMappingHandle(section);
}

TEST_CASE("a reservation is used page by page and released whole") {
  auto* const base = static_cast<u8*>(
      AllocFixed(nullptr, 4 * kPage, AllocationType::kReserve, PageAccess::kNoAccess));
  REQUIRE(base);
  CHECK(AllocFixed(base, kPage, AllocationType::kReserve, PageAccess::kNoAccess) == nullptr);
  // Five pages do not fit into a reservation of four, and nothing is committed in part.
  CHECK(AllocFixed(base, 5 * kPage, AllocationType::kCommit, PageAccess::kReadWrite) == nullptr);
  REQUIRE(AllocFixed(base, 3 * kPage, AllocationType::kCommit, PageAccess::kReadWrite) == base);
  base[kPage] = 42;

  PageAccess access;
  // A length of one byte stands for the whole page.
  CHECK(Protect(base + kPage, 1, PageAccess::kReadOnly, &access));
  CHECK(access == PageAccess::kReadWrite);
  // The fourth page was never committed, so the whole range is refused, and the old access is
  // reported as none.
  CHECK_FALSE(Protect(base, 4 * kPage, PageAccess::kReadOnly, &access));
  CHECK(access == PageAccess::kNoAccess);
  std::size_t length;
  // The address lies inside the third page, yet the length is that of the full page. It goes no
  // further, because the next page is not committed.
  CHECK(QueryProtect(base + 2 * kPage + 5, &access, &length));
  CHECK(length == kPage);

  REQUIRE(DeallocFixed(base + kPage, kPage, DeallocationType::kDecommit));
  REQUIRE(AllocFixed(base + kPage, kPage, AllocationType::kCommit, PageAccess::kReadWrite));
  // Decommitting drops the content, so the 42 is gone and the new page is zero.
  CHECK(base[kPage] == 0);

  CHECK_FALSE(DeallocFixed(base + kPage, kPage, DeallocationType::kRelease));
  // A length of 0 releases the whole reservation; a single page of it cannot be released, as tried
  // above.
  CHECK(DeallocFixed(base, 0, DeallocationType::kRelease));
  CHECK_FALSE(QueryProtect(base, &access));
  CHECK_FALSE(Protect(base, kPage, PageAccess::kReadWrite));
}

}  // namespace
