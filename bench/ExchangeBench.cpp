/*
 * Starts one or eight source daemons that share a film, and one more daemon that downloads it
 * through the same router. The first source starts without contacts and is then the contact of all
 * others, so it has to be up before them. A link names the sources and carries the film's hash.
 * The transfer is timed by lines in the daemons' logs and set against a plain stream measured just
 * before.
 */
#include <chrono>
#include <future>
#include <memory>
#include <random>
#include <vector>

#include <benchmark/benchmark.h>

#include "PlainStream.h"
#include "daemon/core/KadDaemon.h"
#include "daemon/files/FileHashing.h"
#include "data/PartSize.h"
#include "libs/common/Bytes.h"

// A film comes from one daemon, and from eight, to another one, byte for byte and with all its hashes. Eight
// must be no slower than one. Beside it the same bytes between two plain clients show what the router could
// do.

namespace {

using Clock = std::chrono::steady_clock;

// The last 1,000 bytes make a 21st part, so a short part at the end is covered too.
constexpr std::size_t SIZE = 20 * PARTSIZE + 1'000;

/// Nothing can compress it, as with most of what people share.
const std::string& Film()
{
	static const std::string film = [] {
		// A default seed gives the same bytes in every run, which keeps runs comparable.
		std::string bytes(SIZE, '\0');
		std::minstd_rand random;
		for (char& byte : bytes) {
			byte = static_cast<char>(random() >> 8);
		}
		return bytes;
	}();
	return film;
}

std::string LinkOfFilm(const std::vector<std::string>& sources)
{
	std::vector<CMD4Hash> parts;
	for (std::size_t start = 0; start < SIZE; start += PARTSIZE) {
		// The last part is cut to what is left, here 1,000 bytes. The hash is written straight
		// into the new element of the list.
		CreateHashFromInput(AsBytes(Film()).subspan(start, std::min<std::size_t>(PARTSIZE, SIZE - start)),
		    &parts.emplace_back(), nullptr);
	}
	std::string link = "ed2k://|file|film.avi|" + std::to_string(SIZE) + "|" +
	                   CreateHashFromHashlist(parts).Encode().utf8_string() + "|/|sources";
	for (const std::string& source : sources) {
		link += "," + source;
	}
	return link + "|/";
}

std::string MakeNodesOf(const KadDaemon& daemon)
{
	return MakeNodes(daemon.GetId(), daemon.GetDestination());
}

/// Seconds for the same bytes.
double MeasurePlainClients(const Router& router)
{
	PlainStream stream(router);
	const auto start = Clock::now();
	// Sending needs its own thread, because this one has to read meanwhile. The future is declared
	// after the stream and so is destroyed first, which waits for the thread before the stream
	// goes away.
	const auto sending = std::async(std::launch::async, [&] { stream.from.Send(Film()); });
	for (std::size_t received = 0; received < SIZE;) {
		received += stream.to.ReadOnce().size();
	}
	return std::chrono::duration<double>(Clock::now() - start).count();
}

void Download(benchmark::State& state)
{
	const TempDir shared;
	WriteWholeFile(shared.File("film.avi"), Film());
	std::filesystem::last_write_time(
	    shared.File("film.avi"), std::filesystem::file_time_type::clock::now() - std::chrono::hours(1));
	const Router router;
	const Values quiet{{"Debug/Cat_Remote Client Protocol", "0"}, {"Debug/Cat_UploadQueue", "1"}};
	Values sharing = quiet;
	// Just the sources get this directory; the downloading daemon runs with the quiet settings and
	// has no film to begin with.
	sharing["Pelda/IncomingDir"] = shared.Path();
	std::vector<std::unique_ptr<KadDaemon>> sources;
	std::vector<std::string> destinations;
	for (int i = 0; i < state.range(0); ++i) {
		const std::string nodes = sources.empty() ? "" : MakeNodesOf(*sources.front());
		sources.push_back(std::make_unique<KadDaemon>(router.GetPort(), nodes, KadDaemon::Files(), sharing));
		// A source is used after both lines have appeared in its log; until then the next one is
		// not started.
		sources.back()->GetLog().WaitFor("Kad started.");
		sources.back()->GetLog().WaitFor("start saving known.met");
		destinations.push_back(sources.back()->GetDestination("tcpPrivKey").GetDestinationText());
	}
	KadDaemon daemon(router.GetPort(), MakeNodesOf(*sources.front()), {}, quiet);
	daemon.WaitForLog("Connected to Kad (ok)");
	const double plain = MeasurePlainClients(router);
	for (auto _ : state) {
		daemon.Add(LinkOfFilm(destinations));
		sources.front()->WaitForLog("Start uploading to client");
		// The clock starts when the first source begins to upload, so finding and connecting to
		// the sources is not counted.
		const auto start = Clock::now();
		daemon.WaitForLog("Finished downloading: film.avi");
		const double seconds = std::chrono::duration<double>(Clock::now() - start).count();
		state.SetIterationTime(seconds);
		// If the plain clients need 10 s and the daemons 20 s, the share is 0.5.
		state.counters["share_of_plain_speed"] = plain / seconds;
		state.counters["plain_MB/s"] = SIZE / plain / 1e6;
		state.counters["MB/s"] = SIZE / seconds / 1e6;
	}
	// Compared after the timing, so that the check costs the result nothing.
	if (daemon.GetDownload("film.avi") != Film()) {
		state.SkipWithError("the film is damaged");
	}
}

} // namespace

// One iteration, as the daemon already has the film after it.
BENCHMARK(Download)->Arg(1)->Arg(8)->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);
