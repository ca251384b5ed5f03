# What `cmake --install` puts into a prefix: the library, its headers, and how to find both.
include(GNUInstallDirs)
include(CMakePackageConfigHelpers)

# CMake before 3.23 knows headers by their folder, not by file sets.
install(TARGETS quorvel EXPORT quorvel LIBRARY FILE_SET HEADERS
  INCLUDES DESTINATION ${CMAKE_INSTALL_INCLUDEDIR})

set(PACKAGE_DIR ${CMAKE_INSTALL_LIBDIR}/cmake/quorvel)
install(EXPORT quorvel NAMESPACE quorvel:: FILE quorvelConfig.cmake DESTINATION ${PACKAGE_DIR})
write_basic_package_version_file(quorvelConfigVersion.cmake COMPATIBILITY SameMajorVersion)
install(FILES ${PROJECT_BINARY_DIR}/quorvelConfigVersion.cmake DESTINATION ${PACKAGE_DIR})

# Paths are relative to the file, so that it is right in whatever prefix it ends up.
file(RELATIVE_PATH INCLUDEDIR_FROM_LIBDIR
  ${CMAKE_INSTALL_FULL_LIBDIR} ${CMAKE_INSTALL_FULL_INCLUDEDIR})
configure_file(packaging/quorvel.pc.in quorvel.pc @ONLY)
install(FILES ${PROJECT_BINARY_DIR}/quorvel.pc DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig)
