/*
 * Loads a file of text into a field of several lines and, on OK, replaces the file with what the
 * field then holds. The constructor must build the controls before it calls Load, which fills the
 * text or, if reading fails, disables both the field and the OK button. OnOK closes the dialog
 * only after the file has been written.
 */
#include "gui/settings/EditServerListDlg.h"

#include <wx/intl.h>
#include <wx/msgdlg.h>
#include <wx/textctrl.h>

#include "gui/layout/Layout.h"
#include "gui/widgets/BindCommand.h"
#include "libs/common/ErrorText.h"
#include "libs/common/Format.h"
#include "libs/platform/File.h"
#include "libs/platform/ReplaceFile.h"

EditServerListDlg::EditServerListDlg(
    wxWindow* parent, const wxString& title, const wxString& caption, const CPath& file)
    : wxDialog(parent, wxID_ANY, title, wxDefaultPosition, wxDefaultSize,
          wxDEFAULT_DIALOG_STYLE | wxRESIZE_BORDER),
      m_file(file)
{
	using namespace layout;
	const auto makeText = [this](wxWindow* window) {
		return m_textctrl =
		           new wxTextCtrl(window, wxID_ANY, "", wxDefaultPosition, wxDefaultSize, wxTE_MULTILINE);
	};
	Fill(this)({
	    Text(caption),
	    Own(makeText).Least(400, 200).Grow(),
	    Buttons({Button(wxID_OK, _("OK")).Default(), Button(wxID_CANCEL, _("Cancel"))}),
	});
	BindCommand(*this, wxEVT_BUTTON, wxID_OK, [this] { OnOK(); });
	Load();
	m_textctrl->SetFocus();
	CentreOnParent();
}

void EditServerListDlg::Load()
{
	std::string content;
	const std::error_code error = platform::ReadWholeFile(m_file.GetNative(), content);
	const wxString text = wxString::FromUTF8(content);
	// A missing file is no error and gives an empty field. FromUTF8 returns an empty string for
	// bytes that aren't valid UTF-8, so an empty text from content that isn't empty means that the
	// file is no text.
	if ((error && error != std::errc::no_such_file_or_directory) || (text.empty() && !content.empty())) {
		// Saving would empty the file.
		FindWindow(wxID_OK)->Disable();
		m_textctrl->Disable();
		m_textctrl->SetValue(CFormat(_("Can't read file '%s': %s")) % m_file.GetPrintable() %
		                     (error ? ErrorText(error) : wxString(_("it is no text"))));
		return;
	}
	m_textctrl->SetValue(text);
}

void EditServerListDlg::OnOK()
{
	const std::string text = m_textctrl->GetValue().utf8_string();
	if (const std::error_code error =
	        platform::ReplaceFile(m_file.GetNative(), text, platform::ACCESS_NORMAL)) {
		wxMessageBox("Can't write to file '" + m_file.GetPrintable() + "': " + ErrorText(error), _("ERROR"),
		    wxOK | wxICON_ERROR, this);
		// The dialog stays open, so that what was typed isn't lost.
		return;
	}
	EndDialog(1);
}
