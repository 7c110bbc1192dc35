/*
 * Reads containers whose contents may be damaged, and throws MalformedShader as soon as something
 * does not fit. The constructor settles the size and the checksum. The chunk table is walked
 * afresh on each lookup, and the Read methods decode the chunk that is found. Reads of stored
 * records and names go through Slice, which checks them against the container or chunk they lie
 * in.
 */
#include "dxbc/container_reader.h"

#include <algorithm>
#include <cstring>

#include "dxbc/container.h"
#include "dxbc/malformed_shader.h"

namespace qel::graphics::dxbc {

namespace {

constexpr u32 kMaxSignatureElements = 128;
constexpr std::size_t kMaxNameLength = 255;

// Callers derive both numbers from 32-bit fields in 64-bit arithmetic, so the sum cannot wrap. In
// 32 bits, 0xFFFFFFFC + 8 would become 4 and pass.
std::span<const u8> Slice(std::span<const u8> bytes, u64 offset, u64 size, const char* what) {
  if (offset + size > bytes.size()) throw MalformedShader("{} is cut short", what);
  return bytes.subspan(offset, size);
}

// Copies the record out, so the offset need not be aligned for it.
template <typename Record>
Record Read(std::span<const u8> bytes, u64 offset, const char* what) {
  Record record;
  std::memcpy(&record, Slice(bytes, offset, sizeof(record), what).data(), sizeof(record));
  return record;
}

// Names end up in log lines, so they must be printable.
std::string ReadName(std::span<const u8> chunk, u32 offset) {
  std::string name;
  for (u64 position = offset;; ++position) {
    const char c = Read<char>(chunk, position, "a semantic name");
    if (c == '\0') return name;
    // A byte above 0x7F fails whether char is signed or not: it is either negative or greater than
    // '~'. A name of 255 characters passes if a NUL follows.
    if (c <= ' ' || c > '~' || name.size() == kMaxNameLength) {
      throw MalformedShader("the semantic name at offset {} is invalid", offset);
    }
    name += c;
  }
}

}  // namespace

ContainerReader::ContainerReader(std::span<const u8> bytes) {
  const auto header = Read<ContainerHeader>(bytes, 0, "the container");
  // A size below the header's would make the checksum's length wrap around.
  if (header.magic != kContainerMagic || header.version != 1 || header.size < sizeof(header)) {
    throw MalformedShader("the bytecode is not a DXBC container");
  }
  // Bytes after the stated size are dropped, so later offsets cannot reach them.
  bytes_ = Slice(bytes, 0, header.size, "the container");
  chunk_count_ = header.chunk_count;
  u8 checksum[sizeof(header.checksum)];
  CalculateContainerChecksum(bytes_.data(), header.size, checksum);
  if (!std::ranges::equal(checksum, header.checksum)) {
    throw MalformedShader("the container's checksum is wrong");
  }
}

std::optional<std::span<const u8>> ContainerReader::FindChunk(FourCC code) const {
  // A false chunk count cannot keep this loop going, because reading the table past the
  // container's end throws. The first chunk with the code wins.
  for (u64 i = 0; i < chunk_count_; ++i) {
    const u64 offset =
        Read<u32>(bytes_, sizeof(ContainerHeader) + i * sizeof(u32), "the chunk table");
    const auto header = Read<ChunkHeader>(bytes_, offset, "a chunk");
    if (header.code == code) return Slice(bytes_, offset + sizeof(header), header.size, "a chunk");
  }
  return std::nullopt;
}

std::span<const u8> ContainerReader::RequireChunk(FourCC code) const {
  if (const auto chunk = FindChunk(code)) return *chunk;
  // In little-endian memory the code's bytes are its letters in order: 0x58454853 prints as SHEX.
  throw MalformedShader("the container has no {} chunk",
                        std::string_view(reinterpret_cast<const char*>(&code), sizeof(code)));
}

// If neither chunk exists, the error names OSGN.
Signature ContainerReader::ReadOutputs() const {
  return ReadSignature(FindChunk(FourCC::kStreamOutputs) ? FourCC::kStreamOutputs
                                                         : FourCC::kOutputs);
}

Signature ContainerReader::ReadSignature(FourCC code) const {
  const std::span<const u8> chunk = RequireChunk(code);
  const auto header = Read<SignatureHeader>(chunk, 0, "a signature");
  if (header.element_count > kMaxSignatureElements) {
    throw MalformedShader("a signature has {} elements", header.element_count);
  }
  Signature signature;
  u64 offset = header.elements_offset;
  // In OSG5 the stream number adds four bytes to each step, skipped inside the loop.
  for (u32 i = 0; i < header.element_count; ++i, offset += sizeof(SignatureRecord)) {
    if (code == FourCC::kStreamOutputs) {
      if (Read<u32>(chunk, offset, "a signature"))
        throw MalformedShader("only stream 0 is supported");
      offset += sizeof(u32);
    }
    const auto record = Read<SignatureRecord>(chunk, offset, "a signature");
    // For outputs the stored mask means components never written, so it must not end up as a read
    // mask.
    signature.push_back({ReadName(chunk, record.name_offset), record.semantic_index,
                         record.system_value, record.component_type, record.register_index,
                         record.mask, code == FourCC::kInputs ? record.usage_mask : 0u});
  }
  return signature;
}

std::vector<Binding> ContainerReader::ReadBindings() const {
  const std::span<const u8> chunk = RequireChunk(FourCC::kReflection);
  const auto tables = Read<ReflectionTables>(chunk, 0, "the reflection");
  std::vector<Binding> bindings;
  for (u64 i = 0; i < tables.binding_count; ++i) {
    const auto record =
        Read<BindingRecord>(chunk, tables.bindings_offset + i * sizeof(BindingRecord), "a binding");
    // ReadName proves that the name is inside the chunk and ends there. Its string is temporary,
    // so the binding's name refers to the chunk's own bytes instead.
    const std::size_t name_length = ReadName(chunk, record.name_offset).size();
    bindings.push_back({{reinterpret_cast<const char*>(&chunk[record.name_offset]), name_length},
                        record.type,
                        record.return_type,
                        record.dimension,
                        record.sample_count,
                        record.bind_point,
                        record.bind_count,
                        record.flags,
                        record.space,
                        record.id});
  }
  return bindings;
}

ContainerReader::Program ContainerReader::ReadProgram() const {
  const std::span<const u8> chunk = RequireChunk(FourCC::kProgram);
  const auto header = Read<ProgramHeader>(chunk, 0, "the program");
  if (header.version.major != 5 || header.version.minor != 1) {
    throw MalformedShader("shader model {}.{} is not supported", u32(header.version.major),
                          u32(header.version.minor));
  }
  // Widened before multiplying: a length of 0x40000001 would otherwise wrap to 4 bytes. The length
  // includes the header, so a smaller size would make the subtraction below wrap.
  const u64 size = u64(header.length) * sizeof(u32);
  if (size < sizeof(header)) throw MalformedShader("the program is cut short");
  const auto bytes = Slice(chunk, sizeof(header), size - sizeof(header), "the program");
  Program program{header.version.program_type, std::vector<u32>(bytes.size() / sizeof(u32))};
  // Copied as bytes because the chunk may not be aligned for u32.
  std::ranges::copy(bytes, reinterpret_cast<u8*>(program.tokens.data()));
  return program;
}

}  // namespace qel::graphics::dxbc
