# interface_tables(NAME) makes the library NAME from the interface tables in the calling folder. Whoever links it
# includes "NAME/IReport.h", "NAME/Enumerations.h" and so on. tools/generate_interfaces.py tells what a table holds.
function(interface_tables name)
    file(GLOB tables CONFIGURE_DEPENDS *.txt)
    list(FILTER tables EXCLUDE REGEX "CMakeLists.txt$")
    set(folder ${CMAKE_BINARY_DIR}/generated/${name})
    set(generator ${CMAKE_SOURCE_DIR}/tools/generate_interfaces.py)

    set(sources ${folder}/Types.cpp)
    set(headers ${folder}/All.h ${folder}/Classes.h ${folder}/Enumerations.h)
    foreach(table IN LISTS tables)
        cmake_path(GET table STEM interface)
        if(interface MATCHES "^I[A-Z]")
            list(APPEND sources ${folder}/${interface}.cpp)
            list(APPEND headers ${folder}/${interface}.h)
            list(APPEND fronts ${folder}/${interface}Front.h)
        endif()
    endforeach()
    if(EXISTS ${CMAKE_CURRENT_SOURCE_DIR}/changes.txt)
        list(APPEND headers ${folder}/Changes.h)
    endif()
    if(EXISTS ${CMAKE_CURRENT_SOURCE_DIR}/charts.txt)
        list(APPEND fronts ${folder}/ChartTypes.h)
    endif()
    add_custom_command(
        OUTPUT ${sources} ${headers} ${fronts} ${folder}/Types.h ${folder}/Recorders.h
        COMMAND Python3::Interpreter ${generator} ${name} ${CMAKE_CURRENT_SOURCE_DIR} ${folder}
        DEPENDS ${tables} ${generator}
        COMMENT "Interface tables: ${name}")

    add_custom_target(${name}-headers DEPENDS ${headers})

    add_library(${name} STATIC ${sources})
    add_dependencies(${name} ${name}-headers)
    target_include_directories(${name} PUBLIC ${CMAKE_BINARY_DIR}/generated)
    target_link_libraries(${name} PUBLIC platform-com)
    set_target_properties(${name} PROPERTIES HOST_HEADERS "${headers}")
endfunction()
