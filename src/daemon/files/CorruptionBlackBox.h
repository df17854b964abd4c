#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <utility>
#include <vector>

#include <wx/string.h>

#include "daemon/files/HashedPart.h"
#include "data/GapList.h"
#include "libs/i2p/I2PAddress.h"

/// Remembers who sent which bytes of a download: to find those who send wrong ones, and to reward the others.
/// Main thread only.
class CCorruptionBlackBox {
public:
	/// Somebody who sent wrong bytes.
	struct Suspect {
		CI2PAddress sender;
		uint64_t corruptBytes = 0; ///< in whole blocks
		uint64_t checkedBytes = 0; ///< the corrupt ones among them
		bool isGuilty = false;     ///< too many of them were wrong: time to ban him
	};

	/// @param number of the download, such as "001", for log lines
	void SetNumber(const wxString& number) { m_number = number; }

	/// He sent these bytes of the file. Whoever sent them before has nothing to do with them any more.
	/// @param travelled how many bytes it took: fewer when they came compressed
	void TransferredData(const ByteRange& range, const CI2PAddress& sender, uint64_t travelled);
	/// What has to be hashed of a part besides its blocks: of a block that several have sent, what each of
	/// them has sent.
	[[nodiscard]] std::vector<ByteRange> GetPieces(const ByteRange& part) const;
	// All of a part was held against its hash.
	/// It is wrong. Which of its blocks are, shows when it is right. Returns who has sent it; an invalid
	/// address stands for bytes of which nobody knows that.
	std::set<CI2PAddress> OnWrongPart(const ByteRange& part, HashedPart actual);
	/// It is right: whoever sent other blocks before sent wrong ones. Returns them.
	[[nodiscard]] std::vector<Suspect> OnRightPart(const ByteRange& part, const HashedPart& actual);
	/// Who has sent what there is of the part.
	[[nodiscard]] std::set<CI2PAddress> GetSenders(const ByteRange& part) const;
	/// Those of which he has sent something that wasn't held against a hash yet.
	[[nodiscard]] std::vector<unsigned> FindParts(const CI2PAddress& sender) const;
	/// He has sent nothing of the part. Returns what he had sent, as ranges of the file.
	std::vector<ByteRange> Forget(const ByteRange& part, const CI2PAddress& sender);
	/// What was held against no hash yet won't be any more. It counts as right, unless its sender has sent
	/// something wrong.
	void BelieveTheRest();
	/// How many bytes travelled for what has proved right since the last call.
	[[nodiscard]] std::map<CI2PAddress, uint64_t> TakeEarned() { return std::exchange(m_earned, {}); }
	/// Forgets everything.
	void Free();

private:
	/// Bytes of one part, by the position in it.
	struct Record {
		uint32_t start;
		uint32_t end;
		CI2PAddress sender;
		uint64_t travelled;

		[[nodiscard]] uint64_t GetLength() const { return end - start + uint64_t{1}; }
		[[nodiscard]] Record Cut(uint32_t from, uint32_t to) const;
	};
	using Records = std::map<uint32_t, Record>; ///< by start; nothing overlaps
	struct WrongPart {
		ByteRange range;
		Records records;
		HashedPart hashes;
	};

	[[nodiscard]] static uint16_t NumberOf(const ByteRange& part);
	void Forget(const ByteRange& part) { m_records.erase(NumberOf(part)); }
	void Add(uint16_t part, Record added);
	[[nodiscard]] static std::vector<ByteRange> FindPieces(const ByteRange& part, const Records& records);
	static std::vector<Record> TakeOut(Records& records, uint32_t start, uint32_t end);
	[[nodiscard]] std::set<CI2PAddress> Judge(WrongPart& wrong, const HashedPart& right);
	void Reward(const std::vector<Record>& records);
	[[nodiscard]] Suspect EvaluateData(const CI2PAddress& sender) const;

	std::map<uint16_t, Records> m_records; ///< by part: what wasn't held against a hash yet
	std::multimap<uint16_t, WrongPart> m_wrongParts;
	std::map<CI2PAddress, uint64_t> m_goodBytes;
	std::map<CI2PAddress, uint64_t> m_corruptBytes;
	std::map<CI2PAddress, uint64_t> m_earned;
	wxString m_number;
};
