/*
 * Owns the state of the guest's kernel: the process and object type records in guest memory, the
 * loaded modules, the object table and the managers built on them. The constructor lays out the
 * guest records with defaults, and setting the executable module later fills in what the title's
 * headers say. Launching a module sets it as the executable and creates its main thread. Save and
 * Restore walk the same stream layout, so a change to one needs the same change in the other.
 */
#include <qel/logging.h>
#include <qel/platform/debug.h>
#include <qel/runtime.h>
#include <qel/status.h>
#include <qel/stream/byte_stream.h>
#include <qel/system/achievement_manager.h>
#include <qel/system/export_resolver.h>
#include <qel/system/function_dispatcher.h>
#include <qel/system/kernel_module.h>
#include <qel/system/kernel_state.h>
#include <qel/system/module.h>
#include <qel/system/native_list.h>
#include <qel/system/user_module.h>
#include <qel/system/xam/app_manager.h>
#include <qel/system/xam/content_manager.h>
#include <qel/system/xam/user_profile.h>
#include <qel/system/xevent.h>
#include <qel/system/xmemory.h>
#include <qel/system/xnotifylistener.h>
#include <qel/system/xthread.h>

#include <algorithm>
#include <cstring>
#include <filesystem>

#include "system/kernel_state/tls_slots.h"
#include "system/threads/guest_list.h"

namespace qel::system {
namespace {

using runtime::xex2_header_keys;

constexpr u32 kSavedStateTag = 0x4B524E4C;

constexpr u32 kDefaultStackSize = 0x4000;
constexpr u32 kStackSizeUnit = 0x1000;

// Variables of the guest's kernel that describe the title.
constexpr u16 kXexExecutableModuleHandle = 0x193;
constexpr u16 kExLoadedImageName = 0x1AF;
constexpr std::size_t kMaximumImageName = 255;

enum ProcessType : u8 { kIdleProcess, kTitleProcess, kSystemProcess };

// Set by the constructor and cleared at the end of the destructor, so a new state can be made only
// after the old one is gone. It stays valid while the destructor's steps run.
KernelState* shared_kernel_state = nullptr;

std::filesystem::path MakeAbsolute(const std::filesystem::path& path) {
  // An empty root is passed on as empty and not handed to std::filesystem::absolute.
  return path.empty() ? path : std::filesystem::absolute(path);
}

}  // namespace

KernelState* kernel_state() { return shared_kernel_state; }

KernelState* KernelState::shared() { return shared_kernel_state; }

KernelState::KernelState(Runtime* emulator)
    : emulator_(emulator),
      memory_(emulator->memory()),
      dispatcher_(emulator->function_dispatcher()),
      file_system_(emulator->file_system()),
      app_manager_(std::make_unique<xam::AppManager>()),
      content_manager_(
          std::make_unique<xam::ContentManager>(this, MakeAbsolute(emulator->user_data_root()))),
      user_profile_(std::make_unique<xam::UserProfile>()),
      achievements_(std::make_unique<AchievementManager>()),
      dpc_list_(std::make_unique<util::NativeList>(memory_)) {
  user_profile_->set_kernel_state(this);
  if (shared_kernel_state) {
    QEL_LOG_ERROR(log::sys, "KernelState constructed but shared_kernel_state_ already set");
    FatalError("Double initialization of KernelState");
  }
  shared_kernel_state = this;
  InitializeGuestGlobals();
}

// The order matters. Unloading a user module goes through the dispatcher and the kernel modules,
// so the user modules go first. The guest globals are freed after the object table is reset.
KernelState::~KernelState() {
  app_manager_.reset();
  // Stopped before the queue is cleared, so that the thread is not working on the queue at that
  // moment.
  StopDispatchThread();
  dispatch_queue_.clear();  // it may hold objects
  while (!user_modules_.empty()) {
    // A copy of the reference, because UnloadUserModule removes the entry from the list. That
    // removal is also what ends the loop. Entry points are not run here.
    const object_ref<UserModule> module = user_modules_.back();
    UnloadUserModule(module, false);
  }
  executable_module_.reset();
  kernel_modules_.clear();
  if (!module_libraries_.empty()) {
    QEL_LOG_ERROR(log::sys, "~KernelState: {} recompiled libraries still loaded after module sweep",
                  module_libraries_.size());
  }
  notify_listeners_.clear();
  content_manager_.reset();  // before the files that the guest left open are closed
  object_table_.Reset();
  DestroyFibers();
  dpc_list_.reset();
  memory_->SystemHeapFree(guest_globals_);
  shared_kernel_state = nullptr;
}

X_KERNEL_GLOBALS* KernelState::guest_globals() const {
  return memory_->TranslateVirtual<X_KERNEL_GLOBALS*>(guest_globals_);
}

// Gives a guest address, while guest_globals() gives a host pointer into the same block.
u32 KernelState::GetTitleProcess() const {
  return guest_globals_ + u32{offsetof(X_KERNEL_GLOBALS, title_process)};
}

u32 KernelState::GetSystemProcess() const {
  return guest_globals_ + u32{offsetof(X_KERNEL_GLOBALS, system_process)};
}

u32 KernelState::process_type() const { return guest_globals()->title_process.process_type; }

// Changes the title process in guest memory. The field is one byte, so higher bits of `type` are
// dropped.
void KernelState::set_process_type(u32 type) {
  guest_globals()->title_process.process_type = static_cast<u8>(type);
}

// Allocates the block first, since the process getters and guest_globals() work from its address.
void KernelState::InitializeGuestGlobals() {
  guest_globals_ = memory_->SystemHeapAlloc(sizeof(X_KERNEL_GLOBALS));
  X_KERNEL_GLOBALS* globals = guest_globals();
  constexpr const char* kTags[] = {"Thrd", "Evnt", "Muta", "Sema", "Timr",
                                   "IoCp", "IoDv", "IoFl", "ObDr", "ObSl"};
  // The pointer walks from the thread type through the types behind it, so the records must lie
  // next to each other in the order of kTags. The tags are copied without a terminating null.
  X_OBJECT_TYPE* type = &globals->thread_type;
  for (const char* tag : kTags) std::memcpy(type++->tag, tag, sizeof(type->tag));

  globals->default_object.type = 1;
  globals->default_object.signal_state = 1;
  // GuestList works on guest addresses, so the host pointer has to be translated back.
  GuestList(memory_, memory_->HostToGuestVirtual(&globals->default_object.wait_list)).Initialize();

  InitializeProcess(memory_->HostToGuestVirtual(&globals->idle_process), kIdleProcess, 0, 0, 0);
  globals->idle_process.quantum = 127;
  InitializeProcess(GetSystemProcess(), kSystemProcess, 2, 5, 9);
  // The title process gets its TLS values only when DescribeTitleProcess runs. Until then it keeps
  // the 128 bytes from InitializeProcess.
  SetProcessTLSVars(&globals->system_process, 0, 0);
  InitializeProcess(GetTitleProcess(), kTitleProcess, 0, 0, 0);
  globals->unknown_254.type = 1;
  globals->unknown_254.signal_state = 1;
}

// Gives a process empty lists and default sizes. For the title, DescribeTitleProcess later
// replaces the first three bytes of unknown_18 and the TLS values, and the stack size if the
// module names one.
void KernelState::InitializeProcess(u32 address, u8 type, u8 a, u8 b, u8 c) {
  auto* process = memory_->TranslateVirtual<X_KPROCESS*>(address);
  GuestList(memory_, address + u32{offsetof(X_KPROCESS, thread_list)}).Initialize();
  GuestList(memory_, address + u32{offsetof(X_KPROCESS, unknown_54)}).Initialize();
  process->quantum = 60;
  process->unknown_18[0] = a;
  process->unknown_18[1] = b;
  process->unknown_18[2] = c;
  process->unknown_18[3] = 6;
  process->default_stack_size = kDefaultStackSize;
  process->tls_slot_bytes = 128;
  process->process_type = type;
}

// Writes the size of the slot area and a bitmap with one set bit for each free slot.
// TlsProcessSlots decides how many slots a request yields.
void KernelState::SetProcessTLSVars(X_KPROCESS* process, u32 slot_count, u32 raw_data_address) {
  const u32 slots = TlsProcessSlots(slot_count);
  // Four bytes a slot, rounded up to 16: 5 slots take 20 bytes and get 32.
  process->tls_slot_bytes = static_cast<u16>((slots * 4 + 12) / 16 * 16);
  process->tls_raw_data_address = raw_data_address;
  u32 left = slots;
  for (be_u32& word : process->free_tls_slots) {
    const u32 count = std::min(left, 32u);
    // Bits are set from the top: 40 slots give 0xFFFFFFFF, then 0xFF000000, then zeros. The case
    // of 0 is apart because shifting a 32-bit value by 32 is undefined.
    word = count == 0 ? 0 : 0xFFFFFFFF << (32 - count);
    left -= count;
  }
}

object_ref<UserModule> KernelState::GetExecutableModule() const { return executable_module_; }

// Setting the same module again does nothing, so the dispatch thread is not started twice for it.
// Null only clears the reference and skips all the steps for a title.
void KernelState::SetExecutableModule(object_ref<UserModule> module) {
  if (module == executable_module_) return;
  executable_module_ = std::move(module);
  if (!executable_module_) return;
  DescribeTitleProcess();
  PublishExecutableModule();
  // The audio and GPU threads are older than the title, and run its callbacks.
  for (const object_ref<XThread>& thread : object_table_.GetObjectsByType<XThread>()) {
    thread->RenewThreadLocalStorage();
  }
  StartDispatchThread();
  LoadAchievementsData();
  if (!emulator_->tool_mode()) content_manager_->RecoverInstallations();
}

// Replaces the defaults of InitializeProcess with values from the executable's headers. It needs
// executable_module_ to be set.
void KernelState::DescribeTitleProcess() {
  X_KPROCESS* process = &guest_globals()->title_process;
  process->unknown_18[0] = 10;
  process->unknown_18[1] = 13;
  process->unknown_18[2] = 17;

  u32 stack_size = 0;
  executable_module_->GetOptHeader(xex2_header_keys::kDefaultStackSize, &stack_size);
  if (stack_size) {
    // Rounds up to whole units, then applies the default as a minimum: 0x4001 becomes 0x5000,
    // while 0x1800 becomes 0x2000 and ends as 0x4000.
    const u32 rounded = (stack_size + kStackSizeUnit - 1) / kStackSizeUnit * kStackSizeUnit;
    process->default_stack_size = std::max(rounded, kDefaultStackSize);
  }

  runtime::xex2_opt_tls_info* tls = nullptr;
  executable_module_->GetOptHeader(xex2_header_keys::kTlsInfo, &tls);
  if (tls) {
    process->tls_data_size = tls->data_size;
    process->tls_raw_data_size = tls->raw_data_size;
  }
  // Also done without TLS information, with zeros, so that the slot size and the bitmap still
  // agree.
  SetProcessTLSVars(process, tls ? u32{tls->slot_count} : 0, tls ? u32{tls->raw_data_address} : 0);
}

void KernelState::PublishExecutableModule() {
  // Returns null when the export is unknown or has no address, and the caller then leaves that
  // variable alone.
  const auto find_variable = [this](u16 ordinal) -> u8* {
    const runtime::Export* variable =
        emulator_->export_resolver()->GetExportByOrdinal("xboxkrnl.exe", ordinal);
    return variable && variable->value
               ? memory_->TranslateVirtual(static_cast<u32>(variable->value))
               : nullptr;
  };
  if (u8* handle = find_variable(kXexExecutableModuleHandle)) {
    // Guest memory is big-endian, so the handle is swapped as it is stored.
    memory::store_and_swap<u32>(handle, executable_module_->hmodule_ptr());
  }
  if (u8* name = find_variable(kExLoadedImageName)) {
    const std::string& path = executable_module_->path();
    // copy() returns the number of characters copied, and the null goes right behind them. A path
    // of 300 characters is cut to 255 and ends at index 255, so the variable needs 256 bytes.
    name[path.copy(reinterpret_cast<char*>(name), kMaximumImageName)] = 0;
  }
}

// Makes the module the title and returns its main thread still suspended, so the caller can finish
// its own set-up before calling Resume(). Null means that the module is not executable or the
// thread could not be created. In the second case the module stays set as the executable.
object_ref<XThread> KernelState::PrepareModuleLaunch(object_ref<UserModule> module) {
  if (!module->module() || !module->module()->is_executable()) return nullptr;
  SetExecutableModule(module);
  QEL_LOG_DEBUG(log::sys, "KernelState: Preparing module launch...");
  auto thread =
      make_object<XThread>(this, module->stack_size(), 0, module->entry_point(), 0,
                           XThread::kCreateSuspended | XThread::kOnFirstProcessor, true, true);
  thread->set_name("Main XThread");
  const X_STATUS status = thread->Create();
  if (status::Failed(status)) {
    QEL_LOG_ERROR(log::sys, "Could not create launch thread: {:08X}", status);
    thread->ReleaseHandle();
    return nullptr;
  }
  return thread;
}

object_ref<XThread> KernelState::LaunchModule(object_ref<UserModule> module) {
  object_ref<XThread> thread = PrepareModuleLaunch(std::move(module));
  if (thread) thread->Resume();
  return thread;
}

// Writes the tag, the object table, an empty list, the threads and then the other objects. Objects
// that refuse to be saved are left out and do not make it fail.
bool KernelState::Save(stream::ByteStream* stream) {
  QEL_LOG_DEBUG(log::sys, "Serializing the kernel...");
  stream->Write(kSavedStateTag);
  object_table_.Save(stream);
  stream->Write(u32{0});  // a list that nothing fills

  SaveObjects(stream, true);
  SaveObjects(stream, false);
  return true;
}

// Writes the number of objects that could be saved, then the objects. Except for threads, each is
// preceded by its type.
void KernelState::SaveObjects(stream::ByteStream* stream, bool threads) {
  std::vector<object_ref<XObject>> objects = object_table_.GetAllObjects();
  std::erase_if(objects, [=](const object_ref<XObject>& object) {
    // Host objects are left out of both passes. Of the rest, each pass keeps its own kind.
    return object->is_host_object() || (object->type() == XObject::Type::kThread) != threads;
  });
  QEL_LOG_DEBUG(log::sys, "Serializing {} {}...", objects.size(), threads ? "threads" : "objects");
  const std::size_t count_offset = stream->offset();
  // Holds the place of the count, which is known only after the objects have been tried.
  stream->Write(u32{0});
  u32 count = 0;
  for (const object_ref<XObject>& object : objects) {
    const std::size_t begin = stream->offset();
    if (!threads) stream->Write(object->type());
    if (object->Save(stream)) {
      ++count;
      continue;
    }
    if (threads) {
      QEL_LOG_DEBUG(log::sys, "Failed to save thread \"{}\"",
                    static_cast<const XThread*>(object.get())->name());
    } else {
      QEL_LOG_DEBUG(log::sys, "Did not save object of type {}", static_cast<u32>(object->type()));
    }
    // Goes back to where the object began, type included, so the next one overwrites what was
    // written of it.
    stream->set_offset(begin);
  }
  // After a failed last object this is the rewound position, so its bytes lie behind the end and
  // are not counted.
  const std::size_t end = stream->offset();
  stream->set_offset(count_offset);
  stream->Write(count);
  stream->set_offset(end);
}

// Reads what Save wrote, in the same order, and stops at the first part that fails. The object
// table comes before the objects.
bool KernelState::Restore(stream::ByteStream* stream) {
  if (stream->Read<u32>() != kSavedStateTag) return false;
  if (!object_table_.Restore(stream)) return false;
  // Skips the list by its length, 8 bytes an entry. Save writes a length of 0, so nothing is
  // skipped for its streams.
  stream->Advance(std::size_t{stream->Read<u32>()} * 8);
  const u32 thread_count = stream->Read<u32>();
  QEL_LOG_DEBUG(log::sys, "Loading {} threads...", thread_count);
  for (u32 i = 0; i < thread_count; ++i) {
    // The type is given here because SaveObjects writes none for threads.
    if (!XObject::Restore(this, XObject::Type::kThread, stream)) return false;
  }
  const u32 object_count = stream->Read<u32>();
  QEL_LOG_DEBUG(log::sys, "Loading {} objects...", object_count);
  for (u32 i = 0; i < object_count; ++i) {
    const auto type = stream->Read<XObject::Type>();
    if (!XObject::Restore(this, type, stream)) return false;
  }
  return true;
}

}  // namespace qel::system
