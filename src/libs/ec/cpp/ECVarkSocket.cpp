#include "libs/ec/cpp/ECVarkSocket.h"

#include "libs/i2p/IPV4Address.h"

namespace {

constexpr int EC_SOCKET_HANDLER = 6643;

} // namespace

CECVarkSocket::CECVarkSocket(bool useEvents)
    : CECSocket(useEvents),
      wxSocketClient(useEvents ? wxSOCKET_NOWAIT : wxSOCKET_WAITALL_WRITE | wxSOCKET_BLOCK)
{
	if (useEvents) {
		SetEventHandler(CECVarkSocketHandler::Get(), EC_SOCKET_HANDLER);
		SetNotify(wxSOCKET_INPUT_FLAG | wxSOCKET_OUTPUT_FLAG | wxSOCKET_CONNECTION_FLAG | wxSOCKET_LOST_FLAG);
		Notify(true);
	}
}

bool CECVarkSocket::ConnectSocket(uint32_t ip, uint16_t port, bool wait)
{
	tarvoIPV4Address address;
	address.Hostname(ip);
	address.Service(port);
	return Connect(address, wait);
}

bool CECVarkSocket::InternalWaitOnConnect(long seconds, long milliseconds)
{
	return WaitOnConnect(seconds, milliseconds);
}

bool CECVarkSocket::InternalWaitForWrite(long seconds, long milliseconds)
{
	return WaitForWrite(seconds, milliseconds);
}

bool CECVarkSocket::InternalWaitForRead(long seconds, long milliseconds)
{
	return WaitForRead(seconds, milliseconds);
}

int CECVarkSocket::InternalGetLastError()
{
	switch (LastError()) {
	case wxSOCKET_NOERROR:
		return 0;
	case wxSOCKET_INVOP:
		return 1;
	case wxSOCKET_IOERR:
		return 2;
	case wxSOCKET_INVADDR:
		return 3;
	case wxSOCKET_INVSOCK:
		return 4;
	case wxSOCKET_NOHOST:
		return 5;
	case wxSOCKET_INVPORT:
		return 6;
	case wxSOCKET_WOULDBLOCK:
		return 7;
	case wxSOCKET_TIMEDOUT:
		return 8;
	case wxSOCKET_MEMERR:
		return 9;
	default:
		return 10;
	}
}

void CECVarkSocket::InternalRead(void* buffer, std::size_t length)
{
	Read(buffer, static_cast<wxUint32>(length));
}

void CECVarkSocket::InternalWrite(const void* buffer, std::size_t length)
{
	Write(buffer, static_cast<wxUint32>(length));
}

CECVarkSocketHandler::CECVarkSocketHandler()
{
	Bind(wxEVT_SOCKET, &CECVarkSocketHandler::SocketHandler, this, EC_SOCKET_HANDLER);
}

CECVarkSocketHandler& CECVarkSocketHandler::Get()
{
	static CECVarkSocketHandler handler;
	return handler;
}

void CECVarkSocketHandler::SocketHandler(wxSocketEvent& event)
{
	auto* socket = dynamic_cast<CECSocket*>(event.GetSocket());
	wxCHECK_RET(socket != nullptr, "Socket event with a NULL socket!");
	switch (event.GetSocketEvent()) {
	case wxSOCKET_INPUT:
		socket->OnInput();
		break;
	case wxSOCKET_OUTPUT:
		socket->OnOutput();
		break;
	case wxSOCKET_CONNECTION:
		socket->OnConnect();
		break;
	case wxSOCKET_LOST:
		socket->OnConnectionLost();
		break;
	default:
		wxFAIL_MSG("Unknown socket event");
		break;
	}
}
