# How a folder becomes a target. Sources are found by their folder, so a new file needs no line here.

# zindo_add_folders(DIR...): adds every folder below DIR that holds a CMakeLists.txt.
function(zindo_add_folders)
  foreach(top ${ARGN})
    file(GLOB_RECURSE lists CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/${top}/CMakeLists.txt)
    list(SORT lists)
    foreach(list ${lists})
      get_filename_component(folder ${list} DIRECTORY)
      add_subdirectory(${folder})
    endforeach()
  endforeach()
endfunction()

# The sources of this folder and those below it, but for folders that have a CMakeLists.txt of their own.
function(zindo_folder_sources result)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/*.cpp)
  file(GLOB_RECURSE lists ${CMAKE_CURRENT_SOURCE_DIR}/*/CMakeLists.txt)
  foreach(list ${lists})
    get_filename_component(folder ${list} DIRECTORY)
    file(GLOB_RECURSE foreign ${folder}/*.cpp)
    list(REMOVE_ITEM sources ${foreign} "")
  endforeach()
  # Where CMAKE_UNITY_BUILD is on, the sources of a folder are joined, so that their headers are read once.
  foreach(source ${sources})
    get_filename_component(folder ${source} DIRECTORY)
    file(RELATIVE_PATH folder ${PROJECT_SOURCE_DIR} ${folder})
    string(MAKE_C_IDENTIFIER ${folder} group)
    set_source_files_properties(${source} PROPERTIES UNITY_GROUP ${group})
  endforeach()
  set(${result} ${sources} PARENT_SCOPE)
endfunction()

# zindo_library(NAME [PLATFORM] [LINKS LIB...]): a static library of this folder's sources.
# PLATFORM: a program chooses it, and any library may call it, so it is linked whole and ahead of them all.
function(zindo_library name)
  cmake_parse_arguments(ARG "PLATFORM" "" "LINKS" ${ARGN})
  zindo_folder_sources(sources)
  if(ARG_PLATFORM)
    add_library(${name} OBJECT ${sources})
  else()
    add_library(${name} STATIC ${sources})
  endif()
  set_target_properties(${name} PROPERTIES UNITY_BUILD_MODE GROUP)
  target_include_directories(${name} PUBLIC ${PROJECT_SOURCE_DIR}/src)
  target_link_libraries(${name} PUBLIC ${ARG_LINKS})
endfunction()

# zindo_late_libraries(TARGET LIB...): what TARGET calls of these shared libraries is loaded with the first call (see
# src/foundation/late_library.h). Where it is missing, the calls answer 0, or -1 for LIB:-1. A program that links such a
# library as well has it from the start.
function(zindo_late_libraries target)
  set(tool ${PROJECT_SOURCE_DIR}/tools/late_library)
  set(sources)
  foreach(entry ${ARGN})
    string(REGEX MATCH "^[^:]+" library ${entry})
    string(REGEX MATCH "-1$" answer ${entry})
    find_library(LATE_${library} ${library} REQUIRED)
    set(functions ${CMAKE_CURRENT_BINARY_DIR}/late_${library}.s)
    add_custom_command(
      OUTPUT ${functions} COMMAND ${tool} ${LATE_${library}} 0${answer} ${functions} $<TARGET_OBJECTS:${target}>
      DEPENDS ${tool} $<TARGET_OBJECTS:${target}> COMMAND_EXPAND_LISTS VERBATIM)
    list(APPEND sources ${functions})
  endforeach()
  add_library(${target}_late STATIC ${sources})
  target_link_libraries(${target}_late PRIVATE foundation)
  # Clang complains of flags that say nothing to an assembler.
  target_compile_options(${target}_late PRIVATE $<$<COMPILE_LANGUAGE:ASM>:-Wno-unused-command-line-argument>)
  target_link_libraries(${target} INTERFACE ${target}_late)
endfunction()

# The stage, its services and the scripts call each other, so they are one library, made of parts.
add_library(engine STATIC)

# zindo_engine_part(NAME [LINKS LIB...]): this folder's sources as a part of `engine`. LINKS names what lies below
# the engine, never another part.
function(zindo_engine_part name)
  cmake_parse_arguments(ARG "" "" "LINKS" ${ARGN})
  zindo_folder_sources(sources)
  add_library(${name} OBJECT ${sources})
  set_target_properties(${name} PROPERTIES UNITY_BUILD_MODE GROUP)
  target_link_libraries(${name} PRIVATE foundation ${ARG_LINKS})
  target_sources(engine PRIVATE $<TARGET_OBJECTS:${name}>)
  target_link_libraries(engine PUBLIC foundation ${ARG_LINKS})
endfunction()

# zindo_od3_library(TARGET SYMBOL ROOT FOLDER): the .od3 files below ROOT/FOLDER as the ork2::NativeLibrary SYMBOL, a
# part of TARGET (tools/odc/README.md, "Libraries"). Another target that includes their X.natives.h headers depends on
# TARGET_natives.
function(zindo_od3_library target symbol root folder)
  set(generated ${PROJECT_BINARY_DIR}/generated)
  set(src ${PROJECT_SOURCE_DIR}/src)
  file(GLOB_RECURSE files CONFIGURE_DEPENDS RELATIVE ${root} ${root}/${folder}/*.od3)
  list(TRANSFORM files PREPEND ${root}/ OUTPUT_VARIABLE inputs)
  if(NOT symbol STREQUAL "kCoreLibrary")
    file(GLOB_RECURSE core CONFIGURE_DEPENDS ${src}/vm2/classes/*.od3)
    list(APPEND inputs ${core})
    list(TRANSFORM core REPLACE "^${root}/" "")
    list(PREPEND core --core)
  endif()
  list(TRANSFORM files REPLACE "[.]od3$" ".natives.h" OUTPUT_VARIABLE outputs)
  list(TRANSFORM files REPLACE "[^/]+$" "natives.cpp" OUTPUT_VARIABLE tables)
  list(REMOVE_DUPLICATES tables)
  list(APPEND outputs ${tables} ${symbol}.cpp)
  list(TRANSFORM outputs PREPEND ${generated}/)
  add_custom_command(
    OUTPUT ${outputs}
    COMMAND odc library ${root} -o ${generated} ${symbol} ${files} ${core}
    DEPENDS odc ${inputs} COMMENT "Compiling the OD3 files of ${folder}" VERBATIM)
  add_custom_target(${target}_natives DEPENDS ${outputs})
  add_dependencies(${target} ${target}_natives)
  target_sources(${target} PRIVATE ${outputs})
  set_source_files_properties(${outputs} PROPERTIES UNITY_GROUP ${symbol})
  target_include_directories(${target} PUBLIC ${generated})
endfunction()

# What every test program finds in its environment. For a run by hand under a sanitizer set these too.
# The last two keep programs with windows away from the desktop's settings and accessibility services.
set(ZINDO_TEST_ENVIRONMENT
    FONTCONFIG_FILE=${PROJECT_SOURCE_DIR}/tests/support/fonts.conf
    LSAN_OPTIONS=suppressions=${PROJECT_SOURCE_DIR}/tests/support/leaks.txt:print_suppressions=0
    TSAN_OPTIONS=suppressions=${PROJECT_SOURCE_DIR}/tests/support/races.txt:print_suppressions=0
    GSETTINGS_BACKEND=memory NO_AT_BRIDGE=1)

# One run of a test program, in four parts side by side: the longest mostly wait, for servers and clocks.
function(zindo_test_run name command label)
  # On a busy machine the largest took 600 seconds under the thread sanitizer, and 830 under the address sanitizer
  # with the collector under stress. A test that hangs may take its time, too.
  set(timeout 1800)
  foreach(shard RANGE 3)
    add_test(NAME "${name} ${shard}" COMMAND ${command})
    set(environment GTEST_TOTAL_SHARDS=4 GTEST_SHARD_INDEX=${shard} ${ARGN} ${ZINDO_TEST_ENVIRONMENT})
    set_tests_properties("${name} ${shard}" PROPERTIES TIMEOUT ${timeout} LABELS "${label}"
                         ENVIRONMENT "${environment}")
  endforeach()
endfunction()

add_custom_target(thread_tests)  # every test program with the label "threads"

# zindo_test(NAME [STRESS] [CARD] [THREADS] [DISPLAY] [MAIN LIB] LINKS LIB...): one GoogleTest program of this folder's
# sources. STRESS runs it again under each collector stress mode (CTest label "stress"); CARD once more with each picture
# drawn by a graphics card too, for which Mesa's renderer stands in; THREADS marks it for the
# thread sanitizer's run (label "threads"); DISPLAY gives it an X server of its own. Its main
# comes from the library test_main unless MAIN names another.
function(zindo_test name)
  cmake_parse_arguments(ARG "STRESS;CARD;THREADS;DISPLAY" "MAIN" "LINKS" ${ARGN})
  if(NOT ARG_MAIN)
    set(ARG_MAIN test_main)
  endif()
  zindo_folder_sources(sources)
  add_executable(${name} ${sources})
  target_include_directories(${name} PRIVATE ${PROJECT_SOURCE_DIR}/src ${PROJECT_SOURCE_DIR})
  target_link_libraries(${name} PRIVATE ${ARG_LINKS} ${ARG_MAIN} GTest::gtest)
  set(command ${name})
  if(ARG_DISPLAY)
    set(command xvfb-run -a -s "-screen 0 1280x1024x24" $<TARGET_FILE:${name}>)
  endif()
  set(label)
  if(ARG_THREADS)
    set(label threads)
    add_dependencies(thread_tests ${name})
  endif()
  zindo_test_run(${name} "${command}" "${label}")
  if(ARG_DISPLAY)
    # Beside their X server, these act as quickly as people do. ctest runs two other tests for each core.
    foreach(shard RANGE 3)
      set_tests_properties("${name} ${shard}" PROPERTIES PROCESSORS 2)
    endforeach()
  endif()
  if(ARG_CARD)
    zindo_test_run("${name} (card)" ${name} "" ZINDO_TEST_CARD=1)
  endif()
  if(ARG_STRESS)
    foreach(mode "small,verify" "reap,poison" "every=50")
      zindo_test_run("${name} (${mode})" ${name} stress ZINDO_GC=${mode})
    endforeach()
  endif()
endfunction()

add_custom_target(benchmarks)  # every program that bench/all runs

# zindo_bench(NAME LINKS LIB...): one program from NAME.cpp that prints figures; never run as a test.
function(zindo_bench name)
  cmake_parse_arguments(ARG "" "" "LINKS" ${ARGN})
  add_executable(${name} ${name}.cpp)
  target_include_directories(${name} PRIVATE ${PROJECT_SOURCE_DIR}/src ${PROJECT_SOURCE_DIR})
  target_link_libraries(${name} PRIVATE ${ARG_LINKS})
  add_dependencies(benchmarks ${name})
endfunction()
