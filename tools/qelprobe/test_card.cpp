/*
 * Paints a test image on the CPU and publishes it as a guest frame through the D3D12 presenter.
 * MakeTestCard() stores 8-bit RGBA pixels. PublishImage() gets the output texture from the
 * presenter and hands it to Upload(), which widens the pixels to 10 bits per colour, copies them
 * through an upload buffer and waits for the GPU. The result of Upload() goes back to the
 * presenter as the result of the refresh.
 */
#include "test_card.h"

#include <qel/ui/d3d12/d3d12_presenter.h>
#include <qel/ui/d3d12/d3d12_upload_buffer_pool.h>
#include <qel/ui/d3d12/d3d12_util.h>

#include <array>

namespace qel::probe {
namespace {

using namespace ui::d3d12;
using Rgb = std::array<u8, 3>;

Rgb TestCardColor(u32 x, u32 y, u32 width, u32 height) {
  constexpr u32 kFrame = 8;
  constexpr Rgb kBars[] = {{192, 192, 192}, {192, 192, 0}, {0, 192, 192}, {0, 192, 0},
                           {192, 0, 192},   {192, 0, 0},   {0, 0, 192},   {48, 48, 48}};
  // At 1280 by 720 the frame covers x below 8 and from 1272 on. Inside it, the eight bars are 160
  // pixels wide and end at row 540; below them the grey is x / 5, which reaches 254 beside the
  // frame.
  if (x < kFrame || y < kFrame || x + kFrame >= width || y + kFrame >= height)
    return {255, 255, 255};
  if (y < height * 3 / 4) return kBars[x * std::size(kBars) / width];
  const auto grey = static_cast<u8>(x * 256 / width);
  return {grey, grey, grey};
}

u32 ToR10G10B10A2(const u8* rgba) {
  // Adding 127 rounds to the nearest step: 254 becomes 1019, where plain division would give 1018.
  // The ends stay exact, 0 as 0 and 255 as 1023.
  const auto widen = [](u32 channel) { return (channel * 1023 + 127) / 255; };
  // Red takes the lowest bits. Alpha is set to its maximum of 3, whatever the source holds.
  return widen(rgba[0]) | widen(rgba[1]) << 10 | widen(rgba[2]) << 20 | 3u << 30;
}

bool Upload(const D3D12Provider& provider, const ui::RawImage& image, ID3D12Resource* texture) {
  ID3D12Device* device = provider.GetDevice();
  const D3D12_RESOURCE_DESC desc = texture->GetDesc();
  D3D12_TEXTURE_COPY_LOCATION source = {.Type = D3D12_TEXTURE_COPY_TYPE_PLACED_FOOTPRINT};
  u64 size;
  device->GetCopyableFootprints(&desc, 0, 1, 0, &source.PlacedFootprint, nullptr, nullptr, &size);
  D3D12UploadBufferPool pool(provider, size);
  u8* mapping = pool.Request(1, size, 1, &source.pResource, nullptr, nullptr);
  ComPtr<ID3D12CommandAllocator> allocator;
  ComPtr<ID3D12GraphicsCommandList> list;
  D3D12SubmissionTracker tracker;
  if (!mapping || !tracker.Initialize(device, provider.GetDirectQueue()) ||
      FAILED(device->CreateCommandAllocator(D3D12_COMMAND_LIST_TYPE_DIRECT,
                                            IID_PPV_ARGS(&allocator))) ||
      FAILED(device->CreateCommandList(0, D3D12_COMMAND_LIST_TYPE_DIRECT, allocator.Get(), nullptr,
                                       IID_PPV_ARGS(&list)))) {
    return false;
  }
  for (size_t y = 0; y < image.height; ++y) {
    // D3D12 aligns the row pitch to 256 bytes, so it can be larger than the image's row and each
    // row has to be placed separately.
    auto* row = reinterpret_cast<u32*>(mapping + y * source.PlacedFootprint.Footprint.RowPitch);
    for (size_t x = 0; x < image.width; ++x)
      row[x] = ToR10G10B10A2(&image.data[y * image.stride + x * 4]);
  }

  // The presenter keeps its texture in this state, so the copy must start from it and put it back.
  constexpr D3D12_RESOURCE_STATES kResting = D3D12Presenter::kGuestOutputState;
  const auto before = util::TransitionBarrier(texture, kResting, D3D12_RESOURCE_STATE_COPY_DEST);
  const auto after = util::TransitionBarrier(texture, D3D12_RESOURCE_STATE_COPY_DEST, kResting);
  const D3D12_TEXTURE_COPY_LOCATION dest = {.pResource = texture,
                                            .Type = D3D12_TEXTURE_COPY_TYPE_SUBRESOURCE_INDEX,
                                            .SubresourceIndex = 0};
  list->ResourceBarrier(1, &before);
  list->CopyTextureRegion(&dest, 0, 0, 0, &source, nullptr);
  list->ResourceBarrier(1, &after);
  if (FAILED(list->Close())) return false;
  ID3D12CommandList* const submitted = list.Get();
  provider.GetDirectQueue()->ExecuteCommandLists(1, &submitted);
  // The GPU still uses the upload buffer, the allocator and the list, which are destroyed on
  // return, so the copy has to finish first.
  return tracker.NextSubmission() && tracker.AwaitAllSubmissionsCompletion();
}

}  // namespace

ui::RawImage MakeTestCard(u32 width, u32 height) {
  ui::RawImage card = {width, height, size_t{width} * 4};
  for (u32 y = 0; y < height; ++y) {
    for (u32 x = 0; x < width; ++x) {
      const Rgb color = TestCardColor(x, y, width, height);
      card.data.insert(card.data.end(), {color[0], color[1], color[2], 255});
    }
  }
  return card;
}

bool PublishImage(const D3D12Provider& provider, ui::Presenter& presenter,
                  const ui::RawImage& image) {
  return presenter.RefreshGuestOutput(
      image.width, image.height, image.width, image.height, [&](auto& context) {
        context.SetIs8bpc(true);
        return Upload(
            provider, image,
            static_cast<D3D12Presenter::D3D12GuestOutputRefreshContext&>(context).resource());
      });
}

}  // namespace qel::probe
