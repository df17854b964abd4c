#pragma once

#include <wx/string.h>

#include "kademlia/utils/UInt128.h"
#include "libs/common/Path.h"

namespace Kademlia {

/// Keeps our id, which others know us by: it stays the same over all starts.
class CPrefs {
public:
	/// Reads the id. When there is none, a new one is drawn and saved.
	/// @param configDir ends with a separator
	explicit CPrefs(const wxString& configDir);

	[[nodiscard]] const CUInt128& GetClientID() const { return m_clientID; }

private:
	void ReadFile();
	void WriteFile() const;

	CPath m_filename;
	CUInt128 m_clientID;
};

} // namespace Kademlia
