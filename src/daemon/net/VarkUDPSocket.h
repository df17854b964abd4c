#pragma once

#include <chrono>
#include <cstdint>
#include <mutex>
#include <span>
#include <vector>

#include <wx/event.h>
#include <wx/string.h>

#include "daemon/net/PacketSender.h"
#include "daemon/net/ThrottledSocket.h"
#include "libs/i2p/I2PDatagramSocket.h"
#include "libs/i2p/SocketPointer.h"
#include "libs/i2p/WaitingDatagrams.h"

class CI2PSocketEvent;
struct Network;

/// Datagrams under a destination of our own. They wait here until the upload throttler sends them. Main
/// thread, except for SendControlData.
///
/// Sessions at the router come and go; the object, its key and what waits in it stay.
class CVarkUDPSocket : public wxEvtHandler, public ThrottledControlSocket, public CPacketSender {
public:
	/// A datagram that has waited so long is dropped.
	static constexpr std::chrono::milliseconds QUEUE_TIMEOUT = std::chrono::seconds(30);

	/// @param name stands in front of log lines
	CVarkUDPSocket(Network& network, wxString name);
	~CVarkUDPSocket() override;

	/// Asks the router for a session. An empty key brings a new destination.
	void Open(const wxString& privateKey);
	/// A new session under the same destination.
	void Reopen();
	void Close();
	/// Who hears, by a CI2PSocketEvent, that the session is there or lost.
	void SetEventHandler(wxEvtHandler& handler, int id);

	/// True while there is a session. Without one, datagrams are dropped.
	[[nodiscard]] bool Ok() const;
	/// The session that there is or will be; null when closed.
	[[nodiscard]] const wxI2PDatagramSocket* GetSocket() const { return m_socket.get(); }
	/// Our destination, not valid before the first session.
	[[nodiscard]] CI2PAddress GetLocal() const;
	/// The secret behind it.
	[[nodiscard]] const wxString& GetPrivKeyText() const { return m_privKey; }

	/// One whose payload is larger than CPacket::GetMaxUDPDataSize is refused, with a log line.
	void SendPacket(CPacket packet, const CI2PAddress& to, const DatagramKey& key) override;

	SendResult SendControlData(
	    uint32_t maxBytes, uint32_t minFragSize, std::chrono::milliseconds now) override;

protected:
	/// @param datagram two bytes or more, from somebody who is not banned. May be decrypted in place.
	virtual void OnPacketReceived(const CI2PAddress& sender, std::span<uint8_t> datagram) = 0;

	Network& m_network;
	const wxString m_name;

private:
	void OnSocketEvent(CI2PSocketEvent& event);
	void OnReceive();
	/// Hands it on, unless its sender has used up his share.
	void Admit(const CI2PAddress& sender, std::span<uint8_t> datagram);

	wxString m_privKey;
	wxEvtHandler* m_handler = nullptr;
	int m_eventId = wxID_ANY;
	std::vector<uint8_t> m_received;

	std::mutex m_mutex; ///< the throttler's thread uses the two below
	SocketPointer<wxI2PDatagramSocket> m_socket;
	CWaitingDatagrams m_queue;
};
