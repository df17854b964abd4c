#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "data/MD4Hash.h"
#include "libs/i2p/I2PAddress.h"

/// What is stored of a peer with whom we have exchanged data.
struct CreditData {
	static constexpr std::size_t MAX_KEY_SIZE = 80;

	CMD4Hash userHash;
	uint64_t uploaded = 0; ///< bytes to him
	uint64_t downloaded = 0;
	uint32_t lastSeen = 0;            ///< seconds since 1970
	uint16_t flags = 0;               ///< old versions keep it, and know nothing of it
	std::vector<uint8_t> secureIdent; ///< the public key that he has proven to own; empty for who can't
};

/// What a peer deserves for what he gave us.
class CClientCredits {
public:
	explicit CClientCredits(CreditData data) : m_data(std::move(data)) {}

	[[nodiscard]] const CreditData& GetData() const { return m_data; }
	[[nodiscard]] uint64_t GetUploadedTotal() const { return m_data.uploaded; }
	[[nodiscard]] uint64_t GetDownloadedTotal() const { return m_data.downloaded; }
	/// He is seen now. The clock may have been set right since the last time.
	void StampLastSeen();

	void AddUploaded(uint64_t bytes);
	void AddDownloaded(uint64_t bytes);
	/// 1 to 10: by how much he gets his turn sooner.
	[[nodiscard]] float GetScoreRatio() const;

	/// Where their owner is; not valid until he has proven who he is.
	[[nodiscard]] const CI2PAddress& GetOwner() const { return m_owner; }
	/// Somebody has proven to own the key. False when that isn't enough to have the credits there.
	/// @param coversDest the proof can't have been made for another one
	[[nodiscard]] bool SetOwner(const CI2PAddress& dest, bool coversDest);

private:
	CreditData m_data;
	CI2PAddress m_owner;
};
