# The standard headers that nearly every file includes take a third of its time to compile: they are read once.
set(common_headers
  <algorithm> <array> <atomic> <charconv> <chrono> <condition_variable> <deque> <expected> <filesystem>
  <functional> <future> <map> <memory> <mutex> <optional> <ranges> <set> <shared_mutex> <span> <stop_token>
  <string> <thread> <unordered_map> <variant> <vector> <boost/describe.hpp> <boost/mp11.hpp> <fmt/format.h>)

# A precompiled header holds the path of its checkout. The compiler cache goes by a checksum of the headers' text in
# its place, so that checkouts share their objects.
set(CMAKE_CXX_COMPILE_OPTIONS_USE_PCH -Xclang -include-pch -Xclang <PCH_FILE>) # without the header's own path

function(velith_precompile target)
  target_link_libraries(${target} PRIVATE velith_options)
  target_precompile_headers(${target} PRIVATE ${ARGN})
  set_target_properties(${target} PROPERTIES CXX_COMPILER_LAUNCHER "")
  list(TRANSFORM ARGN REPLACE "<(.*)>" "-include\\1" OUTPUT_VARIABLE includes)
  execute_process(COMMAND ${CMAKE_CXX_COMPILER} -std=gnu++23 -E -P -xc++ ${includes} /dev/null
    OUTPUT_VARIABLE text COMMAND_ERROR_IS_FATAL ANY)
  string(SHA256 sum "${text}")
  file(CONFIGURE OUTPUT CMakeFiles/${target}.dir/cmake_pch.hxx.pch.sum CONTENT ${sum})
endfunction()

file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/empty.cpp CONTENT "")
add_library(precompiled_for_rooms OBJECT ${CMAKE_BINARY_DIR}/empty.cpp)
velith_precompile(precompiled_for_rooms ${common_headers})

# Programs are compiled with other options than libraries, so tests can't share the rooms' one.
if(VELITH_TESTS)
  find_package(GTest REQUIRED)
  file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/main.cpp CONTENT "int main() {}")
  add_executable(precompiled_for_tests ${CMAKE_BINARY_DIR}/main.cpp)
  target_link_libraries(precompiled_for_tests PRIVATE GTest::gtest)
  velith_precompile(precompiled_for_tests ${common_headers} <gtest/gtest.h>)
endif()
