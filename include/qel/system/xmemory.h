#pragma once

#include <qel/memory/layout.h>
#include <qel/memory/pages.h>
#include <qel/ppc/memory.h>
#include <qel/system/heap.h>
#include <qel/types.h>

#include <atomic>
#include <cstddef>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <utility>
#include <vector>

struct PPCContext;
using PPCFunc = void(PPCContext& ctx, u8* base);

namespace qel::runtime {
class MMIOHandler;
struct MMIORange;
}  // namespace qel::runtime

namespace qel::stream {
class ByteStream;
}  // namespace qel::stream

namespace qel::memory {

enum SystemHeapFlag : u32 {
  kSystemHeapVirtual = 1 << 0,
  kSystemHeapPhysical = 1 << 1,
};

// The physical range that the callee no longer needs watched, as start and length; it is ignored
// when `exact_range` is set.
using PhysicalMemoryInvalidationCallback = std::pair<u32, u32> (*)(void* context,
                                                                   u32 physical_address_start,
                                                                   u32 length, bool exact_range);

// The console's 32-bit address space. Guest address a is at virtual_membase() + a. The 512 MB of
// physical memory follow 4 GB above, and are also mapped in the windows from 0xA0000000 up.
//
// The layout is fixed once Initialize has returned, so look-ups and translations need no lock. The
// global critical region guards the invalidation callbacks; each heap has its own lock.
class Memory {
 public:
  // The host's page size. Heaps with smaller pages share host pages.
  explicit Memory(u32 system_page_size = u32(qel::memory::page_size()));
  ~Memory();
  Memory(const Memory&) = delete;
  Memory& operator=(const Memory&) = delete;

  // Called once. False when the host cannot hold the address space or another Memory is in use.
  [[nodiscard]] bool Initialize();
  // Forgets the allocations of every heap but the windows.
  void Reset();

  u8* virtual_membase() const { return virtual_membase_; }
  u8* physical_membase() const { return physical_membase_; }
  u32 system_page_size() const { return system_page_size_; }

  template <typename T = u8*>
  T TranslateVirtual(u32 guest_address) const {
    return GuestPtr<T>(virtual_membase_, guest_address);
  }
  template <typename T = u8*>
  T TranslatePhysical(u32 physical_address) const {
    return reinterpret_cast<T>(physical_membase_ + physical_address % kPhysicalMemorySize);
  }
  u32 HostToGuestVirtual(const void* host_address) const;
  // 0xFFFFFFFF for addresses outside the windows on physical memory.
  u32 GetPhysicalAddress(u32 address) const;

  // Null for addresses outside all heaps: 0x7F000000 to 0x7FFFFFFF and from 0xFFD00000 up.
  BaseHeap* LookupHeap(u32 address);
  const BaseHeap* LookupHeap(u32 address) const;
  BaseHeap* LookupHeapByType(bool physical, u32 page_size);
  VirtualHeap* GetPhysicalHeap() { return &physical_; }

  // The ranges must be committed; Copy's must not overlap.
  void Zero(u32 address, u32 size);
  void Fill(u32 address, u32 size, u8 value);
  void Copy(u32 destination, u32 source, u32 size);
  // The first aligned place in [start, end) where the words, in guest byte order, follow one
  // another; or 0.
  u32 SearchAligned(u32 start, u32 end, const u32* values, std::size_t value_count);

  // Zeroed memory for the runtime's own records that the guest sees. 0 when there is none left.
  [[nodiscard]] u32 SystemHeapAlloc(u32 size, u32 alignment = 32,
                                    u32 system_heap_flags = kSystemHeapVirtual);
  void SystemHeapFree(u32 address, u32* out_region_size = nullptr);

  // Adds the heaps' numbers to what the outputs hold.
  void GetHeapsPageStatsSummary(const BaseHeap* const* heaps, std::size_t heap_count,
                                u32& unreserved_pages, u32& reserved_pages, u32& used_pages,
                                u32& reserved_bytes) const;
  // Writes the maps of all heaps to the log, or line by line to `write_line`.
  void DumpMap(MapLineWriter write_line = nullptr) const;

  bool Save(stream::ByteStream* stream);
  bool Restore(stream::ByteStream* stream);

  // Gives a device the addresses a with (a & mask) == virtual_address. See runtime::MMIORange.
  bool AddVirtualMappedRange(u32 virtual_address, u32 mask, u32 size, void* context,
                             u32 (*read)(void*, void*, u32), void (*write)(void*, void*, u32, u32));
  runtime::MMIORange* LookupVirtualMappedRange(u32 virtual_address);
  runtime::MMIOHandler* mmio_handler() { return mmio_handler_.get(); }

  // Callbacks run on the writing thread with the global critical region held; they must not wait
  // for a thread that needs it, nor register or unregister callbacks. The handle unregisters.
  void* RegisterPhysicalMemoryInvalidationCallback(PhysicalMemoryInvalidationCallback callback,
                                                   void* callback_context);
  void UnregisterPhysicalMemoryInvalidationCallback(void* callback_handle);
  // Watches the range in every window until the next write to it.
  void EnablePhysicalMemoryAccessCallbacks(u32 physical_address, u32 length,
                                           bool enable_invalidation_notifications,
                                           bool enable_data_providers);
  // Reports a write that bypasses the watches. Takes over the locked global critical region and
  // releases it.
  bool TriggerPhysicalMemoryCallbacks(std::unique_lock<std::recursive_mutex> global_lock,
                                      u32 virtual_address, u32 length, bool is_write,
                                      bool unwatch_exact_range, bool unprotect = true);

  // Reserves memory for an image, or for the function table behind one. False when it is taken,
  // also by an image at the other address of the same memory: 0x90000000 shows what is at
  // 0x80000000.
  [[nodiscard]] bool ReserveForImage(u32 address, u32 size);

  // The dispatch table of generated code, placed after each module's image.
  [[nodiscard]] bool InitializeFunctionTable(u32 code_base, u32 code_size, u32 image_base,
                                             u32 image_size);
  bool DestroyFunctionTable(u32 code_base);
  bool SetFunction(u32 guest_address, PPCFunc* function);
  // Null if no table has a function there. Takes no lock.
  PPCFunc* GetFunction(u32 guest_address) const;
  bool HasAnyFunctionTable();

 private:
  friend class PhysicalHeap;

  // Read without a lock, so it stays when its module is unloaded, for the next one with that
  // layout.
  struct FunctionTable {
    const u32 address;
    const u32 code_base;
    const u32 code_size;
    const FunctionTable* const next;
    std::atomic<bool> in_use;
  };

  struct InvalidationCallback {
    PhysicalMemoryInvalidationCallback callback;
    void* context;
  };

  struct UnneededRange {
    u32 first;
    u32 last;
  };

  std::optional<std::atomic_ref<PPCFunc*>> FindFunctionSlot(u32 guest_address) const;

  // Null for addresses outside the windows on physical memory.
  const PhysicalHeap* LookupWindow(u32 address) const;
  PhysicalHeap* LookupWindow(u32 address);
  // Notifies all callbacks of a write to physical memory. Returns the range that none of them needs
  // watched any more, which is valid only when `exact` is false.
  UnneededRange CallInvalidationCallbacks(PhysicalRange written, bool exact);
  // For when the host refuses to protect more pages: the program needs mappings for other things
  // too, and a watch that is not there must not look like memory that nobody writes.
  void GiveUpWatches();

  bool MapViews(u8* base);
  void UnmapViews();
  void InitializeHeaps();
  [[nodiscard]] bool AllocateConsoleMemory();

  bool IsFreeForImage(u32 address, u32 size) const;

  static u32 HostToGuestVirtualThunk(const void* context, const void* host_address);
  static bool AccessViolationCallbackThunk(std::unique_lock<std::recursive_mutex> global_lock,
                                           void* context, void* host_address, bool is_write);
  bool AccessViolationCallback(std::unique_lock<std::recursive_mutex> global_lock,
                               void* host_address, bool is_write);

  const u32 system_page_size_;
  u8* virtual_membase_ = nullptr;
  u8* physical_membase_ = nullptr;

  // Taken inside the function dispatcher's lock.
  std::mutex function_table_mutex_;
  std::deque<FunctionTable> function_tables_;
  std::atomic<const FunctionTable*> newest_function_table_ = nullptr;

  FileMappingHandle section_ = kInvalidFileMapping;
  std::vector<void*> views_;
  std::unique_ptr<runtime::MMIOHandler> mmio_handler_;

  VirtualHeap v00000000_;
  VirtualHeap v40000000_;
  VirtualHeap v80000000_;
  VirtualHeap v90000000_;
  VirtualHeap physical_;
  PhysicalHeap vA0000000_;
  PhysicalHeap vC0000000_;
  PhysicalHeap vE0000000_;

  std::vector<std::unique_ptr<InvalidationCallback>> invalidation_callbacks_;
};

// Dumps the heap maps of the Memory in use, for a crash report. Does nothing while a dump is
// running.
void CrashDump();

}  // namespace qel::memory
