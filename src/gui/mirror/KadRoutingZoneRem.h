#pragma once

#include <functional>
#include <vector>

#include <wx/string.h>

#include "libs/i2p/I2PAddress.h"

class CMirror;
class CPath;

/// The daemon's place in the Kademlia network. Whether it has one tells the connection state.
class CKadRoutingZoneRem {
public:
	using OnNodes = std::function<void(const std::vector<CI2PAddress>& nodes)>;

	explicit CKadRoutingZoneRem(CMirror& mirror) : m_mirror(mirror) {}

	void StartKad();
	void StopKad();
	/// Begins with a node that the user knows.
	/// @param dest its datagram destination
	void BootstrapKad(const CI2PAddress& dest);
	/// Has the daemon fetch a list of nodes and start anew with it. Without an address nothing happens, and
	/// the user is told.
	void UpdateNodesFromURL(const wxString& url);

	/// Asks for the datagram destinations of the nodes that the daemon knows, itself first. None while Kad is
	/// not running.
	void RequestNodes(OnNodes onNodes);
	/// Writes them into a file on this machine, one a line. The user is told when that fails.
	void ExportKadNodes(const CPath& file);

private:
	void RequestText(std::function<void(const wxString& text)> onText);

	CMirror& m_mirror;
};
