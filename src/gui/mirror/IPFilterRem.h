#pragma once

#include <wx/string.h>

class CMirror;

/// The daemon's lists of addresses that it doesn't talk to.
class CIPFilterRem {
public:
	explicit CIPFilterRem(CMirror& mirror) : m_mirror(mirror) {}

	/// Has the daemon fetch a list from the web.
	/// @param url may be empty: it takes the one of its settings then
	void Update(const wxString& url);
	/// Has it read its files again.
	void Reload();

private:
	CMirror& m_mirror;
};
