/*
 * Writes the last words of a failing process to standard error. Once installed, the handler names
 * the exception's type, throws it again to get at its message, adds a backtrace and aborts. Failed
 * assertions get a similar report, but return to the caller.
 */
#include "libs/common/TerminateHandler.h"

#include <cstdio>
#include <cstdlib>
#include <cxxabi.h>
#include <exception>
#include <string>
#include <typeinfo>

#include "libs/common/Exceptions.h"
#include "libs/common/Format.h"
#include "libs/platform/Backtrace.h"

namespace {

void PrintMessage(const char* message)
{
	std::fprintf(stderr, "\twhat(): %s\n", message);
}

void PrintMessageOfCurrentException()
{
	try {
		// Throwing again is the way to reach an exception of unknown type. Without one in flight
		// this would call the terminate handler, so the caller checks for a type first.
		throw;
	} catch (const std::exception& e) {
		PrintMessage(e.what());
	} catch (const CVarkException& e) {
		PrintMessage(e.what().utf8_str());
	} catch (const wxString& e) {
		PrintMessage(e.utf8_str());
	} catch (const char* e) {
		PrintMessage(e);
	} catch (...) {
		// says nothing
	}
}

} // namespace

void InstallVarkDebugTerminateHandler()
{
	std::set_terminate(OnUnhandledException);
}

void OnUnhandledException()
{
	std::set_terminate(std::abort); // a failure in here ends the process at once
	// Null when std::terminate was called without an exception; then only the backtrace is
	// printed.
	if (const std::type_info* type = abi::__cxa_current_exception_type()) {
		std::fprintf(stderr, "\nTerminated after throwing an instance of '%s'\n",
		    platform::Demangle(type->name()).c_str());
		PrintMessageOfCurrentException();
	}
	std::fprintf(stderr, "\tbacktrace:\n%s\n", get_backtrace(1).utf8_string().c_str());
	std::abort();
}

void ReportAssertion(
    const wxChar* file, int line, const wxChar* function, const wxChar* condition, const wxChar* message)
{
	constexpr unsigned FRAMES_OF_THE_CHECK = 4;
	const auto textOf = [](const wxChar* text) { return text == nullptr ? wxString() : wxString(text); };
	const wxString report = CFormat("%s:%s:%d: Assertion '%s' failed. %s") % textOf(file) % textOf(function) %
	                        line % textOf(condition) % textOf(message);
	std::fprintf(stderr, "Assertion failed: %s\n\nBacktrace follows:\n", report.utf8_string().c_str());
	print_backtrace(FRAMES_OF_THE_CHECK);
	std::fputs("\n", stderr);
}

wxString get_backtrace(unsigned skip)
{
	std::string text;
	// One more for this function's own frame. print_backtrace adds another for itself, so that
	// callers count from their own frame.
	for (const std::string& frame : platform::GetBacktrace(skip + 1)) {
		text += frame + "\n";
	}
	return wxString::FromUTF8(text);
}

void print_backtrace(unsigned skip)
{
	std::fprintf(stderr, "%s\n", get_backtrace(skip + 1).utf8_string().c_str());
}
