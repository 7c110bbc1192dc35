/*
 * Turns the data of an image file into the program's memory, or changes that memory by an update.
 * UnpackImage chooses by the format record between a plain copy, a list of pieces, and a chain of
 * hashed blocks that together hold one LZX stream. ApplyChanges walks the same kind of chain, but
 * there the blocks hold lists of changes, which ApplyChange carries out one after another. Work
 * stops with false at the first input that does not fit, and the memory may be partly written by
 * then.
 */
#include "system/loader/image_data.h"

#include <openssl/sha.h>

#include <algorithm>
#include <cstring>
#include <optional>
#include <vector>

#include "system/loader/lzx.h"

namespace qel::runtime {
namespace {

using Bytes = std::span<const u8>;

// A file need not fill the last page of a program's memory.
constexpr std::size_t kPageSize = 0x10000;

// The data that follows a record, up to the size in the record.
Bytes Behind(const xex2_opt_file_format_info& format) {
  // A size below that of the record itself is raised to it, so the result is empty and subspan
  // stays in range.
  const auto* start = reinterpret_cast<const u8*>(&format);
  return Bytes(start, std::max<std::size_t>(format.size, sizeof(format))).subspan(sizeof(format));
}

bool CopyImage(Bytes data, std::span<u8> memory) {
  // For a memory of 0x30000 bytes, data of 0x20000 bytes is too short, while 0x20001 bytes are
  // enough and the rest becomes zeros. Data beyond the memory is ignored.
  if (data.size() + kPageSize <= memory.size()) return false;
  const std::size_t size = std::min(data.size(), memory.size());
  std::ranges::copy(data.first(size), memory.begin());
  std::ranges::fill(memory.subspan(size), 0);
  return true;
}

// Each piece is a run of bytes taken from the data, followed by a run of zeros that takes no data.
// The list ends where no whole entry is left.
bool CopyPieces(Bytes pieces, Bytes data, std::span<u8> memory) {
  for (; const auto* piece = RecordAt<xex2_basic_block>(pieces, 0);
       pieces = pieces.subspan(sizeof(*piece))) {
    // Added in 64 bits, so that two large sizes cannot wrap to a small sum that passes the test
    // below.
    const u64 size = u64{piece->data_size} + piece->zero_size;
    if (piece->data_size > data.size() || size > memory.size()) return false;
    std::ranges::copy(data.first(piece->data_size), memory.begin());
    std::ranges::fill(memory.subspan(piece->data_size, piece->zero_size), 0);
    data = data.subspan(piece->data_size);
    memory = memory.subspan(size);
  }
  // As in CopyImage, the pieces may leave less than one page unfilled.
  if (memory.size() >= kPageSize) return false;
  std::ranges::fill(memory, 0);
  return true;
}

// The contents of a chain of blocks, or nothing when a block is missing or does not match its
// digest.
std::optional<std::vector<Bytes>> SplitBlocks(const xex2_block_info& first, Bytes data) {
  std::vector<Bytes> blocks;
  // Each block starts with the size and digest of the next one, so the record in the header
  // vouches for the first block and through it for the whole chain. A size of 0 ends it. The
  // blocks lie back to back in the data, and the returned spans point into it.
  for (const xex2_block_info* info = &first; info->size != 0;) {
    if (info->size > data.size()) return std::nullopt;
    const Bytes block = data.first(info->size);
    u8 digest[SHA_DIGEST_LENGTH];
    SHA1(block.data(), block.size(), digest);
    if (!std::ranges::equal(digest, info->digest)) return std::nullopt;
    // The next record is taken from the block only after the block's digest has matched.
    info = RecordAt<xex2_block_info>(block, 0);
    if (!info) return std::nullopt;
    blocks.push_back(block.subspan(sizeof(*info)));
    data = data.subspan(block.size());
  }
  return blocks;
}

bool Decompress(const xex2_compression_info& format, Bytes data, std::span<u8> memory) {
  const std::optional<std::vector<Bytes>> blocks = SplitBlocks(format.first_block, data);
  if (!blocks) return false;
  std::vector<u8> stream;
  stream.reserve(data.size());
  for (Bytes block : *blocks) {
    const be_u16* size;
    // A block is a list of chunks, each with a big-endian 16-bit size in front, and a size of 0
    // ends the list. The bytes 00 03 AA BB CC 00 00 add AA BB CC to the stream. The chunks of all
    // blocks are joined first, because the decoder takes them as one stream.
    while ((size = RecordAt<be_u16>(block, 0)) && *size != 0) {
      block = block.subspan(sizeof(*size));
      if (*size > block.size()) return false;
      stream.insert(stream.end(), block.begin(), block.begin() + *size);
      block = block.subspan(*size);
    }
  }
  return DecompressLzx(stream, format.window_size, {}, memory);
}

}  // namespace

bool IsSoundHeader(Bytes bytes) {
  const auto* header = RecordAt<xex2_header>(bytes, 0);
  if (!header || (header->magic != kXex1Magic && header->magic != kXex2Magic)) return false;
  // Computed in 64 bits, so that a large count cannot wrap to a small directory size.
  const u64 directory_end = sizeof(*header) + u64{header->header_count} * sizeof(xex2_opt_header);
  // The order matters: the header size must be known to lie within the bytes before first() cuts
  // them to it.
  return header->header_size <= bytes.size() && directory_end <= header->header_size &&
         RecordAt<xex2_security_info>(bytes.first(header->header_size), header->security_offset);
}

bool UnpackImage(const xex2_opt_file_format_info& format, Bytes data, std::span<u8> memory) {
  const Bytes description = Behind(format);
  switch (format.compression.get()) {
    case xex2_compression::kNone:
      return CopyImage(data, memory);
    case xex2_compression::kBasic:
      return CopyPieces(description, data, memory);
    case xex2_compression::kNormal: {
      const auto* info = RecordAt<xex2_compression_info>(description, 0);
      return info && Decompress(*info, data, memory);
    }
    default:
      return false;
  }
}

bool ApplyChange(Bytes& changes, u32 window_size, std::span<u8> memory) {
  const auto* change = RecordAt<xex2_delta_patch>(changes, 0);
  if (!change) return false;
  const std::size_t size = change->size;
  const auto lies_inside = [&](u32 offset) {
    // Subtracting instead of adding avoids overflow, and the first comparison keeps the
    // subtraction from going below zero.
    return offset <= memory.size() && size <= memory.size() - offset;
  };
  if (!lies_inside(change->new_offset)) return false;
  const std::span<u8> target = memory.subspan(change->new_offset, size);
  // The record is removed here for all three kinds of change. Zeros and copies have no bytes
  // behind it, so their changes end at this point.
  changes = changes.subspan(sizeof(*change));
  if (change->compressed_size == xex2_delta_patch::kZeros) {
    std::ranges::fill(target, 0);
    return true;
  }
  // Tested only now, because filling with zeros does not use the old offset.
  if (!lies_inside(change->old_offset)) return false;
  const std::span<u8> source = memory.subspan(change->old_offset, size);
  if (change->compressed_size == xex2_delta_patch::kCopy) {
    std::memmove(target.data(), source.data(), size);
    return true;
  }
  if (change->compressed_size > changes.size()) return false;
  // The result may overlap the old bytes.
  const std::vector<u8> reference(source.begin(), source.end());
  const Bytes stream = changes.first(change->compressed_size);
  changes = changes.subspan(stream.size());
  return DecompressLzx(stream, window_size, reference, target);
}

bool ApplyChanges(const xex2_compression_info& format, Bytes data, std::span<u8> memory) {
  const std::optional<std::vector<Bytes>> blocks = SplitBlocks(format.first_block, data);
  if (!blocks) return false;
  for (Bytes block : *blocks) {
    constexpr u8 kEnd[sizeof(xex2_delta_patch)] = {};
    // A list ends with a record of zeros or where no whole record is left. ApplyChange shortens
    // the block by at least one record when it succeeds, so the loop ends. A change sees the
    // memory as the changes before it left it.
    while (block.size() >= sizeof(kEnd) && !std::ranges::equal(block.first(sizeof(kEnd)), kEnd)) {
      if (!ApplyChange(block, format.window_size, memory)) return false;
    }
  }
  return true;
}

}  // namespace qel::runtime
