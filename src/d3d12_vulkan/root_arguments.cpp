/*
 * Stores the root arguments that a command list sets and sends them to Vulkan when a draw or
 * dispatch calls Flush. The setters only write values and mark a bit in changed_parameters_. Flush
 * first binds the descriptor heaps and pushes the table bases, for pipelines that index heap sets,
 * and then pushes single descriptors for the slots whose parameter is marked. A change of pipeline
 * layout or root signature makes it push every slot.
 */
#include "d3d12_vulkan/root_arguments.h"

#include <cstring>

namespace qel::d3d12_vulkan {
namespace {

// A root CBV has no size. This is the guest's 256 float constants, so that a relative index beyond
// them reads 0.
constexpr u64 kRootConstantBufferSize = 4096;

}  // namespace

void RootArguments::SetRootSignature(const ID3D12RootSignature* root_signature) {
  // Setting the same root signature again keeps its arguments.
  if (root_signature_ == root_signature) return;
  root_signature_ = root_signature;
  parameters_ = {};
  // A null layout matches no pipeline, so the next Flush pushes every slot, whatever
  // changed_parameters_ holds.
  pushed_layout_ = VK_NULL_HANDLE;
}

bool RootArguments::SetAddress(u32 parameter, u64 address) {
  if (parameter >= parameters_.size()) return false;
  parameters_[parameter].address = address;
  // The mask is a u32 with one bit for each parameter, so kRootParameterCount must not exceed 32.
  changed_parameters_ |= 1u << parameter;
  return true;
}

bool RootArguments::SetConstants(u32 parameter, u32 count, const void* values, u32 offset) {
  // The sum is taken in 64 bits so that a huge offset cannot wrap to a small one. With a limit of
  // 64, offset 60 and count 8 give 68 and are refused.
  if (parameter >= parameters_.size() || u64(offset) + count > kMaxRootConstants) return false;
  // Here offset may still be 64, one past the last word, so this returns before the array is
  // indexed.
  if (count == 0) return true;
  std::memcpy(&constants_[parameter][offset], values, count * sizeof(u32));
  // Draws already recorded read the earlier upload, so it is dropped rather than overwritten. The
  // next push uploads the parameter's constants afresh, even if one word changed.
  parameters_[parameter].uploaded = {};
  changed_parameters_ |= 1u << parameter;
  return true;
}

bool RootArguments::Flush(Recording& recording, const Pipeline& pipeline) {
  if (pipeline.uses_heap_sets()) {
    if (!BindHeaps(recording, pipeline)) return false;
    PushTableBases(recording, pipeline);
  }
  // Nothing is pushed if no parameter has changed since the last push and the layout is the same.
  return (!changed_parameters_ && pushed_layout_ == pipeline.layout()) ||
         PushDescriptors(recording, pipeline);
}

bool RootArguments::BindHeaps(Recording& recording, const Pipeline& pipeline) {
  const auto bind = [&](u32 set_number, DescriptorHeap* heap) {
    // A heap that is not set is no failure; its set number keeps what it had.
    if (!heap) return true;
    const VkDescriptorSet set = heap->GetOrCreateSet();
    if (!set) return false;
    if (std::exchange(bound_heap_sets_[set_number], set) == set) return true;
    pipeline.device().logical().vk().CmdBindDescriptorSets(recording.commands,
                                                           pipeline.bind_point(), pipeline.layout(),
                                                           set_number, 1, &set, 0, nullptr);
    return true;
  };
  return bind(dxbc::kViewHeapSet, recording.view_heap) &&
         bind(dxbc::kSamplerHeapSet, recording.sampler_heap);
}

void RootArguments::PushTableBases(Recording& recording, const Pipeline& pipeline) const {
  std::array<u32, dxbc::kRootParameterCount> bases = {};
  const auto fill = [&](u32 tables, const DescriptorHeap* heap) {
    // Each step clears the lowest set bit: a mask of 0b1010 visits parameter 1, then 3. Without a
    // heap, its tables keep base 0.
    for (; heap && tables; tables &= tables - 1) {
      const u32 parameter = std::countr_zero(tables);
      bases[parameter] = heap->GetIndex({parameters_[parameter].address});
    }
  };
  fill(pipeline.root_signature().view_heap_tables(), recording.view_heap);
  fill(pipeline.root_signature().sampler_heap_tables(), recording.sampler_heap);
  // The optional starts empty, which equals no array, so a recording's first bases are pushed even
  // if they are all 0.
  if (recording.pushed_table_bases == bases) return;
  recording.pushed_table_bases = bases;
  pipeline.device().logical().vk().CmdPushConstants(
      recording.commands, pipeline.layout(), VK_SHADER_STAGE_ALL, 0, sizeof(bases), bases.data());
}

// Null for a table that has not been set and for a descriptor without a view.
const View* RootArguments::GetTableView(const PushedSlot& slot) const {
  const D3D12_GPU_DESCRIPTOR_HANDLE table = {parameters_[slot.parameter].address};
  return table.ptr ? Descriptor::At(table, slot.offset_in_table).view.get() : nullptr;
}

bool RootArguments::PushDescriptors(Recording& recording, const Pipeline& pipeline) {
  // A write points to all three; Vulkan reads the one that its type names.
  union Contents {
    VkDescriptorImageInfo image;
    VkDescriptorBufferInfo buffer;
    VkBufferView texel_buffer;
  };
  // The writes point into this array, so it must stay in place until the push command is recorded.
  // ShaderStages::AddSlot stops at the same limit.
  std::array<Contents, kMaxPushedDescriptors> contents;
  std::array<VkWriteDescriptorSet, kMaxPushedDescriptors> writes;
  u32 count = 0;

  Device& device = pipeline.device();
  const bool push_all = pushed_layout_ != pipeline.layout();
  for (const PushedSlot& slot : pipeline.slots()) {
    // A static sampler's slot has parameter 0, so it is also written again when parameter 0
    // changes.
    if (!push_all && !(changed_parameters_ & (1u << slot.parameter))) continue;
    Contents& content = contents[count];
    Parameter& parameter = parameters_[slot.parameter];
    switch (slot.source) {
      case RootRange::Source::kConstantBufferView:
        content.buffer = device.addresses().Find(parameter.address, kRootConstantBufferSize);
        break;
      case RootRange::Source::kConstants:
        // Slots of several stages can read the same parameter; the first one uploads it and the
        // others reuse the copy.
        if (!parameter.uploaded.buffer) {
          parameter.uploaded =
              recording.allocator->Upload({constants_[slot.parameter].data(), slot.constant_count});
          // The changed bits and the old layout are still in place, so a later Flush tries again.
          if (!parameter.uploaded.buffer) return false;
        }
        content.buffer = parameter.uploaded;
        break;
      case RootRange::Source::kStaticSampler:
        content.image = {.sampler = slot.static_sampler};
        break;
      case RootRange::Source::kTable: {
        static const View kNullView;
        const View* view = GetTableView(slot);
        // An empty view lets the code below treat an unset table like a descriptor that was never
        // written.
        if (!view) view = &kNullView;
        if (slot.type == VK_DESCRIPTOR_TYPE_SAMPLER) {
          // Vulkan has no null sampler descriptor, so an empty one gets the default sampler.
          content.image = {.sampler = view->sampler ? view->sampler : device.default_sampler()};
        } else if (slot.type == VK_DESCRIPTOR_TYPE_SAMPLED_IMAGE ||
                   slot.type == VK_DESCRIPTOR_TYPE_STORAGE_IMAGE) {
          content.image = {.imageView = view->image, .imageLayout = VK_IMAGE_LAYOUT_GENERAL};
        } else {
          content.texel_buffer = view->buffer;
        }
        break;
      }
    }
    writes[count++] = {.sType = VK_STRUCTURE_TYPE_WRITE_DESCRIPTOR_SET,
                       .dstBinding = slot.binding,
                       .descriptorCount = 1,
                       .descriptorType = slot.type,
                       .pImageInfo = &content.image,
                       .pBufferInfo = &content.buffer,
                       .pTexelBufferView = &content.texel_buffer};
  }
  // Vulkan does not accept a push of zero writes, which arises when the changed parameters have no
  // slot in this pipeline.
  if (count) {
    device.logical().vk().CmdPushDescriptorSetKHR(recording.commands, pipeline.bind_point(),
                                                  pipeline.layout(), dxbc::kPushedSet, count,
                                                  writes.data());
  }
  pushed_layout_ = pipeline.layout();
  // This also clears bits of parameters that this pipeline does not read. A pipeline with another
  // layout pushes all its slots anyway.
  changed_parameters_ = 0;
  return true;
}

}  // namespace qel::d3d12_vulkan
