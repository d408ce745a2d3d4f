# Sets how modules, tests and benchmarks are built, and gives the functions that add them.
find_program(CCACHE ccache)
if(CCACHE)
  # The cache then knows files by their paths relative to the sources: a clone beside a built one compiles nothing again.
  set(CMAKE_CXX_COMPILER_LAUNCHER ${CMAKE_COMMAND} -E env CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=1 ${CCACHE})
  set(CMAKE_C_COMPILER_LAUNCHER ${CMAKE_CXX_COMPILER_LAUNCHER})
endif()
set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_CXX_VISIBILITY_PRESET hidden)
set(CMAKE_VISIBILITY_INLINES_HIDDEN ON)
add_compile_options(-Wall -Wextra)
if(ORVA_WERROR)
  add_compile_options(-Werror)
endif()
if(CMAKE_CXX_COMPILER_ID STREQUAL GNU AND CMAKE_CXX_COMPILER_VERSION VERSION_LESS 13)
  add_compile_options($<$<CONFIG:Release>:-Wno-restrict>) # at -O3 every "text" + std::string draws it: GCC bug 105329
endif()
if(ORVA_SANITIZE)
  add_compile_options(-fsanitize=${ORVA_SANITIZE} -fno-omit-frame-pointer -fno-sanitize-recover=all)
  add_compile_options(-g1) # the reports need line numbers, and more would double the time of the build
  add_compile_options(-Wno-error) # instrumented code draws false warnings; the plain build has the true ones
  add_link_options(-fsanitize=${ORVA_SANITIZE})
endif()

find_package(PkgConfig REQUIRED)
find_package(Threads REQUIRED)

# This stands for all modules together: the shared library is made of it, and tests that look inside link it.
add_library(orva_everything INTERFACE)
target_link_libraries(orva_everything INTERFACE Threads::Threads ${CMAKE_DL_LIBS})

# orva_module(<name> SOURCES ... [LIBRARIES ...]) adds a module of the library. LIBRARIES may name pkg-config targets and
# the libraries of other modules; the module's objects always end up in the shared library.
function(orva_module name)
  cmake_parse_arguments(MODULE "" "" "SOURCES;LIBRARIES" ${ARGN})
  add_library(orva_${name} OBJECT ${MODULE_SOURCES})
  target_include_directories(orva_${name} PUBLIC ${CMAKE_SOURCE_DIR})
  target_compile_definitions(orva_${name} PRIVATE ORVA_BUILDING)
  target_link_libraries(orva_${name} PRIVATE ${MODULE_LIBRARIES})
  target_sources(orva_everything INTERFACE $<TARGET_OBJECTS:orva_${name}>)
  target_link_libraries(orva_everything INTERFACE ${MODULE_LIBRARIES})
endfunction()

# orva_test(<name> SOURCES ... [HOST] [MODULES ...] [LIBRARIES ...] [LABELS ...] [TIMEOUT seconds] [PROCESSORS number])
# adds a test program. HOST tests see the library as a host does, through include/orva.h alone; the others link the modules
# themselves: all, or those that MODULES names. No more tests run beside one that needs several PROCESSORS than it leaves.
function(orva_test name)
  cmake_parse_arguments(TEST "HOST" "TIMEOUT;PROCESSORS" "MODULES;SOURCES;LIBRARIES;LABELS" ${ARGN})
  find_package(GTest REQUIRED)
  include(GoogleTest)
  add_executable(${name} ${TEST_SOURCES})
  target_include_directories(${name} PRIVATE ${CMAKE_SOURCE_DIR})
  if(TEST_HOST)
    target_link_libraries(${name} PRIVATE orva orva_test_support)
  elseif(TEST_MODULES)
    list(TRANSFORM TEST_MODULES PREPEND orva_)
    target_link_libraries(${name} PRIVATE ${TEST_MODULES})
  else()
    target_link_libraries(${name} PRIVATE orva_everything orva_test_support)
  endif()
  target_link_libraries(${name} PRIVATE ${TEST_LIBRARIES} GTest::gtest GTest::gtest_main)
  if(NOT TEST_TIMEOUT)
    set(TEST_TIMEOUT 120)
  endif()
  if(TEST_PROCESSORS) # These come first: at the end, they would run one by one.
    set(order COST 1000)
  else()
    set(order)
    set(TEST_PROCESSORS 1)
  endif()
  gtest_discover_tests(${name} DISCOVERY_TIMEOUT 60
    PROPERTIES TIMEOUT ${TEST_TIMEOUT} PROCESSORS ${TEST_PROCESSORS} ${order} LABELS "${TEST_LABELS}")
endfunction()
