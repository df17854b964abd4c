/*
 * Starts a program without waiting and logs its end. StartChild hands the process object to
 * wxExecute, and the toolkit calls OnTerminate when the child ends, where the object deletes
 * itself. If the start fails, the unique_ptr still owns the object and deletes it.
 */
#include "app/ChildProcess.h"

#include <string>

#include <wx/intl.h>
#include <wx/utils.h>

#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/PathText.h"
#include "libs/platform/Program.h"

void CTerminationProcess::OnTerminate(int pid, int status)
{
	AddLogLine(CFormat(_("Command '%s' with pid '%d' has finished with status code '%d'.")) % m_command %
	           pid % status);
	delete this;
}

long StartChild(
    const std::vector<wxString>& arguments, std::unique_ptr<CTerminationProcess> process, ChildOutput output)
{
	if (arguments.empty()) {
		return 0;
	}
	const auto program = platform::FindProgram(ToNativePath(arguments.front()));
	if (!program) {
		return 0;
	}

	std::vector<std::string> texts;
	if (output == ChildOutput::Discarded) {
		// The shell only redirects and then becomes the program: the arguments are no part of its script.
		texts = {"/bin/sh", "-c", "exec \"$0\" \"$@\" </dev/null >/dev/null 2>&1"};
	}
	// Behind the shell's three texts the program lands in $0 and its arguments in $@.
	texts.push_back(*program);
	for (std::size_t i = 1; i < arguments.size(); ++i) {
		texts.push_back(ToNativePath(arguments[i])); // most are names of files
	}
	// These point into texts, which must not change until wxExecute has returned.
	std::vector<const char*> argv;
	argv.reserve(texts.size() + 1);
	for (const std::string& text : texts) {
		argv.push_back(text.c_str());
	}
	argv.push_back(nullptr);

	const long pid = wxExecute(argv.data(), wxEXEC_ASYNC, process.get());
	if (pid != 0) {
		static_cast<void>(process.release()); // it deletes itself
	}
	return pid;
}
