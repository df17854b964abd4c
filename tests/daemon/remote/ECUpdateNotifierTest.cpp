/*
 * Logs in to a running daemon with EC_TAG_CAPABILITY_PUSH and reads the packets that it then sends
 * by itself. The server looks for news every millisecond, so a test changes a download and waits
 * in Hear() for the packet that tells of it. Packets are taken strictly in turn: one that a test
 * leaves unread would be mistaken for the next.
 */
#include "LoggedInClient.h"
#include "daemon/files/KnownFiles.h"
#include "daemon/runtime/ThreadScheduler.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "daemon/transfers/uploads/SharedFileList.h"

namespace {

/// A remote control that hears of changes without asking.
class PushedUpdates : public testing::Test {
protected:
	PushedUpdates()
	{
		CPreferences::TempDir = CPath(wxString::FromUTF8(temp.Path().string()));
		CThreadScheduler::Start();
	}
	// The destructor's body runs before the members go, so the scheduler ends while the server and
	// the temporary folder still exist.
	~PushedUpdates() override { CThreadScheduler::Terminate(); }

	// Name and size are the same for each download; only the hash tells them apart.
	void Download(uint8_t hash)
	{
		EXPECT_TRUE(server.transfers.downloadqueue->AddLink(
		    "ed2k://|file|a.bin|1000|" + HashOf(hash).Encode() + "|/"));
	}
	[[nodiscard]] CPartFile& Find(uint8_t hash) const
	{
		return *server.transfers.downloadqueue->GetFileByID(HashOf(hash));
	}
	void LogIn()
	{
		CECPacket request = LoginRequest();
		request.AddTag(CECEmptyTag(EC_TAG_CAPABILITY_PUSH));
		EXPECT_EQ(client.LogIn(RemoteServer::Password(), request).GetOpCode(), EC_OP_AUTH_OK);
	}
	/// The only tag of the next packet, which must be of that kind.
	CECTag Hear(ECOpCode opcode)
	{
		const CECPacket packet = client.Receive();
		EXPECT_EQ(packet.GetOpCode(), opcode);
		EXPECT_EQ(packet.GetChildren().size(), 1U);
		// EXPECT_EQ doesn't end the test, so an empty packet must not be indexed here.
		return packet.GetChildren().empty() ? CECTag() : packet.GetChildren()[0];
	}

	TempDir temp;
	RemoteServer server{{.news = std::chrono::milliseconds(1)}};
	// Uses the loop and port of the server, so it has to be declared after it and is destroyed
	// before it.
	RemoteClient client{server.loop, server.Port()};
};

} // namespace

TEST_F(PushedUpdates, BeginWithDownloadsThenTheNetworksThenTheSharedFiles)
{
	// Added as 2, 1 but heard as 1, 2 below: the order isn't that of adding.
	Download(2);
	Download(1);
	CKnownFile first(SmallFile("a", 3));
	CKnownFile second(SmallFile("b", 4));
	server.transfers.sharedfiles->SafeAddKnownFile(first);
	server.transfers.sharedfiles->SafeAddKnownFile(second);
	LogIn();
	for (const uint8_t hash : {uint8_t{1}, uint8_t{2}}) {
		EXPECT_EQ(Hear(EC_OP_DLOAD_QUEUE).GetTagByNameSafe(EC_TAG_PARTFILE_HASH).GetMD4Data(), HashOf(hash));
	}
	EXPECT_EQ(Hear(EC_OP_STATISTICS), CECTag(EC_TAG_CONNSTATE, 0U));
	for (const char* const name : {"a", "b"}) {
		EXPECT_EQ(Hear(EC_OP_SHARED_FILES).GetTagByNameSafe(EC_TAG_PARTFILE_NAME).GetStringData(), name);
	}
	// and a request still gets its own answer
	EXPECT_EQ(client.Ask(EC_OP_GET_CONNSTATE).GetOpCode(), EC_OP_DATA);
}

TEST_F(PushedUpdates, FollowEachDownloadFromItsBeginToItsEnd)
{
	LogIn();
	// With no downloads yet, the state of the networks comes first. It has to be read before the
	// download is added, or the next Hear() would get it.
	EXPECT_EQ(Hear(EC_OP_STATISTICS).GetTagName(), EC_TAG_CONNSTATE);
	Download(1);
	EXPECT_EQ(Hear(EC_OP_DLOAD_QUEUE).GetTagByNameSafe(EC_TAG_PARTFILE_NAME).GetStringData(), "a.bin");
	Find(1).PauseFile();
	// A change carries only the values that differ, so the name, which was told before, is
	// missing.
	const CECTag change = Hear(EC_OP_DLOAD_QUEUE);
	EXPECT_EQ(change.GetTagByNameSafe(EC_TAG_PARTFILE_STATUS).GetInt(), 7U);
	EXPECT_NE(change.GetTagByName(EC_TAG_PARTFILE_SPEED), nullptr); // that it is 0 now
	EXPECT_EQ(change.GetTagByName(EC_TAG_PARTFILE_NAME), nullptr);
	Find(1).Delete();
	// The end of a download is told by its hash alone.
	EXPECT_EQ(Hear(EC_OP_DLOAD_QUEUE), CECTag(EC_TAG_PARTFILE, HashOf(1)));
}

TEST_F(PushedUpdates, ComeOnlyToThoseWhoWantThem)
{
	client.LogIn(RemoteServer::Password());
	RemoteClient listener(server.loop, server.Port());
	CECPacket request = LoginRequest();
	request.AddTag(CECEmptyTag(EC_TAG_CAPABILITY_PUSH));
	listener.LogIn(RemoteServer::Password(), request);
	// Takes the greeting out of the way, so that the next packet is the one about the download.
	EXPECT_EQ(listener.Receive().GetOpCode(), EC_OP_STATISTICS);
	Download(1);
	// Once the listener has heard of it, the news has gone out. If the client were sent it too, it
	// would lie ahead of the answer below.
	EXPECT_EQ(listener.Receive().GetOpCode(), EC_OP_DLOAD_QUEUE);
	EXPECT_EQ(client.Ask(EC_OP_GET_CONNSTATE).GetOpCode(), EC_OP_DATA); // the next that it gets
}
