/*
 * Raises real faults in inline assembly and checks what installed handlers make of them: the order
 * in which they are asked, the way on to an earlier signal action, and changes to registers. A
 * handler that takes a fault has to move the program counter past the faulting instruction, which
 * would otherwise fault again at once. Handlers are installed globally, so the tests that live on
 * uninstall theirs.
 */
#include <qel/memory/pages.h>
#include <qel/platform/exception_handler.h>

#include <catch2/catch_test_macros.hpp>
#include <string>

#include "death.h"

namespace {

using qel::arch::Exception;
using qel::arch::ExceptionHandler;

struct Handler {
  char name;
  bool handles;
  std::string* calls;

  // The object's own address is the data pointer, so it must not move while installed, and
  // Uninstall has to pass the same pair.
  void Install() { ExceptionHandler::Install(Call, this); }
  void Uninstall() { ExceptionHandler::Uninstall(Call, this); }

  static bool Call(Exception* exception, void* data) {
    const Handler& self = *static_cast<Handler*>(data);
    *self.calls += self.name;
    // Past the two bytes of ud2.
    if (self.handles) exception->set_resume_pc(exception->pc() + 2);
    return self.handles;
  }
};

void RaiseIllegalInstruction() { asm volatile("ud2"); }

TEST_CASE("handlers are asked in their order until one takes the fault") {
  std::string calls;
  Handler handlers[] = {{'a', false, &calls}, {'b', false, &calls}, {'c', false, &calls},
                        {'d', false, &calls}, {'e', false, &calls}, {'f', false, &calls},
                        {'g', false, &calls}, {'h', true, &calls},  {'i', true, &calls}};
  for (Handler& handler : handlers) handler.Install();
  RaiseIllegalInstruction();
  CHECK(calls == "abcdefgh");

  // There is room for eight, so the ninth was not taken and moving up brings nobody in.
  handlers[1].Uninstall();
  calls.clear();
  RaiseIllegalInstruction();
  CHECK(calls == "acdefgh");
  // b and i are not installed at this point, so uninstalling them has to be harmless.
  for (Handler& handler : handlers) handler.Uninstall();
}

TEST_CASE("a fault that no handler takes goes on to whoever was there before") {
  std::string calls;
  Handler handler{'a', false, &calls};
  // Installs the handler after the caller has set its signal action, because a refused fault goes
  // to the action that was in force before.
  const auto raise = [&] {
    handler.Install();
    RaiseIllegalInstruction();
  };
  CHECK(qel::test::RunToDeath([&] {
          ::signal(SIGILL, SIG_DFL);
          raise();
        }).signal == SIGILL);
  // write and _exit are among the functions that a signal handler may call. Leaving through _exit
  // also keeps ud2 from running a second time.
  const qel::test::Death death = qel::test::RunToDeath([&] {
    ::signal(SIGILL, [](int) {
      ::write(STDERR_FILENO, "before", 6);
      ::_exit(0);
    });
    raise();
  });
  CHECK(death.errors == "before");
}

TEST_CASE("a handler sees the access and changes registers") {
  using qel::memory::PageAccess;
  void* const page = qel::memory::AllocFixed(
      nullptr, 0x1000, qel::memory::AllocationType::kReserveCommit, PageAccess::kNoAccess);
  struct Seen {
    u64 address;
    u64 rcx;
    Exception::AccessViolationOperation operation;
  } seen;
  // The indices are the register numbers of the x86-64 encoding: 1 is rcx, 8 is r8, 10 is r10.
  // Changes reach the thread through the Modify functions, not through the context alone.
  const auto handle = [](Exception* exception, void* data) {
    *static_cast<Seen*>(data) = {exception->fault_address(),
                                 exception->thread_context()->int_registers[1],
                                 exception->access_violation_operation()};
    exception->ModifyIntRegister(8) = 0x1122334455667788;
    exception->ModifyXmmRegister(9) = {1, 2};
    // Not asked for, so it stays as it was.
    exception->thread_context()->int_registers[10] = 0;
    exception->set_resume_pc(exception->pc() + 3);
    return true;
  };
  ExceptionHandler::Install(handle, &seen);
  // The page's address goes in through rcx. r10 gets 5 before the fault, so a 0 in it later would
  // reveal that the unrequested change came through. The registers are saved right behind the
  // faulting write, before other code can reuse them.
  u64 r8;
  u64 r10;
  u64 xmm9[2];
  // movb $1, (%rcx) is three bytes long.
  asm volatile(
      "movq $5, %%r10\n\t"
      "movb $1, (%[page])\n\t"
      "movq %%r8, %[r8]\n\t"
      "movq %%r10, %[r10]\n\t"
      "movups %%xmm9, %[xmm9]"
      : [r8] "=m"(r8), [r10] "=m"(r10), [xmm9] "=m"(xmm9)
      : [page] "c"(page)
      : "r8", "r10", "xmm9", "memory");
  ExceptionHandler::Uninstall(handle, &seen);
  CHECK(seen.address == reinterpret_cast<u64>(page));
  CHECK(seen.rcx == seen.address);
  CHECK(seen.operation == Exception::AccessViolationOperation::kWrite);
  CHECK(r8 == 0x1122334455667788);
  CHECK(r10 == 5);
  CHECK(xmm9[0] == 1);
  CHECK(xmm9[1] == 2);
  qel::memory::DeallocFixed(page, 0, qel::memory::DeallocationType::kRelease);
}

}  // namespace
