/*
 * Tests how a hardware fault travels through guarded scopes. Guarded runs a function in a scope
 * that prints its name and the exception code to stderr and throws on. Each case runs inside an
 * outer scope in RunToDeath, and the printed names then tell which handlers ran and in what order.
 * The last case calls the filter directly, without a fault.
 */
#include <qel/platform/exception_handler.h>
#include <qel/platform/seh.h>
#include <qel/thread/fiber.h>
#include <qel/thread/host_code.h>

#include <catch2/catch_test_macros.hpp>
#include <cstdio>
#include <string>

#include "death.h"

namespace {

using namespace qel;
using arch::Exception;
using thread::Fiber;

// The processor rejects this instruction by definition, which the handlers see as code C000001D.
void Fault() { asm volatile("ud2"); }

// Runs the function as a guarded guest function whose __finally handler prints the name.
// clang-format off
void Guarded(const char* name, void (*function)()) {
  SEH_TRY {
    function();
  } SEH_CATCH_ALL {
    std::fprintf(stderr, "%s %X;", name, platform::seh_thread_state().exception_code);
    SEH_RETHROW;
  } SEH_END
}
// clang-format on

Fiber* main_fiber;

// Leaves the fiber while it is inside its scope, so that scope is still open when the main fiber
// faults.
void SwitchBackInsideScope(void*) {
  Guarded("fiber", [] { Fiber::SwitchTo(main_fiber); });
}

TEST_CASE("a fault enters the scopes of its own guest frames, and then ends the program") {
  const struct {
    const char* name;
    void (*body)();
    std::string handlers;
  } cases[] = {
      {"nested scopes", [] { Guarded("inner", Fault); }, "inner C000001D;outer C000001D;"},
      {"after a scope has ended",
       [] {
         Guarded("inner", [] {});
         Fault();
       },
       "outer C000001D;"},
      {"while another fiber is inside a scope",
       [] {
         // A thread must be a fiber itself before it can switch to another and be switched back
         // to.
         main_fiber = Fiber::Current() ? Fiber::Current() : Fiber::ConvertCurrentThread();
         Fiber::SwitchTo(Fiber::Create(0, SwitchBackInsideScope, nullptr));
         Fault();
       },
       "outer C000001D;"},
      {"in an export",
       [] {
         const thread::HostCodeScope host_code;
         Fault();
       },
       ""},
      {"in a callback from an export",
       [] {
         const thread::HostCodeScope host_code;
         // The guest code starts anew inside the host code, so a fault reaches the callback's own
         // scope, but not the outer one beyond the export.
         const thread::GuestCodeScope guest_code;
         Guarded("callback", Fault);
       },
       "callback C000001D;"},
  };
  for (const auto& test : cases) {
    INFO(test.name);
    const test::Death death = test::RunToDeath([&] {
      const auto describe = [](Exception* exception, void*) {
        exception->set_description("the description");
        // False means that the fault is not dealt with here, so it goes on to end the program, now
        // with a description.
        return false;
      };
      arch::ExceptionHandler::Install(describe, nullptr);
      const thread::GuestCodeScope guest_code;
      Guarded("outer", test.body);
    });
    INFO(death.errors);
    CHECK(death.signal == SIGABRT);
    // Cuts off what follows the last semicolon. If no handler printed one, rfind gives npos,
    // adding 1 makes 0, and an empty text is compared.
    CHECK(death.errors.substr(0, death.errors.rfind(';') + 1).ends_with(test.handlers));
    // Needed because any text ends with an empty one: this is what shows that the outer handler
    // stayed out of the export cases.
    CHECK(death.errors.contains("outer") == test.handlers.contains("outer"));
    CHECK_FALSE(death.errors.contains("fiber C"));
    CHECK(death.errors.contains("the description"));
  }
}

TEST_CASE("the filter records hardware faults and passes other exceptions on") {
  const u64 information[] = {1, 0x1234};
  CHECK(platform::seh_filter(0xC0000094, information) == 1);
  // A code that is passed on leaves the record of the fault before it untouched.
  CHECK(platform::seh_filter(0x80000003, nullptr) == 0);
  CHECK(platform::seh_thread_state().exception_code == 0xC0000094);
  CHECK(platform::seh_thread_state().exception_information[1] == 0x1234);
}

}  // namespace
