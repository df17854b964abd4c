#pragma once

#include <chrono>

#include <wx/string.h>

class wxI2PSessionSocket;

/// Tells the user why we are not in the I2P network. He hears of each reason once, in a bold line: the window
/// shows the latest one at its foot. Main thread only.
class CRouterNews {
public:
	using Time = std::chrono::steady_clock::time_point;

	/// @param minute in tests a shorter one
	explicit CRouterNews(std::chrono::milliseconds minute) : m_minute(minute) {}

	/// We were in the network, and are no more.
	void OnLost();
	/// Likewise, but the router answers.
	void OnIsolation(Time now);
	void OnUnknownHost(const wxString& host);
	/// The socket couldn't open our place in the network.
	/// @param keyName the setting that holds its key
	void OnFailure(const wxI2PSessionSocket& socket, const wxString& keyName);
	/// The router hasn't answered yet. Call it now and then.
	/// @param start when it was asked
	void OnWaiting(const wxI2PSessionSocket& socket, Time start, Time now);
	void OnReady();
	/// The user doesn't want to be there any more.
	void OnLeft();
	/// He wants to be there.
	void OnJoining();

private:
	enum class Reason {
		None,
		Left,
		Lost,
		NoRouter,
		UnknownHost,
		NotABridge,
		Silence,
		Tunnels,
		NoOtherRouters,
		AddressInUse,
		KeyRefused,
		Other,
	};

	void OnNoRouter();
	void OnNotABridge();
	void OnSilence();
	void OnTunnels(Time now);
	bool Tell(Reason reason, const wxString& text);

	std::chrono::milliseconds m_minute;
	Reason m_told = Reason::None;
	Time m_tunnelsSince;
};
