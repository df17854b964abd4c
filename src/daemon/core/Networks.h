#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <vector>

#include <wx/string.h>

#include "app/LateResults.h"
#include "libs/i2p/I2PAddress.h"

class CPath;
enum class HttpResult : int;
struct Network;
struct Servers;
namespace Kademlia {
class CKademlia;
}

/// Decides when we take part in the networks that find files, and tells the user when that has changed. Main
/// thread only.
class CNetworks {
public:
	/// @param configDir ends with a separator
	/// @param now a clock that never jumps
	CNetworks(Servers& servers, wxString configDir, std::function<std::chrono::milliseconds()> now);

	/// Connects to what the settings name. Call it before the endpoints are opened, so that whatever the user
	/// wants meanwhile counts instead.
	void AutoConnect();
	/// The endpoints are up.
	void OnReady();
	/// They are lost, and will come back.
	void OnLost();
	// What the user wants at once. Each tells him what it has done; nothing when there was nothing to do.
	// Without endpoints he is connected as soon as they are up.
	[[nodiscard]] std::vector<wxString> Connect();
	[[nodiscard]] std::vector<wxString> Disconnect();
	/// Leaves all networks, and tries to get into none.
	void Leave();

	/// Waits for endpoints and the filter if need be.
	void StartKad();
	void StopKad();
	/// Starts Kad, whatever the settings say, with somebody who may be a node: as soon as there are
	/// endpoints.
	void BootstrapKad(const CI2PAddress& contact);
	/// Fetches a list of contacts, and starts Kad with them.
	void UpdateNodesDat(const wxString& url);
	/// The filter is ready, or has changed.
	void OnFilterLoaded();
	/// As often as the core's timer ticks, while the endpoints are up.
	void Process();

	[[nodiscard]] bool IsConnectedED2K() const;
	[[nodiscard]] bool IsConnectedKad() const;
	[[nodiscard]] bool IsConnected() const { return IsConnectedED2K() || IsConnectedKad(); }

	/// Call it when something may have changed: the user hears of each change once.
	void ShowConnectionState();

private:
	[[nodiscard]] uint8_t GetState() const;
	/// Milliseconds since 1970. While Kad runs they never go back.
	[[nodiscard]] std::chrono::milliseconds GetKadTime() const { return m_now() + m_startOfClock; }
	void Start();
	void OnNodesDownloaded(const CPath& download, HttpResult result);

	void ShowServerState() const;

	Servers& m_servers;
	Network& m_network;
	Kademlia::CKademlia& m_kademlia;
	wxString m_configDir;
	std::function<std::chrono::milliseconds()> m_now;
	/// When m_now was 0, to judge by the time at Kad's last start.
	std::chrono::milliseconds m_startOfClock{0};
	/// By m_now: when the endpoints came up.
	std::chrono::milliseconds m_readySince{0};
	bool m_mustStartKad = false; ///< as soon as we are ready
	uint8_t m_shownState = 0;
	CLateResults m_lateResults;
};
