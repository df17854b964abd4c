/*
 * Decides whether this process may run, and queues the links of the command line in either case.
 * The links are written before the lock is tried, so whichever process holds it can find them in
 * the same file. If another one does, the exit code tells whether all that was asked for has been
 * handed on.
 */
#include "app/InstanceLock.h"

#include <cstdlib>

#include "app/LinkBuilder.h"
#include "app/LinkHandover.h"
#include "libs/common/ErrorText.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/PathText.h"

namespace {

/// The number of links that the running program will get.
std::size_t PassLinks(const CLinkHandover& handover, const CommandLine& commandLine)
{
	// Invalid links are left out, so the result can be smaller than the number given; the caller
	// compares the two.
	std::vector<wxString> lines;
	for (const wxString& link : commandLine.links) {
		if (const std::optional<wxString> line = CheckPassedLink(link, commandLine.category)) {
			lines.push_back(*line);
		}
	}
	if (!lines.empty() && !handover.AddLines(lines)) {
		AddLogLine("Failed to open 'ED2KLinks', cannot add links.", LOG_CRITICAL);
		return 0;
	}
	return lines.size();
}

bool RaiseOtherInstance(const CLinkHandover& handover)
{
	const bool isRaised = handover.AddLines({CLinkHandover::RAISE_DIALOG});
	if (isRaised) {
		AddLogLine("Raising current running instance.");
	} else {
		AddLogLine("Failed to open 'ED2KFile', cannot signal running instance.", LOG_CRITICAL);
	}
	return isRaised;
}

} // namespace

std::optional<int> TakeInstanceLock(platform::LockFile& lock, const ProgramNames& names,
    const wxString& configDir, const CommandLine& commandLine)
{
	const CLinkHandover handover(configDir);
	const std::size_t passed = PassLinks(handover, commandLine);

	AddLogLine("Checking if there is an instance already running...");
	const std::error_code error = lock.TryLock(ToNativePath(configDir + names.lockFile));
	if (!error) {
		AddLogLine("No other instances are running.");
		return std::nullopt;
	}
	// Only this error means that another process holds the lock. After any other one, starting
	// could put two programs on the same directory.
	if (error != std::errc::resource_unavailable_try_again) {
		AddLogLine(CFormat("Can't tell whether there is another instance: no lock on %s%s (%s)") % configDir %
		               names.lockFile % ErrorText(error),
		    LOG_CRITICAL);
		return EXIT_FAILURE;
	}
	AddLogLine(CFormat("There is an instance of %s already running") % names.appName, LOG_CRITICAL);
	AddLogLine(CFormat("(lock file: %s%s)") % configDir % names.lockFile);
	const std::size_t wanted = commandLine.links.size();
	bool isDone = false;
	if (wanted == 0) {
		// A program without a window has nothing to raise, so its second start counts as done.
		isDone = !names.hasWindow || RaiseOtherInstance(handover);
	} else {
		AddLogLine(passed == 0
		               ? wxString("It got no link.")
		               : CFormat("passed %d %s to it, finished") % passed % (wanted == 1 ? "link" : "links"));
		// With one bad link among three, 2 are passed and 3 wanted: a failure.
		isDone = passed == wanted;
	}
	// Only links and the wish to raise the window are handed over, so a change of settings fails
	// even when all links were passed.
	if (commandLine.ecConfig || commandLine.resetConfig) {
		AddLogLine("Its settings have not been changed: end it first.", LOG_CRITICAL);
		isDone = false;
	}
	return isDone ? EXIT_SUCCESS : EXIT_FAILURE;
}
