/*
 * Times streams in both directions between this program's sockets and a plain client, and then
 * datagrams that the program sends to itself. The sockets report through events of the main loop,
 * so this thread runs the loop while the plain client blocks in a thread of its own. OpenStream
 * connects the session first and then the stream, and the benchmarks plug their handler into its
 * onEvent.
 */
#include <future>
#include <vector>

#include <benchmark/benchmark.h>
#include <wx/init.h>

#include "libs/i2p/I2PNetwork.h"
#include "support/SamClient.h"

// One stream through the router, which must reach half the speed of RouterBench's plain clients there, and
// how many datagrams arrive in a second, which must be 20,000.

namespace {

constexpr std::size_t TOTAL = 100'000'000;

/// A program with an open stream to a plain client of the router.
struct OpenStream {
	// The initialisers depend on the order of the members: the peer needs the network's router,
	// and the plain client comes from the peer. The two lines read at the end of the body arrive
	// ahead of the payload and would otherwise be counted as part of it.
	OpenStream() : peer(network.router.GetPort(), "STREAM", "peer"), plain(peer.Accept())
	{
		user.Use(*session);
		streamUser.Use(*stream);
		(void)network.loop.RunUntil([&] { return user.IsConnected(); });
		stream->Connect(CI2PAddress::FromDestinationText(peer.destination));
		(void)network.loop.RunUntil([&] { return streamUser.IsConnected(); });
		(void)plain.ReadLine();
		(void)plain.ReadLine();
	}

	const wxInitializer toolkit;
	I2PNetwork network;
	SocketUser user;
	SocketPointer<wxI2PSocketServer> session{new wxI2PSocketServer({})};
	std::function<void(wxSocketNotify)> onEvent;
	// It holds a pointer to this object, which therefore must stay where it is. Events that come
	// while no handler is set are dropped.
	SocketUser streamUser{[this](CI2PSocketEvent& event) {
		if (onEvent) {
			onEvent(event.GetSocketEvent());
		}
	}};
	SocketPointer<wxI2PSocketClient> stream{new wxI2PSocketClient};
	SamSession peer;
	SamClient plain;
};

void Send(benchmark::State& state)
{
	OpenStream open;
	const std::string part(65536, 'x');
	for (auto _ : state) {
		const auto reader = std::async(std::launch::async, [&] {
			for (std::size_t received = 0; received < TOTAL;) {
				received += open.plain.ReadOnce().size();
			}
		});
		std::size_t sent = 0;
		// Writes until the socket takes no more; the next event then continues from the same
		// count. The last piece is shorter, 57,600 bytes.
		const auto write = [&](wxSocketNotify) {
			while (sent < TOTAL) {
				const std::size_t size = std::min(part.size(), TOTAL - sent);
				const uint32_t count = open.stream->Write(part.data(), static_cast<uint32_t>(size));
				if (count == 0) {
					return;
				}
				sent += count;
			}
		};
		// The first call starts the writing, and events carry it on from there.
		write(wxSOCKET_OUTPUT);
		open.onEvent = write;
		(void)open.network.loop.RunUntil([&] { return sent == TOTAL; });
		// The handler refers to variables of this pass, so it has to go before they do.
		open.onEvent = {};
		// Written is not yet arrived: the pass ends when the other side has read everything.
		reader.wait();
	}
	state.SetBytesProcessed(static_cast<int64_t>(TOTAL) * state.iterations());
}

void Receive(benchmark::State& state)
{
	OpenStream open;
	std::vector<char> part(65536);
	for (auto _ : state) {
		const auto writer = std::async(std::launch::async, [&] {
			const std::string block(65536, 'x');
			for (std::size_t sent = 0; sent < TOTAL; sent += block.size()) {
				// Cuts the last block, so that exactly TOTAL bytes are sent and the condition
				// below can become true.
				open.plain.Send(std::string_view(block).substr(0, TOTAL - sent));
			}
		});
		std::size_t received = 0;
		open.onEvent = [&](wxSocketNotify kind) {
			if (kind == wxSOCKET_INPUT) {
				received += open.stream->Read(part.data(), static_cast<uint32_t>(part.size()));
			}
		};
		(void)open.network.loop.RunUntil([&] { return received == TOTAL; });
		writer.wait();
	}
	state.SetBytesProcessed(static_cast<int64_t>(TOTAL) * state.iterations());
}

/// Each one is sent and received by this program, a few at a time.
void Datagrams(benchmark::State& state)
{
	const wxInitializer toolkit;
	I2PNetwork network({}, KIND_MANNERS);
	std::size_t received = 0;
	SocketPointer<wxI2PDatagramSocket> socket(new wxI2PDatagramSocket({}));
	std::vector<char> payload(1000);
	SocketUser user([&](CI2PSocketEvent& event) {
		if (event.GetSocketEvent() == wxSOCKET_INPUT) {
			CI2PAddress from;
			socket->RecvFrom(from, payload.data(), static_cast<uint32_t>(payload.size()));
			// Adds one for a datagram of full length and nothing for another.
			received += socket->LastCount() == payload.size();
		}
	});
	user.Use(*socket);
	(void)network.loop.RunUntil([&] { return user.IsConnected(); });
	for (auto _ : state) {
		const std::size_t wanted = received + 100;
		for (int i = 0; i < 100; ++i) {
			// Sent to the socket's own address, so each datagram comes back to the handler above.
			socket->SendTo(socket->GetLocal(), payload.data(), static_cast<uint32_t>(payload.size()));
		}
		// The next hundred are sent after these have arrived, which limits how many are under way.
		// If one is lost, the count is never reached and the pass reports an error.
		if (!network.loop.RunUntil([&] { return received == wanted; })) {
			state.SkipWithError("datagrams are missing");
		}
	}
	state.SetItemsProcessed(100 * state.iterations());
}

} // namespace

// Wall time, because a part of the work and the waiting happen outside this thread.
BENCHMARK(Send)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(Receive)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(Datagrams)->UseRealTime();
