# What `cmake --install` and `cpack` put on another machine. It looks there as it does in the build folder: what programs
# and libraries need lies above them.
set(WEFT_HOME lib/weftmaker)
# The map designer is a package of its own, as it alone needs Qt.
set(CMAKE_INSTALL_DEFAULT_COMPONENT_NAME system)

# All that is installed, without the tests: what `./demo all` builds.
add_custom_target(system)
add_dependencies(system weftmaker MapReport FromScript)

# The list of installed files that root has left could not be written anew.
install(CODE "file(REMOVE \"${CMAKE_BINARY_DIR}/install_manifest.txt\")")

# Only what people use: no tests and no tools of the build.
function(weft_install_programs folder component)
    file(RELATIVE_PATH name ${CMAKE_SOURCE_DIR} ${folder})  # the checkout itself may have any
    if(name MATCHES "(^|/)(tests|bench|grammar)$")
        return()
    endif()
    if(name STREQUAL "designer")
        set(component designer)
    endif()
    get_property(targets DIRECTORY ${folder} PROPERTY BUILDSYSTEM_TARGETS)
    foreach(target IN LISTS targets)
        get_target_property(type ${target} TYPE)
        if(type MATCHES "^(EXECUTABLE|SHARED_LIBRARY)$")
            install(TARGETS ${target} DESTINATION ${WEFT_HOME}/bin COMPONENT ${component})
            add_dependencies(system ${target})
        endif()
    endforeach()
    get_property(folders DIRECTORY ${folder} PROPERTY SUBDIRECTORIES)
    foreach(below IN LISTS folders)
        weft_install_programs(${below} ${component})
    endforeach()
endfunction()
weft_install_programs(${CMAKE_SOURCE_DIR} system)

install(FILES ${CMAKE_BINARY_DIR}/weftmaker.jar ${CMAKE_BINARY_DIR}/MapReport.qmc
              ${CMAKE_BINARY_DIR}/xvallog.xsl DESTINATION ${WEFT_HOME})
# Settings are their owner's once they are there.
install(CODE "
    set(home \"\${CMAKE_INSTALL_PREFIX}/${WEFT_HOME}\")
    if(NOT EXISTS \"\$ENV{DESTDIR}\${home}/vrx.ini\")
        file(INSTALL DESTINATION \"\${home}\" TYPE FILE FILES \"${CMAKE_SOURCE_DIR}/examples/vrx.ini\")
    endif()")
install(FILES ${CMAKE_BINARY_DIR}/bin/qdq.xsd DESTINATION ${WEFT_HOME}/bin)
install(DIRECTORY DESTINATION ${WEFT_HOME}/function_libs)  # empty: users put theirs there
install(FILES ${CMAKE_BINARY_DIR}/port/FromScript.qmc DESTINATION ${WEFT_HOME}/port)
install(DIRECTORY examples/ DESTINATION share/doc/weftmaker/examples USE_SOURCE_PERMISSIONS)
install(FILES README.md DESTINATION share/doc/weftmaker)
install(FILES docs/designer.png DESTINATION share/doc/weftmaker/docs)
# What the guide refers to lies there as it does in the project's folder.
file(GLOB named RELATIVE ${CMAKE_SOURCE_DIR} tests/cases/functions_*.case tests/cases/format_json*.case
     tests/java/classes/shelf/*)
foreach(file IN LISTS named ITEMS adapters/db/oracle/trigger_objects.sql formats/calls/exit_param.h
        java/platformjni/settings.h platform/adapters.h platform/platform.h platform/property_ids.def
        tests/treesmith/everything.qts)
    get_filename_component(folder ${file} DIRECTORY)
    install(FILES ${file} DESTINATION share/doc/weftmaker/${folder})
endforeach()
# What other programs include that run maps, bring an adapter or edit maps, in C or C++.
file(GLOB interface RELATIVE ${CMAKE_SOURCE_DIR} platform/*.h platform/*.def formats/calls/*.h)
foreach(library compiler mapcheck mapintake ruleparse sourcestore treesmith treestore)
    list(APPEND interface design/${library}/${library}.h)
endforeach()
foreach(file IN LISTS interface ITEMS design/treesmith/wizard/treewizard.h formats/trace_callback.h host/blocks.h host/bytes.h
        host/export.h host/file_state.h host/files.h host/paths.h host/texts.h host/threads.h
        java/platformjni/platformjni.h java/sourcectl/sourcectl.h maprun/maprun.h maprun/run_host.h
        querycatalog/querycatalog.h)
    get_filename_component(folder ${file} DIRECTORY)
    install(FILES ${file} DESTINATION include/weftmaker/${folder})
endforeach()

function(weft_install_links component)
    list(JOIN ARGN " " programs)
    install(CODE "
        set(bin \"\$ENV{DESTDIR}\${CMAKE_INSTALL_PREFIX}/bin\")
        file(MAKE_DIRECTORY \"\${bin}\")
        foreach(program ${programs})
            file(CREATE_LINK ../${WEFT_HOME}/bin/\${program} \"\${bin}/\${program}\" SYMBOLIC)
        endforeach()" COMPONENT ${component})
endfunction()
weft_install_links(system lumo buildmap buildsystem launcherapp attrconvert versionscan)
set(CPACK_COMPONENTS_ALL system)
if(Qt6_FOUND)
    weft_install_links(designer mapdesigner lumowindow)
    install(FILES designer/shell/mapdesigner.desktop designer/server/lumowindow.desktop
            DESTINATION share/applications COMPONENT designer)
    # What programs include that show its dialogs.
    install(FILES designer/shell/entry_points.h designer/shell/map_differences.h
            DESTINATION include/weftmaker/designer/shell COMPONENT designer)
    install(FILES formats/system_file.h DESTINATION include/weftmaker/formats COMPONENT designer)
    list(APPEND CPACK_COMPONENTS_ALL designer)
endif()

set(CPACK_GENERATOR DEB)
set(CPACK_PACKAGE_NAME weftmaker)
set(CPACK_PACKAGE_VERSION 8.2)
set(CPACK_PACKAGE_CONTACT "Skyloom Weftmaker <weftmaker@localhost>")
set(CPACK_PACKAGE_DESCRIPTION_SUMMARY "turns data of any format into data of any other")
set(CPACK_PACKAGING_INSTALL_PREFIX /usr)
set(CPACK_STRIP_FILES ON)
set(CPACK_DEB_COMPONENT_INSTALL ON)
set(CPACK_DEBIAN_FILE_NAME DEB-DEFAULT)
set(CPACK_DEBIAN_PACKAGE_SHLIBDEPS ON)
set(CPACK_DEBIAN_PACKAGE_SHLIBDEPS_PRIVATE_DIRS ${CMAKE_BINARY_DIR}/bin)
set(CPACK_DEBIAN_SYSTEM_PACKAGE_NAME weftmaker)
file(WRITE ${CMAKE_BINARY_DIR}/conffiles "/usr/${WEFT_HOME}/vrx.ini\n")
set(CPACK_DEBIAN_SYSTEM_PACKAGE_CONTROL_EXTRA ${CMAKE_BINARY_DIR}/conffiles)
set(CPACK_DEBIAN_SYSTEM_PACKAGE_SUGGESTS "default-jre-headless, libxerces2-java, gnupg, rcs, weftmaker-designer")
set(CPACK_DEBIAN_DESIGNER_PACKAGE_NAME weftmaker-designer)
set(CPACK_COMPONENT_DESIGNER_DESCRIPTION "The graphical map designer of Skyloom Weftmaker.")
set(CPACK_DEBIAN_DESIGNER_PACKAGE_DEPENDS "weftmaker (= ${CPACK_PACKAGE_VERSION}), libqt6svg6")
set(CPACK_DEBIAN_DESIGNER_PACKAGE_RECOMMENDS "fonts-inter, fonts-noto-mono")
include(CPack)
