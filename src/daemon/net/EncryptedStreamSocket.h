#pragma once

#include <mutex>
#include <span>
#include <vector>

#include "daemon/net/SendQueue.h"
#include "daemon/net/StreamObfuscation.h"
#include "libs/i2p/I2PSocketClient.h"

struct OwnNode;

/// An I2P stream whose bytes are hidden when both sides can do that.
class CEncryptedStreamSocket : public wxI2PSocketClient, protected CSendQueue::CStream {
public:
	/// Before Connect; without it the stream will be plain.
	/// @param target user hash of the peer, without which a stream to him can't be hidden
	void SetConnectionEncryption(bool enabled, const CMD4Hash& target, bool isServer = false);
	/// True once the handshake has succeeded.
	[[nodiscard]] bool IsStreamObfuscated() const;

protected:
	explicit CEncryptedStreamSocket(const OwnNode& own);

	struct ReadResult {
		std::size_t count = 0; ///< bytes of packets; 0 when no more are there
		StreamError error = ZQS_OK;
	};

	// All these with m_sendMutex.
	[[nodiscard]] ReadResult Read(std::span<uint8_t> room);
	/// The stream can be written: continues a handshake that waits for that.
	void OnSend();
	/// False as long as packets must wait for the handshake.
	[[nodiscard]] bool IsReady() const { return m_handshake.empty() && m_obfuscation.IsReady(); }
	void CryptPrepareSendData(std::vector<uint8_t>& packet) override;
	uint32_t Write(std::span<const uint8_t> bytes) override;

	/// Guards what the sending thread uses too.
	mutable std::mutex m_sendMutex;

private:
	[[nodiscard]] HandshakeSettings GetHandshakeSettings() const;
	void SendNegotiatingData(std::span<const uint8_t> bytes);

	const OwnNode& m_own;
	CStreamObfuscation m_obfuscation;
	std::vector<uint8_t> m_handshake; ///< its bytes that the stream has not taken yet
};
