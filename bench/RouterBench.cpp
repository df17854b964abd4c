/*
 * Times one transfer over two kinds of connection. PlainLoopback and ThroughRouter differ in how
 * they get their two sockets; Measure then sends from a second thread and receives in its own,
 * because a sender without a reader would stall once the socket buffers are full.
 */
#include <fcntl.h>
#include <future>
#include <vector>

#include <benchmark/benchmark.h>

#include "PlainStream.h"
#include "libs/platform/Socket.h"

// 100 MB from one client to another: through the router, and over a plain pair of loopback sockets. The
// router must reach a third of the plain speed.

namespace {

constexpr std::size_t TOTAL = 100'000'000;

void SendAll(const platform::Descriptor& socket)
{
	const std::vector<char> part(65536, 'x');
	// A call may send less than it was given, so the loop advances by the count reported. If all
	// calls send everything, the last part has 57,600 bytes.
	for (std::size_t sent = 0, count = 0; sent < TOTAL; sent += count) {
		const std::size_t size = std::min(part.size(), TOTAL - sent);
		if (platform::Send(socket, part.data(), size, count)) {
			return;
		}
	}
}

bool ReceiveAll(const platform::Descriptor& socket)
{
	std::vector<char> part(65536);
	std::size_t received = 0;
	// Starts at 1 because 0 means that the other end has closed, which would end the loop before
	// the first read.
	for (std::size_t count = 1; received < TOTAL && count != 0; received += count) {
		if (platform::Receive(socket, part.data(), part.size(), count)) {
			return false;
		}
	}
	return received == TOTAL;
}

void Measure(benchmark::State& state, const platform::Descriptor& from, const platform::Descriptor& to)
{
	for (auto _ : state) {
		const std::future<void> sending = std::async(std::launch::async, [&] { SendAll(from); });
		if (!ReceiveAll(to)) {
			state.SkipWithError("bytes are missing");
		}
		sending.wait();
	}
	state.SetBytesProcessed(static_cast<int64_t>(TOTAL) * state.iterations());
}

void PlainLoopback(benchmark::State& state)
{
	std::error_code error;
	const platform::Descriptor listener = platform::ListenOnLoopback(0, error);
	const platform::Descriptor from = platform::ConnectToLoopback(platform::GetLocalPort(listener), error);
	const platform::Descriptor to = platform::Accept(listener, error);
	// Clears O_NONBLOCK, so that sending and receiving wait instead of failing when the socket is
	// not ready.
	fcntl(from.Get(), F_SETFL, 0);
	fcntl(to.Get(), F_SETFL, 0);
	Measure(state, from, to);
}

void ThroughRouter(benchmark::State& state)
{
	const Router router;
	const PlainStream stream(router);
	Measure(state, stream.from.GetSocket(), stream.to.GetSocket());
}

} // namespace

BENCHMARK(PlainLoopback)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(ThroughRouter)->UseRealTime()->Unit(benchmark::kMillisecond);
