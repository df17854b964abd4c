#pragma once

#include <cstddef>
#include <vector>

#include <wx/string.h>

#include "libs/i2p/I2PAddress.h"

/// What remote controls ask of the application, which implements this. Main thread only.
class CRemoteCore {
public:
	struct I2PState {
		bool connecting = false;
		bool ready = false;
		CI2PAddress tcpDest; ///< our own, while the network is ready
		CI2PAddress udpDest;
	};

	virtual ~CRemoteCore() = default;

	[[nodiscard]] virtual bool IsShuttingDown() const = 0;
	/// Ends the main loop after the current event; the orderly shut-down follows.
	virtual void ExitMainLoop() = 0;

	[[nodiscard]] virtual I2PState GetI2PState() const = 0;
	/// These three start the work and return at once.
	virtual void ConnectI2P() = 0;
	virtual void DisconnectI2P() = 0;
	virtual void ReconnectI2P() = 0;

	// The networks in which files are found. Both tell the user what was done; nothing when there was nothing
	// to do.
	/// Those that the user has chosen.
	[[nodiscard]] virtual std::vector<wxString> ConnectNetworks() = 0;
	virtual std::vector<wxString> DisconnectNetworks() = 0;

	/// Starts Kademlia as soon as that is possible.
	virtual void StartKad() = 0;
	virtual void StopKad() = 0;
	/// Asks somebody who may be a node for others, and starts Kademlia for that.
	virtual void BootstrapKad(const CI2PAddress& contact) = 0;
	/// Fetches a list of nodes in the background, and starts Kademlia with it.
	virtual void UpdateNodesDat(const wxString& url) = 0;

	/// Downloads name their categories by these numbers, and those above have moved down.
	virtual void OnCategoryRemoved(uint8_t category) = 0;

	[[nodiscard]] virtual wxString GetLogfileName() const = 0;
	/// The newest whole lines of the log that fit into so many bytes of UTF-8, or the message that says why
	/// there are none. Reads no more of the file than that.
	[[nodiscard]] virtual wxString GetLog(std::size_t maxBytes) const = 0;
	/// Starts an empty log, then calls ExternalConn::ResetLogReaders.
	virtual void ResetLog() = 0;
	/// What servers have told the user.
	[[nodiscard]] virtual wxString GetServerLog() const = 0;
	virtual void ResetServerLog() = 0;
};
