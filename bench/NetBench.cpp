/*
 * Times 10,000 packets of file data in each direction between a StreamNode and a plain client of
 * the router. The node works in the event loop on the main thread, while the client reads or
 * writes in a thread of its own, so that both ends advance together. A round is over when the
 * receiving end has counted everything.
 */
#include <future>

#include <benchmark/benchmark.h>
#include <wx/init.h>

#include "daemon/net/StreamNode.h"
#include "data/ProtocolNumbers.h"
#include "libs/common/Bytes.h"
#include "support/SamClient.h"

// File data in packets over one stream, paced by the throttler without a limit. It must reach half the speed
// of RouterBench's plain clients.

namespace {

constexpr uint32_t PAYLOAD = 10'240;
constexpr std::size_t PACKETS = 10'000;
// With the headers, because the reader in Send counts raw bytes.
constexpr std::size_t TOTAL = PACKETS * (PAYLOAD + CPacket::HEADER_SIZE);

/// A program and a plain client of the same router.
struct Setup {
	Setup() : peer(i2p.router.GetPort(), "STREAM", "peer")
	{
		(void)i2p.loop.RunUntil([&] { return node.IsReady(); });
	}

	const wxInitializer toolkit;
	Settings settings;
	I2PNetwork i2p;
	StreamNode node{settings, 1};
	SamSession peer;
};

void Send(benchmark::State& state)
{
	Setup setup;
	SamClient client = setup.peer.Accept();
	PacketSocket& stream =
	    setup.node.Call(CI2PAddress::FromDestinationText(setup.peer.destination), {}, false);
	setup.node.network.throttler->AddToStandardList(0, stream);
	(void)setup.i2p.loop.RunUntil([&] { return stream.isOpen; });
	// Two lines of text precede the data on an accepted stream: the status and the caller's
	// destination. Left unread, they would be counted as file data.
	client.ReadLine();
	client.ReadLine();
	for (auto _ : state) {
		const auto reader = std::async(std::launch::async, [&] {
			for (std::size_t received = 0; received < TOTAL;) {
				received += client.ReadOnce().size();
			}
		});
		// Outside the condition below, which the loop evaluates repeatedly: each call queues
		// packets only while the stream wants more, then checks the reader without waiting for it.
		std::size_t queued = 0;
		(void)setup.i2p.loop.RunUntil([&] {
			for (; queued < PACKETS && stream.NeedsFileData(); ++queued) {
				stream.SendPacket(CPacket(1, PAYLOAD, OP_PELDAPROT), PAYLOAD);
			}
			return reader.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
		});
	}
	state.SetBytesProcessed(static_cast<int64_t>(TOTAL) * state.iterations());
}

void Receive(benchmark::State& state)
{
	Setup setup;
	std::size_t received = 0;
	// Set before the client connects, so that no packet arrives uncounted.
	setup.node.onCalled = [&](PacketSocket& stream) {
		stream.onPacket = [&](const CPacket&) { ++received; };
	};
	SamClient client = setup.peer.Connect(setup.node.GetDest().GetText().utf8_string());
	(void)setup.i2p.loop.RunUntil([&] { return !setup.node.streams.empty(); });
	client.ReadLine();
	CPacket packet(1, PAYLOAD, OP_PELDAPROT);
	for (auto _ : state) {
		const auto writer = std::async(std::launch::async, [&] {
			for (std::size_t i = 0; i < PACKETS; ++i) {
				client.Send(AsCharacters(packet.GetPacket()));
			}
		});
		// The writer runs already, but packets are counted only while the loop below runs, so this
		// sum is exact.
		const std::size_t wanted = received + PACKETS;
		(void)setup.i2p.loop.RunUntil([&] { return received == wanted; });
	}
	state.SetBytesProcessed(static_cast<int64_t>(TOTAL) * state.iterations());
}

} // namespace

BENCHMARK(Send)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(Receive)->UseRealTime()->Unit(benchmark::kMillisecond);
