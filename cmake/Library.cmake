# The shared library, made of all folders, and its installation. An application says
#   find_package(vaultine REQUIRED)
#   target_link_libraries(application vaultine::vaultine)
include(CMakePackageConfigHelpers)
include(GNUInstallDirs)
set(headers ${CMAKE_INSTALL_INCLUDEDIR}/vaultine)

get_property(folders GLOBAL PROPERTY VELMAR_FOLDERS)
list(TRANSFORM folders REPLACE "(.+)" "$<TARGET_OBJECTS:\\1>" OUTPUT_VARIABLE objects)
add_library(vaultine SHARED ${objects})
add_library(vaultine::vaultine ALIAS vaultine)
target_link_libraries(vaultine PRIVATE ${folders})
target_compile_features(vaultine INTERFACE cxx_std_20)
target_include_directories(vaultine INTERFACE
  $<BUILD_INTERFACE:${PROJECT_SOURCE_DIR}/source/velmar/include>
  $<BUILD_INTERFACE:${PROJECT_SOURCE_DIR}/source/velmar>
  $<BUILD_INTERFACE:${PROJECT_BINARY_DIR}/rest>
  $<INSTALL_INTERFACE:${headers}>)

# Applications have the sizes of the engine's classes and its inline functions compiled in. A library with other headers has another name,
# so that it is installed beside the one that they were built with.
include(cmake/Headers.cmake)
list(TRANSFORM headers_of_applications PREPEND ${source}/)
set_property(DIRECTORY ${PROJECT_SOURCE_DIR} APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${headers_of_applications})
set(digests)
foreach(header ${headers_of_applications})
  file(SHA256 ${header} digest)
  string(APPEND digests ${digest})
endforeach()
string(SHA256 digest "${digests}")
string(SUBSTRING ${digest} 0 8 digest)
set_target_properties(vaultine PROPERTIES VERSION ${PROJECT_VERSION}-${digest} SOVERSION ${PROJECT_VERSION}-${digest})
if(NOT VELMAR_SANITIZER)
  target_link_options(vaultine PRIVATE LINKER:--no-undefined)
endif()

install(TARGETS vaultine EXPORT vaultine)
install(EXPORT vaultine NAMESPACE vaultine:: FILE vaultine-config.cmake
  DESTINATION ${CMAKE_INSTALL_LIBDIR}/cmake/vaultine)
write_basic_package_version_file(${PROJECT_BINARY_DIR}/vaultine-config-version.cmake
  COMPATIBILITY SameMajorVersion)
install(FILES ${PROJECT_BINARY_DIR}/vaultine-config-version.cmake
  DESTINATION ${CMAKE_INSTALL_LIBDIR}/cmake/vaultine)
install(CODE "set(headers \"${headers}\")")
install(SCRIPT ${PROJECT_SOURCE_DIR}/cmake/InstallHeaders.cmake)
