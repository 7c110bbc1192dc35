# A Catch2 program of guest code that qelvane recompiled. A source is assembly with its tests in comments (see
# src/qelvane/commands/test_specs.h), or C with such an assembly file beside it. SOURCES are added to the program.
# RECOMPILER is a command that takes the place of "qelvane recompile-tests".
#   qel_recompiled_test(instruction_tests GUEST rotates.s)
function(qel_recompiled_test name)
  cmake_parse_arguments(arg "" "" "GUEST;SOURCES;RECOMPILER" ${ARGN})
  if(NOT arg_RECOMPILER)
    set(arg_RECOMPILER qelvane recompile-tests)
  endif()
  set(folder ${CMAKE_CURRENT_BINARY_DIR}/${name}.dir)
  set(binaries "")
  foreach(source IN LISTS arg_GUEST)
    cmake_path(GET source STEM stem)
    set(file ${folder}/guest/${stem})
    add_custom_command(OUTPUT ${file}.bin ${file}.map
      COMMAND ${CMAKE_COMMAND} -E make_directory ${folder}/guest
      COMMAND ${CMAKE_C_COMPILER} --target=powerpc-unknown-linux-gnu -mcpu=970 -O2 -ffreestanding -fno-builtin
        -fno-pic -fno-jump-tables -fno-asynchronous-unwind-tables -Qunused-arguments
        -c ${CMAKE_CURRENT_SOURCE_DIR}/${source} -o ${file}.o
      COMMAND ${CMAKE_LINKER} -m elf32ppc -Ttext=0x82010000 -e 0 --oformat binary ${file}.o -o ${file}.bin
      COMMAND ${CMAKE_NM} -n ${file}.o > ${file}.map
      DEPENDS ${source} VERBATIM)
    list(APPEND binaries ${file}.bin)
    list(APPEND specs ${stem}.s)
  endforeach()

  list(GET arg_RECOMPILER 0 recompiler)
  set(generated ${folder}/ppc_test_cases.cpp ${folder}/ppc_test_functions.cpp)
  add_custom_command(OUTPUT ${generated} ${folder}/ppc_config.h ${folder}/ppc_test_decls.h
    COMMAND ${arg_RECOMPILER} --bin-dir ${folder}/guest --asm-dir ${CMAKE_CURRENT_SOURCE_DIR} --output ${folder}
    DEPENDS ${recompiler} ${binaries} ${specs} VERBATIM)
  add_executable(${name} ${generated} ${arg_SOURCES})
  set_source_files_properties(${folder}/ppc_test_cases.cpp PROPERTIES COMPILE_OPTIONS -O0)
  target_include_directories(${name} PRIVATE ${folder})
  target_link_libraries(${name} PRIVATE qel_options qelruntime Catch2::Catch2WithMain)
  add_test(NAME ${name} COMMAND ${name})
  set_tests_properties(${name} PROPERTIES LABELS ${name})
endfunction()
