/*
 * Creates the Vulkan instance that the process shares and ranks its physical devices. Get returns
 * the living instance or initializes a new one: it loads the API, chooses extensions, creates the
 * instance, attaches validation if asked to, and inspects the devices. A mutex guards the shared
 * pointer, the validation flag and the loading of the API. Validation is fixed at creation, so
 * enabling it takes effect at the next Get.
 */
#include "d3d12_vulkan/instance.h"

#include <fmt/format.h>
#include <qel/logging.h>

#include <algorithm>
#include <map>
#include <mutex>
#include <string_view>

namespace qel::d3d12_vulkan {
namespace {

// Every window system's extension is enabled if it exists, because the instance may be created
// before SDL starts.
constexpr const char* kOptionalExtensions[] = {
    VK_EXT_DEBUG_UTILS_EXTENSION_NAME,
    VK_KHR_SURFACE_EXTENSION_NAME,
    "VK_KHR_xlib_surface",
    "VK_KHR_xcb_surface",
    "VK_KHR_wayland_surface",
    "VK_EXT_headless_surface",
};

// The pointer is weak, so the instance goes away with its last user and a later Get creates
// another.
struct SharedInstance {
  std::mutex mutex;  // Also guards opening the loader.
  std::weak_ptr<Instance> instance;
  bool validate = false;
} shared;

// The string_view makes this compare the text; two const char* would compare addresses.
bool Contains(const std::vector<const char*>& names, std::string_view name) {
  return std::ranges::find(names, name) != names.end();
}

// Lower ranks are listed first: discrete GPUs, then other hardware, then software.
int Rank(const PhysicalDevice& device) {
  if (device.is_software()) return 2;
  return device.properties.deviceType == VK_PHYSICAL_DEVICE_TYPE_DISCRETE_GPU ? 0 : 1;
}

}  // namespace

std::shared_ptr<Instance> Instance::Get() {
  const TestSwitches switches = TestSwitches::Read().value_or(TestSwitches{});
  const std::lock_guard lock(shared.mutex);
  const bool validate = shared.validate || switches.validate;
  std::shared_ptr<Instance> instance = shared.instance.lock();
  // A validating instance serves everyone, but one without validation is replaced when validation
  // is wanted. Its holders keep the old one alive.
  if (instance && (instance->validation_log_ || !validate)) return instance;

  instance = std::make_shared<Instance>();
  // On failure the shared pointer stays as it was, and the destructor cleans up whatever was
  // created.
  if (!instance->Initialize(validate, switches)) return nullptr;
  shared.instance = instance;
  return instance;
}

bool Instance::IsValidationAvailable() {
  const std::lock_guard lock(shared.mutex);
  // A separate copy of the API, so the question can be asked before any instance exists.
  VulkanApi vk;
  if (!vk.LoadGlobal()) return false;
  if (IsValidationLayerInstalled(vk)) return true;
  QEL_LOG_WARN(log::gpu, "The Vulkan validation layer {} is not installed", kValidationLayerName);
  return false;
}

void Instance::EnableValidation() {
  const std::lock_guard lock(shared.mutex);
  shared.validate = true;
}

Instance::~Instance() {
  // The messenger belongs to the instance, so it goes first. Either handle may be null after a
  // failed Initialize.
  if (messenger_) vk_.DestroyDebugUtilsMessengerEXT(handle_, messenger_, nullptr);
  if (handle_) vk_.DestroyInstance(handle_, nullptr);
}

bool Instance::Initialize(bool validate, const TestSwitches& switches) {
  if (!vk_.LoadGlobal()) return false;
  std::vector<const char*> extensions = ChooseExtensions();

  const VkApplicationInfo application = {.sType = VK_STRUCTURE_TYPE_APPLICATION_INFO,
                                         .pEngineName = "qelruntime",
                                         .apiVersion = VK_API_VERSION_1_3};
  VkInstanceCreateInfo info = {.sType = VK_STRUCTURE_TYPE_INSTANCE_CREATE_INFO,
                               .pApplicationInfo = &application};

  // Without the cache, spirv-val sees every module in every run, and no cache file is written.
  const VkValidationFeatureDisableEXT shader_cache =
      VK_VALIDATION_FEATURE_DISABLE_SHADER_VALIDATION_CACHE_EXT;
  const VkValidationFeatureEnableEXT synchronization =
      VK_VALIDATION_FEATURE_ENABLE_SYNCHRONIZATION_VALIDATION_EXT;
  // The switch serves as the count: false enables 0 features, and true enables the one pointed at.
  // The structure sits outside the condition below because info points at it until the instance is
  // created.
  const VkValidationFeaturesEXT validation_features = {
      .sType = VK_STRUCTURE_TYPE_VALIDATION_FEATURES_EXT,
      .enabledValidationFeatureCount = switches.validate_sync,
      .pEnabledValidationFeatures = &synchronization,
      .disabledValidationFeatureCount = 1,
      .pDisabledValidationFeatures = &shader_cache};
  if (validate) {
    // Added apart from the chosen extensions, because the validation layer itself provides it.
    extensions.push_back(VK_EXT_VALIDATION_FEATURES_EXTENSION_NAME);
    info.pNext = &validation_features;
    info.enabledLayerCount = 1;
    info.ppEnabledLayerNames = &kValidationLayerName;
  }
  // Read only now, since the push above can move the vector's storage.
  info.enabledExtensionCount = u32(extensions.size());
  info.ppEnabledExtensionNames = extensions.data();

  // A local, so that after a failure handle_ stays null and the destructor destroys nothing.
  VkInstance handle;
  if (!Succeeded(
          vk_.CreateInstance(&info, nullptr, &handle),
          validate ? "create an instance with the validation layer" : "create an instance")) {
    return false;
  }
  handle_ = handle;
  vk_.LoadInstance(handle_);

  if (validate) {
    KeepValidationLayerLoaded();
    validation_log_ = std::make_unique<ValidationLog>(switches.validate);
    const VkDebugUtilsMessengerCreateInfoEXT messenger = validation_log_->GetMessengerInfo();
    // Without the debug extension there is no way to receive the layer's messages, so a validating
    // instance fails instead of running silently.
    if (!has_debug_utils_ ||
        !Succeeded(vk_.CreateDebugUtilsMessengerEXT(handle_, &messenger, nullptr, &messenger_),
                   "create a debug messenger")) {
      return false;
    }
  }
  InspectPhysicalDevices(Contains(extensions, VK_KHR_SURFACE_EXTENSION_NAME));
  return true;
}

std::vector<const char*> Instance::ChooseExtensions() {
  const auto available =
      Enumerate<VkExtensionProperties>(vk_.EnumerateInstanceExtensionProperties, nullptr);
  std::vector<const char*> chosen;
  for (const char* name : kOptionalExtensions) {
    const auto is_named = [&](const auto& extension) {
      return std::string_view(name) == extension.extensionName;
    };
    if (std::ranges::any_of(available, is_named)) chosen.push_back(name);
  }
  has_debug_utils_ = Contains(chosen, VK_EXT_DEBUG_UTILS_EXTENSION_NAME);
  return chosen;
}

void Instance::InspectPhysicalDevices(bool has_surfaces) {
  // Keeps the loader's order within a rank.
  std::multimap<int, PhysicalDevice> by_rank;
  for (VkPhysicalDevice handle :
       Enumerate<VkPhysicalDevice>(vk_.EnumeratePhysicalDevices, handle_)) {
    PhysicalDevice device = PhysicalDevice::Inspect(vk_, handle);
    // A device cannot present if the instance has no surface extension, whatever the device itself
    // supports.
    device.has_swap_chain &= has_surfaces;
    // An unfit device is reported but still listed; D3D12CreateDevice is what refuses it.
    if (!device.is_fit()) {
      QEL_LOG_WARN(log::gpu, "The Vulkan device {} cannot be used; it lacks {}",
                   device.properties.deviceName, fmt::join(device.missing, ", "));
    }
    // An integrated GPU, a CPU device and a discrete GPU, found in that order, come out as
    // discrete, integrated, CPU.
    by_rank.emplace(Rank(device), device);
  }
  for (auto& [rank, device] : by_rank) physical_devices_.push_back(std::move(device));
  // Not a failure: Initialize still succeeds, and the factory simply has no real adapters to list.
  if (physical_devices_.empty()) {
    QEL_LOG_ERROR(log::gpu, "No Vulkan device was found; install your GPU's Vulkan driver");
  }
}

}  // namespace qel::d3d12_vulkan
