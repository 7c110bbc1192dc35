#pragma once

#include <qel/types.h>

#include <cstddef>
#include <string>

// Host virtual memory: reservations, and views of shared sections at fixed addresses.
//
// A page is usable once it is committed. The commit state belongs to the section: a page committed
// through one view is committed in all of them, while each view has its own protection. Every
// function operates on whole pages, may be called from any thread and from a fault handler, and
// only handles memory mapped through this interface.
namespace qel::memory {

enum class PageAccess : u32 {
  kNoAccess = 0,
  kReadOnly = 1,
  kReadWrite = 3,
  kExecuteReadOnly = 5,
  kExecuteReadWrite = 7,
};

enum class AllocationType : u32 { kReserve = 1, kCommit = 2, kReserveCommit = 3 };
enum class DeallocationType : u32 { kRelease = 1, kDecommit = 2 };

std::size_t page_size();
std::size_t allocation_granularity();

// Reserves fresh pages at `base` (null: anywhere), or commits pages of a reservation or a view;
// committing a committed page again only changes its protection. Gives the region, or null.
[[nodiscard]] void* AllocFixed(void* base, std::size_t length, AllocationType type,
                               PageAccess access);

// Releases the whole reservation that begins at `base`, or decommits some of its pages. Fails for
// views.
bool DeallocFixed(void* base, std::size_t length, DeallocationType type);

// Fails on pages that are not committed, and when the host runs out of mappings.
bool Protect(void* base, std::size_t length, PageAccess access,
             PageAccess* out_old_access = nullptr);

// The protection of the page that contains `base`, and optionally the number of bytes from that
// page's start with the same protection. Returns false for memory that was not mapped here.
bool QueryProtect(const void* base, PageAccess* out_access, std::size_t* out_length = nullptr);

using FileMappingHandle = int;
inline constexpr FileMappingHandle kInvalidFileMapping = -1;

// A section of shared memory, which costs nothing until its pages are committed. The name only
// labels it in the host's list of mappings.
FileMappingHandle CreateFileMappingHandle(const std::string& name, std::size_t length, bool commit);
void CloseFileMappingHandle(FileMappingHandle handle);

// Maps a part of the section exactly at `base_address`. Returns null when that range is in use.
void* MapFileView(FileMappingHandle handle, void* base_address, std::size_t length,
                  PageAccess access, std::size_t file_offset);
bool UnmapFileView(void* base_address);

}  // namespace qel::memory
