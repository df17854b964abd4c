#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <span>
#include <vector>

#include <wx/string.h>

#include "daemon/transfers/peers/ClientCredits.h"
#include "data/MD4Hash.h"

class CTransfers;
class RSAIdentity;

/// The credits of all peers, kept in "clients.met", and the key by which we prove who we are, in
/// "cryptkey.dat". Main thread only.
class CClientCreditsList {
public:
	explicit CClientCreditsList(CTransfers& transfers);
	~CClientCreditsList();
	CClientCreditsList(const CClientCreditsList&) = delete;
	CClientCreditsList& operator=(const CClientCreditsList&) = delete;

	void LoadList();
	/// Writes the list and returns when it is on the disk: for the end of the program.
	void SaveList();
	/// Makes the key when there is none yet.
	void LoadKeyPair();
	/// Once a second: saves from time to time, in the background.
	void Process(std::chrono::milliseconds now);

	/// The credits of that user hash, new ones for a stranger. They stay where they are while a client has
	/// them.
	[[nodiscard]] CClientCredits& GetCredit(const CMD4Hash& userHash);

	/// We have a key, so that we can prove who we are and examine the proofs of others.
	[[nodiscard]] bool CryptoAvailable() const { return m_identity != nullptr; }
	[[nodiscard]] std::span<const uint8_t> GetPublicKey() const;

private:
	CTransfers& m_transfers;
	std::map<CMD4Hash, std::unique_ptr<CClientCredits>> m_clients;
	std::unique_ptr<RSAIdentity> m_identity;
	std::chrono::milliseconds m_lastSaved{0};
};
