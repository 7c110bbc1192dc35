#pragma once

#include <qel/types.h>

#include <list>

namespace qel::ui {

// The pages of a pool whose contents the GPU reads. A page is writable (the first writable one is
// current), is retired when it is full, and becomes writable again once the last submission that
// used it has completed.
template <typename Page>
class SubmissionPageQueue {
 public:
  bool has_current() const { return !writable_.empty(); }
  const Page& current() const { return writable_.front().page; }

  void Add(Page page) { writable_.push_back({std::move(page)}); }
  void StampCurrent(u64 submission) { writable_.front().last_submission = submission; }
  void RetireCurrent() { submitted_.splice(submitted_.end(), writable_, writable_.begin()); }

  // Stops at the first page that is still in use.
  void Reclaim(u64 completed_submission) {
    while (!submitted_.empty() && submitted_.front().last_submission <= completed_submission) {
      writable_.splice(writable_.end(), submitted_, submitted_.begin());
    }
  }

  void ChangeSubmissionTimeline() {
    writable_.splice(writable_.end(), submitted_);
    for (Entry& entry : writable_) entry.last_submission = 0;
  }

  void Clear() {
    writable_.clear();
    submitted_.clear();
  }

 private:
  struct Entry {
    Page page;
    u64 last_submission = 0;
  };

  std::list<Entry> writable_;
  std::list<Entry> submitted_;
};

}  // namespace qel::ui
