#pragma once

#include <functional>

#include <wx/string.h>

class CI2PAddress;

/// Asks the I2P router, and nobody else, for the destination that a name stands for. Main thread only.
class CAsyncDNS {
public:
	CAsyncDNS() = delete;

	/// @param onEnd runs on the main thread, in every case; its destination is not valid when there is no
	/// answer
	static void LookUp(const wxString& name, const std::function<void(const CI2PAddress&)>& onEnd);
	/// Ends all look-ups and waits for them.
	static void StopAll();
};
