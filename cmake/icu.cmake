# ICU with only those of its tables that velith reads: all of them take 30 MB. It is linked into the program, since each
# Debian has another version. Its symbols are hidden: the web view brings the system's ICU into the same process.
find_package(ICU REQUIRED COMPONENTS i18n uc)
find_library(ICU_I18N_ARCHIVE libicui18n.a REQUIRED)
find_library(ICU_UC_ARCHIVE libicuuc.a REQUIRED)
find_library(ICU_DATA_ARCHIVE libicudata.a REQUIRED)
find_program(ICUPKG icupkg REQUIRED)
find_program(GENCCODE genccode REQUIRED)

string(REGEX MATCH "^[0-9]+" version ${ICU_VERSION})
set(tables icudt${version}l)
set(folder ${CMAKE_BINARY_DIR}/icu)
file(CONFIGURE OUTPUT ${folder}/wanted.txt CONTENT "confusables.cfu\nnfkc.nrm\nuts46.nrm\n")
add_custom_command(OUTPUT ${folder}/${tables}_dat.o
  DEPENDS ${ICU_DATA_ARCHIVE} ${folder}/wanted.txt
  WORKING_DIRECTORY ${folder}
  COMMAND ${CMAKE_AR} x ${ICU_DATA_ARCHIVE}
  COMMAND ${CMAKE_OBJCOPY} -O binary -j .rodata ${tables}_dat.o ${tables}.dat
  COMMAND ${ICUPKG} --extract wanted.txt ${tables}.dat
  COMMAND ${ICUPKG} --add wanted.txt new ${tables}.dat
  COMMAND ${GENCCODE} --quiet --object --match-arch ${tables}_dat.o --entrypoint icudt${version} ${tables}.dat
  VERBATIM)

add_library(icu STATIC ${folder}/${tables}_dat.o)
set_target_properties(icu PROPERTIES LINKER_LANGUAGE CXX)
target_link_libraries(icu INTERFACE ${ICU_I18N_ARCHIVE} ${ICU_UC_ARCHIVE})
# One by one: the linker of Debian 12 never ends with a list.
foreach(archive libicu.a libicui18n.a libicuuc.a)
  target_link_options(icu INTERFACE LINKER:--exclude-libs,${archive})
endforeach()
