#pragma once

#include <qel/types.h>

#include <vector>

#include "graphics/d3d12/render_target/options.h"
#include "graphics/d3d12/render_target/transfer_key.h"

namespace qel::graphics::d3d12 {

// Generates the pixel shader of an ownership transfer. It runs for each destination sample, finds
// the same EDRAM bits in the source, and writes them in the destination's host encoding: the bits
// survive, not the colors.
void GenerateTransferShader(TransferPipelineKey key, const RenderTargetOptions& options,
                            std::vector<u32>& container);

}  // namespace qel::graphics::d3d12
