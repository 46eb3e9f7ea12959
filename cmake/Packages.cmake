# The packages of the system, each under one imported target. A folder names those that it uses itself.

find_package(PkgConfig REQUIRED)
find_package(Threads REQUIRED)
find_package(Python3 REQUIRED COMPONENTS Interpreter)

function(system_package target modules)
    pkg_check_modules(${target} REQUIRED IMPORTED_TARGET GLOBAL ${modules} ${ARGN})
    add_library(system::${target} ALIAS PkgConfig::${target})
endfunction()

system_package(icu icu-uc icu-i18n)
system_package(zlib zlib)
system_package(cairo cairo cairo-ft)
system_package(pdf harfbuzz-subset)
system_package(deflate libdeflate)
system_package(fonts fontconfig freetype2 harfbuzz)
system_package(images libjpeg libpng)
system_package(sqlite sqlite3)
system_package(odbc odbc)
system_package(tidy tidy)
system_package(json nlohmann_json)
system_package(pugixml pugixml)

# Only their headers are needed for building. They are loaded when they are first used.
pkg_check_modules(curl REQUIRED libcurl)
pkg_check_modules(openssl REQUIRED libcrypto>=3)
pkg_check_modules(tiff REQUIRED libtiff-4>=4.5)

find_package(Cups REQUIRED)
find_package(GIF REQUIRED)

if(NOT MOBELUX_TESTS)
    return()
endif()

find_package(GTest REQUIRED)
find_package(benchmark QUIET)

# Only to be compared with.
system_package(gsf libgsf-1)
pkg_check_modules(lua QUIET IMPORTED_TARGET GLOBAL lua5.4)
if(lua_FOUND)
    add_library(system::lua ALIAS PkgConfig::lua)
endif()
