/*
 * Gives CreateRootSignature three parameter lists that cannot be serialized. The result must be
 * null, and the log must hold exactly two messages: the general one and the reason.
 */
#include "captured_log.h"
#include "gpu_device.h"

namespace qel::ui::d3d12 {
namespace {

TEST_CASE_METHOD(test::GpuDevice,
                 "an invalid root signature is null, and the log has the serializer's reason") {
  // UINT32_MAX makes the range unbounded: it starts at t1 and so takes in t5 of the other table.
  const D3D12_DESCRIPTOR_RANGE unbounded = {D3D12_DESCRIPTOR_RANGE_TYPE_SRV, UINT32_MAX, 1};
  const D3D12_DESCRIPTOR_RANGE t5 = {D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 1, 5};
  // The last two exceed their limits by just one: 65 constants and 17 parameters.
  const std::pair<std::vector<D3D12_ROOT_PARAMETER>, const char*> cases[] = {
      {{util::RootTable(unbounded), util::RootTable(t5, D3D12_SHADER_VISIBILITY_PIXEL)},
       "Register t5 of space 0 is bound twice"},
      {{util::RootCBV(0), util::RootConstants(1, 65)},
       "Root parameter 1 must have 1 to 64 constants"},
      {std::vector(17, util::RootCBV(0)), "A root signature can have at most 16 parameters"},
  };
  for (const auto& [parameters, reason] : cases) {
    // A new capture for each case, so messages from the one before are not counted.
    const test::CapturedLog log;
    CHECK(!util::CreateRootSignature(provider(), {u32(parameters.size()), parameters.data()}));
    CHECK(log.Messages() ==
          std::vector<std::string>{"Failed to serialize a root signature", reason});
  }
}

}  // namespace
}  // namespace qel::ui::d3d12
