/*
 * Writes small shader and pipeline files through PipelineStorage, cuts or damages their bytes, and
 * checks what a later Open brings back. The tests depend on exact offsets: a shader file has 8
 * bytes of header, then records of 12 bytes plus microcode, and a pipeline file has 12 bytes of
 * header, then records of 72 bytes. Opening also repairs a file, so records appended afterwards
 * follow the last whole one.
 */
#include "graphics/d3d12/pipeline/storage.h"

#include <xxhash.h>

#include <catch2/catch_test_macros.hpp>

#include "captured_log.h"
#include "temp_dir.h"

namespace qel::graphics::d3d12 {
namespace {

// Title 42, which the tests open, is 2A in the hexadecimal file names.
constexpr const char* kShaderFile = "shaders/shareable/0000002A.xsh";
constexpr const char* kPipelineFile = "shaders/shareable/0000002A.rtv.d3d12.xpso";
// The records take 12 + 3 * 4 = 24 and 12 + 6 * 4 = 36 bytes, so the shader file ends at 8 + 24 +
// 36 = 68.
const std::vector<u32> kUcode[] = {{0x11223344, 2, 3}, {4, 5, 6, 7, 8, 9}};

struct Storage : test::TempDir {
  // Closes the storage with all its records still queued.
  void AppendBoth() {
    PipelineStorage::Contents contents;
    const auto storage = PipelineStorage::Open(path(), 42, false, contents);
    for (u32 i = 0; i < 2; ++i) {
      // The same hash goes into the shader and the pipeline record, which lets a test match the
      // two after loading.
      const u64 hash = XXH3_64bits(kUcode[i].data(), kUcode[i].size() * sizeof(u32));
      storage->Append(Shader(xenos::ShaderType(i), hash, kUcode[i].data(), kUcode[i].size(), true));
      storage->Append(PipelineDescription{.vertex_shader_hash = hash});
    }
  }
  PipelineStorage::Contents Load() const {
    PipelineStorage::Contents contents;
    REQUIRE(PipelineStorage::Open(path(), 42, false, contents));
    return contents;
  }
  std::string Read(const char* file) const { return test::ReadAll(path() / file); }
};

// Contents may come back without a shader list at all, which counts as none.
std::size_t ShaderCount(const PipelineStorage::Contents& contents) {
  return contents.shaders ? contents.shaders->size() : 0;
}

TEST_CASE("Stored records come back, in the documented format") {
  Storage storage;
  storage.AppendBoth();
  const PipelineStorage::Contents contents = storage.Load();
  REQUIRE(ShaderCount(contents) == 2);
  REQUIRE(contents.pipelines.size() == 2);
  for (u32 i = 0; i < 2; ++i) {
    CHECK((*contents.shaders)[i].type == xenos::ShaderType(i));
    CHECK((*contents.shaders)[i].ucode == kUcode[i]);
    CHECK(contents.pipelines[i].vertex_shader_hash == (*contents.shaders)[i].hash);
  }
  CHECK(storage.Read(kShaderFile).starts_with("PLSH\x20\x20\x12\x19"));
  // Skips the header, the first record and the second one's 8-byte hash, to reach its dword count:
  // 6, with the top bit set for shader type 1. The explicit length keeps the zero bytes in the
  // string.
  CHECK(storage.Read(kShaderFile).substr(8 + 24 + 8, 4) == std::string("\x06\0\0\x80", 4));
  CHECK(storage.Read(kPipelineFile).starts_with("PLPSDXRT\x20\x26\x02\x26"));
}

TEST_CASE("Files that are cut at any length load their whole records and are cut back to them") {
  Storage storage;
  storage.AppendBoth();
  const std::string shaders = storage.Read(kShaderFile), pipelines = storage.Read(kPipelineFile);
  for (std::size_t length = 0; length < pipelines.size(); ++length) {
    CAPTURE(length);
    storage.Write(kShaderFile, shaders.substr(0, length));
    storage.Write(kPipelineFile, pipelines.substr(0, length));
    const PipelineStorage::Contents contents = storage.Load();
    // At length 100 the shader file is whole, as it has only 68 bytes, while the pipeline file
    // holds one record, which ends at 84. The second pipeline would need 156, which the loop never
    // reaches.
    const std::size_t shader_count = (length >= 32) + (length >= 68), pipeline_count = length >= 84;
    REQUIRE(ShaderCount(contents) == shader_count);
    REQUIRE(contents.pipelines.size() == pipeline_count);
    // Even a file cut within its header is left with a complete one, hence 8 bytes for no records.
    REQUIRE(storage.Read(kShaderFile) == shaders.substr(0, std::array{8, 32, 68}[shader_count]));
    REQUIRE(storage.Read(kPipelineFile) == pipelines.substr(0, 12 + 72 * pipeline_count));
  }
}

TEST_CASE("Loading stops at damage, and new records follow the last good one") {
  const struct {
    const char* file;
    std::size_t offset;
    std::string bytes;
    // How many records remain in front of the damage. Offset 150 lies in the second pipeline
    // record, from 84 to 155, so one is left.
    std::size_t shaders, pipelines;
  } kCases[] = {
      {kShaderFile, 4, "?", 0, 2},                  // another version
      {kShaderFile, 40, "\xFF\xFF\xFF\x7F", 1, 2},  // a huge dword count
      {kShaderFile, 21, "?", 0, 2},                 // microcode
      {kPipelineFile, 7, "O", 2, 0},                // the other render target path
      {kPipelineFile, 8, "?", 2, 0},
      {kPipelineFile, 150, "?", 2, 1},
  };
  for (const auto& [file, offset, bytes, shaders, pipelines] : kCases) {
    CAPTURE(file, offset);
    Storage storage;
    storage.AppendBoth();
    storage.Write(file, storage.Read(file).replace(offset, bytes.size(), bytes));
    // Opening again drops everything from the damage on before it appends. Records equal to
    // surviving ones are stored and loaded again, so the count grows by two in each case.
    storage.AppendBoth();
    const PipelineStorage::Contents contents = storage.Load();
    CHECK(ShaderCount(contents) == shaders + 2);
    CHECK(contents.pipelines.size() == pipelines + 2);
  }
}

TEST_CASE("A storage that cannot be opened is reported") {
  // A plain file blocks the directory of that name, and a file inside a path makes that path a
  // directory, which cannot be opened as a file.
  const std::pair<std::string, const char*> kCases[] = {
      {"shaders", "Failed to create the shareable shader storage directory"},
      {std::string(kPipelineFile) + "/file",
       "Failed to open the Direct3D 12 pipeline description storage file"},
      {std::string(kShaderFile) + "/file", "Failed to open the guest shader storage file"}};
  for (const auto& [obstacle, message] : kCases) {
    const test::TempDir folder;
    folder.Write(obstacle, "");
    const test::CapturedLog log;
    PipelineStorage::Contents contents;
    CHECK(!PipelineStorage::Open(folder.path(), 42, false, contents));
    CHECK(log.Messages().at(0).starts_with(message));
  }
}

}  // namespace
}  // namespace qel::graphics::d3d12
