# What the SDK offers to the CMake files of recompiled games, which call these from generated/qelvane.cmake.

# For recompiled code. What it needs comes with qel::runtime.
function(qelvane_apply_target_settings target)
endfunction()

# qelvane_configure_target(game [GPU_PLUGINS xenos]): the game's program finds the runtime and its plug-ins beside
# itself, so its folder can be moved as a whole.
function(qelvane_configure_target target)
  cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "GPU_PLUGINS")
  set(libraries $<TARGET_FILE:qel::runtime> $<TARGET_FILE_DIR:qel::runtime>/libSDL3.so.0)
  foreach(plugin IN LISTS arg_GPU_PLUGINS)
    if(NOT TARGET qel::gpu-${plugin})
      message(FATAL_ERROR "This SDK has no GPU plug-in '${plugin}'")
    endif()
    list(APPEND libraries $<TARGET_FILE:qel::gpu-${plugin}>)
  endforeach()
  if(arg_GPU_PLUGINS)
    list(APPEND libraries $<TARGET_FILE:qel::d3d12>)
  endif()
  set_target_properties(${target} PROPERTIES BUILD_WITH_INSTALL_RPATH ON INSTALL_RPATH "$ORIGIN")
  # The copies are made after linking, so a newer library must cause a link even if the game only loads it.
  set_property(TARGET ${target} APPEND PROPERTY LINK_DEPENDS ${libraries})
  add_custom_command(TARGET ${target} POST_BUILD
    COMMAND ${CMAKE_COMMAND} -E copy_if_different ${libraries} $<TARGET_FILE_DIR:${target}> VERBATIM)
endfunction()

# qelvane_configure_module_target(library HOST game): the runtime looks for a guest library's code beside the game's
# program, by the target's name. The game may be defined later.
function(qelvane_configure_module_target target)
  cmake_parse_arguments(PARSE_ARGV 1 arg "" "HOST" "")
  set_target_properties(${target} PROPERTIES
    PREFIX ""
    LIBRARY_OUTPUT_DIRECTORY $<TARGET_FILE_DIR:${arg_HOST}>
    BUILD_WITH_INSTALL_RPATH ON
    INSTALL_RPATH "$ORIGIN")
  cmake_language(EVAL CODE "cmake_language(DEFER CALL add_dependencies [[${arg_HOST}]] [[${target}]])")
endfunction()

# qelvane_embed_metadata(game DIRECTORY folder PREFIX icons): builds the folder's files into the program, where the
# runtime finds them as "icons/NAME".
function(qelvane_embed_metadata target)
  cmake_parse_arguments(PARSE_ARGV 1 arg "" "DIRECTORY;PREFIX" "")
  file(GLOB_RECURSE files CONFIGURE_DEPENDS RELATIVE ${arg_DIRECTORY} ${arg_DIRECTORY}/*)
  set(source ${CMAKE_CURRENT_BINARY_DIR}/${target}_metadata.cpp)
  set(text "#include <qel/runtime.h>\n\n")
  set(index 0)
  foreach(file IN LISTS files)
    string(APPEND text
      "asm(\".section .rodata\\nqel_metadata_${index}: .incbin \\\"${arg_DIRECTORY}/${file}\\\"\\n\"\n"
      "    \"qel_metadata_${index}_end: .byte 0\\n.text\");\n"
      "extern \"C\" const u8 qel_metadata_${index}[], qel_metadata_${index}_end[];\n"
      "static const bool registered_${index} = qel::RegisterEmbeddedMetadataAsset(\n"
      "    \"${arg_PREFIX}/${file}\", qel_metadata_${index}, qel_metadata_${index}_end - qel_metadata_${index});\n\n")
    math(EXPR index "${index} + 1")
  endforeach()
  file(CONFIGURE OUTPUT ${source} CONTENT "${text}" @ONLY)
  list(TRANSFORM files PREPEND ${arg_DIRECTORY}/)
  set_source_files_properties(${source} PROPERTIES OBJECT_DEPENDS "${files}")
  target_sources(${target} PRIVATE ${source})
endfunction()
