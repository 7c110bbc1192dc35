/*
 * Brings up Direct3D 12 from a layer library loaded at run time, and owns the factory, device and
 * direct queue that the presenters and immediate drawers created here work with. Initialize
 * depends on its order: entry points come first, then debugging setup, factory, device and queue,
 * and last the values read from the device. Failing to get the layer, factory, device or queue
 * ends initialization, while missing disassemblers, debug interfaces or optional features only
 * cost those extras. Presenters and drawers are handed a reference to the provider, so it must
 * outlive them.
 */
#include <qel/cvar.h>
#include <qel/logging.h>
#include <qel/platform/debug.h>
#include <qel/string/utf8.h>
#include <qel/ui/d3d12/d3d12_presenter.h>
#include <qel/ui/d3d12/d3d12_provider.h>

#include "ui/d3d12/d3d12_immediate_drawer.h"

QEL_DEFINE_FLAG(bool, d3d12_debug, false, "UI/D3D12", "Enable Direct3D 12 and DXGI debug layer")
    .lifecycle(qel::cvar::Lifecycle::InitOnly);
// This flag and the next are read by ConfigureDXGIBreaks and ConfigureInfoQueue while a provider
// initializes, so changing them later does not affect an existing provider.
QEL_DEFINE_FLAG(bool, d3d12_break_on_error, false, "UI/D3D12",
                "Break on Direct3D 12 validation errors");
QEL_DEFINE_FLAG(bool, d3d12_break_on_warning, false, "UI/D3D12",
                "Break on Direct3D 12 validation warnings");
QEL_DEFINE_FLAG(int32_t, d3d12_adapter, -1, "UI/D3D12",
                "Index of the DXGI adapter to use (-1 for any physical, -2 for WARP)")
    .lifecycle(qel::cvar::Lifecycle::InitOnly);
QEL_DEFINE_FLAG(int32_t, d3d12_queue_priority, 1, "UI/D3D12",
                "Graphics command queue priority (0=normal, 1=high, 2=realtime)")
    .range(0, 2);

namespace qel::ui::d3d12 {
namespace {

constexpr char kLayerFileName[] = "libqeld3d12.so";

// The layer is beside the runtime library in a build folder, in an installed SDK and in a game's
// folder. Once loaded it is never unmapped, so its objects may outlive the handle.
bool OpenLayer(platform::DynamicLibrary& library) {
  return library.Load(platform::DynamicLibrary::GetFolderContaining(kLayerFileName) /
                      kLayerFileName);
}

// `kind` is what cannot be disassembled without it.
template <typename Entry>
Entry LoadDisassembler(platform::DynamicLibrary& library, const char* file, const char* entry_name,
                       const char* kind) {
  // The library object belongs to the caller and has to stay loaded for as long as the returned
  // entry point is used. Failures are logged only at debug level because the program works without
  // disassembly.
  if (!library.Load(file)) {
    QEL_LOG_DEBUG(log::core, "Failed to load {}, {} disassembly for debugging will be unavailable",
                  file, kind);
    return nullptr;
  }
  const auto entry = library.GetSymbol<Entry>(entry_name);
  if (!entry) {
    QEL_LOG_DEBUG(log::core,
                  "Failed to get {} from {}, {} disassembly for debugging will be unavailable",
                  entry_name, file, kind);
  }
  return entry;
}

// A setting of 0 or more selects exactly that index. Otherwise the adapter's software flag must
// match the request: with -1, a hardware adapter gives false == false and is accepted, a software
// one gives true == false and is not; with -2 it is the other way round.
bool IsWantedAdapter(u32 index, const DXGI_ADAPTER_DESC1& desc) {
  constexpr i32 kSoftwareAdapter = -2;
  const i32 wanted = FLAGS_d3d12_adapter_storage_();
  if (wanted >= 0) return index == u32(wanted);
  return bool(desc.Flags & DXGI_ADAPTER_FLAG_SOFTWARE) == (wanted == kSoftwareAdapter);
}

// The size passed must be that of the structure belonging to `feature`, or the query fails. A
// runtime that does not know the feature fails it too, so `data` may be read only after a true
// result.
template <typename Data>
bool QueryFeature(ID3D12Device& device, D3D12_FEATURE feature, Data& data) {
  return SUCCEEDED(device.CheckFeatureSupport(feature, &data, sizeof(data)));
}

const char* YesNo(bool value) { return value ? "yes" : "no"; }

}  // namespace

// Tests only that the layer can be loaded. No device is tried, so Create can still fail
// afterwards.
bool D3D12Provider::IsD3D12APIAvailable() {
  platform::DynamicLibrary layer;
  return OpenLayer(layer);
}

std::unique_ptr<D3D12Provider> D3D12Provider::Create() {
  std::unique_ptr<D3D12Provider> provider(new D3D12Provider);
  if (!provider->Initialize()) {
    // The message below sends the user to the log, so the log has to be written out first.
    FlushLogging();
    FatalError(
        "Unable to initialize Direct3D 12 graphics subsystem.\n\n"
        "It needs a Vulkan 1.3 driver for your GPU; the log says what is missing.\n\n"
        "See \"Requirements\" in README.md for more information.");
  }
  return provider;
}

// Needs no provider, as it opens the layer through a handle of its own. The presenter uses it to
// get a fresh factory when its display factory is no longer current.
ComPtr<IDXGIFactory1> D3D12Provider::CreateDXGIFactory1() {
  ComPtr<IDXGIFactory1> factory;
  platform::DynamicLibrary layer;
  if (!OpenLayer(layer)) return nullptr;
  if (const auto create = layer.GetSymbol<PFN_CREATE_DXGI_FACTORY1>("CreateDXGIFactory1")) {
    // The result needs no check here: on failure the factory stays null, and that is what callers
    // test.
    create(IID_PPV_ARGS(&factory));
  }
  return factory;
}

D3D12Provider::~D3D12Provider() {
  // The provider's own references go first, so that the report below lists only objects that
  // something else still holds.
  graphics_analysis_.Reset();
  direct_queue_.Reset();
  device_.Reset();
  dxgi_factory_.Reset();

  ComPtr<IDXGIDebug> debug;
  // The entry point is null if LoadLayer failed before finding it, and the destructor has to work
  // in that case too.
  if (FLAGS_d3d12_debug_storage_() && dxgi_get_debug_interface1_ &&
      SUCCEEDED(dxgi_get_debug_interface1_(0, IID_PPV_ARGS(&debug)))) {
    debug->ReportLiveObjects(DXGI_DEBUG_ALL, DXGI_DEBUG_RLO_ALL);
  }
}

std::unique_ptr<Presenter> D3D12Provider::CreatePresenter(
    Presenter::HostGpuLossCallback host_gpu_loss_callback) {
  return D3D12Presenter::Create(std::move(host_gpu_loss_callback), *this);
}

std::unique_ptr<ImmediateDrawer> D3D12Provider::CreateImmediateDrawer() {
  return D3D12ImmediateDrawer::Create(*this);
}

bool D3D12Provider::Initialize() {
  if (!LoadLayer()) return false;
  LoadDisassemblers();
  // Done before the factory exists, so that errors in creating it can already break.
  ConfigureDXGIBreaks();

  // The debug layer must be enabled before the device is created. The factory's debug flag is
  // requested only if that succeeded, so a system without the layer still gets a plain factory.
  const bool debug = FLAGS_d3d12_debug_storage_() && EnableDebugLayer();
  if (FAILED(create_dxgi_factory2_(debug ? DXGI_CREATE_FACTORY_DEBUG : 0,
                                   IID_PPV_ARGS(&dxgi_factory_)))) {
    QEL_LOG_ERROR(log::core, "Failed to create a DXGI factory");
    return false;
  }
  if (!CreateDevice()) return false;
  ConfigureInfoQueue();
  if (!CreateDirectQueue()) return false;

  // The distance between descriptors is fixed for the life of a device, so it is read once for
  // each heap type.
  for (u32 type = 0; type < descriptor_sizes_.size(); ++type) {
    descriptor_sizes_[type] =
        device_->GetDescriptorHandleIncrementSize(D3D12_DESCRIPTOR_HEAP_TYPE(type));
  }
  QueryFeatures();
  // The result is ignored because this interface is optional; graphics_analysis_ stays null where
  // it is not offered.
  dxgi_get_debug_interface1_(0, IID_PPV_ARGS(&graphics_analysis_));
  return true;
}

bool D3D12Provider::LoadLayer() {
  if (!OpenLayer(layer_library_)) {
    QEL_LOG_ERROR(log::core,
                  "Failed to load {}, which must be in the folder of the runtime library",
                  kLayerFileName);
    return false;
  }
  // The function type comes from the member passed in. The lookup is by name alone and cannot
  // check it, so each name must be paired with the member of the right signature.
  const auto find = [this]<typename Entry>(Entry& entry, const char* name) {
    entry = layer_library_.GetSymbol<Entry>(name);
    return entry != nullptr;
  };
  // All of these are required, and the search stops at the first one missing.
  if (!find(create_dxgi_factory2_, "CreateDXGIFactory2") ||
      !find(dxgi_get_debug_interface1_, "DXGIGetDebugInterface1") ||
      !find(get_debug_interface_, "D3D12GetDebugInterface") ||
      !find(create_device_, "D3D12CreateDevice") ||
      !find(serialize_root_signature_, "D3D12SerializeRootSignature")) {
    QEL_LOG_ERROR(log::core, "Failed to get DXGI or Direct3D 12 functions");
    return false;
  }
  return true;
}

// Any of these pointers may be null afterwards, so code that uses them must check.
void D3D12Provider::LoadDisassemblers() {
  disassemble_ = LoadDisassembler<PFN_D3D_DISASSEMBLE>(disassembler_library_, "D3DCompiler_47.dll",
                                                       "D3DDisassemble", "DXBC");
  dxil_converter_create_instance_ = LoadDisassembler<PFN_DXC_CREATE_INSTANCE>(
      dxil_converter_library_, "dxilconv.dll", "DxcCreateInstance", "converted DXIL");
  dxil_compiler_create_instance_ = LoadDisassembler<PFN_DXC_CREATE_INSTANCE>(
      dxil_compiler_library_, "dxcompiler.dll", "DxcCreateInstance", "converted DXIL");
}

void D3D12Provider::ConfigureDXGIBreaks() const {
  const bool on_error = FLAGS_d3d12_break_on_error_storage_();
  const bool on_warning = FLAGS_d3d12_break_on_warning_storage_();
  ComPtr<IDXGIInfoQueue> queue;
  // With neither flag set, the interface is not even requested. If it is unavailable, startup goes
  // on without breaks.
  if (!(on_error || on_warning) || FAILED(dxgi_get_debug_interface1_(0, IID_PPV_ARGS(&queue))))
    return;
  // Breaking on errors includes corruption, but the two flags are independent: the warning flag
  // alone does not break on errors.
  if (on_error) {
    queue->SetBreakOnSeverity(DXGI_DEBUG_ALL, DXGI_INFO_QUEUE_MESSAGE_SEVERITY_CORRUPTION, true);
    queue->SetBreakOnSeverity(DXGI_DEBUG_ALL, DXGI_INFO_QUEUE_MESSAGE_SEVERITY_ERROR, true);
  }
  if (on_warning)
    queue->SetBreakOnSeverity(DXGI_DEBUG_ALL, DXGI_INFO_QUEUE_MESSAGE_SEVERITY_WARNING, true);
}

// The result tells only whether the debug layer was enabled. DRED is attempted either way and its
// failure is just logged.
bool D3D12Provider::EnableDebugLayer() const {
  ComPtr<ID3D12Debug> debug;
  if (SUCCEEDED(get_debug_interface_(IID_PPV_ARGS(&debug)))) {
    debug->EnableDebugLayer();
  } else {
    QEL_LOG_WARN(log::core, "Failed to enable the Direct3D 12 debug layer");
  }

  // These settings apply to devices created afterwards, so this too has to run before
  // CreateDevice.
  ComPtr<ID3D12DeviceRemovedExtendedDataSettings> dred;
  if (SUCCEEDED(get_debug_interface_(IID_PPV_ARGS(&dred)))) {
    dred->SetAutoBreadcrumbsEnablement(D3D12_DRED_ENABLEMENT_FORCED_ON);
    dred->SetPageFaultEnablement(D3D12_DRED_ENABLEMENT_FORCED_ON);
    QEL_LOG_INFO(log::core, "DRED (Device Removed Extended Data) enabled");
  } else {
    QEL_LOG_WARN(log::core, "Failed to enable DRED - device removal diagnostics will be limited");
  }
  return bool(debug);
}

ComPtr<IDXGIAdapter1> D3D12Provider::ChooseAdapter() const {
  ComPtr<IDXGIAdapter1> adapter;
  // The index counts every adapter, including those rejected below, so the d3d12_adapter setting
  // refers to plain DXGI order. With a software adapter at 0 and a capable hardware one at 1, a
  // setting of -1 picks index 1.
  for (u32 index = 0; dxgi_factory_->EnumAdapters1(index, adapter.ReleaseAndGetAddressOf()) == S_OK;
       ++index) {
    DXGI_ADAPTER_DESC1 desc;
    // Passing null for the device only tests whether one could be created at this feature level,
    // without making it.
    if (SUCCEEDED(adapter->GetDesc1(&desc)) &&
        SUCCEEDED(
            create_device_(adapter.Get(), D3D_FEATURE_LEVEL_11_0, ID3D12Device::kIid, nullptr)) &&
        IsWantedAdapter(index, desc)) {
      return adapter;
    }
  }
  return nullptr;
}

bool D3D12Provider::CreateDevice() {
  const ComPtr<IDXGIAdapter1> adapter = ChooseAdapter();
  if (!adapter) {
    QEL_LOG_ERROR(
        log::core,
        "Failed to get an adapter supporting Direct3D 12 with the feature level of at least 11_0");
    return false;
  }
  DXGI_ADAPTER_DESC desc;
  if (FAILED(adapter->GetDesc(&desc))) {
    QEL_LOG_ERROR(log::core, "Failed to get the DXGI adapter description");
    return false;
  }
  adapter_vendor_id_ = desc.VendorId;
  QEL_LOG_INFO(log::gpu, "DXGI adapter: {} (vendor 0x{:04X}, device 0x{:04X})",
               string::to_utf8(desc.Description), desc.VendorId, desc.DeviceId);

  // The level is a minimum, the same one that ChooseAdapter tested; the device may support more.
  if (FAILED(create_device_(adapter.Get(), D3D_FEATURE_LEVEL_11_0, IID_PPV_ARGS(&device_)))) {
    QEL_LOG_ERROR(log::core, "Failed to create a Direct3D 12 feature level 11_0 device");
    return false;
  }
  return true;
}

void D3D12Provider::ConfigureInfoQueue() const {
  ComPtr<ID3D12InfoQueue> queue;
  // A device offers this interface only when the debug layer is active, so in an ordinary run this
  // returns quietly.
  if (FAILED(device_->QueryInterface(IID_PPV_ARGS(&queue)))) return;

  static constexpr D3D12_MESSAGE_SEVERITY kDeniedSeverities[] = {D3D12_MESSAGE_SEVERITY_INFO};
  static constexpr D3D12_MESSAGE_ID kDeniedIds[] = {D3D12_MESSAGE_ID{253}, D3D12_MESSAGE_ID{613},
                                                    D3D12_MESSAGE_ID{679}, D3D12_MESSAGE_ID{695},
                                                    D3D12_MESSAGE_ID{820}, D3D12_MESSAGE_ID{821}};
  // The filter holds pointers to the two arrays and their lengths. A message is dropped if it
  // matches either list.
  const D3D12_INFO_QUEUE_FILTER filter = {.DenyList = {std::size(kDeniedSeverities),
                                                       kDeniedSeverities, std::size(kDeniedIds),
                                                       kDeniedIds}};
  queue->PushStorageFilter(&filter);
  if (FLAGS_d3d12_break_on_error_storage_()) {
    queue->SetBreakOnSeverity(D3D12_MESSAGE_SEVERITY_CORRUPTION, true);
    queue->SetBreakOnSeverity(D3D12_MESSAGE_SEVERITY_ERROR, true);
  }
  if (FLAGS_d3d12_break_on_warning_storage_())
    queue->SetBreakOnSeverity(D3D12_MESSAGE_SEVERITY_WARNING, true);
}

bool D3D12Provider::CreateDirectQueue() {
  const i32 priority = FLAGS_d3d12_queue_priority_storage_();
  // A setting of 2 gets this warning and then the same high priority as 1, since the choice below
  // only distinguishes 1 and above from 0.
  if (priority >= 2) {
    // A process cannot grant itself that privilege on this platform.
    QEL_LOG_WARN(log::core,
                 "Failed to enable SeIncreaseBasePriorityPrivilege for global realtime Direct3D 12 "
                 "command queue priority, falling back to high priority");
  }
  const D3D12_COMMAND_QUEUE_DESC desc = {.Type = D3D12_COMMAND_LIST_TYPE_DIRECT,
                                         .Priority = priority >= 1
                                                         ? D3D12_COMMAND_QUEUE_PRIORITY_HIGH
                                                         : D3D12_COMMAND_QUEUE_PRIORITY_NORMAL};
  if (FAILED(device_->CreateCommandQueue(&desc, IID_PPV_ARGS(&direct_queue_)))) {
    QEL_LOG_ERROR(log::core, "Failed to create a Direct3D 12 direct command queue");
    return false;
  }
  return true;
}

// Each query stands alone. One that fails leaves its members at their defaults, and initialization
// continues.
void D3D12Provider::QueryFeatures() {
  // Only the success of this query matters, not its data: a runtime that knows this structure also
  // accepts the flag for heaps that are not zeroed. Others would reject the flag, so they keep the
  // default.
  if (D3D12_FEATURE_DATA_D3D12_OPTIONS7 data;
      QueryFeature(*device_, D3D12_FEATURE_D3D12_OPTIONS7, data)) {
    heap_flag_create_not_zeroed_ = D3D12_HEAP_FLAG_CREATE_NOT_ZEROED;
  }
  if (D3D12_FEATURE_DATA_D3D12_OPTIONS data;
      QueryFeature(*device_, D3D12_FEATURE_D3D12_OPTIONS, data)) {
    ps_specified_stencil_reference_supported_ = data.PSSpecifiedStencilRefSupported;
    rasterizer_ordered_views_supported_ = data.ROVsSupported;
    resource_binding_tier_ = data.ResourceBindingTier;
    tiled_resources_tier_ = data.TiledResourcesTier;
  }
  if (D3D12_FEATURE_DATA_D3D12_OPTIONS2 data;
      QueryFeature(*device_, D3D12_FEATURE_D3D12_OPTIONS2, data)) {
    programmable_sample_positions_tier_ = data.ProgrammableSamplePositionsTier;
  }
  if (D3D12_FEATURE_DATA_D3D12_OPTIONS8 data;
      QueryFeature(*device_, D3D12_FEATURE_D3D12_OPTIONS8, data)) {
    unaligned_block_textures_supported_ = data.UnalignedBlockTexturesSupported;
  }
  if (D3D12_FEATURE_DATA_GPU_VIRTUAL_ADDRESS_SUPPORT data;
      QueryFeature(*device_, D3D12_FEATURE_GPU_VIRTUAL_ADDRESS_SUPPORT, data)) {
    virtual_address_bits_per_resource_ = data.MaxGPUVirtualAddressBitsPerResource;
  }

  // Logged whether or not the queries succeeded, so a value shown here may be a member's default
  // rather than an answer from the device.
  QEL_LOG_INFO(log::gpu,
               "Direct3D 12 device and OS features:\n"
               "* Max GPU virtual address bits per resource: {}\n"
               "* Non-zeroed heap creation: {}\n"
               "* Pixel-shader-specified stencil reference: {}\n"
               "* Programmable sample positions: tier {}\n"
               "* Rasterizer-ordered views: {}\n"
               "* Resource binding: tier {}\n"
               "* Tiled resources: tier {}\n"
               "* Unaligned block-compressed textures: {}",
               virtual_address_bits_per_resource_,
               YesNo(heap_flag_create_not_zeroed_ != D3D12_HEAP_FLAG_NONE),
               YesNo(ps_specified_stencil_reference_supported_),
               programmable_sample_positions_tier_, YesNo(rasterizer_ordered_views_supported_),
               u32(resource_binding_tier_), u32(tiled_resources_tier_),
               YesNo(unaligned_block_textures_supported_));
}

}  // namespace qel::ui::d3d12
