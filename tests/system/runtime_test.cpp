/*
 * Sets up whole runtimes and checks what a failure leaves behind, which functions and images a
 * runtime accepts and where it finds metadata. A runtime that has been set up is the one instance
 * of the process, so the tests end or shut down one before the next can succeed. The Graphics
 * class notes the calls it gets in a string of the test, which shows the order of set-up, shutdown
 * and destruction.
 */
#include <qel/status.h>
#include <qel/system/function_dispatcher.h>
#include <qel/system/module.h>
#include <qel/system/user_module.h>
#include <qel/system/xthread.h>

#include <algorithm>

#include "captured_log.h"
#include "system/image_fixture.h"
#include "system/kernel_fixture.h"

namespace {

using namespace qel;
using Log = std::vector<std::string>;

void First(PPCContext&, u8*) {}
void Second(PPCContext&, u8*) {}

constexpr u32 kImage = 0x82000000;
constexpr u32 kCode = kImage + 0x10000;

// The code starts 0x10000 into the image and is 0x1000 bytes long. The mappings are passed as a
// pointer, so the caller's array has to live until Setup has read it.
PPCImageInfo Describe(const PPCFuncMapping* functions, u32 image = kImage) {
  return {.code_base = image + 0x10000,
          .code_size = 0x1000,
          .image_base = image,
          .image_size = 0x20000,
          .func_mappings = functions};
}

// The runtime owns and destroys this object, so the notes go to a string outside it that can still
// be read afterwards.
struct Graphics final : system::IGraphicsSystem {
  Graphics(X_STATUS status, std::string& life) : status(status), life(life) {}
  ~Graphics() override { life += " gone"; }
  X_STATUS SetupPresentation(ui::WindowedAppContext*) override { return 0; }
  X_STATUS SetupGuestGpu(runtime::FunctionDispatcher*, system::KernelState*) override {
    life += "set up";
    return status;
  }
  bool HasPresenter() const override { return false; }
  void Shutdown() override { life += ", shut down,"; }

  const X_STATUS status;
  std::string& life;
};

struct Input final : system::IInputSystem {
  X_STATUS Setup() override { return 0xC0000001; }
  void Shutdown() override {}
};

TEST_CASE("a set-up that fails says why and can be tried again") {
  const test::TempDir game;
  // The address lies outside the code that Describe gives, so the entry is rejected. The empty
  // entry ends the list.
  const PPCFuncMapping outside[] = {{0x90000000, First}, {}};
  const PPCFuncMapping none[] = {{}};
  std::string life;
  struct {
    std::filesystem::path folder;
    X_STATUS gpu_status;
    PPCImageInfo image;
    X_STATUS status;
    const char* message;
  } const cases[] = {
      {game.path() / "missing", 0, Describe(none), 0xC0000001,
       "Runtime::Setup failed: VFS setup failed"},
      {game.path(), 0xC0000022, Describe(none), 0xC0000022,
       "Runtime::Setup failed: GPU setup failed"},
      {game.path(), 0, Describe(none, 0x30000000), 0xC0000001,
       "Failed to initialize function table"},
      {game.path(), 0, Describe(outside), 0xC0000001,
       "PPCImageInfo registration: 1 func_mappings entries rejected"},
      {game.path(), 0, Describe(none), 0, nullptr},
  };
  for (const auto& [folder, gpu_status, image, status, message] : cases) {
    CAPTURE(message);
    // Starting empty on each pass leaves the notes of the last case for the check after the loop.
    // That case therefore has to stay the last, and the one that succeeds.
    life.clear();
    Runtime runtime(folder, {}, {}, {}, {});
    const test::CapturedLog log;
    CHECK(runtime.Setup(image, {.graphics_system = std::make_unique<Graphics>(gpu_status, life)}) ==
          status);
    // A failed set-up may leave neither an instance nor memory, or the next case could not start
    // afresh.
    CHECK((Runtime::instance() == &runtime) == (status == 0));
    CHECK((runtime.memory() == nullptr) == (status != 0));
    if (!message) continue;
    CHECK(log.Messages().back() == message);
    // The graphics system must be destroyed by the failure itself, as the runtime is still alive
    // here. What comes before depends on whether its set-up was reached.
    CHECK(life.ends_with(" gone"));
  }
  CHECK(life == "set up, shut down, gone");
}

TEST_CASE("a process has one runtime, which goes on without input") {
  const test::TempDir game;
  Runtime first(game.path(), {}, {}, {}, {});
  // The input system reports a failure, but set-up as a whole succeeds and the runtime is left
  // with no input system.
  CHECK(first.Setup({.input_factory = [](bool) { return std::make_unique<Input>(); }}) == 0);
  CHECK(first.input_system() == nullptr);
  {
    Runtime second(game.path(), {}, {}, {}, {});
    CHECK(second.Setup({}) == 0xC0000001);
  }
  // The second runtime has been refused and destroyed by now, and neither may take the instance
  // away from the first.
  CHECK(Runtime::instance() == &first);
  CHECK_FALSE(first.LaunchModule());
  CHECK(first.LoadXexImage("game:\\default.xex") == 0xC000000F);
  first.Shutdown();
  // A repeated shutdown must do no harm, and the same object can be set up again after it.
  first.Shutdown();
  CHECK(first.Setup({}) == 0);
}

TEST_CASE("the last function of an address counts, and one without code does not") {
  // The later of the two entries for kCode wins. An entry without code is passed over and does not
  // make Setup fail. The zero address ends the list, so the entry for kCode + 8 after it is not
  // read.
  const PPCFuncMapping functions[] = {
      {kCode, First}, {kCode + 4, nullptr}, {kCode, Second}, {0, First}, {kCode + 8, First}};
  Runtime runtime({}, {}, {}, {}, {});
  REQUIRE(runtime.Setup(Describe(functions), {}) == 0);
  runtime::FunctionDispatcher& dispatcher = *runtime.function_dispatcher();
  CHECK(dispatcher.GetFunction(kCode) == Second);
  CHECK(dispatcher.GetFunction(kCode + 4) == nullptr);
  CHECK(dispatcher.GetFunction(kCode + 8) == nullptr);
}

TEST_CASE("a program takes only the version of its image that it was built from") {
  const test::TempDir game;
  const mkxex::Bytes file = WriteXex(mkxex::MakeProgram(test::ReadLibrary(), {}), {});
  game.Write("game.xex", {reinterpret_cast<const char*>(file.data()), file.size()});
  PPCImageInfo built_from = {.code_base = 0x84010000, .code_size = 0x1000};
  // Makes a runtime for each load and destroys it on return, because two cannot be set up at once.
  const auto load = [&](const PPCImageInfo& program) {
    Runtime runtime(game.path(), {}, {}, {}, {});
    REQUIRE(runtime.Setup(program, {}) == 0);
    return runtime.LoadXexImage("game:\\game.xex");
  };
  u32 hash;
  {
    Runtime runtime(game.path(), {}, {}, {}, {});
    // Tool mode loads the image without a program, to learn the base, size and hash that a
    // matching program would state. The values are copied out because the module goes with the
    // runtime at the end of the block.
    REQUIRE(runtime.Setup({.tool_mode = true}) == 0);
    REQUIRE(runtime.LoadXexImage("game:\\game.xex") == 0);
    const runtime::Module& image = *runtime.kernel_state()->GetExecutableModule()->module();
    built_from.image_base = image.base_address();
    built_from.image_size = image.image_size();
    hash = image.layout_hash();
  }
  // No layout hash has been given yet, and base and size are enough. Once it is given, one changed
  // bit in it is refused below.
  CHECK(load(built_from) == 0);
  built_from.layout_hash = hash;
  CHECK(load(built_from) == 0);

  PPCImageInfo smaller = built_from;
  smaller.image_size -= 0x10000;
  PPCImageInfo larger = built_from;
  larger.image_size += 0x10000;
  PPCImageInfo other_layout = built_from;
  other_layout.layout_hash ^= 1;
  for (const PPCImageInfo& other : {smaller, larger, other_layout}) {
    const test::CapturedLog log;
    CHECK(load(other) == status::kUnsuccessful);
    const Log messages = log.Messages();
    CHECK(std::ranges::any_of(messages, [](const std::string& message) {
      return message.starts_with("This program was built from another version of game:\\game.xex");
    }));
  }
}

TEST_CASE("a file about the game is found on the host, and in the program") {
  const test::TempDir dir;
  const auto find = [&](const std::filesystem::path& metadata_root) {
    return Runtime(dir.path() / "game", {}, {}, {}, metadata_root).FindMetadataPath("a.toml");
  };
  // The files appear in rising order of precedence: the game folder, a metadata folder beside it,
  // then one inside it. Each new file takes over from the one before.
  dir.Write("game/a.toml", "");
  CHECK(find({}) == dir.path() / "game/a.toml");
  dir.Write("metadata/a.toml", "");
  CHECK(find({}) == dir.path() / "metadata/a.toml");
  dir.Write("game/metadata/a.toml", "");
  CHECK(find({}) == dir.path() / "game/metadata/a.toml");
  // A metadata root given by the caller replaces these places, so nothing is found although three
  // files exist.
  CHECK(find(dir.path() / "none") == std::nullopt);

  const u8 bytes[] = {1, 2};
  CHECK(RegisterEmbeddedMetadataAsset("\\icons\\1.png", bytes, 1));
  // Backslashes and leading slashes are evened out, so this is the same name as before and
  // replaces the first asset. A name of slashes alone and an asset without data are refused, and
  // case matters when looking one up.
  CHECK(RegisterEmbeddedMetadataAsset("icons/1.png", bytes + 1, 1));
  CHECK_FALSE(RegisterEmbeddedMetadataAsset("//", bytes, 1));
  CHECK_FALSE(RegisterEmbeddedMetadataAsset("empty", bytes, 0));
  CHECK(FindEmbeddedMetadataAsset("/icons/1.png")->data == bytes + 1);
  CHECK_FALSE(FindEmbeddedMetadataAsset("Icons/1.png"));
}

}  // namespace
