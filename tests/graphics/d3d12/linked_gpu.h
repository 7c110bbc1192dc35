#pragma once

#include <future>
#include <memory>

#include "gpureplay/replay.h"
#include "graphics/d3d12/command_processor.h"
#include "graphics/d3d12/graphics_system.h"

namespace qel::test {

// A replay on the statically linked Direct3D 12 back end, with access to its classes.
struct LinkedGpu : gpureplay::Replay {
  explicit LinkedGpu(gpureplay::Variables variables = {})
      : Replay({std::move(variables), MakeSystem()}) {}

  // Calls the function with the command processor, on its thread.
  auto Call(auto function) {
    auto& system = static_cast<graphics::GraphicsSystem&>(graphics_system());
    auto& processor =
        *static_cast<graphics::d3d12::D3D12CommandProcessor*>(system.command_processor());
    using Task = std::packaged_task<decltype(function(processor))()>;
    const auto task = std::make_shared<Task>([&] { return function(processor); });
    auto result = task->get_future();
    processor.CallInThread([task] { (*task)(); });
    return result.get();
  }

 private:
  static std::unique_ptr<system::IGraphicsSystem> MakeSystem() {
    auto system = std::make_unique<graphics::d3d12::D3D12GraphicsSystem>();
    system->SetupPresentation(nullptr);
    return system;
  }
};

}  // namespace qel::test
