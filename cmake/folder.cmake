# folder(NAME [USES targets...] [LINKS libraries...] [CONCURRENT])
#
# One call describes one source folder. Every .cpp in it belongs to the library
# NAME, except x_test.cpp (together the program NAME_test) and x_benchmark.cpp
# (together NAME_benchmark, built without a sanitizer only). New files are
# picked up by themselves.
#
# USES names other folders, LINKS outside libraries. CONCURRENT folders run
# their tests under the thread sanitizer as well.
if(SANITIZER STREQUAL none)
  find_package(benchmark REQUIRED)
endif()

add_custom_target(all_benchmarks)

function(folder name)
  cmake_parse_arguments(PARSE_ARGV 1 it "CONCURRENT" "" "USES;LINKS")
  file(GLOB sources CONFIGURE_DEPENDS *.cpp)
  file(GLOB tests CONFIGURE_DEPENDS *_test.cpp)
  file(GLOB benchmarks CONFIGURE_DEPENDS *_benchmark.cpp)
  list(FILTER sources EXCLUDE REGEX "(_test|_benchmark|/main)\\.cpp$")

  if(sources)
    add_library(${name} STATIC ${sources})
    target_include_directories(${name} PUBLIC ${PROJECT_SOURCE_DIR}/src)
    target_link_libraries(${name} PUBLIC ${it_USES} ${it_LINKS} Threads::Threads)
    precompile(${name} precompiled)
  else()
    add_library(${name} INTERFACE)
    target_include_directories(${name} INTERFACE ${PROJECT_SOURCE_DIR}/src)
    target_link_libraries(${name} INTERFACE ${it_USES} ${it_LINKS} Threads::Threads)
  endif()

  if(tests)
    add_executable(${name}_test EXCLUDE_FROM_ALL ${tests})
    target_link_libraries(${name}_test PRIVATE ${name} GTest::gmock GTest::gtest_main)
    precompile(${name}_test precompiled_tests)
    add_test(NAME ${name} COMMAND ${name}_test --gtest_brief=1)
    set_tests_properties(${name} PROPERTIES TIMEOUT 600)
    if(it_CONCURRENT)
      set_tests_properties(${name} PROPERTIES LABELS concurrent)
    endif()
  endif()

  if(benchmarks AND SANITIZER STREQUAL none)
    add_executable(${name}_benchmark EXCLUDE_FROM_ALL ${benchmarks})
    target_link_libraries(${name}_benchmark PRIVATE ${name} benchmark::benchmark_main)
    add_dependencies(all_benchmarks ${name}_benchmark)
  endif()
endfunction()
