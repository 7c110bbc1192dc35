// The cost of the Direct3D 12 layer in recording a draw whose two root constant buffers have
// changed. Nothing is executed.

#include "gpu_draws.h"

#include <qel/ui/d3d12/d3d12_util.h>
#include <vulkan/vulkan_core.h>

#include <array>
#include <stdexcept>

#include "bench.h"
#include "dxbc/spirv_translator.h"
#include "shaders/two_buffers_vert.h"

namespace qel::bench {
namespace {

using namespace ui::d3d12;

constexpr u32 kDraws = 1000;
// Leaves room for all draws: the last offset is 1,999 * 256 = 511,744, and the 4,096 bytes bound
// there end at 515,840.
constexpr u32 kBufferSize = 1 << 20;

// Gives each buffer of each draw its own place: draw 3, buffer 1 is at 7 * 256 = 1,792. Direct3D
// 12 requires constant buffers to be aligned to 256 bytes.
u64 OffsetOf(u32 draw, u32 buffer) { return (2 * draw + buffer) * 256; }

// Direct3D and Vulkan both return zero for success, so callers pass the negated result.
void Check(bool has_succeeded) {
  if (!has_succeeded) throw std::runtime_error("gpu_draws: a graphics call failed");
}

// Creates all objects once and times only the recording. The result covers the whole list of
// kDraws draws, and the caller divides it.
double MeasureLayer(const D3D12Provider& provider) {
  ID3D12Device& device = *provider.GetDevice();
  // Two root constant buffers, at registers 0 and 1, match the two uniform buffers that
  // PlainVulkan pushes.
  const D3D12_ROOT_PARAMETER parameters[] = {util::RootCBV(0), util::RootCBV(1)};
  const ComPtr<ID3D12RootSignature> signature =
      util::CreateRootSignature(provider, {2, parameters});
  const D3D12_GRAPHICS_PIPELINE_STATE_DESC pipeline_desc = {
      .pRootSignature = signature.Get(),
      .VS = util::Bytecode(shaders::two_buffers_vert),
      .PrimitiveTopologyType = D3D12_PRIMITIVE_TOPOLOGY_TYPE_TRIANGLE,
      .SampleDesc = {1}};
  const D3D12_RESOURCE_DESC buffer_desc = util::BufferDesc(kBufferSize);
  ComPtr<ID3D12PipelineState> pipeline;
  ComPtr<ID3D12Resource> buffer;
  ComPtr<ID3D12CommandAllocator> allocator;
  ComPtr<ID3D12GraphicsCommandList> list;
  Check(!device.CreateGraphicsPipelineState(&pipeline_desc, IID_PPV_ARGS(&pipeline)));
  // The buffer is never filled. Only its address matters, since no list is executed.
  Check(!device.CreateCommittedResource(&util::kHeapPropertiesUpload, D3D12_HEAP_FLAG_NONE,
                                        &buffer_desc, D3D12_RESOURCE_STATE_GENERIC_READ, nullptr,
                                        IID_PPV_ARGS(&buffer)));
  Check(!device.CreateCommandAllocator(D3D12_COMMAND_LIST_TYPE_DIRECT, IID_PPV_ARGS(&allocator)));
  Check(!device.CreateCommandList(0, D3D12_COMMAND_LIST_TYPE_DIRECT, allocator.Get(), nullptr,
                                  IID_PPV_ARGS(&list)));
  // A new list is open for recording, but the Reset in the timed work needs a closed one.
  Check(!list->Close());

  const D3D12_GPU_VIRTUAL_ADDRESS address = buffer->GetGPUVirtualAddress();
  return Measure([&] {
    // Reuses the memory of the previous round. This is allowed because the list is closed and was
    // never submitted.
    allocator->Reset();
    list->Reset(allocator.Get(), pipeline.Get());
    list->SetGraphicsRootSignature(signature.Get());
    list->IASetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST);
    for (u32 draw = 0; draw < kDraws; ++draw) {
      // Both addresses differ from those of the previous draw, so neither call is redundant.
      for (u32 i = 0; i < 2; ++i)
        list->SetGraphicsRootConstantBufferView(i, address + OffsetOf(draw, i));
      list->DrawInstanced(3, 1, 0, 0);
    }
    // Errors made while recording are reported here, and the next round needs the list closed.
    Check(!list->Close());
  });
}

// The yardstick for the layer: records the same number of draws with two changed buffers each,
// directly in Vulkan. The constructor makes everything that Record uses, in order of dependence:
// the pipeline needs the layout, and all of them need the device. Record can then be repeated any
// number of times, because it starts by resetting the pool.
class PlainVulkan {
 public:
  explicit PlainVulkan(u32 vendor_id) {
    CreateDevice(vendor_id);
    CreateBuffer();
    CreateLayout();
    CreatePipeline();
    // The queue family is left at 0, as in CreateDevice, and the two must agree. Without flags,
    // the command buffer can be reset only through its pool.
    const VkCommandPoolCreateInfo pool = {VK_STRUCTURE_TYPE_COMMAND_POOL_CREATE_INFO};
    Check(!vkCreateCommandPool(device_, &pool, nullptr, &pool_));
    const VkCommandBufferAllocateInfo commands = {
        .sType = VK_STRUCTURE_TYPE_COMMAND_BUFFER_ALLOCATE_INFO,
        .commandPool = pool_,
        .commandBufferCount = 1};
    Check(!vkAllocateCommandBuffers(device_, &commands, &commands_));
  }

  ~PlainVulkan() {
    // Frees the command buffer along with the pool. Nothing was submitted, so there is no work to
    // wait for. The device must outlive its objects, and the instance the device.
    vkDestroyCommandPool(device_, pool_, nullptr);
    vkDestroyPipeline(device_, pipeline_, nullptr);
    vkDestroyPipelineLayout(device_, layout_, nullptr);
    for (VkDescriptorSetLayout set : sets_) vkDestroyDescriptorSetLayout(device_, set, nullptr);
    vkDestroyBuffer(device_, buffer_, nullptr);
    vkFreeMemory(device_, memory_, nullptr);
    vkDestroyDevice(device_, nullptr);
    vkDestroyInstance(instance_, nullptr);
  }

  void Record() const {
    const VkCommandBufferBeginInfo begin = {VK_STRUCTURE_TYPE_COMMAND_BUFFER_BEGIN_INFO};
    // Draws must be inside a rendering scope. This one has no attachments, and so only needs an
    // area and a layer count.
    const VkRenderingInfo rendering = {
        .sType = VK_STRUCTURE_TYPE_RENDERING_INFO, .renderArea = {{}, {1, 1}}, .layerCount = 1};
    // Returns the command buffer to its initial state, without which it could not begin again.
    vkResetCommandPool(device_, pool_, 0);
    vkBeginCommandBuffer(commands_, &begin);
    vkCmdBeginRendering(commands_, &rendering);
    vkCmdBindPipeline(commands_, VK_PIPELINE_BIND_POINT_GRAPHICS, pipeline_);
    for (u32 draw = 0; draw < kDraws; ++draw) {
      VkDescriptorBufferInfo buffers[2];
      VkWriteDescriptorSet writes[2];
      for (u32 i = 0; i < 2; ++i) {
        // The bound ranges of neighboring buffers overlap, as offsets are 256 bytes apart. That is
        // harmless here because nothing reads them.
        buffers[i] = {buffer_, OffsetOf(draw, i), 4096};
        // The destination set stays null, because pushed descriptors go into the command buffer
        // and not into an allocated set.
        writes[i] = {.sType = VK_STRUCTURE_TYPE_WRITE_DESCRIPTOR_SET,
                     .dstBinding = i,
                     .descriptorCount = 1,
                     .descriptorType = VK_DESCRIPTOR_TYPE_UNIFORM_BUFFER,
                     .pBufferInfo = &buffers[i]};
      }
      push_descriptors_(commands_, VK_PIPELINE_BIND_POINT_GRAPHICS, layout_,
                        graphics::dxbc::kPushedSet, 2, writes);
      vkCmdDraw(commands_, 3, 1, 0, 0);
    }
    vkCmdEndRendering(commands_);
    Check(!vkEndCommandBuffer(commands_));
  }

 private:
  void CreateDevice(u32 vendor_id) {
    // Dynamic rendering is part of the core from Vulkan 1.3 on.
    const VkApplicationInfo application = {.sType = VK_STRUCTURE_TYPE_APPLICATION_INFO,
                                           .apiVersion = VK_API_VERSION_1_3};
    const VkInstanceCreateInfo instance = {.sType = VK_STRUCTURE_TYPE_INSTANCE_CREATE_INFO,
                                           .pApplicationInfo = &application};
    Check(!vkCreateInstance(&instance, nullptr, &instance_));
    std::array<VkPhysicalDevice, 16> devices;
    // Goes in as the capacity and comes out as the number of devices written, so the search below
    // must stop at count.
    u32 count = devices.size();
    vkEnumeratePhysicalDevices(instance_, &count, devices.data());
    const auto physical =
        std::find_if(devices.begin(), devices.begin() + count, [&](VkPhysicalDevice device) {
          VkPhysicalDeviceProperties properties;
          vkGetPhysicalDeviceProperties(device, &properties);
          // Takes the first device of the vendor that the Direct3D layer runs on, so that both
          // timings involve the same vendor's hardware.
          return properties.vendorID == vendor_id;
        });
    Check(physical != devices.begin() + count);

    const float priority = 1;
    const char* extension = VK_KHR_PUSH_DESCRIPTOR_EXTENSION_NAME;
    const VkDeviceQueueCreateInfo queue = {.sType = VK_STRUCTURE_TYPE_DEVICE_QUEUE_CREATE_INFO,
                                           .queueCount = 1,
                                           .pQueuePriorities = &priority};
    // Dynamic rendering allows Record to draw, and CreatePipeline to build a pipeline, without a
    // render pass object.
    const VkPhysicalDeviceVulkan13Features features = {
        .sType = VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_VULKAN_1_3_FEATURES,
        .dynamicRendering = VK_TRUE};
    const VkDeviceCreateInfo info = {.sType = VK_STRUCTURE_TYPE_DEVICE_CREATE_INFO,
                                     .pNext = &features,
                                     .queueCreateInfoCount = 1,
                                     .pQueueCreateInfos = &queue,
                                     .enabledExtensionCount = 1,
                                     .ppEnabledExtensionNames = &extension};
    Check(!vkCreateDevice(*physical, &info, nullptr, &device_));
    // The function belongs to an extension, so its address is asked of the device. The extension
    // must be enabled above for this to work.
    push_descriptors_ = reinterpret_cast<PFN_vkCmdPushDescriptorSetKHR>(
        vkGetDeviceProcAddr(device_, "vkCmdPushDescriptorSetKHR"));
  }

  void CreateBuffer() {
    const VkBufferCreateInfo info = {.sType = VK_STRUCTURE_TYPE_BUFFER_CREATE_INFO,
                                     .size = kBufferSize,
                                     .usage = VK_BUFFER_USAGE_UNIFORM_BUFFER_BIT};
    Check(!vkCreateBuffer(device_, &info, nullptr, &buffer_));
    VkMemoryRequirements needs;
    vkGetBufferMemoryRequirements(device_, buffer_, &needs);
    // Picks the lowest memory type that the buffer allows: bits 0110 give type 1. Any allowed type
    // will do, since the memory is never mapped or read.
    const VkMemoryAllocateInfo memory = {VK_STRUCTURE_TYPE_MEMORY_ALLOCATE_INFO, nullptr,
                                         needs.size, u32(std::countr_zero(needs.memoryTypeBits))};
    Check(!vkAllocateMemory(device_, &memory, nullptr, &memory_) &&
          !vkBindBufferMemory(device_, buffer_, memory_, 0));
  }

  // The shader's buffers are in the last set; the sets before it are empty.
  void CreateLayout() {
    const VkDescriptorSetLayoutBinding bindings[] = {
        {0, VK_DESCRIPTOR_TYPE_UNIFORM_BUFFER, 1, VK_SHADER_STAGE_VERTEX_BIT},
        {1, VK_DESCRIPTOR_TYPE_UNIFORM_BUFFER, 1, VK_SHADER_STAGE_VERTEX_BIT}};
    for (VkDescriptorSetLayout& set : sets_) {
      VkDescriptorSetLayoutCreateInfo info = {VK_STRUCTURE_TYPE_DESCRIPTOR_SET_LAYOUT_CREATE_INFO};
      // Only the last set gets bindings, and the flag that lets them be pushed. If kPushedSet were
      // 2, sets 0 and 1 would be empty and set 2 would hold both buffers.
      if (&set == &sets_.back()) {
        info = {info.sType, nullptr, VK_DESCRIPTOR_SET_LAYOUT_CREATE_PUSH_DESCRIPTOR_BIT_KHR, 2,
                bindings};
      }
      Check(!vkCreateDescriptorSetLayout(device_, &info, nullptr, &set));
    }
    const VkPipelineLayoutCreateInfo info = {.sType = VK_STRUCTURE_TYPE_PIPELINE_LAYOUT_CREATE_INFO,
                                             .setLayoutCount = u32(sets_.size()),
                                             .pSetLayouts = sets_.data()};
    Check(!vkCreatePipelineLayout(device_, &info, nullptr, &layout_));
  }

  void CreatePipeline() {
    const VkShaderModuleCreateInfo shader = {.sType = VK_STRUCTURE_TYPE_SHADER_MODULE_CREATE_INFO,
                                             .codeSize = sizeof(shaders::two_buffers_vert),
                                             .pCode = shaders::two_buffers_vert};
    VkPipelineShaderStageCreateInfo stage = {
        .sType = VK_STRUCTURE_TYPE_PIPELINE_SHADER_STAGE_CREATE_INFO,
        .stage = VK_SHADER_STAGE_VERTEX_BIT,
        .pName = "main"};
    Check(!vkCreateShaderModule(device_, &shader, nullptr, &stage.module));
    const VkPipelineVertexInputStateCreateInfo input = {
        VK_STRUCTURE_TYPE_PIPELINE_VERTEX_INPUT_STATE_CREATE_INFO};
    const VkPipelineInputAssemblyStateCreateInfo assembly = {
        .sType = VK_STRUCTURE_TYPE_PIPELINE_INPUT_ASSEMBLY_STATE_CREATE_INFO,
        .topology = VK_PRIMITIVE_TOPOLOGY_TRIANGLE_LIST};
    // With rasterization discarded, the pipeline needs no fragment shader and no viewport,
    // multisample or blend state. The line width must still be 1, as other values need a device
    // feature.
    const VkPipelineRasterizationStateCreateInfo rasterization = {
        .sType = VK_STRUCTURE_TYPE_PIPELINE_RASTERIZATION_STATE_CREATE_INFO,
        .rasterizerDiscardEnable = VK_TRUE,
        .lineWidth = 1};
    const VkGraphicsPipelineCreateInfo info = {
        .sType = VK_STRUCTURE_TYPE_GRAPHICS_PIPELINE_CREATE_INFO,
        .stageCount = 1,
        .pStages = &stage,
        .pVertexInputState = &input,
        .pInputAssemblyState = &assembly,
        .pRasterizationState = &rasterization,
        .layout = layout_};
    Check(!vkCreateGraphicsPipelines(device_, VK_NULL_HANDLE, 1, &info, nullptr, &pipeline_));
    // The pipeline no longer needs the module once it has been created.
    vkDestroyShaderModule(device_, stage.module, nullptr);
  }

  VkInstance instance_;
  VkDevice device_;
  PFN_vkCmdPushDescriptorSetKHR push_descriptors_;
  VkBuffer buffer_;
  VkDeviceMemory memory_;
  // Sized so that kPushedSet is the index of the last set.
  std::array<VkDescriptorSetLayout, graphics::dxbc::kPushedSet + 1> sets_;
  VkPipelineLayout layout_;
  VkPipeline pipeline_;
  VkCommandPool pool_;
  VkCommandBuffer commands_;
};

}  // namespace

double MeasurePlainVulkanDraw(u32 vendor_id) {
  const PlainVulkan plain(vendor_id);
  // Beginning, ending and resetting are included, but spread over 1,000 draws they add little to
  // each.
  return Measure([&] { plain.Record(); }) / kDraws;
}

void gpu_draws() {
  const std::unique_ptr<D3D12Provider> provider = D3D12Provider::Create();
  // The Vulkan device is already destroyed when the layer is timed below.
  const double plain_time = MeasurePlainVulkanDraw(provider->GetAdapterVendorID());
  Print("recording a draw through the layer", MeasureLayer(*provider) / kDraws, "in plain Vulkan",
        plain_time);
}

}  // namespace qel::bench
