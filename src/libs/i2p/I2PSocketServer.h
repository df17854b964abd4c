#pragma once

#include "libs/common/LoopTimer.h"
#include "libs/i2p/I2PSessionSocket.h"
#include "libs/i2p/I2PSocketClient.h"
#include "libs/i2p/SocketPointer.h"

/// Listens for the streams of peers, and is the way out for our own. The first connection event means that it
/// is ready, each later one that a stream waits for AcceptWith. The next stream is awaited only then.
class wxI2PSocketServer : public wxI2PSessionSocket {
public:
	/// Starts at once. An empty key asks for a new destination. The options are added to those of all
	/// sessions. Error is true at once when another server has this key.
	explicit wxI2PSocketServer(
	    const wxString& privateKey, wxSocketFlags flags = wxSOCKET_NOWAIT, const wxString& options = {});
	~wxI2PSocketServer() override;

	bool Close() override;
	void SetNotify(wxSocketEventFlags kinds) override;
	void Notify(bool on) override;

	/// Gives the waiting stream to a new client socket. False when none waits.
	bool AcceptWith(wxI2PSocketClient& client);
	/// Null when no stream waits.
	[[nodiscard]] SocketPointer<wxI2PSocketClient> Accept();

protected:
	void SessionStateChanged() override;

private:
	class Accepter;

	void CreateSession() override;
	void StartAccepter();
	void OnAccepterEvent(bool hasArrived);
	void AnnounceStream();

	SocketPointer<Accepter> m_accepter;    ///< waits for the next stream, or holds the one that came
	wxEvtHandler* m_announcedTo = nullptr; ///< who knows of the stream that waits
	CLoopTimer m_pause{[this] { StartAccepter(); }};
};
