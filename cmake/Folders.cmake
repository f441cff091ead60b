# One target for each folder. The sources of a folder are found by themselves: adding a file needs no change here.

add_library (tarnwick_flags INTERFACE)
target_compile_options (tarnwick_flags INTERFACE
    $<TARGET_PROPERTY:juce::juce_recommended_warning_flags,INTERFACE_COMPILE_OPTIONS>
    -Wno-missing-field-initializers -Wno-float-equal
    # GCC 12 warns of impossible sizes where it has inlined the joining of two std::string.
    $<$<CXX_COMPILER_ID:GNU>:-Wno-restrict -Wno-stringop-overflow -Wno-array-bounds>
    # GCC 16 takes the list in "isEmpty ? Rows() : Rows { { ... } }" for gone while it is read.
    $<$<AND:$<CXX_COMPILER_ID:GNU>,$<VERSION_GREATER_EQUAL:$<CXX_COMPILER_VERSION>,16>>:-Wno-dangling-pointer>
    # JUCE 8 wants names that JUCE 7 doesn't have.
    $<$<VERSION_GREATER_EQUAL:${JUCE_VERSION},8>:-Wno-deprecated-declarations>
    $<$<BOOL:${TARNWICK_STRICT}>:-Werror>)

# folder_library (<target> [DEPENDS <targets>...] [EXCLUDE <regex>]): a static library of the current folder, with the
# precompiled header of the program. The expression is for paths below that folder.
function (folder_library target)
    cmake_parse_arguments (ARG "" "EXCLUDE" "DEPENDS" ${ARGN})
    file (GLOB_RECURSE sources RELATIVE ${CMAKE_CURRENT_SOURCE_DIR} CONFIGURE_DEPENDS *.cpp)
    if (ARG_EXCLUDE)
        list (FILTER sources EXCLUDE REGEX "${ARG_EXCLUDE}")
    endif()
    add_library (${target} STATIC ${sources})
    target_link_libraries (${target} PRIVATE tarnwick_flags PUBLIC juce ${ARG_DEPENDS})
    target_precompile_headers (${target} REUSE_FROM precompiled)
endfunction()
