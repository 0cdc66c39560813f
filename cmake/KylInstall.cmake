# The installed package: find_package(KylGeometry) gives the target KylGeometry::KylGeometry.
include(CMakePackageConfigHelpers)

function(kyl_install_library)
  set(package ${CMAKE_INSTALL_LIBDIR}/cmake/KylGeometry)
  install(TARGETS KylGeometry EXPORT KylGeometryTargets FILE_SET HEADERS)
  install(EXPORT KylGeometryTargets NAMESPACE KylGeometry:: FILE KylGeometryConfig.cmake DESTINATION ${package})
  write_basic_package_version_file(${PROJECT_BINARY_DIR}/KylGeometryConfigVersion.cmake
    COMPATIBILITY SameMinorVersion)
  install(FILES ${PROJECT_BINARY_DIR}/KylGeometryConfigVersion.cmake DESTINATION ${package})
endfunction()
