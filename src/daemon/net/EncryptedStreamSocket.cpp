#include "daemon/net/EncryptedStreamSocket.h"

#include <algorithm>

#include "daemon/net/OwnNode.h"
#include "prefs/Obfuscation.h"

CEncryptedStreamSocket::CEncryptedStreamSocket(const OwnNode& own)
    : m_own(own), m_obfuscation(CPreferences::IsClientCryptLayerSupported)
{
}

void CEncryptedStreamSocket::SetConnectionEncryption(bool enabled, const CMD4Hash& target, bool isServer)
{
	// The public methods lock for themselves. The protected ones expect the caller to hold the
	// mutex, which isn't recursive, so he must not call this one meanwhile.
	const std::scoped_lock lock(m_sendMutex);
	m_obfuscation.SetConnectionEncryption(enabled, target, isServer);
}

bool CEncryptedStreamSocket::IsStreamObfuscated() const
{
	const std::scoped_lock lock(m_sendMutex);
	return m_obfuscation.IsStreamObfuscated();
}

HandshakeSettings CEncryptedStreamSocket::GetHandshakeSettings() const
{
	return {.userHash = m_own.userHash,
	    .maxPadding = CPreferences::MaxPadding,
	    .isPlainRefused = GetOwnObfuscation().isRequired,
	    .isServerTest = std::ranges::find(m_own.serversTestingUs, GetPeer()) != m_own.serversTestingUs.end()};
}

CEncryptedStreamSocket::ReadResult CEncryptedStreamSocket::Read(std::span<uint8_t> room)
{
	const HandshakeSettings settings = GetHandshakeSettings();
	// A read may bring nothing but handshake bytes. Then it goes on, as a count of 0 would tell
	// the caller that no more is there.
	while (const uint32_t count = wxI2PSocketClient::Read(room.data(), static_cast<uint32_t>(room.size()))) {
		const CStreamObfuscation::Received received = m_obfuscation.Receive(room.first(count), settings);
		SendNegotiatingData(received.answer);
		if (received.payload > 0 || received.error != ZQS_OK) {
			return {.count = received.payload, .error = received.error};
		}
	}
	return {};
}

void CEncryptedStreamSocket::OnSend()
{
	SendNegotiatingData(m_obfuscation.StartNegotiation(GetHandshakeSettings()));
}

void CEncryptedStreamSocket::SendNegotiatingData(std::span<const uint8_t> bytes)
{
	m_handshake.insert(m_handshake.end(), bytes.begin(), bytes.end());
	if (!m_handshake.empty()) {
		// The stream may take only some: of 100 bytes with 60 taken, 40 stay in front of whatever
		// is added later.
		m_handshake.erase(m_handshake.begin(), m_handshake.begin() + Write(m_handshake));
	}
}

void CEncryptedStreamSocket::CryptPrepareSendData(std::vector<uint8_t>& packet)
{
	m_obfuscation.CryptPrepareSendData(packet);
}

uint32_t CEncryptedStreamSocket::Write(std::span<const uint8_t> bytes)
{
	return wxI2PSocketClient::Write(bytes.data(), static_cast<uint32_t>(bytes.size()));
}
