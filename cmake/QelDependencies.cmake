# Libraries from the system's packages, and those that scripts/setup builds into QEL_DEPS.

if(NOT QEL_DEPS)
  execute_process(COMMAND bash -c [[source "$0" && printf %s "$QEL_DEPS"]] ${PROJECT_SOURCE_DIR}/scripts/env
    OUTPUT_VARIABLE deps COMMAND_ERROR_IS_FATAL ANY)
  set(QEL_DEPS "${deps}" CACHE PATH "Prefix of the libraries that scripts/setup builds" FORCE)
endif()
# Without /usr, CMake looks first beside the folders in PATH, where Conda and others have libraries of their own.
set(CMAKE_PREFIX_PATH ${QEL_DEPS} ${CMAKE_PREFIX_PATH} /usr)

# A game's project that adds this tree links the libraries that the runtime's headers use.
set(CMAKE_FIND_PACKAGE_TARGETS_GLOBAL ON)
find_package(Threads REQUIRED)
find_package(fmt REQUIRED)
find_package(spdlog REQUIRED)
find_package(CLI11 REQUIRED)
find_package(nlohmann_json REQUIRED)
find_package(utf8cpp REQUIRED)
find_package(PkgConfig REQUIRED)
find_package(SDL3 REQUIRED CONFIG)
find_package(Tracy QUIET)
find_package(Vulkan REQUIRED)
pkg_check_modules(libcrypto REQUIRED IMPORTED_TARGET libcrypto)
pkg_check_modules(stb REQUIRED IMPORTED_TARGET stb)
pkg_check_modules(tomlplusplus REQUIRED IMPORTED_TARGET tomlplusplus)
pkg_check_modules(xxhash REQUIRED IMPORTED_TARGET libxxhash)
# Only the static library holds the decoder of bare LZX streams.
find_library(QEL_MSPACK libmspack.a REQUIRED)
if(QEL_TESTS)
  find_package(Catch2 3 QUIET)
  if(Catch2_FOUND)
    include(Catch)
  else()
    message(STATUS "The tests are left out: scripts/setup tests installs what they need")
    set(QEL_TESTS OFF)
  endif()
endif()

add_library(qel_inja INTERFACE)
target_include_directories(qel_inja SYSTEM INTERFACE ${QEL_DEPS}/include)
target_link_libraries(qel_inja INTERFACE nlohmann_json::nlohmann_json)
