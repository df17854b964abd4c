/*
 * Defines the two event types by which sessions and sockets report, and turns error codes into
 * English texts for users and logs. Both text functions are plain lookups without state.
 */
#include "libs/i2p/I2PErrors.h"

#include "libs/i2p/I2PSocketEvent.h"
#include "libs/i2p/SamSession.h"

// Creates the object that the header only declares; it may stand in just one source file, or the
// linker finds it twice.
wxDEFINE_EVENT(wxEVT_I2P_SOCKET, CI2PSocketEvent);
wxDEFINE_EVENT(wxEVT_SAM, wxSamEvent);

wxString GetI2PErrorText(I2PError code)
{
	// Without a default, a compiler that checks switches can point out an enumerator that was
	// forgotten here. A number outside the enum still reaches the last return.
	switch (code) {
	case I2PError::Ok:
		return "Ok";
	case I2PError::CantReachPeer:
		return "Can't reach peer";
	case I2PError::DuplicatedDestination:
		return "Duplicated destination";
	case I2PError::DuplicatedID:
		return "Duplicated ID";
	case I2PError::I2PFailure:
		return "I2P error";
	case I2PError::InvalidKey:
		return "Invalid key";
	case I2PError::KeyNotFound:
		return "Key not found";
	case I2PError::PeerNotFound:
		return "Peer not found";
	case I2PError::Timeout:
		return "Timeout";
	case I2PError::BadStyle:
		return "Bad connection style";
	case I2PError::BadVersion:
		return "Not a SAM port, or bad SAM version";
	case I2PError::CallbacksUnset:
		return "Callbacks unset";
	case I2PError::SocketFailure:
		return "Socket error";
	case I2PError::BadSize:
		return "Data size too big";
	case I2PError::Disconnected:
		return "SAM socket has been disconnected";
	case I2PError::NobodyAnswers:
		return "Nobody answers any more";
	// These share the general text. Fail sets UnknownReply for a good answer at the wrong time, so
	// the user then reads "Unknown error".
	case I2PError::UnknownResult:
	case I2PError::SessionGone:
	case I2PError::UnknownReply:
		break;
	}
	return "Unknown error";
}

wxString GetSocketErrorText(wxSocketError error)
{
	switch (error) {
	case wxSOCKET_NOERROR:
		return "No error happened.";
	case wxSOCKET_INVOP:
		return "Invalid operation.";
	case wxSOCKET_IOERR:
		return "Input/Output error.";
	case wxSOCKET_INVADDR:
		return "Invalid address passed to wxSocket.";
	case wxSOCKET_INVSOCK:
		return "Invalid socket (uninitialized).";
	case wxSOCKET_NOHOST:
		return "No corresponding host.";
	case wxSOCKET_INVPORT:
		return "Invalid port.";
	case wxSOCKET_WOULDBLOCK:
		return "The socket is non-blocking and the operation would block.";
	case wxSOCKET_TIMEDOUT:
		return "The timeout for this operation expired.";
	case wxSOCKET_MEMERR:
		return "Memory exhausted.";
	// The enum belongs to wxWidgets, so values that aren't listed here must get a text too.
	default:
		return "Unknown socket error.";
	}
}
