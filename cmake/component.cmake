# component(NAME LIBRARIES…): the library made of this folder's sources, linked with the given libraries.
#   *_test.cpp   become one test program, NAME-test
#   *_bench.cpp  become one benchmark program, NAME-bench, for ./dev bench
#   *_fuzz.cpp   become a fuzz target each; they find little unless FUZZ is on, as in ./dev fuzz
option(FUZZ "Tell the fuzz targets which code their inputs reach" OFF)
if(FUZZ)
  add_compile_options(-fsanitize=fuzzer-no-link)
endif()

function(component name)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS *.cpp)
  list(FILTER sources EXCLUDE REGEX "/bin/")  # programs
  foreach(kind test bench fuzz)
    set(${kind}_sources ${sources})
    list(FILTER ${kind}_sources INCLUDE REGEX "_${kind}\\.cpp$")
    list(FILTER sources EXCLUDE REGEX "_${kind}\\.cpp$")
  endforeach()

  if(sources)
    add_library(${name} STATIC ${sources})
    set(scope PUBLIC)
  else()
    add_library(${name} INTERFACE)
    set(scope INTERFACE)
  endif()
  target_include_directories(${name} ${scope} ${CMAKE_SOURCE_DIR}/lib ${CMAKE_SOURCE_DIR})
  target_link_libraries(${name} ${scope} ${ARGN})

  if(test_sources)
    add_executable(${name}-test ${test_sources})
    target_link_libraries(${name}-test ${name} gmock gtest gtest_main Threads::Threads)
    target_compile_options(${name}-test PRIVATE -O0 -U_FORTIFY_SOURCE)  # they take longer to compile than to run
    add_test(NAME ${name} COMMAND ${name}-test --gtest_brief=1)
    set_tests_properties(${name} PROPERTIES TIMEOUT 600)
  endif()
  if(bench_sources)
    add_executable(${name}-bench ${bench_sources})
    target_link_libraries(${name}-bench ${name} Threads::Threads)
  endif()
  foreach(source ${fuzz_sources})
    get_filename_component(target ${source} NAME_WE)
    add_executable(${target} ${source})
    target_link_libraries(${target} ${name})
    target_link_options(${target} PRIVATE -fsanitize=fuzzer)
  endforeach()
endfunction()
