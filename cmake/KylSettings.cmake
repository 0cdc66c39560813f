# Compiler, linker and cache settings that every target shares.

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_LINK_DEPENDS_NO_SHARED ON)  # a changed library relinks none of its users

if(NOT CMAKE_BUILD_TYPE AND NOT CMAKE_CONFIGURATION_TYPES)
  set(CMAKE_BUILD_TYPE Release CACHE STRING "Release, Checked or Threads" FORCE)
endif()

if(PROJECT_IS_TOP_LEVEL)
  set(CMAKE_CXX_FLAGS_RELEASE "-O2 -g1 -DNDEBUG")
  set(CMAKE_CXX_FLAGS_CHECKED
      "-O1 -g1 -D_GLIBCXX_ASSERTIONS -fsanitize=address,undefined -fno-sanitize-recover=all")
  set(CMAKE_CXX_FLAGS_THREADS "-O1 -g1 -fsanitize=thread")
endif()

# No fused multiply-adds and never -ffast-math: exact predicates and NaN markers need plain doubles.
# No -march either: results would depend on the machine.
add_library(kyl_settings INTERFACE)
target_compile_options(kyl_settings INTERFACE
  -Wall -Wextra -ffp-contract=off -fno-semantic-interposition
  -ffile-prefix-map=${PROJECT_SOURCE_DIR}/=
  # The sanitizers' own instructions set this warning off at random.
  $<$<CONFIG:Checked,Threads>:-Wno-maybe-uninitialized>
  # oneTBB's headers hold fences, which the thread checker doesn't see.
  $<$<CONFIG:Threads>:-Wno-tsan>)

find_program(KYL_MOLD mold)
if(KYL_MOLD)
  target_link_options(kyl_settings INTERFACE -fuse-ld=mold)
endif()

# Objects are shared between work trees: paths are hashed relative to the source folder. What a source includes is taken
# from the compiler's own list, and not found by preprocessing it once more.
find_program(KYL_CCACHE ccache)
if(KYL_CCACHE AND NOT CMAKE_CXX_COMPILER_LAUNCHER)
  set(CMAKE_CXX_COMPILER_LAUNCHER ${CMAKE_COMMAND} -E env
      CCACHE_BASEDIR=${PROJECT_SOURCE_DIR} CCACHE_NOHASHDIR=1 CCACHE_DEPEND=1
      CCACHE_SLOPPINESS=pch_defines,time_macros CCACHE_PCH_EXTSUM=1 ${KYL_CCACHE})
endif()

# kyl_precompile(target headers...): precompiles system headers for a target.
# g++ never writes the same precompiled header twice. So that the cache knows an equal one again, a
# ".sum" file beside it holds what it is made of: its headers and the versions of their packages.
find_program(KYL_DPKG_QUERY dpkg-query)
if(KYL_DPKG_QUERY AND EXISTS /var/lib/dpkg/status)
  set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS /var/lib/dpkg/status)
  execute_process(
    COMMAND ${KYL_DPKG_QUERY} -W libstdc++-*-dev libc6-dev linux-libc-dev libtbb-dev libfmt-dev libgtest-dev
    OUTPUT_VARIABLE KYL_PACKAGE_VERSIONS ERROR_QUIET)
endif()
function(kyl_precompile target)
  target_precompile_headers(${target} PRIVATE ${ARGN})
  if(KYL_PACKAGE_VERSIONS)
    file(CONFIGURE
      OUTPUT ${CMAKE_CURRENT_BINARY_DIR}/CMakeFiles/${target}.dir/cmake_pch.hxx.gch.sum
      CONTENT "${ARGN}\n${CMAKE_CXX_COMPILER_VERSION} ${CMAKE_BUILD_TYPE}\n${KYL_PACKAGE_VERSIONS}" @ONLY)
  endif()
endfunction()
