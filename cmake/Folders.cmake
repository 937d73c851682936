# What all targets share, and the function that makes a folder's library.
set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_CXX_VISIBILITY_PRESET hidden)
set(CMAKE_VISIBILITY_INLINES_HIDDEN ON)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
# A warning of Debian 12's compilers, which CI uses too, is an error; a newer compiler's new warning stops nobody.
if("${CMAKE_CXX_COMPILER_ID} ${CMAKE_CXX_COMPILER_VERSION}" MATCHES "^(GNU 12|Clang 14)")
  set(known_compiler ON)
endif()
option(VELMAR_STRICT "Warnings are errors" ${known_compiler})
set(VELMAR_SANITIZER "" CACHE STRING "What all code is checked with: address,undefined or thread")
# Assertions are off in releases only.
# Lines and functions are enough to step through the code and for the stacks of crashes. Who wants to see variables takes the
# debug preset: knowing them all costs a third of the time and four gigabytes.
set(CMAKE_CXX_FLAGS_RELWITHDEBINFO "-O2 -g1")
if(VELMAR_SANITIZER)
  # Less optimised it compiles in half the time. A report ends the program, so that no test passes with one.
  set(CMAKE_CXX_FLAGS_RELWITHDEBINFO "-O1 -g1")
  # The check of virtual tables needs type information that classes declared ahead of their code don't have yet.
  add_compile_options(-fsanitize=${VELMAR_SANITIZER} -fno-sanitize=vptr -fno-sanitize-recover=all
    -fno-omit-frame-pointer)
  add_link_options(-fsanitize=${VELMAR_SANITIZER})
endif()

option(VELMAR_FUZZ "Build the fuzzers; needs clang" OFF)
if(VELMAR_FUZZ)
  add_compile_options(-fsanitize=fuzzer-no-link -DFUZZING_BUILD_MODE_UNSAFE_FOR_PRODUCTION)
endif()

find_program(VELMAR_CCACHE ccache)
if(VELMAR_CCACHE AND NOT DEFINED CMAKE_CXX_COMPILER_LAUNCHER)
  # Paths count from the project's folder, so that all checkouts share what was compiled.
  set(CMAKE_CXX_COMPILER_LAUNCHER ${CMAKE_COMMAND} -E env CCACHE_BASEDIR=${PROJECT_SOURCE_DIR}
      CCACHE_SLOPPINESS=pch_defines,time_macros ${VELMAR_CCACHE})
  add_compile_options("$<$<CXX_COMPILER_ID:Clang>:SHELL:-Xclang -fno-pch-timestamp>")
endif()

# Links the tests' programs, each of which holds most of the engine, in a fifth of the time.
find_program(VELMAR_MOLD mold)
if(VELMAR_MOLD)
  add_link_options(-fuse-ld=mold)
endif()

find_package(ICU 70 REQUIRED COMPONENTS uc i18n)
find_package(Boost 1.74 REQUIRED)
find_package(OpenSSL 3 REQUIRED)
find_package(ZLIB REQUIRED)
find_package(CURL 7.88 REQUIRED)
find_package(RapidJSON REQUIRED)
find_package(jsoncpp REQUIRED)
find_package(JPEG REQUIRED)
find_package(PNG REQUIRED)
find_package(GIF REQUIRED)
find_package(TIFF 4.5 REQUIRED)
find_package(Fontconfig REQUIRED)
find_path(TAGLIB_INCLUDE_DIR taglib/tag.h REQUIRED)
find_library(TAGLIB_LIBRARY tag REQUIRED)
find_library(DEFLATE_LIBRARY deflate REQUIRED)
find_package(ODBC REQUIRED)
find_package(Threads REQUIRED)
find_package(GTest REQUIRED)
enable_testing()

add_library(velmar_settings INTERFACE)
target_compile_options(velmar_settings INTERFACE
  -fPIC -Wall -Wextra $<$<BOOL:${VELMAR_STRICT}>:-Werror> -ffile-prefix-map=${PROJECT_SOURCE_DIR}/=)
# GCC 12 takes the short texts within std::u16string for arrays that are overrun.
if(CMAKE_CXX_COMPILER_ID STREQUAL "GNU")
  target_compile_options(velmar_settings INTERFACE
    -Wno-array-bounds -Wno-maybe-uninitialized -Wno-restrict -Wno-stringop-overflow -Wno-stringop-overread)
endif()
target_include_directories(velmar_settings INTERFACE
  ${PROJECT_SOURCE_DIR}/source/velmar ${PROJECT_SOURCE_DIR}/source/velmar/include)

# Headers that many sources read, compiled once for all folders and once for all tests.
set(common_headers <algorithm> <atomic> <condition_variable> <deque> <filesystem> <fstream> <functional> <list> <map> <memory>
  <mutex> <optional> <set> <span> <string> <string_view> <thread> <unordered_map> <vector>)
file(CONFIGURE OUTPUT ${PROJECT_BINARY_DIR}/empty.cpp CONTENT "")
add_library(velmar_headers OBJECT ${PROJECT_BINARY_DIR}/empty.cpp)
target_link_libraries(velmar_headers PRIVATE velmar_settings)
target_precompile_headers(velmar_headers PRIVATE ${common_headers})

# Most of a source's time goes into the headers and templates that its neighbours need, too, so some of a folder are compiled as one.
# Those that somebody is at work on stay alone: `./dev` lists them, so that nobody waits for more than he has changed, and that each source
# includes what it needs shows when it is written. The debug preset compiles all of them alone.
set(VELMAR_JOINED 8 CACHE STRING "How many sources are compiled as one")
# GCC stops inlining where a unit has grown by much. A joined one may grow as its sources would alone; it takes that from the precompiled
# headers, which have the same settings.
target_compile_options(velmar_settings INTERFACE
  $<$<AND:$<CXX_COMPILER_ID:GNU>,$<CONFIG:Release>>:--param=large-unit-insns=${VELMAR_JOINED}0000>)
set(at_work ${PROJECT_BINARY_DIR}/at-work)
if(NOT EXISTS ${at_work})
  file(TOUCH ${at_work})
endif()
set_property(DIRECTORY ${PROJECT_SOURCE_DIR} APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${at_work})
file(STRINGS ${at_work} at_work)

# velmar_join(TARGET SOURCE ...): those with definitions of their own stay alone, too.
function(velmar_join target)
  set(count 0)
  set(places)
  foreach(source ${ARGN})
    cmake_path(RELATIVE_PATH source BASE_DIRECTORY ${PROJECT_SOURCE_DIR} OUTPUT_VARIABLE path)
    math(EXPR place "${count} / ${VELMAR_JOINED}")
    math(EXPR count "${count} + 1")
    get_source_file_property(definitions ${source} COMPILE_DEFINITIONS)
    if(definitions OR path IN_LIST at_work OR VELMAR_JOINED EQUAL 1)
      target_sources(${target} PRIVATE ${source})
    else()
      list(APPEND places ${place})
      string(APPEND joined_${place} "#include \"${path}\"\n")
    endif()
  endforeach()
  list(REMOVE_DUPLICATES places)
  foreach(place ${places})
    set(file ${PROJECT_BINARY_DIR}/joined/${target}_${place}.cpp)
    file(CONFIGURE OUTPUT ${file} CONTENT "${joined_${place}}" @ONLY)
    target_sources(${target} PRIVATE ${file})
    # GCC takes for a header what is included, and warns of classes there that have members with names of that source alone.
    set_source_files_properties(${file} TARGET_DIRECTORY ${target} PROPERTIES INCLUDE_DIRECTORIES ${PROJECT_SOURCE_DIR}
      COMPILE_OPTIONS $<$<CXX_COMPILER_ID:GNU>:-Wno-subobject-linkage>)
  endforeach()
endfunction()

# velmar_folder(NAME FOLDER [lower folders and libraries ...])
function(velmar_folder name folder)
  file(GLOB sources CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/${folder}/*.cpp)
  add_library(${name} STATIC)
  velmar_join(${name} ${sources})
  target_link_libraries(${name} PUBLIC velmar_settings ${ARGN})
  target_precompile_headers(${name} REUSE_FROM velmar_headers)
  set_property(GLOBAL APPEND PROPERTY VELMAR_FOLDERS ${name})
endfunction()
