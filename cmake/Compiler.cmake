# Flags, caches and the linker: one place for all that the compiler is told.

option(MOBELUX_SANITIZE "Build with address and undefined-behaviour checks" OFF)
option(MOBELUX_FUZZ "Build the fuzz targets; needs clang" OFF)

add_compile_options(-Wall -Wextra -Wnon-virtual-dtor -Woverloaded-virtual -Wimplicit-fallthrough)
if(NOT CMAKE_CXX_FLAGS MATCHES "-fprofile-") # Such builds join other functions, and then warn of sound code.
    add_compile_options(-Werror)
endif()
add_compile_options(-Wno-missing-field-initializers) # Named initialisers leave out what keeps its default.
if(CMAKE_CXX_COMPILER_ID STREQUAL "GNU") # When optimising, gcc 12 gives these for sound uses of std::string.
    add_compile_options(-Wno-error=array-bounds -Wno-error=restrict -Wno-error=stringop-overflow -Wno-error=stringop-overread)
    add_compile_options($<$<CONFIG:Release>:-Wno-error=maybe-uninitialized>)
endif()
if(CMAKE_UNITY_BUILD AND CMAKE_CXX_COMPILER_ID STREQUAL "GNU")
    add_compile_options(-Wno-subobject-linkage) # It takes a source that a unit includes for a header.
endif()

# "Checked" is optimised code that keeps its assertions and line numbers.
set(CMAKE_CXX_FLAGS_CHECKED "-O1 -g1")
set(CMAKE_EXE_LINKER_FLAGS_CHECKED "")
set(CMAKE_SHARED_LINKER_FLAGS_CHECKED "")
set(CMAKE_MODULE_LINKER_FLAGS_CHECKED "")
set(CMAKE_CXX_FLAGS_RELEASE "-O3 -DNDEBUG")
# The linker can then leave out what a plug-in doesn't use, which makes it load faster.
string(APPEND CMAKE_CXX_FLAGS_RELEASE " -ffunction-sections -fdata-sections")
if(CMAKE_CXX_COMPILER_ID STREQUAL "GNU" AND CMAKE_SYSTEM_PROCESSOR STREQUAL "x86_64")
    # Small structs are slow to read as vectors just after they were written, and slow to copy with "rep" instructions.
    string(APPEND CMAKE_CXX_FLAGS_RELEASE " -fno-tree-slp-vectorize -mstringop-strategy=libcall")
endif()
if(NOT CMAKE_BUILD_TYPE)
    set(CMAKE_BUILD_TYPE Checked)
endif()

if(MOBELUX_SANITIZE)
    add_compile_options(-fsanitize=address,undefined -fno-sanitize-recover=undefined -fno-omit-frame-pointer)
    add_link_options(-fsanitize=address,undefined)
    add_compile_options($<$<CXX_COMPILER_ID:GNU>:-Wno-maybe-uninitialized>) # The checks mislead this warning.
endif()
if(MOBELUX_FUZZ)
    add_compile_options(-fsanitize=fuzzer-no-link -Wno-error) # another compiler, with other warnings
endif()

find_program(CCACHE ccache)
if(CCACHE)
    cmake_path(GET CMAKE_SOURCE_DIR PARENT_PATH CHECKOUTS) # build folders beside each other share their results
    set(CMAKE_CXX_COMPILER_LAUNCHER env "CCACHE_SLOPPINESS=pch_defines,time_macros"
        CCACHE_BASEDIR=${CHECKOUTS} CCACHE_NOHASHDIR=1 ${CCACHE})
    if(CMAKE_CXX_COMPILER_ID STREQUAL "GNU")
        add_compile_options(-fpch-preprocess)
    else()
        add_compile_options(-Xclang -fno-pch-timestamp)
    endif()
endif()

find_program(MOLD mold)
if(MOLD)
    add_link_options(-fuse-ld=mold)
    if(CMAKE_CXX_FLAGS MATCHES "-fprofile-use")
        add_link_options(-Wl,-z,keep-text-section-prefix) # puts what runs often together, as other linkers always do
    endif()
endif()
