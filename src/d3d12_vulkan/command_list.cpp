/*
 * Turns Direct3D 12 command list calls into Vulkan commands. Reset gets a command buffer from the
 * allocator, the other calls record into it or note state for later, and Close ends it and keeps
 * it in closed_commands_. Pipelines, root arguments and barriers are only noted when set, and
 * reach Vulkan when work needs them. Most calls return nothing, so an error sets has_failed, which
 * makes Close fail.
 */
#include "d3d12_vulkan/command_list.h"

#include "d3d12_vulkan/query_heap.h"

namespace qel::d3d12_vulkan {
namespace {

std::string ToLabel(const void* data, u32 size) {
  // The data may lack a terminator, in which case find returns npos and the whole text is taken.
  // The copy supplies the terminator that Vulkan's label needs.
  const std::string_view text(static_cast<const char*>(data), size);
  return std::string(text.substr(0, text.find('\0')));
}

VkQueryPool ToPool(ID3D12QueryHeap* heap) { return static_cast<QueryHeap*>(heap)->pool(); }

}  // namespace

CommandList::~CommandList() {
  // A list destroyed while open would otherwise leave its allocator refusing every new recording.
  if (commands()) allocator_->EndRecording();
}

HRESULT CommandList::Reset(ID3D12CommandAllocator* allocator, ID3D12PipelineState* initial_state) {
  if (commands()) return Unsupported("resetting a list that is not closed");
  // Cleared first, so that a failed Reset leaves no earlier recording behind.
  closed_commands_ = VK_NULL_HANDLE;
  allocator_ = static_cast<CommandAllocator*>(allocator);
  // Replacing the whole state also drops the bound pipelines, the failure flag and the label count
  // of the last recording.
  state_ = {.recording = {allocator_->BeginRecording(), allocator_.Get()},
            .pipeline = static_cast<Pipeline*>(initial_state)};
  return commands() ? S_OK : E_FAIL;
}

HRESULT CommandList::Close() {
  if (!commands()) return Unsupported("closing a list twice");
  // The scope and any open labels must end while commands() is still valid, so before the exchange
  // below.
  EndScope();
  while (state_.open_labels) EndEvent();
  logical().RecordFullBarrier(commands(), /*to_host=*/true);
  // From here the list counts as closed even if ending fails, so it can be reset and the allocator
  // can serve another list.
  const VkCommandBuffer recorded = std::exchange(state_.recording.commands, VK_NULL_HANDLE);
  allocator_->EndRecording();
  // The command buffer is ended even after an earlier failure, but closed_commands_ is set only if
  // all went well.
  if (!Succeeded(vk_.EndCommandBuffer(recorded), "record commands") || state_.has_failed)
    return E_FAIL;
  closed_commands_ = recorded;
  return S_OK;
}

// Returns false so that a bool method can fail and return in one statement. The text is logged
// only the first time, but each recording is marked.
bool CommandList::Fail(std::string_view what) {
  Unsupported(what);
  state_.has_failed = true;
  return false;
}

// The barriers themselves are not read, because a full barrier stands in for them. Several calls
// in a row leave one flag and so cost one barrier, recorded by the next work outside a scope.
void CommandList::ResourceBarrier(u32 count, const D3D12_RESOURCE_BARRIER* barriers) {
  if (count == 0 || !can_record()) return;
  EndScope();
  state_.is_barrier_pending = true;
}

// Has to come before each command that Vulkan forbids inside a render pass, such as a dispatch or
// a query reset. When it returns false, nothing may be recorded.
bool CommandList::BeginWorkOutsideScope() {
  if (!can_record()) return false;
  EndScope();
  // The exchange clears the flag, so a pending barrier is recorded once, and the list of copied
  // ranges starts anew behind it.
  if (std::exchange(state_.is_barrier_pending, false)) {
    logical().RecordFullBarrier(commands());
    state_.copied_ranges.clear();
  }
  return true;
}

// Only notes the pipeline. A null one, or one of the wrong kind, is noticed when BindPipeline runs
// for a draw or dispatch.
void CommandList::SetPipelineState(ID3D12PipelineState* pipeline) {
  state_.pipeline = static_cast<Pipeline*>(pipeline);
}

bool CommandList::BindPipeline(VkPipelineBindPoint bind_point, RootArguments& arguments) {
  const Pipeline* pipeline = state_.pipeline;
  if (!pipeline || pipeline->bind_point() != bind_point)
    return Fail("a draw or dispatch without a pipeline for it");
  // Each bind point remembers its own pipeline, so a dispatch between two draws does not make the
  // second draw bind its pipeline again.
  if (std::exchange(state_.bound_pipelines[bind_point], pipeline) != pipeline) {
    vk_.CmdBindPipeline(commands(), bind_point, pipeline->handle());
    // A new graphics pipeline marks this state as changed, so that it is set again.
    if (bind_point == VK_PIPELINE_BIND_POINT_GRAPHICS)
      state_.changed |= kTargets | kTopology | kVertexBuffers;
  }
  if (!arguments.Flush(state_.recording, *pipeline)) state_.has_failed = true;
  // Also false after any earlier failure in this recording, so the caller's work is skipped from
  // then on.
  return !state_.has_failed;
}

void CommandList::Dispatch(u32 x, u32 y, u32 z) {
  if (BeginWorkOutsideScope() &&
      BindPipeline(VK_PIPELINE_BIND_POINT_COMPUTE, state_.compute_arguments)) {
    vk_.CmdDispatch(commands(), x, y, z);
  }
}

void CommandList::SetDescriptorHeaps(u32 count, ID3D12DescriptorHeap* const* heaps) {
  RootArguments::Recording& recording = state_.recording;
  // Each call replaces both heaps, so a kind that is not passed ends up unbound. Of two heaps of
  // one kind the last wins.
  recording.view_heap = recording.sampler_heap = nullptr;
  for (ID3D12DescriptorHeap* interface : std::span(heaps, count)) {
    auto* const heap = static_cast<DescriptorHeap*>(interface);
    if (!heap->is_shader_visible()) Fail("binding a descriptor heap that is not shader-visible");
    (heap->holds_samplers() ? recording.sampler_heap : recording.view_heap) = heap;
  }
}

// Turns the false that a root argument setter returns into a failed recording, since the Direct3D
// calls cannot report it themselves.
void CommandList::CheckRootArgument(bool is_in_range) {
  if (!is_in_range) Fail("a root argument beyond 16 parameters or 64 constants");
}

// Compute and graphics keep separate arguments, so setting one side leaves the other alone.
// BindPipeline flushes the side it binds for.
void CommandList::SetComputeRootSignature(ID3D12RootSignature* root_signature) {
  state_.compute_arguments.SetRootSignature(root_signature);
}

void CommandList::SetGraphicsRootSignature(ID3D12RootSignature* root_signature) {
  state_.graphics_arguments.SetRootSignature(root_signature);
}

void CommandList::SetComputeRootDescriptorTable(u32 parameter, D3D12_GPU_DESCRIPTOR_HANDLE base) {
  CheckRootArgument(state_.compute_arguments.SetTable(parameter, base));
}

void CommandList::SetGraphicsRootDescriptorTable(u32 parameter, D3D12_GPU_DESCRIPTOR_HANDLE base) {
  CheckRootArgument(state_.graphics_arguments.SetTable(parameter, base));
}

void CommandList::SetComputeRoot32BitConstants(u32 parameter, u32 count, const void* values,
                                               u32 dest_offset) {
  CheckRootArgument(state_.compute_arguments.SetConstants(parameter, count, values, dest_offset));
}

void CommandList::SetGraphicsRoot32BitConstants(u32 parameter, u32 count, const void* values,
                                                u32 dest_offset) {
  CheckRootArgument(state_.graphics_arguments.SetConstants(parameter, count, values, dest_offset));
}

void CommandList::SetComputeRootConstantBufferView(u32 parameter,
                                                   D3D12_GPU_VIRTUAL_ADDRESS address) {
  CheckRootArgument(state_.compute_arguments.SetConstantBuffer(parameter, address));
}

void CommandList::SetGraphicsRootConstantBufferView(u32 parameter,
                                                    D3D12_GPU_VIRTUAL_ADDRESS address) {
  CheckRootArgument(state_.graphics_arguments.SetConstantBuffer(parameter, address));
}

// A query that begins outside a scope may span several.
void CommandList::BeginQuery(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, u32 index) {
  if (!BeginWorkOutsideScope()) return;
  // Vulkan requires a reset before a query is used again, and allows it only outside a render
  // pass. The precise flag asks for exact sample counts instead of just zero or not.
  vk_.CmdResetQueryPool(commands(), ToPool(heap), index, 1);
  vk_.CmdBeginQuery(commands(), ToPool(heap), index, VK_QUERY_CONTROL_PRECISE_BIT);
}

void CommandList::EndQuery(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, u32 index) {
  // A query begun outside a render pass must also end outside one.
  if (BeginWorkOutsideScope()) vk_.CmdEndQuery(commands(), ToPool(heap), index);
}

void CommandList::ResolveQueryData(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, u32 start_index,
                                   u32 count, ID3D12Resource* dest, u64 dest_offset) {
  const auto* resource = static_cast<Resource*>(dest);
  // Each result takes 8 bytes, so 4 queries at offset 64 write the range from 64 to 96.
  if (!BeginCopy({resource, dest_offset, dest_offset + count * sizeof(u64)})) return;
  // The wait flag makes the copy wait until the results are available, so no unfinished value is
  // written.
  vk_.CmdCopyQueryPoolResults(commands(), ToPool(heap), start_index, count,
                              resource->buffer()->handle(), dest_offset, sizeof(u64),
                              VK_QUERY_RESULT_64_BIT | VK_QUERY_RESULT_WAIT_BIT);
}

void CommandList::SetMarker(u32 metadata, const void* data, u32 size) {
  // The label functions belong to an extension and can be called only when the instance has it.
  if (!can_record() || !logical().instance().has_debug_utils()) return;
  const std::string text = ToLabel(data, size);
  const VkDebugUtilsLabelEXT label = {.sType = VK_STRUCTURE_TYPE_DEBUG_UTILS_LABEL_EXT,
                                      .pLabelName = text.c_str()};
  vk_.CmdInsertDebugUtilsLabelEXT(commands(), &label);
}

void CommandList::BeginEvent(u32 metadata, const void* data, u32 size) {
  if (!can_record() || !logical().instance().has_debug_utils()) return;
  const std::string text = ToLabel(data, size);
  const VkDebugUtilsLabelEXT label = {.sType = VK_STRUCTURE_TYPE_DEBUG_UTILS_LABEL_EXT,
                                      .pLabelName = text.c_str()};
  vk_.CmdBeginDebugUtilsLabelEXT(commands(), &label);
  // Counts only labels that were really begun. Without the extension the count stays 0, and
  // EndEvent records nothing.
  ++state_.open_labels;
}

// An event that began in an earlier list was ended by that list's Close.
void CommandList::EndEvent() {
  if (state_.open_labels == 0) return;
  --state_.open_labels;
  vk_.CmdEndDebugUtilsLabelEXT(commands());
}

// This call and those below are not supported. Each logs its own name through __func__ and fails
// the recording, so the caller learns of it from Close.
void CommandList::ClearUnorderedAccessViewUint(D3D12_GPU_DESCRIPTOR_HANDLE,
                                               D3D12_CPU_DESCRIPTOR_HANDLE, ID3D12Resource*,
                                               const u32[4], u32, const D3D12_RECT*) {
  Fail(__func__);
}
void CommandList::SetComputeRootShaderResourceView(u32, D3D12_GPU_VIRTUAL_ADDRESS) {
  Fail(__func__);
}
void CommandList::SetGraphicsRootShaderResourceView(u32, D3D12_GPU_VIRTUAL_ADDRESS) {
  Fail(__func__);
}
void CommandList::SetComputeRootUnorderedAccessView(u32, D3D12_GPU_VIRTUAL_ADDRESS) {
  Fail(__func__);
}
void CommandList::SetGraphicsRootUnorderedAccessView(u32, D3D12_GPU_VIRTUAL_ADDRESS) {
  Fail(__func__);
}
void CommandList::SetSamplePositions(u32, u32, const D3D12_SAMPLE_POSITION*) { Fail(__func__); }

}  // namespace qel::d3d12_vulkan
