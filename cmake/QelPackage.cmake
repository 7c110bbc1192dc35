# The SDK's package for games: by find_package(qelvane) in an installed tree, or in this build
# folder by qelvane_DIR; or by add_subdirectory of this source tree. All three provide the same
# targets and functions.

include(CMakePackageConfigHelpers)
include(GNUInstallDirs)
include(${CMAKE_CURRENT_LIST_DIR}/qelvaneFunctions.cmake)

set(package_dir ${CMAKE_INSTALL_LIBDIR}/cmake/qelvane)
configure_package_config_file(${CMAKE_CURRENT_LIST_DIR}/qelvaneConfig.cmake.in
  ${PROJECT_BINARY_DIR}/qelvaneConfig.cmake INSTALL_DESTINATION ${package_dir})
write_basic_package_version_file(${PROJECT_BINARY_DIR}/qelvaneConfigVersion.cmake COMPATIBILITY SameMinorVersion)
configure_file(${CMAKE_CURRENT_LIST_DIR}/qelvaneFunctions.cmake ${PROJECT_BINARY_DIR}/qelvaneFunctions.cmake COPYONLY)

set_target_properties(qelruntime PROPERTIES EXPORT_NAME runtime)
if(NOT PROJECT_IS_TOP_LEVEL)
  # As from an installed SDK, a game's own warning options do not apply to the headers.
  set_target_properties(qelruntime PROPERTIES SYSTEM ON)
endif()
set_target_properties(qelvane PROPERTIES INSTALL_RPATH "$ORIGIN/../${CMAKE_INSTALL_LIBDIR}")
install(TARGETS qelruntime qelvane qel_guest_code_options EXPORT qelvaneTargets)
install(TARGETS qeld3d12 qelgpu-xenos EXPORT qelvaneTargets LIBRARY DESTINATION ${CMAKE_INSTALL_LIBDIR})
install(FILES $<TARGET_FILE_DIR:qelruntime>/libSDL3.so.0 DESTINATION ${CMAKE_INSTALL_LIBDIR})
install(DIRECTORY include/qel ${QEL_DEPS}/include/imgui DESTINATION ${CMAKE_INSTALL_INCLUDEDIR})
install(EXPORT qelvaneTargets NAMESPACE qel:: DESTINATION ${package_dir})
install(FILES ${PROJECT_BINARY_DIR}/qelvaneConfig.cmake ${PROJECT_BINARY_DIR}/qelvaneConfigVersion.cmake
  cmake/qelvaneFunctions.cmake DESTINATION ${package_dir})
export(EXPORT qelvaneTargets NAMESPACE qel:: FILE ${PROJECT_BINARY_DIR}/qelvaneTargets.cmake)
