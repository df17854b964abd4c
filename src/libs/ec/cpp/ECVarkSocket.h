#pragma once

#include <wx/socket.h>

#include "libs/ec/cpp/ECSocket.h"

/// Frames over TCP. Delete one that uses events with InternalDestroy.
class CECVarkSocket : public CECSocket, public wxSocketClient {
public:
	explicit CECVarkSocket(bool useEvents);

	bool ConnectSocket(uint32_t ip, uint16_t port, bool wait) override;
	[[nodiscard]] std::size_t InternalLastCount() override { return LastCount(); }
	bool InternalWaitOnConnect(long seconds, long milliseconds) override;
	bool InternalWaitForWrite(long seconds, long milliseconds) override;
	bool InternalWaitForRead(long seconds, long milliseconds) override;
	[[nodiscard]] int InternalGetLastError() override;
	void InternalClose() override { Close(); }
	[[nodiscard]] bool InternalError() override { return LastError() != wxSOCKET_NOERROR; }
	void InternalRead(void* buffer, std::size_t length) override;
	void InternalWrite(const void* buffer, std::size_t length) override;
	[[nodiscard]] bool InternalIsConnected() override { return IsConnected(); }
	void InternalDestroy() override { Destroy(); }
};

/// Brings the events of all these sockets to them.
class CECVarkSocketHandler : public wxEvtHandler {
public:
	/// Created at first use, by the main thread.
	[[nodiscard]] static CECVarkSocketHandler& Get();

private:
	CECVarkSocketHandler();
	void SocketHandler(wxSocketEvent& event);
};
