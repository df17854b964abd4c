/*
 * Checks how a source who has us in his queue is asked again by datagram, and what happens when he
 * says that he doesn't have the file. The fixture gives one source the destination of a second
 * peer and puts him on the queue. The tests then call the handlers of his answers directly or pass
 * raw datagrams, and look at the pause, at the file he is asked for and at whether he is still a
 * source. The order of calls matters, because a question that is still open changes what the next
 * answer means.
 */
#include <array>

#include <gtest/gtest.h>

#include "daemon/net/ReceivedDatagram.h"
#include "daemon/transfers/downloads/DownloadMessages.h"
#include "daemon/transfers/downloads/Downloader.h"
#include "daemon/transfers/peers/Datagrams.h"
#include "data/MemFile.h"
#include "data/ProtocolNumbers.h"

namespace {

/// A source has us in his queue, and there is no connection.
struct SourceReask : Downloader {
	SourceReask()
	{
		source->SetConnectDest(other.GetDest());
		source->SetUDPDest(other.GetDest());
		source->SetSourceFrom(SourceOrigin::SourceSeeds); // so he is asked without a server and Kad
		EXPECT_TRUE(Queue().AddNewSource(file, *source));
		side.SetDownloadState(DS_ONQUEUE);
	}

	/// Whether a datagram goes out.
	[[nodiscard]] bool IsAsked() const
	{
		// This is no mere look: it really asks. After a true result a question is open, and the
		// next call returns false until an answer comes.
		const EnabledCategory category(LogCategory::ClientUDP);
		const CapturedLog lines;
		side.UDPReaskForDownload();
		return lines.Contains("send OP_REASKFILEPING");
	}
	/// The user's link says that the other one has the file.
	void AddLink(const CPartFile& wanted)
	{
		// The link names the file by size and hash and the other one's destination as a source, so
		// adding it concerns the same client as the fixture's source.
		Queue().linkSources.Add(
		    CED2KFileLink(CFormat("ed2k://|file|film|%u|%s|/|sources,%s|/") % wanted.GetFileSize() %
		                  wanted.GetFileHash().Encode() % other.GetDest().GetText()));
	}

	Peer other{i2p, settings, 2};
	CPartFile& file = Download(SharedContent(700'000));
	DownloadSide& side = source->Download();
};

} // namespace

TEST_F(SourceReask, AnAnswerKeepsOurPlaceInHisQueue)
{
	EXPECT_TRUE(IsAsked());
	EXPECT_FALSE(IsAsked()) << "there is no answer yet";

	CMemFile nothing;
	CMemFile answer;
	// The answer is a part status, here the empty one of a complete source, and then the rank. It
	// is rewound because the handler reads from the current position.
	WritePartStatus(answer, {});
	answer.WriteUInt16(9);
	answer.Rewind();
	OnReaskAck(*source, answer);
	EXPECT_EQ(side.GetRemoteQueueRank(), 9);
	EXPECT_TRUE(side.IsCompleteSource());
	EXPECT_EQ(side.GetDownloadState(), DS_ONQUEUE);

	EXPECT_TRUE(IsAsked());
	OnQueueFull(*source, nothing);
	EXPECT_EQ(side.GetRemoteQueueRank(), 0);
	EXPECT_TRUE(side.IsRemoteQueueFull());
}

// He never told us that he has the file, so the first such answer on the queue is enough to drop
// him. While he is sending, the same answer is ignored.
TEST_F(SourceReask, WhoHasLostTheFileIsNoSourceAnyMoreUnlessHeSends)
{
	CMemFile nothing;
	side.SetDownloadState(DS_DOWNLOADING);
	OnFileNotFound(*source, nothing);
	EXPECT_EQ(file.GetSourceCount(), 1U);

	side.SetDownloadState(DS_ONQUEUE);
	OnFileNotFound(*source, nothing);
	EXPECT_EQ(file.GetSourceCount(), 0U);
	EXPECT_TRUE(source->IsDeleted());
	EXPECT_TRUE(file.Sources().IsDead(*source));
}

TEST_F(SourceReask, WhoHadTheFileHasTimeToFindItUnderItsNewName)
{
	CMemFile nothing;
	side.ProcessFileStatus(file.GetFileHash(), {}, true);
	// Having once shown that he has the file, he gets five pauses, 41 minutes together, and is
	// dropped at the sixth answer. The slot in between clears the time of the last question but
	// not the count, or the pause would begin at one minute again.
	for (const int pause : {1, 5, 5, 10, 20}) {
		OnFileNotFound(*source, nothing);
		source->Disconnected("He has nothing to say");
		side.OnConnected();
		EXPECT_EQ(file.GetSourceCount(), 1U);
		EXPECT_EQ(side.GetAskPause(), std::chrono::minutes(pause));
		EXPECT_TRUE(side.GetLastAskedTime()) << "his own calls don't shorten the pause";
		side.OnSlot();
		EXPECT_FALSE(side.GetLastAskedTime()) << "he has found it";
	}
	OnFileNotFound(*source, nothing);
	EXPECT_EQ(file.GetSourceCount(), 0U);
}

// Nothing is known of what he has, but because a link names him he gets the first pause instead of
// being dropped.
TEST_F(SourceReask, WhomALinkNamesHasTimeToFindTheFileAlsoBeforeOurFirstQuestion)
{
	const Peer friendly(i2p, settings, 3);
	const CClientRef named = MakeClient(peer.transfers, friendly.GetDest());
	named->SetSourceFrom(SourceOrigin::Link);
	EXPECT_TRUE(Queue().AddNewSource(file, *named));
	named->Download().OnFileNotFound(file);
	EXPECT_FALSE(file.Sources().IsDead(*named));
	EXPECT_EQ(named->Download().GetAskPause(), std::chrono::minutes(1));
}

TEST_F(SourceReask, WhomALinkNamesHasThatTimeAlsoWhenHeIsASourceOfOthers)
{
	// One byte more gives another hash and so a second download.
	CPartFile& second = Download(SharedContent(700'001));
	AddLink(second);
	ASSERT_TRUE(side.SwapToAnotherFile({.target = &second}));
	side.OnFileNotFound(second);
	EXPECT_FALSE(second.Sources().IsDead(*source));
}

TEST_F(SourceReask, WhoeverDidntHaveTheFileIsAskedAtOnceWhenTheUserAddsItsLinkAgain)
{
	CPartFile& second = Download(SharedContent(700'001));
	AddLink(second);
	CMemFile nothing;
	side.ProcessFileStatus(file.GetFileHash(), {}, true);
	OnFileNotFound(*source, nothing);
	// Each loss moves him to the other file: from the first to the second, and then back.
	ASSERT_EQ(side.GetRequestFile(), &second);
	OnFileNotFound(*source, nothing);
	ASSERT_EQ(side.GetRequestFile(), &file);
	AddLink(second);
	EXPECT_EQ(side.GetRequestFile(), &second);
	EXPECT_FALSE(side.GetLastAskedTime());

	OnFileNotFound(*source, nothing);
	ASSERT_EQ(side.GetRequestFile(), &file);
	// A swap that ignores the pause keeps the time of the last question. Only the new link clears
	// it, so that he can be asked at once.
	EXPECT_TRUE(side.SwapToAnotherFile({.ignoreSuspension = true, .target = &second}));
	EXPECT_TRUE(side.GetLastAskedTime());
	AddLink(second);
	EXPECT_FALSE(side.GetLastAskedTime());

	// Leaving marks him as dead for this file, and the user's link overrides that, too.
	side.Leave(second);
	ASSERT_TRUE(second.Sources().IsDead(*source));
	AddLink(second);
	EXPECT_EQ(side.GetRequestFile(), &second);
}

TEST_F(SourceReask, AmongFewAnotherDownloaderIsSoonAskedWhatHeHasByNow)
{
	peer.node.network.endpoints.m_networkReady = true;
	const Peer third(i2p, settings, 3);
	const CClientRef sender = MakeClient(peer.transfers, third.GetDest());
	EXPECT_TRUE(Queue().AddNewSource(file, *sender));
	// He is put back to having no needed parts each time, so the state after Process shows whether
	// this round has asked him.
	const auto isAskedAfter = [&](std::chrono::seconds pause) {
		side.SetDownloadState(DS_NONEEDEDPARTS);
		peer.node.now += pause;
		file.Process(peer.transfers.Now(), true);
		return side.GetDownloadState() == DS_CONNECTING;
	};
	// The clock adds up over the calls. 61 seconds are not enough while nobody sends, but once the
	// sender does, no further wait is needed. After that question 59 seconds are too few, and 59 +
	// 2 = 61 are enough, though the sender is only on the queue by then.
	EXPECT_FALSE(isAskedAfter(std::chrono::seconds(61))) << "after a start hundreds of downloads stand still";
	sender->Download().SetDownloadState(DS_DOWNLOADING);
	EXPECT_TRUE(isAskedAfter(std::chrono::seconds(0)));
	sender->Download().SetDownloadState(DS_ONQUEUE);
	EXPECT_FALSE(isAskedAfter(std::chrono::seconds(59)));
	EXPECT_TRUE(isAskedAfter(std::chrono::seconds(2)));
}

TEST_F(SourceReask, WhoHasLostAFileIsAskedAtOnceForAnotherThatHeIsFoundToHave)
{
	peer.node.network.endpoints.m_networkReady = true;
	CMemFile nothing;
	side.ProcessFileStatus(file.GetFileHash(), {}, true);
	OnFileNotFound(*source, nothing);
	source->Disconnected("He has nothing to say");
	CPartFile& second = Download(SharedContent(700'001));
	// A new client is made for the same destination, yet it is the known one who is then asked for
	// the second file.
	EXPECT_TRUE(Queue().AddNewSource(second, *MakeClient(peer.transfers, other.GetDest())));
	second.Process(peer.transfers.Now(), true);
	EXPECT_EQ(side.GetRequestFile(), &second);
	EXPECT_EQ(side.GetDownloadState(), DS_CONNECTING);
	EXPECT_EQ(file.Sources().GetBusyElsewhere().size(), 1U) << "he may find that one, too";
}

TEST_F(SourceReask, WhoHasLostTwoFilesHasTimeToFindBoth)
{
	CPartFile& second = Download(SharedContent(700'001));
	EXPECT_TRUE(Queue().AddNewSource(second, *MakeClient(peer.transfers, other.GetDest())));
	CMemFile nothing;
	side.ProcessFileStatus(file.GetFileHash(), {}, true);
	OnFileNotFound(*source, nothing);
	EXPECT_EQ(side.GetRequestFile(), &second);
	OnFileNotFound(*source, nothing);
	source->Disconnected("He has nothing to say");
	EXPECT_EQ(side.GetRequestFile(), &file);
	EXPECT_EQ(side.GetAskPause(), std::chrono::minutes(1));
	EXPECT_TRUE(side.GetLastAskedTime()) << "the pause has begun";
	EXPECT_EQ(second.Sources().GetBusyElsewhere().size(), 1U);
	// Each file allows five losses and gives up at the sixth, as for a single file, so two files
	// make twelve. Two have happened above; he survives the next nine and is gone after the tenth.
	for (int i = 0; i < 10; ++i) {
		EXPECT_FALSE(source->IsDeleted());
		OnFileNotFound(*source, nothing);
	}
	EXPECT_TRUE(source->IsDeleted()) << "not for ever";
}

TEST_F(SourceReask, AnAnswerToNoQuestionChangesNothing)
{
	// The datagram holds only protocol and opcode and names no file. It gets its meaning from the
	// sender and from a question that is open.
	const std::array<uint8_t, 2> notFound{OP_PELDAPROT, OP_FILENOTFOUND};
	const ReceivedDatagram datagram{.bytes = notFound, .sender = other.GetDest()};
	HandleDatagram(peer.transfers, datagram);
	EXPECT_EQ(file.GetSourceCount(), 1U);
	EXPECT_TRUE(IsAsked());
	HandleDatagram(peer.transfers, datagram);
	EXPECT_EQ(file.GetSourceCount(), 0U);
}

TEST_F(SourceReask, NobodyIsLostByAnAnswerThatASourceWithHisDestinationHasCaused)
{
	// This client can be reached at our own destination but claims the other one's for datagrams.
	// He is asked first, so the answer is taken as his and he is dropped. The real source stays
	// and can be asked only after that.
	const CClientRef liar = MakeClient(peer.transfers, peer.GetDest());
	liar->SetUDPDest(other.GetDest());
	EXPECT_TRUE(Queue().AddNewSource(Download(SharedContent(700'001)), *liar));
	liar->Download().SetDownloadState(DS_ONQUEUE);
	liar->Download().UDPReaskForDownload();
	EXPECT_FALSE(IsAsked());
	const std::array<uint8_t, 2> notFound{OP_PELDAPROT, OP_FILENOTFOUND};
	HandleDatagram(peer.transfers, {.bytes = notFound, .sender = other.GetDest()});
	EXPECT_EQ(file.GetSourceCount(), 1U);
	EXPECT_TRUE(liar->IsDeleted());
	EXPECT_TRUE(IsAsked());
}

TEST_F(SourceReask, WhoHasLostOneFileIsAskedForAnother)
{
	CPartFile& second = Download(SharedContent(700'001));
	CPartFile& third = Download(SharedContent(700'002));
	for (CPartFile* next : {&second, &third}) {
		EXPECT_TRUE(Queue().AddNewSource(*next, *MakeClient(peer.transfers, other.GetDest())));
	}
	CMemFile answer;
	answer.WriteHash(second.GetFileHash());
	answer.Rewind();
	// The answer names the second file, so he is no longer kept for that one, while the question
	// about the first goes on. When he loses the first, too, only the third is left to ask for.
	OnFileReqAnsNoFile(*source, answer);
	EXPECT_EQ(side.GetRequestFile(), &file) << "it was about another one";
	EXPECT_TRUE(second.Sources().GetBusyElsewhere().empty());

	CMemFile nothing;
	OnFileNotFound(*source, nothing);
	EXPECT_EQ(side.GetRequestFile(), &third);
	EXPECT_FALSE(source->IsDeleted());
}
