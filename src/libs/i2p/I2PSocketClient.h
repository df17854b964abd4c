#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <string>

#include "libs/i2p/I2PSocketBase.h"
#include "libs/i2p/SocketPointer.h"

/// One I2P stream to a peer: ordered, reliable bytes, as over TCP.
///
/// It leaves through the stream session of a wxI2PSocketServer, or is one that such a server accepted. The
/// connection event comes first, then an output event; after them the events tell of the stream's own data.
/// Main thread, except Write, LastCount and LastError; reads and writes of one stream must not overlap.
class wxI2PSocketClient : public wxI2PSocketBase {
public:
	explicit wxI2PSocketClient(wxSocketFlags flags = wxSOCKET_NOWAIT);
	~wxI2PSocketClient() override;

	/// Opens the stream; an empty key means the first session. False without any event when there is no
	/// session that is ready. Without waiting it is always false, and a connection or a lost event follows.
	bool Connect(const CI2PAddress& peer, bool wait = false, const wxString& privateKeyOfSession = {});
	/// Runs events until the attempt is over. True when the stream stands; -1 means the time-out of the
	/// socket.
	bool WaitOnConnect(long seconds = -1, long milliseconds = 0);
	bool Close() override;

	// Both return LastCount.
	uint32_t Read(void* buffer, uint32_t size);
	/// Any thread. Takes fewer bytes, or none with wxSOCKET_WOULDBLOCK, when the stream doesn't keep up. An
	/// output event tells when there is room again.
	uint32_t Write(const void* data, uint32_t size);
	[[nodiscard]] uint32_t LastCount() const { return m_lastCount; }
	/// Main thread only. False when some of what was written still waits for room in the stream.
	[[nodiscard]] bool FlushOutput();

	void SetTimeout(long seconds);
	void SetFlags(wxSocketFlags flags);

	[[nodiscard]] const CI2PAddress& GetPeer() const { return m_peer; }
	bool GetPeer(CI2PAddress& destination) const;

protected:
	void SessionStateChanged() override;
	bool TakeStep() override;
	/// An event of m_socket.
	virtual void ProcessParentSocketEvent(wxSocketEvent& event);

	/// Connects a new m_socket to the router's bridge, with m_sam to ask for a stream of the session with
	/// this key. What comes of it is told to the functions below.
	void StartExchange(const wxString& privateKey);
	virtual void RequestStream();
	/// From here on m_socket carries the stream.
	virtual void OnStreamOpen();
	virtual void OnStreamRefused();

	SocketPointer<wxSocketClient> m_socket;
	CI2PAddress m_peer;

private:
	friend class wxI2PSocketServer;

	/// Continues the stream that a peer opened.
	void Adopt(SocketPointer<wxSocketClient> stream, const CI2PAddress& peer);
	void UseSocket();
	void SetConnected();

	void AnnounceStream(bool isNew);
	void Relay(wxSocketNotify kind);
	uint32_t WriteNow(const void* data, uint32_t size);
	uint32_t WriteLater(const void* data, uint32_t size);
	void WriteOutput();

	long m_timeout = 600; ///< seconds
	bool m_isAnnounced = false;
	std::atomic<uint32_t> m_lastCount = 0;

	std::mutex m_outputLock;
	std::string m_output; ///< written by other threads and not yet given to m_socket
};
