/*
 * Connects the common graphics system to Direct3D 12 by checking for the API and creating the
 * provider and the command processor.
 */
#include "graphics/d3d12/graphics_system.h"

#include <qel/ui/d3d12/d3d12_provider.h>

#include "graphics/d3d12/command_processor.h"

namespace qel::graphics::d3d12 {

bool D3D12GraphicsSystem::IsAvailable() { return ui::d3d12::D3D12Provider::IsD3D12APIAvailable(); }

std::string D3D12GraphicsSystem::GetHostApiName() const {
  // The cast is unchecked and relies on CreateCommandProcessor's type. Without a processor, the
  // plain API name is returned.
  const auto* processor = static_cast<const D3D12CommandProcessor*>(command_processor());
  return processor ? processor->GetWindowTitleText() : "Direct3D 12";
}

std::unique_ptr<ui::GraphicsProvider> D3D12GraphicsSystem::CreateProvider() {
  return ui::d3d12::D3D12Provider::Create();
}

std::unique_ptr<CommandProcessor> D3D12GraphicsSystem::CreateCommandProcessor() {
  return std::make_unique<D3D12CommandProcessor>(this, kernel_state());
}

}  // namespace qel::graphics::d3d12
