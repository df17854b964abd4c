// The request by which a remote control keeps its lists up to date. It comes every few seconds.

#include <algorithm>
#include <initializer_list>
#include <span>
#include <utility>
#include <vector>

#include <wx/intl.h>

#include "daemon/remote/ECClientTag.h"
#include "daemon/remote/ECFriendTag.h"
#include "daemon/remote/ECPartFileTag.h"
#include "daemon/remote/ECServerSocket.h"
#include "daemon/remote/ECServerTag.h"
#include "daemon/remote/FileSurroundings.h"
#include "daemon/remote/Requests.h"
#include "daemon/remote/UpdateReply.h"
#include "daemon/servers/Server.h"
#include "daemon/servers/ServerList.h"
#include "daemon/servers/Servers.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "daemon/transfers/peers/ClientList.h"
#include "daemon/transfers/peers/FriendList.h"
#include "daemon/transfers/peers/UpDownClient.h"
#include "daemon/transfers/uploads/SharedFileList.h"
#include "daemon/transfers/uploads/UploadSide.h"
#include "libs/common/ByteOrder.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/platform/Clock.h"
#include "prefs/Preferences.h"

namespace {

/// Says once that there are more files than the protocol can name.
void CheckFileCount(std::size_t count)
{
	static bool isTold = false;
	if (count > CUpdateReply::MAX_OBJECTS && !std::exchange(isTold, true)) {
		AddLogLine(CFormat(_("Remote controls can show only %u of your %u files.")) %
		               CUpdateReply::MAX_OBJECTS % count,
		    LOG_CRITICAL);
	}
}

/// Another number when there may be something to tell of the parts of a download, or how its sources name it.
uint32_t CountStatusChanges(const CPartFile& file)
{
	return file.CountChanges() + file.Sources().CountChanges() + file.GetData().GetGaps().CountChanges() +
	       file.GetRequestedBlocks().CountChanges();
}

/// In the order of their remote-control ids.
template <typename File>
using ById = std::vector<std::pair<uint32_t, File*>>;

ById<CPartFile> SortDownloads(const CDownloadQueue& queue)
{
	ById<CPartFile> files;
	for (CPartFile* const file : queue.CopyFileList(true)) {
		files.emplace_back(file->GetECID(), file);
	}
	std::ranges::sort(files);
	return files;
}

/// Tells whether files are in a list, when one asks in the order of their ids.
template <typename File>
class CPlaceInList {
public:
	explicit CPlaceInList(const ById<File>& files) : m_files(files) {}

	/// @param id not lower than the one before
	[[nodiscard]] bool Has(uint32_t id)
	{
		while (m_next < m_files.size() && m_files[m_next].first < id) {
			++m_next;
		}
		return m_next < m_files.size() && m_files[m_next].first == id;
	}

private:
	const ById<File>& m_files;
	std::size_t m_next = 0;
};

/// Both kinds of files in the order of their ids. Downloads come first when not all have room.
class CFileLister {
public:
	CFileLister(CUpdateReply& update, CECServerSocket& connection, ActiveTimes activeTimes)
	    : m_update(update), m_encoders(connection.GetTold().fileStatus),
	      m_surroundings(connection.GetServices().transfers, activeTimes),
	      m_downloads(SortDownloads(*connection.GetServices().transfers.downloadqueue)),
	      m_sharedFiles(connection.GetServices().transfers.sharedfiles->GetByIds())
	{
	}

	void List(CECPacket& reply)
	{
		CECTag list = CECEmptyTag(EC_TAG_PARTFILE);
		for (const auto& [id, file] : m_downloads) {
			AddDownload(list, *file);
		}
		std::vector<CECTag> downloads = std::move(list).GetChildren();
		reply.ReserveChildren(std::min(downloads.size() + m_sharedFiles.size(), CECTag::MAX_CHILDREN));
		auto next = downloads.begin();
		const auto addDownloadsBefore = [&](uint64_t id) {
			for (; next != downloads.end() && next->GetInt() < id; ++next) {
				reply.AddTag(std::move(*next));
			}
		};
		for (const auto& [id, file] : m_sharedFiles) {
			addDownloadsBefore(id);
			m_update.KeepRoom(static_cast<std::size_t>(downloads.end() - next));
			if (!m_placeInDownloads.Has(id)) {
				AddSharedFile(reply, id, *file);
			}
		}
		addDownloadsBefore(UINT64_MAX);
		m_update.KeepRoom(0);
	}

private:
	void AddDownload(CECTag& list, const CPartFile& file)
	{
		m_update.Add(list, EC_TAG_PARTFILE, file.GetECID(), [&](CECValueMap& known, bool isNew) {
			CECTag tag = CEC_PartFile_Tag(file, m_surroundings, EC_DETAIL_INC_UPDATE, &known);
			tag.AddTagIfChanged(
			    EC_TAG_PARTFILE_SHARED, m_placeInShared.Has(file.GetECID()) ? 1U : 0U, &known);
			if (isNew) {
				m_encoders.Forget(file.GetECID());
			}
			// under a name that no value has, as for the sources
			if (known.Update(EC_TAG_KNOWNFILE, CountStatusChanges(file))) {
				m_encoders.EncodeDownload(file, tag);
			}
			return tag;
		});
	}

	void AddSharedFile(CECPacket& reply, uint32_t id, const CKnownFile& file)
	{
		m_update.Add(reply, EC_TAG_KNOWNFILE, id, [&](CECValueMap& known, bool isNew) {
			if (!known.UpdateState(m_surroundings.GetStateOf(file))) {
				return CECTag(EC_TAG_KNOWNFILE, id);
			}
			CECTag tag = CEC_SharedFile_Tag(file, m_surroundings, EC_DETAIL_INC_UPDATE, &known);
			if (isNew) {
				m_encoders.Forget(id);
			}
			m_encoders.Encode(file, tag);
			return tag;
		});
	}

	CUpdateReply& m_update;
	CFileEncoderMap& m_encoders;
	const CFileSurroundings m_surroundings;
	const ById<CPartFile> m_downloads;
	const ById<CKnownFile>& m_sharedFiles; ///< some of them may be downloads
	CPlaceInList<CPartFile> m_placeInDownloads{m_downloads};
	CPlaceInList<CKnownFile> m_placeInShared{m_sharedFiles};
};

CECTag ListClients(CUpdateReply& update, const CClientList& clients)
{
	CECTag list = CECEmptyTag(EC_TAG_CLIENT);
	for (const auto& [id, client] : clients.GetClientMap()) {
		if (!CPreferences::TransmitOnlyUploadingClients ||
		    client->Upload().GetUploadState() == US_UPLOADING) {
			update.Add(list, EC_TAG_CLIENT, id, [&peer = *client](CECValueMap& known, bool /*isNew*/) {
				return CEC_UpDownClient_Tag(peer, EC_DETAIL_INC_UPDATE, &known);
			});
		}
	}
	return list;
}

CECTag ListServers(CUpdateReply& update, const CServerList& servers)
{
	CECTag list = CECEmptyTag(EC_TAG_SERVER);
	for (const CServer* const server : servers.CopySnapshot()) {
		update.Add(list, EC_TAG_SERVER, server->GetECID(),
		    [&](CECValueMap& known, bool /*isNew*/) { return CEC_Server_Tag(*server, known); });
	}
	return list;
}

/// @param told a remote control looks for the peer only when it hears of him, so it must know him by then
CECTag ListFriends(CUpdateReply& update, const CFriendList& friends, const CObjTagMap& told)
{
	CECTag list = CECEmptyTag(EC_TAG_FRIEND);
	for (const auto& entry : friends.GetFriends()) {
		const CClientRef& client = entry->GetLinkedClient();
		const bool isKnown = client.IsLinked() && told.Knows(client->GetECID());
		update.Add(list, EC_TAG_FRIEND, entry->GetECID(), [&](CECValueMap& known, bool /*isNew*/) {
			return CEC_Friend_Tag(*entry, isKnown ? client->GetECID() : 0, known);
		});
	}
	return list;
}

CECTag ListGone(const std::vector<uint32_t>& ids)
{
	std::vector<uint8_t> bytes(ids.size() * sizeof(uint32_t));
	std::span<uint8_t> rest(bytes);
	for (const uint32_t id : ids) {
		StoreBigEndian(rest.first(sizeof id), id);
		rest = rest.subspan(sizeof id);
	}
	return {EC_TAG_GONE, std::span<const uint8_t>(bytes)};
}

} // namespace

Reply OnGetUpdate(const CECPacket& request, CECServerSocket& connection)
{
	if (request.GetDetailLevel() != EC_DETAIL_INC_UPDATE) {
		return std::nullopt;
	}
	const CTransfers& transfers = connection.GetServices().transfers;
	CObjTagMap& told = connection.GetTold().objects;
	const bool wantsOnlyNews = request.GetTagByName(EC_TAG_GONE) != nullptr;
	if (!wantsOnlyNews) {
		CheckFileCount(transfers.downloadqueue->GetFileCount() + transfers.sharedfiles->GetCount());
	}
	const bool hasOnlyNews = wantsOnlyNews && told.KnowsAnything();
	CPortionSize& portion = connection.GetTold().portion;
	CUpdateReply update(
	    told, hasOnlyNews, wantsOnlyNews ? portion.GetNext(platform::MonotonicNow()) : CUpdateReply::MAX_NEW);
	CECPacket reply(EC_OP_SHARED_FILES);
	// first, since these few need not wait until all files are known
	CECTag servers = ListServers(update, *transfers.servers.serverlist);
	CECTag friends = ListFriends(update, *transfers.friendlist, told);
	CFileLister(update, connection, wantsOnlyNews ? ActiveTimes::Rough : ActiveTimes::Exact).List(reply);
	CECTag clients = ListClients(update, *transfers.clientlist); // last: they name files
	if (update.IsFull()) {
		portion.OnFull(update.GetSize(), platform::MonotonicNow());
	}
	const std::vector<uint32_t> gone = told.EndReply();
	if (!gone.empty()) {
		connection.GetTold().fileStatus.UpdateEncoders(transfers);
	}
	if (hasOnlyNews) {
		const CECTag ids = ListGone(gone);
		for (CECTag* const list : std::initializer_list<CECTag*>{&reply, &clients, &servers, &friends}) {
			list->AddTag(CECTag(ids));
		}
	}
	reply.AddTag(std::move(clients));
	reply.AddTag(std::move(servers));
	reply.AddTag(std::move(friends));
	return reply;
}
