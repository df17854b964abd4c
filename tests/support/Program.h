#pragma once

#include <functional>
#include <string>
#include <vector>

#include "support/TempDir.h"

/// Follows a text file that another program writes.
class LogFile {
public:
	explicit LogFile(std::string path) : m_path(std::move(path)) {}

	/// Waits for the next line that contains the text: it looks behind the line that the last call found.
	/// It throws std::runtime_error, which shows the file, when PATIENCE or the writer is over.
	std::string WaitFor(const std::string& text, const std::function<bool()>& isWriterOver = {});
	[[nodiscard]] std::string GetText() const { return ReadWholeFile(m_path); }

private:
	std::string m_path;
	std::size_t m_read = 0;
};

/// While it lives, daemons are started whose time passes SPEED times as fast: for tests that would wait for
/// most of theirs. They give their keys back sooner, which the router has to forgive.
class FastDaemons {
public:
	static constexpr int SPEED = 5;
	// What their environment may say instead.
	static constexpr const char* SPEED_SETTING = "ORVEX_SPEED";
	/// Since when their wall clock runs ahead, too: in real seconds since 1970.
	static constexpr const char* START_SETTING = "ORVEX_CLOCK_START";

	FastDaemons();
	~FastDaemons();
	FastDaemons(const FastDaemons&) = delete;
	FastDaemons& operator=(const FastDaemons&) = delete;
};

/// Where a program of this project lies.
[[nodiscard]] std::string PathOfProgram(const std::string& name);

/// A program that runs beside the test. It has a home directory of its own, and it is killed
/// when this object, or the test, comes to its end. Start it on the test's main thread.
class Program {
public:
	/// `name` is "orvexd" or "orvex-router", or the path of any other program; `input` is what it finds on
	/// its standard input.
	explicit Program(
	    const std::string& name, std::vector<std::string> arguments = {}, const std::string& input = "");
	~Program();
	Program(const Program&) = delete;
	Program& operator=(const Program&) = delete;

	/// As LogFile::WaitFor, in what the program writes to the console.
	std::string WaitFor(const std::string& text)
	{
		return m_output.WaitFor(text, [this] { return HasEnded(); });
	}
	[[nodiscard]] std::string GetOutput() const { return m_output.GetText(); }
	[[nodiscard]] std::string GetHome() const { return m_home.Path().string(); }

	/// Of the process, while it runs.
	[[nodiscard]] int GetId() const { return m_process; }
	void SendSignal(int signal) const;
	[[nodiscard]] bool HasEnded() const;
	/// Waits for the program to end by itself. Its exit code, or the number of the signal that ended it as a
	/// negative number. After PATIENCE it throws std::runtime_error, which shows the output.
	int WaitForEnd();

private:
	TempDir m_home;
	TempDir m_console;
	LogFile m_output;
	int m_process = -1;
};
