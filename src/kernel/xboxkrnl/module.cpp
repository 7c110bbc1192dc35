/*
 * Builds the block of guest memory that holds the kernel's exported variables, fills it, and maps
 * export ordinals to guest addresses so that guest code can read the values directly. The
 * constructor does this once, with Publish as the step that it shares with both Register methods.
 * The object types go through Publish too, but their records lie in the kernel state's globals,
 * not in this block. Afterwards only UpdateTimeStamps writes to the block here, driven by a timer.
 */
#include "kernel/xboxkrnl/module.h"

#include <qel/chrono/clock.h>
#include <qel/kernel/export_tables.h>
#include <qel/runtime.h>
#include <qel/system/export_resolver.h>
#include <qel/system/guest_records.h>
#include <qel/system/kernel_state.h>
#include <qel/system/xmemory.h>

#include <chrono>
#include <cstddef>
#include <cstring>

namespace qel::kernel::xboxkrnl {
namespace {

namespace ordinal {
enum : u16 {
// Turns each row of the table into an enumerator whose value is the export's ordinal; kind and
// state are dropped. The macro must exist before the include.
#define QEL_EXPORT_ROW(ordinal, kind, name, state) name = ordinal,
#include "kernel/xboxkrnl/exports.inc"
#undef QEL_EXPORT_ROW
};
}  // namespace ordinal

struct Version {
  be_u16 major;
  be_u16 minor;
  be_u16 build;
  be_u16 fix;
};

// The last one of the console.
constexpr Version kVersion = {2, 0, 17559, 0};

}  // namespace

// Guest code reads these without asking anybody.
struct Variables {
  // The guest gets one address for this whole group, so the order and sizes of the fields are
  // fixed: they lie at offsets 0, 8 and 16.
  struct {
    be_u64 interrupt_time;  // since the start, in 100 ns
    be_u64 system_time;
    be_u32 tick_count;  // since the start, in ms
  } time_stamps;
  be_u32 game_region;
  be_u32 debug_monitor_data;
  be_u32 debug_monitor_service;
  be_u32 bug_check_data[5];
  struct {
    be_u32 flags;
    u8 processor_count;
    u8 unknown[11];
  } hardware;
  Version base_version;
  Version version;
  be_u32 executable_module;
  be_u32 global_device;
  be_u32 global_xam_device;
  be_u32 gpu_clock_mhz;
  system::X_RTL_CRITICAL_SECTION calibration_lock;
  char image_name[256];
  char command_line[1024];
};

XboxkrnlModule::XboxkrnlModule(system::KernelState* kernel_state)
    : KernelModule(kernel_state, "pl:\\xboxkrnl.exe"),
      variables_(
          memory()->TranslateVirtual<Variables*>(memory()->SystemHeapAlloc(sizeof(Variables)))) {
  RegisterExportTable(export_resolver_);
  constexpr u32 kAllRegions = 0xFFFFFFFF;
  constexpr u32 kHasHardDisk = 0x20;
  // With all bits set, a test for any single region's bit succeeds.
  variables_->game_region = kAllRegions;
  variables_->hardware.flags = kHasHardDisk;
  variables_->hardware.processor_count = 6;
  variables_->base_version = variables_->version = kVersion;
  std::strcpy(variables_->command_line, "\"default.xex\"");

  Publish(ordinal::KeTimeStampBundle, &variables_->time_stamps);
  Publish(ordinal::ExConsoleGameRegion, &variables_->game_region);
  Publish(ordinal::KeDebugMonitorData, &variables_->debug_monitor_data);
  Publish(ordinal::ExDebugMonitorService, &variables_->debug_monitor_service);
  Publish(ordinal::KiBugCheckData, &variables_->bug_check_data);
  Publish(ordinal::XboxHardwareInfo, &variables_->hardware);
  Publish(ordinal::XboxKrnlBaseVersion, &variables_->base_version);
  Publish(ordinal::XboxKrnlVersion, &variables_->version);
  Publish(ordinal::XexExecutableModuleHandle, &variables_->executable_module);
  Publish(ordinal::ExLoadedImageName, variables_->image_name);
  Publish(ordinal::ExLoadedCommandLine, variables_->command_line);
  RegisterObjectTypes();
  RegisterVideoExports();

  // Fills the stamps before any timer runs. In tool mode this is the constructor's only update, as
  // no timer follows.
  UpdateTimeStamps();
  if (!kernel_state->emulator()->tool_mode()) {
    time_stamp_timer_ = thread::HighResolutionTimer::CreateRepeating(
        std::chrono::milliseconds(1), [this] { UpdateTimeStamps(); });
  }
}

XboxkrnlModule::~XboxkrnlModule() {
  // The timer's callback writes through variables_, so the timer must go before the memory. Left
  // to the member's own destructor, it would go only after this body had freed the block.
  time_stamp_timer_.reset();
  memory()->SystemHeapFree(memory()->HostToGuestVirtual(variables_));
}

// Takes a host pointer and maps the ordinal to the matching guest address, so the variable must
// lie in guest memory.
void XboxkrnlModule::Publish(u16 ordinal, const void* variable) {
  export_resolver_->SetVariableMapping(name(), ordinal, memory()->HostToGuestVirtual(variable));
}

void XboxkrnlModule::RegisterObjectTypes() {
  // The addresses published from here are the ones that IsOfType in objects.cpp compares a guest's
  // type argument with.
  const auto* globals = memory()->TranslateVirtual<const system::X_KERNEL_GLOBALS*>(
      kernel_state()->GetKernelGuestGlobals());
  Publish(ordinal::ExThreadObjectType, &globals->thread_type);
  Publish(ordinal::ExEventObjectType, &globals->event_type);
  Publish(ordinal::ExMutantObjectType, &globals->mutant_type);
  Publish(ordinal::ExSemaphoreObjectType, &globals->semaphore_type);
  Publish(ordinal::ExTimerObjectType, &globals->timer_type);
  Publish(ordinal::IoCompletionObjectType, &globals->io_completion_type);
  Publish(ordinal::IoDeviceObjectType, &globals->io_device_type);
  Publish(ordinal::IoFileObjectType, &globals->io_file_type);
  Publish(ordinal::ObDirectoryObjectType, &globals->directory_type);
  Publish(ordinal::ObSymbolicLinkObjectType, &globals->symbolic_link_type);
}

void XboxkrnlModule::RegisterVideoExports() {
  variables_->gpu_clock_mhz = 500;
  variables_->calibration_lock.event.type = 1;
  // This is -1 as a signed number, the count of a critical section that nobody has entered.
  variables_->calibration_lock.lock_count = 0xFFFFFFFF;
  Publish(ordinal::VdGlobalDevice, &variables_->global_device);
  Publish(ordinal::VdGlobalXamDevice, &variables_->global_xam_device);
  Publish(ordinal::VdGpuClockInMHz, &variables_->gpu_clock_mhz);
  Publish(ordinal::VdHSIOCalibrationLock, &variables_->calibration_lock);
}

void XboxkrnlModule::UpdateTimeStamps() {
  using chrono::Clock;
  constexpr u64 kGuestTicksPerUnit = 5;
  // Five ticks make 100 ns, so 50,000 ticks, which are 1 ms, give 10,000.
  variables_->time_stamps.interrupt_time = Clock::QueryGuestTickCount() / kGuestTicksPerUnit;
  variables_->time_stamps.system_time = Clock::QueryGuestSystemTime();
  variables_->time_stamps.tick_count = Clock::QueryGuestUptimeMillis();
}

}  // namespace qel::kernel::xboxkrnl
