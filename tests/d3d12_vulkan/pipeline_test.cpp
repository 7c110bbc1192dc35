#include <future>

#include "captured_log.h"
#include "d3d12_vulkan/compute_fixture.h"
#include "shaders/copy_word_comp.h"
#include "shaders/positions_vert.h"

namespace qel::test {
namespace {

using namespace ui::d3d12::util;

TEST_CASE_METHOD(LayerCompute, "a pipeline that cannot be created fails with one line") {
  const auto expect_failure = [&](ID3D12RootSignature* signature, std::span<const u32> shader,
                                  const char* reason) {
    const CapturedLog log;
    CHECK(!ui::d3d12::util::CreateComputePipeline(device(), shader.data(), shader.size_bytes(),
                                                  signature));
    REQUIRE(log.Messages().size() == 1);
    INFO(log.Messages()[0]);
    CHECK(log.Messages()[0].contains(reason));
  };
  constexpr u32 kCutShortDxbc[] = {0x43425844, 0, 0, 0};
  constexpr u32 kNeither[] = {1, 2, 3, 4, 5, 6};
  expect_failure(root_signature, kCutShortDxbc, "compute shader: ");
  expect_failure(root_signature, kNeither, "compute shader: ");
  expect_failure(root_signature, shaders::positions_vert, "another stage");
  expect_failure(CreateRootSignature({RootConstants(0, 2)}), shaders::copy_word_comp, "lacks t0");
  const LayerSwitches switches("fail_pipelines");
  expect_failure(root_signature, shaders::copy_word_comp, "test switch");
}

TEST_CASE_METHOD(LayerCompute, "several threads create pipelines and buffers while one records") {
  std::vector<std::future<bool>> threads;
  for (int i = 0; i < 4; ++i) {
    threads.push_back(std::async(std::launch::async, [&] {
      const D3D12_RESOURCE_DESC desc = BufferDesc(256);
      ComPtr<ID3D12Resource> buffer;
      device()->CreateCommittedResource(&kHeapPropertiesDefault, D3D12_HEAP_FLAG_NONE, &desc,
                                        D3D12_RESOURCE_STATE_COMMON, nullptr,
                                        IID_PPV_ARGS(&buffer));
      return buffer && ui::d3d12::util::CreateComputePipeline(device(), shaders::copy_word_comp,
                                                              sizeof(shaders::copy_word_comp),
                                                              root_signature);
    }));
  }
  CreateBufferRawSRV(device(), views.cpu(1), Upload(std::array{5, 6, 7, 8}), 16);
  Bind(shaders::copy_word_comp);
  Run(std::array{2, 0});
  CHECK(ReadBuffer(results, 1)[0] == 7);
  for (auto& thread : threads) CHECK(thread.get());
}

}  // namespace
}  // namespace qel::test
