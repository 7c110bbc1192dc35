/*
 * Sets, clears and searches a two-level bitmap of guest pages. Mark sets the bits of both levels,
 * and Unmark clears a block's bit only once none of its pages is marked, so IsAnyMarked can pass
 * over blocks whose bit is clear.
 */
#include "graphics/pipeline/texture/scaled_resolve_pages.h"

#include <qel/bits.h>

#include <algorithm>

#include "graphics/pipeline/texture/flags.h"

namespace qel::graphics {
namespace {

u32 PageOf(u32 address) { return address >> xenos::kTexturePageSizeLog2; }

}  // namespace

void ScaledResolvePages::Mark(u32 first_address, u32 last_address) {
  // Inclusive addresses become a half-open page range: 0x1FFF to 0x2000 gives first 1 and end 3.
  const u32 first = PageOf(first_address), end = PageOf(last_address) + 1;
  pages_.Fill(first, end, true);
  blocks_.Fill(first / kBlockPages, divide_round_up(end, kBlockPages), true);
}

void ScaledResolvePages::Unmark(u32 first_address, u32 last_address) {
  const u32 first = PageOf(first_address), end = PageOf(last_address) + 1;
  u32 block = first / kBlockPages, block_end = divide_round_up(end, kBlockPages);
  if (!FLAGS_pre_mask_resolve_l2_block_storage_()) {
    block -= block % BitVector::kWordBits;
    block_end = round_up(block_end, BitVector::kWordBits);
  }
  for (; (block = blocks_.Find(block, block_end, true)) != block_end; ++block) {
    const u32 page = block * kBlockPages, page_end = page + kBlockPages;
    // The clamp spares the marks of pages that share a block with the range but lie outside it.
    pages_.Fill(std::max(first, page), std::min(end, page_end), false);
    if (pages_.Find(page, page_end, true) == page_end) blocks_.Fill(block, block + 1, false);
  }
}

bool ScaledResolvePages::IsAnyMarked(u32 first_address, u32 last_address) const {
  const u32 first = PageOf(first_address), end = PageOf(last_address) + 1;
  const u32 block = blocks_.Find(first / kBlockPages, divide_round_up(end, kBlockPages), true);
  return pages_.Find(std::max(first, block * kBlockPages), end, true) != end;
}

}  // namespace qel::graphics
