/*
 * Applies a loaded patch to another module that has been loaded but not yet placed in guest
 * memory. It works on copies of the target's header and image, each time moving the kept part to
 * its new offset before applying the changes over it. The header comes first, because it states
 * the size of the new image. The target is replaced only after both have succeeded, so a failure
 * leaves it as it was.
 */
#include <qel/logging.h>
#include <qel/system/xex_module.h>

#include <algorithm>
#include <cstring>

#include "system/loader/image_data.h"

namespace qel::runtime {
namespace {

// Moves a part of the old memory to its new offset, and clears the memory after it.
bool MovePart(std::span<u8> memory, u32 source, u32 size, u32 target) {
  if (size == 0) return true;
  if (u64{source} + size > memory.size() || u64{target} + size > memory.size()) return false;
  // The old and new places may overlap, which memcpy would not allow.
  std::memmove(memory.data() + target, memory.data() + source, size);
  // Bytes before the target offset stay: moving 0x40 bytes from 0x20 to 0x10 keeps 0x00-0x0F and
  // clears everything from 0x50 on.
  std::ranges::fill(memory.subspan(target + size), 0);
  return true;
}

}  // namespace

int XexModule::ApplyPatch(XexModule* target) const {
  constexpr int kDoesNotFit = 1;
  constexpr int kDamaged = 2;
  const xex2_opt_delta_patch_descriptor* patch;
  const xex2_opt_file_format_info* format;
  if (!GetOptHeader(xex2_header_keys::kDeltaPatchDescriptor, &patch) ||
      !GetOptHeader(xex2_header_keys::kFileFormatInfo, &format) || patch->size < sizeof(*patch) ||
      format->size < sizeof(*format) + sizeof(xex2_compression_info) ||
      format->compression != xex2_compression::kDelta || !target->unplaced_image_.data) {
    Fail("it is no update of an image");
    return kDoesNotFit;
  }
  const auto* compression = reinterpret_cast<const xex2_compression_info*>(format + 1);
  const xex2_opt_execution_info* execution;
  if (target->GetOptHeader(xex2_header_keys::kExecutionInfo, &execution) &&
      execution->version != patch->source_version) {
    QEL_LOG_WARN(log::sys, "{} is an update of version {:08X}, but the image has version {:08X}",
                 path_, patch->source_version.get(), execution->version.get());
  }

  constexpr u32 kLargestHeader = 0x1000000;
  std::vector<u8> header = target->header_;
  // Never shrinks the copy, since the part to move still lies at its old offset. The final size is
  // set after the changes.
  header.resize(std::clamp<std::size_t>(patch->target_headers_size, header.size(), kLargestHeader));
  std::span header_change(reinterpret_cast<const u8*>(patch + 1), patch->size - sizeof(*patch));
  if (!MovePart(header, patch->headers_source_offset, patch->headers_source_size,
                patch->headers_target_offset) ||
      !ApplyChange(header_change, compression->window_size, header) || !IsSoundHeader(header)) {
    Fail("the changes to the header are damaged or belong to another image");
    return kDamaged;
  }
  header.resize(reinterpret_cast<const xex2_header*>(header.data())->header_size);

  const std::span<const u8> old_image = target->unplaced_image_.bytes();
  const auto* security = RecordAt<xex2_security_info>(
      header, reinterpret_cast<const xex2_header*>(header.data())->security_offset);
  const u32 new_size = security->image_size;
  // Has room for the old and the new image, because the change happens in place. A new size above
  // the limit is not allocated in full and fails the comparison below.
  Buffer image(std::max<std::size_t>(old_image.size(), std::min(new_size, kLargestImage)));
  std::ranges::copy(old_image, image.data.get());
  std::ranges::fill(image.bytes().subspan(old_image.size()), 0);
  if (new_size > image.size ||
      !MovePart(image.bytes(), patch->image_source_offset, patch->image_source_size,
                patch->image_target_offset) ||
      !ApplyChanges(*compression, patch_data_, image.bytes())) {
    Fail("the changes to the image are damaged or belong to another image");
    return kDamaged;
  }
  image.size = new_size;
  target->header_ = std::move(header);
  target->unplaced_image_ = std::move(image);
  return 0;
}

}  // namespace qel::runtime
