#pragma once

#include <qel/log_capture_sink.h>
#include <qel/runtime.h>
#include <qel/system/xmemory.h>

#include <map>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "gpureplay/image.h"
#include "gpureplay/scene_compiler.h"

namespace qel::gpureplay {

using Variables = std::map<std::string, std::string>;

struct ReplayOptions {
  // Set before the GPU starts, and reset at the end.
  Variables variables;
  // Null loads the plug-in, with a presenter without a window.
  std::unique_ptr<system::IGraphicsSystem> graphics_system;
  // The ring has 8 << ring_size_log2 bytes, at most 1 MiB.
  u32 ring_size_log2 = 17;
};

// Plays the guest for a GPU: a runtime without a game, all of physical memory allocated, and a ring
// buffer that it feeds through the register window. One may exist at a time. Addresses are
// physical. Every failure throws a std::runtime_error.
class Replay {
 public:
  explicit Replay(ReplayOptions options = {});
  ~Replay();

  // Both return when the command processor has executed the scene.
  void Run(std::string_view scene_text);
  void RunFile(const std::filesystem::path& path);

  // For callers that run the steps themselves.
  std::vector<Step> Compile(std::string_view scene_text) {
    return compiler_.CompileText(scene_text);
  }

  // Puts whole packets, in host byte order, into the ring and moves the write pointer.
  void Submit(std::span<const u32> words);
  bool IsIdle() const;
  void WaitUntilIdle() const;

  // Writes as the guest's CPU does, so that watches fire. It does not wait for the GPU.
  void Write(u32 address, std::span<const u8> bytes);
  void Write32(u32 address, u32 value);
  // What the GPU wrote shows here only with `readback_resolve` or `readback_memexport`.
  std::span<const u8> Read(u32 address, u32 size) const;
  u32 Read32(u32 address) const;

  // The picture of the last swap.
  Image Capture() const;

  // What has been logged at that level or above since the start.
  std::vector<std::string> Messages(spdlog::level::level_enum level) const;
  std::vector<std::string> Errors() const { return Messages(spdlog::level::err); }

  // For variables that take effect at once.
  void SetVariable(const std::string& name, const std::string& value);

  Runtime& runtime() { return runtime_; }
  memory::Memory& memory() const { return *runtime_.memory(); }
  system::IGraphicsSystem& graphics_system() const { return *runtime_.graphics_system(); }

 private:
  // What the constructor changes for the whole process, undone even when it throws.
  struct ProcessState {
    ProcessState();
    ~ProcessState();

    const std::shared_ptr<LogCaptureSink> log = std::make_shared<LogCaptureSink>();
    std::vector<std::string> changed_variables;
  };

  void Execute(const std::vector<Step>& steps);
  void Enqueue(std::span<const u32> words);
  void MoveWritePointer();

  ProcessState process_;
  Runtime runtime_;
  SceneCompiler compiler_;
  const u32 ring_words_;
  u32 write_index_ = 0;
};

}  // namespace qel::gpureplay
