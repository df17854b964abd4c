#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <vector>

#include "data/DataToText.h"
#include "data/MD4Hash.h"
#include "libs/i2p/I2PAddress.h"

/// What is stored of a peer with whom we have exchanged data. He goes by his user hash.
struct CreditData {
	static constexpr std::size_t MAX_KEY_SIZE = 80;

	CMD4Hash userHash;
	uint64_t uploaded = 0; ///< bytes to him
	uint64_t downloaded = 0;
	uint32_t lastSeen = 0; ///< seconds since 1970
	uint16_t reserved = 0;
	std::vector<uint8_t> secureIdent; ///< his public key, once he has proven to own it
};

/// What a peer deserves for what he gave us, and whether he is who he says. Whoever uses his user hash shares
/// them, from whatever destination.
class CClientCredits {
public:
	explicit CClientCredits(CreditData data);

	[[nodiscard]] const CreditData& GetData() const { return m_data; }
	[[nodiscard]] uint64_t GetUploadedTotal() const { return m_data.uploaded; }
	[[nodiscard]] uint64_t GetDownloadedTotal() const { return m_data.downloaded; }
	void SetLastSeen(uint32_t now) { m_data.lastSeen = now; }

	/// Somebody who could prove who he is, and hasn't, earns nothing.
	/// @param cryptoAvailable we can examine proofs
	void AddUploaded(uint32_t bytes, const CI2PAddress& dest, bool cryptoAvailable);
	void AddDownloaded(uint32_t bytes, const CI2PAddress& dest, bool cryptoAvailable);
	/// 1 to 10: by how much he gets his turn sooner.
	[[nodiscard]] float GetScoreRatio(const CI2PAddress& dest, bool cryptoAvailable) const;

	// --- Who he is
	/// BadGuy when he has proven it for another destination.
	[[nodiscard]] IdentState GetCurrentIdentState(const CI2PAddress& dest) const;
	[[nodiscard]] const std::vector<uint8_t>& GetPublicKey() const { return m_publicKey; }
	/// False when it can't be one, or when he has another one already.
	bool SetSecureIdent(std::vector<uint8_t> publicKey);
	/// True when he has lost what was earned before anybody could prove to own this user hash.
	bool Verified(const CI2PAddress& dest);
	/// Where he has proven himself; not valid before that.
	[[nodiscard]] const CI2PAddress& GetIdentDest() const { return m_identDest; }
	void SetFailed();
	void SetNotAvailable() { m_identState = IdentState::NotAvailable; }

	// --- Since when he waits for a file. Not even a restart of his program changes it, as long as he proves
	// who he is.
	void SetWaitStartTime(const CI2PAddress& dest, std::chrono::milliseconds now);
	void ClearWaitStartTime() { m_secureWaitTime = m_unsecureWaitTime = std::nullopt; }
	/// Begins to wait now if he didn't yet.
	[[nodiscard]] std::chrono::milliseconds GetSecureWaitStartTime(
	    const CI2PAddress& dest, std::chrono::milliseconds now);

private:
	[[nodiscard]] bool MayEarn(const CI2PAddress& dest, bool cryptoAvailable) const;

	CreditData m_data;
	std::vector<uint8_t> m_publicKey; ///< also before it is proven
	IdentState m_identState;
	CI2PAddress m_identDest;
	CI2PAddress m_waitTimeDest;
	std::optional<std::chrono::milliseconds> m_secureWaitTime;
	std::optional<std::chrono::milliseconds> m_unsecureWaitTime;
};
