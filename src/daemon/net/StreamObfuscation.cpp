#include "daemon/net/StreamObfuscation.h"

#include <algorithm>
#include <array>
#include <utility>

#include <cryptopp/integer.h>
#include <cryptopp/misc.h>
#include <cryptopp/nbtheory.h>

#include "daemon/net/ObfuscationConstants.h"
#include "data/ProtocolNumbers.h"
#include "libs/common/ByteOrder.h"
#include "libs/common/MD5Sum.h"
#include "libs/common/RandomPool.h"

namespace {

constexpr uint8_t OBFUSCATION_METHOD_BASIC = 0; // there is no other
constexpr uint8_t MAX_SERVER_PADDING = 15;
constexpr std::size_t SECRET_SIZE = 16;

constexpr std::size_t KEY_PART_SIZE = 4;
constexpr std::size_t SYNC_SIZE = sizeof(STREAM_SYNC_VALUE);

bool IsPlainProtocol(uint8_t first)
{
	return first == OP_EDONKEYPROT || first == OP_PACKEDPROT || first == OP_PELDAPROT;
}

/// The first byte of a hidden stream.
uint8_t GetSemiRandomNotProtocolMarker()
{
	uint8_t marker = GetRandomUint8();
	while (IsPlainProtocol(marker)) {
		marker = GetRandomUint8();
	}
	return marker;
}

/// The length of the padding, and the padding.
void AppendPadding(std::vector<uint8_t>& message, uint8_t maxLength)
{
	const auto length = static_cast<uint8_t>(GetRandomUint8() % (maxLength + 1));
	message.push_back(length);
	message.resize(message.size() + length);
	FillRandom(std::span(message).last(length));
}

void AppendSync(std::vector<uint8_t>& message)
{
	std::array<uint8_t, SYNC_SIZE> sync{};
	StoreLittleEndian(sync.data(), STREAM_SYNC_VALUE);
	message.insert(message.end(), sync.begin(), sync.end());
}

StreamError CheckSync(std::span<const uint8_t> bytes)
{
	const bool isSame = LoadLittleEndian<uint32_t>(bytes.data()) == STREAM_SYNC_VALUE;
	return isSame ? ZQS_OK : ZQS_ERR_OBFUSCATION;
}

void Wipe(std::vector<uint8_t>& secret)
{
	CryptoPP::SecureWipeArray(secret.data(), secret.size());
	secret.clear();
}

/// A number to the power of our secret, by the rules of the key agreement.
std::array<uint8_t, DH_PRIME.size()> RaiseToSecret(
    const CryptoPP::Integer& base, std::span<const uint8_t> secret)
{
	const CryptoPP::Integer prime(DH_PRIME.data(), DH_PRIME.size());
	const CryptoPP::Integer exponent(secret.data(), secret.size());
	std::array<uint8_t, DH_PRIME.size()> result{};
	a_exp_b_mod_c(base, exponent, prime).Encode(result.data(), result.size());
	return result;
}

} // namespace

CStreamObfuscation::CStreamObfuscation(bool isSupported) : m_state(isSupported ? ECS_UNDECIDED : ECS_PLAIN) {}

CStreamObfuscation::~CStreamObfuscation()
{
	Wipe(m_cryptDHA);
}

void CStreamObfuscation::SetConnectionEncryption(bool enabled, const CMD4Hash& target, bool isServer)
{
	if (m_state != ECS_PLAIN && m_state != ECS_UNDECIDED) {
		return;
	}
	if (enabled && isServer) {
		m_state = ECS_OUTGOING_SERVER;
	} else if (enabled && !target.IsEmpty()) {
		m_state = ECS_OUTGOING;
		m_target = target;
	} else {
		m_state = ECS_PLAIN;
	}
}

std::vector<uint8_t> CStreamObfuscation::StartNegotiation(const HandshakeSettings& settings)
{
	if (m_state == ECS_OUTGOING_SERVER) {
		return MakeServerRequest();
	}
	if (m_state != ECS_OUTGOING) {
		return {};
	}
	std::vector<uint8_t> request(1 + KEY_PART_SIZE);
	request[0] = GetSemiRandomNotProtocolMarker();
	const std::span keyPart = std::span(request).subspan(1);
	FillRandom(keyPart);
	SetKeys({m_target.GetHash(), MD4HASH_LENGTH}, keyPart, Side::Requester);
	AppendSync(request);
	request.push_back(OBFUSCATION_METHOD_BASIC); // all that we support
	request.push_back(OBFUSCATION_METHOD_BASIC); // and what we prefer
	AppendPadding(request, settings.maxPadding);
	m_sendKey.RC4Crypt(std::span(request).subspan(1 + KEY_PART_SIZE));
	Expect(ONS_CONNECT_SYNC, SYNC_SIZE);
	return request;
}

std::vector<uint8_t> CStreamObfuscation::MakeServerRequest()
{
	m_cryptDHA.resize(SECRET_SIZE);
	FillRandom(m_cryptDHA);
	const auto value = RaiseToSecret(CryptoPP::Integer::Two(), m_cryptDHA);
	std::vector<uint8_t> request(1 + value.size());
	request[0] = GetSemiRandomNotProtocolMarker();
	std::ranges::copy(value, request.begin() + 1);
	AppendPadding(request, MAX_SERVER_PADDING);
	Expect(ONS_SERVER_DHVALUE, DH_PRIME.size());
	return request;
}

std::vector<uint8_t> CStreamObfuscation::MakeAnswer(uint8_t maxPadding)
{
	std::vector<uint8_t> answer;
	AppendSync(answer);
	answer.push_back(OBFUSCATION_METHOD_BASIC);
	AppendPadding(answer, maxPadding);
	m_sendKey.RC4Crypt(answer);
	return answer;
}

void CStreamObfuscation::Expect(NegotiatingState step, std::size_t bytes)
{
	m_state = ECS_NEGOTIATING;
	m_step = step;
	m_wanted = bytes;
}

/// Each direction has a key of its own.
void CStreamObfuscation::SetKeys(
    std::span<const uint8_t> secret, std::span<const uint8_t> keyPart, Side ourSide)
{
	const auto makeKey = [&](uint8_t marker) {
		std::vector<uint8_t> material(secret.begin(), secret.end());
		material.push_back(marker);
		material.insert(material.end(), keyPart.begin(), keyPart.end());
		return MD5Sum(material);
	};
	const bool isRequester = ourSide == Side::Requester;
	m_sendKey.SetKey(makeKey(isRequester ? KEY_MARKER_REQUESTER : KEY_MARKER_RESPONDER));
	m_receiveKey.SetKey(makeKey(isRequester ? KEY_MARKER_RESPONDER : KEY_MARKER_REQUESTER));
}

CStreamObfuscation::Received CStreamObfuscation::Receive(
    std::span<uint8_t> bytes, const HandshakeSettings& settings)
{
	Received result;
	std::span<uint8_t> rest = bytes;
	if (!rest.empty() && m_state < ECS_NEGOTIATING) {
		result.error = JudgeFirstByte(rest, settings);
	}
	while (m_state == ECS_NEGOTIATING && result.error == ZQS_OK) {
		const std::size_t taken = std::min(m_wanted - m_received.size(), rest.size());
		m_received.insert(m_received.end(), rest.begin(), rest.begin() + static_cast<std::ptrdiff_t>(taken));
		rest = rest.subspan(taken);
		if (m_received.size() < m_wanted) {
			return result;
		}
		result.error = Negotiate(std::exchange(m_received, {}), settings, result.answer);
	}
	if (result.error == ZQS_OK) {
		if (m_state == ECS_ENCRYPTING) {
			m_receiveKey.RC4Crypt(rest);
		}
		std::copy(rest.begin(), rest.end(), bytes.begin());
		result.payload = rest.size();
	}
	return result;
}

/// Takes the byte away when it belongs to a handshake.
StreamError CStreamObfuscation::JudgeFirstByte(std::span<uint8_t>& bytes, const HandshakeSettings& settings)
{
	if (m_state != ECS_UNDECIDED) {
		m_state = ECS_PLAIN; // whom we call has spoken before us
	} else if (!IsPlainProtocol(bytes.front())) {
		bytes = bytes.subspan(1);
		Expect(ONS_ACCEPT_KEYPART, KEY_PART_SIZE);
	} else {
		m_state = ECS_PLAIN;
		return settings.isPlainRefused && !settings.isServerTest ? ZQS_ERR_PLAIN_REFUSED : ZQS_OK;
	}
	return ZQS_OK;
}

StreamError CStreamObfuscation::Negotiate(
    std::vector<uint8_t> bytes, const HandshakeSettings& settings, std::vector<uint8_t>& answer)
{
	if (m_step != ONS_ACCEPT_KEYPART && m_step != ONS_SERVER_DHVALUE) {
		m_receiveKey.RC4Crypt(bytes);
	}
	switch (m_step) {
	case ONS_ACCEPT_KEYPART:
		SetKeys({settings.userHash.GetHash(), MD4HASH_LENGTH}, bytes, Side::Responder);
		Expect(ONS_ACCEPT_SYNC, SYNC_SIZE);
		return ZQS_OK;
	case ONS_SERVER_DHVALUE:
		SetKeys(
		    RaiseToSecret(CryptoPP::Integer(bytes.data(), bytes.size()), m_cryptDHA), {}, Side::Requester);
		Wipe(m_cryptDHA);
		Expect(ONS_SERVER_SYNC, SYNC_SIZE);
		return ZQS_OK;

	case ONS_ACCEPT_SYNC:
		Expect(ONS_ACCEPT_OPTIONS, 3);
		return CheckSync(bytes);
	case ONS_CONNECT_SYNC:
		Expect(ONS_CONNECT_OPTIONS, 2);
		return CheckSync(bytes);
	case ONS_SERVER_SYNC:
		Expect(ONS_SERVER_OPTIONS, 3);
		return CheckSync(bytes);

	// The last of these bytes is the length of the padding. What the others offer is all the same to us.
	case ONS_ACCEPT_OPTIONS:
		Expect(ONS_ACCEPT_PADDING, bytes.back());
		return ZQS_OK;
	case ONS_CONNECT_OPTIONS:
		Expect(ONS_CONNECT_PADDING, bytes.back());
		return bytes.front() == OBFUSCATION_METHOD_BASIC ? ZQS_OK : ZQS_ERR_OBFUSCATION;
	case ONS_SERVER_OPTIONS:
		Expect(ONS_SERVER_PADDING, bytes.back());
		return ZQS_OK;

	case ONS_ACCEPT_PADDING:
		answer = MakeAnswer(settings.isServerTest ? MAX_SERVER_PADDING : settings.maxPadding);
		break;
	case ONS_SERVER_PADDING:
		m_delayedAnswer = MakeAnswer(MAX_SERVER_PADDING);
		break;
	case ONS_CONNECT_PADDING:
		break;
	}
	m_state = ECS_ENCRYPTING;
	return ZQS_OK;
}

void CStreamObfuscation::CryptPrepareSendData(std::vector<uint8_t>& packet)
{
	if (m_state == ECS_UNDECIDED) {
		m_state = ECS_PLAIN; // whoever speaks first without a handshake decides too
	} else if (m_state == ECS_ENCRYPTING) {
		m_sendKey.RC4Crypt(packet);
		packet.insert(packet.begin(), m_delayedAnswer.begin(), m_delayedAnswer.end());
		m_delayedAnswer.clear();
	}
}
