#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "daemon/transfers/messages/SecureIdent.h"
#include "data/TransferStates.h"

class CUpDownClient;

/// A user hash is only a claim. Here a peer proves with a signature who he is, and we prove it to him.
class CSecureIdentification {
public:
	explicit CSecureIdentification(CUpDownClient& client) : m_client(client) {}

	[[nodiscard]] IdentState GetState() const { return m_state; }
	/// The public key that he has proven to own; empty before that.
	[[nodiscard]] std::vector<uint8_t> GetProvenKey() const;
	/// The proof was made at his destination: nobody has passed on another one's.
	[[nodiscard]] bool CoversDestination() const { return m_proof == IdentBinding::WholeSigner; }

	/// He has told what he can do: asks him for a proof, once for each connection, until he has given one.
	void Start();
	/// The connection has gone, and all questions with it.
	void OnDisconnected();
	/// He uses another user hash now, or the real owner has shown up.
	void Forget();
	void OnRequest(const IdentRequest& request);
	void OnPublicKey(std::vector<uint8_t> key);
	void OnSignature(const IdentSignature& signature);

private:
	void SendSignature();
	[[nodiscard]] bool IsProofAwaited() const { return m_state == IdentState::Needed && m_challengeFor != 0; }
	[[nodiscard]] bool IsGood(const IdentSignature& signature) const;

	CUpDownClient& m_client;
	IdentState m_state = IdentState::NotAvailable;
	std::vector<uint8_t> m_publicKey;    ///< that he names; ours covers it
	std::optional<IdentBinding> m_proof; ///< the form of his good signature
	uint32_t m_challengeFor = 0;         ///< that we have sent him; 0 for none
	uint32_t m_challengeFrom = 0;        ///< that he has sent us; 0 for none
	IdentNeed m_need = IdentNeed::Nothing;
};
