#pragma once

// How the runtime's exports are written: as ordinary functions with typed arguments, each named
// once.
//
//   u32 NtClose_entry(u32 handle) { ... }
//   QEL_EXPORT(NtClose)
//
// defines __imp__NtClose, which guest code calls with its registers, and registers it under that
// name.

#include <qel/memory/byte_order.h>
#include <qel/perf/zone.h>
#include <qel/ppc/context.h>
#include <qel/ppc/memory.h>
#include <qel/thread/host_code.h>
#include <qel/types.h>

#include <array>
#include <concepts>
#include <cstddef>
#include <cstring>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

namespace qel {

// A pointer that an export received from the guest, with the address that it had there. Guest
// address 0 is a null pointer.
template <typename T>
class MappedPtr {
 public:
  using element_type = T;

  constexpr MappedPtr() = default;
  constexpr MappedPtr(std::nullptr_t) {}
  constexpr MappedPtr(T* host_pointer, u32 guest_address)
      : host_pointer_(host_pointer), guest_address_(guest_address) {}
  // For host memory that the guest does not see.
  static MappedPtr from_host(void* host_pointer) { return {static_cast<T*>(host_pointer), 0}; }

  explicit operator bool() const { return host_pointer_ != nullptr; }
  operator u32() const { return guest_address_; }
  u32 guest_address() const { return guest_address_; }
  T* host_address() const { return host_pointer_; }
  T* operator->() const { return host_pointer_; }
  std::add_lvalue_reference_t<T> operator*() const { return *host_pointer_; }

  // as<Record*>()
  template <typename Pointer>
  Pointer as() const {
    return reinterpret_cast<Pointer>(host_pointer_);
  }
  // as_array<u32>()[i] is the guest's i-th word.
  template <typename Element>
  endian_store<Element>* as_array() const {
    return as<endian_store<Element>*>();
  }

  void Zero(std::size_t size) const {
    if (host_pointer_) std::memset(as<void*>(), 0, size);
  }
  void Zero() const { Zero(sizeof(T)); }

  // The guest's text up to its terminating zero.
  std::string_view value() const
    requires std::same_as<std::remove_const_t<T>, char>
  {
    return host_pointer_ ? std::string_view(host_pointer_) : std::string_view();
  }

 private:
  T* host_pointer_ = nullptr;
  u32 guest_address_ = 0;
};

namespace ppc {

// The argument positions of the guest's calling convention. Integers and pointers are counted
// separately from floating-point numbers.
struct ArgTranslator {
  static constexpr PPCRegister PPCContext::* kIntegerRegisters[] = {
      &PPCContext::r3, &PPCContext::r4, &PPCContext::r5, &PPCContext::r6,
      &PPCContext::r7, &PPCContext::r8, &PPCContext::r9, &PPCContext::r10};
  // Further integers are passed in slots of eight bytes, at this offset from the stack pointer.
  static constexpr u32 kStackArguments = 0x50;

  // The low word of the register or slot. The bytes above a shorter argument are undefined.
  template <typename Word = u64>
  static Word GetIntegerArgumentValue(const PPCContext& ctx, u8* base, u64 index) {
    if (index < std::size(kIntegerRegisters)) {
      return static_cast<Word>((ctx.*kIntegerRegisters[index]).u64);
    }
    const u32 slot = static_cast<u32>(index - std::size(kIntegerRegisters));
    const u32 slot_end = ctx.r1.u32 + kStackArguments + (slot + 1) * 8;
    return memory::load_and_swap<Word>(memory::GuestPtr<u8*>(base, slot_end - sizeof(Word)));
  }

  // There are thirteen, all of them registers.
  static double GetPrecisionArgumentValue(const PPCContext& ctx, u8*, u64 index) {
    constexpr PPCRegister PPCContext::* kRegisters[] = {
        &PPCContext::f1,  &PPCContext::f2,  &PPCContext::f3, &PPCContext::f4, &PPCContext::f5,
        &PPCContext::f6,  &PPCContext::f7,  &PPCContext::f8, &PPCContext::f9, &PPCContext::f10,
        &PPCContext::f11, &PPCContext::f12, &PPCContext::f13};
    return index < std::size(kRegisters) ? (ctx.*kRegisters[index]).f64 : 0.0;
  }

  template <typename T>
  static T GetValue(const PPCContext& ctx, u8* base, u64 index) {
    if constexpr (std::floating_point<T>) {
      return static_cast<T>(GetPrecisionArgumentValue(ctx, base, index));
    } else if constexpr (std::is_pointer_v<T>) {
      const u32 address = GetIntegerArgumentValue<u32>(ctx, base, index);
      return address ? memory::GuestPtr<T>(base, address) : nullptr;
    } else if constexpr (requires { typename T::element_type; }) {
      using Pointer = typename T::element_type*;
      return {GetValue<Pointer>(ctx, base, index), GetIntegerArgumentValue<u32>(ctx, base, index)};
    } else if constexpr (std::constructible_from<T, const PPCContext&, u8*, u64>) {
      // Its constructor reads its arguments from this index on.
      return T(ctx, base, index);
    } else {
      using Word = std::conditional_t<sizeof(T) == sizeof(u64), u64, u32>;
      return static_cast<T>(GetIntegerArgumentValue<Word>(ctx, base, index));
    }
  }
};

namespace detail {

// For each parameter, the number of preceding parameters of its kind.
template <typename... Args>
consteval std::array<u64, sizeof...(Args)> ArgumentIndices() {
  u64 integers = 0;
  u64 floats = 0;
  return {(std::floating_point<Args> ? floats++ : integers++)...};
}

template <auto Function, typename Result, typename... Args, std::size_t... I>
void CallWithArguments(PPCContext& ctx, u8* base, Result (*)(Args...), std::index_sequence<I...>) {
  static constexpr auto kIndices = ArgumentIndices<Args...>();
  if constexpr (std::is_void_v<Result>) {
    Function(ArgTranslator::GetValue<Args>(ctx, base, kIndices[I])...);
  } else {
    // Signed results fill the register with their sign, as the guest expects.
    ctx.r3.u64 =
        static_cast<u64>(Function(ArgTranslator::GetValue<Args>(ctx, base, kIndices[I])...));
  }
}

template <typename Result, typename... Args>
consteval std::index_sequence_for<Args...> ParameterSequence(Result (*)(Args...)) {
  return {};
}

}  // namespace detail

// Calls a typed function with the arguments from the guest's registers and stack, and returns its
// result in the guest's register.
template <auto Function>
void HostToGuestFunction(PPCContext& ctx, u8* base) {
  detail::CallWithArguments<Function>(ctx, base, Function, detail::ParameterSequence(Function));
}

// Every export of the runtime: its entry point's name, and the entry point. Filled before main and
// only read afterwards.
std::vector<std::pair<const char*, PPCFunc*>>& GetPPCFuncRegistry();

// The entry point that was registered first under the name, or null.
PPCFunc* FindPPCFuncByName(const char* name);

namespace detail {

struct PPCFuncRegistrar {
  PPCFuncRegistrar(const char* name, PPCFunc* function) {
    GetPPCFuncRegistry().emplace_back(name, function);
  }
};

void LogStub(const char* name);
void LogStub(const char* name, u32 result);

}  // namespace detail
}  // namespace ppc
}  // namespace qel

#define QEL_REGISTER_EXPORT_(name)                                                        \
  static const ::qel::ppc::detail::PPCFuncRegistrar qel_registrar_##name("__imp__" #name, \
                                                                         &__imp__##name);

#define QEL_EXPORT(name)                                       \
  QEL_EXTERN(__imp__##name) {                                  \
    const ::qel::thread::HostCodeScope host_code;              \
    QEL_PROFILE_ZONE("__imp__" #name);                         \
    ::qel::ppc::HostToGuestFunction<&name##_entry>(ctx, base); \
  }                                                            \
  QEL_REGISTER_EXPORT_(name)

// An export that only logs its call. r3 keeps its value, or receives the given result.
#define QEL_EXPORT_STUB(name)                     \
  QEL_EXTERN(__imp__##name) {                     \
    const ::qel::thread::HostCodeScope host_code; \
    ::qel::ppc::detail::LogStub("__imp__" #name); \
  }                                               \
  QEL_REGISTER_EXPORT_(name)
#define QEL_EXPORT_STUB_RESULT(name, result)              \
  QEL_EXTERN(__imp__##name) {                             \
    const ::qel::thread::HostCodeScope host_code;         \
    ::qel::ppc::detail::LogStub("__imp__" #name, result); \
    ctx.r3.u64 = u32{result};                             \
  }                                                       \
  QEL_REGISTER_EXPORT_(name)
