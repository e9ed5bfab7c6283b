# Every outside library the project links, in one place, all from Debian.
find_package(PkgConfig REQUIRED)
find_package(Threads REQUIRED)
find_package(OpenSSL 3 REQUIRED)
find_package(Boost 1.81 REQUIRED)
find_package(fmt REQUIRED)
find_package(GTest REQUIRED)
find_package(benchmark REQUIRED)

foreach(library
    EXPAT:expat ICU:icu-uc SQLITE:sqlite3 CURL:libcurl PCSC:libpcsclite ZLIB:zlib ZIP:libzip
    PANGOCAIRO:pangocairo CAIRO_PDF:cairo-pdf
    GTK:gtk+-3.0 GIO:gio-unix-2.0 SDL2:sdl2 IMGUI:imgui FREETYPE:freetype2)
  string(REPLACE ":" ";" pair ${library})
  list(GET pair 0 name)
  list(GET pair 1 package)
  pkg_check_modules(${name} REQUIRED IMPORTED_TARGET ${package})
endforeach()

# Of p11-kit only its copy of the PKCS#11 header is wanted.
pkg_check_modules(P11_KIT REQUIRED p11-kit-1)
add_library(pkcs11-header INTERFACE)
target_include_directories(pkcs11-header SYSTEM INTERFACE ${P11_KIT_INCLUDE_DIRS})
