include("${CMAKE_CURRENT_LIST_DIR}/zemfilesdkTargets.cmake")

# Visual Studio's Debug programs need zemfilesdkd.dll, and all others zemfilesdk.dll. If only one of them is installed,
# CMake would link it to all programs, and some of these would crash. Set the paths of both, so that the linker reports
# the missing library. This is a function because its variables must not change those of the host's project.
function(zemfilesdk_set_paths)
    get_target_property(configuration zemfilesdk::zemfilesdk IMPORTED_CONFIGURATIONS)
    list(GET configuration 0 configuration)
    foreach(property IMPORTED_IMPLIB IMPORTED_LOCATION)
        get_target_property(path zemfilesdk::zemfilesdk ${property}_${configuration})
        string(REGEX REPLACE "d?([.][a-z]+)$" "\\1" release ${path})
        string(REGEX REPLACE "d?([.][a-z]+)$" "d\\1" debug ${path})
        set_target_properties(zemfilesdk::zemfilesdk PROPERTIES ${property} ${release} ${property}_DEBUG ${debug})
    endforeach()
endfunction()
if(MSVC)
    zemfilesdk_set_paths()
endif()
