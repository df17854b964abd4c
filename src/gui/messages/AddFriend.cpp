/*
 * Asks for the destination of a friend, with an optional name and hash, and adds him through the
 * mirror's friend list. OnAdd checks one thing after another, and each failure returns with the
 * dialog still open and the fields as they were. Only a complete success closes it with wxID_OK.
 */
#include "gui/messages/AddFriend.h"

#include <algorithm>

#include <wx/msgdlg.h>
#include <wx/textctrl.h>

#include "gui/clients/Clipboard.h"
#include "gui/clients/HasConnection.h"
#include "gui/layout/Layout.h"
#include "gui/mirror/Mirror.h"
#include "gui/widgets/BindCommand.h"
#include "libs/common/Format.h"
#include "libs/common/StringFunctions.h"

CAddFriend::CAddFriend(wxWindow* parent, CMirror& mirror)
    : wxDialog(parent, wxID_ANY, _("Add a Friend")), m_mirror(mirror)
{
	using namespace layout;
	Fill(this)({
	    Group(_("Required Information"))({
	        {Text(_("I2P Destination :")).Tip(_("Enter the public destination key of the friend to add.")),
	            Field(IDW_FRIEND_DESTINATION)
	                .Grow()
	                .Tip(_("Enter the public TCP destination key of the friend to add."))},
	        {Text(_("Yours, for your friend :")),
	            Button(IDW_FRIEND_COPY_OWN, _("Copy"))
	                .Tip(_("He needs this destination to add you. The one of the Kad page is another one."))},
	    }),
	    Group(_("Additional Information"))({
	        {Text(_("Username :")), Field(IDW_FRIEND_NAME).Least(250).Grow()},
	        {Text(_("Userhash :")), Field(IDW_FRIEND_HASH).Least(250).Grow()},
	    }),
	    Buttons({Button(IDW_FRIEND_COMMIT, _("Add")).Default(), Button(IDW_FRIEND_CANCEL, _("Cancel"))}),
	});
	// This button has an id of its own, so wx must be told that it is the one that cancels. It
	// then closes the dialog for the button and for Esc, which is why no command is bound to it.
	SetEscapeId(IDW_FRIEND_CANCEL);
	BindCommand(*this, wxEVT_BUTTON, IDW_FRIEND_COMMIT, [this] { OnAdd(); });
	const CI2PAddress& own = mirror.serverconnect.GetState().tcpDest;
	FindWindow(IDW_FRIEND_COPY_OWN)->Enable(own.IsValid());
	// The lambda holds a copy of the address, so the button doesn't depend on the connection state
	// that the reference points into.
	BindCommand(*this, wxEVT_BUTTON, IDW_FRIEND_COPY_OWN, [own] { CopyTextToClipboard(own.GetText()); });
	FindWindow(IDW_FRIEND_DESTINATION)->SetFocus();
	Centre();
}

void CAddFriend::OnAdd()
{
	const CI2PAddress dest =
	    CI2PAddress::FromDestinationText(JoinLines(GetText(IDW_FRIEND_DESTINATION)).utf8_string());
	if (!dest.IsValid()) {
		Refuse(_("You have to enter a valid Destination!"));
		return;
	}
	const ConnectionState& own = m_mirror.serverconnect.GetState();
	// There are two own destinations, and neither can be a friend.
	if (dest == own.tcpDest || dest == own.udpDest) {
		Refuse(_("This destination is your own. You need that of your friend."));
		return;
	}
	const auto friends = m_mirror.friendlist.GetAll();
	const auto known = std::ranges::find(friends, dest, &CFriend::dest);
	if (known != friends.end()) {
		Refuse(CFormat(_("This destination is in your list already: it is that of %s.")) %
		       Shorten(OneLine((*known).name)));
		return;
	}
	const wxString hashText = GetText(IDW_FRIEND_HASH);
	CMD4Hash hash;
	// The hash may be missing: then nothing is decoded and the friend gets the default one.
	if (!hashText.empty() && !hash.Decode(hashText)) {
		Refuse(_("The specified userhash is not valid!"));
		return;
	}
	if (!HasConnection(this, m_mirror)) {
		return;
	}
	const wxString name = GetText(IDW_FRIEND_NAME);
	// Without a name the friend is listed under the short text made from his destination.
	m_mirror.friendlist.AddFriend(hash, dest, name.empty() ? dest.GetHashCodeText() : name);
	EndDialog(wxID_OK);
}

wxString CAddFriend::GetText(int field) const
{
	// The id must be that of a text field, as the cast isn't checked. Trimming changes only the
	// returned copy.
	return static_cast<wxTextCtrl*>(FindWindow(field))->GetValue().Trim(false).Trim();
}

void CAddFriend::Refuse(const wxString& reason)
{
	wxMessageBox(reason, _("Information"), wxOK | wxICON_INFORMATION, this);
}
