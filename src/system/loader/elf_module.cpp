/*
 * Loads a 32-bit big-endian PowerPC ELF program into guest memory. Load checks the segments and
 * finds the address range they span before it reserves anything, so a damaged file leaves guest
 * memory untouched. The destructor releases the range that Load recorded.
 */
#include <qel/logging.h>
#include <qel/system/elf_format.h>
#include <qel/system/elf_module.h>
#include <qel/system/function_dispatcher.h>
#include <qel/system/xmemory.h>

#include <algorithm>
#include <span>
#include <vector>

#include "system/loader/image_data.h"

namespace qel::runtime {

ElfModule::ElfModule(FunctionDispatcher* dispatcher)
    : Module(dispatcher), memory_(dispatcher->memory()) {}

ElfModule::~ElfModule() {
  if (image_size_ != 0) memory_->LookupHeap(base_address_)->Release(base_address_);
}

bool ElfModule::Load(std::string_view name, std::string_view path, const void* data,
                     std::size_t size) {
  name_ = name;
  const auto fail = [&](const char* reason) {
    QEL_LOG_ERROR(log::sys, "Cannot load {}: {}", path, reason);
    return false;
  };
  const std::span file(static_cast<const u8*>(data), size);
  const auto* header = RecordAt<elf_header>(file, 0);
  if (!header) return fail("the header is damaged");
  if (header->word_size != elf_header::kClass32 || header->byte_order != elf_header::kBigEndian ||
      header->machine != elf_header::kPowerPc) {
    return fail("it is not made for the guest's processor");
  }

  std::vector<const elf_segment*> segments;
  u64 start = ~u64{0};
  u64 end = 0;
  for (u32 i = 0; i < header->segment_count; ++i) {
    const auto* segment =
        RecordAt<elf_segment>(file, header->segment_offset + u64{i} * sizeof(elf_segment));
    if (!segment) return fail("the header is damaged");
    if (segment->type != elf_segment::kLoad || segment->memory_size == 0) continue;
    // The offset is checked first, so that the subtraction in the next condition can't wrap
    // around.
    if (segment->file_size > segment->memory_size || segment->offset > file.size() ||
        segment->file_size > file.size() - segment->offset) {
      return fail("a segment is cut off");
    }
    segments.push_back(segment);
    start = std::min<u64>(start, segment->address);
    end = std::max(end, u64{segment->address} + segment->memory_size);
  }

  using namespace memory;
  constexpr u32 kLargestProgram = 0x10000000;
  constexpr u32 kAccess = kMemoryProtectRead | kMemoryProtectWrite;
  BaseHeap* heap = segments.empty() ? nullptr : memory_->LookupHeap(u32(start));
  if (!heap || end - start > kLargestProgram) return fail("no program can lie where it wants to");
  // The range must begin on a page. With pages of 0x10000, a start of 0x82001234 becomes
  // 0x82000000 and the size grows by 0x1234.
  start -= start % heap->page_size();
  const u32 program_size = u32(end - start);
  if (!memory_->ReserveForImage(u32(start), program_size)) {
    return fail("its memory is taken");
  }
  // Recorded before the commit, so that the destructor also releases the reservation if the commit
  // fails.
  base_address_ = u32(start);
  image_size_ = program_size;
  if (!heap->AllocFixed(base_address_, image_size_, 0, kMemoryAllocationCommit, kAccess)) {
    return fail("the host has no memory left");
  }
  // Gives zeros to the gaps between segments and to the part of a segment that its file data
  // doesn't cover.
  memory_->Zero(base_address_, image_size_);
  for (const elf_segment* segment : segments) {
    std::ranges::copy(file.subspan(segment->offset, segment->file_size),
                      memory_->TranslateVirtual(segment->address));
  }
  entry_point_ = header->entry_point;
  return true;
}

}  // namespace qel::runtime
