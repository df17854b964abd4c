// Remote controls that keep their own copies of our lists by updates alone.

#include <random>
#include <ranges>

#include <gtest/gtest.h>

#include "RemoteServer.h"
#include "daemon/files/KnownFiles.h"
#include "daemon/remote/ECServerSocket.h"
#include "daemon/remote/RequestTable.h"
#include "daemon/runtime/ThreadScheduler.h"
#include "daemon/servers/Server.h"
#include "daemon/servers/ServerList.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/downloads/DownloadSide.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "daemon/transfers/messages/FileRequest.h"
#include "daemon/transfers/peers/ClientList.h"
#include "daemon/transfers/peers/FriendList.h"
#include "daemon/transfers/peers/UpDownClient.h"
#include "daemon/transfers/uploads/SharedFileList.h"
#include "daemon/transfers/uploads/UploadSide.h"
#include "libs/common/ByteOrder.h"
#include "libs/common/Format.h"
#include "libs/ec/cpp/ECBody.h"
#include "libs/ec/cpp/RLE.h"
#include "support/TempDir.h"

namespace {

/// One object as a remote control knows it.
struct CopiedObject {
	// Merges one told object into the copy. Values that the tag doesn't mention stay as they were,
	// so the copy is right only if each change has been told.
	void Take(const CECTag& tag)
	{
		for (const CECTag& value : tag.GetChildren()) {
			const uint16_t name = value.GetTagName();
			switch (name) {
			case EC_TAG_PARTFILE_SOURCE_NAMES:
				TakeNames(value);
				break;
			case EC_TAG_PARTFILE_PART_STATUS:
			case EC_TAG_PARTFILE_GAP_STATUS:
			case EC_TAG_PARTFILE_REQ_STATUS:
				// The decoder stays with the object from one update to the next, one for each kind
				// of status. The decoded bytes are kept, so that two copies are compared by
				// content and not by encoding.
				values[name] = HexOf(decoders[name].Decode(value.GetTagData()));
				// Also true of an empty text. A copy that was told of zeros thus equals one that
				// was told nothing.
				if (values[name].find_first_not_of("0 ") == std::string::npos) {
					values.erase(name); // as good as never told
				}
				break;
			default:
				// The whole tag is kept in its written form, so that values of different types can
				// be compared alike.
				values[name] = HexOf(WriteTag(value));
			}
			// Done after each value of a client, so the name takes no part in comparisons.
			if (tag.GetTagName() == EC_TAG_CLIENT) {
				values.erase(EC_TAG_PARTFILE_NAME); // is no longer told without such a file
			}
			// The part status told so far belonged to the previous file. A status that follows in
			// the same tag is stored after this and stays, so the order of the children matters.
			if (name == EC_TAG_CLIENT_REQUEST_FILE) {
				values.erase(EC_TAG_CLIENT_PART_STATUS);
			} else if (name == EC_TAG_CLIENT_UPLOAD_FILE) {
				values.erase(EC_TAG_CLIENT_UPLOAD_PART_STATUS);
			}
		}
	}

	std::map<uint16_t, std::string> values;
	std::map<uint64_t, std::pair<wxString, uint64_t>> sourceNames; ///< with their counts

private:
	void TakeNames(const CECTag& names)
	{
		for (const CECTag& entry : names.GetChildren()) {
			// An unknown number starts with an empty name and a count of 0. An entry may bring
			// only a new count; the name then stays.
			auto& [name, count] = sourceNames[entry.GetInt()];
			entry.AssignIfExist(EC_TAG_PARTFILE_SOURCE_NAMES, name);
			entry.AssignIfExist(EC_TAG_PARTFILE_SOURCE_NAMES_CHANGED, count);
			// No sources use the name any longer. Erasing comes last because both references point
			// into the entry.
			if (count == 0) {
				sourceNames.erase(entry.GetInt());
			}
		}
	}

	std::map<uint16_t, RLE_Data> decoders;
};

// Compares the values first and the names of sources only when those agree.
wxString FindDifference(const CopiedObject& copy, const CopiedObject& fresh)
{
	const auto getNames = [](const CopiedObject& object) {
		const auto names = std::views::values(object.sourceNames); // each connection has numbers of its own
		// A multiset, because the same name and count may occur under two numbers.
		return std::multiset(names.begin(), names.end());
	};
	std::set<std::pair<uint16_t, std::string>> differences;
	// Both maps are sorted by key, as the algorithm requires. A value that differs comes out
	// twice: {7, "01"} on one side and {7, "02"} on the other give two entries, and the smaller
	// one is reported.
	std::ranges::set_symmetric_difference(
	    copy.values, fresh.values, std::inserter(differences, differences.end()));
	if (!differences.empty()) {
		return CFormat("value %#x is %s on one side only") % differences.begin()->first %
		       differences.begin()->second;
	}
	return getNames(copy) == getNames(fresh) ? wxString() : wxString("names of sources");
}

using CopiedList = std::map<uint64_t, CopiedObject>;

/// A remote control.
class Control {
public:
	// Each control opens a connection of its own, while the object behind the connections is
	// shared.
	Control(std::shared_ptr<RemoteConnections> connections, bool wantsOnlyNews)
	    : m_connection(new CECServerSocket(std::move(connections))), m_wantsOnlyNews(wantsOnlyNews)
	{
	}
	~Control() { m_connection->Kill(); }
	// A copy would kill the same connection a second time.
	Control(const Control&) = delete;
	Control& operator=(const Control&) = delete;

	/// False when there was nothing new.
	bool Update()
	{
		CECPacket request(EC_OP_GET_UPDATE, EC_DETAIL_INC_UPDATE);
		// Asks to be told which objects are gone. Without this tag, objects have to be dropped
		// because an answer no longer names them.
		if (m_wantsOnlyNews) {
			request.AddTag(CECEmptyTag(EC_TAG_GONE));
		}
		// The request goes straight to the request table, but the answer is written and read
		// again, so the copy sees only what survives as bytes.
		const CECPacket answer =
		    ReadPacket(WritePacket(ProcessRequest2(request, *m_connection), false), false);
		EXPECT_EQ(answer.GetOpCode(), EC_OP_SHARED_FILES);
		// Files of both kinds lie directly in the answer and share the list under key 0. The other
		// objects lie one level deeper, in a tag with the same name as its items.
		bool isNews = Take(answer, lists[0], {EC_TAG_PARTFILE, EC_TAG_KNOWNFILE});
		for (const CECTag& list : answer.GetChildren()) {
			const uint16_t name = list.GetTagName();
			if (name == EC_TAG_CLIENT || name == EC_TAG_SERVER || name == EC_TAG_FRIEND) {
				isNews |= Take(list, lists[name], {name});
			}
		}
		return isNews;
	}
	// Asks until two answers in a row bring nothing new. News, nothing, news, nothing, nothing
	// makes five requests, because news sets the count back to 0.
	void UpdateAll()
	{
		for (int quiet = 0; quiet < 2;) {
			quiet = Update() ? 0 : quiet + 1;
		}
	}

	std::map<uint16_t, CopiedList> lists;

private:
	// Takes over the tags with the given names, then drops what is gone. Returns whether a tag had
	// content; a mere removal doesn't count as news.
	static bool Take(const CECTag& answer, CopiedList& list, const std::set<uint16_t>& names)
	{
		bool isNews = false;
		std::set<uint64_t> named;
		for (const CECTag& tag : answer.GetChildren()) {
			if (names.contains(tag.GetTagName())) {
				named.insert(tag.GetInt());
				// A tag without children says only that the object still exists. It isn't news,
				// but its ID must be among those named, or the object would be dropped below.
				isNews |= !tag.GetChildren().empty();
				list[tag.GetInt()].Take(tag);
			}
		}
		if (const CECTag* const gone = answer.GetTagByName(EC_TAG_GONE)) {
			// The data is a row of IDs of four bytes each, the highest byte first: 00 00 00 05 00
			// 00 00 09 removes objects 5 and 9. Its length has to be a multiple of four.
			for (auto ids = gone->GetTagData(); !ids.empty(); ids = ids.subspan(4)) {
				list.erase(LoadBigEndian(ids.first(4)));
			}
		} else {
			// Without a list of the gone, the answer names all that exist, so the rest is dropped.
			std::erase_if(list, [&](const auto& entry) { return !named.contains(entry.first); });
		}
		return isNews;
	}

	CECServerSocket* m_connection; // deletes itself
	bool m_wantsOnlyNews;
};

/// The first thing that the copy has otherwise than a new one; empty when it has all the same.
wxString FindDifference(const Control& copy, const Control& fresh)
{
	for (const auto& [name, list] : fresh.lists) {
		const CopiedList& other = copy.lists.at(name);
		// Looks for objects that the copy has in excess; the second loop finds those that are
		// missing or differ.
		for (const auto& [id, object] : other) {
			if (!list.contains(id)) {
				return CFormat("object %u of list %#x isn't gone") % id % name;
			}
		}
		for (const auto& [id, object] : list) {
			const auto found = other.find(id);
			const wxString difference =
			    found == other.end() ? wxString("missing") : FindDifference(found->second, object);
			if (!difference.empty()) {
				return CFormat("object %u of list %#x: %s") % id % name % difference;
			}
		}
	}
	return {};
}

// Holds a server together with the means to change its files, servers, downloads, peers and
// friends at random. The methods named Change each make at most one small change and may do
// nothing when the chosen object doesn't suit.
class MirroredLists : public testing::Test {
protected:
	MirroredLists()
	{
		CPreferences::TempDir = CPath(wxString::FromUTF8(temp.Path().string()));
		CPreferences::AddNewFilesPaused = false;
		CThreadScheduler::Start();
	}
	// Runs before the members are destroyed, so the scheduler ends while the server and the files
	// still exist.
	~MirroredLists() override { CThreadScheduler::Terminate(); }

	// A number from 0 to end - 1. The end must not be 0, as that would divide by zero; Any()
	// therefore needs a list that isn't empty.
	uint32_t Random(std::size_t end) { return static_cast<uint32_t>(random() % end); }
	template <typename List>
	auto& Any(List& list)
	{
		return *std::next(list.begin(), Random(list.size()));
	}

	// Writes a counter into the first four bytes: the first hash begins with 00 00 00 01.
	// NextDest() draws from the same counter, so no number is used twice.
	CMD4Hash NextHash()
	{
		CMD4Hash hash;
		StoreBigEndian(std::span(hash.GetHash(), 4), ++lastHash);
		return hash;
	}
	CI2PAddress NextDest()
	{
		CI2PAddress::Raw raw{};
		StoreBigEndian(std::span(raw).first(4), ++lastHash);
		return CI2PAddress::FromBinary(raw);
	}
	BitVector Parts(unsigned count)
	{
		BitVector parts(count, false);
		for (unsigned i = 0; i < count; ++i) {
			parts.set(i, Random(2) == 0);
		}
		return parts;
	}
	void Share()
	{
		// Three full parts and five bytes more. The hash is replaced, as the files would otherwise
		// all have the same one.
		HashedFile file = SmallFile("Some file.bin", 0, 0x01020304, 3 * PARTSIZE + 5);
		file.fileHash = NextHash();
		// The shared list gets a reference to the file, which keeps its address when the vector
		// grows.
		files.push_back(std::make_unique<CKnownFile>(file));
		server.transfers.sharedfiles->SafeAddKnownFile(*files.back());
	}
	void ChangeFile()
	{
		CKnownFile& file = *Any(files);
		const bool isShared = server.transfers.sharedfiles->GetFileByID(file.GetFileHash()) != nullptr;
		switch (Random(8)) {
		case 0:
			file.GetStatistic().AddAccepted();
			break;
		case 1:
			file.SetCommentAndRating(wxString('x', Random(5)), static_cast<uint8_t>(Random(5)));
			break;
		case 2:
			file.SetUploadPriority(static_cast<FilePriority>(Random(3)));
			break;
		case 3:
			file.SetFileName(CPath(wxString('y', 1 + Random(5))));
			break;
		case 4:
			file.UpdateUploadPartCounts(Parts(file.GetED2KPartCount()), Random(2) == 0);
			break;
		case 5:
			file.ReportSources(Random(100), Random(20));
			break;
		case 6:
		case 7:
			// Two of the eight numbers lead here. The file leaves the shared list or returns to
			// it, but stays in our vector.
			if (isShared) {
				server.transfers.sharedfiles->RemoveFile(file);
			} else {
				server.transfers.sharedfiles->SafeAddKnownFile(file);
			}
			break;
		}
	}
	void ChangeServer()
	{
		CServerList& list = *server.servers.serverlist;
		const auto all = list.CopySnapshot();
		// An empty list has to grow first, since Any() couldn't choose from it. Otherwise 4 of 16
		// calls add a server, 3 remove one and 9 change a ping.
		if (all.empty() || Random(4) == 0) {
			list.AddServer(std::make_unique<CServer>(NextDest()));
		} else if (Random(4) == 0) {
			list.RemoveServer(*list.GetServerByECID(Any(all)->GetECID()));
		} else {
			// The snapshot serves only to choose; the server to be changed is looked up in the
			// list itself.
			list.GetServerByECID(Any(all)->GetECID())->ping = Random(9);
		}
	}
	void ChangeDownload()
	{
		CDownloadQueue& queue = *server.transfers.downloadqueue;
		const std::vector<CPartFile*> all = queue.CopyFileList(true);
		// Up to ten downloads are added without fail, later one in 30 calls.
		if (all.size() < 10 || Random(30) == 0) {
			queue.AddLink("ed2k://|file|a" + wxString::Format("%u", lastHash) + ".bin|30000000|" +
			              NextHash().Encode() + "|/");
			return;
		}
		CPartFile& file = *Any(all);
		switch (Random(8)) {
		case 6:
			server.transfers.downloadqueue->ClearCompletedDownload(file);
			break;
		case 7:
			// The data needs a sender, for which the first source is taken.
			if (file.IsReadyForData() && !file.GetSources().empty()) {
				const std::vector<uint8_t> bytes(1000, 'x');
				// The block starts at 28,999,000 at most and ends at 29,000,000, inside the
				// 30,000,000 bytes of the file.
				file.BufferReceivedData(Random(29'000) * 1000, bytes, **file.GetSources().begin(), 1000);
			}
			break;
		case 0:
			file.PauseFile();
			break;
		case 1:
			(void)file.ResumeFile();
			break;
		case 2:
			file.SetDownPriority(static_cast<FilePriority>(Random(3)));
			break;
		case 3:
			file.SetCommentAndRating(wxString('x', Random(5)), static_cast<uint8_t>(Random(5)));
			break;
		case 4:
			file.SetAutoSwapA4AF(Random(2) == 0);
			break;
		case 5:
			// Together with the choice above, one in 64 changes to a download deletes it.
			if (Random(8) == 0) {
				file.Delete();
			}
			break;
		}
	}
	void ChangePeer()
	{
		CClientList& list = *server.transfers.clientlist;
		const auto& all = list.GetClientMap();
		if (all.size() < 30 || Random(10) == 0) {
			list.AddClient(*MakeClient(server.transfers, NextDest()));
			return;
		}
		// A reference of its own, because the map is the live one and case 1 deletes the peer.
		const CClientRef peer = Any(all).second;
		const std::vector<CPartFile*> downloads = server.transfers.downloadqueue->CopyFileList();
		DownloadSide& side = peer->Download();
		// Null while nothing is wanted from the peer. Cases 3, 4, 5 and 8 then do nothing, and
		// case 2 does something only then.
		CPartFile* const wanted = side.GetRequestFile();
		switch (Random(9)) {
		case 0:
			side.SetRemoteQueueRank(static_cast<uint16_t>(Random(9)));
			break;
		case 1:
			peer->SafeDelete();
			break;
		case 2:
			if (wanted == nullptr && !downloads.empty()) {
				CPartFile& file = *Any(downloads);
				// Both sides have to know of each other: the peer its file, and the file its
				// source.
				side.SetRequestFile(&file);
				file.Sources().Add(*peer);
			}
			break;
		case 3:
			if (wanted != nullptr) {
				side.ProcessFileInfo(wanted->GetFileHash(), wxString('n', 1 + Random(3)));
			}
			break;
		case 4:
			if (wanted != nullptr) {
				side.ProcessFileStatus(wanted->GetFileHash(), Parts(wanted->GetED2KPartCount()));
			}
			break;
		case 5:
			if (wanted != nullptr) {
				side.SetDownloadState(std::array{DS_NONE, DS_ONQUEUE, DS_DOWNLOADING}.at(Random(3)));
			}
			break;
		case 6:
			peer->Upload().SetUploadFileID(Random(3) == 0 ? nullptr : Any(files).get());
			break;
		case 7:
			if (CKnownFile* const file = peer->Upload().GetUploadFile()) {
				peer->Upload().ProcessExtendedInfo(
				    {.parts = Parts(file->GetED2KPartCount()), .completeSources = 1});
			}
			break;
		case 8:
			if (wanted != nullptr) {
				wanted->Sources().TakeOpinion({.source = peer->GetConnectDest(),
				    .userName = "Ann",
				    .fileName = "a",
				    .said = {.rating = static_cast<uint8_t>(Random(5)), .comment = "good"}});
			}
			break;
		}
	}
	void ChangeFriend()
	{
		CFriendList& list = *server.transfers.friendlist;
		const auto& peers = server.transfers.clientlist->GetClientMap();
		// Below five friends one is added; from there on, two of three calls remove one, so the
		// list stays short.
		if (list.GetFriends().size() < 5 || Random(3) == 0) {
			if (!peers.empty() && Random(2) == 0) {
				list.AddFriend(*Any(peers).second);
			} else {
				list.AddFriend(FriendRecord{.userHash = NextHash(), .dest = NextDest(), .name = "Ann"});
			}
		} else {
			list.RemoveFriend(*Any(list.GetFriends()));
		}
	}

	std::vector<std::unique_ptr<CKnownFile>> files; // outlive those who use them
	RemoteServer server;
	TempDir temp;
	std::shared_ptr<RemoteConnections> connections = std::make_shared<RemoteConnections>(
	    RemoteServices{server.core, server.settings.Prefs(), server.statistics, server.transfers},
	    RemoteTimes{.login = std::chrono::minutes(30)});
	std::mt19937 random{1}; // the same in every run
	uint32_t lastHash = 0;
};

} // namespace

TEST_F(MirroredLists, AreThoseThatANewRemoteControlIsTold)
{
	for (int i = 0; i < 100; ++i) {
		Share();
	}
	std::vector<std::unique_ptr<Control>> controls;
	for (int i = 0; i < 4; ++i) {
		// The first control asks for complete lists, the others for news only.
		controls.push_back(std::make_unique<Control>(connections, i != 0));
	}
	for (int round = 0; round < 20; ++round) {
		for (int change = 0; change < 100; ++change) {
			// Of ten changes, one on average concerns servers, one friends, two downloads, three
			// peers and three files.
			switch (Random(10)) {
			case 0:
				ChangeServer();
				break;
			case 1:
				ChangeFriend();
				break;
			case 2:
			case 3:
				ChangeDownload();
				break;
			case 4:
			case 5:
			case 6:
				ChangePeer();
				break;
			default:
				ChangeFile();
				break;
			}
			// Controls are updated at odd moments, so they fall behind by different amounts and
			// have to catch up from different states.
			if (Random(10) == 0) {
				Any(controls)->Update();
			}
		}
		// Time passes and pending work is done before the comparison, as the lists must not change
		// between the updates of the controls.
		server.now += std::chrono::seconds(1);
		// True in rounds 7 and 15 only, so the controls also have to follow when peers drop out of
		// the answers and come back.
		CPreferences::TransmitOnlyUploadingClients = round % 8 == 7;
		server.transfers.downloadqueue->Process(server.now);
		server.loop.RunPending();
		// A connection that has been told nothing yet serves as the measure for those that lived
		// through the changes.
		Control fresh(connections, true);
		fresh.UpdateAll();
		for (auto& control : controls) {
			control->UpdateAll();
			ASSERT_EQ(FindDifference(*control, fresh).utf8_string(), "") << "round " << round;
		}
		// One control is replaced after each round, so later rounds compare connections of
		// different ages. Three in four new ones ask for news only.
		Any(controls) = std::make_unique<Control>(connections, Random(4) != 0);
	}
}
