# What nearly every file of the rooms reads first, read once.
file(CONFIGURE OUTPUT ${PROJECT_BINARY_DIR}/toolkit_headers.cpp CONTENT "")
add_library(toolkit_headers OBJECT ${PROJECT_BINARY_DIR}/toolkit_headers.cpp)
target_link_libraries(toolkit_headers PRIVATE orvex_flags wx_console Threads::Threads)
target_precompile_headers(toolkit_headers PRIVATE
	<functional> <map> <memory> <string> <vector> <wx/event.h> <wx/socket.h> <wx/string.h>)

# A room is one folder below src/ and one library. What it may include is what it names here:
# a use of any other room does not link.
#
#   orvex_room(common DIR libs/common USES platform wx_console)
function(orvex_room name)
	cmake_parse_arguments(ROOM "" "DIR" "USES" ${ARGN})
	file(GLOB sources CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/src/${ROOM_DIR}/*.cpp)
	add_library(${name} STATIC ${sources})
	target_link_libraries(${name} PUBLIC orvex_flags ${ROOM_USES})
	if(NOT name STREQUAL platform)
		target_precompile_headers(${name} REUSE_FROM toolkit_headers)
	endif()
endfunction()

# A program that users and whole-program tests start: all of them lie in one folder of the build.
set(ORVEX_PROGRAMS ${PROJECT_BINARY_DIR}/bin)
function(orvex_program name)
	cmake_parse_arguments(PROGRAM "" "" "SOURCES;USES" ${ARGN})
	add_executable(${name} ${PROGRAM_SOURCES})
	target_link_libraries(${name} PRIVATE ${PROGRAM_USES})
	set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${ORVEX_PROGRAMS})
endfunction()

# The tests of one room: every tests/<DIR>/*Test.cpp in one program, each test a CTest entry.
function(orvex_room_tests room)
	cmake_parse_arguments(ROOM "" "DIR" "USES" ${ARGN})
	file(GLOB sources CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/tests/${ROOM_DIR}/*.cpp)
	add_executable(${room}_tests ${sources})
	target_link_libraries(${room}_tests PRIVATE ${room} ${ROOM_USES} test_support)
	target_precompile_headers(${room}_tests REUSE_FROM test_headers)
	gtest_discover_tests(${room}_tests DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 120 PROPERTIES TIMEOUT 600
		ENVIRONMENT TSAN_OPTIONS=suppressions=${PROJECT_SOURCE_DIR}/cmake/thread.supp)
endfunction()

# Stops when a source file belongs to no target: it would be neither compiled nor tested.
function(orvex_check_sources)
	file(GLOB_RECURSE unused CONFIGURE_DEPENDS src/*.cpp tests/*.cpp bench/*.cpp tools/*.cpp)
	set(directories ${PROJECT_SOURCE_DIR})
	while(directories)
		list(POP_FRONT directories directory)
		get_property(inner DIRECTORY ${directory} PROPERTY SUBDIRECTORIES)
		list(APPEND directories ${inner})
		get_property(targets DIRECTORY ${directory} PROPERTY BUILDSYSTEM_TARGETS)
		foreach(target IN LISTS targets)
			get_target_property(sources ${target} SOURCES)
			foreach(source IN LISTS sources)
				cmake_path(ABSOLUTE_PATH source BASE_DIRECTORY ${directory})
				list(REMOVE_ITEM unused ${source})
			endforeach()
		endforeach()
	endwhile()
	if(unused)
		message(FATAL_ERROR "No room or program has these sources, see src/CMakeLists.txt: ${unused}")
	endif()
endfunction()
