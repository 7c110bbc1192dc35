# Tests that use the GPU run on lavapipe under the Khronos validation layer, which also runs spirv-val on every shader
# module. The first validation error or warning aborts the process.

# For the ENVIRONMENT property of a test that is not a qel_gpu_test program.
set(gpu_leak_options suppressions='${PROJECT_SOURCE_DIR}/tests/gpu_leaks.supp':print_suppressions=0)
set(QEL_GPU_TEST_ENVIRONMENT
  VK_DRIVER_FILES=${QEL_DEPS}/share/lavapipe.json QEL_D3D12_TEST=validate LSAN_OPTIONS=${gpu_leak_options})

add_library(qel_gpu_test_environment OBJECT ${PROJECT_SOURCE_DIR}/tests/gpu_environment.cpp)
target_link_libraries(qel_gpu_test_environment PUBLIC qelruntime)
target_compile_definitions(qel_gpu_test_environment PRIVATE
  LAVAPIPE_MANIFEST="${QEL_DEPS}/share/lavapipe.json" LEAK_OPTIONS="${gpu_leak_options}")
qel_use_options(qel_gpu_test_environment)

# As qel_test. The program sets that environment for itself and its children, so it can also be run by hand.
function(qel_gpu_test name)
  qel_test(${name} ${ARGN})
  target_link_libraries(${name} PRIVATE qel_gpu_test_environment)
  add_dependencies(${name} qeld3d12)
endfunction()
