# A room is one folder below src/ and one library. What it may include is what it names here:
# a use of any other room does not link.
#
#   orvex_room(common DIR libs/common USES platform wx_console)
function(orvex_room name)
	cmake_parse_arguments(ROOM "" "DIR" "USES" ${ARGN})
	file(GLOB sources CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/src/${ROOM_DIR}/*.cpp)
	if(NOT sources)
		add_library(${name} INTERFACE)
		target_link_libraries(${name} INTERFACE orvex_flags ${ROOM_USES})
		return()
	endif()
	add_library(${name} STATIC ${sources})
	target_link_libraries(${name} PUBLIC orvex_flags ${ROOM_USES})
	target_precompile_headers(${name} PRIVATE
		$<$<IN_LIST:wx_console,$<TARGET_PROPERTY:${name},LINK_LIBRARIES>>:<wx/string.h$<ANGLE-R>>)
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
	if(NOT sources)
		return()
	endif()
	add_executable(${room}_tests ${sources})
	target_link_libraries(${room}_tests PRIVATE ${room} ${ROOM_USES} test_support)
	gtest_discover_tests(${room}_tests DISCOVERY_MODE PRE_TEST PROPERTIES TIMEOUT 120)
endfunction()
