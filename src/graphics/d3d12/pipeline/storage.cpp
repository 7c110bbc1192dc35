/*
 * Keeps a title's guest shaders and pipeline descriptions in two append-only files. Open reads
 * each file from the start, accepts records while their hashes match, cuts off the rest, and only
 * then hands both files to a PipelineStorage. From there on the Append methods serialize records
 * into byte queues under a mutex, and WriterMain, on its own thread, swaps the queues out and
 * writes them. The files therefore need no lock: the opening thread uses them before the writer
 * exists, and the writer alone afterwards.
 */
#include "graphics/d3d12/pipeline/storage.h"

#include <fmt/format.h>
#include <qel/filesystem/host_file.h>
#include <qel/logging.h>
#include <qel/memory/byte_order.h>
#include <qel/path.h>
#include <xxhash.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <span>

namespace qel::graphics::d3d12 {
namespace {

// The first letter goes into the lowest byte, so on a little-endian host the text is readable in
// the file: "PLSH" gives 0x48534C50. The array size of 5 counts the terminating zero.
constexpr u32 FourCC(const char (&text)[5]) {
  return text[0] | text[1] << 8 | text[2] << 16 | text[3] << 24;
}

constexpr u32 kShaderFileHeader[] = {FourCC("PLSH"), 0x19122020};
constexpr u32 kPipelineFileVersion = 0x26022620;

// The big-endian microcode follows.
struct [[gnu::packed]] ShaderRecord {
  // Hash of the microcode bytes as they stand in the file, in big-endian order.
  u64 ucode_hash;
  u32 dword_count : 31;
  xenos::ShaderType type : 1;
};
// The records are written as raw memory. Without packing, the 8-byte alignment would pad this one
// to 16 bytes.
static_assert(sizeof(ShaderRecord) == 12);

struct PipelineRecord {
  u64 hash;
  PipelineDescription description;
};
// 8 bytes of hash and 64 of description. A changed layout would misread existing files unless
// kPipelineFileVersion changes with it.
static_assert(sizeof(PipelineRecord) == 72);

void AppendBytes(std::vector<u8>& bytes, const void* data, std::size_t size) {
  bytes.insert(bytes.end(), static_cast<const u8*>(data), static_cast<const u8*>(data) + size);
}

}  // namespace

// Read once from start to end, then only appended to.
class PipelineStorage::File {
 public:
  static std::unique_ptr<File> Open(const std::filesystem::path& path) {
    // This mode creates a missing file, keeps an existing one, and sends each write to the end
    // wherever reading stopped.
    FILE* stream = filesystem::OpenFile(path, "a+b");
    return stream ? std::make_unique<File>(path, stream) : nullptr;
  }

  // Takes over the stream and closes it in the destructor. If the size cannot be told it counts as
  // 0, and nothing is read.
  File(std::filesystem::path path, FILE* stream) : path_(std::move(path)), stream_(stream) {
    filesystem::Seek(stream_, 0, SEEK_END);
    size_ = std::max<i64>(filesystem::Tell(stream_), 0);
    filesystem::Seek(stream_, 0, SEEK_SET);
  }
  ~File() { std::fclose(stream_); }
  File(const File&) = delete;
  File& operator=(const File&) = delete;

  u64 bytes_left() const { return size_ - position_; }

  bool Read(void* data, std::size_t size) {
    // A read of 0 bytes must succeed, but fread returns 0 for it, so it is not called then. A
    // failed read leaves position_ as it was.
    if (size > bytes_left() || (size && std::fread(data, size, 1, stream_) != 1)) return false;
    position_ += size;
    return true;
  }

  // Everything read so far is valid.
  void Accept() { valid_size_ = position_; }

  // On a mismatch nothing has been accepted, so StartAppending empties the file and begins it
  // anew.
  bool ReadHeader(std::span<const u32> expected) {
    std::vector<u32> header(expected.size());
    if (!Read(header.data(), expected.size_bytes()) || !std::ranges::equal(header, expected)) {
      return false;
    }
    Accept();
    return true;
  }

  // Cuts off what was not accepted, and writes the header if that leaves nothing.
  void StartAppending(std::span<const u32> header) {
    // C streams need a seek between reading and writing.
    filesystem::Seek(stream_, 0, SEEK_END);
    // With a 12-byte header, two good records of 72 bytes and 40 bytes of a third, the file
    // shrinks from 196 to 156 bytes. New records then follow directly on a good one.
    if (!filesystem::TruncateStdioFile(stream_, valid_size_)) ReportFailure();
    if (!valid_size_) Append({reinterpret_cast<const u8*>(header.data()), header.size_bytes()});
  }

  void Append(std::span<const u8> bytes) {
    if (failed_ || bytes.empty()) return;
    if (std::fwrite(bytes.data(), bytes.size(), 1, stream_) != 1 || std::fflush(stream_)) {
      ReportFailure();
    }
  }

 private:
  // Records behind a damaged one would never be read, so writing stops.
  void ReportFailure() {
    failed_ = true;
    QEL_LOG_ERROR(log::gpu, "Failed to write {}, so nothing more is stored in it: {}",
                  path_to_utf8(path_), std::strerror(errno));
  }

  const std::filesystem::path path_;
  FILE* const stream_;
  // The size at opening. It bounds the reading and does not grow with Append.
  u64 size_ = 0;
  u64 position_ = 0;
  // End of the last accepted header or record.
  u64 valid_size_ = 0;
  bool failed_ = false;
};

std::unique_ptr<PipelineStorage> PipelineStorage::Open(const std::filesystem::path& cache_root,
                                                       u32 title_id, bool pixel_shader_interlock,
                                                       Contents& contents) {
  const std::filesystem::path folder = cache_root / "shaders" / "shareable";
  std::error_code error;
  std::filesystem::create_directories(folder, error);
  if (error) {
    QEL_LOG_ERROR(log::gpu,
                  "Failed to create the shareable shader storage directory, persistent shader "
                  "storage will be disabled: {}",
                  path_to_utf8(folder));
    return nullptr;
  }
  // Title 0x1234ABCD on the interlock path gets 1234ABCD.rov.d3d12.xpso. Descriptions are kept
  // apart by path, while both paths share the shader file.
  const auto pipeline_path = folder / fmt::format("{:08X}.{}.d3d12.xpso", title_id,
                                                  pixel_shader_interlock ? "rov" : "rtv");
  std::unique_ptr<File> pipelines = File::Open(pipeline_path);
  if (!pipelines) {
    QEL_LOG_ERROR(log::gpu,
                  "Failed to open the Direct3D 12 pipeline description storage file for writing, "
                  "persistent shader storage will be disabled: {}",
                  path_to_utf8(pipeline_path));
    return nullptr;
  }
  const auto shader_path = folder / fmt::format("{:08X}.xsh", title_id);
  std::unique_ptr<File> shaders = File::Open(shader_path);
  if (!shaders) {
    QEL_LOG_ERROR(log::gpu,
                  "Failed to open the guest shader storage file for writing, persistent shader "
                  "storage will be disabled: {}",
                  path_to_utf8(shader_path));
    return nullptr;
  }

  contents = {};
  const u32 pipeline_header[] = {FourCC("PLPS"),
                                 pixel_shader_interlock ? FourCC("DXRO") : FourCC("DXRT"),
                                 kPipelineFileVersion};
  if (pipelines->ReadHeader(pipeline_header)) {
    PipelineRecord record;
    // Records have no markers to search for, so the first short or damaged one ends the reading,
    // and all behind it is dropped.
    while (pipelines->Read(&record, sizeof(record)) && record.hash == record.description.Hash()) {
      contents.pipelines.push_back(record.description);
      pipelines->Accept();
    }
  }
  pipelines->StartAppending(pipeline_header);

  if (shaders->ReadHeader(kShaderFileHeader)) {
    // Tells a usable file without shaders from one whose header did not match, for which
    // contents.shaders stays empty.
    contents.shaders.emplace();
    ShaderRecord record;
    while (shaders->Read(&record, sizeof(record))) {
      // The count is not trusted until the hash has been checked.
      const u64 size = u64{record.dword_count} * sizeof(u32);
      // A damaged count could ask for almost 8 GiB, so it is compared with the rest of the file
      // before memory is allocated. The product is 64-bit because it can exceed 32 bits.
      if (size > shaders->bytes_left()) break;
      std::vector<u32> ucode(record.dword_count);
      if (!shaders->Read(ucode.data(), size) ||
          XXH3_64bits(ucode.data(), size) != record.ucode_hash)
        break;
      contents.shaders->push_back({record.type, record.ucode_hash, std::move(ucode)});
      shaders->Accept();
    }
  }
  shaders->StartAppending(kShaderFileHeader);

  return std::unique_ptr<PipelineStorage>(
      new PipelineStorage(std::move(shaders), std::move(pipelines)));
}

// The thread can enter WriterMain before the constructor returns, so the files, the mutex and the
// queues have to be initialized before writer_.
PipelineStorage::PipelineStorage(std::unique_ptr<File> shaders, std::unique_ptr<File> pipelines)
    : shader_file_(std::move(shaders)),
      pipeline_file_(std::move(pipelines)),
      writer_("D3D12 Storage writer", [this] { WriterMain(); }) {}

PipelineStorage::~PipelineStorage() {
  std::lock_guard lock(mutex_);
  // WriterMain still writes what is queued, then ends.
  stopping_ = true;
  wake_writer_.notify_one();
}

void PipelineStorage::Append(const Shader& shader) {
  const std::vector<u32>& ucode = shader.ucode_dwords();
  const ShaderRecord record{shader.ucode_hash(), static_cast<u32>(ucode.size()), shader.type()};
  // Held for the whole record, so that the header and its microcode stay adjacent when several
  // threads append.
  std::lock_guard lock(mutex_);
  AppendBytes(queued_shaders_, &record, sizeof(record));
  // Converting to be_u32 restores the guest's byte order, over which the hash is checked on
  // reading.
  for (const be_u32 dword : ucode) AppendBytes(queued_shaders_, &dword, sizeof(dword));
  wake_writer_.notify_one();
}

void PipelineStorage::Append(const PipelineDescription& description) {
  const PipelineRecord record{description.Hash(), description};
  std::lock_guard lock(mutex_);
  AppendBytes(queued_pipelines_, &record, sizeof(record));
  wake_writer_.notify_one();
}

void PipelineStorage::WriterMain() {
  std::vector<u8> shaders, pipelines;
  for (bool stopping = false; !stopping;) {
    {
      std::unique_lock lock(mutex_);
      // The condition is checked before sleeping, so a record queued while the writer was busy is
      // not missed.
      wake_writer_.wait(lock, [this] {
        return stopping_ || !queued_shaders_.empty() || !queued_pipelines_.empty();
      });
      // Copied under the same lock as the queues are taken, so the last round includes everything
      // queued before the stop.
      stopping = stopping_;
      // The lock covers only the swaps, so threads that append do not wait for the disk. The
      // cleared vectors go back as the new queues and keep their memory.
      shaders.swap(queued_shaders_);
      pipelines.swap(queued_pipelines_);
    }
    // Every batch is flushed, so a crash of the game loses nothing that was queued long before.
    shader_file_->Append(shaders);
    pipeline_file_->Append(pipelines);
    shaders.clear();
    pipelines.clear();
  }
}

}  // namespace qel::graphics::d3d12
