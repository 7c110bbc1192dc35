#pragma once

#include <qel/ui/d3d12/d3d12_provider.h>
#include <qel/ui/presenter.h>

namespace qel::probe {

// Colour bars over a grey ramp, inside a white frame. No pixel at its edge is black.
ui::RawImage MakeTestCard(u32 width, u32 height);

// Publishes an image as the guest's frame, as the GPU plug-in would. Returns when it is uploaded.
bool PublishImage(const ui::d3d12::D3D12Provider& provider, ui::Presenter& presenter,
                  const ui::RawImage& image);

}  // namespace qel::probe
