#pragma once

#include <wx/event.h>

/// The result of a worker on its way to the main thread. What the fields mean depends on the event type.
class CVarkInternalEvent : public wxEvent {
public:
	explicit CVarkInternalEvent(wxEventType type) : wxEvent(wxID_ANY, type) {}
	[[nodiscard]] wxEvent* Clone() const override { return new CVarkInternalEvent(*this); }

	void* m_data = nullptr; ///< who asked; may be gone meanwhile
	int m_number = 0;
	int m_extra = 0;
	wxString m_text;
};

/// m_number is an HttpResult, m_extra an HttpDownloadKind.
wxDECLARE_EVENT(EVT_HTTP_DOWNLOAD_FINISHED, CVarkInternalEvent);
// m_text is the destination that a name stands for, empty when the router doesn't know it.
wxDECLARE_EVENT(EVT_UDP_NAME_RESOLVED, CVarkInternalEvent);
wxDECLARE_EVENT(EVT_SOURCE_NAME_RESOLVED, CVarkInternalEvent);
wxDECLARE_EVENT(EVT_SERVER_NAME_RESOLVED, CVarkInternalEvent);
