#pragma once

#include <cstdint>
#include <functional>

#include <wx/dialog.h>

class wxGauge;
class wxStaticText;

/// Shows how far a download from the web is, with a button to cancel it. Nothing opens it: the daemon
/// downloads.
class CHTTPDownloadDialog : public wxDialog {
public:
	CHTTPDownloadDialog(wxWindow* parent, std::function<void()> onCancel);

	/// @param total bytes; 0: unknown
	void UpdateGauge(uint64_t total, uint64_t received);

private:
	wxGauge* m_progressbar;
	wxStaticText* m_size;
};
