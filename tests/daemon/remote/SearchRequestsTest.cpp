/*
 * Checks what a remote control is told when it starts a search, reads the results and downloads
 * one of them. Find() doesn't search: it encodes an answer with one result and lets the daemon's
 * search list read it. Results() then asks for that same list through the protocol, so the tests
 * see what a remote control would see. What Find() has added stays in the list until the next
 * search is started.
 */
#include "LoggedInClient.h"
#include "daemon/servers/SearchFile.h"
#include "daemon/servers/SearchList.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "data/MemFile.h"
#include "data/ProtocolNumbers.h"

namespace {

class SearchRequests : public LoggedInClient {
protected:
	/// What the remote controls' search finds.
	void Find(uint8_t file, const wxString& name, uint64_t size = 1000)
	{
		// The reader expects the fields in this order: the number of results, the hash, a number,
		// the count of tags and then the tags. Only the first byte of the hash is set, so two
		// calls with the same file number give the same hash, whatever their names and sizes are.
		CMemFile answer;
		answer.WriteUInt32(1);
		CMD4Hash hash;
		hash[0] = file;
		answer.WriteHash(hash);
		answer.WriteUInt32(0);
		answer.WriteUInt32(2);
		answer.WriteTag(CTagString(TAG_FILENAME, name));
		answer.WriteTag(CTagInt64(TAG_FILESIZE, size));
		CMemFile in(answer.GetData());
		server.servers.searchlist->results.ProcessSharedFileList(in, 0x7FFFFFFF, CI2PAddress::null);
	}
	CECPacket Results(ECDetailLevel level) { return Ask(EC_OP_SEARCH_RESULTS, Detail(level)); }
};

} // namespace

TEST_F(SearchRequests, ARefusedSearchSaysWhyAndLeavesNoOldResults)
{
	Find(1, "a");
	for (const uint32_t kind : {0U, 2U}) {
		CECTag search(EC_TAG_SEARCH_TYPE, kind);
		search.AddTag(CECTag(EC_TAG_SEARCH_NAME, "word"));
		const CECPacket reply = Ask(EC_OP_SEARCH_START, search);
		EXPECT_EQ(reply.GetOpCode(), EC_OP_FAILED);
		EXPECT_NE(TextOf(reply), "");
		// The first round shows that a refused search drops what Find() has added. In the second
		// round the list is empty already.
		EXPECT_TRUE(Results(EC_DETAIL_FULL).GetChildren().empty());
	}
	EXPECT_EQ(TextOf(Ask(EC_OP_SEARCH_START, CECTag(EC_TAG_SEARCH_TYPE, 3U))),
	    "WebSearch from remote interface makes no sense.");
	EXPECT_EQ(Ask(EC_OP_SEARCH_START, CECTag(EC_TAG_SEARCH_TYPE, 4U)).GetOpCode(), EC_OP_FAILED);
	// No search was accepted above, yet a stop is not an error, and the progress is 0.
	EXPECT_EQ(Ask(EC_OP_SEARCH_STOP).GetOpCode(), EC_OP_DATA);
	EXPECT_EQ(Ask(EC_OP_SEARCH_PROGRESS), [] {
		CECPacket none(EC_OP_SEARCH_PROGRESS);
		none.AddTag(CECTag(EC_TAG_SEARCH_PROGRESS, 0U));
		return none;
	}());
}

TEST_F(SearchRequests, WhatAnEarlierOneHasFoundCanStillBeDownloaded)
{
	const TempDir temp;
	CPreferences::TempDir = CPath(wxString::FromUTF8(temp.Path().string()));
	Find(1, "a");
	// This has to be a copy, since the packet it comes from is gone after this statement.
	const CECTag hash = Results(EC_DETAIL_FULL).GetChildren().at(0).GetTagByNameSafe(EC_TAG_PARTFILE_HASH);
	// A new search empties the list, but the hash of the old result is still enough to download
	// it.
	Ask(EC_OP_SEARCH_START);
	EXPECT_TRUE(Results(EC_DETAIL_FULL).GetChildren().empty());
	Ask(EC_OP_DOWNLOAD_SEARCH_RESULT, CECTag(EC_TAG_PARTFILE, hash.GetMD4Data()));
	EXPECT_NE(server.transfers.downloadqueue->GetFileByID(hash.GetMD4Data()), nullptr);
}

TEST_F(SearchRequests, ALiarWithTheSameHashAndAnotherSizeIsNotDownloadedInsteadOfTheChosenFile)
{
	const TempDir temp;
	CPreferences::TempDir = CPath(wxString::FromUTF8(temp.Path().string()));
	Find(1, "film");
	Find(1, "film", 1);
	const CECTag chosen = Results(EC_DETAIL_FULL).GetChildren().at(0);
	const CMD4Hash hash = chosen.GetTagByNameSafe(EC_TAG_PARTFILE_HASH).GetMD4Data();
	CECTag command(EC_TAG_PARTFILE, hash);
	command.AddTag(CECTag(EC_TAG_PARTFILE_CAT, 0U));
	// Both results have this hash, so the size must go along to tell the file of 1000 bytes from
	// the one of 1 byte.
	command.AddTag(CECTag(chosen.GetTagByNameSafe(EC_TAG_PARTFILE_SIZE_FULL)));
	Ask(EC_OP_DOWNLOAD_SEARCH_RESULT, command);
	const CPartFile* const file = server.transfers.downloadqueue->GetFileByID(hash);
	ASSERT_NE(file, nullptr);
	EXPECT_EQ(file->GetFileSize(), 1000U);
}

TEST_F(SearchRequests, ResultsAreToldOnceAndEachNameBehindItsFile)
{
	Find(1, "a");
	Find(1, "b");
	Find(2, "c");
	const CECPacket first = Results(EC_DETAIL_INC_UPDATE);
	// Hash 1 was found as "a" and as "b", so its file is followed by one entry for each name. Hash
	// 2 has a single name and needs none: 1 + 2 + 1 = 4.
	ASSERT_EQ(first.GetChildren().size(), 4U);
	const uint32_t file = static_cast<uint32_t>(first.GetChildren()[0].GetInt());
	for (const std::size_t child : {1U, 2U}) {
		EXPECT_EQ(first.GetChildren()[child].GetTagByNameSafe(EC_TAG_SEARCHFILE_PARENT).GetInt(), file);
	}
	// All four are named again, but without values, as none has changed since the first answer.
	const CECPacket second = Results(EC_DETAIL_INC_UPDATE);
	EXPECT_EQ(Names(second), Names(first));
	for (const CECTag& result : second.GetChildren()) {
		EXPECT_TRUE(result.GetChildren().empty());
	}
	// others ask for whole files, or for some of them
	EXPECT_EQ(Results(EC_DETAIL_FULL).GetChildren().size(), 2U);
	const CECPacket one = Ask(EC_OP_SEARCH_RESULTS, CECTag(EC_TAG_SEARCHFILE, file));
	ASSERT_EQ(one.GetChildren().size(), 1U);
	EXPECT_EQ(one.GetChildren()[0].GetTagByNameSafe(EC_TAG_PARTFILE_SIZE_FULL).GetInt(), 1000U);
	EXPECT_EQ(Names(Results(EC_DETAIL_UPDATE).GetChildren()[0]).size(), 3U);
}
