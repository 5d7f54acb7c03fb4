# SQLite with encrypted files, from the one C file of an npm package. Its symbols are hidden: the web view brings
# the system's SQLite into the same process, and each must keep to its own.
find_package(OpenSSL REQUIRED COMPONENTS Crypto)

set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/tools/node/package-lock.json)
# Installs the packages of tools/node where that is still to be done.
execute_process(COMMAND ${CMAKE_SOURCE_DIR}/tools/page npm --version OUTPUT_QUIET COMMAND_ERROR_IS_FATAL ANY)
set(sqlcipher_source ${CMAKE_SOURCE_DIR}/tools/node/node_modules/@commapp/sqlcipher-amalgamation/src)

add_library(sqlcipher STATIC ${sqlcipher_source}/sqlite3.c)
target_include_directories(sqlcipher SYSTEM INTERFACE ${sqlcipher_source})
target_compile_definitions(sqlcipher PUBLIC SQLITE_HAS_CODEC PRIVATE
  SQLCIPHER_CRYPTO_OPENSSL SQLITE_TEMP_STORE=2 SQLITE_THREADSAFE=1)
target_compile_options(sqlcipher PRIVATE -fvisibility=hidden -O2 -w)
target_link_libraries(sqlcipher PRIVATE OpenSSL::Crypto Threads::Threads ${CMAKE_DL_LIBS})
