/*
 * Sends and receives chat messages. One for a peer who isn't connected waits in m_pendingMessage
 * until ConnectionEstablished sends it. A received one is cut to MAX_MESSAGE bytes, and what stays
 * unread tells OnMessage that it was longer.
 */
#include <algorithm>

#include "daemon/transfers/peers/PeerMessages.h"
#include "daemon/transfers/peers/UpDownClient.h"
#include "data/MemFile.h"
#include "data/ProtocolNumbers.h"
#include "libs/common/Exceptions.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"

namespace {

constexpr std::size_t MAX_MESSAGE = 450; ///< bytes

/// As many bytes of UTF-8 as there are, but no part of a character.
std::size_t CutBeforeCharacter(std::span<const uint8_t> text, std::size_t size)
{
	// Bytes of the form 10xxxxxx continue a character. When "a" and a character of two bytes are
	// to be cut at 2, the byte at 2 continues, so only 1 is kept.
	while (size > 0 && size < text.size() && (text[size] & 0xC0) == 0x80) {
		--size;
	}
	return size;
}

} // namespace

void CUpDownClient::SendChatMessage(const wxString& message)
{
	if (message.empty()) {
		return;
	}
	if (!IsConnected()) {
		// Several waiting messages become the lines of one. The state is set before the call,
		// since a failure in there already resets it.
		m_pendingMessage += (m_pendingMessage.empty() ? "" : "\n") + message;
		m_chatState = ChatState::Connecting;
		TryToConnect(true);
		return;
	}
	m_chatState = ChatState::Chatting;
	CMemFile out;
	out.WriteString(message, m_info.GetEncoding());
	SendPacket({out, OP_EDONKEYPROT, OP_MESSAGE}, Overhead::Other);
}

wxString ReadChatMessage(CMemFile& in, bool isUnicode)
{
	const std::size_t length = in.GetAvailable() < 2 ? 0 : in.ReadUInt16();
	// A position of 0 means that there weren't even two bytes for the length.
	if (in.GetPosition() == 0 || static_cast<uint64_t>(in.GetAvailable()) != length) {
		throw CInvalidPacket("invalid message packet");
	}
	const std::size_t size = std::min(length, MAX_MESSAGE);
	return in.ReadStringBody(
	    isUnicode, isUnicode ? CutBeforeCharacter(in.GetData().subspan(in.GetPosition()), size) : size);
}

/// There is nobody yet who would show it.
void OnMessage(CUpDownClient& client, CMemFile& in)
{
	const wxString message = ReadChatMessage(in, client.GetInfo().unicodeSupport);
	if (in.GetAvailable() > 0) {
		LOG_DEBUG(LogCategory::RemoteClientProtocol,
		    CFormat("Message from '%s' (IP:%s) exceeds limit by %u chars, truncated.") %
		        client.GetUserName() % client.GetUserDest().GetHashCodeText() % in.GetAvailable());
	}
	LOG_DEBUG(LogCategory::Client, CFormat("Message from '%s' (IP:%s): %u characters") %
	                                   client.GetUserName() % client.GetUserDest().GetHashCodeText() %
	                                   message.length());
}
