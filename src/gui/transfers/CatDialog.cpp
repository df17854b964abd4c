/*
 * Edits one download category or makes a new one, depending on whether m_category holds a number.
 * The constructor fills the fields from the category or from fresh defaults. OK goes the other
 * way: it finds the category again, reads the fields, checks them and the connection, then hands
 * the change to the mirror and closes. Number and opening title together identify the category,
 * because the number alone may have shifted. The chosen colour lives in m_colour, and the preview
 * picture is only drawn from it.
 */
#include "gui/transfers/CatDialog.h"

#include <wx/choice.h>
#include <wx/colordlg.h>
#include <wx/dcmemory.h>
#include <wx/msgdlg.h>
#include <wx/statbmp.h>
#include <wx/textctrl.h>

#include "gui/clients/HasConnection.h"
#include "gui/clients/ShowRefusal.h"
#include "gui/layout/Layout.h"
#include "gui/mirror/Mirror.h"
#include "gui/widgets/BindCommand.h"
#include "libs/common/Format.h"
#include "libs/common/RandomPool.h"

namespace {

constexpr int PREVIEW_SIZE = 16;

CCategory MakeNewCategory()
{
	CCategory category;
	category.title = _("New Category");
	category.incomingDir = CPreferences::IncomingDir;
	// The mask keeps the low 24 bits, eight for each colour channel: 0x12ABCDEF becomes 0xABCDEF.
	category.color = GetRandomUint32() & 0xFFFFFF;
	return category;
}

} // namespace

CCatDialog::CCatDialog(wxWindow* parent, CMirror& mirror, std::optional<unsigned> category)
    : wxDialog(wxGetTopLevelParent(parent), wxID_ANY, _("Category")), m_mirror(mirror), m_category(category)
{
	using namespace layout;
	const CCategory shown = category ? mirror.preferences.GetCategory(*category) : MakeNewCategory();
	m_knownTitle = shown.title;
	Fill(this)({
	    {Text(_("Title :")), Field(IDW_CAT_TITLE, shown.title).Grow().First()},
	    {Text(_("Comment :")), Field(IDW_CAT_COMMENT, shown.comment).Grow()},
	    {Text(_("Incoming Dir :")), Field(IDW_CAT_INCOMING, shown.incomingDir.GetRaw()).Grow()},
	    Text(_("(All files in this folder are shared)")),
	    {Text(_("Change priority for new assigned files :")),
	        Choice(IDW_CAT_PRIORITY, {_("Dont change"), _("Low"), _("Normal"), _("High"), _("Auto")})},
	    {Text(_("Select color for this Category (currently selected) :")),
	        Picture(wxBitmapBundle(wxBitmap(PREVIEW_SIZE, PREVIEW_SIZE)), IDW_CAT_COLOUR_PREVIEW),
	        Button(IDW_CAT_COLOUR_SELECT, _("Select"))},
	    Buttons({Button(wxID_OK, _("OK")).Default(), Button(wxID_CANCEL, _("Cancel"))}),
	});
	auto& priority = *static_cast<wxChoice*>(FindWindow(IDW_CAT_PRIORITY));
	// The index in the list is the stored value. One beyond the five entries, such as 7, shows the
	// first entry instead, as SetSelection needs an index that exists.
	priority.SetSelection(shown.priority < priority.GetCount() ? shown.priority : 0);
	m_colour = wxColour(shown.color);
	ShowColour();
	BindCommand(*this, wxEVT_BUTTON, wxID_OK, [this] { OnOk(); });
	BindCommand(*this, wxEVT_BUTTON, IDW_CAT_COLOUR_SELECT, [this] { OnSelectColour(); });
	Centre();
}

void CCatDialog::ShowColour()
{
	wxBitmap preview(PREVIEW_SIZE, PREVIEW_SIZE);
	wxMemoryDC dc(preview);
	dc.SetBrush(m_colour);
	dc.DrawRectangle(0, 0, PREVIEW_SIZE, PREVIEW_SIZE);
	// The bitmap has to leave the DC before a control may use it.
	dc.SelectObject(wxNullBitmap);
	static_cast<wxStaticBitmap*>(FindWindow(IDW_CAT_COLOUR_PREVIEW))->SetBitmap(preview);
}

void CCatDialog::OnSelectColour()
{
	// Cancelling the colour dialog gives an invalid colour, and then the old one stays.
	if (const wxColour colour = wxGetColourFromUser(this, m_colour); colour.IsOk()) {
		m_colour = colour;
		ShowColour();
	}
}

/// Why there can't be such a category; empty when there can.
wxString CCatDialog::FindFault(const CCategory& category) const
{
	if (category.title.empty()) {
		return _("You must specify a name for the category!");
	}
	if (!category.incomingDir.IsOk()) {
		return _("You must specify a path for the category!");
	}
	// 0 stands for a new category, so any namesake is a fault. For category 3, a result of 3 is
	// the category itself and passes, while 5 is another one and is refused.
	const unsigned own = m_category.value_or(0);
	const std::size_t namesake = m_mirror.preferences.FindCategory(own, category.title);
	return namesake == 0 || namesake == own ? wxString() : _("Another category has this name already.");
}

/// Another window may have moved, renamed or removed the category meanwhile. What the user has typed stays.
bool CCatDialog::FindAgain()
{
	if (!m_category) {
		return true;
	}
	// Searches by the title from the opening, not by the one in the field, which the user may have
	// edited. If number 4 has become 3, m_category follows to 3.
	m_category = static_cast<unsigned>(m_mirror.preferences.FindCategory(*m_category, m_knownTitle));
	if (m_category != 0) {
		return true;
	}
	m_category.reset();
	wxMessageBox(
	    CFormat(_("The category '%s' is gone, or has another name now. OK makes a new one.")) % m_knownTitle,
	    _("Info"), wxOK, this);
	return false;
}

void CCatDialog::OnOk()
{
	// Comes first, because FindFault takes m_category for the category's own number and needs the
	// present one.
	if (!FindAgain()) {
		return;
	}
	const auto textOf = [this](int id) { return static_cast<wxTextCtrl*>(FindWindow(id))->GetValue(); };
	CCategory category;
	// The two calls cut blanks at the right and at the left end, so a title of blanks only becomes
	// empty and FindFault refuses it.
	category.title = textOf(IDW_CAT_TITLE).Trim().Trim(false);
	category.incomingDir = CPath(textOf(IDW_CAT_INCOMING));
	category.comment = textOf(IDW_CAT_COMMENT);
	category.color = m_colour.GetRGB();
	category.priority =
	    static_cast<uint8_t>(static_cast<wxChoice*>(FindWindow(IDW_CAT_PRIORITY))->GetSelection());
	if (const wxString fault = FindFault(category); !fault.empty()) {
		wxMessageBox(fault, _("Info"), wxOK, this);
		return;
	}
	if (!HasConnection(this, m_mirror)) {
		return;
	}
	const auto onRefused = ShowRefusalIn(*this);
	if (m_category) {
		m_mirror.preferences.UpdateCategory(*m_category, m_knownTitle, category, onRefused);
	} else {
		m_mirror.preferences.CreateCategory(category, onRefused);
	}
	EndDialog(wxID_OK);
}
