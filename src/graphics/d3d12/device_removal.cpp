/*
 * Logs the reason for a device removal, then asks the device for its DRED data and logs the
 * command history of each breadcrumb node and the address of a page fault. Whatever the device
 * cannot supply is skipped, so the reason is logged in any case and the caller gets no error.
 */
#include "graphics/d3d12/device_removal.h"

#include <qel/d3d12/diagnostics.h>
#include <qel/logging.h>

#include <algorithm>

namespace qel::graphics::d3d12 {
namespace {

const char* ReasonName(HRESULT reason) {
  switch (reason) {
    case DXGI_ERROR_INVALID_CALL:
      return "INVALID_CALL";
    case DXGI_ERROR_DEVICE_REMOVED:
      return "DEVICE_REMOVED (driver internal error or hot-unplug)";
    case DXGI_ERROR_DEVICE_HUNG:
      return "DEVICE_HUNG (TDR - GPU command took too long)";
    case DXGI_ERROR_DEVICE_RESET:
      return "DEVICE_RESET (bad GPU command)";
    case DXGI_ERROR_DRIVER_INTERNAL_ERROR:
      return "DRIVER_INTERNAL_ERROR";
    default:
      return "Unknown";
  }
}

// Logs the operation at which a command list stopped and the three before it.
void LogBreadcrumbs(const D3D12_AUTO_BREADCRUMB_NODE& node) {
  // Lists that have not completed a single operation are skipped along with those that lack a
  // history.
  if (!node.pLastBreadcrumbValue || !node.pCommandHistory || !*node.pLastBreadcrumbValue) return;
  QEL_LOG_ERROR(log::gpu, "DRED breadcrumb: completed {} of {} ops", *node.pLastBreadcrumbValue,
                node.BreadcrumbCount);
  const u32 last = std::min(node.BreadcrumbCount, *node.pLastBreadcrumbValue);
  // The completed count is also the index of the first unfinished operation. Taking the maximum
  // with 3 before subtracting keeps the unsigned start from wrapping: a count of 1 starts at 0,
  // and a count of 10 starts at 7. If all operations completed, the loop ends before `last` and
  // marks none.
  for (u32 i = std::max(last, 3u) - 3; i <= last && i < node.BreadcrumbCount; ++i) {
    QEL_LOG_ERROR(log::gpu, "  [{}] op type {}{}", i, static_cast<u32>(node.pCommandHistory[i]),
                  i == last ? " <-- FAULT" : "");
  }
}

}  // namespace

void LogDeviceRemovalDiagnostics(IUnknown* device, HRESULT reason) {
  QEL_LOG_ERROR(log::gpu, "D3D12 device removed: HRESULT 0x{:08X} - {}", static_cast<u32>(reason),
                ReasonName(reason));
  ComPtr<ID3D12DeviceRemovedExtendedData> data;
  if (FAILED(device->QueryInterface(IID_PPV_ARGS(&data)))) return;

  D3D12_DRED_AUTO_BREADCRUMBS_OUTPUT breadcrumbs{};
  if (SUCCEEDED(data->GetAutoBreadcrumbsOutput(&breadcrumbs))) {
    for (auto* node = breadcrumbs.pHeadAutoBreadcrumbNode; node; node = node->pNext)
      LogBreadcrumbs(*node);
  }
  D3D12_DRED_PAGE_FAULT_OUTPUT fault{};
  if (SUCCEEDED(data->GetPageFaultAllocationOutput(&fault)) && fault.PageFaultVA) {
    QEL_LOG_ERROR(log::gpu, "DRED page fault at VA 0x{:016X}", fault.PageFaultVA);
  }
}

}  // namespace qel::graphics::d3d12
