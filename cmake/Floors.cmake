add_compile_options(-Wall -Wextra -Wpedantic -Werror -Wno-missing-field-initializers)
# The standard library's own stable_sort calls a function that it has deprecated; other libraries' marks stay.
add_compile_options(-U__DEPRECATED)
add_compile_definitions(
  BOOST_ASIO_SEPARATE_COMPILATION BOOST_BEAST_SEPARATE_COMPILATION BOOST_ASIO_NO_DEPRECATED)

# Strangers' data is read beside PINs, so a step out of bounds ends the program before it can be made use of.
# The C library's own checks (_FORTIFY_SOURCE) need optimised code.
add_compile_options(-fstack-protector-strong)
add_compile_definitions(_GLIBCXX_ASSERTIONS $<$<CONFIG:Release,RelWithDebInfo,MinSizeRel>:_FORTIFY_SOURCE=2>)
add_link_options(LINKER:-z,now)

# The PKCS#11 module is loaded by other programs, so the sanitizer's runtime must be a library of its own.
if(CMAKE_CXX_FLAGS MATCHES "-fsanitize=address")
  execute_process(COMMAND ${CMAKE_CXX_COMPILER} -print-file-name=libclang_rt.asan-${CMAKE_SYSTEM_PROCESSOR}.so
    OUTPUT_VARIABLE sanitizer OUTPUT_STRIP_TRAILING_WHITESPACE)
  cmake_path(GET sanitizer PARENT_PATH sanitizer_folder)
  add_link_options(-shared-libasan LINKER:-rpath,${sanitizer_folder})
  add_compile_definitions(SANITIZER_LIBRARY="${sanitizer}")
endif()

# Floors include each other by folder: "foundation/json.hpp", "signing/signing.hpp".
include_directories(${CMAKE_SOURCE_DIR} ${CMAKE_SOURCE_DIR}/src)

# floor(<name> <linked targets...>): one static library from the .cpp files of the current folder.
function(floor name)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS *.cpp)
  if(sources)
    add_library(${name} STATIC ${sources})
    target_link_libraries(${name} PUBLIC ${ARGN})
  else()
    add_library(${name} INTERFACE)
    target_link_libraries(${name} INTERFACE ${ARGN})
  endif()
endfunction()

# test_floor(<folder> <linked targets...>): one test program from tests/<folder>, registered with CTest.
function(test_floor folder)
  file(GLOB sources CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/tests/${folder}/*.cpp)
  if(sources)
    add_executable(test-${folder} ${sources})
    target_link_libraries(test-${folder} PRIVATE ${ARGN} GTest::gmock GTest::gtest_main)
    add_test(NAME ${folder} COMMAND test-${folder})
    set_tests_properties(${folder} PROPERTIES TIMEOUT 300)
  endif()
endfunction()
