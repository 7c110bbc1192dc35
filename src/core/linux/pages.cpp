/*
 * Manages address ranges page by page: reserving, committing, protecting and sharing them. A
 * registry under one mutex notes the protection of every page next to what the host was told, so
 * that queries are answered from memory. The public functions take the mutex and the helpers rely
 * on it being held. Pages must be reserved or mapped before they are committed, and committed
 * before Protect accepts them. Views of the same section share its list of committed pages, so a
 * commit through one view opens the pages in the others too.
 */
#include <qel/memory/pages.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <iterator>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

namespace qel::memory {
namespace {

// The value in Mapping::pages of a page that is not committed; all other values are PageAccess.
constexpr u8 kNotCommitted = 0xFF;

// Shared by the handle and by every view, so it outlives a closed handle for as long as a view
// remains.
struct Section {
  // For every page, whether it is committed.
  std::vector<u8> committed;
};

// A reservation, or a view of a section.
struct Mapping {
  u8* base;
  // Null for a reservation.
  std::shared_ptr<Section> section;
  // The page of the section that page 0 of this view shows; 0 for a reservation.
  std::size_t first_section_page;
  // The protection of every page. It is kept here because the fault handler queries it, and the
  // host reports it only through a file.
  std::vector<u8> pages;

  u8* page_address(std::size_t page) const { return base + page * page_size(); }
  u8* end() const { return page_address(pages.size()); }
};

struct Registry {
  // Guards everything below and every change of a protection. Guest memory is never touched under
  // it.
  std::mutex mutex;
  // Keyed by the base address, whose order FindPages needs. The nodes of a map do not move, so a
  // PageRange can point to a Mapping while the mutex is held.
  std::map<const void*, Mapping> mappings;
  // The key is the descriptor of the memory file itself.
  std::map<FileMappingHandle, std::shared_ptr<Section>> sections;
};

// Never destroyed, because static destructors may still release memory.
Registry& registry() {
  static Registry& instance = *new Registry;
  return instance;
}

// Half-open: end is the page after the last one. The pointer and the iterators are valid only
// while the mutex is held and the mapping exists.
struct PageRange {
  Mapping* mapping = nullptr;
  std::size_t first = 0;
  std::size_t end = 0;

  explicit operator bool() const { return mapping != nullptr; }
  std::vector<u8>::iterator begin_page() const { return mapping->pages.begin() + first; }
  std::vector<u8>::iterator end_page() const { return mapping->pages.begin() + end; }
};

// The pages that contain the bytes, or none if the range is not within one mapping.
PageRange FindPages(const void* base, std::size_t length) {
  auto& mappings = registry().mappings;
  // This finds the first mapping that starts above the address, so the one before it is the only
  // one that can contain it.
  auto it = mappings.upper_bound(base);
  if (it == mappings.begin() || length == 0) return {};
  Mapping& mapping = std::prev(it)->second;
  const std::size_t offset = static_cast<const u8*>(base) - mapping.base;
  const std::size_t size = mapping.end() - mapping.base;
  // The offset is checked first, so that the subtraction cannot wrap.
  if (offset >= size || length > size - offset) return {};
  // The last byte decides the end. With 4096-byte pages, offset 4000 and length 200 touch bytes
  // 4000 to 4199, which gives first 0 and end 2.
  return {&mapping, offset / page_size(), (offset + length - 1) / page_size() + 1};
}

int ToHostProtection(PageAccess access) {
  // Bit 0 is read, bit 1 write and bit 2 execute, so 5 gives PROT_READ | PROT_EXEC.
  const u32 bits = static_cast<u32>(access);
  return (bits & 1 ? PROT_READ : 0) | (bits & 2 ? PROT_WRITE : 0) | (bits & 4 ? PROT_EXEC : 0);
}

PageAccess ToPageAccess(u8 page) {
  return page == kNotCommitted ? PageAccess::kNoAccess : PageAccess{page};
}

// The host may stop half-way when it runs out of mappings. The stricter of both protections is then
// noted, so that a fault is never taken for one that another thread has already mended.
bool SetAccess(const PageRange& range, PageAccess access) {
  const u8 value = static_cast<u8>(access);
  const bool done =
      ::mprotect(range.mapping->page_address(range.first), (range.end - range.first) * page_size(),
                 ToHostProtection(access)) == 0;
  // On success the new value also replaces kNotCommitted, which is what commits a page here. On
  // failure such pages are passed over, because 0xFF & value would make them look committed. A
  // page at 3 that was to become 1 is noted as 1 either way.
  for (auto page = range.begin_page(); page != range.end_page(); ++page) {
    if (done) {
      *page = value;
    } else if (*page != kNotCommitted) {
      *page &= value;
    }
  }
  return done;
}

// Makes freshly committed section pages usable in every view but the one that committed them.
bool OpenOtherViews(const Mapping& origin, std::size_t first_section_page,
                    std::size_t end_section_page) {
  bool done = true;
  for (auto& [base, view] : registry().mappings) {
    if (view.section != origin.section || &view == &origin) continue;
    // Both ranges are in section pages and are cut to their overlap. If pages 4 to 7 were
    // committed and the view starts at section page 6, first is 6 and end is 8, which are pages 0
    // and 1 of the view.
    const std::size_t first = std::max(first_section_page, view.first_section_page);
    const std::size_t end = std::min(end_section_page, view.first_section_page + view.pages.size());
    if (first >= end) continue;
    const PageRange range{&view, first - view.first_section_page, end - view.first_section_page};
    // The pages count as committed from here on. If the host then refuses the change, SetAccess
    // leaves them noted as committed without access.
    std::fill(range.begin_page(), range.end_page(), static_cast<u8>(PageAccess::kNoAccess));
    // The remaining views are still opened after a failure.
    done &= SetAccess(range, PageAccess::kReadWrite);
  }
  return done;
}

// The access asked for applies to the mapping in the range. Pages that are already committed keep
// their contents and just change their protection.
bool Commit(const PageRange& range, PageAccess access) {
  if (!SetAccess(range, access)) return false;
  if (!range.mapping->section) return true;

  bool done = true;
  std::vector<u8>& committed = range.mapping->section->committed;
  const auto end = committed.begin() + range.mapping->first_section_page + range.end;
  auto run = committed.begin() + range.mapping->first_section_page + range.first;
  // Visits each run of pages that are new to the section. With the states 1 0 0 1 0 the runs are
  // pages 1 to 2 and page 4. Pages committed earlier are skipped, so that other views keep the
  // protection they have set for them.
  while ((run = std::find(run, end, false)) != end) {
    const auto run_end = std::find(run, end, true);
    std::fill(run, run_end, true);
    done &= OpenOtherViews(*range.mapping, run - committed.begin(), run_end - committed.begin());
    run = run_end;
  }
  return done;
}

void* Reserve(void* base, std::size_t length) {
  const std::size_t page_count = (length + page_size() - 1) / page_size();
  // With a given address the call fails if something is already mapped there, instead of replacing
  // it.
  const int fixed = base ? MAP_FIXED_NOREPLACE : 0;
  void* memory = ::mmap(base, page_count * page_size(), PROT_NONE,
                        MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE | fixed, -1, 0);
  if (memory == MAP_FAILED) return nullptr;
  registry().mappings[memory] = {static_cast<u8*>(memory), nullptr, 0,
                                 std::vector<u8>(page_count, kNotCommitted)};
  return memory;
}

// Takes the exact start of a reservation and gives back all of it. Views are refused, as
// UnmapFileView handles them.
bool Release(void* base) {
  auto& mappings = registry().mappings;
  auto it = mappings.find(base);
  if (it == mappings.end() || it->second.section) return false;
  ::munmap(base, it->second.end() - it->second.base);
  mappings.erase(it);
  return true;
}

// Works on reservations only, since the pages of a section may be in use through other views.
// Dropping private anonymous pages loses their contents, so they read as zero when they are
// committed again.
bool Decommit(const PageRange& range) {
  if (!range || range.mapping->section) return false;
  u8* address = range.mapping->page_address(range.first);
  const std::size_t length = (range.end - range.first) * page_size();
  if (::mprotect(address, length, PROT_NONE) != 0) return false;
  ::madvise(address, length, MADV_DONTNEED);
  std::fill(range.begin_page(), range.end_page(), kNotCommitted);
  return true;
}

}  // namespace

std::size_t page_size() {
  static const std::size_t size = ::sysconf(_SC_PAGESIZE);
  return size;
}

std::size_t allocation_granularity() { return page_size(); }

void* AllocFixed(void* base, std::size_t length, AllocationType type, PageAccess access) {
  std::lock_guard lock(registry().mutex);
  if (length == 0) return nullptr;
  switch (type) {
    case AllocationType::kReserve:
      return Reserve(base, length);
    case AllocationType::kCommit: {
      const PageRange range = FindPages(base, length);
      // The caller gets back the address it passed, even if that lies inside a page.
      return range && Commit(range, access) ? base : nullptr;
    }
    case AllocationType::kReserveCommit: {
      void* memory = Reserve(base, length);
      // A failed commit must not leave the reservation behind, because the caller never learns its
      // address.
      if (memory && !Commit(FindPages(memory, length), access)) {
        Release(memory);
        return nullptr;
      }
      return memory;
    }
  }
  return nullptr;
}

bool DeallocFixed(void* base, std::size_t length, DeallocationType type) {
  std::lock_guard lock(registry().mutex);
  switch (type) {
    case DeallocationType::kRelease:
      return Release(base);
    case DeallocationType::kDecommit:
      return Decommit(FindPages(base, length));
  }
  return false;
}

bool Protect(void* base, std::size_t length, PageAccess access, PageAccess* out_old_access) {
  if (out_old_access) *out_old_access = PageAccess::kNoAccess;
  std::lock_guard lock(registry().mutex);
  const PageRange range = FindPages(base, length);
  // One uncommitted page fails the whole call before anything is changed.
  if (!range || std::find(range.begin_page(), range.end_page(), kNotCommitted) != range.end_page())
    return false;
  // Read before SetAccess overwrites it. Where the pages differ, the first one speaks for all.
  const PageAccess old_access = ToPageAccess(*range.begin_page());
  if (!SetAccess(range, access)) return false;
  if (out_old_access) *out_old_access = old_access;
  return true;
}

bool QueryProtect(const void* base, PageAccess* out_access, std::size_t* out_length) {
  *out_access = PageAccess::kNoAccess;
  std::lock_guard lock(registry().mutex);
  const PageRange range = FindPages(base, 1);
  if (!range) return false;
  const u8 value = *range.begin_page();
  *out_access = ToPageAccess(value);
  if (out_length) {
    // The run stops at the first page with another value or at the end of the mapping, and its
    // length counts from the start of the page, not from base. Values of 3, 3, 1 give 8192 with
    // 4096-byte pages. Uncommitted pages report no access, but never share a run with committed
    // ones.
    const auto end = std::find_if(range.begin_page(), range.mapping->pages.end(),
                                  [value](u8 page) { return page != value; });
    *out_length = (end - range.begin_page()) * page_size();
  }
  return true;
}

FileMappingHandle CreateFileMappingHandle(const std::string& name, std::size_t length,
                                          bool commit) {
  // The file exists in memory only, and the name is a mere label that need not be unique.
  const int fd = ::memfd_create(name.c_str(), MFD_CLOEXEC);
  if (fd < 0) return kInvalidFileMapping;
  if (::ftruncate(fd, length) != 0) {
    ::close(fd);
    return kInvalidFileMapping;
  }
  const std::size_t page_count = (length + page_size() - 1) / page_size();
  std::lock_guard lock(registry().mutex);
  registry().sections[fd] = std::make_shared<Section>(Section{std::vector<u8>(page_count, commit)});
  return fd;
}

void CloseFileMappingHandle(FileMappingHandle handle) {
  std::lock_guard lock(registry().mutex);
  // An unregistered number is ignored, so that no unrelated descriptor is closed. Existing views
  // stay usable, because the kernel keeps the memory while it is mapped.
  if (registry().sections.erase(handle)) ::close(handle);
}

void* MapFileView(FileMappingHandle handle, void* base_address, std::size_t length,
                  PageAccess access, std::size_t file_offset) {
  if (access == PageAccess::kNoAccess) return nullptr;
  std::lock_guard lock(registry().mutex);
  const auto it = registry().sections.find(handle);
  if (it == registry().sections.end()) return nullptr;
  const std::shared_ptr<Section>& section = it->second;
  const std::size_t first = file_offset / page_size();
  const std::size_t page_count = (length + page_size() - 1) / page_size();
  // The whole view has to lie within the section, counted in pages.
  if (first + page_count > section->committed.size()) return nullptr;

  // Everything starts without access; the loop below opens what the section has committed already.
  void* memory = ::mmap(base_address, page_count * page_size(), PROT_NONE,
                        MAP_SHARED | MAP_FIXED_NOREPLACE, handle, file_offset);
  if (memory == MAP_FAILED) return nullptr;
  // The kernel would allocate every page to dump it, once more for each view.
  ::madvise(memory, page_count * page_size(), MADV_DONTDUMP);
  Mapping& view = registry().mappings[memory];
  view = {static_cast<u8*>(memory), section, first, std::vector<u8>(page_count, kNotCommitted)};
  // Each pass opens one committed run. For the states 0 1 1 0 1 these are pages 1 to 2, then page
  // 4. If no committed page is left, the run is empty and the loop ends.
  for (std::size_t page = 0; page < page_count;) {
    const auto committed = section->committed.begin() + first;
    const auto end = committed + page_count;
    const auto run = std::find(committed + page, end, true);
    const auto run_end = std::find(run, end, false);
    SetAccess({&view, std::size_t(run - committed), std::size_t(run_end - committed)}, access);
    page = run_end - committed;
  }
  return memory;
}

bool UnmapFileView(void* base_address) {
  std::lock_guard lock(registry().mutex);
  const auto it = registry().mappings.find(base_address);
  // Reservations are refused here, as Release handles them. Erasing the entry gives up this view's
  // share of the section.
  if (it == registry().mappings.end() || !it->second.section) return false;
  ::munmap(base_address, it->second.end() - it->second.base);
  registry().mappings.erase(it);
  return true;
}

}  // namespace qel::memory
