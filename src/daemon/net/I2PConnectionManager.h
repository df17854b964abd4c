#pragma once

#include <chrono>
#include <functional>
#include <set>

#include <wx/event.h>

#include "app/VarkThread.h"
#include "daemon/net/RouterNews.h"
#include "daemon/runtime/Timer.h"
#include "libs/common/LoopTimer.h"
#include "libs/i2p/I2PSocketServer.h"
#include "libs/i2p/SocketPointer.h"

class CI2PSocketEvent;
class CVarkUDPSocket;
struct Network;
struct OwnNode;

/// Where the streams of peers arrive, and how our two places in the I2P network are. The connection manager
/// fills it.
struct I2PEndpoints {
	SocketPointer<wxI2PSocketServer> listensocket; ///< null while closed
	bool m_networkReady = false;                   ///< both are up
	bool m_networkConnecting = false;              ///< they are being opened, or will be again
};

/// Who uses the endpoints once both are up.
struct I2PEndpointUser {
	wxEvtHandler* handler = nullptr; ///< gets their CI2PSocketEvents from then on
	int listenSocketId = wxID_ANY;
	int udpSocketId = wxID_ANY;
	std::function<void()> onReady;
};

/// Opens the two endpoints, and tries again until the I2P router answers. Their private keys are kept in the
/// preferences, so that they come back under the same destinations.
///
/// Once they are up their user hears of a loss and calls Reopen. Main thread.
class I2PConnectionManager : public wxEvtHandler {
public:
	static constexpr std::chrono::milliseconds RETRY_DELAY = std::chrono::seconds(60);

	/// The delay is also the time that an endpoint has to answer.
	I2PConnectionManager(
	    Network& network, I2PEndpointUser user, std::chrono::milliseconds retryDelay = RETRY_DELAY);

	/// Does nothing while the endpoints are up or being opened.
	void Connect();
	/// Closes both.
	void Disconnect();
	/// One of them is lost: opens both anew. At once, unless the router drops them again and again. The user
	/// hears of it once.
	void Reopen(I2PError reason = I2PError::Disconnected);
	/// The program ends: the endpoints stay as they are, and nothing is opened any more.
	void ShutDown();

private:
	enum class Stage { Closed, Waiting, FindingRouter, Opening, Ready, Ended };

	/// Opens the endpoints, once it knows where the router is.
	void Open();
	void OnRouterFound(const wxString& host, const wxString& address);
	/// Both at once: a router may need a minute for the tunnels of each.
	void OpenEndpoints();
	void OpenUDP();
	void OpenTCP();
	/// Closes both and opens them after a pause.
	void OpenLater();
	void LogOnce(const wxString& text);
	[[nodiscard]] std::chrono::milliseconds TakePause();
	void CloseAll();
	void StartTimer() { StartTimer(m_retryDelay); }
	void StartTimer(std::chrono::milliseconds time);
	void StopTimer();

	void OnTimer();
	void OnDatagramSocketEvent(CI2PSocketEvent& event);
	void OnListenSocketEvent(CI2PSocketEvent& event);
	void OnUDPReady();
	void OnUDPLost(const wxString& reason);
	/// The endpoint that isn't up yet, first that for datagrams; null when there is none.
	[[nodiscard]] const wxI2PSessionSocket* GetOpening() const;
	void LookAtOpening();
	void OnTCPReady();
	void OnTCPLost(const wxString& reason);
	void OnConnected();

	OwnNode& m_own;
	I2PEndpoints& m_endpoints;
	CVarkUDPSocket& m_datagrams;
	I2PEndpointUser m_user;
	std::chrono::milliseconds m_retryDelay;
	CTimer m_timer;
	CVarkThread m_lookUp;
	wxString m_routerAddress; ///< never a name: the sockets would wait for name servers
	std::chrono::steady_clock::time_point m_deadline; ///< a tick that comes earlier is one of an older start
	Stage m_stage = Stage::Closed;
	bool m_hasUDP = false; ///< its endpoint is up
	bool m_hasTCP = false;
	CLoopTimer m_nextLook{[this] { LookAtOpening(); }};
	CRouterNews m_news;
	std::set<wxString> m_told; ///< lines since the endpoints were up
	unsigned m_pauses = 0;     ///< since the endpoints were up
	std::chrono::steady_clock::time_point m_readySince;
	unsigned m_earlyLosses = 0; ///< in a row, each before the endpoints were up for the delay
	unsigned m_tunnelWaits = 0; ///< delays that the endpoint has been waiting for its tunnels
};
