#pragma once

#include <cstdint>
#include <list>
#include <map>
#include <vector>

#include <wx/string.h>

#include "libs/i2p/I2PAddress.h"

/// Remembers who sent which bytes of a download, to find those who send wrong ones. Main thread only.
class CCorruptionBlackBox {
public:
	/// Somebody who sent wrong bytes.
	struct Suspect {
		CI2PAddress sender;
		uint64_t corruptBytes = 0; ///< at least a block for each wrong piece
		uint64_t checkedBytes = 0; ///< the corrupt ones among them
		bool isGuilty = false;     ///< too many of them were wrong: time to ban him
	};

	/// @param number of the download, such as "001", for log lines
	void SetNumber(const wxString& number) { m_number = number; }

	/// He sent these bytes of the file. Whoever sent them before has nothing to do with them any more.
	void TransferredData(uint64_t start, uint64_t end, const CI2PAddress& sender);
	/// These bytes were held against a hash. They count from the start of the part.
	void VerifiedData(bool isGood, uint16_t part, uint32_t start, uint32_t end);
	/// Everybody who ever sent wrong bytes of this download.
	[[nodiscard]] std::vector<Suspect> EvaluateData() const;
	/// Forgets everything.
	void Free();

private:
	struct Record {
		uint32_t start;
		uint32_t end;
		CI2PAddress sender;
	};
	using Records = std::list<Record>;

	void Add(uint16_t part, const Record& added);
	Records TakeOut(uint16_t part, uint32_t start, uint32_t end);

	std::map<uint16_t, Records> m_records; ///< by part: what wasn't held against a hash yet
	std::map<CI2PAddress, uint64_t> m_goodBytes;
	std::map<CI2PAddress, uint64_t> m_corruptBytes;
	wxString m_number;
};
