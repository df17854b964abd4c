/*
 * Turns exceptions into a critical log line; TakeStep gets its own from RunGuarded by rethrowing
 * inside it.
 */
#include "app/Guard.h"

#include <exception>

#include "libs/common/Exceptions.h"
#include "libs/common/Log.h"

bool RunGuarded(const wxString& what, const std::function<void()>& function)
{
	wxString reason;
	try {
		function();
		return true;
	} catch (const CVarkException& e) {
		reason = e.what();
	} catch (const std::exception& e) {
		reason = wxString::FromUTF8(e.what());
	} catch (...) {
		reason = "unknown exception";
	}
	AddLogLine(what + " failed: " + reason, LOG_CRITICAL);
	return false;
}

void TakeStep(const char* what, const std::function<void()>& step) noexcept
{
	try {
		step();
	} catch (...) {
		try {
			// The bare throw passes on the exception caught above, which RunGuarded then sorts by
			// its type.
			RunGuarded(what, [] { throw; });
		} catch (...) { // nothing can be told
			return;
		}
	}
}
