# What every module of the project shares: language, warnings, and how libraries and tests are made.
#
#   weft_library(NAME LINKS ...)          a library inside other modules; takes every source below the folder
#   weft_shared(NAME LINKS ...)           lib<NAME>.so with hidden visibility, exporting what WEFT_EXPORT marks
#   weft_program(NAME LINKS ...)          an executable
#   weft_test(NAME LINKS ...)             one GoogleTest program from every source in this folder
#   weft_server_test(NAME LINKS ...)      the same for tests that share a server, all of them in one process
#   weft_java_test(NAME LINKS ...)        the same for tests that start a Java machine, all of them in one process
#   weft_map(NAME)                        the home folder's NAME.qmc, a map of our own, of NAME.qts and NAME.xml
#   weft_bundle(PACKAGE ...)              texts by key, see bundle.cmake

find_package(ICU 72 REQUIRED COMPONENTS uc i18n data)
find_package(Threads REQUIRED)
find_package(GTest REQUIRED)
include(GoogleTest)
find_package(Java 17 REQUIRED COMPONENTS Development)
find_package(JNI REQUIRED COMPONENTS JVM)
include(UseJava)
set(CMAKE_JAVA_COMPILE_FLAGS -encoding UTF-8 -Xlint:all --release 17)
# Java finds no file below a folder such as "Müller" where the user has no locale, as in containers.
foreach(tool JAVAC JAR)
    set(Java_${tool}_EXECUTABLE ${CMAKE_COMMAND} -E env LC_ALL=C.UTF-8 ${Java_${tool}_EXECUTABLE})
endforeach()
include(${CMAKE_CURRENT_LIST_DIR}/bundle.cmake)

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_CXX_VISIBILITY_PRESET hidden)
set(CMAKE_C_VISIBILITY_PRESET hidden)
set(CMAKE_VISIBILITY_INLINES_HIDDEN ON)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
# A shared library that is built anew changes nothing for those that link it.
set(CMAKE_LINK_DEPENDS_NO_SHARED ON)
set(CMAKE_LIBRARY_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin)
set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin)
set(CMAKE_BUILD_RPATH_USE_ORIGIN ON)
# As installed from the start: what CMake writes in its place until then also names the current folder.
set(CMAKE_BUILD_WITH_INSTALL_RPATH ON)
set(CMAKE_INSTALL_RPATH $ORIGIN)

if(NOT CMAKE_BUILD_TYPE)
    set(CMAKE_BUILD_TYPE Release)
endif()

find_program(WEFT_CCACHE ccache)
if(WEFT_CCACHE)
    # It compiles nothing where it may not keep its files, as in a container whose user has no home folder.
    file(WRITE ${CMAKE_BINARY_DIR}/empty.cpp "")
    execute_process(COMMAND ${WEFT_CCACHE} ${CMAKE_CXX_COMPILER} -c empty.cpp WORKING_DIRECTORY ${CMAKE_BINARY_DIR}
                    RESULT_VARIABLE ccacheFailed OUTPUT_QUIET ERROR_QUIET)
endif()
if(WEFT_CCACHE AND ccacheFailed EQUAL 0)
    # Checkouts in different folders share what they have compiled.
    set(launcher ${CMAKE_COMMAND} -E env CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=true ${WEFT_CCACHE})
    set(CMAKE_CXX_COMPILER_LAUNCHER ${launcher})
    set(CMAKE_C_COMPILER_LAUNCHER ${launcher})
endif()

set(WEFT_SANITIZE "" CACHE STRING "Sanitizers to build with, for example address,undefined")
add_library(weft_options INTERFACE)
target_compile_options(weft_options INTERFACE -Wall -Wextra -Wno-missing-field-initializers)
if(CMAKE_CXX_COMPILER_ID STREQUAL GNU)
    # GCC 12 to 14 see overlaps and overflows wherever strings and vectors grow; the sanitizers find real ones.
    target_compile_options(weft_options INTERFACE -Wno-restrict -Wno-stringop-overflow -Wno-array-bounds
                                                  -Wno-free-nonheap-object)
endif()
target_include_directories(weft_options INTERFACE ${CMAKE_SOURCE_DIR})
if(WEFT_SANITIZE)
    add_compile_options(-fsanitize=${WEFT_SANITIZE} -fno-sanitize-recover=all -fno-omit-frame-pointer -g1)
    add_link_options(-fsanitize=${WEFT_SANITIZE})
    add_compile_definitions(_GLIBCXX_ASSERTIONS) # spans, views and optionals are checked, too
endif()

# The version, to be read from the file of each program and library.
add_library(weft_version_label OBJECT ${CMAKE_CURRENT_LIST_DIR}/version_label.cpp)
target_link_libraries(weft_version_label PRIVATE weft_options)

function(weft_modules)
    foreach(module IN LISTS ARGN)
        add_subdirectory(${module})
    endforeach()
endfunction()

macro(_weft_sources)
    cmake_parse_arguments(PARSE_ARGV 1 ARG "" "" "LINKS")
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/*.cpp)
endmacro()

function(weft_library name)
    _weft_sources()
    add_library(${name} STATIC ${sources})
    target_link_libraries(${name} PUBLIC weft_options ${ARG_LINKS})
endfunction()

function(weft_shared name)
    _weft_sources()
    add_library(${name} SHARED ${sources} $<TARGET_OBJECTS:weft_version_label>)
    target_link_libraries(${name} PRIVATE weft_options ${ARG_LINKS})
    target_link_options(${name} PRIVATE -Wl,--exclude-libs,ALL -Wl,--no-undefined)
endfunction()

function(weft_program name)
    _weft_sources()
    add_executable(${name} ${sources} $<TARGET_OBJECTS:weft_version_label>)
    target_link_libraries(${name} PRIVATE weft_options ${ARG_LINKS})
endfunction()

function(weft_test name)
    _weft_sources()
    add_executable(${name} ${sources})
    target_link_libraries(${name} PRIVATE weft_options ${ARG_LINKS} GTest::gtest GTest::gtest_main)
    gtest_discover_tests(${name} TEST_PREFIX ${name}. DISCOVERY_TIMEOUT 60
                         PROPERTIES TIMEOUT 300 LABELS "${WEFT_TEST_LABELS}")
endfunction()

function(weft_server_test name)
    _weft_sources()
    add_executable(${name} ${sources})
    target_link_libraries(${name} PRIVATE weft_options ${ARG_LINKS} GTest::gtest GTest::gtest_main)
    add_test(NAME ${name} COMMAND ${name})
    # Clients of databases keep memory until the process ends.
    set_tests_properties(${name} PROPERTIES TIMEOUT 600 LABELS "${WEFT_TEST_LABELS}" ENVIRONMENT
        "ASAN_OPTIONS=detect_leaks=0:alloc_dealloc_mismatch=0")
endfunction()

function(weft_java_test name)
    _weft_sources()
    add_executable(${name} ${sources})
    target_link_libraries(${name} PRIVATE weft_options ${ARG_LINKS} GTest::gtest GTest::gtest_main)
    add_dependencies(${name} platformjni weftmaker)
    add_test(NAME ${name} COMMAND ${name})
    weft_java_environment(${name})
endfunction()

# For tests in whose process a Java machine starts: it uses faults for its own ends, never gives its memory back, and has
# the C library tell errors in the user's language.
function(weft_java_environment test)
    set_tests_properties(${test} PROPERTIES TIMEOUT 300 LABELS "${WEFT_TEST_LABELS}" ENVIRONMENT
        "ASAN_OPTIONS=detect_leaks=0:handle_segv=0:alloc_dealloc_mismatch=0;LC_MESSAGES=C")
endfunction()

# Other targets depend on it by the map's plain name. `name` may begin with a folder, here and in the home folder.
function(weft_map name)
    get_filename_component(folder ${name} DIRECTORY)
    get_filename_component(map ${name} NAME)
    set(texts ${CMAKE_CURRENT_SOURCE_DIR}/${name}.qts ${CMAKE_CURRENT_SOURCE_DIR}/${name}.xml)
    set(work ${CMAKE_CURRENT_BINARY_DIR}/${map})
    add_custom_command(
        OUTPUT ${CMAKE_BINARY_DIR}/${name}.qmc
        COMMAND ${CMAKE_COMMAND} -E make_directory ${work} ${CMAKE_BINARY_DIR}/${folder}
        COMMAND buildmap ${texts} ${map} ${work}
        COMMAND ${CMAKE_COMMAND} -E copy ${work}/${map}.qmc ${CMAKE_BINARY_DIR}/${name}.qmc
        DEPENDS buildmap analyzeres ${texts}
        COMMENT "The map ${name}"
        VERBATIM)
    add_custom_target(${map} ALL DEPENDS ${CMAKE_BINARY_DIR}/${name}.qmc)
endfunction()
