# What all targets share, and the functions that make a folder's library, its tests and its benchmark.
set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_CXX_VISIBILITY_PRESET hidden)
set(CMAKE_VISIBILITY_INLINES_HIDDEN ON)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)

find_program(VELMAR_CCACHE ccache)
if(VELMAR_CCACHE AND NOT DEFINED CMAKE_CXX_COMPILER_LAUNCHER)
  set(CMAKE_CXX_COMPILER_LAUNCHER ${VELMAR_CCACHE})
endif()

set(VELMAR_SANITIZER "" CACHE STRING "What all code is built with: address,undefined or thread")
if(VELMAR_SANITIZER)
  # A report ends the program, so that no test passes with one.
  add_compile_options(-fsanitize=${VELMAR_SANITIZER} -fno-sanitize-recover=all -fno-omit-frame-pointer)
  add_link_options(-fsanitize=${VELMAR_SANITIZER})
endif()

find_package(ICU 70 REQUIRED COMPONENTS uc i18n)
find_package(Boost 1.74 REQUIRED)
find_package(OpenSSL 3 REQUIRED)
find_package(ZLIB REQUIRED)
find_package(Threads REQUIRED)
find_package(GTest REQUIRED)
enable_testing()

add_library(velmar_settings INTERFACE)
target_compile_options(velmar_settings INTERFACE -Wall -Wextra)
target_include_directories(velmar_settings INTERFACE
  ${PROJECT_SOURCE_DIR}/source/velmar ${PROJECT_SOURCE_DIR}/source/velmar/include)

# velmar_folder(NAME FOLDER [lower folders and libraries ...])
function(velmar_folder name folder)
  file(GLOB sources CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/${folder}/*.cpp)
  if(NOT sources)
    return()
  endif()
  add_library(${name} STATIC ${sources})
  target_link_libraries(${name} PUBLIC velmar_settings ${ARGN})
endfunction()
