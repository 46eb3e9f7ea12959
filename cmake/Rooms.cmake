# A room is a folder of sources that is built into one library, named after its path: src/ktlib/base is ktlib-base.
#
#   room(USES ktlib-base SYSTEM system::icu)   in the folder's CMakeLists.txt
#   room_tests(ktlib-base)                      in the folder of the same name below tests/
#
# New files are found by themselves.

function(room)
    cmake_parse_arguments(ROOM "" "" "USES;SYSTEM" ${ARGN})
    cmake_path(RELATIVE_PATH CMAKE_CURRENT_SOURCE_DIR BASE_DIRECTORY ${CMAKE_SOURCE_DIR} OUTPUT_VARIABLE path)
    string(REGEX REPLACE "^src/" "" path ${path})
    string(REPLACE "/" "-" name ${path})
    file(GLOB sources CONFIGURE_DEPENDS *.cpp)

    if(NOT sources)
        set(sources ${CMAKE_SOURCE_DIR}/src/Precompiled.cpp)
    endif()
    add_library(${name} STATIC ${sources})
    target_include_directories(${name} PUBLIC ${CMAKE_SOURCE_DIR}/src)
    target_precompile_headers(${name} REUSE_FROM precompiled)
    target_link_libraries(${name} PUBLIC ${ROOM_USES} PRIVATE ${ROOM_SYSTEM} Threads::Threads)
endfunction()

# One program of tests for the rooms named. It runs in its source folder, where its data lies.
function(room_tests)
    cmake_path(RELATIVE_PATH CMAKE_CURRENT_SOURCE_DIR BASE_DIRECTORY ${CMAKE_SOURCE_DIR}/tests OUTPUT_VARIABLE path)
    string(REPLACE "/" "-" name test-${path})
    file(GLOB sources CONFIGURE_DEPENDS *.cpp)
    if(NOT sources)
        return()
    endif()

    add_executable(${name} ${sources})
    target_include_directories(${name} PRIVATE ${CMAKE_SOURCE_DIR}/tests)
    target_precompile_headers(${name} REUSE_FROM precompiled-tests)
    target_link_libraries(${name} PRIVATE ${ARGN} GTest::gmock GTest::gtest_main Threads::Threads)
    add_test(NAME ${path} COMMAND ${name} WORKING_DIRECTORY ${CMAKE_CURRENT_SOURCE_DIR})
    set_tests_properties(${path} PROPERTIES TIMEOUT 300)
endfunction()

# A program for each *Bench.cpp of a folder below bench/, with the rooms and packages that they measure.
function(room_benchmarks)
    file(GLOB sources CONFIGURE_DEPENDS *Bench.cpp)
    foreach(source IN LISTS sources)
        cmake_path(GET source STEM name)
        add_executable(${name} ${source})
        target_link_libraries(${name} PRIVATE ${ARGN} benchmark::benchmark_main Threads::Threads)
    endforeach()
endfunction()
