/*
 * Gives a test its surroundings: a router inside the program, the event loop, and a listener to
 * socket events. The network has to be created before the sockets, as its constructor writes the
 * router's port into their SAM options. SocketUser counts an event first and then passes it on, so
 * a test can run the loop until a count has changed.
 */
#pragma once

#include <functional>
#include <string>

#include "libs/i2p/I2PDatagramSocket.h"
#include "libs/i2p/I2PSocketEvent.h"
#include "libs/i2p/I2PSocketServer.h"
#include "libs/i2p/KeyRest.h"
#include "router/Router.h"
#include "support/EventLoop.h"

/// A router, and the event loop of the one program that uses it.
struct I2PNetwork {
	explicit I2PNetwork(const RouterFaults& faults = {}, const RouterManners& manners = {})
	    : router(0, manners)
	{
		router.SetFaults(faults);
		// A keyEnd of 200 ms makes a rest of 400 ms, so the rest is the longer one by a wide
		// margin.
		key_rest::SetLength(2 * manners.keyEnd);
		UseRouter(router.GetPort());
	}

	static void UseRouter(uint16_t port)
	{
		wxI2PSocketBase::SetSamOptions(
		    {}, {{"sam.host", "127.0.0.1"}, {"sam.tcp.port", std::to_string(port)}});
	}

	Router router;
	EventLoop loop;
};

/// Listens to sockets and remembers what they told.
class SocketUser : public wxEvtHandler {
public:
	explicit SocketUser(std::function<void(CI2PSocketEvent&)> onEvent = {}) : m_onEvent(std::move(onEvent))
	{
		Bind(wxEVT_I2P_SOCKET, &SocketUser::OnEvent, this);
	}

	void Use(wxI2PSocketBase& socket)
	{
		socket.SetEventHandler(*this);
		socket.SetNotify(
		    wxSOCKET_INPUT_FLAG | wxSOCKET_OUTPUT_FLAG | wxSOCKET_CONNECTION_FLAG | wxSOCKET_LOST_FLAG);
		socket.Notify(true);
	}

	[[nodiscard]] int Count(wxSocketNotify kind) const { return m_counts[kind]; }
	[[nodiscard]] bool IsConnected() const { return Count(wxSOCKET_CONNECTION) > 0; }
	[[nodiscard]] bool IsLost() const { return Count(wxSOCKET_LOST) > 0; }

	std::string lastError; ///< of the last lost socket

private:
	void OnEvent(CI2PSocketEvent& event)
	{
		// The kind is the index, from wxSOCKET_INPUT, 0, to wxSOCKET_LOST, 3, so four counters are
		// enough.
		++m_counts[event.GetSocketEvent()];
		lastError = event.GetErrorText().utf8_string();
		if (m_onEvent) {
			m_onEvent(event);
		}
	}

	std::function<void(CI2PSocketEvent&)> m_onEvent;
	int m_counts[4] = {};
};
