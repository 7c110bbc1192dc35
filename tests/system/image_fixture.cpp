/*
 * Supplies the guest library's bytes and builds an XEX delta patch from a list of changes. The
 * patch carries two optional headers: a descriptor with a change of its own that replaces the old
 * header, and a file format record that describes the one block of image changes. Each size and
 * the digest can be filled in only once the bytes they cover are complete, so the order of the
 * steps matters.
 */
#include "system/image_fixture.h"

#include <openssl/sha.h>

#include <cstring>

#include "system/loader/lzx_store.h"
#include "temp_dir.h"

namespace qel::test {
namespace {

using namespace runtime;

void AppendChange(Bytes& bytes, const Change& change) {
  // This one field holds either the kind, when there is no stream, or else the stream's length,
  // which has to fit in 16 bits.
  const u16 compressed_size = change.stream.empty() ? change.kind : u16(change.stream.size());
  mkxex::AppendRecord(
      bytes, xex2_delta_patch{change.old_offset, change.new_offset, change.size, compressed_size});
  mkxex::Append(bytes, change.stream);
}

}  // namespace

Bytes ReadLibrary() {
  const std::string file = ReadAll(QEL_TEST_LIBRARY);
  return {file.begin(), file.end()};
}

Bytes WritePatch(const Bytes& new_file, const std::vector<Change>& changes) {
  const u32 header_size = reinterpret_cast<const xex2_header*>(new_file.data())->header_size;
  xex2_opt_delta_patch_descriptor descriptor{.target_headers_size = header_size};
  Bytes header_change;
  AppendChange(header_change, {.size = u16(header_size),
                               .stream = StoreAsLzx(std::span(new_file).first(header_size))});
  // The size counts the header change as well and has to be set before ToBytes copies the
  // descriptor.
  descriptor.size = sizeof(descriptor) + header_change.size();
  Bytes descriptor_record = mkxex::ToBytes(descriptor);
  mkxex::Append(descriptor_record, header_change);

  // The digest below covers this leading block info too, not just the changes.
  Bytes block = mkxex::ToBytes(xex2_block_info{});
  for (const Change& change : changes) AppendChange(block, change);
  struct {
    xex2_opt_file_format_info format;
    xex2_compression_info compression;
  } format{};
  format.format.size = sizeof(format);
  format.format.compression = xex2_compression::kDelta;
  format.compression.window_size = 0x8000;
  format.compression.first_block.size = block.size();
  SHA1(block.data(), block.size(), format.compression.first_block.digest);

  return mkxex::WriteContainer({{xex2_header_keys::kDeltaPatchDescriptor, descriptor_record},
                                {xex2_header_keys::kFileFormatInfo, mkxex::ToBytes(format)}},
                               kXexPatch | kXexDeltaPatch, {}, block);
}

}  // namespace qel::test
