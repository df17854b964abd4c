#pragma once

#include <cstdint>
#include <list>
#include <map>
#include <set>
#include <vector>

#include <wx/string.h>

#include "data/AICHHash.h"
#include "data/GapList.h"
#include "libs/i2p/I2PAddress.h"

/// Remembers who sent which bytes of a download, to find those who send wrong ones. Main thread only.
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
	void TransferredData(uint64_t start, uint64_t end, const CI2PAddress& sender);
	// All of a part was held against its hash. The hashes of its blocks come along.
	/// It is wrong. Which of its blocks are, shows when it is right.
	void OnWrongPart(const ByteRange& part, std::vector<CAICHHash> blocks);
	/// It is right: whoever sent other blocks before sent wrong ones. Returns them.
	[[nodiscard]] std::vector<Suspect> OnRightPart(
	    const ByteRange& part, const std::vector<CAICHHash>& blocks);
	/// Forgets everything.
	void Free();

private:
	struct Record {
		uint32_t start;
		uint32_t end;
		CI2PAddress sender;
	};
	using Records = std::list<Record>;
	struct WrongPart {
		uint64_t length;
		Records records;
		std::vector<CAICHHash> blocks;
	};

	void Add(uint16_t part, const Record& added);
	Records TakeOut(uint16_t part, uint32_t start, uint32_t end);
	[[nodiscard]] std::set<CI2PAddress> Judge(const WrongPart& wrong, const std::vector<CAICHHash>& right);
	[[nodiscard]] Suspect EvaluateData(const CI2PAddress& sender) const;

	std::map<uint16_t, Records> m_records; ///< by part: what wasn't held against a hash yet
	std::multimap<uint16_t, WrongPart> m_wrongParts;
	std::map<CI2PAddress, uint64_t> m_goodBytes;
	std::map<CI2PAddress, uint64_t> m_corruptBytes;
	wxString m_number;
};
