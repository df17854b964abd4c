// A user hash is only a claim. Here each side proves with a signature that it belongs to it, and examines the
// proof of the other one.

#include <cryptopp/cryptlib.h>

#include "daemon/net/Network.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/peers/ClientCreditsList.h"
#include "daemon/transfers/peers/ClientList.h"
#include "daemon/transfers/peers/FriendList.h"
#include "daemon/transfers/peers/PeerMessages.h"
#include "daemon/transfers/peers/RSAIdentity.h"
#include "daemon/transfers/peers/UpDownClient.h"
#include "daemon/transfers/uploads/UploadSide.h"
#include "data/MemFile.h"
#include "data/ProtocolNumbers.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/RandomPool.h"

namespace {

constexpr uint8_t TAKES_FIRST_VERSION = 1; ///< a bit of PeerInfo::secIdentVer

uint32_t DrawChallenge()
{
	uint32_t challenge = 0;
	while (challenge == 0) { // means none
		challenge = GetRandomUint32();
	}
	return challenge;
}

template <typename Message>
CPacket MakePacket(
    uint8_t opcode, void (*write)(CFileDataIO&, Message), const std::type_identity_t<Message>& message)
{
	CMemFile out;
	write(out, message);
	return {out, OP_PELDAPROT, opcode};
}

} // namespace

IdentState CUpDownClient::GetIdentState() const
{
	return m_credits == nullptr ? IdentState::NotAvailable : m_credits->GetCurrentIdentState(m_userDest);
}

float CUpDownClient::GetScoreRatio() const
{
	return m_credits == nullptr
	           ? 0
	           : m_credits->GetScoreRatio(m_userDest, m_transfers.clientcredits->CryptoAvailable());
}

void CUpDownClient::StartIdentification()
{
	if (!m_hasSaidHello || !m_hasSentInfo || m_info.secIdentVer == 0 || m_credits == nullptr ||
	    !m_transfers.clientcredits->CryptoAvailable() || m_challengeFor != 0) {
		return; // his signature may be on its way: another challenge would make it wrong
	}
	IdentRequest request{.need = IdentNeed::Signature};
	if (m_credits->GetPublicKey().empty()) {
		request.need = IdentNeed::KeyAndSignature;
	} else if (m_lastSignatureDest.IsValid() && m_lastSignatureDest == m_userDest) {
		LOG_DEBUG(LogCategory::Client, "Not sending SecIdentState Packet, because State is Zero");
		return;
	}
	request.challenge = m_challengeFor = DrawChallenge();
	SendPacket(MakePacket(OP_SECIDENTSTATE, WriteIdentRequest, request), Overhead::Other);
}

void CUpDownClient::OnSecIdentState(const IdentRequest& request)
{
	const RSAIdentity* identity = m_transfers.clientcredits->GetIdentity();
	if (m_credits == nullptr || identity == nullptr) {
		return;
	}
	m_identNeed = request.need;
	m_challengeFrom = request.challenge;
	if (m_identNeed == IdentNeed::KeyAndSignature) {
		SendPacket(
		    MakePacket<std::span<const uint8_t>>(OP_PUBLICKEY, WritePublicKey, identity->GetPublicKey()),
		    Overhead::Other);
		m_identNeed = IdentNeed::Signature;
	}
	SendSignature();
}

/// Waits for the peer's key, which it must cover.
void CUpDownClient::SendSignature()
{
	const std::vector<uint8_t>& key = m_credits->GetPublicKey();
	if (m_identNeed != IdentNeed::Signature || key.empty()) {
		return;
	}
	if (m_challengeFrom == 0) {
		LOG_DEBUG(LogCategory::Client,
		    "Want to send signature but challenge value is invalid - User " + GetUserName());
		return;
	}
	if (!m_signatures.Take(m_transfers.Now())) {
		return;
	}
	IdentSignature signature;
	if ((m_info.secIdentVer & TAKES_FIRST_VERSION) == 0) {
		signature.binding = IdentBinding::Signer;
	}
	const uint32_t ownDest = m_transfers.network.own.streamDest.hashCode();
	signature.bytes = m_transfers.clientcredits->GetIdentity()->Sign(
	    GetSignedBytes(key, m_challengeFrom, signature.binding, ownDest));
	SendPacket(MakePacket(OP_SIGNATURE, WriteSignature, signature), Overhead::Other);
	m_identNeed = IdentNeed::Nothing;
}

void CUpDownClient::OnPublicKey(std::vector<uint8_t> key)
{
	m_transfers.clientlist->TrackClient(*this);
	if (m_credits == nullptr || !m_transfers.clientcredits->CryptoAvailable()) {
		return;
	}
	if (m_credits->SetSecureIdent(std::move(key))) {
		SendSignature();
	} else {
		LOG_DEBUG(LogCategory::Client, "Failed to use new received public key");
	}
}

void CUpDownClient::OnSignature(const IdentSignature& signature)
{
	const RSAIdentity* identity = m_transfers.clientcredits->GetIdentity();
	if (m_credits == nullptr || identity == nullptr) {
		return;
	}
	const char* fault = nullptr;
	if (m_lastSignatureDest == m_userDest) {
		fault = "received multiple signatures from one client";
	} else if (m_credits->GetPublicKey().empty()) {
		fault = "received signature for client without public key";
	} else if (m_challengeFor == 0) {
		fault = "received signature for client with invalid challenge value - User ";
	}
	if (fault != nullptr) {
		LOG_DEBUG(LogCategory::Client, fault + GetUserName());
		return;
	}
	m_lastSignatureDest = m_userDest;
	const uint32_t dest = signature.binding == IdentBinding::Verifier
	                          ? m_transfers.network.own.streamDest.hashCode()
	                          : m_userDest.hashCode();
	bool isGood = false;
	try {
		isGood = RSAIdentity::Verify(m_credits->GetPublicKey(),
		    GetSignedBytes(identity->GetPublicKey(), m_challengeFor, signature.binding, dest),
		    signature.bytes);
	} catch (const CryptoPP::Exception& e) { // the key itself makes no sense
		LOG_DEBUG(LogCategory::Credits, "Error while verifying identity: " + wxString::FromUTF8(e.what()));
	}
	LOG_DEBUG(
	    LogCategory::Client, CFormat(isGood ? "'%s' has passed the secure identification, V2 State: %i"
	                                        : "'%s' has failed the secure identification, V2 State: %i") %
	                             GetUserName() % static_cast<unsigned>(signature.binding));
	if (!isGood) {
		m_credits->SetFailed();
		return;
	}
	const CI2PAddress before = m_credits->GetIdentDest();
	if (m_credits->Verified(m_userDest)) {
		LOG_DEBUG(LogCategory::Credits, "Credits deleted due to new SecureIdent");
	}
	m_transfers.clientlist->Reunite(*this, before);
	m_transfers.friendlist->Recognise(*this);
}

void OnSecIdentState(CUpDownClient& client, CMemFile& in)
{
	if (const std::optional<IdentRequest> request = ReadIdentRequest(in)) {
		client.OnSecIdentState(*request);
	}
}

void OnPublicKey(CUpDownClient& client, CMemFile& in)
{
	std::optional<std::vector<uint8_t>> key = ReadPublicKey(in);
	if (key && !client.Upload().IsBanned()) {
		client.OnPublicKey(std::move(*key));
	}
}

void OnSignature(CUpDownClient& client, CMemFile& in)
{
	if (const std::optional<IdentSignature> signature = ReadSignature(in)) {
		client.OnSignature(*signature);
	}
}
