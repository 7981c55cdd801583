# What nearly every file includes, read once: the standard library, and for tests
# GoogleTest too. Nothing of ours is in it, so it never has to be made again.
#
# With a sanitizer, the code that comes with them, such as that of std::string, is compiled once as
# well, into the library of the same name. It is whole there, and programs for people stay small.
#
# precompile(TARGET precompiled|precompiled_tests)
find_package(GTest REQUIRED)
find_package(Threads REQUIRED)

set(headers <algorithm> <array> <atomic> <chrono> <filesystem> <fstream> <functional> <map>
  <memory> <optional> <ranges> <set> <span> <string> <string_view> <system_error> <utility>
  <variant> <vector>)

if(NOT SANITIZER STREQUAL none)
  set(types ${PROJECT_SOURCE_DIR}/cmake/shared_types.h)
  set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${types})
  file(SHA256 ${types} types_sum)
  set(with_code "SHELL:-Xclang -fmodules-codegen" "SHELL:-Xclang -building-pch-with-obj")
endif()

function(add_precompiled name)
  add_library(${name} STATIC ${PROJECT_SOURCE_DIR}/cmake/precompiled.cpp)
  target_precompile_headers(${name} PRIVATE ${ARGN} ${types})
  target_compile_options(${name} PRIVATE "SHELL:-Xclang -fno-pch-timestamp" ${with_code})
  # For ccache. The compiler's version and flags count anyway.
  string(SHA256 sum "${ARGN} ${types_sum}")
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
  target_link_libraries(${target} PUBLIC ${from})
endfunction()
