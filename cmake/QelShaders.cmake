# Built-in shaders: GLSL, compiled to SPIR-V at build time.

find_program(QEL_GLSLANG glslangValidator REQUIRED)

# qel_shader(target shaders/resolve.comp [NAME resolve_32bpp] [DEFINES BPP=32 SCALED])
#
# The target's sources can then include "shaders/NAME.h", which defines the word array qel::shaders::NAME. The default
# NAME is the file name with '_' for '.'. The extension gives the stage. Shaders may include files beside them and
# "d3d12_registers.glsl". Call this in the folder that defines the target.
function(qel_shader target source)
  cmake_parse_arguments(PARSE_ARGV 2 arg "" "NAME" "DEFINES")
  cmake_path(ABSOLUTE_PATH source)
  if(NOT arg_NAME)
    cmake_path(GET source FILENAME arg_NAME)
    string(REPLACE "." "_" arg_NAME ${arg_NAME})
  endif()
  cmake_path(GET source EXTENSION LAST_ONLY extension)
  set(stages .vert .tesc .tese .geom .frag .comp)
  list(FIND stages ${extension} stage)
  if(stage EQUAL -1)
    message(FATAL_ERROR "${source}: the extension must be one of ${stages}")
  endif()
  list(TRANSFORM arg_DEFINES PREPEND -D)

  set(folder ${CMAKE_CURRENT_BINARY_DIR}/${target}_generated)
  set(words ${folder}/shaders/${arg_NAME}.inc)
  file(CONFIGURE OUTPUT ${folder}/shaders/${arg_NAME}.h CONTENT "#pragma once\n#include <cstdint>
namespace qel::shaders {\ninline constexpr uint32_t ${arg_NAME}[] = {\n#include \"${arg_NAME}.inc\"\n};\n}\n")
  add_custom_command(OUTPUT ${words}
    COMMAND ${QEL_GLSLANG} --quiet --target-env vulkan1.3 -DSTAGE=${stage} ${arg_DEFINES}
      -I${PROJECT_SOURCE_DIR}/src/d3d12_vulkan/glsl -x --depfile ${words}.d -o ${words} ${source}
    DEPENDS ${source}
    DEPFILE ${words}.d
    COMMENT "Compiling shader ${arg_NAME}"
    VERBATIM)
  target_sources(${target} PRIVATE ${words})
  target_include_directories(${target} PRIVATE ${folder})
endfunction()
