#pragma once

#include <qel/types.h>

#include <algorithm>
#include <iterator>
#include <utility>
#include <vector>

#include "codegen/analysis/decoded_image.h"

namespace qel::codegen {

// A set of addresses that is made of ranges. Those may overlap.
class AddressRanges {
 public:
  explicit AddressRanges(std::vector<CodeRegion> ranges) {
    std::ranges::sort(ranges, {}, &CodeRegion::start);
    for (const CodeRegion& range : ranges) {
      if (!merged_.empty() && range.start <= merged_.back().end) {
        merged_.back().end = std::max(merged_.back().end, range.end);
      } else {
        merged_.push_back(range);
      }
    }
  }

  bool contains(u32 address) const {
    const auto next = std::ranges::upper_bound(merged_, address, {}, &CodeRegion::start);
    return next != merged_.begin() && address < std::prev(next)->end;
  }
  // In order of address, with other addresses between them.
  const std::vector<CodeRegion>& merged() const { return merged_; }

 private:
  std::vector<CodeRegion> merged_;
};

}  // namespace qel::codegen
