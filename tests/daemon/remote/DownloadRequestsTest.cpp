#include "LoggedInClient.h"
#include "daemon/files/KnownFiles.h"
#include "daemon/remote/FileEncoderMap.h"
#include "daemon/runtime/ThreadScheduler.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "data/BitVector.h"
#include "libs/ec/cpp/PartFileEncoderData.h"

namespace {

class DownloadRequests : public LoggedInClient {
protected:
	DownloadRequests()
	{
		CPreferences::TempDir = CPath(wxString::FromUTF8(temp.Path().string()));
		CPreferences::IncomingDir = CPreferences::TempDir;
		CThreadScheduler::Start();
	}
	~DownloadRequests() override { CThreadScheduler::Terminate(); }

	static std::string Link(uint8_t hash)
	{
		return "ed2k://|file|a.bin|1000|" + HashOf(hash).Encode().ToStdString() + "|/";
	}
	[[nodiscard]] CPartFile* Find(uint8_t hash) const
	{
		return server.transfers.downloadqueue->GetFileByID(HashOf(hash));
	}
	CPartFile& Download(uint8_t hash)
	{
		EXPECT_EQ(Ask(EC_OP_ADD_LINK, CECTag(EC_TAG_STRING, Link(hash))).GetOpCode(), EC_OP_NOOP);
		return *Find(hash);
	}
	CECPacket Command(ECOpCode opcode, uint8_t hash, uint32_t value = 0)
	{
		CECTag file(EC_TAG_PARTFILE, HashOf(hash));
		file.AddTag(CECTag(EC_TAG_PARTFILE_PRIO, value));
		return Ask(opcode, file);
	}
	CECTag Update()
	{
		return Ask(EC_OP_GET_UPDATE, Detail(EC_DETAIL_INC_UPDATE)).GetTagByNameSafe(EC_TAG_PARTFILE);
	}

	TempDir temp;
};

} // namespace

TEST_F(DownloadRequests, ALinkBecomesADownload)
{
	CECTag link(EC_TAG_STRING, Link(1));
	link.AddTag(CECTag(EC_TAG_PARTFILE_CAT, 200U)); // there is no such category
	EXPECT_EQ(Ask(EC_OP_ADD_LINK, link).GetOpCode(), EC_OP_NOOP);
	ASSERT_NE(Find(1), nullptr);
	EXPECT_EQ(Find(1)->GetCategory(), 0);
	EXPECT_EQ(
	    TextOf(Ask(EC_OP_ADD_LINK, CECTag(EC_TAG_STRING, "http://a/"))), "Invalid link or already on list.");
	EXPECT_EQ(Ask(EC_OP_ADD_LINK).GetOpCode(), EC_OP_FAILED);
}

TEST_F(DownloadRequests, UpdatesTellHowADownloadStands)
{
	CPartFile& file = Download(1);
	const CECTag first = Update();
	EXPECT_EQ(first.GetInt(), file.GetECID());
	EXPECT_EQ(first.GetTagByNameSafe(EC_TAG_PARTFILE_PARTMETID).GetInt(), 1U);
	EXPECT_NE(first.GetTagByName(EC_TAG_PARTFILE_SHARED), nullptr);
	PartFileEncoderData decoder;
	EXPECT_EQ(decoder.DecodeGaps(first.GetTagByNameSafe(EC_TAG_PARTFILE_GAP_STATUS)),
	    (std::vector<uint64_t>{0, 999}));
	EXPECT_EQ(Names(Update()), std::vector<uint16_t>{});
	Command(EC_OP_PARTFILE_PAUSE, 1);
	EXPECT_EQ(Update().GetTagByNameSafe(EC_TAG_PARTFILE_STATUS).GetInt(), 7U);
	Command(EC_OP_PARTFILE_DELETE, 1);
	EXPECT_EQ(Update(), CECTag());
}

TEST_F(DownloadRequests, TheListHasAllDownloadsOrThoseThatAreNamed)
{
	Download(1);
	const uint32_t second = Download(2).GetECID();
	EXPECT_EQ(Ask(EC_OP_GET_DLOAD_QUEUE).GetChildren().size(), 2U);
	const CECPacket list = Ask(EC_OP_GET_DLOAD_QUEUE, CECTag(EC_TAG_PARTFILE, second));
	ASSERT_EQ(list.GetChildren().size(), 1U);
	EXPECT_EQ(list.GetChildren()[0].GetInt(), second);
	EXPECT_EQ(Ask(EC_OP_GET_DLOAD_QUEUE, Detail(EC_DETAIL_INC_UPDATE)).GetOpCode(), EC_OP_FAILED);
}

TEST_F(DownloadRequests, CommandsChangeADownload)
{
	const CPartFile& file = Download(1);
	Command(EC_OP_PARTFILE_SET_PRIO, 1, 5);
	EXPECT_TRUE(file.IsAutoDownPriority());
	Command(EC_OP_PARTFILE_SET_PRIO, 1, 2);
	Command(EC_OP_PARTFILE_SET_PRIO, 1, 3); // only for uploads
	EXPECT_FALSE(file.IsAutoDownPriority());
	EXPECT_EQ(file.GetDownPriority(), PRIORITY_HIGH);
	Command(EC_OP_PARTFILE_TOGGLE_A4AF_AUTO, 1);
	EXPECT_TRUE(file.IsAutoSwapA4AF());
	Command(EC_OP_PARTFILE_STOP, 1);
	EXPECT_TRUE(file.IsStopped());
	Command(EC_OP_PARTFILE_RESUME, 1);
	EXPECT_FALSE(file.IsStopped());
	EXPECT_EQ(TextOf(Command(EC_OP_PARTFILE_SPARE_13, 1)), "OOPS! OpCode processing error!");
	EXPECT_EQ(
	    TextOf(Command(EC_OP_PARTFILE_PAUSE, 9)), "FileHash not found: " + HashOf(9).Encode().ToStdString());
}

TEST_F(DownloadRequests, ANewNameLeadsNowhereElse)
{
	const CPartFile& file = Download(1);
	const auto rename = [this](uint8_t hash, const wxString& name) {
		return TextOf(Ask(
		    EC_OP_RENAME_FILE, CECTag(EC_TAG_KNOWNFILE, HashOf(hash)), CECTag(EC_TAG_PARTFILE_NAME, name)));
	};
	EXPECT_EQ(rename(9, ""), "File not found.");
	for (const char* const name : {"", ".", "..", "../x", "a\\b", "a\nb"}) {
		EXPECT_EQ(rename(1, name), "Invalid file name.") << name;
	}
	EXPECT_EQ(rename(1, "b.bin"), "");
	EXPECT_EQ(file.GetFileName().GetRaw(), "b.bin");
}

TEST_F(DownloadRequests, ThatNothingIsMissingMustBeTold)
{
	const CPartFile complete(server.transfers);
	CPartFile_Encoder encoder;
	for (const bool isTold : {true, false}) {
		CECTag tag(EC_TAG_PARTFILE, 1U);
		encoder.Encode(complete, tag);
		EXPECT_EQ(tag.GetTagByName(EC_TAG_PARTFILE_GAP_STATUS) != nullptr, isTold);
	}
}

TEST_F(DownloadRequests, PartCountsGoOnWhenAFileIsOnlySharedAnyMore)
{
	CPartFile& file = Download(1);
	BitVector parts;
	parts.setsize(1, true);
	CFileEncoderMap encoders;
	PartFileEncoderData decoder; // the remote control keeps it as long as the file has the same id
	for (const uint16_t count : std::vector<uint16_t>{1, 2}) {
		file.UpdateSourcePartCounts(parts, true);
		const bool isInQueue = count == 1;
		encoders.UpdateEncoders(
		    {&file}, isInQueue ? std::vector<CPartFile*>{&file} : std::vector<CPartFile*>());
		CECTag tag(EC_TAG_PARTFILE, file.GetECID());
		encoders.Encode(file, tag, false);
		EXPECT_EQ(decoder.DecodeParts(tag.GetTagByNameSafe(EC_TAG_PARTFILE_PART_STATUS)),
		    std::vector<uint16_t>{count});
	}
}
