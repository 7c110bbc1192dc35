/*
 * Records Direct3D 12 commands into a stream of 64-bit words and replays them later on a real
 * command list. A recording method packs its arguments into a structure behind a RecordHeader, and
 * Execute steps from header to header, reading the arguments back through the type that the
 * command id implies. The two sides must therefore agree on the type for each id. Arrays and text
 * are copied into the stream, but objects, descriptors and GPU memory are stored as pointers,
 * handles or addresses and must stay valid until they are used. Buffer copies recorded as first
 * copies sit in a list of their own and run before the stream.
 */
#include "graphics/d3d12/deferred_command_list.h"

#include <fmt/format.h>
#include <qel/cvar.h>
#include <qel/logging.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <cstring>
#include <new>
#include <string>

QEL_DEFINE_FLAG(bool, gpu_log_d3d_command_counts, false, "GPU",
                "Every 5 s, log how many of each D3D12 command were replayed (diagnostics)");

namespace qel::graphics::d3d12 {

// The command count log prints these numbers.
enum class DeferredCommandList::Command : u32 {
  // The values also index the counters of CommandCounts, which has room for 64, and kSetMarker is
  // 40 now. A value inserted in the middle renumbers those after it in the log.
  kClearDepthStencilView,
  kClearRenderTargetView,
  kClearUnorderedAccessViewUint,
  kCopyBufferRegion,
  kCopyResource,
  kCopyTexture,
  kCopyTextureRegion,
  kDispatch,
  kDrawIndexedInstanced,
  kDrawInstanced,
  kBeginQuery,
  kEndQuery,
  kResolveQueryData,
  kIASetIndexBuffer,
  kIASetPrimitiveTopology,
  kIASetVertexBuffers,
  kOMSetBlendFactor,
  kOMSetRenderTargets,
  kOMSetStencilRef,
  kResourceBarrier,
  kRSSetScissorRects,
  kRSSetViewports,
  kSetComputeRoot32BitConstants,
  kSetGraphicsRoot32BitConstants,
  kSetComputeRootConstantBufferView,
  kSetGraphicsRootConstantBufferView,
  kSetComputeRootDescriptorTable,
  kSetGraphicsRootDescriptorTable,
  kSetComputeRootShaderResourceView,
  kSetGraphicsRootShaderResourceView,
  kSetComputeRootSignature,
  kSetGraphicsRootSignature,
  kSetComputeRootUnorderedAccessView,
  kSetGraphicsRootUnorderedAccessView,
  kSetDescriptorHeaps,
  kSetPipelineState,
  kSetPipelineStateHandle,
  kSetSamplePositions,
  kBeginEvent,
  kEndEvent,
  kSetMarker,
};

namespace {

// The first word of a record. The arguments follow, padded with zeros to whole words.
struct RecordHeader {
  // Two u32 fields make the header exactly one stream word, so the arguments start on the next
  // word, aligned to 8 bytes.
  u32 command;
  // Counts 64-bit words without the header. It is zero for kEndEvent, which has no arguments.
  u32 argument_words;
};

// Argument layouts. Where a comment names an array, the array follows the structure.
struct ClearDepthStencil {  // D3D12_RECT[rect_count]
  // The view is stored as a handle, and Direct3D reads the descriptor behind it when Execute makes
  // the real call. The descriptor must not be overwritten between recording and replay.
  D3D12_CPU_DESCRIPTOR_HANDLE view;
  D3D12_CLEAR_FLAGS flags;
  float depth;
  u8 stencil;
  u32 rect_count;
};
struct ClearRenderTarget {  // D3D12_RECT[rect_count]
  D3D12_CPU_DESCRIPTOR_HANDLE view;
  float color[4];
  u32 rect_count;
};
struct ClearUnorderedAccess {  // D3D12_RECT[rect_count]
  D3D12_GPU_DESCRIPTOR_HANDLE gpu_view;
  D3D12_CPU_DESCRIPTOR_HANDLE cpu_view;
  ID3D12Resource* resource;
  u32 values[4];
  u32 rect_count;
};
struct ResourceCopy {
  ID3D12Resource* dest;
  ID3D12Resource* source;
};
struct TextureCopy {
  D3D12_TEXTURE_COPY_LOCATION dest, source;
};
struct TextureRegionCopy {
  D3D12_TEXTURE_COPY_LOCATION dest;
  u32 x, y, z;
  D3D12_TEXTURE_COPY_LOCATION source;
  D3D12_BOX box;
  // Tells a missing box, which copies the whole source, from a box that was given, since the box
  // field is filled in both cases.
  bool has_box;
};
struct GroupCounts {
  u32 x, y, z;
};
struct IndexedDraw {
  u32 index_count, instance_count, start_index;
  i32 base_vertex;
  u32 start_instance;
};
struct Draw {
  u32 vertex_count, instance_count, start_vertex, start_instance;
};
struct Query {
  ID3D12QueryHeap* heap;
  D3D12_QUERY_TYPE type;
  u32 index;
};
struct QueryResolve {
  // Holds the heap, the type and the start index of the range; count then says how many queries
  // follow from there.
  Query first;
  u32 count;
  ID3D12Resource* dest;
  u64 dest_offset;
};
struct VertexBuffers {  // D3D12_VERTEX_BUFFER_VIEW[count]
  // Two u32 fields take 8 bytes, so the views behind them, which hold 64-bit addresses, are
  // aligned without padding.
  u32 start_slot, count;
};
using BlendFactor = std::array<float, 4>;
struct RenderTargets {
  u8 count;
  bool single_handle_to_range;
  bool has_depth_stencil;
  D3D12_CPU_DESCRIPTOR_HANDLE colors[8];
  D3D12_CPU_DESCRIPTOR_HANDLE depth_stencil;
};
// A barrier holds pointers and needs 8-byte alignment. With a plain u32 the structure would be 4
// bytes long, the array would start in the middle of a word, and the assertion in Write would
// fail.
struct alignas(8) Barriers {  // D3D12_RESOURCE_BARRIER[count]
  u32 count;
};
struct RootConstants {  // u32[count]
  u32 parameter, count, offset;
};
struct RootView {
  u32 parameter;
  D3D12_GPU_VIRTUAL_ADDRESS address;
};
struct RootTable {
  u32 parameter;
  D3D12_GPU_DESCRIPTOR_HANDLE table;
};
struct DescriptorHeaps {
  // Either heap may be null. Execute leaves a null one out of the call.
  ID3D12DescriptorHeap* views;
  ID3D12DescriptorHeap* samplers;
};
struct SamplePositions {  // D3D12_SAMPLE_POSITION[samples_per_pixel * pixel_count]
  u32 samples_per_pixel, pixel_count;
};
struct Text {  // char[length + 1]
  // Does not count the terminator, so replay adds one to get the size in bytes.
  u32 length;
};
using PipelineSlot = std::atomic<ID3D12PipelineState*>;

// Tells a capture tool that an event's data is narrow text.
constexpr u32 kTextEventMetadata = 1;

// Gives a view into the stream, not a copy. The type must be the one that was written for the
// command, because nothing in the record checks it. Stream words are aligned to 8 bytes, which is
// enough for the argument types used here.
template <typename Arguments>
const Arguments& As(const u64* arguments) {
  return *reinterpret_cast<const Arguments*>(arguments);
}

// The array behind an argument structure, or null when it is empty.
template <typename Element, typename Arguments>
const Element* Tail(const Arguments& arguments, u32 count) {
  // The address right behind the structure is the same head + 1 at which Write and WriteText put
  // the elements.
  return count ? reinterpret_cast<const Element*>(&arguments + 1) : nullptr;
}

// Process-wide, because both the command thread and the submission worker replay lists.
class CommandCounts {
 public:
  // Runs once for each replayed list while counting is on. A report is made here and not by a
  // timer, so without replayed lists none appears.
  void CountList() {
    ++lists_;
    const Clock::time_point now = Clock::now();
    Clock::time_point last = last_report_;
    // Two threads may both see that 5 s have passed. The exchange succeeds for the one that still
    // finds the old time, and the other returns, so a period is reported once.
    if (now - last < std::chrono::seconds(5) || !last_report_.compare_exchange_strong(last, now)) {
      return;
    }
    std::string text;
    for (std::size_t id = 0; id < commands_.size(); ++id) {
      // Reading and clearing in one step loses no count: what another thread adds afterwards goes
      // into the next report. Commands with a zero count are left out of the text.
      if (const u64 count = commands_[id].exchange(0)) text += fmt::format(" {}:{}", id, count);
    }
    const u64 lists = lists_.exchange(0);
    QEL_LOG_INFO(log::gpu, "D3D12 commands 5s ({} lists):{}", lists, text);
  }
  void CountCommand(u32 id, u64 count = 1) {
    // Relaxed order is enough, because no other data is read on the strength of a counter's value.
    commands_[id].fetch_add(count, std::memory_order_relaxed);
  }

 private:
  using Clock = std::chrono::steady_clock;

  std::atomic<Clock::time_point> last_report_{Clock::now()};
  std::atomic<u64> lists_{0};
  std::array<std::atomic<u64>, 64> commands_{};
};

}  // namespace

DeferredCommandList::DeferredCommandList(std::size_t capacity_bytes) {
  // Reserves memory without adding words, so the stream starts empty. The byte count is rounded
  // down to whole words, and a longer recording still grows the stream.
  stream_.reserve(capacity_bytes / sizeof(u64));
}

// Replays the recording on a list that is open for recording. It does not clear the stream or the
// first copies. A null list_1 is allowed and leaves out the sample positions.
void DeferredCommandList::Execute(ID3D12GraphicsCommandList* list,
                                  ID3D12GraphicsCommandList1* list_1) {
  // Constructed on the first call, which also starts the first 5 s period, and shared by all
  // instances and threads.
  static CommandCounts counts;
  // Read once, so a flag change during replay does not leave a list partly counted.
  const bool counting = FLAGS_gpu_log_d3d_command_counts_storage_();
  if (counting) {
    counts.CountList();
    // First copies have no header in the stream, so the loop below would miss them. They are added
    // under the id of the ordinary buffer copy, since they make the same Direct3D call.
    counts.CountCommand(static_cast<u32>(Command::kCopyBufferRegion), first_copies_.size());
  }

  // Has to come before the loop, so that commands in the stream can use the copied data, even
  // those recorded before the copy.
  ExecuteFirstCopies(list);
  // Tracks the pipeline set by this stream and starts as null. A pipeline that was set on the list
  // before Execute is not seen, so draws before the first pipeline record are dropped.
  ID3D12PipelineState* pipeline = nullptr;
  // The loop ends only when the record pointer meets the end exactly, which holds because
  // WriteCommand grows the stream by just the header and the words it notes there. An empty stream
  // runs no iteration.
  for (const u64 *record = stream_.data(), *end = record + stream_.size(); record != end;) {
    const RecordHeader header = As<RecordHeader>(record);
    const u64* const data = record + 1;
    // The step is taken before the switch, so a case cannot break the walk. With 3 argument words
    // the next header is 4 words after this one.
    record = data + header.argument_words;
    if (counting) counts.CountCommand(header.command);

    using enum Command;
    switch (static_cast<Command>(header.command)) {
      case kClearDepthStencilView: {
        const auto& a = As<ClearDepthStencil>(data);
        list->ClearDepthStencilView(a.view, a.flags, a.depth, a.stencil, a.rect_count,
                                    Tail<D3D12_RECT>(a, a.rect_count));
      } break;
      case kClearRenderTargetView: {
        const auto& a = As<ClearRenderTarget>(data);
        list->ClearRenderTargetView(a.view, a.color, a.rect_count,
                                    Tail<D3D12_RECT>(a, a.rect_count));
      } break;
      case kClearUnorderedAccessViewUint: {
        const auto& a = As<ClearUnorderedAccess>(data);
        list->ClearUnorderedAccessViewUint(a.gpu_view, a.cpu_view, a.resource, a.values,
                                           a.rect_count, Tail<D3D12_RECT>(a, a.rect_count));
      } break;
      case kCopyBufferRegion: {
        const auto& a = As<BufferCopy>(data);
        list->CopyBufferRegion(a.dest, a.dest_offset, a.source, a.source_offset, a.size);
      } break;
      case kCopyResource: {
        const auto& a = As<ResourceCopy>(data);
        list->CopyResource(a.dest, a.source);
      } break;
      case kCopyTexture: {
        const auto& a = As<TextureCopy>(data);
        // Copies the whole source to the origin of the destination, which is why the record holds
        // just the two locations.
        list->CopyTextureRegion(&a.dest, 0, 0, 0, &a.source, nullptr);
      } break;
      case kCopyTextureRegion: {
        const auto& a = As<TextureRegionCopy>(data);
        list->CopyTextureRegion(&a.dest, a.x, a.y, a.z, &a.source, a.has_box ? &a.box : nullptr);
      } break;
      case kDispatch: {
        const auto& a = As<GroupCounts>(data);
        // The pipeline is null when its slot was still empty at replay. Work is then skipped
        // rather than run with the pipeline that was bound earlier.
        if (pipeline) list->Dispatch(a.x, a.y, a.z);
      } break;
      case kDrawIndexedInstanced: {
        const auto& a = As<IndexedDraw>(data);
        // Just the draw is dropped. State and barriers recorded around it are still replayed, so
        // the commands after it find what they expect.
        if (pipeline) {
          list->DrawIndexedInstanced(a.index_count, a.instance_count, a.start_index, a.base_vertex,
                                     a.start_instance);
        }
      } break;
      case kDrawInstanced: {
        const auto& a = As<Draw>(data);
        if (pipeline) {
          list->DrawInstanced(a.vertex_count, a.instance_count, a.start_vertex, a.start_instance);
        }
      } break;
      case kBeginQuery: {
        const auto& a = As<Query>(data);
        list->BeginQuery(a.heap, a.type, a.index);
      } break;
      case kEndQuery: {
        const auto& a = As<Query>(data);
        list->EndQuery(a.heap, a.type, a.index);
      } break;
      case kResolveQueryData: {
        const auto& a = As<QueryResolve>(data);
        list->ResolveQueryData(a.first.heap, a.first.type, a.first.index, a.count, a.dest,
                               a.dest_offset);
      } break;
      case kIASetIndexBuffer: {
        const auto& view = As<D3D12_INDEX_BUFFER_VIEW>(data);
        // An unknown format is the mark for a null view, which IASetIndexBuffer records as a
        // zeroed structure.
        list->IASetIndexBuffer(view.Format != DXGI_FORMAT_UNKNOWN ? &view : nullptr);
      } break;
      case kIASetPrimitiveTopology:
        list->IASetPrimitiveTopology(As<D3D_PRIMITIVE_TOPOLOGY>(data));
        break;
      case kIASetVertexBuffers: {
        const auto& a = As<VertexBuffers>(data);
        list->IASetVertexBuffers(a.start_slot, a.count, Tail<D3D12_VERTEX_BUFFER_VIEW>(a, a.count));
      } break;
      case kOMSetBlendFactor:
        list->OMSetBlendFactor(As<BlendFactor>(data).data());
        break;
      case kOMSetRenderTargets: {
        const auto& a = As<RenderTargets>(data);
        list->OMSetRenderTargets(a.count, a.colors, a.single_handle_to_range,
                                 a.has_depth_stencil ? &a.depth_stencil : nullptr);
      } break;
      case kOMSetStencilRef:
        list->OMSetStencilRef(As<u32>(data));
        break;
      case kResourceBarrier: {
        const auto& a = As<Barriers>(data);
        list->ResourceBarrier(a.count, Tail<D3D12_RESOURCE_BARRIER>(a, a.count));
      } break;
      case kRSSetScissorRects:
        // The record holds one bare rectangle without a count, as RSSetScissorRect takes just one.
        // Viewports work the same way.
        list->RSSetScissorRects(1, &As<D3D12_RECT>(data));
        break;
      case kRSSetViewports:
        list->RSSetViewports(1, &As<D3D12_VIEWPORT>(data));
        break;
      case kSetComputeRoot32BitConstants: {
        const auto& a = As<RootConstants>(data);
        list->SetComputeRoot32BitConstants(a.parameter, a.count, Tail<u32>(a, a.count), a.offset);
      } break;
      case kSetGraphicsRoot32BitConstants: {
        const auto& a = As<RootConstants>(data);
        list->SetGraphicsRoot32BitConstants(a.parameter, a.count, Tail<u32>(a, a.count), a.offset);
      } break;
      case kSetComputeRootConstantBufferView: {
        const auto& a = As<RootView>(data);
        list->SetComputeRootConstantBufferView(a.parameter, a.address);
      } break;
      case kSetGraphicsRootConstantBufferView: {
        const auto& a = As<RootView>(data);
        list->SetGraphicsRootConstantBufferView(a.parameter, a.address);
      } break;
      case kSetComputeRootShaderResourceView: {
        const auto& a = As<RootView>(data);
        list->SetComputeRootShaderResourceView(a.parameter, a.address);
      } break;
      case kSetGraphicsRootShaderResourceView: {
        const auto& a = As<RootView>(data);
        list->SetGraphicsRootShaderResourceView(a.parameter, a.address);
      } break;
      case kSetComputeRootUnorderedAccessView: {
        const auto& a = As<RootView>(data);
        list->SetComputeRootUnorderedAccessView(a.parameter, a.address);
      } break;
      case kSetGraphicsRootUnorderedAccessView: {
        const auto& a = As<RootView>(data);
        list->SetGraphicsRootUnorderedAccessView(a.parameter, a.address);
      } break;
      case kSetComputeRootDescriptorTable: {
        const auto& a = As<RootTable>(data);
        list->SetComputeRootDescriptorTable(a.parameter, a.table);
      } break;
      case kSetGraphicsRootDescriptorTable: {
        const auto& a = As<RootTable>(data);
        list->SetGraphicsRootDescriptorTable(a.parameter, a.table);
      } break;
      case kSetComputeRootSignature:
        list->SetComputeRootSignature(As<ID3D12RootSignature*>(data));
        break;
      case kSetGraphicsRootSignature:
        list->SetGraphicsRootSignature(As<ID3D12RootSignature*>(data));
        break;
      case kSetDescriptorHeaps: {
        const auto& a = As<DescriptorHeaps>(data);
        ID3D12DescriptorHeap* heaps[2];
        u32 count = 0;
        // Direct3D takes an array without gaps, so the heaps are packed to the front. With
        // samplers alone, they land in heaps[0] and count is 1.
        if (a.views) heaps[count++] = a.views;
        if (a.samplers) heaps[count++] = a.samplers;
        list->SetDescriptorHeaps(count, heaps);
      } break;
      case kSetPipelineState:
        pipeline = As<ID3D12PipelineState*>(data);
        // A null pipeline leaves the old one bound on the list, but the local variable is null
        // now, and that is what makes the following draws and dispatches be skipped.
        if (pipeline) list->SetPipelineState(pipeline);
        break;
      case kSetPipelineStateHandle:
        // The slot is read at replay, not when the command was recorded, so a pipeline that was
        // stored in between is used. Acquire order, paired with a release store, makes the
        // finished pipeline visible to this thread.
        pipeline = As<const PipelineSlot*>(data)->load(std::memory_order_acquire);
        if (pipeline) list->SetPipelineState(pipeline);
        break;
      case kSetSamplePositions: {
        const auto& a = As<SamplePositions>(data);
        // The array has an entry for each sample of each pixel: 4 samples and 4 pixels give 16.
        // Zero counts give a null array, with which Direct3D returns to its default positions.
        const auto* positions = Tail<D3D12_SAMPLE_POSITION>(a, a.samples_per_pixel * a.pixel_count);
        if (list_1) {
          // The Direct3D method takes a pointer to non-const data although the positions are an
          // input, so the cast is needed to pass stream memory.
          list_1->SetSamplePositions(a.samples_per_pixel, a.pixel_count,
                                     const_cast<D3D12_SAMPLE_POSITION*>(positions));
        }
      } break;
      case kBeginEvent: {
        const auto& a = As<Text>(data);
        // The size passed on includes the terminator, as the narrow text format expects.
        list->BeginEvent(kTextEventMetadata, Tail<char>(a, a.length + 1), a.length + 1);
      } break;
      case kEndEvent:
        list->EndEvent();
        break;
      case kSetMarker: {
        const auto& a = As<Text>(data);
        list->SetMarker(kTextEventMetadata, Tail<char>(a, a.length + 1), a.length + 1);
      } break;
    }
  }
}

// Sorts the member list in place by destination offset alone, without regard to the resource. The
// sort is not stable, so callers cannot rely on the recorded order of two copies with equal
// offsets.
void DeferredCommandList::ExecuteFirstCopies(ID3D12GraphicsCommandList* list) {
  // The Direct3D 12 layer needs no barrier between copies to ascending places.
  std::ranges::sort(first_copies_, {}, &BufferCopy::dest_offset);
  for (const BufferCopy& copy : first_copies_)
    list->CopyBufferRegion(copy.dest, copy.dest_offset, copy.source, copy.source_offset, copy.size);
}

// Appends a header and room for the arguments, and returns where the arguments go. The caller must
// fill them before the next command is recorded, because growth can move the stream and leave the
// pointer dangling.
void* DeferredCommandList::WriteCommand(Command command, std::size_t argument_bytes) {
  const std::size_t start = stream_.size();
  // Rounds up to whole words: 12 bytes become (12 + 7) / 8 = 2 words, 8 bytes become 1, and 0
  // bytes stay 0.
  const auto words = static_cast<u32>((argument_bytes + sizeof(u64) - 1) / sizeof(u64));
  // The added words are zero, which gives the padding its value and WriteText its terminator.
  stream_.resize(start + 1 + words);
  new (&stream_[start]) RecordHeader{static_cast<u32>(command), words};
  return stream_.data() + start + 1;
}

// The type is deduced from the argument, so a change of a parameter's type also changes what
// Execute has to pass to As. It must be plain data: growth of the stream moves it as raw words,
// and no destructor is run.
template <typename Arguments>
void DeferredCommandList::Write(Command command, const Arguments& arguments) {
  new (WriteCommand(command, sizeof(Arguments))) Arguments(arguments);
}

template <typename Arguments, typename Element>
void DeferredCommandList::Write(Command command, const Arguments& arguments,
                                std::span<const Element> tail) {
  // The elements start right behind the structure, so its size must be a multiple of their
  // alignment. The check turns a misaligned layout into a build error.
  static_assert(sizeof(Arguments) % alignof(Element) == 0);
  auto* head =
      new (WriteCommand(command, sizeof(Arguments) + tail.size_bytes())) Arguments(arguments);
  // An empty tail copies nothing, and its pointer may then be null.
  std::ranges::copy(tail, reinterpret_cast<Element*>(head + 1));
}

// Needs no terminator in the source text. For "Draw" the record takes 4 + 4 + 1 = 9 bytes, rounded
// up to 2 words, and the byte after the copied characters is already zero.
void DeferredCommandList::WriteText(Command command, std::string_view text) {
  auto* head = new (WriteCommand(command, sizeof(Text) + text.size() + 1))
      Text{static_cast<u32>(text.size())};
  std::ranges::copy(text, reinterpret_cast<char*>(head + 1));
}

// With a zero count, rects may be null. Replay then passes a null array, which clears the whole
// view.
void DeferredCommandList::ClearDepthStencilView(D3D12_CPU_DESCRIPTOR_HANDLE view,
                                                D3D12_CLEAR_FLAGS flags, float depth, u8 stencil,
                                                u32 rect_count, const D3D12_RECT* rects) {
  Write(Command::kClearDepthStencilView, ClearDepthStencil{view, flags, depth, stencil, rect_count},
        std::span(rects, rect_count));
}

void DeferredCommandList::ClearRenderTargetView(D3D12_CPU_DESCRIPTOR_HANDLE view,
                                                const float color[4], u32 rect_count,
                                                const D3D12_RECT* rects) {
  // The color is copied by element, because a parameter declared as an array is just a pointer to
  // the caller's memory.
  Write(Command::kClearRenderTargetView,
        ClearRenderTarget{view, {color[0], color[1], color[2], color[3]}, rect_count},
        std::span(rects, rect_count));
}

void DeferredCommandList::ClearUnorderedAccessViewUint(D3D12_GPU_DESCRIPTOR_HANDLE gpu_view,
                                                       D3D12_CPU_DESCRIPTOR_HANDLE cpu_view,
                                                       ID3D12Resource* resource,
                                                       const u32 values[4], u32 rect_count,
                                                       const D3D12_RECT* rects) {
  Write(Command::kClearUnorderedAccessViewUint,
        ClearUnorderedAccess{
            gpu_view, cpu_view, resource, {values[0], values[1], values[2], values[3]}, rect_count},
        std::span(rects, rect_count));
}

// Keeps its place among the other recorded commands, unlike CopyBufferRegionFirst.
void DeferredCommandList::CopyBufferRegion(ID3D12Resource* dest, u64 dest_offset,
                                           ID3D12Resource* source, u64 source_offset, u64 size) {
  Write(Command::kCopyBufferRegion, BufferCopy{dest, dest_offset, source, source_offset, size});
}

// Queues a copy that runs ahead of the whole stream, whenever it is recorded. Barriers recorded
// here come later than it, so the resources must already be usable for the copy when replay
// starts.
void DeferredCommandList::CopyBufferRegionFirst(ID3D12Resource* dest, u64 dest_offset,
                                                ID3D12Resource* source, u64 source_offset,
                                                u64 size) {
  first_copies_.emplace_back(dest, dest_offset, source, source_offset, size);
}

void DeferredCommandList::CopyResource(ID3D12Resource* dest, ID3D12Resource* source) {
  Write(Command::kCopyResource, ResourceCopy{dest, source});
}

void DeferredCommandList::CopyTexture(const D3D12_TEXTURE_COPY_LOCATION& dest,
                                      const D3D12_TEXTURE_COPY_LOCATION& source) {
  Write(Command::kCopyTexture, TextureCopy{dest, source});
}

void DeferredCommandList::CopyTextureRegion(const D3D12_TEXTURE_COPY_LOCATION* dest, u32 x, u32 y,
                                            u32 z, const D3D12_TEXTURE_COPY_LOCATION* source,
                                            const D3D12_BOX* source_box) {
  // Both locations are read here and must not be null. The structures are copied, but the
  // resources they point to are not kept alive by the record.
  Write(Command::kCopyTextureRegion,
        TextureRegionCopy{*dest, x, y, z, *source, source_box ? *source_box : D3D12_BOX{},
                          source_box != nullptr});
}

void DeferredCommandList::Dispatch(u32 x, u32 y, u32 z) {
  Write(Command::kDispatch, GroupCounts{x, y, z});
}

void DeferredCommandList::DrawIndexedInstanced(u32 index_count, u32 instance_count, u32 start_index,
                                               i32 base_vertex, u32 start_instance) {
  Write(Command::kDrawIndexedInstanced,
        IndexedDraw{index_count, instance_count, start_index, base_vertex, start_instance});
}

void DeferredCommandList::DrawInstanced(u32 vertex_count, u32 instance_count, u32 start_vertex,
                                        u32 start_instance) {
  Write(Command::kDrawInstanced, Draw{vertex_count, instance_count, start_vertex, start_instance});
}

void DeferredCommandList::BeginQuery(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, u32 index) {
  Write(Command::kBeginQuery, Query{heap, type, index});
}

void DeferredCommandList::EndQuery(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, u32 index) {
  Write(Command::kEndQuery, Query{heap, type, index});
}

void DeferredCommandList::ResolveQueryData(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type,
                                           u32 start_index, u32 count, ID3D12Resource* dest,
                                           u64 dest_offset) {
  // The inner braces build the Query that describes the start of the range.
  Write(Command::kResolveQueryData,
        QueryResolve{{heap, type, start_index}, count, dest, dest_offset});
}

void DeferredCommandList::IASetIndexBuffer(const D3D12_INDEX_BUFFER_VIEW* view) {
  // The zeroed view has format 0, which is DXGI_FORMAT_UNKNOWN. A view passed with that format is
  // therefore replayed as null as well.
  Write(Command::kIASetIndexBuffer, view ? *view : D3D12_INDEX_BUFFER_VIEW{});
}

void DeferredCommandList::IASetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY topology) {
  Write(Command::kIASetPrimitiveTopology, topology);
}

void DeferredCommandList::IASetVertexBuffers(u32 start_slot, u32 count,
                                             const D3D12_VERTEX_BUFFER_VIEW* views) {
  Write(Command::kIASetVertexBuffers, VertexBuffers{start_slot, count}, std::span(views, count));
}

void DeferredCommandList::OMSetBlendFactor(const float factor[4]) {
  // The four values are read at once, so factor must not be null, although the Direct3D method
  // itself accepts null.
  Write(Command::kOMSetBlendFactor, BlendFactor{factor[0], factor[1], factor[2], factor[3]});
}

void DeferredCommandList::OMSetRenderTargets(u32 count,
                                             const D3D12_CPU_DESCRIPTOR_HANDLE* render_targets,
                                             bool single_handle_to_range,
                                             const D3D12_CPU_DESCRIPTOR_HANDLE* depth_stencil) {
  // Starts from zeros, so handles that are not supplied have a fixed value in the record.
  RenderTargets arguments{};
  // Limits the count to the 8 handles that the record can hold, which also makes it fit the u8
  // field.
  count = std::min<u32>(count, std::size(arguments.colors));
  arguments.count = static_cast<u8>(count);
  arguments.single_handle_to_range = single_handle_to_range;
  // When one handle stands for a contiguous range, the caller passes a single handle whatever the
  // count. For 4 targets one handle is read, while the recorded count stays 4. A count of zero
  // reads none.
  std::copy_n(render_targets, single_handle_to_range ? std::min(count, 1u) : count,
              arguments.colors);
  arguments.has_depth_stencil = depth_stencil != nullptr;
  if (depth_stencil) arguments.depth_stencil = *depth_stencil;
  Write(Command::kOMSetRenderTargets, arguments);
}

void DeferredCommandList::OMSetStencilRef(u32 reference) {
  Write(Command::kOMSetStencilRef, reference);
}

void DeferredCommandList::ResourceBarrier(u32 count, const D3D12_RESOURCE_BARRIER* barriers) {
  // The barriers are copied, so the caller's array can be reused at once. They stay one batch,
  // replayed by one call.
  Write(Command::kResourceBarrier, Barriers{count}, std::span(barriers, count));
}

void DeferredCommandList::RSSetScissorRect(const D3D12_RECT& rect) {
  Write(Command::kRSSetScissorRects, rect);
}

void DeferredCommandList::RSSetViewport(const D3D12_VIEWPORT& viewport) {
  Write(Command::kRSSetViewports, viewport);
}

// The count is in 32-bit values, not bytes. Three values take 12 bytes behind the 12-byte
// structure, which makes 3 words. The values are copied, so the source may change after the call.
void DeferredCommandList::SetComputeRoot32BitConstants(u32 parameter, u32 count, const void* values,
                                                       u32 offset) {
  Write(Command::kSetComputeRoot32BitConstants, RootConstants{parameter, count, offset},
        std::span(static_cast<const u32*>(values), count));
}

void DeferredCommandList::SetComputeRootDescriptorTable(u32 parameter,
                                                        D3D12_GPU_DESCRIPTOR_HANDLE table) {
  // The handle points into a descriptor heap, which must be the one bound by SetDescriptorHeaps
  // when this is replayed.
  Write(Command::kSetComputeRootDescriptorTable, RootTable{parameter, table});
}

// Changing the root signature makes Direct3D forget the compute root arguments, so it has to be
// recorded before them. The graphics side has its own signature and arguments.
void DeferredCommandList::SetComputeRootSignature(ID3D12RootSignature* root_signature) {
  Write(Command::kSetComputeRootSignature, root_signature);
}

void DeferredCommandList::SetComputeRootConstantBufferView(u32 parameter,
                                                           D3D12_GPU_VIRTUAL_ADDRESS address) {
  // Just the address is stored. The memory behind it must keep its content until the GPU has run
  // the replayed list, not merely until Execute returns.
  Write(Command::kSetComputeRootConstantBufferView, RootView{parameter, address});
}

void DeferredCommandList::SetComputeRootShaderResourceView(u32 parameter,
                                                           D3D12_GPU_VIRTUAL_ADDRESS address) {
  Write(Command::kSetComputeRootShaderResourceView, RootView{parameter, address});
}

void DeferredCommandList::SetComputeRootUnorderedAccessView(u32 parameter,
                                                            D3D12_GPU_VIRTUAL_ADDRESS address) {
  Write(Command::kSetComputeRootUnorderedAccessView, RootView{parameter, address});
}

void DeferredCommandList::SetGraphicsRoot32BitConstants(u32 parameter, u32 count,
                                                        const void* values, u32 offset) {
  Write(Command::kSetGraphicsRoot32BitConstants, RootConstants{parameter, count, offset},
        std::span(static_cast<const u32*>(values), count));
}

void DeferredCommandList::SetGraphicsRootDescriptorTable(u32 parameter,
                                                         D3D12_GPU_DESCRIPTOR_HANDLE table) {
  Write(Command::kSetGraphicsRootDescriptorTable, RootTable{parameter, table});
}

void DeferredCommandList::SetGraphicsRootSignature(ID3D12RootSignature* root_signature) {
  Write(Command::kSetGraphicsRootSignature, root_signature);
}

void DeferredCommandList::SetGraphicsRootConstantBufferView(u32 parameter,
                                                            D3D12_GPU_VIRTUAL_ADDRESS address) {
  Write(Command::kSetGraphicsRootConstantBufferView, RootView{parameter, address});
}

void DeferredCommandList::SetGraphicsRootShaderResourceView(u32 parameter,
                                                            D3D12_GPU_VIRTUAL_ADDRESS address) {
  Write(Command::kSetGraphicsRootShaderResourceView, RootView{parameter, address});
}

void DeferredCommandList::SetGraphicsRootUnorderedAccessView(u32 parameter,
                                                             D3D12_GPU_VIRTUAL_ADDRESS address) {
  Write(Command::kSetGraphicsRootUnorderedAccessView, RootView{parameter, address});
}

// Replaces both bindings at once: a null argument does not keep the earlier heap of that kind.
// Record it before the descriptor tables that point into the heaps.
void DeferredCommandList::SetDescriptorHeaps(ID3D12DescriptorHeap* views,
                                             ID3D12DescriptorHeap* samplers) {
  Write(Command::kSetDescriptorHeaps, DescriptorHeaps{views, samplers});
}

// Stores the pipeline itself, for one that exists already. Null is allowed and makes the draws and
// dispatches up to the next pipeline record be skipped.
void DeferredCommandList::SetPipelineState(ID3D12PipelineState* pipeline) {
  Write(Command::kSetPipelineState, pipeline);
}

// Stores the address of the slot, not its value, so recording can go on before the pipeline
// exists. The slot must stay at that address until replay.
void DeferredCommandList::SetPipelineStateHandle(const PipelineSlot* slot) {
  Write(Command::kSetPipelineStateHandle, slot);
}

void DeferredCommandList::SetSamplePositions(u32 samples_per_pixel, u32 pixel_count,
                                             const D3D12_SAMPLE_POSITION* positions) {
  // The count of the span is the same product that Execute uses to find out whether there is an
  // array.
  Write(Command::kSetSamplePositions, SamplePositions{samples_per_pixel, pixel_count},
        std::span(positions, samples_per_pixel * pixel_count));
}

// The characters are copied into the stream, so the view may refer to a temporary string. Each
// event should be closed by an EndEvent.
void DeferredCommandList::BeginEvent(std::string_view text) {
  WriteText(Command::kBeginEvent, text);
}

// The record is a header alone, so the returned pointer is not used; it points just past the end
// of the stream.
void DeferredCommandList::EndEvent() { WriteCommand(Command::kEndEvent, 0); }

void DeferredCommandList::SetMarker(std::string_view text) { WriteText(Command::kSetMarker, text); }

}  // namespace qel::graphics::d3d12
