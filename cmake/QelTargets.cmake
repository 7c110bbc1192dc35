# Settings that every target of this tree shares, and the helpers that make targets.

set(CMAKE_CXX_STANDARD 23)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS ON)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${CMAKE_CURRENT_BINARY_DIR}/bin)
set(CMAKE_LIBRARY_OUTPUT_DIRECTORY ${CMAKE_CURRENT_BINARY_DIR}/lib)
# First in each program's list. CMake's own order changes, and relinks them all, once this folder has a copy of SDL.
set(CMAKE_BUILD_RPATH ${CMAKE_LIBRARY_OUTPUT_DIRECTORY})
# A program loads the runtime when it starts, so a new runtime relinks only the targets that ask for it.
set(CMAKE_LINK_DEPENDS_NO_SHARED ON)

find_program(QEL_CCACHE ccache)
if(QEL_CCACHE AND NOT CMAKE_CXX_COMPILER_LAUNCHER)
  set(CMAKE_C_COMPILER_LAUNCHER ${QEL_CCACHE})
  # ccache caches nothing that uses a precompiled header without this leniency.
  set(CMAKE_CXX_COMPILER_LAUNCHER env CCACHE_SLOPPINESS=pch_defines,time_macros ${QEL_CCACHE})
endif()

# What code that touches guest memory or guest numbers needs: memory is reached under many types, signed
# overflow wraps as it does on the guest, a multiply and an add stay two roundings, and an endless guest
# loop stays a loop. The x86-64-v2 features are listed one by one, because -march would override a game's own.
add_library(qel_guest_code_options INTERFACE)
target_compile_options(qel_guest_code_options INTERFACE
  $<$<COMPILE_LANGUAGE:C,CXX>:-fno-strict-aliasing -fwrapv -ffp-contract=off -fno-finite-loops
    -msse4.2 -mpopcnt -mcx16 -msahf>)

add_library(qel_options INTERFACE)
target_link_libraries(qel_options INTERFACE qel_guest_code_options)
target_compile_options(qel_options INTERFACE
  $<$<COMPILE_LANGUAGE:C,CXX>:-Wall -Wextra -Werror -Wno-unused-parameter -Wno-missing-field-initializers>)
target_link_options(qel_options INTERFACE -fuse-ld=lld)
if(TARGET Tracy::TracyClient)
  target_link_libraries(qel_options INTERFACE Tracy::TracyClient)
  target_compile_definitions(qel_options INTERFACE QEL_HAS_TRACY)
endif()
if(QEL_SANITIZE)
  target_compile_options(qel_options INTERFACE -fsanitize=address,undefined -fno-sanitize=vptr,alignment
    -fno-sanitize-recover=undefined -O1 -gline-tables-only)
  # The sanitizers' library is in the compiler's own folder.
  execute_process(COMMAND ${CMAKE_CXX_COMPILER} -print-file-name=libclang_rt.asan-x86_64.so
    OUTPUT_VARIABLE sanitizer_library OUTPUT_STRIP_TRAILING_WHITESPACE)
  cmake_path(GET sanitizer_library PARENT_PATH sanitizer_folder)
  # A program must link it too when only its libraries were built so.
  set(qel_sanitizer_link_options -fsanitize=address,undefined -shared-libsan -Wl,-rpath,${sanitizer_folder})
  target_link_options(qel_options INTERFACE ${qel_sanitizer_link_options})
endif()

# Compiles the target with the tree's options and with the precompiled header. The sanitizer build goes without that
# header, so that a missing include shows there.
function(qel_use_options name)
  target_link_libraries(${name} PRIVATE qel_options)
  if(TARGET qel_precompiled)
    target_link_libraries(${name} PRIVATE qel_precompiled_options)
    target_precompile_headers(${name} REUSE_FROM qel_precompiled)
  endif()
endfunction()

if(NOT QEL_SANITIZE)
  # A target must be compiled with the same macros and code model as the header it reuses.
  add_library(qel_precompiled_options INTERFACE)
  target_link_libraries(qel_precompiled_options INTERFACE fmt::fmt spdlog::spdlog)
  target_compile_options(qel_precompiled_options INTERFACE "$<$<COMPILE_LANGUAGE:CXX>:SHELL:-Xclang -fno-pch-timestamp>")
  file(CONFIGURE OUTPUT precompiled.cpp CONTENT "")
  add_library(qel_precompiled OBJECT ${PROJECT_BINARY_DIR}/precompiled.cpp)
  target_link_libraries(qel_precompiled PRIVATE qel_options qel_precompiled_options)
  target_precompile_headers(qel_precompiled PRIVATE ${PROJECT_SOURCE_DIR}/src/precompiled.h)
endif()
set(CMAKE_CXX_COMPILE_OPTIONS_PIE -fPIC)

# One folder of a library: objects that tests may link alone and that the library takes whole, so that what
# registers itself at start-up is never dropped by the linker.
function(qel_object_library name)
  add_library(${name} OBJECT ${ARGN})
  target_include_directories(${name} PUBLIC ${PROJECT_SOURCE_DIR}/include PRIVATE ${PROJECT_SOURCE_DIR}/src)
  qel_use_options(${name})
endfunction()

# A library that is private to this tree: its users see the headers in src/ too.
function(qel_static_library name)
  add_library(${name} STATIC ${ARGN})
  target_include_directories(${name} PUBLIC ${PROJECT_SOURCE_DIR}/include ${PROJECT_SOURCE_DIR}/src)
  qel_use_options(${name})
endfunction()

# A Catch2 program whose cases ctest runs one process each, labelled with its name. PROPERTIES are those of every case.
# The time limit only ends a case that hangs: with sanitizers on a busy machine, a sound one can take minutes.
#   qel_test(core_tests SOURCES a_test.cpp b_test.cpp LIBRARIES qel_core)
function(qel_test name)
  cmake_parse_arguments(arg "" "" "SOURCES;LIBRARIES;PROPERTIES" ${ARGN})
  add_executable(${name} ${arg_SOURCES})
  target_include_directories(${name} PRIVATE ${PROJECT_SOURCE_DIR}/src ${PROJECT_SOURCE_DIR}/tests)
  target_link_libraries(${name} PRIVATE ${arg_LIBRARIES} Catch2::Catch2WithMain)
  qel_use_options(${name})
  catch_discover_tests(${name} DISCOVERY_MODE PRE_TEST PROPERTIES TIMEOUT 600 LABELS ${name} ${arg_PROPERTIES})
endfunction()

# A program for the guest: qel_guest_image(hello.xex SOURCES hello.c OPTIONS --title-id=12345678) makes the target
# guest_hello and the file guest/hello.xex in the build folder. The options are those of scripts/guestcc, and so is
# what an .elf file is. DEPENDS are the files that the sources include.
function(qel_guest_image file)
  cmake_parse_arguments(arg "" "" "SOURCES;OPTIONS;DEPENDS" ${ARGN})
  list(TRANSFORM arg_SOURCES PREPEND ${CMAKE_CURRENT_SOURCE_DIR}/)
  file(GLOB support ${PROJECT_SOURCE_DIR}/samples/guest/* ${PROJECT_SOURCE_DIR}/samples/include/*
    ${PROJECT_SOURCE_DIR}/src/kernel/*/exports.inc ${PROJECT_SOURCE_DIR}/src/kernel/xboxkrnl/audio_records.h)
  set(image ${PROJECT_BINARY_DIR}/guest/${file})
  cmake_path(GET image PARENT_PATH folder)
  add_custom_command(OUTPUT ${image}
    COMMAND ${CMAKE_COMMAND} -E make_directory ${folder}
    COMMAND ${CMAKE_COMMAND} -E env QEL_MKXEX=$<TARGET_FILE:mkxex>
      ${PROJECT_SOURCE_DIR}/scripts/guestcc ${arg_SOURCES} -o ${image} ${arg_OPTIONS}
    DEPENDS ${arg_SOURCES} ${arg_DEPENDS} ${support} ${PROJECT_SOURCE_DIR}/scripts/guestcc mkxex
    VERBATIM)
  cmake_path(GET file STEM name)
  add_custom_target(guest_${name} ALL DEPENDS ${image})
endfunction()

# A sound for a guest program: qel_xma_stream(beep.xma --tone=880 --samples=4800) makes the target xma_beep and the file
# guest/beep.xma in the build folder. The options are those of mkxma.
function(qel_xma_stream file)
  set(stream ${PROJECT_BINARY_DIR}/guest/${file})
  cmake_path(GET stream PARENT_PATH folder)
  add_custom_command(OUTPUT ${stream}
    COMMAND ${CMAKE_COMMAND} -E make_directory ${folder}
    COMMAND mkxma ${ARGN} -o ${stream}
    DEPENDS mkxma
    VERBATIM)
  cmake_path(GET file STEM name)
  add_custom_target(xma_${name} ALL DEPENDS ${stream})
endfunction()
