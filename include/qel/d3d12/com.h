#pragma once

// Result codes, interface identifiers and reference counting, shared by the DXGI and Direct3D 12
// declarations.

#include <cstddef>
#include <cstdint>
#include <string_view>
#include <type_traits>
#include <utility>

using BOOL = int32_t;
using HRESULT = int32_t;

inline constexpr HRESULT S_OK = 0;
inline constexpr HRESULT S_FALSE = 1;
inline constexpr HRESULT E_NOTIMPL = HRESULT(0x80004001);
inline constexpr HRESULT E_NOINTERFACE = HRESULT(0x80004002);
inline constexpr HRESULT E_FAIL = HRESULT(0x80004005);
inline constexpr HRESULT E_OUTOFMEMORY = HRESULT(0x8007000E);
inline constexpr HRESULT E_INVALIDARG = HRESULT(0x80070057);

constexpr bool SUCCEEDED(HRESULT result) { return result >= 0; }
constexpr bool FAILED(HRESULT result) { return result < 0; }

// Identifies an interface or a class. Every interface has its own as `kIid`.
struct IID {
  std::string_view name;
  friend constexpr bool operator==(const IID&, const IID&) = default;
};

struct IUnknown {
  static constexpr IID kIid{"IUnknown"};
  virtual HRESULT QueryInterface(const IID& iid, void** object) = 0;
  virtual uint32_t AddRef() = 0;
  virtual uint32_t Release() = 0;

 protected:
  ~IUnknown() = default;
};

namespace qel {

// Owns one reference to an interface. Constructing from a raw pointer adds a reference; Adopt and
// Attach take over the caller's.
template <typename T>
class ComPtr {
 public:
  ComPtr() = default;
  ComPtr(std::nullptr_t) {}
  ComPtr(T* object) : object_(object) {
    if (object_) object_->AddRef();
  }
  ComPtr(const ComPtr& other) : ComPtr(other.object_) {}
  ComPtr(ComPtr&& other) noexcept : object_(other.Detach()) {}
  template <typename U>
    requires std::is_convertible_v<U*, T*>
  ComPtr(ComPtr<U> other) : object_(other.Detach()) {}
  ~ComPtr() { Reset(); }

  ComPtr& operator=(ComPtr other) noexcept {
    std::swap(object_, other.object_);
    return *this;
  }

  static ComPtr Adopt(T* object) {
    ComPtr result;
    result.object_ = object;
    return result;
  }
  void Attach(T* object) { *this = Adopt(object); }
  [[nodiscard]] T* Detach() { return std::exchange(object_, nullptr); }
  void Reset() {
    if (T* object = Detach()) object->Release();
  }

  T* Get() const { return object_; }
  T* operator->() const { return object_; }
  T& operator*() const { return *object_; }
  explicit operator bool() const { return object_ != nullptr; }
  friend bool operator==(const ComPtr& left, const T* right) { return left.object_ == right; }

  T* const* GetAddressOf() const { return &object_; }
  // For output parameters.
  T** ReleaseAndGetAddressOf() {
    Reset();
    return &object_;
  }

 private:
  T* object_ = nullptr;
};

namespace com {

template <typename T>
void** AsOutput(T** output) {
  return reinterpret_cast<void**>(output);
}
template <typename T>
void** AsOutput(ComPtr<T>* output) {
  return reinterpret_cast<void**>(output->ReleaseAndGetAddressOf());
}

// Only named inside decltype.
template <typename T>
T InterfaceOf(T**);
template <typename T>
T InterfaceOf(ComPtr<T>*);

}  // namespace com
}  // namespace qel

// The identifier and output arguments of a creation call, from the address of a raw pointer or of a
// ComPtr.
#define IID_PPV_ARGS(output) \
  decltype(::qel::com::InterfaceOf(output))::kIid, ::qel::com::AsOutput(output)

// Keeps a combination of flags in its enumeration's type.
#define QEL_COM_FLAG_OPERATORS(Flags)                                                      \
  constexpr Flags operator|(Flags a, Flags b) { return Flags(uint32_t(a) | uint32_t(b)); } \
  constexpr Flags operator&(Flags a, Flags b) { return Flags(uint32_t(a) & uint32_t(b)); } \
  constexpr Flags operator~(Flags a) { return Flags(~uint32_t(a)); }                       \
  constexpr Flags& operator|=(Flags& a, Flags b) { return a = a | b; }                     \
  constexpr Flags& operator&=(Flags& a, Flags b) { return a = a & b; }
