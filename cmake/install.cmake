# Installs the two libraries, their headers and a package that find_package(quellixer) finds.
include(CMakePackageConfigHelpers)

install(TARGETS quellixer quellixerHost EXPORT quellixerTargets
  LIBRARY DESTINATION ${CMAKE_INSTALL_LIBDIR})
install(DIRECTORY lib/ DESTINATION ${CMAKE_INSTALL_INCLUDEDIR}/quellixer
  FILES_MATCHING PATTERN "*.h" PATTERN "*Int.h" EXCLUDE)
install(FILES ${guestRpc}.h DESTINATION ${CMAKE_INSTALL_INCLUDEDIR}/quellixer/net)
install(DIRECTORY platform DESTINATION ${CMAKE_INSTALL_INCLUDEDIR}/quellixer
  FILES_MATCHING PATTERN "*.h" PATTERN "*Int.h" EXCLUDE)

set(packageFolder ${CMAKE_INSTALL_LIBDIR}/cmake/quellixer)
install(EXPORT quellixerTargets NAMESPACE quellixer:: DESTINATION ${packageFolder}
  FILE quellixerConfig.cmake)
write_basic_package_version_file(${PROJECT_BINARY_DIR}/quellixerConfigVersion.cmake
  COMPATIBILITY SameMajorVersion)
install(FILES ${PROJECT_BINARY_DIR}/quellixerConfigVersion.cmake DESTINATION ${packageFolder})

file(RELATIVE_PATH toPrefix /${CMAKE_INSTALL_LIBDIR}/pkgconfig /)
configure_file(cmake/quellixer.pc.in quellixer.pc @ONLY)
install(FILES ${PROJECT_BINARY_DIR}/quellixer.pc DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig)
