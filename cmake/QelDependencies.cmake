# Libraries from the system's packages, and those that scripts/setup builds into QEL_DEPS.

set(QEL_DEPS "$ENV{QEL_DEPS}" CACHE PATH "Prefix of the libraries that scripts/setup builds")
if(NOT QEL_DEPS)
  set(QEL_DEPS "$ENV{HOME}/.cache/qelvane/deps-1")
endif()
list(PREPEND CMAKE_PREFIX_PATH ${QEL_DEPS})

# A game's project that adds this tree links the libraries that the runtime's headers use.
set(CMAKE_FIND_PACKAGE_TARGETS_GLOBAL ON)
find_package(Threads REQUIRED)
find_package(fmt REQUIRED)
find_package(spdlog REQUIRED)
find_package(CLI11 REQUIRED)
find_package(nlohmann_json REQUIRED)
find_package(utf8cpp REQUIRED)
find_package(PkgConfig REQUIRED)
find_package(Tracy QUIET)
pkg_check_modules(libcrypto REQUIRED IMPORTED_TARGET libcrypto)
pkg_check_modules(tomlplusplus REQUIRED IMPORTED_TARGET tomlplusplus)
pkg_check_modules(xxhash REQUIRED IMPORTED_TARGET libxxhash)
# Only the static library holds the decoder of bare LZX streams.
find_library(QEL_MSPACK libmspack.a REQUIRED)
if(QEL_TESTS)
  find_package(Catch2 3 REQUIRED)
  include(Catch)
endif()

add_library(qel_inja INTERFACE)
target_include_directories(qel_inja SYSTEM INTERFACE ${QEL_DEPS}/include)
target_link_libraries(qel_inja INTERFACE nlohmann_json::nlohmann_json)
