# One library target a room of the house, one test program an area.

add_library(velith_options INTERFACE)
target_compile_options(velith_options INTERFACE
  -Wall -Wextra -Werror -Wno-missing-field-initializers -Wno-gnu-statement-expression -pthread
  -ffile-prefix-map=${CMAKE_SOURCE_DIR}=.)
target_include_directories(velith_options INTERFACE ${CMAKE_SOURCE_DIR}/src)
target_link_options(velith_options INTERFACE -fuse-ld=mold)
if(VELITH_SANITIZE)
  if(VELITH_SANITIZE MATCHES "undefined")
    # The web view's library uses our instrumented copies of standard templates, with types that they don't know.
    set(without -fno-sanitize=vptr)
  endif()
  target_compile_options(velith_options INTERFACE
    -fsanitize=${VELITH_SANITIZE} ${without} -fno-sanitize-recover=all -fno-omit-frame-pointer -g1)
  target_link_options(velith_options INTERFACE -fsanitize=${VELITH_SANITIZE})
  add_library(velith_sanitizers OBJECT ${CMAKE_SOURCE_DIR}/cmake/sanitizers.cpp)
  target_link_libraries(velith_options INTERFACE
    $<$<STREQUAL:$<TARGET_PROPERTY:TYPE>,EXECUTABLE>:$<TARGET_OBJECTS:velith_sanitizers>>)
endif()

add_library(fmt STATIC ${CMAKE_CURRENT_LIST_DIR}/fmt.cpp)
target_compile_options(fmt PRIVATE $<TARGET_PROPERTY:velith_options,INTERFACE_COMPILE_OPTIONS>)
target_link_libraries(velith_options INTERFACE fmt)

include(${CMAKE_CURRENT_LIST_DIR}/precompiled.cmake)

find_program(CCACHE ccache)
if(CCACHE)
  set(launcher env CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=1 CCACHE_PCH_EXTSUM=1
    CCACHE_SLOPPINESS=pch_defines,time_macros ${CCACHE})
  set(CMAKE_C_COMPILER_LAUNCHER ${launcher})
  set(CMAKE_CXX_COMPILER_LAUNCHER ${launcher})
endif()

# The sources of a folder, without those of rooms further down.
function(velith_sources out)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS *.cpp)
  file(GLOB_RECURSE inner CONFIGURE_DEPENDS CMakeLists.txt)
  foreach(list IN LISTS inner)
    cmake_path(GET list PARENT_PATH folder)
    if(NOT folder STREQUAL CMAKE_CURRENT_SOURCE_DIR)
      list(FILTER sources EXCLUDE REGEX "^${folder}/")
    endif()
  endforeach()
  set(${out} ${sources} PARENT_SCOPE)
endfunction()

# velith_room(name [DEPENDS room...] [LIBRARIES target...]): LIBRARIES stay private to the room, except that
# they are linked. A room is a folder of src with all that lies below it.
function(velith_room name)
  cmake_parse_arguments(PARSE_ARGV 1 ROOM "" "" "DEPENDS;LIBRARIES")
  velith_sources(sources)
  list(TRANSFORM ROOM_DEPENDS PREPEND velith_)
  add_library(velith_${name} STATIC EXCLUDE_FROM_ALL ${sources})
  target_link_libraries(velith_${name} PUBLIC velith_options ${ROOM_DEPENDS} PRIVATE ${ROOM_LIBRARIES})
  target_precompile_headers(velith_${name} REUSE_FROM precompiled_for_rooms)
endfunction()

# velith_test(area ROOMS room... [LIBRARIES target...] [DESKTOP] [THREADS])
# DESKTOP runs the program in the private desktop. THREADS builds it under the thread sanitizer as well: no
# such program may touch GTK.
function(velith_test area)
  cmake_parse_arguments(PARSE_ARGV 1 TEST "DESKTOP;THREADS" "" "ROOMS;LIBRARIES")
  if(VELITH_SANITIZE STREQUAL "thread" AND NOT TEST_THREADS)
    return()
  endif()
  velith_sources(sources)
  list(TRANSFORM TEST_ROOMS PREPEND velith_)
  add_executable(${area}_test ${sources})
  target_link_libraries(${area}_test PRIVATE ${TEST_ROOMS} ${TEST_LIBRARIES} GTest::gtest_main Threads::Threads)
  target_include_directories(${area}_test PRIVATE ${CMAKE_SOURCE_DIR}/tests)
  target_precompile_headers(${area}_test REUSE_FROM precompiled_for_tests)
  set(command $<TARGET_FILE:${area}_test> --gtest_brief=1)
  if(TEST_DESKTOP)
    set(command ${CMAKE_SOURCE_DIR}/tools/session ${command})
  endif()
  set(name ${area})
  if(VELITH_SANITIZE STREQUAL "thread")
    string(APPEND name _threads)
  endif()
  add_test(NAME ${name} COMMAND ${command})
  set_tests_properties(${name} PROPERTIES TIMEOUT 900)
endfunction()

# velith_text(target file [folder]): makes "config/<file>.h" with the file's text as config::<file with _ for . and
# ->. The file lies in config, or in another folder of the project. In those of config, @NAME@ stands for the build's
# variable of that name.
function(velith_text target file)
  set(folder config)
  if(ARGC GREATER 2)
    set(folder ${ARGV2})
  endif()
  set(source ${CMAKE_SOURCE_DIR}/${folder}/${file})
  set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${source})
  file(READ ${source} text)
  if(folder MATCHES "^config(/|$)")
    string(CONFIGURE "${text}" text @ONLY)
  endif()
  string(REGEX REPLACE "[.-]" "_" name ${file})
  file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/generated/config/${file}.h @ONLY CONTENT
"#pragma once

#include <string_view>

namespace velith::config {
inline constexpr std::string_view @name@ = R\"~~(@text@)~~\";
}
")
  target_include_directories(${target} PRIVATE ${CMAKE_BINARY_DIR}/generated)
endfunction()
