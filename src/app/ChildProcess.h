#pragma once

#include <memory>
#include <vector>

#include <wx/process.h>

/// Follows one child process: logs its end, then deletes itself.
class CTerminationProcess : public wxProcess {
public:
	/// @param command as it is shown in the log
	explicit CTerminationProcess(const wxString& command) : m_command(command) {}

	void OnTerminate(int pid, int status) override;

private:
	wxString m_command;
};

enum class ChildOutput {
	Inherited, ///< goes where ours goes
	Discarded,
};

/// Starts a program and doesn't wait for it. No shell reads the arguments: each arrives as it stands.
/// Returns the process id, or 0 when there is no such program or it could not be started. Main thread only.
/// @param arguments the program first
[[nodiscard]] long StartChild(const std::vector<wxString>& arguments,
    std::unique_ptr<CTerminationProcess> process, ChildOutput output = ChildOutput::Inherited);
