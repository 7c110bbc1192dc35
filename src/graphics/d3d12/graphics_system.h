/*
 * Declares the Direct3D 12 backend, which plugs into the base class by overriding the methods that
 * create its provider and command processor.
 */
#pragma once

#include "graphics/graphics_system.h"

namespace qel::graphics::d3d12 {

// Its provider() is a ui::d3d12::D3D12Provider.
class D3D12GraphicsSystem final : public GraphicsSystem {
 public:
  static bool IsAvailable();

  std::string GetHostApiName() const override;

 private:
  std::unique_ptr<ui::GraphicsProvider> CreateProvider() override;
  std::unique_ptr<CommandProcessor> CreateCommandProcessor() override;
};

}  // namespace qel::graphics::d3d12
