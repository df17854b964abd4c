/*
 * Checks how the throttler divides the line among upload slots and sockets with control data.
 * FakeSocket has a real send queue over a stream that takes everything, and notes what was sent
 * and when. Simulation calls SendNow itself and moves its clock on by the time that call returns,
 * so a minute of sending takes hardly any real time. Only the last test uses the throttler's own
 * thread.
 */
#include <deque>
#include <thread>

#include <gtest/gtest.h>

#include "daemon/net/FakeStream.h"
#include "daemon/net/UploadBandwidthThrottler.h"
#include "data/ProtocolNumbers.h"
#include "support/Patience.h"

using namespace std::chrono_literals;
using std::chrono::milliseconds;

namespace {

constexpr milliseconds START = 1'000'000ms;

/// Sends over a stream that takes everything.
class FakeSocket : public ThrottledFileSocket {
public:
	void AddFileData(unsigned packets)
	{
		for (unsigned i = 0; i < packets; ++i) {
			m_queue.AddStandard(CPacket('f', 10'240, OP_PELDAPROT), 10'240, START);
		}
	}
	void AddControl(uint32_t size = 100) { m_queue.AddControl(CPacket('c', size, OP_PELDAPROT)); }

	SendResult SendControlData(uint32_t maxBytes, uint32_t minFragSize, milliseconds now) override
	{
		return Send(maxBytes, minFragSize, true, now);
	}
	SendResult SendFileAndControlData(uint32_t maxBytes, uint32_t minFragSize, milliseconds now) override
	{
		return Send(maxBytes, minFragSize, false, now);
	}
	[[nodiscard]] milliseconds GetLastCalledSend() const override { return m_queue.GetLastCalledSend(); }
	[[nodiscard]] uint32_t GetNeededBytes(milliseconds now) const override
	{
		return m_queue.GetNeededBytes(now);
	}

	uint64_t sent = 0;
	unsigned calls = 0;
	milliseconds longestSilence{0};
	std::optional<milliseconds> controlSentAt;

private:
	SendResult Send(uint32_t maxBytes, uint32_t minFragSize, bool onlyControl, milliseconds now)
	{
		// Calls that send nothing count too, which shows whether a socket is asked more often than
		// needed.
		++calls;
		const SendResult result = m_queue.Send(m_stream, maxBytes, minFragSize, onlyControl, now);
		if (const uint32_t bytes = result.standardBytes + result.controlBytes; bytes > 0) {
			sent += bytes;
			// The first silence is measured from START. One that still lasts when the simulation
			// ends is not included.
			longestSilence = std::max(longestSilence, now - std::exchange(m_lastSent, now));
		}
		if (result.controlBytes > 0) {
			controlSentAt = now;
		}
		return result;
	}

	CSendQueue m_queue{START};
	FakeStream m_stream;
	milliseconds m_lastSent = START;
};

/// The throttler without its thread: time passes as fast as it can.
struct Simulation {
	// The sockets are made in place and a deque doesn't move them, so the references given to the
	// throttler stay valid.
	explicit Simulation(uint32_t limit, std::size_t slots = 0) : sockets(slots)
	{
		throttler.SetLimit(limit);
		for (FakeSocket& socket : sockets) {
			socket.AddFileData(100);
			throttler.AddToStandardList(SIZE_MAX, socket);
		}
	}

	void Run(milliseconds duration)
	{
		// SendNow has to return more than zero, or this never ends. The last step may go a little
		// beyond the end.
		for (const milliseconds end = now + duration; now < end;) {
			now += throttler.SendNow(now);
		}
	}

	milliseconds now = START;
	std::deque<FakeSocket> sockets;
	// Declared last and so destroyed first, while the sockets it refers to still exist.
	UploadBandwidthThrottler throttler;
};

} // namespace

TEST(UploadBandwidthThrottler, SlotsShareTheLimitAndNoneStarves)
{
	for (const auto& [limit, slots] : std::vector<std::pair<uint32_t, std::size_t>>{
	         {10'240, 7}, {5'120, 7}, {10'240, 1}, {10'240, 30}, {100'000, 7}}) {
		Simulation simulation(limit, slots);
		simulation.Run(60s);
		const double total = 60.0 * limit;
		// With 7 slots and 10,240 bytes a second, a round is 7 * 2,600 * 1,000 / 10,240 = 1,777
		// ms, so a silence may last up to about 4.5 seconds.
		const milliseconds round(slots * 2'600 * 1'000 / limit); // each sends twice 1,300 bytes
		EXPECT_NEAR(static_cast<double>(simulation.throttler.TakeSentBytes()), total, total / 10) << limit;
		for (const FakeSocket& socket : simulation.sockets) {
			// Half of an equal share is enough; in the first case that is 614,400 / 7 / 2, or
			// about 43,900 bytes.
			EXPECT_GT(static_cast<double>(socket.sent), total / static_cast<double>(slots) / 2) << limit;
			EXPECT_LT(socket.longestSilence, 2 * round + 1s) << limit;
		}
	}
}

TEST(UploadBandwidthThrottler, ASlotGetsAsMuchOfTheLineAsItHasWeight)
{
	for (const auto& [limit, slots, seconds] : std::vector<std::tuple<uint32_t, std::size_t, unsigned>>{
	         {100'000, 20, 30}, {20'000, 2, 30}, {5'000, 3, 90}}) {
		Simulation simulation(limit, slots);
		simulation.sockets.back().SetWeight(5);
		simulation.Run(std::chrono::seconds(seconds));
		const double total = 1.0 * seconds * limit;
		// The heavy slot counts as five, so there are four shares more than slots: 20 slots with
		// 3,000,000 bytes make 24 shares of 125,000, and the heavy one gets 625,000.
		const double share = total / static_cast<double>(slots + 4);
		EXPECT_NEAR(static_cast<double>(simulation.throttler.TakeSentBytes()), total, total / 20) << limit;
		EXPECT_NEAR(static_cast<double>(simulation.sockets.front().sent), share, share / 5) << limit;
		EXPECT_NEAR(static_cast<double>(simulation.sockets.back().sent), 5 * share, share) << limit;
	}
}

TEST(UploadBandwidthThrottler, ControlDataDoesNotWaitBehindFileData)
{
	Simulation simulation(10'240, 7);
	simulation.Run(10s);
	for (int i = 0; i < 20; ++i) {
		FakeSocket other;
		other.AddControl();
		simulation.throttler.QueueControlSocket(other);
		const milliseconds queuedAt = simulation.now;
		simulation.Run(3s);
		ASSERT_TRUE(other.controlSentAt);
		EXPECT_LE(*other.controlSentAt - queuedAt, 1'100ms) << "what was sent too much has to be made up for";
		// The simulation goes on after this socket is gone, so it is taken out first.
		simulation.throttler.RemoveSocket(other);
	}
}

TEST(UploadBandwidthThrottler, LongAnswersTakeNeitherTheLineNorOneAnothersTurn)
{
	Simulation simulation(51'200, 1);
	// The slot will send about 2.3 million bytes, more than twice what its first 100 packets hold.
	// If it ran dry, its share would look too small.
	simulation.sockets.front().AddFileData(1'000);
	std::deque<FakeSocket> greedy(20);
	for (FakeSocket& socket : greedy) {
		socket.AddControl(2'000'000);
		simulation.throttler.QueueControlSocket(socket);
	}
	simulation.Run(30s);
	FakeSocket modest;
	modest.AddControl(500);
	simulation.throttler.QueueControlSocket(modest);
	FakeSocket datagrams;
	datagrams.AddControl(10'000);
	simulation.throttler.QueueControlSocket(datagrams, true);
	const milliseconds queuedAt = simulation.now;
	simulation.Run(3s);
	// This is the whole packet with its header. Control data gets a quarter of the line while
	// files wait, 51,200 * 0.25 * 3 = 38,400 bytes in this time, and the datagrams can have half
	// of that.
	EXPECT_GT(datagrams.sent, 10'000U) << "half of what there is for all";
	simulation.Run(27s);
	EXPECT_NEAR(static_cast<double>(simulation.sockets.front().sent), 60 * 51'200 * 0.75, 200'000);
	ASSERT_TRUE(modest.controlSentAt);
	EXPECT_LT(*modest.controlSentAt - queuedAt, 5s) << "one turn of all others";
	for (const FakeSocket& socket : greedy) {
		// After 60 seconds in all, the quarter for control data is 768,000 bytes, or 38,400 for
		// each of the twenty.
		EXPECT_NEAR(static_cast<double>(socket.sent), 60 * 51'200 * 0.25 / 20, 10'000);
	}
	simulation.throttler.RemoveSocket(modest);
	simulation.throttler.RemoveSocket(datagrams);
}

TEST(UploadBandwidthThrottler, WithoutALimitSocketsSendWhatTheyCan)
{
	Simulation simulation(0, 7);
	simulation.Run(1s);
	for (const FakeSocket& socket : simulation.sockets) {
		// A limit of 0 means none, so all 100 packets are gone within a second, headers included.
		EXPECT_EQ(socket.sent, 100U * (10'240 + CPacket::HEADER_SIZE));
	}
}

TEST(UploadBandwidthThrottler, ASocketIsAskedOnceATurnUntilItsControlDataIsSent)
{
	Simulation simulation(10'240);
	FakeSocket socket;
	socket.AddControl(3'000);
	// Queueing the socket again must not give it more turns: 3,006 bytes go out as 1,300, 1,300
	// and 406, in three calls.
	for (int i = 0; i < 5; ++i) {
		simulation.throttler.QueueControlSocket(socket);
	}
	simulation.Run(5s);
	EXPECT_EQ(socket.sent, 3'000U + CPacket::HEADER_SIZE);
	EXPECT_EQ(socket.calls, 3U) << "a fragment of 1,300 bytes in each";
	EXPECT_EQ(simulation.throttler.TakeSentBytes(), 0U) << "it was no upload";
}

TEST(UploadBandwidthThrottler, ASlotThatHasEndedGetsNothing)
{
	Simulation simulation(10'240, 2);
	simulation.Run(5s);
	FakeSocket& ended = simulation.sockets[0];
	const uint64_t sent = ended.sent;
	EXPECT_TRUE(simulation.throttler.RemoveFromStandardList(ended));
	EXPECT_FALSE(simulation.throttler.RemoveFromStandardList(ended));
	simulation.Run(5s);
	EXPECT_EQ(ended.sent, sent);
	// Half the line for 5 seconds and all of it for another 5 make 76,800 bytes; the test asks for
	// more than 61,440, which half the line alone would not reach.
	EXPECT_GT(simulation.sockets[1].sent, 6 * 10'240U);
}

TEST(UploadBandwidthThrottler, NoBurstFollowsASilence)
{
	Simulation simulation(10'240, 3);
	simulation.Run(5s);
	(void)simulation.throttler.TakeSentBytes();
	simulation.now += 60s; // the machine was asleep
	simulation.throttler.SendNow(simulation.now);
	// One call after a minute may send less than three seconds' worth, not the 60 that have
	// passed.
	EXPECT_LT(simulation.throttler.TakeSentBytes(), 3 * 10'240U);
}

TEST(UploadBandwidthThrottler, ItsThreadServesSocketsThatComeAndGo)
{
	UploadBandwidthThrottler throttler;
	throttler.StartThread();
	std::this_thread::sleep_for(50ms); // it sleeps for longer and longer
	const auto start = std::chrono::steady_clock::now();
	for (int i = 0; i < 200; ++i) {
		FakeSocket socket;
		socket.AddFileData(1);
		socket.AddControl();
		throttler.AddToStandardList(0, socket);
		throttler.QueueControlSocket(socket);
		// Control data alone is no upload and leaves this at 0, so the loop waits for file data.
		// The time limit holds for all 200 rounds together, so a throttler that slept through each
		// new socket would exceed it.
		while (throttler.TakeSentBytes() == 0 && std::chrono::steady_clock::now() - start < PATIENCE) {
			std::this_thread::yield();
		}
		// The thread is still running, so the socket has to be taken out before it is destroyed at
		// the end of the round.
		throttler.RemoveSocket(socket);
	}
	EXPECT_LT(std::chrono::steady_clock::now() - start, PATIENCE) << "nobody woke it";
	throttler.EndThread();
}
