# Texts by key, as lib<PACKAGE>.so beside the libraries; textcodec opens it by name.
#
#   weft_bundle(PACKAGE [FOLDER texts] [FOR TARGET])
#
# The folder (beside the CMakeLists.txt, "texts" when not given) holds ICU resource bundle sources: root.txt with the
# English texts, and one file a further language, such as de.txt. TARGET is the library that opens the bundle; building
# it builds the bundle too.

find_program(WEFT_GENRB genrb REQUIRED)
find_program(WEFT_ICUPKG icupkg PATHS /usr/sbin /sbin REQUIRED)

function(weft_bundle package)
    cmake_parse_arguments(PARSE_ARGV 1 ARG "" "FOLDER;FOR" "")
    if(NOT ARG_FOLDER)
        set(ARG_FOLDER texts)
    endif()
    file(GLOB texts CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/${ARG_FOLDER}/*.txt)
    set(work ${CMAKE_CURRENT_BINARY_DIR}/${package}_texts)
    set(names "")
    foreach(text IN LISTS texts)
        get_filename_component(locale ${text} NAME_WE)
        string(APPEND names "${locale}.res\n")
    endforeach()
    file(MAKE_DIRECTORY ${work})
    file(CONFIGURE OUTPUT ${work}/list.txt CONTENT "${names}")

    # ICU wants its data on a border of 16 bytes.
    file(CONFIGURE OUTPUT ${work}/data.c @ONLY CONTENT [=[
__asm__(".section .rodata\n"
        ".globl @package@_dat\n"
        ".type @package@_dat, @object\n"
        ".balign 16\n"
        "@package@_dat:\n"
        ".incbin \"@work@/@package@.dat\"\n"
        ".size @package@_dat, . - @package@_dat\n"
        ".previous\n");
]=])
    add_custom_command(
        OUTPUT ${work}/${package}.dat
        COMMAND ${WEFT_GENRB} -q -e UTF-8 -d ${work} ${texts}
        COMMAND ${WEFT_ICUPKG} -tl -s ${work} -a ${work}/list.txt new ${work}/${package}.dat
        DEPENDS ${texts} ${work}/list.txt
        COMMENT "Texts of ${package}"
        VERBATIM)
    set_source_files_properties(${work}/data.c PROPERTIES OBJECT_DEPENDS ${work}/${package}.dat)
    add_library(${package} SHARED ${work}/data.c)
    # The compiler cache does not see what .incbin reads.
    set_target_properties(${package} PROPERTIES C_COMPILER_LAUNCHER "")
    if(ARG_FOR)
        add_dependencies(${ARG_FOR} ${package})
    endif()
endfunction()
