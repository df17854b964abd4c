/*
 * Feeds the mirror with answers that are damaged, or that are small but unfold to very much, and
 * checks that it neither trips an assertion nor grows without bounds. Valid packets are built
 * first and then changed by ForEachMutation; each variant that can still be read goes through a
 * fresh mirror. For the large ones the tests add up what the mirror has kept and compare that with
 * a limit.
 */
#include <gtest/gtest.h>

#include "FakeCore.h"
#include "gui/mirror/Mirror.h"
#include "libs/ec/cpp/ECBody.h"
#include "libs/ec/cpp/RLE.h"
#include "support/Asserts.h"
#include "support/CapturedLog.h"
#include "support/Mutate.h"

namespace {

CECTag Coded(uint16_t name, const RLE_Data::Coded& coded)
{
	return {name, std::span<const uint8_t>(coded.bytes)};
}

// A download with something in most of the places that need decoding: a source count for each of
// its three parts, gaps as pairs of first and last byte, and a comment as four tags in a row,
// namely user, file name, rating and text.
CECTag Download()
{
	RLE_Data parts;
	RLE_Data gaps;
	return WithChildren(CECTag(EC_TAG_PARTFILE, 1U),
	    {CECTag(EC_TAG_PARTFILE_NAME, "film.avi"), CECTag(EC_TAG_PARTFILE_SIZE_FULL, 3 * PARTSIZE),
	        CECTag(EC_TAG_PARTFILE_PRIO, 12U), CECTag(EC_TAG_KNOWNFILE_PRIO, 1U),
	        Coded(EC_TAG_PARTFILE_PART_STATUS, parts.Encode(std::vector<uint16_t>{1, 0, 2})),
	        Coded(EC_TAG_PARTFILE_GAP_STATUS, gaps.Encode(std::vector<uint64_t>{0, 99, 200, PARTSIZE})),
	        WithChildren(CECEmptyTag(EC_TAG_PARTFILE_COMMENTS),
	            {CECTag(EC_TAG_PARTFILE_COMMENTS, "Ann"), CECTag(EC_TAG_PARTFILE_COMMENTS, "a"),
	                CECTag(EC_TAG_PARTFILE_COMMENTS, 5U), CECTag(EC_TAG_PARTFILE_COMMENTS, "ok")})});
}

// The client names file 1, the download above, so a changed number also leads to references that
// point nowhere.
CECTag Client()
{
	return WithChildren(CECEmptyTag(EC_TAG_CLIENT),
	    {WithChildren(CECTag(EC_TAG_CLIENT, 7U),
	        {CECTag(EC_TAG_CLIENT_REQUEST_FILE, 1U), CECTag(EC_TAG_CLIENT_IDENT_STATE, 2U),
	            CECTag(EC_TAG_CLIENT_DOWNLOAD_STATE, 13U),
	            CECTag(EC_TAG_CLIENT_DOWNLOAD_TOTAL, 2'000'000U)})});
}

CECTag Server()
{
	// The address has the full length of a destination in text form, so that it gets as far as the
	// decoding.
	return WithChildren(CECEmptyTag(EC_TAG_SERVER),
	    {WithChildren(CECTag(EC_TAG_SERVER, 8U),
	        {CECTag(EC_TAG_SERVER_ADDRESS, wxString('A', CI2PAddress::TEXT_SIZE))})});
}

/// What lists show.
void LookAtEverything(const CMirror& mirror)
{
	// The results do not matter. These methods work on values that came from the daemon, and a bad
	// one may show only when it is turned into text.
	for (const CKnownFile& file : mirror.knownfiles.GetAll()) {
		(void)file.GetInfoSummary();
		(void)file.GetUpPriorityText();
		// A file that is only shared gives null here.
		if (const CPartFile* const download = mirror.knownfiles.FindDownload(file.id)) {
			(void)download->GetDownPriorityText();
			(void)download->IsPreviewable();
			(void)download->GetTimeRemaining();
		}
	}
	for (const CUpDownClient& client : mirror.clientlist.GetAll()) {
		(void)client.GetIdentText();
		(void)client.GetScoreRatio();
		(void)DownloadStateToStr(client.downloadState, client.isRemoteQueueFull);
	}
}

TEST(DamagedAnswers, LeaveAWindowThatStillWorks)
{
	const std::vector<uint8_t> update = WritePacket(Files({Download(), Client(), Server()}), false);
	ForEachMutation({update}, [](std::span<const uint8_t> bytes) {
		FakeCore core;
		CMirror mirror(core);
		try {
			const CECPacket answer = ReadPacket(bytes, false);
			// The core answers only what has been asked and throws otherwise, and that exception
			// is not caught below.
			mirror.RequestUpdate();
			core.Answer(EC_OP_GET_UPDATE, answer);
			mirror.RequestUpdate();
			core.Answer(EC_OP_GET_UPDATE, answer); // and on top of what the first has left
		} catch (const CInvalidPacket&) {
			return; // the connection ends
		}
		LookAtEverything(mirror);
	});
	// An assertion does not have to end the test by itself, so the last one is asked for when all
	// variants are through.
	EXPECT_EQ(TakeLastAssertion(), "");
}

/// A run of 255 zeros takes three bytes.
CECTag Zeros(ECTagName name, std::size_t runs)
{
	std::vector<uint8_t> coded;
	for (std::size_t i = 0; i < runs; ++i) {
		// Two equal bytes announce a run and the third is its length. 100'000 runs are 300'000
		// bytes and stand for 25'500'000 zeros.
		coded.insert(coded.end(), {0, 0, 255});
	}
	return {name, std::span<const uint8_t>(coded)};
}

TEST(DamagedAnswers, ThatUnfoldToGigabytesAreNotUnfolded)
{
	FakeCore core;
	CMirror mirror(core);
	std::vector<CECTag> files;
	for (const ECTagName name :
	    {EC_TAG_PARTFILE_PART_STATUS, EC_TAG_PARTFILE_GAP_STATUS, EC_TAG_PARTFILE_REQ_STATUS}) {
		files.push_back(WithChildren(CECTag(EC_TAG_PARTFILE, uint32_t{name}),
		    {CECTag(EC_TAG_PARTFILE_SIZE_FULL, PARTSIZE), Zeros(name, 100'000)}));
	}
	for (unsigned i = 1; i <= 1000; ++i) { // or files with very many parts
		// Three bytes of status for each file, but the list of sources is filled up to the number
		// of its parts, which is as high as the size allows. A thousand such files test the sum,
		// not only the single file.
		files.push_back(WithChildren(CECTag(EC_TAG_KNOWNFILE, i),
		    {CECTag(EC_TAG_PARTFILE_SIZE_FULL, MAX_FILE_SIZE), Zeros(EC_TAG_PARTFILE_PART_STATUS, 1)}));
	}
	mirror.RequestUpdate();
	core.Answer(EC_OP_GET_UPDATE, Files(std::move(files)));
	std::size_t size = 0;
	for (const CKnownFile& file : mirror.knownfiles.GetAll()) {
		size += file.partSources.size();
	}
	for (const CPartFile& file : mirror.knownfiles.GetDownloads()) {
		size += file.requestedBlocks.size();
		EXPECT_EQ(file.gaps.GetGapSize(), 0) << file.id;
	}
	// Without this the test would also pass if the answer had been dropped as a whole.
	EXPECT_GT(size, 0);
	EXPECT_LT(size, MAX_FRAME_BODY);
}

/// A few kilobytes unfold to millions of lines, over each of which the toolkit thinks.
TEST(DamagedAnswers, WithEndlessTextsAreShownInPart)
{
	const CapturedLog log;
	FakeCore core;
	CMirror mirror(core);
	// One very long line and then two short ones, 5004 characters in all, so that both length and
	// line breaks are put to the test.
	const wxString endless = wxString('x', 5000) + "\nx\nx";
	mirror.RequestUpdate();
	core.Refuse(EC_OP_GET_UPDATE, endless.utf8_str());
	ASSERT_EQ(log.Lines().size(), 1U);
	EXPECT_LT(log.Lines().front().length(), 2000U);

	const std::vector<CECTag> lines(60'000, CECTag(EC_TAG_STRING, "!x\n"));
	EXPECT_EQ(CDaemonLog().Take(lines).size(), CDaemonLog::PORTION);

	// Each branch has 20'000 lines of 300 letters, and it is sent twice: about 12 million letters,
	// of which fewer than 2 million may remain.
	const CECTag branch = WithChildren(CECTag(EC_TAG_STATTREE_NODE, endless),
	    std::vector<CECTag>(20'000, CECTag(EC_TAG_STATTREE_NODE, endless.Left(300))));
	mirror.statistics.RequestTree();
	core.Answer(EC_OP_GET_STATSTREE,
	    {EC_OP_STATSTREE, {WithChildren(CECTag(EC_TAG_STATTREE_NODE, "All"), {branch, branch})}});
	std::size_t letters = 0;
	for (const CStatTreeItemBase& item : mirror.statistics.GetTree().children) {
		letters += item.label.length();
		for (const CStatTreeItemBase& child : item.children) {
			letters += child.label.length();
		}
	}
	EXPECT_GT(letters, 0U);
	EXPECT_LT(letters, 2'000'000U);
}

TEST(DamagedAnswers, OfStatisticsAreShownAsFarAsTheyGo)
{
	// The labels are formats that get their values from the tags below them. A mutation can take
	// away a value or change its type, and the lone "%" breaks off in the middle of a placeholder.
	const CECTag node = WithChildren(CECTag(EC_TAG_STATTREE_NODE, "Sent: %s %.2f%%"),
	    {WithChildren(CECTag(EC_TAG_STAT_NODE_VALUE, 5U),
	         {CECTag(EC_TAG_STAT_VALUE_TYPE, 2U), CECTag(EC_TAG_STAT_NODE_VALUE, 0.5)}),
	        CECTag(EC_TAG_STATTREE_NODE, "%")});
	const std::vector<uint8_t> points(40);
	const std::vector<uint8_t> tree = WritePacket({EC_OP_STATSTREE, {node}}, false);
	const std::vector<uint8_t> graphs =
	    WritePacket({EC_OP_STATSGRAPHS, {CECTag(EC_TAG_STATSGRAPH_DATA, std::span(points))}}, false);
	ForEachMutation({tree, graphs}, [](std::span<const uint8_t> bytes) {
		FakeCore core;
		CMirror mirror(core);
		try {
			// The same answer serves both requests, so a tree also arrives where graphs are
			// expected, and the other way round.
			const CECPacket answer = ReadPacket(bytes, false);
			mirror.statistics.RequestTree();
			core.Answer(EC_OP_GET_STATSTREE, answer);
			mirror.statistics.RequestHistory(std::chrono::seconds(1));
			core.Answer(EC_OP_GET_STATSGRAPHS, answer);
		} catch (const CInvalidPacket&) {
			return;
		}
	});
	EXPECT_EQ(TakeLastAssertion(), "");
}

} // namespace
