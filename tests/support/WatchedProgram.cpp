/*
 * Runs a program under strace and sorts the calls it has made into Traces. The constructor starts
 * it with a record file in m_dir; End stops it, and only then reads the record, one call a line.
 * Note puts a call into one of the collections at most.
 */
#include "support/WatchedProgram.h"

#include <csignal>
#include <regex>
#include <sstream>

#include <gtest/gtest.h>

namespace {

std::vector<std::string> UnderWatch(
    const std::string& record, const std::string& name, const std::vector<std::string>& arguments)
{
	// -D keeps the program itself as our child and strace apart from it, so that the signal and
	// the exit code in End are the program's. -f follows the processes that it starts.
	std::vector<std::string> all{"-D", "-f", "-qq", "--seccomp-bpf", "--signal=none", "--string-limit=2000",
	    "--trace=connect,sendto,sendmsg,sendmmsg,open,openat,creat,execve", "--output=" + record,
	    "--env=ASAN_OPTIONS=detect_leaks=0", // which can't be watched
	    PathOfProgram(name)};
	all.insert(all.end(), arguments.begin(), arguments.end());
	return all;
}

void Note(const std::string& call, Traces& traces)
{
	static const std::regex ADDRESS("sa_family=(AF_UNIX)?([^}]*)");
	static const std::regex FILE("\"([^\"]*)\", [A-Z_|]*O_CREAT[A-Z_|]*, 0([0-7]+)");
	std::smatch found;
	// First, because the arguments of a started program may contain what the other branches look
	// for.
	if (call.find("execve(") != call.npos) {
		traces.programs.push_back(call);
	} else if (call.find("\"/etc/hosts\"") != call.npos || call.find("\"/etc/resolv.conf\"") != call.npos) {
		traces.lookUps.push_back(call);
	} else if (std::regex_search(call, found, FILE)) {
		// 077 are the rights of the group and of all others: 0600 leaves 0 and is passed over,
		// 0644 leaves 044 and is noted.
		if ((std::stoi(found[2], nullptr, 8) & 077) != 0 && found[1] != "/dev/null" &&
		    found.str(1).find("/fontconfig/") == std::string::npos) { // made where the system has none
			traces.filesForOthers.insert(found[1]);
		}
	} else if (call.find("sa_family=") != call.npos && std::regex_search(call, found, ADDRESS)) {
		(found[1].matched ? traces.sockets : traces.addresses).insert(found[2]);
	}
}

} // namespace

std::string LocalPort(int port)
{
	return "AF_INET, sin_port=htons(" + std::to_string(port) + "), sin_addr=inet_addr(\"127.0.0.1\")";
}

// m_dir is declared before m_program, so the directory exists before strace writes there and goes
// after it.
WatchedProgram::WatchedProgram(const std::string& name, const std::vector<std::string>& arguments)
    : m_program("/usr/bin/strace", UnderWatch(m_dir.File("calls"), name, arguments))
{
}

Traces WatchedProgram::End()
{
	m_program.SendSignal(SIGTERM);
	EXPECT_EQ(m_program.WaitForEnd(), 0) << m_program.GetOutput();
	Traces traces;
	std::istringstream calls(ReadWholeFile(m_dir.File("calls")));
	for (std::string call; std::getline(calls, call);) {
		Note(call, traces);
	}
	return traces;
}
