/*
 * Replays one scene several times over a shared storage folder and checks that later runs build
 * their shaders and pipelines while the storage loads, not while the frame is drawn. The first run
 * fills the storage and supplies the reference picture. The evidence is the log messages, the size
 * of the pipeline file, and a dump folder that appears once something is translated.
 */
#include <qel/path.h>
#include <qel/system/kernel_state.h>

#include <filesystem>

#include "graphics/d3d12/picture.h"
#include "temp_dir.h"

namespace qel::test {
namespace {

using gpureplay::Replay;

TEST_CASE(
    "A second run creates its pipelines from the storage and translates nothing in the frame") {
  const TempDir folder;
  const auto dumps = folder.path() / "dumps";
  // The scene has two pairs of shaders, and a rectangle list needs a geometry shader.
  const char* const kScene = "draws/render_to_texture.scene";
  gpureplay::Variables variables = {{"d3d12_bindless", "false"}};
  gpureplay::Image reference;
  {
    Replay replay({.variables = variables});
    replay.graphics_system().InitializeShaderStorage(folder.path(), 0x1234ABCD, true);
    replay.RunFile(kScene);
    reference = replay.Capture();
    CHECK(CountMessages(replay, "from the storage") == 0);
  }
  // The first replay has gone out of scope before its file is measured. A 12-byte header and two
  // records of 72 bytes make 156.
  const auto pipelines = folder.path() / "shaders/shareable/1234ABCD.rtv.d3d12.xpso";
  CHECK(std::filesystem::file_size(pipelines) == 12 + 2 * 72);

  // Becomes 1 and then 2, so neither round finds stored shaders for this second title.
  u32 other_title = 0;
  for (const char* threads : {"-1", "0"}) {
    CAPTURE(threads);
    variables["d3d12_pipeline_creation_threads"] = threads;
    Replay replay({.variables = variables});
    replay.graphics_system().InitializeShaderStorage(folder.path(), 0x1234ABCD, true);
    CHECK(CountMessages(replay, "Translated 4 shaders from the storage") == 1);
    CHECK(CountMessages(replay,
                        "Created 2 graphics pipelines (not including reading the descriptions) "
                        "from the storage") == 1);
    // A translation would be dumped.
    replay.SetVariable("dump_shaders", path_to_utf8(dumps));
    replay.RunFile(kScene);
    CHECK((replay.Capture().data == reference.data));
    CHECK(!std::filesystem::exists(dumps));

    // Loading again, with the shaders active, creates nothing new.
    replay.graphics_system().InitializeShaderStorage(folder.path(), 0x1234ABCD, true);
    CHECK(CountMessages(replay, "Created 0 graphics pipelines") == 1);
    // New shaders, which go to another title's files, are dumped.
    replay.graphics_system().InitializeShaderStorage(folder.path(), ++other_title, true);
    replay.RunFile("draws/frame.scene");
    // The count of removed entries proves that dumping works, and the removal lets the next round
    // check that the folder is absent.
    CHECK(std::filesystem::remove_all(dumps) > 0);
    CHECK(replay.Errors().empty());
  }

  // Dumping is on before the storage loads here, so a missing folder means that nothing was
  // translated once the guest threads had ended.
  Replay ended({.variables = {{"dump_shaders", path_to_utf8(dumps)}}});
  ended.runtime().kernel_state()->EndGuestThreads();
  ended.graphics_system().InitializeShaderStorage(folder.path(), 0x1234ABCD, true);
  CHECK(!std::filesystem::exists(dumps));
  CHECK(std::filesystem::file_size(pipelines) == 12 + 2 * 72);
}

}  // namespace
}  // namespace qel::test
