/*
 * Hands a fake DRED interface to LogDeviceRemovalDiagnostics and compares the whole captured log
 * with the expected lines. The fake serves three linked breadcrumb nodes, one not started, one
 * stopped midway and one finished, plus a page fault address, so the log shows which nodes are
 * reported and how much of their history.
 */
#include "graphics/d3d12/device_removal.h"

#include <qel/d3d12/diagnostics.h>

#include <catch2/catch_test_macros.hpp>

#include "captured_log.h"

namespace qel::graphics::d3d12 {
namespace {

// The layer records no breadcrumbs, so this simulates a device that does.
struct DeviceWithBreadcrumbs final : ID3D12DeviceRemovedExtendedData {
  HRESULT QueryInterface(const IID&, void** object) override {
    *object = this;
    return S_OK;
  }
  uint32_t AddRef() override { return 1; }
  uint32_t Release() override { return 1; }
  HRESULT GetAutoBreadcrumbsOutput(D3D12_DRED_AUTO_BREADCRUMBS_OUTPUT* output) override {
    output->pHeadAutoBreadcrumbNode = &not_started;
    return S_OK;
  }
  HRESULT GetPageFaultAllocationOutput(D3D12_DRED_PAGE_FAULT_OUTPUT* output) override {
    output->PageFaultVA = 0xABC000;
    return S_OK;
  }

  // The nodes point into this array. Of 4 operations, 0 completed keeps a node out of the log, 1
  // puts the fault mark on index 1, and 4 leaves no mark.
  const u32 completed[3] = {0, 1, 4};
  // The last two entries are zero-initialized, hence op type 0 at indexes 2 and 3 of the finished
  // node.
  const D3D12_AUTO_BREADCRUMB_OP history[4] = {D3D12_AUTO_BREADCRUMB_OP{7},
                                               D3D12_AUTO_BREADCRUMB_OP{8}};
  const D3D12_AUTO_BREADCRUMB_NODE finished{4, &completed[2], history, nullptr};
  const D3D12_AUTO_BREADCRUMB_NODE faulted{4, &completed[1], history, &finished};
  const D3D12_AUTO_BREADCRUMB_NODE not_started{4, &completed[0], history, &faulted};
};

TEST_CASE("Device removal logs the operations up to the faulting one") {
  DeviceWithBreadcrumbs device;
  const test::CapturedLog log;
  LogDeviceRemovalDiagnostics(&device, DXGI_ERROR_DEVICE_HUNG);
  // The finished node shows just its last three operations, so index 0 is missing there.
  CHECK(log.Messages() == std::vector<std::string>{
                              "D3D12 device removed: HRESULT 0x887A0006 - DEVICE_HUNG (TDR - GPU "
                              "command took too long)",
                              "DRED breadcrumb: completed 1 of 4 ops", "  [0] op type 7",
                              "  [1] op type 8 <-- FAULT", "DRED breadcrumb: completed 4 of 4 ops",
                              "  [1] op type 8", "  [2] op type 0", "  [3] op type 0",
                              "DRED page fault at VA 0x0000000000ABC000"});
}

}  // namespace
}  // namespace qel::graphics::d3d12
