#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "daemon/net/StreamError.h"
#include "data/MD4Hash.h"
#include "data/RC4Encrypt.h"

/// What our side brings into a handshake.
struct HandshakeSettings {
	CMD4Hash userHash = {};      ///< ours; a peer who hides his stream has to know it
	uint8_t maxPadding = 0;      ///< random bytes that make the length of our messages unpredictable
	bool isPlainRefused = false; ///< a stream that isn't hidden is of no use
	bool isServerTest = false;   ///< a server wants to know whether we can be called
};

/// Hides the bytes of one stream, so that nobody on their way can tell the protocol. A short handshake gives
/// both sides their keys: towards a peer from his user hash, towards a server by a key agreement.
///
/// Knows no sockets: bytes go in, bytes come out.
class CStreamObfuscation {
public:
	/// @param isSupported otherwise everything is plain
	explicit CStreamObfuscation(bool isSupported);
	~CStreamObfuscation();

	/// Decides, before we connect, whether the stream is hidden. A peer's user hash must be known for that.
	void SetConnectionEncryption(bool enabled, const CMD4Hash& target, bool isServer);
	/// What the side that connects sends first. Nothing for a plain stream, or when it was sent already.
	[[nodiscard]] std::vector<uint8_t> StartNegotiation(const HandshakeSettings& settings);

	struct Received {
		std::size_t payload = 0;     ///< so many bytes of packets now stand, in clear, where the bytes began
		std::vector<uint8_t> answer; ///< to be sent at once
		StreamError error = ZQS_OK;  ///< the stream must end
	};
	/// Opens received bytes in place. They may come in pieces of any size.
	[[nodiscard]] Received Receive(std::span<uint8_t> bytes, const HandshakeSettings& settings);

	/// False while a handshake is under way: no packet may be sent.
	[[nodiscard]] bool IsReady() const { return m_state < ECS_OUTGOING || m_state == ECS_ENCRYPTING; }
	/// Makes a packet ready for the stream. Packets must leave in the order in which they come here.
	void CryptPrepareSendData(std::vector<uint8_t>& packet);
	[[nodiscard]] bool IsStreamObfuscated() const { return m_state == ECS_ENCRYPTING; }

private:
	enum CryptState : uint8_t {
		ECS_PLAIN,
		ECS_UNDECIDED, ///< the first byte decides
		ECS_OUTGOING,
		ECS_OUTGOING_SERVER,
		ECS_NEGOTIATING,
		ECS_ENCRYPTING
	};
	/// What the handshake waits for.
	enum NegotiatingState : uint8_t {
		ONS_ACCEPT_KEYPART,
		ONS_ACCEPT_SYNC,
		ONS_ACCEPT_OPTIONS,
		ONS_ACCEPT_PADDING,
		ONS_CONNECT_SYNC,
		ONS_CONNECT_OPTIONS,
		ONS_CONNECT_PADDING,
		ONS_SERVER_DHVALUE,
		ONS_SERVER_SYNC,
		ONS_SERVER_OPTIONS,
		ONS_SERVER_PADDING
	};
	enum class Side { Requester, Responder };

	void Expect(NegotiatingState step, std::size_t bytes);
	[[nodiscard]] StreamError JudgeFirstByte(std::span<uint8_t>& bytes, const HandshakeSettings& settings);
	/// The bytes that the step waited for are there.
	[[nodiscard]] StreamError Negotiate(
	    std::vector<uint8_t> bytes, const HandshakeSettings& settings, std::vector<uint8_t>& answer);
	void SetKeys(std::span<const uint8_t> secret, std::span<const uint8_t> keyPart, Side ourSide);
	[[nodiscard]] std::vector<uint8_t> MakeServerRequest();
	[[nodiscard]] std::vector<uint8_t> MakeAnswer(uint8_t maxPadding);

	CryptState m_state;
	NegotiatingState m_step{};
	std::size_t m_wanted = 0;             ///< bytes that the step needs
	std::vector<uint8_t> m_received;      ///< those that are there
	CMD4Hash m_target;                    ///< the peer whom we call
	std::vector<uint8_t> m_cryptDHA;      ///< our secret in the key agreement with a server; empty afterwards
	std::vector<uint8_t> m_delayedAnswer; ///< a server gets it together with our first packet
	CRC4EncryptableBuffer m_sendKey;
	CRC4EncryptableBuffer m_receiveKey;
};
