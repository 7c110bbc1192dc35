/*
 * Reads the guest output back to the CPU and converts it to an image with 8 bits per channel.
 * CaptureGuestOutput takes the current texture, creates a readback buffer laid out for it, has
 * CopyToBuffer run the GPU copy and wait for it, and then converts the mapped rows. The copy has
 * its own allocator, list and tracker, so it leaves the paint's command list alone, but the caller
 * is blocked until the GPU is done.
 */
#include <qel/logging.h>
#include <qel/ui/d3d12/d3d12_presenter.h>
#include <qel/ui/d3d12/d3d12_util.h>

#include <cstring>

namespace qel::ui::d3d12 {
namespace {

// Always returns false, so that a caller can log and leave in one statement.
bool Fail(const char* what) {
  QEL_LOG_ERROR(log::core, "D3D12Presenter: Failed to {}", what);
  return false;
}

// Returns when the GPU has made the copy.
bool CopyToBuffer(const D3D12Provider& provider, ID3D12Resource* texture,
                  const D3D12_TEXTURE_COPY_LOCATION& buffer) {
  ID3D12Device* device = provider.GetDevice();
  ComPtr<ID3D12CommandAllocator> allocator;
  if (FAILED(device->CreateCommandAllocator(D3D12_COMMAND_LIST_TYPE_DIRECT,
                                            IID_PPV_ARGS(&allocator)))) {
    return Fail("create the guest output capturing command allocator");
  }
  ComPtr<ID3D12GraphicsCommandList> list;
  if (FAILED(device->CreateCommandList(0, D3D12_COMMAND_LIST_TYPE_DIRECT, allocator.Get(), nullptr,
                                       IID_PPV_ARGS(&list)))) {
    return Fail("create the guest output capturing command list");
  }
  // The second barrier undoes the first, so later paints and refreshes find the texture in the
  // state they expect.
  constexpr D3D12_RESOURCE_STATES kResting = D3D12Presenter::kGuestOutputState;
  const auto before = util::TransitionBarrier(texture, kResting, D3D12_RESOURCE_STATE_COPY_SOURCE);
  const auto after = util::TransitionBarrier(texture, D3D12_RESOURCE_STATE_COPY_SOURCE, kResting);
  const D3D12_TEXTURE_COPY_LOCATION source = {.pResource = texture,
                                              .Type = D3D12_TEXTURE_COPY_TYPE_SUBRESOURCE_INDEX,
                                              .SubresourceIndex = 0};
  list->ResourceBarrier(1, &before);
  list->CopyTextureRegion(&buffer, 0, 0, 0, &source, nullptr);
  list->ResourceBarrier(1, &after);
  if (FAILED(list->Close())) return Fail("close the guest output capturing command list");

  // Awaiting the submission below keeps the local allocator and list alive while the GPU executes
  // them.
  D3D12SubmissionTracker tracker;
  if (!tracker.Initialize(device, provider.GetDirectQueue())) return false;
  ID3D12CommandList* const submitted = list.Get();
  provider.GetDirectQueue()->ExecuteCommandLists(1, &submitted);
  if (!tracker.NextSubmission()) return Fail("signal the guest output capturing fence");
  // Waits also end when the device is lost, with nothing copied.
  if (!tracker.AwaitAllSubmissionsCompletion() || FAILED(device->GetDeviceRemovedReason())) {
    return Fail("await the guest output capturing fence");
  }
  return true;
}

}  // namespace

bool D3D12Presenter::CaptureGuestOutput(RawImage& image) {
  // Holding this reference keeps the texture alive even if a refresh replaces it in its slot
  // during the copy.
  const ComPtr<ID3D12Resource> texture = ConsumeGuestOutputResource(nullptr);
  if (!texture) return false;

  ID3D12Device* device = provider_.GetDevice();
  const D3D12_RESOURCE_DESC texture_desc = texture->GetDesc();
  D3D12_PLACED_SUBRESOURCE_FOOTPRINT layout;
  u64 size;
  // Rows in the buffer are padded to a multiple of 256 bytes: at 4 bytes per pixel, a width of
  // 1000 needs 4000 bytes but gets a pitch of 4096.
  device->GetCopyableFootprints(&texture_desc, 0, 1, 0, &layout, nullptr, nullptr, &size);
  const D3D12_RESOURCE_DESC buffer_desc = util::BufferDesc(size);
  ComPtr<ID3D12Resource> buffer;
  if (FAILED(device->CreateCommittedResource(&util::kHeapPropertiesReadback, D3D12_HEAP_FLAG_NONE,
                                             &buffer_desc, D3D12_RESOURCE_STATE_COPY_DEST, nullptr,
                                             IID_PPV_ARGS(&buffer)))) {
    return Fail("create the guest output capture buffer");
  }
  if (!CopyToBuffer(provider_, texture.Get(),
                    {.pResource = buffer.Get(),
                     .Type = D3D12_TEXTURE_COPY_TYPE_PLACED_FOOTPRINT,
                     .PlacedFootprint = layout})) {
    return false;
  }
  // The range is a begin and an end offset, not an offset and a length.
  const D3D12_RANGE range = {layout.Offset, size};
  void* mapping;
  if (FAILED(buffer->Map(0, &range, &mapping))) return Fail("map the guest output capture buffer");

  image.width = static_cast<u32>(texture_desc.Width);
  image.height = texture_desc.Height;
  image.stride = size_t{image.width} * sizeof(u32);
  image.data.resize(image.stride * image.height);
  // The source advances by the padded pitch and the image by its tight stride, which drops the
  // padding: 4096 against 4000 bytes for a width of 1000.
  for (size_t y = 0; y < image.height; ++y) {
    const auto* row = reinterpret_cast<const u32*>(static_cast<const u8*>(mapping) + layout.Offset +
                                                   y * layout.Footprint.RowPitch);
    for (size_t x = 0; x < image.width; ++x) {
      const u32 pixel = Packed10bpcRGBTo8bpcBytes(row[x]);
      std::memcpy(&image.data[y * image.stride + x * sizeof(pixel)], &pixel, sizeof(pixel));
    }
  }
  return true;
}

}  // namespace qel::ui::d3d12
