#pragma once

#include <cstdint>
#include <string>
#include <unordered_map>
#include <vector>

#include "data/TagList.h"
#include "kademlia/utils/UInt128.h"
#include "libs/i2p/I2PAddress.h"

class CMemFile;

namespace Kademlia {

struct SSearchTerm;

/// Something that another node has published here. Times are seconds since 1970, texts UTF-8.
struct CEntry {
	struct FileNameRecord {
		std::string name;
		uint32_t popularity = 1; ///< how many have named the file so
	};

	/// The name that most have given.
	[[nodiscard]] const std::string& GetCommonFileName() const;
	/// The name and the size get their own places. Throws CInvalidPacket when they are none.
	void TakeTags(TagList tags);
	/// Not valid when there is no such tag.
	[[nodiscard]] CI2PAddress GetAddress(uint8_t tag) const;
	/// All tags, with the name and the size among them.
	void WriteTagList(CMemFile& file) const;
	/// Whether it can be stored and fits an answer.
	[[nodiscard]] bool IsWritable() const;
	/// About how many bytes it takes.
	[[nodiscard]] std::size_t GetMemoryUse() const;

	CUInt128 m_sourceID;                     ///< of the file under a keyword, of the publisher under a file
	uint64_t m_size = 0;                     ///< of the file; 0 when nobody has told
	uint32_t m_lifetime = 0;                 ///< when it expires
	std::vector<FileNameRecord> m_filenames; ///< the most popular first
	TagList m_taglist;                       ///< all others
};

/// Who has a file, or what he thinks of it.
struct CSourceEntry : CEntry {
	CI2PAddress m_udpdest; ///< of the publisher
	CI2PAddress m_tcpdest; ///< of the source
};

/// How much everybody has published. Publishers go by the hash codes of their destinations.
class CPublishTracking {
public:
	void AdjustGlobalPublishTracking(uint32_t publisher, bool increase);
	[[nodiscard]] uint32_t GetCount(uint32_t publisher) const;

private:
	std::unordered_map<uint32_t, uint32_t> m_counts;
};

/// A file that has a keyword in its name.
class CKeyEntry : public CEntry {
public:
	struct PublisherRecord {
		uint32_t dest = 0;
		uint32_t lastPublish = 0;
	};

	/// The entry is new, with the one name that its publisher gave.
	void StartTracking(uint32_t publisher, CPublishTracking& tracking, uint32_t now);
	/// The publisher tells the same that others, or he himself, have told before.
	void MergeIPsAndFilenames(
	    CKeyEntry&& older, uint32_t publisher, CPublishTracking& tracking, uint32_t now);
	/// The entry was read from the index file.
	void ResumeTracking(CPublishTracking& tracking);
	/// Forgets who hasn't published it for a day.
	void CleanUpTrackedPublishers(CPublishTracking& tracking, uint32_t now);
	/// Call it before the entry goes away.
	void ReleasePublishers(CPublishTracking& tracking);

	[[nodiscard]] std::size_t GetMemoryUse() const;
	/// High when many publish it who publish little else.
	[[nodiscard]] double GetTrustValue(const CPublishTracking& tracking, uint32_t now);
	[[nodiscard]] bool SearchTermsMatch(const SSearchTerm& term) const;

	/// Names and publishers, as they stand in the index file.
	void WritePublishTrackingDataToFile(CMemFile& file) const;
	void ReadPublishTrackingDataFromFile(CMemFile& file);

private:
	void UpdateLowerName();
	void AddName(const std::string& name, bool isNewOpinion);
	void AddPublisher(uint32_t publisher, CPublishTracking& tracking, uint32_t now);
	void ReCalculateTrustValue(const CPublishTracking& tracking, uint32_t now);
	[[nodiscard]] bool HasTagString(const SSearchTerm& term) const;
	[[nodiscard]] bool CompareNumber(const SSearchTerm& term) const;

	std::string m_lowerName;                      ///< the common one in small letters
	std::vector<PublisherRecord> m_publishingIPs; ///< the latest last
	float m_trustValue = 0;
	uint32_t m_lastTrustValueCalc = 0;
};

} // namespace Kademlia
