# folder(NAME [USES targets...] [LINKS libraries...] [CONCURRENT] [SINGLY] [SHARDS number])
#
# One call describes one source folder. Every .cpp in it belongs to the library
# NAME, except x_test.cpp (together the program NAME_test) and x_benchmark.cpp
# (together NAME_benchmark, built without a sanitizer only). New files are
# picked up by themselves.
#
# A .html, .js, .css, .json or .md beside the code is compiled into the program: page.js becomes the
# std::string_view page_js of the header "FOLDER/page.js.h". A README.md is for people only.
#
# Its files are compiled eight at a time, as if they were one, which takes less than half of the time. So
# none may have a name for itself that another has, too. So are its tests, four at a time. SINGLY is for
# folders whose files are alike, and each of which is read better with such names.
#
# USES names other folders, LINKS outside libraries. CONCURRENT folders run
# their tests under the thread sanitizer as well. SHARDS are for the tests that take longest: they run
# in that many processes, side by side, as NAME.0, NAME.1 and so on, and begin before all others.
if(SANITIZER STREQUAL none)
  find_package(benchmark REQUIRED)
endif()

add_custom_target(all_benchmarks)
add_library(ignore_broken_pipes OBJECT ${PROJECT_SOURCE_DIR}/cmake/ignore_broken_pipes.cpp)

# embed(FILE HEADER): names the header that will hold the text of a file.
function(embed text header)
  cmake_path(RELATIVE_PATH text BASE_DIRECTORY ${PROJECT_SOURCE_DIR}/src OUTPUT_VARIABLE path)
  set(made ${CMAKE_BINARY_DIR}/embedded/${path}.h)
  add_custom_command(OUTPUT ${made} DEPENDS ${text} ${PROJECT_SOURCE_DIR}/cmake/embed.cmake
    COMMAND ${CMAKE_COMMAND} -D TEXT=${text} -D HEADER=${made}
      -P ${PROJECT_SOURCE_DIR}/cmake/embed.cmake)
  set(${header} ${made} PARENT_SCOPE)
endfunction()

# together(NAME NUMBER SOURCES FILES): names the files that each have so many of these. CMake could make
# them, too, but with absolute paths, so that no two checkouts could share what they compile.
function(together name most sources files)
  set(made)
  while(sources)
    list(SUBLIST sources 0 ${most} some)
    list(REMOVE_ITEM sources ${some})
    set(text)
    foreach(source ${some})
      cmake_path(RELATIVE_PATH source BASE_DIRECTORY ${PROJECT_SOURCE_DIR}/src)
      string(APPEND text "#include \"${source}\"\n")
    endforeach()
    list(LENGTH made number)
    set(file ${CMAKE_CURRENT_BINARY_DIR}/${name}_${number}.cpp)
    file(CONFIGURE OUTPUT ${file} CONTENT "${text}" @ONLY)
    list(APPEND made ${file})
  endwhile()
  set(${files} ${made} PARENT_SCOPE)
endfunction()

function(folder name)
  cmake_parse_arguments(PARSE_ARGV 1 it "CONCURRENT;SINGLY" "SHARDS" "USES;LINKS")
  file(GLOB sources CONFIGURE_DEPENDS *.cpp)
  file(GLOB tests CONFIGURE_DEPENDS *_test.cpp)
  file(GLOB benchmarks CONFIGURE_DEPENDS *_benchmark.cpp)
  list(FILTER sources EXCLUDE REGEX "(_test|_benchmark|/main)\\.cpp$")

  if(NOT it_SINGLY)
    together(together 8 "${sources}" sources)
  endif()

  file(GLOB texts CONFIGURE_DEPENDS *.html *.js *.css *.json *.md)
  list(FILTER texts EXCLUDE REGEX "/README\\.md$")
  foreach(text ${texts})
    embed(${text} header)
    list(APPEND sources ${header})
  endforeach()

  if(sources)
    add_library(${name} STATIC ${sources})
    target_include_directories(${name} PUBLIC ${PROJECT_SOURCE_DIR}/src)
    if(texts)
      target_include_directories(${name} PRIVATE ${CMAKE_BINARY_DIR}/embedded)
    endif()
    target_link_libraries(${name} PUBLIC ${it_USES} ${it_LINKS} Threads::Threads)
    precompile(${name} precompiled)
  else()
    add_library(${name} INTERFACE)
    target_include_directories(${name} INTERFACE ${PROJECT_SOURCE_DIR}/src)
    target_link_libraries(${name} INTERFACE ${it_USES} ${it_LINKS} Threads::Threads)
  endif()

  if(tests)
    if(NOT it_SINGLY)
      together(tests 4 "${tests}" tests)
    endif()
    add_executable(${name}_test EXCLUDE_FROM_ALL ${tests})
    target_link_libraries(${name}_test PRIVATE ${name} ignore_broken_pipes GTest::gmock
      GTest::gtest_main)
    precompile(${name}_test precompiled_tests)
    set(last 0)
    if(it_SHARDS)
      math(EXPR last "${it_SHARDS} - 1")
    endif()
    math(EXPR shards "${last} + 1")
    foreach(shard RANGE ${last})
      set(run ${name})
      if(it_SHARDS)
        set(run ${name}.${shard})
      endif()
      add_test(NAME ${run} COMMAND ${name}_test)
      # On a bad day the slowest take a third of that. Shards of one program write their results side
      # by side.
      set_tests_properties(${run} PROPERTIES TIMEOUT 1500
        ENVIRONMENT "GTEST_TOTAL_SHARDS=${shards};GTEST_SHARD_INDEX=${shard}"
        ENVIRONMENT_MODIFICATION "GTEST_OUTPUT=string_append:${shard}/")
      if(it_SHARDS)
        set_tests_properties(${run} PROPERTIES COST 1)
      endif()
      if(it_CONCURRENT)
        set_tests_properties(${run} PROPERTIES LABELS concurrent)
      endif()
    endforeach()
  endif()

  if(benchmarks AND SANITIZER STREQUAL none)
    add_executable(${name}_benchmark EXCLUDE_FROM_ALL ${benchmarks})
    target_link_libraries(${name}_benchmark PRIVATE ${name} ignore_broken_pipes
      benchmark::benchmark_main)
    add_dependencies(all_benchmarks ${name}_benchmark)
  endif()
endfunction()

# program(NAME USES folders...): made from the main.cpp beside it. What people install is small: what
# debuggers and stack traces need stands in NAME.debug beside the program, where they look for it.
function(program name)
  cmake_parse_arguments(PARSE_ARGV 1 it "" "" "USES")
  add_executable(${name} main.cpp)
  target_link_libraries(${name} PRIVATE ${it_USES})
  if(SANITIZER STREQUAL none)
    add_custom_command(TARGET ${name} POST_BUILD WORKING_DIRECTORY $<TARGET_FILE_DIR:${name}>
      COMMAND ${CMAKE_OBJCOPY} --only-keep-debug ${name} ${name}.debug
      COMMAND ${CMAKE_OBJCOPY} --strip-debug --add-gnu-debuglink=${name}.debug ${name})
  endif()
endfunction()
