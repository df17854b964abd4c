/*
 * Turns a command packet into a short text for the user: the opcode gives the words, and the
 * packet's own tags give the object. Both are looked up when the text is made, so a file is named
 * as the mirror knows it at that moment.
 */
#include "gui/mirror/CommandText.h"

#include <algorithm>
#include <map>

#include <wx/intl.h>

#include "gui/mirror/KnownFilesRem.h"
#include "libs/ec/cpp/ECPacket.h"

namespace {

// wxTRANSLATE only marks the texts for the catalogue and leaves them in English. This map is built
// before main() runs, when no language is set yet, so the translation has to wait until
// DescribeCommand() looks a name up.
const std::map<uint8_t, const char*> NAMES{
    {EC_OP_ADD_LINK, wxTRANSLATE("Add link")},
    {EC_OP_CLEAR_COMPLETED, wxTRANSLATE("Clear completed")},
    {EC_OP_CONNECT, wxTRANSLATE("Connect")},
    {EC_OP_CREATE_CATEGORY, wxTRANSLATE("Add category")},
    {EC_OP_DELETE_CATEGORY, wxTRANSLATE("Remove category")},
    {EC_OP_DOWNLOAD_SEARCH_RESULT, wxTRANSLATE("Download")},
    {EC_OP_FRIEND, wxTRANSLATE("Friends")},
    {EC_OP_I2P_CONNECT, wxTRANSLATE("Connect")},
    {EC_OP_I2P_DISCONNECT, wxTRANSLATE("Disconnect")},
    {EC_OP_I2P_RECONNECT, wxTRANSLATE("Connect")},
    {EC_OP_IPFILTER_RELOAD, wxTRANSLATE("IP-Filter")},
    {EC_OP_IPFILTER_UPDATE, wxTRANSLATE("IP-Filter")},
    {EC_OP_KAD_BOOTSTRAP_FROM_DEST, wxTRANSLATE("Kad network")},
    {EC_OP_KAD_START, wxTRANSLATE("Connect")},
    {EC_OP_KAD_STOP, wxTRANSLATE("Disconnect")},
    {EC_OP_KAD_UPDATE_FROM_URL, wxTRANSLATE("Kad network")},
    {EC_OP_PARTFILE_DELETE, wxTRANSLATE("Cancel")},
    {EC_OP_PARTFILE_PAUSE, wxTRANSLATE("Pause")},
    {EC_OP_PARTFILE_RESUME, wxTRANSLATE("Resume")},
    {EC_OP_PARTFILE_SET_CAT, wxTRANSLATE("Assign to category")},
    {EC_OP_PARTFILE_SET_PRIO, wxTRANSLATE("Priority")},
    {EC_OP_PARTFILE_STOP, wxTRANSLATE("Stop")},
    {EC_OP_PARTFILE_SWAP_A4AF_AWAY, wxTRANSLATE("Swap every A4AF to any other file now")},
    {EC_OP_PARTFILE_SWAP_A4AF_HERE, wxTRANSLATE("Swap every A4AF to this file now")},
    {EC_OP_PARTFILE_TOGGLE_A4AF_AUTO, wxTRANSLATE("Swap every A4AF to this file (Auto)")},
    {EC_OP_RELOAD_SHARED_FILES, wxTRANSLATE("Reload your shared files")},
    {EC_OP_RENAME_FILE, wxTRANSLATE("Rename")},
    {EC_OP_RESET_LOG, wxTRANSLATE("Reset")},
    {EC_OP_SEARCH_STOP, wxTRANSLATE("Stop")},
    {EC_OP_SERVER_ADD, wxTRANSLATE("Add server")},
    {EC_OP_SERVER_CONNECT, wxTRANSLATE("Connect")},
    {EC_OP_SERVER_DISCONNECT, wxTRANSLATE("Disconnect")},
    {EC_OP_SERVER_REMOVE, wxTRANSLATE("Remove server")},
    {EC_OP_SERVER_SET_STATIC_PRIO, wxTRANSLATE("Priority")},
    {EC_OP_SERVER_UPDATE_FROM_URL, wxTRANSLATE("Servers")},
    {EC_OP_SET_PREFERENCES, wxTRANSLATE("Preferences")},
    {EC_OP_SHARED_SET_COMMENT_RATING, wxTRANSLATE("Edit Comment/Rating")},
    {EC_OP_SHARED_SET_PRIO, wxTRANSLATE("Priority")},
    {EC_OP_SWAP_CLIENT_TO_FILE, wxTRANSLATE("Swap to this file")},
    {EC_OP_UPDATE_CATEGORY, wxTRANSLATE("Edit category")},
};

/// The name of a file, a link, a title or an address; empty when there is none.
wxString FindObject(const CECPacket& command, const CKnownFilesRem& files)
{
	// The first child that fits decides, and only a category is searched for tags below it. For
	// EC_OP_SWAP_CLIENT_TO_FILE the client's number fits nothing and is passed over, then the hash
	// leads to the file. A friend command has its data below an empty tag, so it yields no object.
	for (const CECTag& tag : command.GetChildren()) {
		if (tag.GetType() == EC_TAGTYPE_STRING) {
			return tag.GetStringData();
		}
		if (tag.GetTagName() == EC_TAG_CATEGORY) {
			return tag.GetTagByNameSafe(EC_TAG_CATEGORY_TITLE).GetStringData();
		}
		if (tag.GetType() == EC_TAGTYPE_HASH16) {
			// Kept in a variable because the iterator is compared with its end and read
			// afterwards. A hash that isn't among the known files ends the search with an empty
			// name.
			const auto all = files.GetAll();
			const auto file = std::ranges::find(all, tag.GetMD4Data(), &CKnownFile::hash);
			return file == all.end() ? wxString() : (*file).name;
		}
	}
	return {};
}

} // namespace

wxString DescribeCommand(const CECPacket& command, const CKnownFilesRem& files)
{
	// EC_OP_PARTFILE_PAUSE with the hash of a file named "a.iso" becomes "Pause: a.iso" in
	// English, and just "Pause" when the file is unknown. An opcode that isn't in the map gets the
	// general words.
	const auto name = NAMES.find(command.GetOpCode());
	const wxString text = name == NAMES.end() ? _("A command") : wxGetTranslation(name->second);
	const wxString object = FindObject(command, files);
	return object.empty() ? text : text + ": " + object;
}
