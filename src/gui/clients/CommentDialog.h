#pragma once

#include <wx/dialog.h>

#include "gui/mirror/KnownFile.h"

class CMirror;

enum {
	IDW_COMMENT_TEXT = 10065,
	IDW_COMMENT_CLEAR,
	IDW_COMMENT_RATING,
	IDW_COMMENT_APPLY,
	IDW_COMMENT_CANCEL,
};

/// Where the user says of a file what all others can read.
class CCommentDialog : public wxDialog {
public:
	CCommentDialog(wxWindow* parent, CMirror& mirror, const CKnownFile& file);

private:
	void SetComment(const wxString& comment);
	void OnPaste(wxClipboardTextEvent& event);
	void OnApply();

	CMirror& m_mirror;
	CKnownFile m_file;           ///< as it was: a daemon that has started again gives it another id
	std::size_t m_maxLength = 0; ///< of the comment
};
