#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <optional>

#include "data/MD4Hash.h"
#include "kademlia/kademlia/SearchUser.h"

class CPartFile;
class CTransfers;

/// Searches for sources of downloads in Kad: a few at a time, and for each download ever more rarely. Main
/// thread only.
class CKadSourceSearches : public Kademlia::CSearchUser {
public:
	explicit CKadSourceSearches(CTransfers& transfers) : m_transfers(transfers) {}

	/// Begins one when it is the download's turn.
	void Start(CPartFile& file, std::chrono::milliseconds now);
	void Stop(const CPartFile& file);
	/// Stops it as well. The next one can begin at once.
	void Forget(const CPartFile& file);

	bool OnSource(uint32_t search, const NamedSource& source) override;
	void OnEnd(uint32_t search, uint32_t answers) override;
	[[nodiscard]] CKnownFile* FindFile(const CMD4Hash& hash) override;

private:
	/// When a download is searched for.
	struct Search {
		[[nodiscard]] std::chrono::milliseconds GetPause(bool isSupplied) const;

		std::optional<uint32_t> id; ///< while it runs
		std::optional<std::chrono::milliseconds> lastStart;
		bool wasAnswered = true; ///< by others: else our line may have been dead
		unsigned vain = 0;       ///< how many have begun since the download was supplied
		unsigned count = 0;      ///< how many have begun while it got something
	};
	/// Whose turn it is.
	struct Next {
		CMD4Hash file;
		std::optional<std::chrono::milliseconds> lastStart;
		std::chrono::milliseconds time; ///< when it last asked
	};
	/// Whether it is the turn of a download that is due. There may be more than we can search for: whoever
	/// has waited longest comes first.
	[[nodiscard]] bool IsNext(const CMD4Hash& file, const Search& search, std::chrono::milliseconds now);

	CTransfers& m_transfers;
	std::map<CMD4Hash, Search> m_searches; ///< by file
	std::optional<std::chrono::milliseconds> m_lastStart;
	std::optional<Next> m_next;
};
