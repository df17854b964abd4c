#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>

#include "libs/i2p/DatagramSize.h"
#include "libs/i2p/I2PSessionSocket.h"
#include "libs/i2p/SamDatagram.h"

class CDatagramSender;

/// Sends and receives single datagrams under a destination of its own. Each one that arrives brings an input
/// event and waits for one RecvFrom; when nobody reads, the oldest are dropped.
class wxI2PDatagramSocket : public wxI2PSessionSocket {
public:
	/// Starts at once. An empty key asks for a new destination. The options are added to those of all
	/// sessions.
	explicit wxI2PDatagramSocket(
	    const wxString& privateKey, wxSocketFlags flags = wxSOCKET_NOWAIT, const wxString& options = {});
	~wxI2PDatagramSocket() override;
	bool Close() override;

	/// The largest datagram that arrives on the other side.
	[[nodiscard]] static constexpr uint32_t GetMaxDatagramSize() { return MAX_DATAGRAM_SENT; }

	/// Any thread. One that is too large is dropped and counts as sent.
	/// @param isAnswer see OutgoingDatagram
	wxI2PDatagramSocket& SendTo(
	    const CI2PAddress& to, const void* data, uint32_t size, bool isAnswer = false);
	/// LastCount is the size of the datagram, also when the buffer was too small for all of it, and 0 when
	/// there was none.
	wxI2PDatagramSocket& RecvFrom(CI2PAddress& from, void* buffer, uint32_t size);
	/// Of the last SendTo or RecvFrom.
	[[nodiscard]] uint32_t LastCount() const { return m_lastCount; }

protected:
	void SessionStateChanged() override;

private:
	void CreateSession() override;
	void sam_dgramback();
	void StopSending();

	std::deque<SamDatagram> m_received;
	std::atomic<uint32_t> m_lastCount = 0;
	std::mutex m_sendLock;                     ///< guards what follows
	std::unique_ptr<CDatagramSender> m_sender; ///< while there is a session
};
