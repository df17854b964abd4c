/*
 * Runs the exchange in which two peers prove their user hashes to each other. Start sends a
 * challenge, and the peer's key and signature arrive through OnPublicKey and OnSignature, which
 * settle m_state. In the other direction OnRequest notes the peer's challenge and sends our key.
 * Our signature may have to wait for his key or his proof, so each of these three handlers tries
 * SendSignature, which does nothing until all it needs is there.
 */
#include "daemon/transfers/peers/SecureIdentification.h"

#include <cryptopp/cryptlib.h>

#include "daemon/net/Network.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/peers/ClientCreditsList.h"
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

uint32_t DrawChallenge()
{
	uint32_t challenge = 0;
	while (challenge == 0) { // means none
		challenge = GetRandomUint32();
	}
	return challenge;
}

// The type_identity_t keeps the last parameter out of the deduction, so that callers can pass a
// braced list: Message comes from the write function, or is given explicitly.
template <typename Message>
CPacket MakePacket(
    uint8_t opcode, void (*write)(CFileDataIO&, Message), const std::type_identity_t<Message>& message)
{
	CMemFile out;
	write(out, message);
	return {out, OP_PELDAPROT, opcode};
}

/// The best form that the peer takes.
IdentBinding ChooseBinding(uint8_t versions)
{
	// The order matters: a peer that sets both flags gets WholeSigner, and one that sets neither
	// gets Signer.
	if ((versions & TAKES_WHOLE_DESTINATION) != 0) {
		return IdentBinding::WholeSigner;
	}
	return (versions & TAKES_UNBOUND) != 0 ? IdentBinding::None : IdentBinding::Signer;
}

} // namespace

// OnPublicKey stores a key before it is proven, so only m_proof tells whether it counts. It counts
// even when TakeCredits then refuses.
std::vector<uint8_t> CSecureIdentification::GetProvenKey() const
{
	return m_proof ? m_publicKey : std::vector<uint8_t>();
}

void CSecureIdentification::Start()
{
	if (m_state == IdentState::Identified || m_challengeFor != 0) {
		return; // his signature may be on its way: another challenge would make it wrong
	}
	// Also starts anew after Failed or BadGuy, once OnDisconnected has cleared the old challenge.
	m_state = IdentState::Needed;
	m_challengeFor = DrawChallenge();
	m_client.SendPacket(MakePacket(OP_SECIDENTSTATE, WriteIdentRequest,
	                        {.need = IdentNeed::KeyAndSignature, .challenge = m_challengeFor}),
	    Overhead::Other);
}

// The state, the key and the proof outlive the connection, so an identified peer isn't asked
// again.
void CSecureIdentification::OnDisconnected()
{
	m_challengeFor = m_challengeFrom = 0;
	m_need = IdentNeed::Nothing;
}

void CSecureIdentification::Forget()
{
	// With this state IsProofAwaited is false, so a key or signature still on its way for the
	// former hash is dropped.
	m_state = IdentState::NotAvailable;
	m_publicKey.clear();
	m_proof.reset();
}

void CSecureIdentification::OnRequest(const IdentRequest& request)
{
	const CClientCreditsList& credits = *m_client.GetTransfers().clientcredits;
	if (!credits.CryptoAvailable()) {
		return;
	}
	m_need = request.need;
	m_challengeFrom = request.challenge;
	if (m_need == IdentNeed::KeyAndSignature) {
		m_client.SendPacket(MakePacket<std::span<const uint8_t>>(
		                        OP_PUBLICKEY, WritePublicKey, credits.GetIdentity()->GetPublicKey()),
		    Overhead::Other);
		// The key has gone out; only the signature is still owed, and SendSignature acts on no
		// other need.
		m_need = IdentNeed::Signature;
	}
	SendSignature();
}

/// Waits for the peer's key, which it must cover. A signature that says nothing of our destination goes only
/// to somebody who has proven that the key is his: with another one's, he could be us there.
void CSecureIdentification::SendSignature()
{
	// With a peer that sets only TAKES_UNBOUND, the binding is None, so our signature waits until
	// OnSignature has set m_proof.
	const IdentBinding binding = ChooseBinding(m_client.GetInfo().secIdentVer);
	if (m_need != IdentNeed::Signature || m_challengeFrom == 0 || m_publicKey.empty() ||
	    (binding != IdentBinding::WholeSigner && !m_proof)) {
		return;
	}
	const CTransfers& transfers = m_client.GetTransfers();
	// The counterpart of IsGood: there our key and our challenge are covered, here his key and his
	// challenge.
	const std::vector<uint8_t> bytes =
	    GetSignedBytes(m_publicKey, m_challengeFrom, binding, transfers.network.own.streamDest);
	m_client.SendPacket(
	    MakePacket<const IdentSignature&>(OP_SIGNATURE, WriteSignature,
	        {.bytes = transfers.clientcredits->GetIdentity()->Sign(bytes), .binding = binding}),
	    Overhead::Other);
	// One request gets one signature, though three handlers call this.
	m_need = IdentNeed::Nothing;
}

void CSecureIdentification::OnPublicKey(std::vector<uint8_t> key)
{
	// An empty key is refused because an empty m_publicKey means that there is none yet.
	if (!IsProofAwaited() || key.empty() || key.size() > CreditData::MAX_KEY_SIZE) {
		LOG_DEBUG(LogCategory::Client, "Failed to use new received public key");
		return;
	}
	m_publicKey = std::move(key);
	m_proof.reset(); // that was for the key before
	SendSignature();
}

void CSecureIdentification::OnSignature(const IdentSignature& signature)
{
	if (!IsProofAwaited()) {
		LOG_DEBUG(
		    LogCategory::Client, "received a signature that nobody needs - User " + m_client.GetUserName());
		return;
	}
	const bool isGood = IsGood(signature);
	LOG_DEBUG(
	    LogCategory::Client, CFormat(isGood ? "'%s' has passed the secure identification, V2 State: %i"
	                                        : "'%s' has failed the secure identification, V2 State: %i") %
	                             m_client.GetUserName() % static_cast<unsigned>(signature.binding));
	if (!isGood) {
		// This ends IsProofAwaited, so a second signature for the same challenge isn't looked at.
		// The next connection brings a new try.
		m_state = IdentState::Failed;
		return;
	}
	// Set before SendSignature below, which may have waited for just this proof. It goes on for a
	// BadGuy, too.
	m_proof = signature.binding;
	m_state = m_client.TakeCredits() ? IdentState::Identified : IdentState::BadGuy;
	SendSignature();
}

bool CSecureIdentification::IsGood(const IdentSignature& signature) const
try {
	const CTransfers& transfers = m_client.GetTransfers();
	// With the Verifier form he has signed the destination that he reached, which is ours;
	// otherwise his own is passed.
	const CI2PAddress& dest = signature.binding == IdentBinding::Verifier ? transfers.network.own.streamDest
	                                                                      : m_client.GetUserDest();
	return RSAIdentity::Verify(m_publicKey,
	    GetSignedBytes(
	        transfers.clientcredits->GetIdentity()->GetPublicKey(), m_challengeFor, signature.binding, dest),
	    signature.bytes);
} catch (const CryptoPP::Exception& e) { // the key itself makes no sense
	// A signature that comes before any key ends here as well, since an empty key can't be
	// decoded. It counts as failed.
	LOG_DEBUG(LogCategory::Credits, "Error while verifying identity: " + wxString::FromUTF8(e.what()));
	return false;
}

void OnSecIdentState(CUpDownClient& client, CMemFile& in)
{
	if (const std::optional<IdentRequest> request = ReadIdentRequest(in)) {
		client.GetIdentification().OnRequest(*request);
	}
}

void OnPublicKey(CUpDownClient& client, CMemFile& in)
{
	if (std::optional<std::vector<uint8_t>> key = ReadPublicKey(in)) {
		client.GetIdentification().OnPublicKey(std::move(*key));
	}
}

void OnSignature(CUpDownClient& client, CMemFile& in)
{
	if (const std::optional<IdentSignature> signature = ReadSignature(in)) {
		client.GetIdentification().OnSignature(*signature);
	}
}
