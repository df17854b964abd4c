/*
 * Shows one peer in a dialog and keeps it current. The constructor makes the controls, fills them
 * if the peer is found, and then observes the mirror. Each notification that names the peer has
 * him looked up again by his id: if he is there, the fields are written anew, otherwise the dialog
 * closes. The controls must exist before anything is shown, because the texts are put into them by
 * window id.
 */
#include "gui/clients/ClientDetailDialog.h"

#include <algorithm>

#include <wx/textctrl.h>

#include "data/SizeText.h"
#include "gui/clients/SpeedText.h"
#include "gui/layout/Layout.h"
#include "gui/mirror/Mirror.h"
#include "gui/widgets/BindCommand.h"
#include "libs/common/Format.h"

using layout::ShowText;

namespace {

wxString GetObfuscationText(Obfuscation obfuscation)
{
	// The enumeration begins at 1, so a value of 0 falls through to the default.
	switch (obfuscation) {
	case Obfuscation::Active:
		return _("Enabled");
	case Obfuscation::Possible:
		return _("Supported");
	case Obfuscation::NotOfPeer:
		return _("Not supported");
	case Obfuscation::NotOfOurs:
		return _("Disabled");
	default:
		return _("Unknown");
	}
}

} // namespace

CClientDetailDialog::CClientDetailDialog(wxWindow* parent, CMirror& mirror, uint32_t client)
    : wxDialog(parent, IDW_CLIENT_DETAILS_DIALOG, _("Client Details")), m_mirror(mirror), m_client(client)
{
	MakeControls();
	// The peer may have gone already. Then the values keep the "N/A" they were made with, and the
	// destinations stay empty.
	if (const CUpDownClient* shown = mirror.clientlist.Find(client)) {
		ShowClient(*shown);
	}
	// Comes last, so that a notification finds all controls in place.
	mirror.AddObserver(this);
}

void CClientDetailDialog::MakeControls()
{
	using namespace layout;
	const auto value = [](int id) { return Value(id, _("N/A")); };
	// Destinations are read-only text fields and not labels, so that the user can select and copy
	// them even where they are longer than the field.
	const auto destination = [](int id) { return Field(id, "", wxTE_READONLY).Least(80).Grow(); };
	Fill(this)({
	    Group(_("General"))({
	        Lines({
	            {Text(_("Username:")), value(IDW_CLIENT_USERNAME)},
	            {Text(_("Userhash:")), value(IDW_CLIENT_USERHASH)},
	        }),
	        Lines({
	            {Text(_("Client software:")), value(IDW_CLIENT_SOFTWARE), Text(_("Client version:")),
	                value(IDW_CLIENT_VERSION)},
	            {Text(_("TCP dest::")), destination(IDW_CLIENT_TCP_DEST), Text(_("UDP dest:")),
	                destination(IDW_CLIENT_UDP_DEST)},
	            {Text(_("Server IP:")), value(IDW_CLIENT_SERVER_IP), Text(_("Server name:")),
	                value(IDW_CLIENT_SERVER_NAME)},
	            {Text(_("Obfuscation:")), value(IDW_CLIENT_OBFUSCATION), Text(_("Kad:")),
	                value(IDW_CLIENT_KAD)},
	        }),
	    }),
	    Group(_("Transfers to client"))({
	        Side({Text(_("Current request:")), value(IDW_CLIENT_CURRENT_REQUEST).Widen()}),
	        Lines({
	            {Text(_("Average upload rate:")), value(IDW_CLIENT_AVG_UP_RATE),
	                Text(_("Average download rate:")), value(IDW_CLIENT_AVG_DOWN_RATE)},
	            {Text(_("Uploaded (session):")), value(IDW_CLIENT_UP_SESSION),
	                Text(_("Downloaded (session):")), value(IDW_CLIENT_DOWN_SESSION)},
	            {Text(_("Uploaded (total):")), value(IDW_CLIENT_UP_TOTAL), Text(_("Downloaded (total):")),
	                value(IDW_CLIENT_DOWN_TOTAL)},
	        }),
	    }),
	    Group(_("Scores"))({
	        {Text(_("DL/UP modifier:")), value(IDW_CLIENT_SCORE_RATIO), Text(_("Secure ident:")),
	            value(IDW_CLIENT_SECURE_IDENT)},
	        {Text(_("Queue rank:")), value(IDW_CLIENT_QUEUE_RANK), Text(_("Queue score:")),
	            value(IDW_CLIENT_QUEUE_SCORE)},
	    }),
	    Buttons({Button(IDW_CLIENT_DETAILS_CLOSE, _("Close")).Default().First()}),
	});
	// Makes the Escape key press this button, so both ways out run the handler that is bound next.
	SetEscapeId(IDW_CLIENT_DETAILS_CLOSE);
	BindCommand(*this, wxEVT_BUTTON, IDW_CLIENT_DETAILS_CLOSE, [this] { EndDialog(0); });
}

void CClientDetailDialog::ReceiveNotification(
    CObservable<MirrorChanges>* /*subject*/, const MirrorChanges& changes)
{
	// Changes to other peers are passed over. Closing depends on this list too: a peer who is
	// removed must be named in it, or the dialog would stay open with his last values.
	if (std::ranges::find(changes.clients, m_client) == changes.clients.end()) {
		return;
	}
	if (const CUpDownClient* client = m_mirror.clientlist.Find(m_client)) {
		ShowClient(*client);
	} else {
		EndDialog(0);
	}
}

void CClientDetailDialog::ShowClient(const CUpDownClient& client)
{
	ShowIdentity(client);
	ShowTransfers(client);
	if (!GetLayoutAdaptationDone()) { // on a small screen it scrolls
		// New texts may need more room, so the window is fitted to its contents, and given a new
		// least size, after each update.
		GetSizer()->SetSizeHints(this);
	}
}

void CClientDetailDialog::ShowIdentity(const CUpDownClient& client)
{
	// The name decides for the hash as well: as long as it is empty, both are shown as unknown.
	const bool isKnown = !client.userName.empty();
	ShowText(*this, IDW_CLIENT_USERNAME, isKnown ? client.userName : _("Unknown"));
	ShowText(*this, IDW_CLIENT_USERHASH, isKnown ? client.userHash.Encode() : _("Unknown"));
	ShowText(*this, IDW_CLIENT_SOFTWARE,
	    client.GetSoftStr() + (client.osInfo.empty() ? wxString() : " (" + client.osInfo + ")"));
	ShowText(*this, IDW_CLIENT_VERSION, client.versionText);
	const auto showDestination = [this](int id, const CI2PAddress& dest) {
		// The cast relies on MakeControls having made text fields for both ids; FindWindow would
		// return null for an id that has no control.
		auto& field = *static_cast<wxTextCtrl*>(FindWindow(id));
		if (field.GetValue() != dest.GetText()) { // the user may be about to copy it
			// ChangeValue sends no text event, which SetValue would do.
			field.ChangeValue(dest.GetText());
		}
	};
	showDestination(IDW_CLIENT_TCP_DEST, client.userDest);
	showDestination(IDW_CLIENT_UDP_DEST, client.udpDest);
	// A server name is shown only together with a valid address, even if the client has one.
	const bool hasServer = client.serverDest.IsValid();
	ShowText(*this, IDW_CLIENT_SERVER_IP, hasServer ? client.serverDest.GetHashCodeText() : _("Unknown"));
	ShowText(*this, IDW_CLIENT_SERVER_NAME, hasServer ? client.serverName : _("Unknown"));
	ShowText(*this, IDW_CLIENT_OBFUSCATION, GetObfuscationText(client.obfuscation));
}

void CClientDetailDialog::ShowTransfers(const CUpDownClient& client)
{
	// A long file name would otherwise widen the whole dialog, since that is fitted to its texts.
	constexpr std::size_t LONGEST_NAME = 60;
	// This is the file he gets from us, not the one we ask him for. A dash stands for none, or for
	// one that isn't known.
	const CKnownFile* file = m_mirror.knownfiles.Find(client.uploadFile);
	ShowText(*this, IDW_CLIENT_CURRENT_REQUEST,
	    file == nullptr ? wxString("-") : CPath::TruncatePath(CPath(file->name), LONGEST_NAME));
	ShowText(*this, IDW_CLIENT_AVG_UP_RATE, GetSpeedText(client.averageUpSpeed));
	ShowText(*this, IDW_CLIENT_AVG_DOWN_RATE, GetSpeedText(client.averageDownSpeed));
	ShowText(*this, IDW_CLIENT_UP_SESSION, FormatByteCount(client.transferredUp));
	ShowText(*this, IDW_CLIENT_DOWN_SESSION, FormatByteCount(client.transferredDown));
	ShowText(*this, IDW_CLIENT_UP_TOTAL, FormatByteCount(client.uploadedTotal));
	ShowText(*this, IDW_CLIENT_DOWN_TOTAL, FormatByteCount(client.downloadedTotal));
	ShowText(*this, IDW_CLIENT_SCORE_RATIO, CFormat("%.1f") % client.GetScoreRatio());
	ShowText(*this, IDW_CLIENT_SECURE_IDENT, client.GetIdentText());
	// Every state but US_NONE counts, also that of a peer who has a slot or is banned. A rank or
	// score of 0 is then shown as 0, while the dash means that he isn't in the queue at all.
	const bool isQueued = client.uploadState != US_NONE;
	ShowText(*this, IDW_CLIENT_QUEUE_RANK,
	    isQueued ? (CFormat("%u") % client.queueRank).GetString() : wxString("-"));
	ShowText(
	    *this, IDW_CLIENT_QUEUE_SCORE, isQueued ? (CFormat("%u") % client.score).GetString() : wxString("-"));
}
