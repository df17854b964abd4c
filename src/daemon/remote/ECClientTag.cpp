/*
 * Tells a remote control about one peer, as a tag whose children are the single values. The
 * constructor works through groups of values: identity, transfer and standing at any detail level,
 * the files and the details only at some. Each group gets the same map of known values, so what
 * the remote control already has can be left out; without a map nothing is compared. The order
 * matters for the files: AddFile() may drop remembered parts from the map, and AddDetails() then
 * sends parts anew.
 */
#include "daemon/remote/ECClientTag.h"

#include <wx/intl.h>

#include "daemon/servers/Server.h"
#include "daemon/servers/ServerList.h"
#include "daemon/servers/Servers.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadSide.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "daemon/transfers/peers/ClientCredits.h"
#include "daemon/transfers/peers/ClientTCPSocket.h"
#include "daemon/transfers/peers/UpDownClient.h"
#include "daemon/transfers/uploads/UploadSession.h"
#include "daemon/transfers/uploads/UploadSide.h"
#include "prefs/Preferences.h"

namespace {

// The list is searched by the destination of the peer's server, so a server that isn't in our list
// is shown as unknown, whatever the peer says of it.
wxString GetServerName(const CUpDownClient& client)
{
	const CServerList& servers = *client.GetTransfers().servers.serverlist;
	const CServer* const server = servers.GetServerByDest(client.GetServerDest());
	return server == nullptr ? _("Unknown") : server->GetListName();
}

Obfuscation GetObfuscation(const CUpDownClient& client)
{
	if (!CPreferences::IsClientCryptLayerSupported) {
		return Obfuscation::NotOfOurs;
	}
	if (!client.GetInfo().obfuscation.isSupported) {
		return Obfuscation::NotOfPeer;
	}
	const bool isWanted = client.GetInfo().obfuscation.isRequested || CPreferences::IsCryptLayerRequested;
	const CClientTCPSocket* const socket = client.GetSocket();
	return isWanted && socket != nullptr && socket->IsStreamObfuscated() ? Obfuscation::Active
	                                                                     : Obfuscation::Possible;
}

// The bits belong to the file only if there is one for each of its parts. For a file of 3 parts an
// empty vector fails the test, and so does one of 4 bits.
bool HasPartsOf(const CKnownFile* file, const BitVector& parts)
{
	return file != nullptr && parts.size() == file->GetPartCount();
}

} // namespace

// EC_DETAIL_UPDATE ends after the first three groups, EC_DETAIL_INC_UPDATE gets all five, and any
// other level gets the files without the details.
CEC_UpDownClient_Tag::CEC_UpDownClient_Tag(
    const CUpDownClient& client, ECDetailLevel detail, CECValueMap* known)
    : CECTag(EC_TAG_CLIENT, client.GetECID())
{
	AddIdentity(client, known);
	AddTransfer(client, known);
	AddStanding(client, known);
	if (detail != EC_DETAIL_UPDATE) {
		AddFiles(client, known);
	}
	// Has to come after AddFiles(): a remote control forgets the parts when it is told of a file,
	// so the file's id must precede them.
	if (detail == EC_DETAIL_INC_UPDATE) {
		AddDetails(client, known);
	}
}

void CEC_UpDownClient_Tag::AddIdentity(const CUpDownClient& client, CECValueMap* known)
{
	const PeerProgram& program = client.GetProgram();
	AddTagIfChanged(EC_TAG_CLIENT_NAME, client.GetUserName(), known);
	AddTagIfChanged(EC_TAG_CLIENT_HASH, client.GetUserHash(), known);
	AddTagIfChanged(EC_TAG_CLIENT_CONNECT_DEST, client.GetConnectDest(), known);
	AddTagIfChanged(EC_TAG_CLIENT_SCORE, client.Upload().place.score, known);
	AddTagIfChanged(EC_TAG_CLIENT_SOFTWARE, program.software, known);
	AddTagIfChanged(EC_TAG_CLIENT_SOFT_VER_STR, program.versionText, known);
	AddTagIfChanged(EC_TAG_CLIENT_USER_DEST, client.GetUserDest(), known);
	AddTagIfChanged(EC_TAG_CLIENT_USER_PORT, 0U, known); // nobody has one here
	AddTagIfChanged(EC_TAG_CLIENT_FROM, static_cast<uint8_t>(client.GetSourceFrom()), known);
	AddTagIfChanged(EC_TAG_CLIENT_SERVER_DEST, client.GetServerDest(), known);
	AddTagIfChanged(EC_TAG_CLIENT_SERVER_NAME, GetServerName(client), known);
}

void CEC_UpDownClient_Tag::AddTransfer(const CUpDownClient& client, CECValueMap* known)
{
	const UploadSide& upload = client.Upload();
	const DownloadSide& download = client.Download();
	const UploadSession* const session = upload.GetSession();
	const CClientCredits* const credits = client.GetCredits().get();
	AddTagIfChanged(EC_TAG_CLIENT_UP_SPEED, upload.GetUploadDatarate(), known);
	// Without a map the download rates are worth a tag only while he sends to us. With one they
	// are looked at in any state, so that a rate told during the download is corrected once it has
	// ended.
	if (download.GetDownloadState() == DS_DOWNLOADING || known != nullptr) {
		AddTagIfChanged(EC_TAG_CLIENT_DOWN_SPEED, double{download.GetKBpsDown()}, known);
		AddTagIfChanged(EC_TAG_CLIENT_AVG_DOWN_RATE, double{download.GetAverageDownloadRate()}, known);
	}
	AddTagIfChanged(EC_TAG_CLIENT_AVG_UP_RATE, double{upload.GetAverageUploadRate()}, known);
	// Without a session 0 is reported instead of nothing, which replaces the count of a session
	// that is over.
	AddTagIfChanged(
	    EC_TAG_CLIENT_UPLOAD_SESSION, session == nullptr ? uint64_t{0} : session->GetSentBytes(), known);
	AddTagIfChanged(EC_TAG_PARTFILE_SIZE_XFER, download.GetTransferredDown(), known);
	// Both totals come from his credits; a peer without credits counts as 0 in each.
	AddTagIfChanged(
	    EC_TAG_CLIENT_UPLOAD_TOTAL, credits == nullptr ? uint64_t{0} : credits->GetUploadedTotal(), known);
	AddTagIfChanged(EC_TAG_CLIENT_DOWNLOAD_TOTAL,
	    credits == nullptr ? uint64_t{0} : credits->GetDownloadedTotal(), known);
	AddTagIfChanged(EC_TAG_CLIENT_UPLOAD_STATE, static_cast<uint8_t>(upload.GetUploadState()), known);
	AddTagIfChanged(EC_TAG_CLIENT_DOWNLOAD_STATE, static_cast<uint8_t>(download.GetShownState()), known);
}

void CEC_UpDownClient_Tag::AddStanding(const CUpDownClient& client, CECValueMap* known)
{
	const DownloadSide& download = client.Download();
	AddTagIfChanged(EC_TAG_CLIENT_IDENT_STATE, static_cast<uint8_t>(client.GetIdentState()), known);
	AddTagIfChanged(EC_TAG_CLIENT_EXT_PROTOCOL, client.GetInfo().extProtocol ? 1U : 0U, known);
	AddTagIfChanged(EC_TAG_CLIENT_WAITING_POSITION, client.Upload().GetUploadQueueRank(), known);
	// EC_QUEUE_FULL takes the place of the rank when his queue is full, so one tag carries both
	// facts.
	AddTagIfChanged(EC_TAG_CLIENT_REMOTE_QUEUE_RANK,
	    download.IsRemoteQueueFull() ? EC_QUEUE_FULL : download.GetRemoteQueueRank(), known);
	AddTagIfChanged(EC_TAG_CLIENT_OLD_REMOTE_QUEUE_RANK, download.GetOldRemoteQueueRank(), known);
	AddTagIfChanged(EC_TAG_CLIENT_OBFUSCATION_STATUS, static_cast<uint8_t>(GetObfuscation(client)), known);
	AddTagIfChanged(EC_TAG_CLIENT_UDP_DEST, client.GetUDPDest(), known);
	AddTagIfChanged(EC_TAG_CLIENT_FRIEND_SLOT, client.GetFriendSlot() ? 1U : 0U, known);
}

void CEC_UpDownClient_Tag::AddFiles(const CUpDownClient& client, CECValueMap* known)
{
	const CKnownFile* const uploaded = client.Upload().GetUploadFile();
	const CPartFile* const wanted = client.Download().GetRequestFile();
	// Without an uploaded file the name is left out, and the id 0 from AddFile() tells that there
	// is none.
	if (uploaded != nullptr) {
		AddTagIfChanged(EC_TAG_PARTFILE_NAME, uploaded->GetFileName().GetPrintable(), known);
	}
	AddFile(EC_TAG_CLIENT_UPLOAD_FILE, uploaded, EC_TAG_CLIENT_UPLOAD_PART_STATUS,
	    client.Upload().GetUpPartStatus(), known);
	AddFile(EC_TAG_CLIENT_REQUEST_FILE, wanted, EC_TAG_CLIENT_PART_STATUS, client.Download().GetPartStatus(),
	    known);
	AddTagIfChanged(EC_TAG_CLIENT_REMOTE_FILENAME, client.Download().GetClientFilename(), known);
}

/// A remote control forgets the peer's parts when it is told of a file: also of the same one, once he has no
/// parts of it any more.
void CEC_UpDownClient_Tag::AddFile(
    ECTagName name, const CKnownFile* file, ECTagName partsName, const BitVector& parts, CECValueMap* known)
{
	const uint32_t id = file == nullptr ? 0U : file->GetECID();
	// Update() stores the new id as well as comparing it, so it may run only once here: a second
	// call would see no change.
	const bool isOther = known == nullptr || known->Update(name, id);
	// Say the map holds id 7 and its parts, and he still has file 7 but his part vector is now
	// empty. isOther is false and HasPartsOf() fails, so the parts are dropped from the map and id
	// 7 is sent again, which makes the remote control drop them too. Next time there is nothing
	// left to forget, and no tag goes out.
	const bool mustForget = isOther || !HasPartsOf(file, parts);
	const bool hasForgotten = mustForget && known != nullptr && known->Forget(partsName);
	if (isOther || hasForgotten) {
		AddTag(CECTag(name, id));
	}
}

void CEC_UpDownClient_Tag::AddDetails(const CUpDownClient& client, CECValueMap* known)
{
	const PeerInfo& info = client.GetInfo();
	AddTagIfChanged(EC_TAG_CLIENT_DISABLE_VIEW_SHARED, info.noViewSharedFiles ? 1U : 0U, known);
	AddTagIfChanged(EC_TAG_CLIENT_VERSION, client.GetProgram().version, known);
	AddTagIfChanged(EC_TAG_CLIENT_MOD_VERSION, info.modString, known);
	AddTagIfChanged(EC_TAG_CLIENT_OS_INFO, info.osInfo, known);

	const BitVector& parts = client.Download().GetPartStatus();
	// Counted even when the vector doesn't fit the wanted file, unlike the bits themselves, which
	// need a match.
	AddTagIfChanged(EC_TAG_CLIENT_AVAILABLE_PARTS, static_cast<uint16_t>(parts.CountSetBits()), known);
	const CPartFile* const wanted = client.Download().GetRequestFile();
	if (HasPartsOf(wanted, parts)) { // no data when he has all of them
		const auto data = parts.AllBitsSet() ? std::span<const uint8_t>() : parts.GetData();
		AddTagIfChanged(EC_TAG_CLIENT_PART_STATUS, data, known);
	}
	// Part numbers mean something only with a wanted file. EC_NO_PART is sent while no part is
	// being loaded, so that an earlier number doesn't stay with the remote control.
	if (wanted != nullptr) {
		const CBlockTransfer& transfer = client.Download().GetTransfer();
		AddTagIfChanged(
		    EC_TAG_CLIENT_NEXT_REQUESTED_PART, transfer.GetDownloadingPart().value_or(EC_NO_PART), known);
		AddTagIfChanged(EC_TAG_CLIENT_LAST_DOWNLOADING_PART, transfer.GetLastDownloadingPart(), known);
	}
	const CKnownFile* const uploaded = client.Upload().GetUploadFile();
	const BitVector& hisParts = client.Upload().GetUpPartStatus();
	// Here the bits go out in full even when all of them are set; the empty form is used only for
	// the wanted file.
	if (HasPartsOf(uploaded, hisParts)) {
		AddTagIfChanged(EC_TAG_CLIENT_UPLOAD_PART_STATUS, hisParts.GetData(), known);
	}
	AddTagIfChanged(EC_TAG_CLIENT_UPLOADED, client.Upload().GetTransferredUp(), known);
}
