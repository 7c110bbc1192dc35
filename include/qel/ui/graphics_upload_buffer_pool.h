#pragma once

#include <qel/types.h>
#include <qel/ui/submission_page_queue.h>

#include <memory>

namespace qel::ui {

// Bump allocation from large mapped, coherent buffers that are recycled by submission index.
// Belongs to one recording thread. Submission indices must never decrease; alignments are powers of
// two, and 0 counts as 1.
class GraphicsUploadBufferPool {
 public:
  static constexpr u64 kDefaultPageSize = 2 << 20;

  virtual ~GraphicsUploadBufferPool() = default;

  void Reclaim(u64 completed_submission) { pages_.Reclaim(completed_submission); }
  // For an owner that restarts its submission numbering. The GPU must be idle.
  void ChangeSubmissionTimeline() { pages_.ChangeSubmissionTimeline(); }
  void ClearCache();

  u64 page_size() const { return page_size_; }

 protected:
  struct Page {
    virtual ~Page() = default;
  };

  explicit GraphicsUploadBufferPool(u64 page_size) : page_size_(page_size) {}

  // Null when the size exceeds a page or no page can be created.
  Page* Request(u64 submission, u64 size, u64 alignment, u64& offset_out);
  // Takes the rest of the current page if the whole size does not fit there, and at most one page.
  Page* RequestPartial(u64 submission, u64 size, u64 alignment, u64& offset_out, u64& size_out);

  virtual std::unique_ptr<Page> CreatePageImplementation() = 0;

 private:
  const u64 page_size_;
  SubmissionPageQueue<std::unique_ptr<Page>> pages_;
  u64 current_page_used_ = 0;
};

}  // namespace qel::ui
