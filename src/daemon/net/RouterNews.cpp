/*
 * Turns the state of the router connection into log lines for the user. The events either call
 * Tell directly or first work out which reason applies, and m_told holds the latest one, so that
 * events which repeat stay silent. Some reasons also depend on the one before: after a loss, a
 * router that can't be reached is no news. OnReady clears the memory, and a later failure is told
 * afresh.
 */
#include "daemon/net/RouterNews.h"

#include <utility>

#include <wx/intl.h>

#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/i2p/I2PSessionSocket.h"
#include "prefs/Preferences.h"

namespace {

constexpr const char* ROUTER_DOWNLOAD = "https://geti2p.net/";
constexpr const char* ROUTER_CONSOLE = "http://127.0.0.1:7657/configclients";

constexpr int MINUTES_FOR_TUNNELS = 5;

wxString WithAddress(const wxString& text)
{
	// The text has to take the host as %s first and the port as %d second.
	return CFormat(text) % CPreferences::GetI2PServerHost() % CPreferences::I2PSamTcpPort;
}

} // namespace

bool CRouterNews::Tell(Reason reason, const wxString& text)
{
	// Just the latest reason is remembered: one that returns after a different one is told again.
	if (std::exchange(m_told, reason) == reason) {
		return false;
	}
	AddLogLine(text, LOG_CRITICAL);
	return true;
}

void CRouterNews::OnLost()
{
	Tell(Reason::Lost, _("The connection to the I2P router is lost. Orvex reaches nobody until it is back."));
}

/// Until there are tunnels again he hears nothing else: that the router builds some would raise hope.
void CRouterNews::OnIsolation(Time now)
{
	// Sets the start of the wait back by the whole limit. If tunnels are being built a minute
	// later, OnTunnels finds six minutes gone, arrives at the same reason again, and Tell keeps
	// silent.
	m_tunnelsSince = now - MINUTES_FOR_TUNNELS * m_minute;
	Tell(Reason::NoOtherRouters,
	    _("Nobody in the I2P network answers Orvex any more: is this machine online, and its clock right?"));
}

void CRouterNews::OnUnknownHost(const wxString& host)
{
	Tell(Reason::UnknownHost, CFormat(_("There is no machine called '%s': see I2PServerIP in orvex.conf. "
	                                    "Orvex looks for the I2P router there.")) %
	                              host);
}

void CRouterNews::OnFailure(const wxI2PSessionSocket& socket, const wxString& keyName)
{
	const I2PError error = socket.GetErrorCode();
	// The order of these cases matters. A connection that breaks before the greeting means that no
	// bridge is there, while the same error after it means a loss. An I2PFailure before the
	// greeting passes both and ends in the last case, with its error text.
	if (error == I2PError::SocketFailure) {
		OnNoRouter();
	} else if (!socket.HasGreeted() && error != I2PError::I2PFailure) {
		OnNotABridge();
	} else if (error == I2PError::Disconnected) {
		OnLost();
	} else if (error == I2PError::DuplicatedDestination) {
		Tell(
		    Reason::AddressInUse, _("Another program at the I2P router uses the address of this Orvex, or an "
		                            "old session still does. Orvex waits until it is free."));
	} else if (error == I2PError::InvalidKey || error == I2PError::KeyNotFound) {
		Tell(Reason::KeyRefused, CFormat(_("The I2P router refuses Orvex's key. For a new address end Orvex "
		                                   "and delete %s in orvex.conf.")) %
		                             keyName);
	} else {
		Tell(Reason::Other,
		    CFormat(_("The I2P router doesn't let Orvex into the network: %s")) % socket.GetErrorText());
	}
}

void CRouterNews::OnWaiting(const wxI2PSessionSocket& socket, Time start, Time now)
{
	if (socket.IsWaitingForTunnels()) {
		OnTunnels(now);
	} else if (!socket.HasGreeted() && now - start >= m_minute / 4) {
		// A quarter of a minute, 15 seconds with a real one, is granted before silence counts.
		// Whether the socket is connected then tells a mute listener from none at all.
		socket.IsConnected() ? OnSilence() : OnNoRouter();
	}
}

void CRouterNews::OnNoRouter()
{
	// Returns without Tell, so m_told stays Lost and further attempts are silent as well.
	if (m_told == Reason::Lost) {
		return; // it is the same for him
	}
	const bool isNew = Tell(Reason::NoRouter,
	    WithAddress(
	        _("No I2P router answers at %s:%d. Orvex is running, but it reaches nobody until there is "
	          "one.")));
	// The longer advice goes with a line that was really told, or each new attempt would repeat
	// it.
	if (isNew) {
		AddLogLine(CFormat(_("Orvex needs an I2P router, a program of its own. You find one at %s\n"
		                     "If yours runs, its SAM bridge may be off: see %s\n"
		                     "Where Orvex looks for it say I2PServerIP and I2PSamTcpPort in orvex.conf.")) %
		           ROUTER_DOWNLOAD % ROUTER_CONSOLE);
	}
}

void CRouterNews::OnNotABridge()
{
	Tell(Reason::NotABridge,
	    WithAddress(
	        _("What listens at %s:%d is no SAM bridge of an I2P router: see I2PSamTcpPort in orvex.conf.")));
}

void CRouterNews::OnSilence()
{
	if (m_told == Reason::Lost) {
		return; // it still hangs
	}
	Tell(Reason::Silence,
	    WithAddress(
	        _("What listens at %s:%d doesn't answer. If it is the I2P router, it needs a restart; else "
	          "see I2PSamTcpPort in orvex.conf.")));
}

void CRouterNews::OnTunnels(Time now)
{
	// NoOtherRouters counts as waiting too. Otherwise the call after the limit would start the
	// wait anew and go back to the hopeful text.
	const bool hasWaited = m_told == Reason::Tunnels || m_told == Reason::NoOtherRouters;
	if (!hasWaited) {
		m_tunnelsSince = now;
	}
	if (now - m_tunnelsSince >= MINUTES_FOR_TUNNELS * m_minute) {
		Tell(Reason::NoOtherRouters,
		    _("The I2P router finds no other routers: is this machine online, and its clock right?"));
	} else {
		Tell(Reason::Tunnels,
		    _("The I2P router answers. It builds tunnels for Orvex now, which takes a minute or two."));
	}
}

void CRouterNews::OnReady()
{
	// Set directly and not by Tell, so that the line below appears each time, and the next trouble
	// is told even if it is the same as the last.
	m_told = Reason::None;
	AddLogLine(_("Connection to the underlying I2P network successful"), LOG_CRITICAL);
}

void CRouterNews::OnLeft()
{
	m_told = Reason::Left;
	AddLogLine(_("Orvex has left the I2P network."), LOG_CRITICAL);
}

void CRouterNews::OnJoining()
{
	// Silent at the first start, when nobody has left yet.
	if (m_told == Reason::Left) {
		m_told = Reason::None;
		AddLogLine(_("Orvex joins the I2P network again."), LOG_CRITICAL);
	}
}
