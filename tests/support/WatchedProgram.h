#pragma once

#include <set>
#include <string>
#include <vector>

#include "support/Program.h"

/// What others on this machine and in its network can see of a program.
struct Traces {
	std::set<std::string> addresses;      ///< where it has called: see LocalPort
	std::set<std::string> sockets;        ///< the same, of services on this machine that have no port
	std::vector<std::string> lookUps;     ///< the files that the system opens to find the address of a name
	std::vector<std::string> programs;    ///< each that was started, with its arguments; the first is itself
	std::set<std::string> filesForOthers; ///< made so that other users may open them
};

[[nodiscard]] std::string LocalPort(int port);

/// A program whose calls to the system are written down.
class WatchedProgram {
public:
	/// Of this project, by its name.
	WatchedProgram(const std::string& name, const std::vector<std::string>& arguments);

	std::string WaitFor(const std::string& text) { return m_program.WaitFor(text); }
	/// Asks it to end in order, and waits for that.
	[[nodiscard]] Traces End();

private:
	TempDir m_dir;
	Program m_program;
};
