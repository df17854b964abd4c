#pragma once

#include <string>

#include <wx/toplevel.h>

#include "gui/layout/Layout.h"

class CMirror;
struct NetworkDisplay;

enum { IDW_STATUS_POPUP = 10001 };

/// The row at the foot of the main window: the last event, users, rates and networks.
class CStatusRow {
public:
	explicit CStatusRow(const CMirror& mirror) : m_mirror(mirror) {}

	/// For the layout of the window. Nothing else works before the window was filled.
	[[nodiscard]] static layout::CPiece GetPiece();
	/// The window that has it now.
	void SetWindow(wxTopLevelWindow& window);

	/// What has changed since the last call.
	void ShowStatistics();
	void ShowNetworks(const NetworkDisplay& display);
	/// @param text the first line is shown, the whole text when the pointer rests on it
	void ShowEvent(const wxString& text);
	/// @param least what the rest of the window needs. It is never narrower than the row, unless the screen
	/// is.
	void SetLeastSize(const wxSize& least);
	void MakeRoom();

private:
	template <typename Control>
	[[nodiscard]] Control& Get(wxWindowID id) const
	{
		return *static_cast<Control*>(m_window->FindWindow(id));
	}
	/// The line, picture and text that belong together; for the last event the whole row.
	[[nodiscard]] wxSizer& GetPlaceOf(wxWindowID id) const;
	void ShowWholeEvent() const;
	void FitEvent();
	void SetText(wxWindowID id, const wxString& text);
	void SetLeastWidth();
	void HideWhatDoesNotFit(int width);

	const CMirror& m_mirror;
	wxTopLevelWindow* m_window = nullptr;
	wxString m_event; ///< the last one
	std::string m_transferPicture;
	std::string m_networkPicture;
	wxSize m_least;
	bool m_isWindowReady = false;
};
