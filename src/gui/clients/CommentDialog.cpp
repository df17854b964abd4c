/*
 * Lets the user edit the comment and rating of one file and hands both to the mirror's shared
 * files on Apply or Enter. The constructor builds the fields and fills them from its own copy of
 * the file. SetComment sets the length limit to which OnPaste later cuts, and OnApply sends only
 * while there is a connection; otherwise the dialog stays open with what was typed.
 */
#include "gui/clients/CommentDialog.h"

#include <algorithm>

#include <wx/choice.h>
#include <wx/clipbrd.h>
#include <wx/textctrl.h>

#include "data/CodeTexts.h"
#include "gui/clients/HasConnection.h"
#include "gui/layout/Layout.h"
#include "gui/mirror/Mirror.h"
#include "gui/widgets/BindCommand.h"
#include "libs/common/StringFunctions.h"

namespace {

constexpr std::size_t MAX_LENGTH = 50;

std::vector<wxString> GetRatings()
{
	// The place in this list is the rating itself, from 0 to BEST_RATING, so the constructor and
	// OnApply use the selection index as it is.
	std::vector<wxString> ratings;
	for (uint8_t rating = 0; rating <= BEST_RATING; ++rating) {
		ratings.push_back(GetRatingText(rating));
	}
	return ratings;
}

} // namespace

CCommentDialog::CCommentDialog(wxWindow* parent, CMirror& mirror, const CKnownFile& file)
    : wxDialog(parent, wxID_ANY, _("File Comments")), m_mirror(mirror), m_file(file)
{
	using namespace layout;
	Fill(this)({
	    Group(_("Comment/Rate file (Text will be visible to all users)"))({
	        {Field(IDW_COMMENT_TEXT, "", wxTE_PROCESS_ENTER).Grow(), Button(IDW_COMMENT_CLEAR, _("Clear"))},
	        Text(_("For a film you can say its length, its story, language ...\n"
	               "and if it's a fake, you can tell that to other users of Orvex.")),
	    }),
	    Group(_("File Quality"))({
	        Choice(IDW_COMMENT_RATING, GetRatings()),
	        Text(_("Choose the file rating or advice users if the file is invalid ...")),
	    }),
	    Buttons({Button(IDW_COMMENT_APPLY, _("Apply")).Default(), Button(IDW_COMMENT_CANCEL, _("Cancel"))}),
	});
	SetEscapeId(IDW_COMMENT_CANCEL);
	SetComment(file.comment);
	static_cast<wxChoice*>(FindWindow(IDW_COMMENT_RATING))->SetSelection(file.rating);
	BindCommand(*this, wxEVT_BUTTON, IDW_COMMENT_APPLY, [this] { OnApply(); });
	BindCommand(*this, wxEVT_TEXT_ENTER, IDW_COMMENT_TEXT, [this] { OnApply(); });
	FindWindow(IDW_COMMENT_TEXT)->Bind(wxEVT_TEXT_PASTE, &CCommentDialog::OnPaste, this);
	BindCommand(*this, wxEVT_BUTTON, IDW_COMMENT_CLEAR, [this] { SetComment(""); });
	BindCommand(*this, wxEVT_BUTTON, IDW_COMMENT_CANCEL, [this] { EndDialog(wxID_CANCEL); });
	Centre();
}

void CCommentDialog::SetComment(const wxString& comment)
{
	auto& field = *static_cast<wxTextCtrl*>(FindWindow(IDW_COMMENT_TEXT));
	// A comment of 70 characters raises the limit to 70, one of 10 leaves it at 50, and Clear
	// brings it back to 50.
	m_maxLength = std::max(MAX_LENGTH, comment.length()); // it would cut the text that is there
	field.SetMaxLength(m_maxLength);
	field.ChangeValue(comment);
}

/// Of a text that is too long, the toolkit would take nothing, and what is marked would be gone.
void CCommentDialog::OnPaste(wxClipboardTextEvent& event)
{
	auto& field = *static_cast<wxTextCtrl*>(FindWindow(IDW_COMMENT_TEXT));
	wxTextDataObject copied;
	const wxClipboardLocker clipboard;
	if (!clipboard || !wxTheClipboard->GetData(copied)) {
		event.Skip();
		return;
	}
	// WriteText replaces what is marked, so that counts as free room: with a limit of 50 and 45
	// characters, 10 of them marked, 35 stay and 15 may come in. The min keeps the unsigned
	// subtraction from wrapping.
	const std::size_t kept = field.GetValue().length() - field.GetStringSelection().length();
	field.WriteText(OneLine(copied.GetText()).Left(m_maxLength - std::min(kept, m_maxLength)));
}

void CCommentDialog::OnApply()
{
	if (!HasConnection(this, m_mirror)) {
		return;
	}
	m_mirror.sharedfiles.SetCommentAndRating(m_file,
	    static_cast<wxTextCtrl*>(FindWindow(IDW_COMMENT_TEXT))->GetValue(),
	    static_cast<uint8_t>(static_cast<wxChoice*>(FindWindow(IDW_COMMENT_RATING))->GetSelection()));
	EndDialog(wxID_OK);
}
