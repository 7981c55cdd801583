# What nearly every file includes, read once: the standard library, and for tests
# GoogleTest too. Nothing of ours is in it, so it never has to be made again.
#
# precompile(TARGET precompiled|precompiled_tests)
find_package(GTest REQUIRED)
find_package(Threads REQUIRED)

set(headers <algorithm> <array> <atomic> <chrono> <filesystem> <fstream> <functional> <map>
  <memory> <optional> <ranges> <set> <span> <string> <string_view> <system_error> <utility>
  <variant> <vector>)

function(add_precompiled name)
  file(WRITE ${CMAKE_BINARY_DIR}/${name}.cpp "")
  add_library(${name} OBJECT ${CMAKE_BINARY_DIR}/${name}.cpp)
  target_precompile_headers(${name} PRIVATE ${ARGN})
  target_compile_options(${name} PRIVATE -Xclang -fno-pch-timestamp)
  # For ccache. The compiler's version and flags count anyway.
  string(SHA256 sum "${ARGN}")
  file(WRITE ${CMAKE_BINARY_DIR}/CMakeFiles/${name}.dir/cmake_pch.hxx.pch.sum ${sum})
endfunction()

add_precompiled(precompiled ${headers})
target_link_libraries(precompiled PRIVATE Threads::Threads)
add_precompiled(precompiled_tests ${headers} <gmock/gmock.h> <gtest/gtest.h>)
target_link_libraries(precompiled_tests PRIVATE GTest::gmock Threads::Threads)

# Clang finds the precompiled file beside the header. CMake would name it by its absolute path,
# so that no two build folders could share what they compile.
set(CMAKE_CXX_COMPILE_OPTIONS_USE_PCH -include <PCH_HEADER>)

function(precompile target from)
  target_precompile_headers(${target} REUSE_FROM ${from})
endfunction()
