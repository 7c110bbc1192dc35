/*
 * Lays out a finished container in one growing vector. WriteContainer reserves the header and the
 * offset table, lets WriteChunk append the chunks that ChunksOf lists, and then fills in the
 * header and the checksum. Positions are kept as offsets while the vector grows, because an append
 * can move its data.
 */
#include "dxbc/container.h"

#include <cstddef>
#include <cstring>

#include "dxbc/chunk_writer.h"

namespace qel::graphics::dxbc {

namespace {

// Fixes both the set and the order of the chunks. The shortest list has five entries, so with the
// 32-byte header its first chunk starts at 32 + 5 * 4 = 52.
std::vector<FourCC> ChunksOf(const ContainerContents& contents) {
  std::vector<FourCC> chunks = {FourCC::kReflection, FourCC::kInputs};
  if (contents.program_type == ProgramType::kDomain) chunks.push_back(FourCC::kPatchConstants);
  const bool has_streams = contents.program_type == ProgramType::kGeometry;
  chunks.push_back(has_streams ? FourCC::kStreamOutputs : FourCC::kOutputs);
  chunks.push_back(FourCC::kProgram);
  if (contents.feature_flags) chunks.push_back(FourCC::kFeatureFlags);
  chunks.push_back(FourCC::kStatistics);
  return chunks;
}

void WriteSignature(const Signature& signature, FourCC code, ChunkWriter& chunk) {
  const bool is_output = code == FourCC::kOutputs || code == FourCC::kStreamOutputs;
  const u32 stream_size = code == FourCC::kStreamOutputs ? sizeof(u32) : 0;
  const u32 stride = stream_size + sizeof(SignatureRecord);
  chunk.Append(SignatureHeader{u32(signature.size()), sizeof(SignatureHeader)});
  // The records are reserved together before a name is added, so the table stays contiguous and
  // the strings follow it. The offset skips the stream number, which stays zero: stream 0.
  u32 offset = chunk.Reserve(signature.size() * stride) + stream_size;
  for (const SignatureElement& element : signature) {
    // An output mask of 0b0111 is stored with a usage mask of 0b1000, since w is never written.
    chunk.Store(offset, SignatureRecord{chunk.String(element.semantic_name), element.semantic_index,
                                        element.system_value, element.component_type,
                                        element.register_index, u8(element.mask),
                                        u8(is_output ? element.mask ^ 0b1111 : element.read_mask)});
    offset += stride;
  }
}

void WriteProgram(const ContainerContents& contents, ChunkWriter& chunk) {
  const u32 header_offset = chunk.Reserve(sizeof(ProgramHeader));
  chunk.AppendWords(contents.declarations);
  chunk.AppendWords(contents.code);
  const VersionToken version{.minor = 1, .major = 5, .program_type = contents.program_type};
  // Stored last because the length is known only now. It includes the header reserved above.
  chunk.Store(header_offset, ProgramHeader{version, u32(chunk.size() / sizeof(u32))});
}

void WriteChunk(const ContainerContents& contents, FourCC code, std::vector<u32>& container) {
  // The destructor fills in the size on return, before the next chunk can add to it.
  ChunkWriter chunk(container, code);
  switch (code) {
    case FourCC::kReflection:
      WriteReflection(contents.reflection, contents.program_type, chunk);
      break;
    case FourCC::kInputs:
      WriteSignature(contents.inputs, code, chunk);
      break;
    case FourCC::kPatchConstants:
      WriteSignature(contents.patch_constants, code, chunk);
      break;
    case FourCC::kOutputs:
    case FourCC::kStreamOutputs:
      WriteSignature(contents.outputs, code, chunk);
      break;
    case FourCC::kProgram:
      WriteProgram(contents, chunk);
      break;
    case FourCC::kFeatureFlags:
      // There is a value here, because ChunksOf lists this chunk only when there is one.
      chunk.Append(*contents.feature_flags);
      break;
    case FourCC::kStatistics:
      chunk.Append(contents.statistics);
      break;
  }
}

}  // namespace

void WriteContainer(const ContainerContents& contents, std::vector<u32>& container) {
  constexpr std::size_t kHeaderWords = sizeof(ContainerHeader) / sizeof(u32);
  const std::vector<FourCC> chunks = ChunksOf(contents);
  container.assign(kHeaderWords + chunks.size(), 0);
  const auto size = [&] { return u32(container.size() * sizeof(u32)); };
  for (std::size_t i = 0; i < chunks.size(); ++i) {
    // The chunk starts at the current end, so its offset must be taken before it is written.
    container[kHeaderWords + i] = size();
    WriteChunk(contents, chunks[i], container);
  }
  const ContainerHeader header{kContainerMagic, {}, 1, size(), u32(chunks.size())};
  u8* const bytes = reinterpret_cast<u8*>(container.data());
  std::memcpy(bytes, &header, sizeof(header));
  // The checksum covers the bytes from `version` on, so it must follow the header's size, and
  // storing the digest does not change it.
  CalculateContainerChecksum(bytes, size(), bytes + offsetof(ContainerHeader, checksum));
}

}  // namespace qel::graphics::dxbc
