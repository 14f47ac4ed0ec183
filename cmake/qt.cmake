# Modules with Qt. Only designer/ and its tests use them, and only where Qt's headers are.
#
#   weft_qt_library(NAME LINKS ...)       a static library: what nobody calls need not be there
#   weft_qt_classes(TARGET)               makes what Qt needs for its classes; the others here call it
#   weft_qt_test(NAME LINKS ...)          one GoogleTest program, run without a display, its tests in four processes
#
# Each source of a class with Q_OBJECT ends with #include "moc_NAME.cpp". Without it all classes of a library share one
# object file, and one that is half written breaks every program.

find_package(Qt6 6.4 QUIET COMPONENTS Core Widgets PrintSupport Test)
if(NOT Qt6_FOUND)
    message(STATUS "Qt's headers are not here, so the map designer is left out: scripts/setup --designer brings them")
endif()

function(weft_qt_classes name)
    set_target_properties(${name} PROPERTIES AUTOMOC ON)
    if(WEFT_SANITIZE)
        # Qt compares empty lists by memcmp(nullptr, nullptr, 0).
        target_compile_options(${name} PRIVATE -fno-sanitize=nonnull-attribute)
    endif()
    # CMake 3.25 does not look at sources that came since it made the classes last.
    get_target_property(sources ${name} SOURCES)
    set(known ${CMAKE_CURRENT_BINARY_DIR}/${name}_sources.txt)
    if(EXISTS ${known})
        file(READ ${known} before)
    endif()
    if(NOT "${before}" STREQUAL "${sources}")
        file(WRITE ${known} "${sources}")
        file(REMOVE ${CMAKE_CURRENT_BINARY_DIR}/${name}_autogen/timestamp)
    endif()
endfunction()

function(weft_qt_library name)
    _weft_sources()
    # AUTORCC would not bear folders with & in their names.
    file(GLOB_RECURSE lists CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/*.qrc)
    qt_add_resources(resources ${lists})
    add_library(${name} STATIC ${sources} ${resources})
    target_link_libraries(${name} PUBLIC weft_options ${ARG_LINKS})
    weft_qt_classes(${name})
endfunction()

function(weft_qt_test name)
    cmake_parse_arguments(PARSE_ARGV 1 ARG "" "" "LINKS")
    file(GLOB sources CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/*.cpp)
    add_executable(${name} ${sources})
    target_link_libraries(${name} PRIVATE weft_options ${ARG_LINKS} Qt6::Test GTest::gtest)
    weft_qt_classes(${name})
    # Each process needs a fifth of a second for Qt to begin. Java, which some tests start, uses faults for its own ends.
    set(processes 4)
    foreach(index RANGE 1 ${processes})
        math(EXPR shard "${index} - 1")
        add_test(NAME ${name}_${index} COMMAND ${name})
        set_tests_properties(${name}_${index} PROPERTIES TIMEOUT 600 ENVIRONMENT
            "GTEST_TOTAL_SHARDS=${processes};GTEST_SHARD_INDEX=${shard};QT_QPA_PLATFORM=offscreen;ASAN_OPTIONS=detect_leaks=0:handle_segv=0:alloc_dealloc_mismatch=0")
    endforeach()
endfunction()
