/*
 * Hands out aligned slices of fixed-size upload pages, filling the current page from front to
 * back. A page without enough room is retired and a new one started, and the page used is stamped
 * with the submission of the request.
 */
#include <qel/bits.h>
#include <qel/ui/graphics_upload_buffer_pool.h>

#include <algorithm>

namespace qel::ui {

void GraphicsUploadBufferPool::ClearCache() {
  pages_.Clear();
  current_page_used_ = 0;
}

GraphicsUploadBufferPool::Page* GraphicsUploadBufferPool::Request(u64 submission, u64 size,
                                                                  u64 alignment, u64& offset_out) {
  alignment = std::max<u64>(alignment, 1);
  size = round_up(size, alignment);
  if (size > page_size_) return nullptr;

  // With 65536-byte pages, 65000 bytes used and an alignment of 256, a slice would start at 65024;
  // 1024 bytes no longer fit there, so the next page begins at 0.
  if (round_up(current_page_used_, alignment) + size > page_size_) {
    pages_.RetireCurrent();
    current_page_used_ = 0;
  }
  if (!pages_.has_current()) {
    std::unique_ptr<Page> page = CreatePageImplementation();
    if (!page) return nullptr;
    pages_.Add(std::move(page));
  }
  pages_.StampCurrent(submission);
  offset_out = round_up(current_page_used_, alignment);
  current_page_used_ = offset_out + size;
  return pages_.current().get();
}

GraphicsUploadBufferPool::Page* GraphicsUploadBufferPool::RequestPartial(u64 submission, u64 size,
                                                                         u64 alignment,
                                                                         u64& offset_out,
                                                                         u64& size_out) {
  alignment = std::max<u64>(alignment, 1);
  size = std::min(round_up(size, alignment), page_size_);
  const u64 start = round_up(current_page_used_, alignment);
  // In the same state, a partial request for 1024 bytes is cut to the 512 that remain. If not even
  // one aligned unit fits, the size stays whole and Request moves on to a fresh page.
  if (start + alignment <= page_size_)
    size = std::min(size, (page_size_ - start) / alignment * alignment);
  Page* page = Request(submission, size, alignment, offset_out);
  if (page) size_out = size;
  return page;
}

}  // namespace qel::ui
