# Finds sources, tests, examples and benchmarks by their place and name.

find_package(TBB REQUIRED)
find_package(Eigen3 REQUIRED)
find_package(fmt REQUIRED)
find_package(spdlog REQUIRED)
find_package(jsoncpp REQUIRED)
find_package(TinyGLTF REQUIRED)
find_library(KYL_MBEDCRYPTO mbedcrypto REQUIRED)  # comes without a package of its own

# System headers only: the project's own would stand there with their absolute path, and a second
# work tree would find nothing in the compiler cache.
# And only what most sources use: every source pays for the templates that these headers leave to instantiate.
set(KYL_PRECOMPILED
  <algorithm> <array> <atomic> <bit> <chrono> <cmath> <concepts> <cstdint> <cstring> <deque> <functional> <iterator>
  <limits> <map> <memory> <mutex> <numbers> <numeric> <optional> <ranges> <set> <span> <string> <string_view>
  <type_traits> <unordered_map> <unordered_set> <utility> <variant> <vector>)

# The library: every source below kyl/ but the tests and what only tests share.
function(kyl_add_library)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS RELATIVE ${PROJECT_SOURCE_DIR} kyl/*.cpp)
  list(FILTER sources EXCLUDE REGEX "_test\\.cpp$|^kyl/testing/")
  add_library(KylGeometry SHARED ${sources})
  add_library(KylGeometry::KylGeometry ALIAS KylGeometry)
  set_target_properties(KylGeometry PROPERTIES
    VERSION ${PROJECT_VERSION} SOVERSION ${PROJECT_VERSION_MAJOR})
  target_compile_features(KylGeometry PUBLIC cxx_std_20)
  target_include_directories(KylGeometry PUBLIC
    $<BUILD_INTERFACE:${PROJECT_SOURCE_DIR}> $<INSTALL_INTERFACE:${CMAKE_INSTALL_INCLUDEDIR}>)
  target_link_libraries(KylGeometry PRIVATE
    $<BUILD_INTERFACE:kyl_settings> $<BUILD_INTERFACE:TBB::tbb> $<BUILD_INTERFACE:Eigen3::Eigen>
    $<BUILD_INTERFACE:fmt::fmt> $<BUILD_INTERFACE:spdlog::spdlog> $<BUILD_INTERFACE:JsonCpp::JsonCpp>
    $<BUILD_INTERFACE:TinyGLTF::TinyGLTF> $<BUILD_INTERFACE:${KYL_MBEDCRYPTO}>)
  target_link_options(KylGeometry PRIVATE -Wl,--no-undefined)

  # Written into files. SOURCE_DATE_EPOCH in the environment fixes the date.
  string(REPLACE "." "," version ${PROJECT_VERSION})
  string(TIMESTAMP date "%d,%m,%Y" UTC)
  string(REGEX REPLACE "(^|,)0" "\\1" date ${date})
  set_source_files_properties(kyl/platform/System.cpp PROPERTIES
    COMPILE_DEFINITIONS "KYL_VERSION=${version};KYL_BUILD_DATE=${date}")

  kyl_precompile(KylGeometry ${KYL_PRECOMPILED})

  # The headers that are installed. The release preset also compiles each alone: the precompiled header
  # would hide an include that is missing, and users of the library don't have it.
  file(GLOB_RECURSE headers CONFIGURE_DEPENDS kyl/*.h)
  list(FILTER headers EXCLUDE REGEX "/kyl/testing/|_internal\\.h$")
  target_sources(KylGeometry PUBLIC FILE_SET HEADERS BASE_DIRS ${PROJECT_SOURCE_DIR} FILES ${headers})
  if(CMAKE_VERIFY_INTERFACE_HEADER_SETS)
    add_custom_target(headers ALL)
    add_dependencies(headers KylGeometry_verify_interface_header_sets)
  endif()
endfunction()

# One test program and one ctest entry per folder: kyl/data/cloud/*_test.cpp gives data_cloud_test. The target "tests"
# builds all that ctest runs.
function(kyl_add_tests)
  find_package(GTest REQUIRED)
  add_custom_target(tests)

  file(GLOB_RECURSE shared CONFIGURE_DEPENDS RELATIVE ${PROJECT_SOURCE_DIR} kyl/testing/*.cpp)
  list(FILTER shared EXCLUDE REGEX "_test\\.cpp$")
  add_library(kyl_testing OBJECT ${shared})
  target_link_libraries(kyl_testing PUBLIC KylGeometry kyl_settings GTest::gtest TBB::tbb fmt::fmt JsonCpp::JsonCpp)

  # Holds the precompiled header of all test programs; must be a program itself, since -fPIE is part of it.
  file(CONFIGURE OUTPUT ${PROJECT_BINARY_DIR}/test_pch.cpp CONTENT "int main() {}\n")
  add_executable(test_pch ${PROJECT_BINARY_DIR}/test_pch.cpp)
  target_link_libraries(test_pch PRIVATE KylGeometry kyl_settings GTest::gtest TBB::tbb fmt::fmt)
  # Tests compile in two thirds of the time with this, and run as fast. The warning is a false alarm then.
  set(quick $<$<CONFIG:Release>:-Og> $<$<CONFIG:Release>:-Wno-mismatched-new-delete>)
  target_compile_options(test_pch PRIVATE ${quick})
  kyl_precompile(test_pch ${KYL_PRECOMPILED} <gtest/gtest.h>)

  file(GLOB_RECURSE tests CONFIGURE_DEPENDS RELATIVE ${PROJECT_SOURCE_DIR} kyl/*_test.cpp)
  set(folders "")
  foreach(test IN LISTS tests)
    cmake_path(GET test PARENT_PATH folder)
    list(APPEND folders ${folder})
    list(APPEND tests_of_${folder} ${test})
  endforeach()
  list(REMOVE_DUPLICATES folders)
  foreach(folder IN LISTS folders)
    string(REGEX REPLACE "^kyl/" "" name ${folder})
    string(REPLACE "/" "_" name ${name})
    add_executable(${name}_test ${tests_of_${folder}})
    target_link_libraries(${name}_test PRIVATE kyl_testing)
    target_compile_options(${name}_test PRIVATE ${quick})
    target_precompile_headers(${name}_test REUSE_FROM test_pch)
    add_test(NAME ${name} COMMAND ${name}_test --gtest_brief=1)
    add_dependencies(tests ${name}_test)
  endforeach()

  # The examples of the guide, the README and the headers, in a program that only has to run once.
  file(GLOB snippets CONFIGURE_DEPENDS docs/snippets/*.cpp)
  file(GLOB_RECURSE headers CONFIGURE_DEPENDS kyl/*.h)
  add_custom_command(OUTPUT snippets/list
    COMMAND ${PROJECT_SOURCE_DIR}/scripts/snippets ${PROJECT_BINARY_DIR}/snippets || true  # .ci/run is strict
    DEPENDS scripts/snippets README.md docs/guide.md ${snippets} ${headers})
  # Else a changed page would be compiled only by the next build: Ninja has looked at the examples before.
  set_source_files_properties(docs/snippets/pages.cpp PROPERTIES
    OBJECT_DEPENDS ${PROJECT_BINARY_DIR}/snippets/list)
  add_executable(snippets_test ${snippets} ${PROJECT_BINARY_DIR}/snippets/list)
  target_include_directories(snippets_test PRIVATE ${PROJECT_BINARY_DIR})
  target_compile_options(snippets_test PRIVATE -O0 -w)
  target_link_libraries(snippets_test PRIVATE kyl_testing)
  add_test(NAME snippets COMMAND snippets_test --gtest_brief=1)
  add_dependencies(tests snippets_test)

  # A program that uses the checked library must be linked with the same checks.
  add_test(NAME installed_package COMMAND ${CMAKE_COMMAND}
    -D BUILD=${PROJECT_BINARY_DIR} -D FOLDER=${PROJECT_BINARY_DIR}/consumer
    -D GENERATOR=${CMAKE_GENERATOR} -D COMPILER=${CMAKE_CXX_COMPILER}
    -D FLAGS=$<$<CONFIG:Checked>:-fsanitize=address,undefined>
    -P ${PROJECT_SOURCE_DIR}/cmake/KylConsumerTest.cmake)
endfunction()

# kyl_add_programs(folder libraries...): one program per source; bench/tables.cpp gives bench_tables.
function(kyl_add_programs folder)
  if(ARGN)
    find_package(benchmark REQUIRED)
  endif()
  file(GLOB sources CONFIGURE_DEPENDS RELATIVE ${PROJECT_SOURCE_DIR} ${folder}/*.cpp)
  foreach(source IN LISTS sources)
    cmake_path(GET source STEM name)
    if(folder STREQUAL bench)
      set(name bench_${name})
    endif()
    add_executable(${name} ${source})
    target_link_libraries(${name} PRIVATE KylGeometry kyl_settings TBB::tbb ${ARGN})
    if(folder STREQUAL examples AND TARGET tests)
      add_dependencies(tests ${name})
    endif()
  endforeach()
endfunction()
