#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <utility>
#include <vector>

#include "app/VarkThread.h"
#include "daemon/transfers/peers/ClientCredits.h"
#include "data/MD4Hash.h"
#include "libs/common/Path.h"

class CMemFile;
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
	/// At the start, and when the user wants it. Makes the key when there is none yet. Without one nobody
	/// proves anything, and everybody earns credits.
	void LoadKeyPair();
	/// Writes the list and returns when it is on the disk: for the end of the program.
	void SaveList();
	/// Once a second: writes the list from time to time, in the background.
	void Process(std::chrono::milliseconds now);

	/// Credits belong to a user hash together with the key of whoever uses it: anybody can name a hash.
	/// @param key that he has proven to own; empty for somebody who can't prove anything
	[[nodiscard]] std::shared_ptr<CClientCredits> GetCredit(
	    const CMD4Hash& userHash, const std::vector<uint8_t>& key = {});
	[[nodiscard]] std::size_t GetCount() const { return m_clients.size(); }

	/// Null when we have no key.
	[[nodiscard]] const RSAIdentity* GetIdentity() const { return m_identity.get(); }
	/// We have a key, and the user wants it to be used. What has begun before he changed his mind goes on.
	[[nodiscard]] bool CryptoAvailable() const;

private:
	using Owner = std::pair<CMD4Hash, std::vector<uint8_t>>;

	/// As those of all peers.
	void Take(std::vector<CreditData> records);
	[[nodiscard]] std::shared_ptr<const CMemFile> Build() const;
	void Write(const CMemFile& content);

	CTransfers& m_transfers;
	const CPath m_path;
	std::map<Owner, std::shared_ptr<CClientCredits>> m_clients;
	std::unique_ptr<RSAIdentity> m_identity;
	std::chrono::milliseconds m_lastSaved;
	bool m_mustKeepOldFile = false; ///< it could not be read whole. Whoever writes it uses this.
	CVarkThread m_writer;           ///< ends first
};
