// Peers look through the files that others share: as one list, or directory by directory.

#include <algorithm>

#include <wx/intl.h>

#include "daemon/files/FileOffer.h"
#include "daemon/files/OfferedFile.h"
#include "daemon/net/Accounts.h"
#include "daemon/net/Network.h"
#include "daemon/servers/SearchList.h"
#include "daemon/servers/Servers.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "daemon/transfers/peers/ClientTCPSocket.h"
#include "daemon/transfers/peers/PeerMessages.h"
#include "daemon/transfers/peers/UpDownClient.h"
#include "daemon/transfers/uploads/SharedFileList.h"
#include "daemon/transfers/uploads/UploadSide.h"
#include "data/MemFile.h"
#include "data/ProtocolNumbers.h"
#include "kademlia/kademlia/Kademlia.h"
#include "libs/common/ByteOrder.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/StringFunctions.h"
#include "libs/platform/Clock.h"
#include "prefs/Preferences.h"

namespace {

constexpr const char* DOWNLOADS_NAME = "!Incomplete Files"; ///< of the directory that is none
constexpr std::size_t MAX_ANSWER = CSharedFileList::MAX_OFFER;
constexpr uint32_t MAX_DIRECTORIES = 500; ///< of a peer that we look into
constexpr std::size_t MAX_NAME = 250;     ///< characters of a stranger that the user sees

/// @param format begins with the name of the user and a number for his destination
void TellUser(const CUpDownClient& client, const wxString& format, const wxString& directory = {},
    const LogOptions& options = LOG_CRITICAL)
{
	CTransfers& transfers = client.GetTransfers();
	if (!transfers.shownLines.Take(transfers.Now())) {
		return;
	}
	CFormat text(format);
	text % client.GetUserName() % client.GetConnectDest().GetHashCodeText();
	if (!directory.empty()) {
		text % OneLine(directory.Left(MAX_NAME));
	}
	AddLogLine(text, options);
}

/// The same for what we haven't asked him for: he can send it again and again. Critical lines also stand at
/// the foot of the window, where he could write to the user whatever he wants, under any name.
void TellOfUnasked(const CUpDownClient& client, const wxString& format, const wxString& directory = {})
{
	CTransfers& transfers = client.GetTransfers();
	if (transfers.shownUnasked.Take(transfers.Now())) {
		TellUser(client, format, directory, LogOptions());
	}
}

/// The setting of the user; a friend has shown that he is one.
bool MayBrowse(const CUpDownClient& client)
{
	enum : uint8_t { EVERYBODY, FRIENDS };
	return CPreferences::SeeShare == EVERYBODY || (CPreferences::SeeShare == FRIENDS && client.IsFriend());
}

/// What the user is told of a question.
struct Question {
	wxString accepted;
	wxString denied;
	wxString directory = {};
};

/// False, and the peer knows it, when he may not.
bool Permit(CUpDownClient& client, const Question& question)
{
	if (client.Upload().IsBanned()) {
		return false;
	}
	const bool isAllowed = MayBrowse(client);
	TellOfUnasked(client, isAllowed ? question.accepted : question.denied, question.directory);
	if (!isAllowed) {
		client.SendPacket(CPacket(OP_ASKSHAREDDENIEDANS, 0, OP_EDONKEYPROT), Overhead::Other);
	}
	return isAllowed;
}

/// The number by which others know us: of our destination while Kademlia runs, or what a server has given us.
uint32_t GetID(const CTransfers& transfers)
{
	const OwnNode& own = transfers.network.own;
	return transfers.kademlia.IsConnected()
	           ? static_cast<uint32_t>(LoadBigEndian(std::span(own.datagramDest.GetRaw()).first(4)))
	           : own.clientId;
}

OfferReader ReaderFor(const CUpDownClient& client)
{
	return {.ownId = GetID(client.GetTransfers()),
	    .acceptsUnicode = client.GetInfo().unicodeSupport,
	    .acceptsLargeFiles = client.GetInfo().supportsLargeFiles};
}

/// How long an answer to him may be. A friend sees all, whatever others have cost.
std::size_t GetMaxAnswer(const CUpDownClient& client)
{
	CAccounts& accounts = *client.GetTransfers().network.accounts;
	return client.IsFriend() ? MAX_ANSWER
	                         : std::min(MAX_ANSWER, accounts.GetMaxAnswer(platform::MonotonicNow()));
}

/// Nothing for a directory that isn't shared.
std::optional<std::vector<CKnownFile*>> FindFiles(const CTransfers& transfers, const wxString& directory)
{
	if (directory == DOWNLOADS_NAME) {
		std::vector<CKnownFile*> downloads;
		for (CPartFile* file : transfers.downloadqueue->CopyFileList()) {
			if (file->IsShareable()) {
				downloads.push_back(file);
			}
		}
		return downloads;
	}
	const std::map<wxString, CPath>& names = transfers.sharedfiles->GetDirectories().GetPublicNames();
	const auto found = names.find(directory);
	return found == names.end()
	           ? std::nullopt
	           : std::optional(transfers.sharedfiles->GetSharedFilesByDirectory(found->second));
}

} // namespace

void OnAskSharedFiles(CUpDownClient& client, CMemFile& /*in*/)
{
	if (Permit(client, {.accepted = _("User %s (%s) requested your sharedfiles-list -> Accepted"),
	                       .denied = _("User %s (%s) requested your sharedfiles-list -> Denied")})) {
		const std::size_t limit = GetMaxAnswer(client);
		CMemFile out;
		WriteFileOffer(out, client.GetTransfers().sharedfiles->GetFilesAfter({}, limit / MIN_OFFERED_SIZE),
		    ReaderFor(client), limit);
		client.SendPacket({out, OP_EDONKEYPROT, OP_ASKSHAREDFILESANSWER}, Overhead::Other);
	}
}

void OnAskSharedDirs(CUpDownClient& client, CMemFile& /*in*/)
{
	if (!Permit(client, {.accepted = _("User %s (%s) requested your shareddirectories-list -> Accepted"),
	                        .denied = _("User %s (%s) requested your shareddirectories-list -> Denied")})) {
		return;
	}
	const auto& names = client.GetTransfers().sharedfiles->GetDirectories().GetPublicNames();
	constexpr std::size_t RESERVE = 100; ///< for the last name
	const std::size_t limit = GetMaxAnswer(client);
	uint32_t count = 1;
	CMemFile out;
	out.WriteUInt32(0);
	for (const auto& [name, path] : names) {
		const auto end = static_cast<uint32_t>(out.GetLength());
		out.WriteString(name, client.GetInfo().GetEncoding());
		if (out.GetLength() + RESERVE > limit) {
			out.SetLength(end);
			break;
		}
		++count;
	}
	out.WriteString(DOWNLOADS_NAME, client.GetInfo().GetEncoding());
	out.Rewind();
	out.WriteUInt32(count);
	client.SendPacket({out, OP_EDONKEYPROT, OP_ASKSHAREDDIRSANS}, Overhead::Other);
}

void OnAskSharedFilesDir(CUpDownClient& client, CMemFile& in)
{
	const wxString name = in.ReadString(client.GetInfo().unicodeSupport);
	if (!Permit(client,
	        {.accepted = _("User %s (%s) requested your sharedfiles-list for directory '%s' -> accepted"),
	            .denied = _("User %s (%s) requested your sharedfiles-list for directory %s -> denied"),
	            .directory = name})) {
		return;
	}
	const auto files = FindFiles(client.GetTransfers(), name);
	if (!files) {
		TellOfUnasked(client,
		    _("User %s (%s) requested sharedfiles-list for not existing directory '%s' -> Ignored"), name);
		return;
	}
	CMemFile out;
	out.WriteString(name, client.GetInfo().GetEncoding());
	const std::size_t limit = GetMaxAnswer(client) - std::min(GetMaxAnswer(client), out.GetLength());
	WriteFileOffer(out, *files, ReaderFor(client), limit);
	client.SendPacket({out, OP_EDONKEYPROT, OP_ASKSHAREDFILESDIRANS}, Overhead::Other);
}

void OnAskSharedDirsAnswer(CUpDownClient& client, CMemFile& in)
{
	const bool isUnicode = client.GetInfo().unicodeSupport;
	std::vector<wxString> names;
	const uint32_t count = std::min(in.ReadUInt32(), MAX_DIRECTORIES);
	while (names.size() < count) {
		names.push_back(in.ReadString(isUnicode));
	}
	if (!client.ExpectSharedFiles(count)) {
		TellOfUnasked(client, _("User %s (%s) sent unrequested shared dirs."));
		return;
	}
	for (const wxString& name : names) {
		TellUser(client, _("User %s (%s) shares directory %s"), name);
		CMemFile out;
		out.WriteString(name, client.GetInfo().GetEncoding());
		client.SendPacket({out, OP_EDONKEYPROT, OP_ASKSHAREDFILESDIR}, Overhead::Other);
	}
}

void OnAskSharedDeniedAnswer(CUpDownClient& client, CMemFile& /*in*/)
{
	const wxString text = _("User %s (%s) denied access to shared directories/files list");
	client.OwesSharedFiles() ? TellUser(client, text) : TellOfUnasked(client, text);
	client.ForgetSharedFiles();
}

namespace {

/// The files become results of a search.
void ShowFiles(const CUpDownClient& client, CMemFile& in)
{
	client.GetTransfers().servers.searchlist->results.ProcessSharedFileList(
	    in, client.GetECID(), client.GetUserDest());
}

} // namespace

void OnAskSharedFilesAnswer(CUpDownClient& client, CMemFile& in)
{
	if (client.TakeSharedFiles()) {
		ShowFiles(client, in);
	}
}

void OnAskSharedFilesDirAnswer(CUpDownClient& client, CMemFile& in)
{
	const wxString name = in.ReadString(client.GetInfo().unicodeSupport);
	if (!client.TakeSharedFiles()) {
		TellOfUnasked(client, _("User %s (%s) sent unwanted sharedfiles-list"));
		return;
	}
	TellUser(client, _("User %s (%s) sent sharedfiles-list for directory %s"), name);
	ShowFiles(client, in);
	if (!client.OwesSharedFiles()) {
		TellUser(client, _("User %s (%s) finished sending sharedfiles-list"));
	}
}
