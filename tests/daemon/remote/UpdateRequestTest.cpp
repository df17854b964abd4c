/*
 * Checks the update request, with which a remote control keeps its lists of files, peers, servers
 * and friends current. The daemon remembers what it has told this connection, so each test sends
 * several updates in a row, changes something in between and looks at what the next answer adds.
 * Many tests therefore start with an update whose answer is dropped, just to get the first values
 * out of the way. Very large answers are only counted from their first bytes.
 */
#include "LoggedInClient.h"
#include "daemon/files/KnownFiles.h"
#include "daemon/servers/Server.h"
#include "daemon/servers/ServerList.h"
#include "daemon/transfers/peers/FriendList.h"
#include "daemon/transfers/uploads/SharedFileList.h"
#include "data/BitVector.h"
#include "libs/ec/cpp/PartFileEncoderData.h"

namespace {

class Updates : public LoggedInClient {
protected:
	// Each file has its own allocation, so the reference returned here and the one in the shared
	// list stay valid when the vector grows.
	CKnownFile& Share(const wxString& name, uint8_t hash = 1)
	{
		files.push_back(std::make_unique<CKnownFile>(SmallFile(name, hash)));
		server.transfers.sharedfiles->SafeAddKnownFile(*files.back());
		return *files.back();
	}
	CECPacket Update() { return Ask(EC_OP_GET_UPDATE, Detail(EC_DETAIL_INC_UPDATE)); }
	/// Sees from the head of the answer how many it has: to unpack a large one takes long.
	std::size_t CountObjects(const CECPacket& request)
	{
		client.Send(request);
		const std::vector<uint8_t> body = client.ReceiveBody();
		// The first byte is skipped, and the next two hold the number of children with the high
		// byte first. A body that is too short for them counts as 0.
		return body.size() < 3 ? 0 : LoadBigEndian(std::span(body).subspan(1, 2));
	}
	/// What the next update tells of the only shared file.
	std::vector<uint16_t> NewsOfFile() { return Names(Update().GetTagByNameSafe(EC_TAG_KNOWNFILE)); }

	std::vector<std::unique_ptr<CKnownFile>> files;
};

/// How many values the answer has, in all lists.
std::size_t CountValues(const CECPacket& reply)
{
	std::size_t count = 0;
	for (const CECTag& child : reply.GetChildren()) {
		for (const CECTag& value : child.GetChildren()) {
			// Files stand directly in the answer, so their children are values. Servers, peers and
			// friends are one level deeper, in a list of their own, so there the children of each
			// entry are counted.
			count += child.GetTagName() == EC_TAG_KNOWNFILE ? 1 : value.GetChildren().size();
		}
	}
	return count;
}

} // namespace

TEST_F(Updates, AreOnlyForThoseWhoKeepLists)
{
	EXPECT_EQ(Ask(EC_OP_GET_UPDATE).GetOpCode(), EC_OP_FAILED);
	EXPECT_EQ(Ask(EC_OP_GET_UPDATE, Detail(EC_DETAIL_UPDATE)).GetOpCode(), EC_OP_FAILED);
	// The three lists are sent even when they are empty, while files have no list around them.
	EXPECT_EQ(Names(Update()), (std::vector<uint16_t>{EC_TAG_CLIENT, EC_TAG_SERVER, EC_TAG_FRIEND}));
}

TEST_F(Updates, NameEverythingAndTellWhatHasChanged)
{
	Share("a");
	server.transfers.friendlist->AddFriend(FriendRecord{.userHash = HashOf(1), .dest = {}, .name = "Ann"});
	const CI2PAddress dest = CI2PAddress::FromBinary(CI2PAddress::Raw{1, 2, 3, 4});
	server.servers.serverlist->AddServer(std::make_unique<CServer>(dest));
	const CECPacket first = Update();
	EXPECT_EQ(CountValues(first), 20U + 12U + 4U);
	const CECTag entry = first.GetTagByNameSafe(EC_TAG_SERVER).GetTagByNameSafe(EC_TAG_SERVER);
	EXPECT_EQ(entry.GetTagByNameSafe(EC_TAG_SERVER_ADDRESS).GetStringData(), dest.GetText());

	// Everything is named again, since in this kind of update an entry that is missing is one that
	// was removed. No value is repeated.
	const CECPacket second = Update();
	EXPECT_EQ(Names(second), Names(first));
	EXPECT_EQ(CountValues(second), 0U);

	server.servers.serverlist->GetServerByDest(dest)->ping = 7;
	files[0]->GetStatistic().AddAccepted();
	EXPECT_EQ(CountValues(Update()), 1U + 2U);
	server.servers.serverlist->RemoveServer(*server.servers.serverlist->GetServerByDest(dest));
	EXPECT_TRUE(Update().GetTagByNameSafe(EC_TAG_SERVER).GetChildren().empty());
}

TEST_F(Updates, CanBeOnlyNewsAndWhoIsGone)
{
	// The additional empty tag asks for the other kind of update: only what is new, and the IDs of
	// what is gone.
	const auto update = [this] {
		return Ask(EC_OP_GET_UPDATE, Detail(EC_DETAIL_INC_UPDATE), CECEmptyTag(EC_TAG_GONE));
	};
	CKnownFile& first = Share("a", 1);
	const CKnownFile& second = Share("b", 2);
	EXPECT_EQ(update().GetTagByName(EC_TAG_GONE), nullptr); // these two are all that there are

	first.GetStatistic().AddAccepted();
	const CECPacket news = update();
	EXPECT_EQ(Names(news),
	    (std::vector<uint16_t>{EC_TAG_KNOWNFILE, EC_TAG_GONE, EC_TAG_CLIENT, EC_TAG_SERVER, EC_TAG_FRIEND}));
	EXPECT_EQ(news.GetTagByNameSafe(EC_TAG_KNOWNFILE).GetInt(), first.GetECID());
	// The second file isn't named, as it has no news. The empty list of gone IDs tells that it
	// still exists.
	EXPECT_TRUE(news.GetTagByNameSafe(EC_TAG_GONE).GetTagData().empty());

	// This takes the file only out of the shared list. The object lives on in the vector, so its
	// ID can be read below.
	server.transfers.sharedfiles->RemoveFile(*files[1]);
	const CECPacket last = update();
	EXPECT_EQ(last.GetTagByName(EC_TAG_KNOWNFILE), nullptr);
	EXPECT_EQ(LoadBigEndian(last.GetTagByNameSafe(EC_TAG_GONE).GetTagData()), second.GetECID());
}

TEST_F(Updates, PartsOfPeersAreCodedAsChanges)
{
	CKnownFile& file = Share("a");
	const BitVector parts(1, true);
	// One decoder has to see all answers in order, because each of them is coded as a change to
	// the one before.
	PartFileEncoderData decoder;
	(void)Update();
	for (const uint16_t count : std::vector<uint16_t>{1, 2}) {
		// One more peer has the only part, so the count goes from 1 to 2.
		file.UpdateUploadPartCounts(parts, true);
		const CECTag news = Update().GetTagByNameSafe(EC_TAG_KNOWNFILE);
		EXPECT_EQ(Names(news), std::vector<uint16_t>{EC_TAG_PARTFILE_PART_STATUS});
		EXPECT_EQ(decoder.DecodeParts(news.GetChildren().at(0)), std::vector<uint16_t>{count});
	}
	EXPECT_TRUE(NewsOfFile().empty());
}

TEST_F(Updates, GoOnAfterAnotherAnswerWasTooLong)
{
	Share("a");
	(void)Update();
	// The text is nearly as long as a frame may be, so the request can be sent, but the answer to
	// it becomes too long.
	const CECPacket reply =
	    Ask(EC_OP_GET_KAD_NODES, CECTag(EC_TAG_KAD_NODES_FILE, std::string(MAX_FRAME_BODY - 12, 'x')));
	EXPECT_EQ(TextOf(reply), "The answer is too long.");
	// The failed answer has not upset what the daemon remembers: the file has no news and isn't
	// told anew.
	EXPECT_TRUE(NewsOfFile().empty());
}

TEST_F(Updates, SeventyThousandFilesComeWithAFewAnswers)
{
	HashedFile file = SmallFile("Some file with a name of usual length.bin");
	for (uint32_t i = 1; i <= 70'000; ++i) {
		// Only the first four bytes of the hash change, which is enough to give each of the 70,000
		// files its own.
		StoreBigEndian(std::span(file.fileHash.GetHash(), 4), i);
		files.push_back(std::make_unique<CKnownFile>(file));
		server.transfers.sharedfiles->SafeAddKnownFile(*files.back());
	}
	// Takes off the three lists of peers, servers and friends, which are counted along with the
	// files.
	const auto countFiles = [this] {
		return CountObjects(CECPacket(EC_OP_GET_UPDATE, EC_DETAIL_INC_UPDATE)) - 3;
	};
	std::size_t count = 0;
	int answers = 0;
	// Each answer names the files told before and some new ones. When the count no longer grows,
	// all that can be shown have come.
	for (std::size_t last = countFiles(); last > count; last = countFiles()) {
		count = last;
		++answers;
	}
	EXPECT_EQ(count, 65'531U); // more can't be counted
	EXPECT_LT(answers, 60);
	EXPECT_TRUE(server.log.Contains("Remote controls can show only 65531 of your 70000 files."));

	// Now every file has a change, more than one answer can name, so the next one is filled up to
	// the limit.
	for (const auto& shared : files) {
		shared->SetUploadPriority(PRIORITY_LOW);
	}
	CECPacket news(EC_OP_GET_UPDATE, EC_DETAIL_INC_UPDATE);
	news.AddTag(CECEmptyTag(EC_TAG_GONE));
	EXPECT_EQ(CountObjects(news), CECTag::MAX_CHILDREN);
}

TEST_F(Updates, AListOfMoreThanAnAnswerCanCarryIsCut)
{
	for (uint8_t i = 1; i <= 17; ++i) {
		// With paths of a million characters 16 files fit into an answer and the 17th doesn't. It
		// is left out and the log tells of it, instead of the whole request failing.
		Share("a", i).SetFilePath(CPath(wxString('x', 1'000'000)));
	}
	EXPECT_EQ(CountObjects(CECPacket(EC_OP_GET_SHARED_FILES)), 16U);
	EXPECT_TRUE(server.log.Contains("Only the first 16 fit"));
}
