/*
 * Tests the thin layers over the operating system: environment variables, shared libraries and
 * sockets. Each is checked by its effect on the real system, so the library case needs a writable
 * folder beside the program and the C maths library.
 */
#include <qel/filesystem/host_file.h>
#include <qel/platform/dynamic_library.h>
#include <qel/platform/env.h>
#include <qel/platform/socket.h>
#include <sys/socket.h>
#include <unistd.h>

#include <catch2/catch_test_macros.hpp>
#include <filesystem>
#include <utility>

namespace {

namespace env = qel::platform::env;
using qel::platform::DynamicLibrary;

TEST_CASE("environment variables are text, and empty ones count as unset") {
  CHECK(env::set("QEL_TEST_Ä", "ü"));
  CHECK(env::get("QEL_TEST_Ä") == "ü");
  CHECK(env::set("QEL_TEST_Ä", ""));
  CHECK_FALSE(env::get("QEL_TEST_Ä"));
  CHECK(env::unset("QEL_TEST_Ä"));
  // The system allows no equals sign in a variable's name.
  CHECK_FALSE(env::set("QEL=TEST", "x"));
}

TEST_CASE("a library is found beside the program first, whatever its ending") {
  // Any library will do; this one is loaded anyway.
  DynamicLibrary system;
  REQUIRE(system.Load("libm.so.6"));
  CHECK(system.GetRawSymbol("cos"));
  CHECK(system.GetRawSymbol("no_such_symbol") == nullptr);

  const auto beside = qel::filesystem::GetExecutableFolder() / "libqel_test_library.so";
  std::filesystem::copy_file("/lib/x86_64-linux-gnu/libm.so.6", beside,
                             std::filesystem::copy_options::overwrite_existing);
  DynamicLibrary library;
  // The name has neither the "lib" in front nor the ".so" at the end.
  CHECK(library.Load("qel_test_library"));
  // The copy is another file, so the loader maps it separately. An equal address would mean that
  // the system's library had been found instead.
  CHECK(library.GetRawSymbol("cos") != system.GetRawSymbol("cos"));
  DynamicLibrary moved = std::move(library);
  CHECK_FALSE(library);
  CHECK(moved);
  // A failed load also drops the library that was loaded before.
  CHECK_FALSE(moved.Load("qel_no_such_library"));
  CHECK(moved.GetRawSymbol("cos") == nullptr);
  std::filesystem::remove(beside);
}

TEST_CASE("sockets understand the guest's commands") {
  int sockets[2];
  REQUIRE(::socketpair(AF_UNIX, SOCK_STREAM, 0, sockets) == 0);
  u32 value = 1;
  auto* const argument = reinterpret_cast<u8*>(&value);
  // With a value of 1 this command stops reads from waiting. Otherwise the read below would hang,
  // as nothing has been sent yet.
  CHECK(qel::net::socket_ioctl(sockets[0], 0x8004667E, argument) == 0);
  char byte;
  CHECK(::read(sockets[0], &byte, 1) == -1);
  REQUIRE(::write(sockets[1], "abc", 3) == 3);
  // Stores the number of bytes that wait to be read.
  CHECK(qel::net::socket_ioctl(sockets[0], 0x4004667F, argument) == 0);
  CHECK(value == 3);
  CHECK(qel::net::socket_ioctl(sockets[0], 0x12345678, argument) == -1);
  for (const int socket : sockets) CHECK(qel::net::socket_close(socket) == 0);
  // Nothing may open a file in between, since the system would give it the same number.
  CHECK(qel::net::socket_close(sockets[0]) == -1);
}

}  // namespace
