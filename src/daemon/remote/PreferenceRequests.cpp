// Requests that read and change settings and download categories.

#include <tuple>

#include <wx/intl.h>

#include "daemon/files/FolderLock.h"
#include "daemon/net/IPFilter.h"
#include "daemon/net/Network.h"
#include "daemon/remote/ECServerSocket.h"
#include "daemon/remote/ExternalConn.h"
#include "daemon/remote/RemoteCore.h"
#include "daemon/remote/Requests.h"
#include "daemon/servers/ServerConnect.h"
#include "daemon/servers/Servers.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/peers/ClientCreditsList.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "prefs/DiskQuestion.h"
#include "prefs/ECCategoryTag.h"
#include "prefs/ECPrefsPacket.h"
#include "prefs/Preferences.h"

namespace {

/// The only tag of the request, which must not have another one.
const CECTag* GetOnlyTag(const CECPacket& request)
{
	// Null stands for no tag as well as for several, so callers need just one test.
	return request.GetChildren().size() == 1 ? &request.GetChildren().front() : nullptr;
}

/// Such a category would not outlast the daemon, and the next one would get its downloads.
bool HasNoTitle(const CECTag& category)
{
	return category.GetTagByNameSafe(EC_TAG_CATEGORY_TITLE).GetStringData().empty();
}

/// The remote control may not know yet that another one has removed a category, and the others have moved.
/// Nothing when it is the one that is meant, or when its title wasn't told.
std::optional<CECPacket> RefuseOtherCategory(
    const CECTag& named, ECTagName titleTag, const CPreferences& preferences)
{
	const CECTag* const title = named.GetTagByName(titleTag);
	const std::size_t index = named.GetInt();
	// Index 0 passes whatever its title. The index is checked before GetCategory uses it, so one
	// past the end is refused if a title came with it. Say a remote control means 2, "Music", but
	// category 1 was removed meanwhile and 2 is now "Films": the titles differ, and nothing is
	// done to "Films".
	if (title == nullptr || index == 0 ||
	    (index < preferences.GetCatCount() &&
	        preferences.GetCategory(index).title == title->GetStringData())) {
		return std::nullopt;
	}
	return TextReply(EC_OP_FAILED,
	    CFormat("The categories have changed: '%s' is gone, or has another place now. Nothing was done.") %
	        title->GetStringData());
}

/// A change holds at once, but a remote control must know when it won't outlast the daemon.
CECPacket DoneReply(bool isSaved)
{
	return isSaved ? CECPacket(EC_OP_NOOP)
	               : TextReply(EC_OP_FAILED,
	                     "The change holds for now, but it could not be saved. Orvex tries again.");
}

/// Tells that a category has another directory than the one asked for.
CECPacket OtherDirectoryReply(const CPreferences& preferences, uint64_t index, const CECTag& asked)
{
	// The path is told only to those who asked for one. Otherwise the tag is there, but empty.
	const bool hasAsked = asked.GetTagByName(EC_TAG_CATEGORY_PATH) != nullptr;
	const wxString directory = hasAsked ? preferences.GetCatPath(index).GetRaw() : wxString();
	CECPacket reply(EC_OP_FAILED);
	reply.AddTag(CECTag(EC_TAG_CATEGORY, index));
	reply.AddTag(CECTag(EC_TAG_CATEGORY_PATH, directory));
	return reply;
}

bool IsUsableForDownloads(const CPath& folder)
{
	// Each step needs the one before: the folder is made if need be, then must be readable and
	// writable, and only then is taken for downloads. A relative path is refused without asking
	// the disk. The lambda has its own copy of the path, so it doesn't depend on the caller's
	// reference.
	return folder.IsAbsolute() && askDisk(folder, [folder] {
		return makeFolder(folder) && folder.IsDir(CPath::readable + CPath::writable) &&
		       TakeDownloadFolder(folder);
	});
}

bool IsThere(const CPath& folder)
{
	// Unlike the folder for downloads, this one isn't made when it is missing.
	return folder.IsAbsolute() && askDisk(folder, [folder] { return folder.DirExists(); });
}

/// New downloads still go to the old folder.
void RefuseTempDir(const CPath& old)
{
	// Has to come before the old path is put back, as it names the refused one from the settings.
	// The two functions below keep the same order.
	AddLogLine(CFormat(_("New downloads can't go to '%s'. They still go to '%s'.")) %
	               CPreferences::TempDir.GetPrintable() % old.GetPrintable(),
	    LOG_CRITICAL);
	CPreferences::TempDir = old;
}

void RefuseSignatureDir(const CPath& old)
{
	AddLogLine(CFormat(_("There is no folder '%s' for the online signature. It stays in '%s'.")) %
	               CPreferences::OSDirectory.GetPrintable() % old.GetPrintable(),
	    LOG_CRITICAL);
	CPreferences::OSDirectory = old;
}

/// With it nobody could log in any more after the next start, not even to take it back.
void RefuseListenAddress(const wxString& old)
{
	AddLogLine(CFormat(_("Remote controls can't connect to '%s', which is no IPv4 address of the daemon's "
	                     "machine.")) %
	               CPreferences::ECAddress,
	    LOG_CRITICAL);
	CPreferences::ECAddress = old;
}

} // namespace

Reply OnGetPreferences(const CECPacket& request, CECServerSocket& connection)
{
	const auto selection = request.AssignIfExist<uint32_t>(EC_TAG_SELECT_PREFS);
	const CPreferences& preferences = connection.GetServices().preferences;
	CEC_Prefs_Packet reply(preferences, selection, request.GetDetailLevel());
	if (connection.WantsNumbers()) {
		reply.AddTag(CECTag(EC_TAG_SETTINGS_NUMBER, preferences.GetSettingsNumber()));
		reply.AddTag(CECTag(EC_TAG_CATEGORIES_NUMBER, preferences.GetCategoriesNumber()));
	}
	return reply;
}

Reply OnSetPreferences(const CECPacket& request, CECServerSocket& connection)
{
	// The settings that decide what the IP filter does, as one value to compare before and after.
	const auto getFilter = [] {
		return std::tuple(
		    CPreferences::FilterLevel, CPreferences::IpFilterClients, CPreferences::IpFilterServers);
	};
	const auto oldFilter = getFilter();
	// These must be copies: Apply overwrites the settings, and the old values are needed to see
	// what has changed and to put back what is refused.
	const CPath oldTempDir = CPreferences::TempDir;
	const CPath oldSignatureDir = CPreferences::OSDirectory;
	const wxString oldListenAddress = CPreferences::ECAddress;
	const wxString oldPassword = CPreferences::ECPassword;
	CPreferences& preferences = connection.GetServices().preferences;
	// All settings are taken over first and checked afterwards. Whatever is refused is put back
	// and saved again, so that the refused value doesn't come back at the next start. The last
	// attempt to save decides the answer.
	bool isSaved = CEC_Prefs_Packet::Apply(request, preferences);
	// Only a new folder is tested. One that was set before stays, even if its disk is away just
	// now, and other settings can still be changed.
	if (CPreferences::TempDir != oldTempDir && !IsUsableForDownloads(CPreferences::TempDir)) {
		RefuseTempDir(oldTempDir);
		isSaved = preferences.Save();
	}
	if (CPreferences::OSDirectory != oldSignatureDir && !IsThere(CPreferences::OSDirectory)) {
		RefuseSignatureDir(oldSignatureDir);
		isSaved = preferences.Save();
	}
	if (CPreferences::ECAddress != oldListenAddress && !ExternalConn::CanListenAt(CPreferences::ECAddress)) {
		RefuseListenAddress(oldListenAddress);
		isSaved = preferences.Save();
	}
	// Loading the filter again is left out when none of its three settings has changed.
	if (getFilter() != oldFilter) {
		connection.GetServices().transfers.network.ipfilter->Reload();
	}
	connection.GetServices().transfers.clientcredits->LoadKeyPair(); // he may want it only now
	if (CPreferences::ECPassword != oldPassword) {
		connection.CloseOthers(); // its user may want to be rid of one of them
	}
	// Holds after each request, not just when the setting was switched off. Switching it on
	// doesn't connect here.
	if (!CPreferences::ConnectToED2K) {
		connection.GetServices().transfers.servers.serverconnect->Disconnect();
	}
	if (!CPreferences::ConnectToKad) {
		connection.GetServices().core.StopKad();
	}
	// Tells only about saving. That a folder or an address was refused stands in the log, and the
	// other settings of the request hold all the same.
	return DoneReply(isSaved);
}

Reply OnCreateCategory(const CECPacket& request, CECServerSocket& connection)
{
	CPreferences& preferences = connection.GetServices().preferences;
	const CECTag* category = GetOnlyTag(request);
	// A request with no category or with several changes nothing, and is not reported as a
	// failure.
	if (category == nullptr) {
		return CECPacket(EC_OP_NOOP);
	}
	if (preferences.GetCatCount() >= CEC_Category_Tag::MAX_CATEGORIES) {
		return TextReply(EC_OP_FAILED, "There are too many categories.");
	}
	if (HasNoTitle(*category)) {
		return TextReply(EC_OP_FAILED, "A category needs a title.");
	}
	if (CEC_Category_Tag::Create(*category, preferences)) {
		return DoneReply(preferences.SaveTheRest());
	}
	// The category exists nevertheless, as the last one: if there were 4, it has index 4, and the
	// count of 5 less 1 finds it.
	return OtherDirectoryReply(preferences, preferences.GetCatCount() - 1, *category);
}

Reply OnUpdateCategory(const CECPacket& request, CECServerSocket& connection)
{
	CPreferences& preferences = connection.GetServices().preferences;
	const CECTag* category = GetOnlyTag(request);
	if (category == nullptr) {
		return CECPacket(EC_OP_NOOP);
	}
	// The title that the remote control knows has a tag of its own here, because
	// EC_TAG_CATEGORY_TITLE carries the one that the category is to have. This has to come before
	// Apply, which would change the wrong category.
	if (std::optional<CECPacket> refusal =
	        RefuseOtherCategory(*category, EC_TAG_CATEGORY_KNOWN_TITLE, preferences)) {
		return refusal;
	}
	// Still needed after the check above, which lets any index pass when no known title was told.
	if (category->GetInt() >= preferences.GetCatCount()) {
		return TextReply(EC_OP_FAILED, "There is no such category.");
	}
	if (HasNoTitle(*category)) {
		return TextReply(EC_OP_FAILED, "A category needs a title.");
	}
	if (CEC_Category_Tag::Apply(*category, preferences)) {
		return DoneReply(preferences.SaveTheRest());
	}
	return OtherDirectoryReply(preferences, category->GetInt(), *category);
}

Reply OnDeleteCategory(const CECPacket& request, CECServerSocket& connection)
{
	CPreferences& preferences = connection.GetServices().preferences;
	const CECTag* category = GetOnlyTag(request);
	if (category != nullptr) {
		// A removal brings no new title, so the ordinary title tag says which category is meant.
		if (std::optional<CECPacket> refusal =
		        RefuseOtherCategory(*category, EC_TAG_CATEGORY_TITLE, preferences)) {
			return refusal;
		}
	}
	// The comparison has to come before the cast: cut to eight bits first, 257 would become 1 and
	// remove a category that nobody named.
	if (category != nullptr && category->GetInt() < preferences.GetCatCount()) {
		const auto index = static_cast<uint8_t>(category->GetInt());
		preferences.RemoveCat(index);
		// The core hears of it after the removal, when the later categories have already moved.
		// For index 0 it isn't told at all.
		if (index != 0) {
			connection.GetServices().core.OnCategoryRemoved(index);
		}
	}
	// Also reached when nothing was removed: an index past the end that comes without a title is
	// no failure here, unlike in OnUpdateCategory.
	return DoneReply(preferences.SaveTheRest());
}
