# What `cmake --install` and `cpack` put on another machine. It looks there as it does in the build folder: what programs
# and libraries need lies above them.
set(WEFT_HOME lib/weftmaker)

# Only what people use: no tests and no tools of the build.
function(weft_install_programs folder)
    if(folder MATCHES "/(tests|bench|grammar)$")
        return()
    endif()
    get_property(targets DIRECTORY ${folder} PROPERTY BUILDSYSTEM_TARGETS)
    foreach(target IN LISTS targets)
        get_target_property(type ${target} TYPE)
        if(type MATCHES "^(EXECUTABLE|SHARED_LIBRARY)$")
            install(TARGETS ${target} DESTINATION ${WEFT_HOME}/bin)
        endif()
    endforeach()
    get_property(folders DIRECTORY ${folder} PROPERTY SUBDIRECTORIES)
    foreach(below IN LISTS folders)
        weft_install_programs(${below})
    endforeach()
endfunction()
weft_install_programs(${CMAKE_SOURCE_DIR})

install(FILES ${CMAKE_BINARY_DIR}/weftmaker.jar ${CMAKE_BINARY_DIR}/MapReport.qmc DESTINATION ${WEFT_HOME})
install(FILES ${CMAKE_BINARY_DIR}/bin/qdq.xsd DESTINATION ${WEFT_HOME}/bin)
install(FILES ${CMAKE_BINARY_DIR}/port/FromScript.qmc DESTINATION ${WEFT_HOME}/port)
install(DIRECTORY examples/ DESTINATION share/doc/weftmaker/examples
        PATTERN buildmap EXCLUDE PATTERN buildsystem EXCLUDE PATTERN CMakeLists.txt EXCLUDE)
install(FILES README.md DESTINATION share/doc/weftmaker)
# What the guide refers to lies there as it does in the project's folder.
file(GLOB named RELATIVE ${CMAKE_SOURCE_DIR} tests/cases/functions_*.case tests/java/classes/shelf/*)
foreach(file IN LISTS named ITEMS adapters/db/oracle/trigger_objects.sql formats/calls/exit_param.h
        java/platformjni/settings.h platform/platform.h platform/property_ids.def tests/cases/format_json.case tests/treesmith/everything.qts)
    get_filename_component(folder ${file} DIRECTORY)
    install(FILES ${file} DESTINATION share/doc/weftmaker/${folder})
endforeach()
# What other programs include that run maps or bring an adapter, in C or C++.
file(GLOB interface RELATIVE ${CMAKE_SOURCE_DIR} platform/*.h platform/*.def formats/calls/*.h)
foreach(file IN LISTS interface ITEMS formats/trace_callback.h maprun/maprun.h maprun/run_host.h host/blocks.h
        host/bytes.h host/export.h host/files.h host/paths.h host/texts.h host/threads.h)
    get_filename_component(folder ${file} DIRECTORY)
    install(FILES ${file} DESTINATION include/weftmaker/${folder})
endforeach()
install(CODE [[
    set(bin "$ENV{DESTDIR}${CMAKE_INSTALL_PREFIX}/bin")
    file(MAKE_DIRECTORY "${bin}")
    foreach(program lumo buildmap buildsystem launcherapp attrconvert versionscan)
        file(CREATE_LINK ../lib/weftmaker/bin/${program} "${bin}/${program}" SYMBOLIC)
    endforeach()
]])

set(CPACK_GENERATOR DEB)
set(CPACK_PACKAGE_NAME weftmaker)
set(CPACK_PACKAGE_VERSION 8.2)
set(CPACK_PACKAGE_CONTACT "Skyloom Weftmaker <weftmaker@localhost>")
set(CPACK_PACKAGE_DESCRIPTION_SUMMARY "turns data of any format into data of any other")
set(CPACK_PACKAGING_INSTALL_PREFIX /usr)
set(CPACK_STRIP_FILES ON)
set(CPACK_DEBIAN_FILE_NAME DEB-DEFAULT)
set(CPACK_DEBIAN_PACKAGE_SHLIBDEPS ON)
set(CPACK_DEBIAN_PACKAGE_SHLIBDEPS_PRIVATE_DIRS ${CMAKE_BINARY_DIR}/bin)
set(CPACK_DEBIAN_PACKAGE_SUGGESTS "default-jre-headless, libxerces2-java, gnupg, rcs")
include(CPack)
