#pragma once

#include <wx/event.h>
#include <wx/socket.h>

class CI2PSocketEvent;
class wxSamEvent;

/// The I2P sockets tell their users what happened.
wxDECLARE_EVENT(wxEVT_I2P_SOCKET, CI2PSocketEvent);
/// A SAM connection tells its owner that its state changed.
wxDECLARE_EVENT(wxEVT_SAM, wxSamEvent);

/// How a step of the transport ended.
enum class I2PError : int {
	Ok = 1,
	CantReachPeer = 2,
	DuplicatedDestination = 3,
	DuplicatedID = 4,
	I2PFailure = 5,
	InvalidKey = 6,
	KeyNotFound = 7,
	PeerNotFound = 8,
	Timeout = 9,
	UnknownResult = 10,
	BadStyle = 11,
	BadVersion = 12,
	CallbacksUnset = 13,
	SocketFailure = 14,
	BadSize = 15,
	SessionGone = 16, ///< the router doesn't know the session that a stream needs
	UnknownReply = 17,
	Disconnected = 18,
	NobodyAnswers = 19, ///< the router does, but not even our own datagrams come back
};

[[nodiscard]] wxString GetI2PErrorText(I2PError code);
[[nodiscard]] wxString GetSocketErrorText(wxSocketError error);
