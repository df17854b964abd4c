# Flags for our own code. Headers of dependencies are system headers and warn about nothing.
find_program(CCACHE_PROGRAM ccache)
if(CCACHE_PROGRAM)
	# Clones in other folders share what one of them compiled, also with precompiled headers. Tools that read
	# the compile commands look through a launcher only when it is called ccache.
	set(launcher ${PROJECT_BINARY_DIR}/launcher/ccache)
	string(REPLACE "'" "'\\''" quoted_source_dir "${PROJECT_SOURCE_DIR}")
	file(CONFIGURE OUTPUT ${launcher} @ONLY CONTENT [[#!/bin/sh
export CCACHE_BASEDIR='@quoted_source_dir@' CCACHE_NOHASHDIR=1 CCACHE_SLOPPINESS=pch_defines,time_macros
exec '@CCACHE_PROGRAM@' "$@"
]])
	file(CHMOD ${launcher} PERMISSIONS OWNER_READ OWNER_WRITE OWNER_EXECUTE GROUP_READ GROUP_EXECUTE)
	set(CMAKE_CXX_COMPILER_LAUNCHER ${launcher})
endif()

add_library(orvex_flags INTERFACE)
target_compile_options(orvex_flags INTERFACE -Wall -Wextra -Wshadow -Wconversion)

if(CMAKE_CXX_COMPILER_ID STREQUAL GNU)
	set(optimised $<CONFIG:Release,RelWithDebInfo>)
	if(ORVEX_SANITIZE STREQUAL thread)
		set(optimised 1)
	endif()
	if(CMAKE_CXX_COMPILER_VERSION VERSION_LESS 13)
		target_compile_options(orvex_flags INTERFACE -Werror) # CI has this compiler
	else()
		# Others have false alarms of their own, and whoever has them only wants to use Orvex.
		target_compile_options(orvex_flags INTERFACE
			$<${optimised}:-Wno-free-nonheap-object -Wno-maybe-uninitialized>)
	endif()
	# Optimising, it takes the sum of a literal and a std::string for an overlap or an overflow, and a comparison
	# of vectors for one without an end.
	target_compile_options(orvex_flags INTERFACE
		-Wno-restrict $<${optimised}:-Wno-array-bounds -Wno-stringop-overflow -Wno-stringop-overread>)
endif()

if(CCACHE_PROGRAM)
	# lets ccache keep files that use a precompiled header
	target_compile_options(orvex_flags INTERFACE $<$<CXX_COMPILER_ID:GNU>:-fpch-preprocess>)
endif()

if(ORVEX_SANITIZE)
	add_compile_options(-fsanitize=${ORVEX_SANITIZE} -fno-sanitize-recover=all -fno-omit-frame-pointer)
	# GCC takes the sanitizer's own code for a use of unset values; the other builds still warn.
	add_compile_options(-Wno-maybe-uninitialized)
	# At a fixed address the sanitizers' tables need no relocation, which took half of a program's start.
	set(is_program $<STREQUAL:$<TARGET_PROPERTY:TYPE>,EXECUTABLE>)
	add_link_options(-fsanitize=${ORVEX_SANITIZE} $<${is_program}:-no-pie>)
endif()
