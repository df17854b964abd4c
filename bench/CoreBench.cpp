#include <cstdlib>
#include <filesystem>
#include <memory>
#include <sys/resource.h>
#include <utime.h>

#include <benchmark/benchmark.h>
#include <wx/init.h>
#include <wx/timer.h>

#include "KnownMet.h"
#include "daemon/core/Home.h"
#include "daemon/core/TarvoDaemonApp.h"
#include "libs/platform/Background.h"

namespace {

/// @param known the daemon has hashed so many files once
/// @param shared and so many of them are still there
void Fill(const Home& home, uint32_t known, uint32_t shared = 0)
{
	std::filesystem::create_directory(home.File("Incoming"));
	const wxInitializer toolkit;
	WriteKnownMet(wxString::FromUTF8(home.File("")), known);
	for (uint32_t i = 1; i <= shared; ++i) {
		const HashedFile file = MakeHashedFile(i);
		const std::string path = home.File("Incoming/") + file.name.GetRaw().utf8_string();
		WriteWholeFile(path, "");
		std::filesystem::resize_file(path, file.size);
		const utimbuf times{file.modified, file.modified};
		utime(path.c_str(), &times);
	}
}

/// A daemon in this process that nobody uses.
class IdleDaemon {
public:
	explicit IdleDaemon(const Home& home)
	{
		CommandLine commandLine;
		commandLine.configDir = home.File("");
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
	}
	IdleDaemon(const IdleDaemon&) = delete;
	IdleDaemon& operator=(const IdleDaemon&) = delete;

	[[nodiscard]] CtarvoDaemonApp& App() { return *m_app; }

private:
	platform::Background m_background;
	CtarvoDaemonApp* m_app = nullptr;
};

/// The processor time is what the daemon takes out of a second, with so many shared files; the memory is the
/// most that it ever had, so this comes first.
void IdleSecond(benchmark::State& state)
{
	const auto files = static_cast<uint32_t>(state.range(0));
	const Home home;
	Fill(home, files, files);
	IdleDaemon daemon(home);
	const auto runFor = [&](int milliseconds) {
		wxTimer end;
		end.Bind(wxEVT_TIMER, [&](wxTimerEvent&) { daemon.App().ExitMainLoop(); });
		end.StartOnce(milliseconds);
		daemon.App().MainLoop();
	};
	runFor(5000); // it finds its files
	for (auto _ : state) {
		runFor(1000);
	}
	rusage usage{};
	getrusage(RUSAGE_SELF, &usage);
	state.counters["MB"] = static_cast<double>(usage.ru_maxrss) / 1024;
}
BENCHMARK(IdleSecond)
    ->Arg(0)
    ->Arg(10'000)
    ->Iterations(5)
    ->MeasureProcessCPUTime()
    ->Unit(benchmark::kMillisecond);

/// Until remote controls can connect, with so many known files.
void Start(benchmark::State& state)
{
	const Home home;
	Fill(home, static_cast<uint32_t>(state.range(0)));
	for (auto _ : state) {
		auto daemon = std::make_unique<IdleDaemon>(home);
		state.PauseTiming();
		daemon.reset();
		state.ResumeTiming();
	}
}
BENCHMARK(Start)->Arg(0)->Arg(100'000)->Iterations(3)->UseRealTime()->Unit(benchmark::kMillisecond);

/// Three of them come each second.
void CoreTimerTick(benchmark::State& state)
{
	const Home home;
	IdleDaemon daemon(home);
	CTimerEvent tick(CtarvoApp::ID_CORE_TIMER);
	for (auto _ : state) {
		daemon.App().ProcessEvent(tick);
	}
}
BENCHMARK(CoreTimerTick);

} // namespace
