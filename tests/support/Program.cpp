#include "support/Program.h"

#include <algorithm>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <exception>
#include <fcntl.h>
#include <functional>
#include <iostream>
#include <optional>
#include <stdexcept>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

#include <gtest/gtest.h>

#include "support/OwnNetwork.h"
#include "support/Patience.h"

using namespace std::chrono_literals;

namespace {

bool g_isHurrying = false;

/// Asks again and again until there is an answer.
template <typename Answer>
Answer WaitUntil(
    const std::function<std::optional<Answer>()>& ask, const std::function<std::string()>& explain)
{
	const auto end = std::chrono::steady_clock::now() + PATIENCE;
	while (std::chrono::steady_clock::now() < end) {
		if (const std::optional<Answer> answer = ask()) {
			return *answer;
		}
		std::this_thread::sleep_for(5ms);
	}
	throw std::runtime_error(explain());
}

/// Becomes the program; runs in the new process and must not return.
[[noreturn]] void Become(
    const std::vector<char*>& arguments, const std::vector<char*>& environment, int in, int out)
{
	prctl(PR_SET_PDEATHSIG, SIGKILL);
	dup2(in, STDIN_FILENO);
	dup2(out, STDOUT_FILENO);
	dup2(out, STDERR_FILENO);
	execve(arguments[0], arguments.data(), environment.data());
	perror(arguments[0]);
	_exit(127);
}

std::vector<char*> Pointers(std::vector<std::string>& texts)
{
	std::vector<char*> pointers;
	for (std::string& text : texts) {
		pointers.push_back(text.data());
	}
	pointers.push_back(nullptr);
	return pointers;
}

std::vector<std::string> EnvironmentWith(const std::string& home)
{
	std::vector<std::string> environment;
	for (char** entry = environ; *entry != nullptr; ++entry) {
		if (!std::string_view(*entry).starts_with("HOME=")) {
			environment.emplace_back(*entry);
		}
	}
	environment.push_back("HOME=" + home);
	return environment;
}

/// A daemon that knows no better uses the ports of whoever runs the tests, and his router.
void RefuseToDisturbTheUser(const std::string& program, const std::vector<std::string>& arguments)
{
	const std::string option = "--config-dir=";
	std::string settings;
	bool isDaemon = program.ends_with("orvexd");
	for (const std::string& argument : arguments) {
		isDaemon |= argument.ends_with("orvexd");
		if (argument.starts_with(option)) {
			settings = "\n" + ReadWholeFile(argument.substr(option.size()) + "/orvex.conf");
		}
	}
	const bool runs = settings.find("\nAcceptExternalConnections=1\n") != settings.npos ||
	                  std::ranges::find(arguments, "--ec-config") != arguments.end();
	if (!isDaemon || !runs || OwnNetwork::IsHere()) {
		return;
	}
	for (const std::string key : {"ECAddress", "ECPort", "I2PSamTcpPort", "I2PProxyPort"}) {
		if (settings.find("\n" + key + "=") == settings.npos) {
			throw std::logic_error("the daemon of a test has its settings from a Home, also " + key);
		}
	}
}

/// Each thread of a process, with the function of the kernel in which it waits.
std::string DescribeThreads(int process)
{
	std::string text;
	std::error_code error; // it may have ended
	const std::string folder = "/proc/" + std::to_string(process) + "/task";
	for (const auto& thread : std::filesystem::directory_iterator(folder, error)) {
		text += ReadWholeFile(thread.path() / "wchan") + " " + ReadWholeFile(thread.path() / "comm");
	}
	return text;
}

/// Neither a data race that a sanitizer finds nor a failed assertion ends a program, and one that is killed
/// can't tell by its exit code.
void ExpectNoReportOfAFault(const std::string& output)
{
	for (const char* report : {"SUMMARY: ", "Assertion failed: ", "-CRITICAL **: "}) {
		EXPECT_EQ(output.find(report), output.npos) << output;
	}
}

} // namespace

std::string LogFile::WaitFor(const std::string& text, const std::function<bool()>& isWriterOver)
{
	const auto explain = [&] { return "no line with \"" + text + "\" in:\n" + GetText(); };
	return WaitUntil<std::string>(
	    [&]() -> std::optional<std::string> {
		    const bool isWhole = isWriterOver && isWriterOver();
		    const std::string content = GetText();
		    const std::size_t found = content.find(text, m_read);
		    const std::size_t end = content.find('\n', found);
		    if (found == content.npos || end == content.npos) {
			    return isWhole ? throw std::runtime_error(explain()) : std::nullopt;
		    }
		    const std::size_t start = content.rfind('\n', found) + 1; // 0 in the first line
		    m_read = end + 1;
		    return content.substr(start, end - start);
	    },
	    explain);
}

FastDaemons::FastDaemons()
{
	g_isHurrying = true;
}

FastDaemons::~FastDaemons()
{
	g_isHurrying = false;
}

std::string PathOfProgram(const std::string& name)
{
	if (g_isHurrying && name == "orvexd") {
		return PathOfProgram("fast/orvexd");
	}
	return (std::filesystem::path(ORVEX_PROGRAMS) / name).string(); // a whole path stays as it is
}

Program::Program(const std::string& name, std::vector<std::string> arguments, const std::string& input)
    : m_output(m_console.File("output"))
{
	RefuseToDisturbTheUser(name, arguments);
	WriteWholeFile(m_console.File("input"), input);
	const int in = open(m_console.File("input").c_str(), O_RDONLY | O_CLOEXEC);
	const int out = open(m_console.File("output").c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0600);
	arguments.insert(arguments.begin(), PathOfProgram(name));
	std::vector<std::string> environment = EnvironmentWith(GetHome());
	const std::vector<char*> argumentPointers = Pointers(arguments);
	const std::vector<char*> environmentPointers = Pointers(environment);
	m_process = fork();
	if (m_process == 0) {
		Become(argumentPointers, environmentPointers, in, out);
	}
	close(in);
	close(out);
	if (m_process == -1) {
		throw std::runtime_error("cannot start " + name);
	}
}

Program::~Program()
{
	if (std::uncaught_exceptions() > 0) { // a test gives up: perhaps this program says why
		std::cerr << (HasEnded() ? "A program that had ended wrote:\n"
		                         : DescribeThreads(m_process) + "A program that still ran wrote:\n")
		          << GetOutput();
	}
	if (m_process != -1) {
		int status = 0;
		kill(m_process, SIGKILL);
		waitpid(m_process, &status, 0);
		EXPECT_TRUE(!WIFSIGNALED(status) || WTERMSIG(status) == SIGKILL) << "it had crashed:\n" << GetOutput();
	}
	ExpectNoReportOfAFault(GetOutput());
}

bool Program::HasEnded() const
{
	siginfo_t end{};
	return m_process == -1 ||
	       (waitid(P_PID, static_cast<id_t>(m_process), &end, WEXITED | WNOHANG | WNOWAIT) == 0 &&
	           end.si_pid == m_process);
}

void Program::SendSignal(int signal) const
{
	if (m_process != -1) {
		kill(m_process, signal);
	}
}

int Program::WaitForEnd()
{
	const int status = WaitUntil<int>(
	    [&]() -> std::optional<int> {
		    int result = 0;
		    return waitpid(m_process, &result, WNOHANG) == m_process ? std::optional(result) : std::nullopt;
	    },
	    [&] { return "the program does not end:\n" + GetOutput(); });
	m_process = -1;
	return WIFEXITED(status) ? WEXITSTATUS(status) : -WTERMSIG(status);
}
