#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sys/resource.h>

#include <benchmark/benchmark.h>
#include <wx/init.h>
#include <wx/timer.h>

#include "daemon/core/TarvoDaemonApp.h"
#include "libs/platform/Background.h"

namespace {

/// A daemon in this process that nobody uses.
class IdleDaemon {
public:
	IdleDaemon()
	{
		if (mkdtemp(m_dir.data()) == nullptr) {
			std::abort();
		}
		std::ofstream(m_dir + "/orvex.conf") << "[Pelda]\nIncomingDir=" << m_dir << "/Incoming\n";
		CommandLine commandLine;
		commandLine.configDir = m_dir;
		m_app = new CtarvoDaemonApp(commandLine, m_background); // the toolkit deletes it
		wxAppConsole::SetInstance(m_app);
		char name[] = "CoreBench";
		char* argv[] = {name, nullptr};
		int argc = 1;
		if (!wxEntryStart(argc, argv) || !m_app->CallOnInit()) {
			std::abort();
		}
	}
	~IdleDaemon()
	{
		m_app->OnExit();
		wxEntryCleanup();
		std::filesystem::remove_all(m_dir);
	}
	IdleDaemon(const IdleDaemon&) = delete;
	IdleDaemon& operator=(const IdleDaemon&) = delete;

	[[nodiscard]] CtarvoDaemonApp& App() { return *m_app; }

private:
	std::string m_dir = (std::filesystem::temp_directory_path() / "orvex-bench-XXXXXX").string();
	platform::Background m_background;
	CtarvoDaemonApp* m_app = nullptr;
};

/// The processor time is what the daemon takes out of a second; the memory is the most that it ever had,
/// so this comes first.
void IdleSecond(benchmark::State& state)
{
	IdleDaemon daemon;
	for (auto _ : state) {
		wxTimer end;
		end.Bind(wxEVT_TIMER, [&](wxTimerEvent&) { daemon.App().ExitMainLoop(); });
		end.StartOnce(1000);
		daemon.App().MainLoop();
	}
	rusage usage{};
	getrusage(RUSAGE_SELF, &usage);
	state.counters["MB"] = static_cast<double>(usage.ru_maxrss) / 1024;
}
BENCHMARK(IdleSecond)->Iterations(5)->MeasureProcessCPUTime()->Unit(benchmark::kMillisecond);

/// Three of them come each second.
void CoreTimerTick(benchmark::State& state)
{
	IdleDaemon daemon;
	CTimerEvent tick(CtarvoApp::ID_CORE_TIMER);
	for (auto _ : state) {
		daemon.App().ProcessEvent(tick);
	}
}
BENCHMARK(CoreTimerTick);

} // namespace
