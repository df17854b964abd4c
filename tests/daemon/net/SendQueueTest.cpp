/*
 * Checks in what order and amount a send queue hands its packets to a stream, and how it judges
 * the urgency of file data. Sender joins a real queue to a fake stream that notes the names of
 * packets in the order they begin. Time stands still unless a test moves it, so every number can
 * be worked out by hand.
 */
#include <gtest/gtest.h>

#include "daemon/net/FakeStream.h"
#include "data/ProtocolNumbers.h"

using namespace std::chrono_literals;

namespace {

constexpr CSendQueue::Time START = 1'000'000ms;
constexpr uint32_t HEADER = CPacket::HEADER_SIZE;

/// A queue and its stream. Sizes are those of whole packets.
struct Sender {
	// The size includes the header and must not be smaller than it, or the unsigned subtraction
	// wraps around.
	void AddControl(char name, uint32_t size)
	{
		queue.AddControl(CPacket(static_cast<uint8_t>(name), size - HEADER, OP_PELDAPROT));
	}
	void AddFileData(char name, uint32_t size, bool isPartFile = false)
	{
		queue.AddStandard(
		    CPacket(static_cast<uint8_t>(name), size - HEADER, OP_PELDAPROT, isPartFile), size - HEADER, now);
	}
	/// The bytes that went out: file data, and control data.
	std::pair<uint32_t, uint32_t> Send(uint32_t maxBytes, uint32_t fragment, bool onlyControl = false)
	{
		const SendResult result = queue.Send(stream, maxBytes, fragment, onlyControl, now);
		return {result.standardBytes, result.controlBytes};
	}

	FakeStream stream;
	CSendQueue::Time now = START;
	CSendQueue queue{START};
};

using Sent = std::pair<uint32_t, uint32_t>;

} // namespace

TEST(SendQueue, ControlPacketsGoFirstButNeverIntoAnother)
{
	Sender sender;
	sender.AddFileData('f', 10'000);
	sender.AddFileData('g', 10'000);
	EXPECT_EQ(sender.Send(1'000, 1'000), Sent(1'000, 0));
	sender.AddControl('c', 100);
	// The control packet waits for the end of the packet that has begun: 9,000 bytes of f, then
	// 100 of c, then 10,000 of g.
	EXPECT_EQ(sender.Send(100'000, 1'000), Sent(19'000, 100));
	EXPECT_EQ(sender.stream.packets, "fcg");
}

TEST(SendQueue, ABudgetIsRoundedUpToWholeFragments)
{
	Sender sender;
	sender.AddFileData('f', 10'000);
	// 1,000 bytes need four fragments of 300, so 1,200 go out. A budget of 0 stays 0.
	EXPECT_EQ(sender.Send(1'000, 300), Sent(1'200, 0));
	EXPECT_EQ(sender.Send(1, 300), Sent(300, 0));
	EXPECT_EQ(sender.Send(0, 300), Sent(0, 0));
}

TEST(SendQueue, FileDataFillsUpAFragmentThatControlDataHasBegun)
{
	Sender sender;
	sender.AddFileData('f', 10'000);
	EXPECT_EQ(sender.Send(5'000, 1'300, true), Sent(0, 0)) << "file data alone has to wait for its turn";
	sender.AddControl('c', 100);
	// The fragment of 1,300 bytes has room for 1,200 bytes of file data behind the 100 of control
	// data; the rest of the budget is not used for files.
	EXPECT_EQ(sender.Send(5'000, 1'300, true), Sent(1'200, 100));
}

TEST(SendQueue, ControlDataCanPushTheLastFileDataOut)
{
	Sender sender;
	sender.AddFileData('f', 3'000);
	sender.AddFileData('g', 3'000);
	EXPECT_EQ(sender.Send(1, 1'000), Sent(1'000, 0));
	sender.AddControl('c', 100);
	EXPECT_EQ(sender.Send(5'000, 1'000, true), Sent(0, 0)) << "there will be a turn for file data";
	// This drops g but not f, which has begun and must be finished or the receiver would lose its
	// place in the stream.
	sender.queue.ClearStandardQueue();
	EXPECT_EQ(sender.Send(5'000, 1'000, true), Sent(2'000, 100));
}

TEST(SendQueue, PacketsWithoutPayloadCountAsWaitingToo)
{
	Sender sender;
	for (int i = 0; i < 1'000; ++i) {
		sender.AddControl('c', HEADER);
	}
	// The packets have no payload but still take memory, so each counts with at least the size of
	// its object.
	EXPECT_GE(sender.queue.GetWaitingControl(), 1'000 * sizeof(CPacket));
	(void)sender.Send(100'000, 1'000);
	EXPECT_EQ(sender.queue.GetWaitingControl(), 0U);
}

TEST(SendQueue, WaitsForAStreamThatDoesNotKeepUp)
{
	Sender sender;
	sender.AddControl('c', 1'000);
	sender.stream.room = 300;
	const SendResult result = sender.queue.Send(sender.stream, 5'000, 1'000, true, sender.now);
	EXPECT_EQ(result.controlBytes, 300U);
	EXPECT_FALSE(result.hasMoreControl) << "the stream tells when there is room";
	sender.stream.room = SIZE_MAX;
	// Room in the stream alone is not enough: the queue tries again only after SetWritable.
	EXPECT_EQ(sender.Send(5'000, 1'000), Sent(0, 0));
	sender.queue.SetWritable();
	EXPECT_EQ(sender.Send(5'000, 1'000), Sent(0, 700));
	EXPECT_EQ(sender.stream.packets, "c");
}

TEST(SendQueue, CountsFileDataByItsOrigin)
{
	Sender sender;
	sender.AddFileData('p', 1'000, true);
	sender.AddFileData('c', 2'000);
	sender.Send(1'500, 500);
	const SentBytes sent = sender.queue.TakeSentBytes();
	// The first 1,000 bytes are the whole packet of the part file, the other 500 belong to the
	// next one. Taking the counts resets them.
	EXPECT_EQ(sent.partFiles, 1'000U);
	EXPECT_EQ(sent.completeFiles, 500U);
	EXPECT_EQ(sender.queue.TakeSentBytes().partFiles, 0U);
	EXPECT_EQ(sender.queue.GetWaitingPayload(), 2'000U - HEADER) << "of packets that are not finished";
	sender.AddFileData('d', 3'000);
	sender.queue.ClearStandardQueue();
	EXPECT_EQ(sender.queue.GetWaitingPayload(), 2'000U - HEADER) << "this one has begun";
	sender.Send(9'000, 500);
	EXPECT_EQ(sender.queue.GetWaitingPayload(), 0U);
}

TEST(SendQueue, FileDataIsNeededInStepWithTheTimeForItsPacket)
{
	Sender sender;
	EXPECT_EQ(sender.queue.GetNeededBytes(START), 0U);
	sender.AddFileData('f', 9'000); // the first has 45 seconds
	// The need grows evenly over 45 seconds: after 5 of them, 9,000 * 5 / 45 = 1,000 bytes are
	// due, and one more. It never exceeds the packet.
	for (const auto& [elapsed, needed] : std::map<CSendQueue::Time, uint32_t>{
	         {0s, 0}, {5s, 1'001}, {30s, 6'001}, {45s, 9'000}, {90s, 9'000}}) {
		EXPECT_EQ(sender.queue.GetNeededBytes(START + elapsed), needed) << elapsed.count();
	}
	sender.Send(9'000, 1);
	sender.AddFileData('g', 9'000);
	sender.AddFileData('h', 9'000);
	sender.Send(8'000, 1);
	// With 8,000 bytes of g already out, the queue is far ahead of its schedule, but after such a
	// silence it still asks for one byte.
	EXPECT_EQ(sender.queue.GetNeededBytes(START + 21s), 1U) << "a sign of life";
}

TEST(SendQueue, FileDataHurriesWhenControlDataWaitsBehindIt)
{
	Sender sender;
	sender.AddFileData('f', 9'000);
	sender.AddFileData('g', 9'000);
	// The extra byte begins the second packet, which has 90 seconds: 9,000 * 15 / 90 = 1,500. With
	// control data behind it the time is halved and the need doubled.
	sender.Send(9'000 + 1, 1);
	sender.now += 15s;
	EXPECT_EQ(sender.queue.GetNeededBytes(sender.now), 1'500U) << "it has 90 seconds";
	sender.AddControl('c', 100);
	EXPECT_EQ(sender.queue.GetNeededBytes(sender.now), 3'000U) << "it has 45";
}
