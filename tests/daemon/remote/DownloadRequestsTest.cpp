/*
 * Sends download requests as a logged-in remote control and checks the answers, the state of the
 * server and the files on disk. The helpers turn a hash or a content into a link, wait until the
 * download is allocated, and feed it data as if a source had sent it. Hashing and moving run in
 * background threads, while the queue takes up their results in the loop, so tests wait with
 * TickUntil. Updates are incremental: each Update call also moves on what the server believes the
 * remote control to know, so an extra call changes the next answer.
 */
#include "LoggedInClient.h"
#include "daemon/files/KnownFileList.h"
#include "daemon/files/KnownFiles.h"
#include "daemon/files/PartMet.h"
#include "daemon/files/PartMetFiles.h"
#include "daemon/remote/FileEncoderMap.h"
#include "daemon/runtime/ThreadScheduler.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/downloads/DownloadSide.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "daemon/transfers/peers/ClientList.h"
#include "daemon/transfers/uploads/SharedFileList.h"
#include "libs/common/Bytes.h"
#include "libs/ec/cpp/PartFileEncoderData.h"

namespace {

// Gives every test fresh folders and running worker threads.
class DownloadRequests : public LoggedInClient {
protected:
	DownloadRequests()
	{
		// The preferences are shared by all tests, so the folders are set again each time, and
		// before the threads start.
		CPreferences::TempDir = CPath(wxString::FromUTF8(temp.Path().string()));
		CPreferences::IncomingDir = CPath(wxString::FromUTF8(incoming.Path().string()));
		CThreadScheduler::Start();
	}
	// Stops the threads while the temporary folders still exist, as members are destroyed after
	// this body.
	~DownloadRequests() override { CThreadScheduler::Terminate(); }

	static std::string Link(const CMD4Hash& hash)
	{
		// The size is fixed, so data for such a download must have exactly 1,000 bytes.
		return "ed2k://|file|a.bin|1000|" + hash.Encode().ToStdString() + "|/";
	}
	static std::string Link(uint8_t hash) { return Link(HashOf(hash)); }
	[[nodiscard]] CPartFile* Find(uint8_t hash) const
	{
		return server.transfers.downloadqueue->GetFileByID(HashOf(hash));
	}
	CPartFile& Download(uint8_t hash) { return Download(HashOf(hash)); }
	/// Its files are there.
	CPartFile& Download(const CMD4Hash& hash)
	{
		EXPECT_EQ(Ask(EC_OP_ADD_LINK, CECTag(EC_TAG_STRING, Link(hash))).GetOpCode(), EC_OP_NOOP);
		CPartFile* const file = server.transfers.downloadqueue->GetFileByID(hash);
		// While the file is being allocated it isn't ready for data or for checks of its state.
		EXPECT_TRUE(TickUntil([&] { return file->GetStatus() != PartFileStatus::Allocating; }));
		return *file;
	}
	/// One whose thousand bytes can come.
	CPartFile& Download(const std::string& content)
	{
		CMD4Hash hash;
		// The hash is made from the content, so the received data will pass the check and the
		// download can finish. The downloads made from a mere number can't do that.
		CreateHashFromInput(AsBytes(content), &hash, nullptr);
		return Download(hash);
	}
	void Receive(CPartFile& file, const std::string& content)
	{
		// Delivers the whole content as one block from offset 0. The client is made just for this
		// call.
		file.BufferReceivedData(0, AsBytes(content), *MakeClient(server.transfers, CI2PAddress()),
		    static_cast<uint32_t>(content.size()));
	}
	/// Lets time pass, as fast as the work in the background allows.
	[[nodiscard]] bool TickUntil(const std::function<bool()>& condition)
	{
		return server.loop.RunUntil([&] {
			server.now += std::chrono::milliseconds(300);
			// The clock was moved by 300 ms just before, so the queue sees time pass on every turn
			// of the loop.
			server.transfers.downloadqueue->Process(server.transfers.Now());
			return condition();
		});
	}
	static std::string PlaceOf(const CKnownFile& file)
	{
		return file.GetFilePath().JoinPaths(file.GetFileName()).GetNative();
	}
	CECPacket Command(ECOpCode opcode, uint8_t hash, uint32_t value = 0)
	{
		return Command(opcode, HashOf(hash), value);
	}
	CECPacket Command(ECOpCode opcode, const CMD4Hash& hash, uint32_t value = 0)
	{
		CECTag file(EC_TAG_PARTFILE, hash);
		// The value goes along with every command, also with those that don't read it.
		file.AddTag(CECTag(EC_TAG_PARTFILE_PRIO, value));
		return Ask(opcode, file);
	}
	/// All but the one that deletes it.
	void SendAllCommands(const CMD4Hash& hash)
	{
		// The value stays 0 for all of them, so the priority becomes 0 and the category stays the
		// first one.
		for (const ECOpCode opcode : {EC_OP_PARTFILE_SWAP_A4AF_HERE, EC_OP_PARTFILE_SWAP_A4AF_AWAY,
		         EC_OP_PARTFILE_TOGGLE_A4AF_AUTO, EC_OP_PARTFILE_STOP, EC_OP_PARTFILE_PAUSE,
		         EC_OP_PARTFILE_RESUME, EC_OP_PARTFILE_SET_PRIO, EC_OP_PARTFILE_SET_CAT}) {
			EXPECT_EQ(Command(opcode, hash).GetOpCode(), EC_OP_NOOP) << opcode;
		}
	}
	CECTag Update()
	{
		// Gives the first download in the update, or an empty tag when there is none to tell of.
		// Nothing new about a download still gives a tag, but without children.
		return Ask(EC_OP_GET_UPDATE, Detail(EC_DETAIL_INC_UPDATE)).GetTagByNameSafe(EC_TAG_PARTFILE);
	}

	TempDir temp;
	TempDir incoming;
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

TEST_F(DownloadRequests, ManyLinksAreAllTakenAndTheLastIsAnswered)
{
	// Two requests take the hashes 1 to 100 and 101 to 200, which still fit in a byte.
	constexpr uint8_t COUNT = 100;
	const auto request = [](uint8_t first) {
		CECPacket links(EC_OP_ADD_LINK);
		for (uint8_t hash = first; hash < first + COUNT; ++hash) {
			links.AddTag(CECTag(EC_TAG_STRING, Link(hash)));
		}
		return links;
	};
	EXPECT_EQ(client.Ask(request(1)).GetOpCode(), EC_OP_NOOP);
	EXPECT_EQ(server.transfers.downloadqueue->GetFileCount(), COUNT);
	client.Send(request(1 + COUNT));
	client.Bytes().Close(); // without waiting for the answer
	// Hash 200 is the last link of the second request. Once it is there, the links were taken
	// although nobody waits for the answer.
	EXPECT_TRUE(server.loop.RunUntil([this] { return Find(2 * COUNT) != nullptr; }));
}

TEST_F(DownloadRequests, TheNextRequestWaitsForManyLinksAlsoWhenTheyWereDearToRead)
{
	// One useless link with 60,000 children of 5 each, 360,000 tags in all. Reading it takes long,
	// while the links that need work come only after it.
	CECTag dear(EC_TAG_STRING, "no link");
	for (unsigned i = 0; i < 60'000; ++i) {
		CECTag child(EC_TAG_ECID, i);
		for (unsigned j = 0; j < 5; ++j) {
			child.AddTag(CECEmptyTag(EC_TAG_ECID));
		}
		dear.AddTag(std::move(child));
	}
	CECPacket links(EC_OP_ADD_LINK);
	links.AddTag(std::move(dear));
	for (unsigned i = 0; i < 1000; ++i) {
		// 28 zeros and four digits from 1000 to 1999 make the 32 digits of a hash, different for
		// every link.
		const std::string hash = std::string(28, '0') + std::to_string(1000 + i);
		links.AddTag(CECTag(EC_TAG_STRING, "ed2k://|file|a.bin|1000|" + hash + "|/"));
	}
	client.Send(links);
	client.Send(CECPacket(EC_OP_GET_CONNSTATE));
	// The answers must come in the order of the requests. A state request answered first would
	// have overtaken the links.
	EXPECT_EQ(client.Receive().GetOpCode(), EC_OP_NOOP);
	EXPECT_EQ(client.Receive().GetOpCode(), EC_OP_DATA);
}

TEST_F(DownloadRequests, LinksOfARemoteControlThatHasGoneHoldNobodyUpAndSurviveTheEnd)
{
	constexpr std::size_t COUNT = 500;
	CECPacket links(EC_OP_ADD_LINK);
	for (std::size_t i = 0; i < COUNT; ++i) {
		const std::string hash = std::string(28, '0') + std::to_string(1000 + i);
		links.AddTag(CECTag(EC_TAG_STRING, "ed2k://|file|a.bin|1000|" + hash + "|/"));
	}
	client.Send(links);
	client.Bytes().Close();
	// The log line is the sign that the server has noticed the end of the connection.
	EXPECT_TRUE(server.loop.RunUntil([this] { return server.log.Contains("External connection closed"); }));
	// The links are taken in portions, so at this moment some must still be waiting. If all were
	// done already, the next step would prove nothing.
	EXPECT_LT(server.transfers.downloadqueue->GetFileCount(), COUNT);
	// Ending the listener must take the links that are left, at once and without the loop.
	server.listener.reset();
	EXPECT_EQ(server.transfers.downloadqueue->GetFileCount(), COUNT);
}

TEST_F(DownloadRequests, UpdatesTellHowADownloadStands)
{
	CPartFile& file = Download(1);
	const CECTag first = Update();
	EXPECT_EQ(first.GetInt(), file.GetECID());
	// The first download in an empty folder is number 1, stored as 001.part.met.
	EXPECT_EQ(first.GetTagByNameSafe(EC_TAG_PARTFILE_PARTMETID).GetInt(), 1U);
	EXPECT_NE(first.GetTagByName(EC_TAG_PARTFILE_SHARED), nullptr);
	PartFileEncoderData decoder;
	// Both ends are included, so 0 to 999 means that all 1,000 bytes are missing.
	EXPECT_EQ(decoder.DecodeGaps(first.GetTagByNameSafe(EC_TAG_PARTFILE_GAP_STATUS)),
	    (std::vector<uint64_t>{0, 999}));
	// Nothing has happened since the last update, so no detail is repeated.
	EXPECT_EQ(Names(Update()), std::vector<uint16_t>{});
	Command(EC_OP_PARTFILE_PAUSE, 1);
	// A paused download is told as status 7.
	EXPECT_EQ(Update().GetTagByNameSafe(EC_TAG_PARTFILE_STATUS).GetInt(), 7U);
	Command(EC_OP_PARTFILE_DELETE, 1);
	EXPECT_EQ(Update(), CECTag());
}

TEST_F(DownloadRequests, PartsOfASourceAreToldForEachDownload)
{
	const auto getSource = [this] {
		const CECPacket update = Ask(EC_OP_GET_UPDATE, Detail(EC_DETAIL_INC_UPDATE));
		return update.GetTagByNameSafe(EC_TAG_CLIENT).GetTagByNameSafe(EC_TAG_CLIENT);
	};
	// One source is asked for two downloads in turn, while its ID stays the same.
	const CClientRef source = MakeClient(server.transfers, CI2PAddress::FromBinary(CI2PAddress::Raw{1, 2}));
	server.transfers.clientlist->AddClient(*source);
	for (const uint8_t hash : std::vector<uint8_t>{1, 2}) {
		source->Download().SetRequestFile(&Download(hash));
		// with this tag the remote control forgets the parts of the download before
		EXPECT_NE(getSource().GetTagByName(EC_TAG_CLIENT_REQUEST_FILE), nullptr);
		source->Download().ProcessFileStatus(HashOf(hash), {}, true);
		// The parts are the same as for the first download, so a comparison with what was told
		// before would find no change. They have to be sent again because the request file is
		// another.
		EXPECT_NE(getSource().GetTagByName(EC_TAG_CLIENT_PART_STATUS), nullptr) << int{hash};
	}
}

TEST_F(DownloadRequests, TheListHasAllDownloadsOrThoseThatAreNamed)
{
	Download(1);
	const uint32_t second = Download(2).GetECID();
	EXPECT_EQ(Ask(EC_OP_GET_DLOAD_QUEUE).GetChildren().size(), 2U);
	const CECPacket list = Ask(EC_OP_GET_DLOAD_QUEUE, CECTag(EC_TAG_PARTFILE, second));
	ASSERT_EQ(list.GetChildren().size(), 1U);
	EXPECT_EQ(list.GetChildren()[0].GetInt(), second);
	// This request has no incremental form, and asking for it is refused.
	EXPECT_EQ(Ask(EC_OP_GET_DLOAD_QUEUE, Detail(EC_DETAIL_INC_UPDATE)).GetOpCode(), EC_OP_FAILED);
}

TEST_F(DownloadRequests, CommandsChangeADownload)
{
	const CPartFile& file = Download(1);
	// The value 5 means automatic. The 2 then sets high and ends the automatic choice, and the 3
	// after it must leave both as they are.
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
	// No download has the hash 9, and the answer names the hash that wasn't found.
	EXPECT_EQ(
	    TextOf(Command(EC_OP_PARTFILE_PAUSE, 9)), "FileHash not found: " + HashOf(9).Encode().ToStdString());
}

TEST_F(DownloadRequests, AKillDoesNotCostTheUploadPriority)
{
	CPartFile& file = Download(1);
	// The priority is changed through the shared files, so the download has to be among them.
	server.transfers.sharedfiles->SafeAddKnownFile(file);
	const CPath record = CPath(CPreferences::TempDir).JoinPaths(CPath("001.part.met"));
	EXPECT_EQ(Command(EC_OP_SHARED_SET_PRIO, 1, PRIORITY_RELEASE).GetOpCode(), EC_OP_NOOP);
	// The value must reach the file through the ordinary ticks. Nothing is saved by hand here,
	// since a killed program wouldn't get to that either.
	EXPECT_TRUE(TickUntil([&] {
		const std::optional<PartMet> stored = LoadPartMet(record);
		return stored && stored->upPriority && stored->upPriority->value == PRIORITY_RELEASE;
	}));
}

TEST_F(DownloadRequests, WhoeverSendsAFileIsntTakenFromItWithoutAWord)
{
	CPartFile& first = Download(1);
	CPartFile& second = Download(2);
	// The same destination is added to both downloads, each time through a new client object. The
	// test then takes the source from the first download's list and works with that one.
	for (CPartFile* file : {&first, &second}) {
		const CClientRef named =
		    MakeClient(server.transfers, CI2PAddress::FromBinary(CI2PAddress::Raw{1, 2}));
		ASSERT_TRUE(server.transfers.downloadqueue->AddNewSource(*file, *named));
	}
	const CClientRef source = *first.GetSources().begin();
	const auto swap = [&] {
		return TextOf(Ask(EC_OP_SWAP_CLIENT_TO_FILE, CECTag(EC_TAG_CLIENT, source->GetECID()),
		    CECTag(EC_TAG_PARTFILE, second.GetFileHash())));
	};
	source->Download().SetDownloadState(DS_DOWNLOADING);
	// Both ways to move the source, by naming it and by calling all sources to the second
	// download, must refuse with the same reason.
	for (const std::string& answer : {swap(), TextOf(Command(EC_OP_PARTFILE_SWAP_A4AF_HERE, 2))}) {
		EXPECT_TRUE(answer.starts_with("The source is sending 'a.bin' now.")) << answer;
	}
	source->Download().SetDownloadState(DS_ONQUEUE);
	// An answer without text means success.
	EXPECT_EQ(swap(), "");
	EXPECT_EQ(source->Download().GetRequestFile(), &second);
}

TEST_F(DownloadRequests, ANewNameLeadsNowhereElse)
{
	const CPartFile& file = Download(1);
	const auto rename = [this](uint8_t hash, const wxString& name) {
		return TextOf(Ask(
		    EC_OP_RENAME_FILE, CECTag(EC_TAG_KNOWNFILE, HashOf(hash)), CECTag(EC_TAG_PARTFILE_NAME, name)));
	};
	// The hash is looked up before the name is checked: both are wrong here, and the answer speaks
	// of the file.
	EXPECT_EQ(rename(9, ""), "File not found.");
	// Empty and blank names, the two special folders, both kinds of separators and a control
	// character. Each would give no proper name or lead out of the folder.
	for (const char* const name : {"", " ", ".", "..", "../x", "a\\b", "a\nb"}) {
		EXPECT_EQ(rename(1, name), "Invalid file name.") << name;
	}
	EXPECT_EQ(rename(1, "b.bin"), "");
	EXPECT_EQ(file.GetFileName().GetRaw(), "b.bin");
}

TEST_F(DownloadRequests, OfTwoCopiesTheSharedOneIsRenamed)
{
	server.settings.Prefs().SetSharedFolders({CPreferences::IncomingDir});
	const CSharedFileList& shared = *server.transfers.sharedfiles;
	const auto anHourAgo = std::filesystem::file_time_type::clock::now() - std::chrono::hours(1);
	const auto share = [&](const char* name) {
		// Both files get the same content and the same time, so they have one hash, and the copy
		// can be looked up below by the date and size of the first.
		WriteWholeFile(incoming.Path() / name, "cake");
		last_write_time(incoming.Path() / name, anHourAgo); // else it isn't hashed at once
		server.transfers.sharedfiles->Reload();
	};
	share("recipe");
	ASSERT_TRUE(TickUntil([&] { return shared.GetCount() == 1; }));
	const CKnownFile& recipe = *shared.GetFilesAfter({}, 1).front();
	const CMD4Hash hash = recipe.GetFileHash();
	share("copy");
	// The copy must be known before the renaming, or there would be no second record that could be
	// mistaken for the shared one.
	ASSERT_TRUE(TickUntil([&] {
		return server.transfers.knownfiles->FindKnownFile(
		           CPath("copy"), recipe.GetFileDate(), recipe.GetFileSize()) != nullptr;
	}));
	EXPECT_EQ(TextOf(Ask(EC_OP_RENAME_FILE, CECTag(EC_TAG_KNOWNFILE, hash),
	              CECTag(EC_TAG_PARTFILE_NAME, "best recipe"))),
	    "");
	EXPECT_TRUE(exists(incoming.Path() / "best recipe"));
	EXPECT_TRUE(exists(incoming.Path() / "copy"));
}

TEST_F(DownloadRequests, ThatNothingIsMissingMustBeTold)
{
	// This file has no gaps, just as the encoder's memory has none at first. The first encoding
	// must send the list all the same, and the second leaves it out as unchanged.
	const CPartFile complete(server.transfers);
	CPartFile_Encoder encoder;
	for (const bool isTold : {true, false}) {
		CECTag tag(EC_TAG_PARTFILE, 1U);
		encoder.Encode(complete, tag);
		EXPECT_EQ(tag.GetTagByName(EC_TAG_PARTFILE_GAP_STATUS) != nullptr, isTold);
	}
}

TEST_F(DownloadRequests, ANewcomerSeesNoGapInAFinishedOne)
{
	const std::string content(1000, 'a');
	CPartFile& file = Download(content);
	Receive(file, content);
	ASSERT_TRUE(TickUntil([&] { return !file.IsPartFile(); }));
	// The first update of this connection, so it has to tell everything about the file, as to a
	// remote control that has just connected.
	const CECTag finished = Update();
	EXPECT_EQ(finished.GetTagByNameSafe(EC_TAG_PARTFILE_STATUS).GetInt(), 9U);
	const CECTag* const gaps = finished.GetTagByName(EC_TAG_PARTFILE_GAP_STATUS);
	ASSERT_NE(gaps, nullptr); // without it the whole file would seem to be missing
	// The tag is there but empty, which says that no gap is left.
	EXPECT_EQ(gaps->GetTagDataLen(), 0U);
}

TEST_F(DownloadRequests, AFinishedOneLosesTheSourcesOfItsParts)
{
	const std::string content(1000, 'a');
	CPartFile& file = Download(content);
	const CClientRef source = MakeClient(server.transfers, CI2PAddress::FromBinary(CI2PAddress::Raw{1, 2}));
	server.transfers.clientlist->AddClient(*source);
	source->Download().SetRequestFile(&file);
	// No list of parts is given, which stands for a source that has the whole file. The single
	// part is therefore counted once.
	source->Download().ProcessFileStatus(file.GetFileHash(), {}, true);
	PartFileEncoderData decoder;
	const auto getParts = [&] {
		return decoder.DecodeParts(Update().GetTagByNameSafe(EC_TAG_PARTFILE_PART_STATUS));
	};
	EXPECT_EQ(getParts(), std::vector<uint16_t>{1});
	Receive(file, content);
	ASSERT_TRUE(TickUntil([&] { return !file.IsPartFile(); }));
	// The finished file has no sources for its parts any more, and the remote control has to be
	// told so once. The next update then leaves the tag out again.
	EXPECT_EQ(getParts(), std::vector<uint16_t>{0});
	EXPECT_EQ(Update().GetTagByName(EC_TAG_PARTFILE_PART_STATUS), nullptr);
}

TEST_F(DownloadRequests, ANewFolderForThemHidesNoneOfTheOldOnes)
{
	const auto setFolder = [this](const std::string& path) {
		CECTag directories = CECEmptyTag(EC_TAG_PREFS_DIRECTORIES);
		directories.AddTag(CECTag(EC_TAG_DIRECTORIES_TEMP, path));
		Ask(EC_OP_SET_PREFERENCES, directories);
	};
	Download(1);
	// Both folders must be refused without touching the one in use.
	setFolder("/proc/none"); // can't be made
	setFolder("none");       // would lie elsewhere after a start from another folder
	EXPECT_EQ(CPreferences::TempDir.GetNative(), temp.Path());
	const std::string other = temp.File("other");
	setFolder(other);
	Download(2);
	// Each folder counts its files from 1, so the second download gets the same name as the first
	// without overwriting it.
	EXPECT_TRUE(TickUntil([&] { return std::filesystem::exists(other + "/001.part.met"); }));
	// The lists are thrown away next, so what the new ones are to find must be on disk before.
	EXPECT_TRUE(server.transfers.downloadqueue->SaveAll());
	// The shared files are replaced before the queue, so that the old list is gone when the old
	// queue destroys its downloads.
	server.transfers.sharedfiles = std::make_unique<CSharedFileList>(server.transfers);
	server.transfers.downloadqueue = std::make_unique<CDownloadQueue>(server.transfers);
	// Only the new folder is named here, yet the first download lies in the old one and must be
	// found as well.
	server.transfers.downloadqueue->LoadPartFiles(CPreferences::TempDir);
	EXPECT_TRUE(
	    server.loop.RunUntil([this] { return !server.transfers.downloadqueue->folders.IsLoading(); }));
	EXPECT_NE(Find(1), nullptr);
	EXPECT_NE(Find(2), nullptr);
}

TEST_F(DownloadRequests, AFinishedOneGoesWhereTheSettingsSay)
{
	server.transfers.preferences.GetCategory(0).incomingDir = CPreferences::IncomingDir;
	const std::string other = incoming.File("other");
	// The refused folder comes second, so the file must go to the one that was accepted before it.
	for (const std::string& path : {other, std::string("/proc/none")}) { // the last one can't be made
		CECTag directories = CECEmptyTag(EC_TAG_PREFS_DIRECTORIES);
		directories.AddTag(CECTag(EC_TAG_DIRECTORIES_INCOMING, path));
		Ask(EC_OP_SET_PREFERENCES, directories);
	}
	const std::string content(1000, 'a');
	CPartFile& file = Download(content);
	Receive(file, content);
	ASSERT_TRUE(TickUntil([&] { return !file.IsPartFile(); }));
	EXPECT_EQ(PlaceOf(file), other + "/a.bin");
}

TEST_F(DownloadRequests, AFinishedOneIsTakenFromTheListAndStaysShared)
{
	for (const ECOpCode opcode : {EC_OP_CLEAR_COMPLETED, EC_OP_PARTFILE_DELETE}) {
		// The opcode gives the content its character, so the two rounds have different hashes and
		// don't meet as the same file.
		const std::string content(1000, static_cast<char>(opcode));
		CPartFile& file = Download(content);
		Receive(file, content);
		ASSERT_TRUE(TickUntil([&] { return !file.IsPartFile(); }));
		// Kept because the file gets another ID when it leaves the downloads; the old one must not
		// turn up again.
		const uint32_t id = file.GetECID();
		EXPECT_EQ(Update().GetInt(), id);
		// Clearing names the file by its ID, deleting by its hash.
		const CECTag named = opcode == EC_OP_CLEAR_COMPLETED ? CECTag(EC_TAG_ECID, id)
		                                                     : CECTag(EC_TAG_PARTFILE, file.GetFileHash());
		EXPECT_EQ(Ask(opcode, named).GetOpCode(), EC_OP_NOOP);
		const CECPacket update = Ask(EC_OP_GET_UPDATE, Detail(EC_DETAIL_INC_UPDATE));
		EXPECT_EQ(update.GetTagByName(EC_TAG_PARTFILE), nullptr);
		// Searches by the new ID among everything in the update, as the file now has to appear as
		// a shared one.
		const auto shared = std::ranges::find(update.GetChildren(), file.GetECID(), &CECTag::GetInt);
		ASSERT_NE(shared, update.GetChildren().end());
		EXPECT_NE(shared->GetInt(), id); // or it would stay among the remote control's downloads
		EXPECT_NE(shared->GetTagByName(EC_TAG_PARTFILE_NAME), nullptr);
		// Taking it from the list must leave the finished file on disk, also when the command was
		// the one that deletes.
		EXPECT_EQ(ReadWholeFile(PlaceOf(file)), content);
	}
}

TEST_F(DownloadRequests, OneThatIsBeingHashedTakesEveryCommandAndIsDeletedAfterwards)
{
	const std::string content(1000, 'a');
	CPartFile& file = Download(content);
	// A copy, since the download may be destroyed while the hash is still needed.
	const CMD4Hash hash = file.GetFileHash();
	Receive(file, content);
	// All bytes have arrived, so the hashing is due or already running.
	ASSERT_TRUE(TickUntil([&] { return file.GetData().GetGaps().size() == 0; }));
	SendAllCommands(hash);
	EXPECT_EQ(Command(EC_OP_PARTFILE_DELETE, hash).GetOpCode(), EC_OP_NOOP);
	EXPECT_TRUE(TickUntil([&] { return Update() == CECTag(); }));
	const CKnownFile* const shared = server.transfers.sharedfiles->GetFileByID(hash);
	EXPECT_TRUE(shared == nullptr || ReadWholeFile(PlaceOf(*shared)) == content); // it was finished before
	// A second deletion finds nothing on the list and has to fail.
	EXPECT_EQ(Command(EC_OP_PARTFILE_DELETE, hash).GetOpCode(), EC_OP_FAILED);
}

TEST_F(DownloadRequests, OneThatIsBeingMovedTakesEveryCommand)
{
	const std::string content(1000, 'a');
	CPartFile& file = Download(content);
	Receive(file, content);
	ASSERT_TRUE(TickUntil([&] { return file.GetStatus() >= PartFileStatus::Completing; })); // or it has been
	// Deleting is left out, so the file must still arrive whole in spite of all the other
	// commands.
	SendAllCommands(file.GetFileHash());
	ASSERT_TRUE(TickUntil([&] { return !file.IsPartFile(); }));
	EXPECT_EQ(ReadWholeFile(PlaceOf(file)), content);
}
