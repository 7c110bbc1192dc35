/*
 * Holds the Direct3D 12 objects and capability values that other code reads through const
 * accessors. The API's entry points are kept as function pointers beside the libraries that they
 * come from, so calls such as root signature serialization go through a member. Descriptor sizes
 * are cached by heap type, and the offset helpers build on that cache to step through a heap. The
 * object getters lend raw pointers without adding a reference, so the provider has to outlive
 * whoever uses them.
 */
#pragma once

#include <qel/d3d12/d3d12.h>
#include <qel/d3d12/diagnostics.h>
#include <qel/platform/dynamic_library.h>
#include <qel/types.h>
#include <qel/ui/graphics_provider.h>

#include <array>
#include <memory>

namespace qel::ui::d3d12 {

// Loads the Direct3D 12 layer, chooses an adapter and owns the device and its only queue. Immutable
// after Create, so any thread may read it.
class D3D12Provider final : public GraphicsProvider {
 public:
  ~D3D12Provider() override;

  static bool IsD3D12APIAvailable();
  // Never returns null: a failure ends the process.
  static std::unique_ptr<D3D12Provider> Create();
  // A factory of the caller's own, for watching the displays. Null on failure.
  static ComPtr<IDXGIFactory1> CreateDXGIFactory1();

  // D3D12Presenter keeps a plain reference to its provider, not a share in it, so the provider
  // must be destroyed after the presenter.
  std::unique_ptr<Presenter> CreatePresenter(
      Presenter::HostGpuLossCallback host_gpu_loss_callback) override;
  std::unique_ptr<ImmediateDrawer> CreateImmediateDrawer() override;

  IDXGIFactory2* GetDXGIFactory() const { return dxgi_factory_.Get(); }
  ID3D12Device* GetDevice() const { return device_.Get(); }
  ID3D12CommandQueue* GetDirectQueue() const { return direct_queue_.Get(); }
  // Null unless a graphics analysis tool is attached.
  IDXGraphicsAnalysis* GetGraphicsAnalysis() const { return graphics_analysis_.Get(); }

  // The type's enum value is the array index and is not checked, so it must be below
  // D3D12_DESCRIPTOR_HEAP_TYPE_NUM_TYPES.
  u32 GetDescriptorSize(D3D12_DESCRIPTOR_HEAP_TYPE type) const { return descriptor_sizes_[type]; }
  u32 GetViewDescriptorSize() const {
    return GetDescriptorSize(D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV);
  }
  u32 GetSamplerDescriptorSize() const {
    return GetDescriptorSize(D3D12_DESCRIPTOR_HEAP_TYPE_SAMPLER);
  }
  u32 GetRTVDescriptorSize() const { return GetDescriptorSize(D3D12_DESCRIPTOR_HEAP_TYPE_RTV); }

  // For CPU and GPU handles.
  template <typename Handle>
  Handle OffsetDescriptor(D3D12_DESCRIPTOR_HEAP_TYPE type, Handle start, u32 index) const {
    // Widening the index first makes the product 64-bit, so a large index cannot wrap at 32 bits.
    // With a descriptor size of 32, index 3 gives start.ptr + 96. Nothing compares the index with
    // the heap's length; the caller keeps it in range.
    return {start.ptr + u64(index) * GetDescriptorSize(type)};
  }
  template <typename Handle>
  Handle OffsetViewDescriptor(Handle start, u32 index) const {
    return OffsetDescriptor(D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV, start, index);
  }
  template <typename Handle>
  Handle OffsetSamplerDescriptor(Handle start, u32 index) const {
    return OffsetDescriptor(D3D12_DESCRIPTOR_HEAP_TYPE_SAMPLER, start, index);
  }
  template <typename Handle>
  Handle OffsetRTVDescriptor(Handle start, u32 index) const {
    return OffsetDescriptor(D3D12_DESCRIPTOR_HEAP_TYPE_RTV, start, index);
  }

  // The PCI vendor ID.
  u32 GetAdapterVendorID() const { return adapter_vendor_id_; }
  // D3D12_HEAP_FLAG_NONE, which is 0, unless it was replaced, so callers can OR it into their
  // flags without a test.
  D3D12_HEAP_FLAGS GetHeapFlagCreateNotZeroed() const { return heap_flag_create_not_zeroed_; }
  u32 GetProgrammableSamplePositionsTier() const { return programmable_sample_positions_tier_; }
  D3D12_RESOURCE_BINDING_TIER GetResourceBindingTier() const { return resource_binding_tier_; }
  D3D12_TILED_RESOURCES_TIER GetTiledResourcesTier() const { return tiled_resources_tier_; }
  // Limits how large one resource can be: 31 bits, for example, would allow 2 GiB.
  u32 GetVirtualAddressBitsPerResource() const { return virtual_address_bits_per_resource_; }
  bool IsPSSpecifiedStencilReferenceSupported() const {
    return ps_specified_stencil_reference_supported_;
  }
  bool AreRasterizerOrderedViewsSupported() const { return rasterizer_ordered_views_supported_; }
  bool AreUnalignedBlockTexturesSupported() const { return unaligned_block_textures_supported_; }

  // Calls through the loaded pointer without a null test, so the layer must be loaded already.
  // Failure comes back as the HRESULT, and the caller releases whichever blobs it receives.
  HRESULT SerializeRootSignature(const D3D12_ROOT_SIGNATURE_DESC* desc,
                                 D3D_ROOT_SIGNATURE_VERSION version, ID3DBlob** blob_out,
                                 ID3DBlob** error_blob_out) const {
    return serialize_root_signature_(desc, version, blob_out, error_blob_out);
  }

  // Entry points of the optional disassembler libraries; null when a library is not loaded.
  PFN_D3D_DISASSEMBLE GetDisassembleEntry() const { return disassemble_; }
  PFN_DXC_CREATE_INSTANCE GetDxilConverterEntry() const { return dxil_converter_create_instance_; }
  PFN_DXC_CREATE_INSTANCE GetDxilCompilerEntry() const { return dxil_compiler_create_instance_; }

 private:
  // Private, so outside code, std::make_unique included, cannot construct a provider that skipped
  // initialization.
  D3D12Provider() = default;

  bool Initialize();
  bool LoadLayer();
  // Has no result: a library that is absent shows up only as a null entry point in the getters.
  void LoadDisassemblers();
  void ConfigureDXGIBreaks() const;
  bool EnableDebugLayer() const;
  // The caller receives the only reference, as no member stores the adapter.
  ComPtr<IDXGIAdapter1> ChooseAdapter() const;
  bool CreateDevice();
  void ConfigureInfoQueue() const;
  bool CreateDirectQueue();
  void QueryFeatures();

  // The libraries come first so that they are unloaded last.
  platform::DynamicLibrary layer_library_;
  PFN_CREATE_DXGI_FACTORY2 create_dxgi_factory2_ = nullptr;
  PFN_DXGI_GET_DEBUG_INTERFACE1 dxgi_get_debug_interface1_ = nullptr;
  PFN_D3D12_GET_DEBUG_INTERFACE get_debug_interface_ = nullptr;
  PFN_D3D12_CREATE_DEVICE create_device_ = nullptr;
  PFN_D3D12_SERIALIZE_ROOT_SIGNATURE serialize_root_signature_ = nullptr;

  platform::DynamicLibrary disassembler_library_;
  PFN_D3D_DISASSEMBLE disassemble_ = nullptr;
  platform::DynamicLibrary dxil_converter_library_;
  PFN_DXC_CREATE_INSTANCE dxil_converter_create_instance_ = nullptr;
  platform::DynamicLibrary dxil_compiler_library_;
  PFN_DXC_CREATE_INSTANCE dxil_compiler_create_instance_ = nullptr;

  // Members are destroyed in reverse order: the analysis interface, the queue, the device, then
  // the factory, all before the libraries above whose code their release may run.
  ComPtr<IDXGIFactory2> dxgi_factory_;
  ComPtr<ID3D12Device> device_;
  ComPtr<ID3D12CommandQueue> direct_queue_;
  ComPtr<IDXGraphicsAnalysis> graphics_analysis_;

  // Indexed by heap type: CBV_SRV_UAV is 0, SAMPLER 1, RTV 2 and DSV 3.
  std::array<u32, D3D12_DESCRIPTOR_HEAP_TYPE_NUM_TYPES> descriptor_sizes_ = {};
  u32 adapter_vendor_id_ = 0;
  D3D12_HEAP_FLAGS heap_flag_create_not_zeroed_ = D3D12_HEAP_FLAG_NONE;
  // This and the capability fields below start at their weakest value, so one that is never
  // overwritten reads as the lowest tier or as unsupported.
  u32 programmable_sample_positions_tier_ = 0;
  D3D12_RESOURCE_BINDING_TIER resource_binding_tier_ = D3D12_RESOURCE_BINDING_TIER_1;
  D3D12_TILED_RESOURCES_TIER tiled_resources_tier_ = D3D12_TILED_RESOURCES_TIER_NOT_SUPPORTED;
  u32 virtual_address_bits_per_resource_ = 0;
  bool ps_specified_stencil_reference_supported_ = false;
  bool rasterizer_ordered_views_supported_ = false;
  bool unaligned_block_textures_supported_ = false;
};

}  // namespace qel::ui::d3d12
