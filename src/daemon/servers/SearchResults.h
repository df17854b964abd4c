#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include <wx/string.h>

#include "data/MD4Hash.h"

class CI2PAddress;
class CMemFile;
class CSearchFile;
struct Servers;

/// What searches have found, under the id of each, and what peers say that they share. Main thread only.
class CSearchResults {
public:
	using Files = std::vector<std::unique_ptr<CSearchFile>>;

	explicit CSearchResults(const Servers& servers);
	~CSearchResults();
	CSearchResults(const CSearchResults&) = delete;
	CSearchResults& operator=(const CSearchResults&) = delete;

	/// @param type that it must have; empty for any
	/// @return whether it is a new file
	bool AddToList(std::unique_ptr<CSearchFile> file, const wxString& type = {});
	/// The files that a peer shares. Remove them with the peer.
	/// @return whether he has more to tell
	bool ProcessSharedFileList(CMemFile& answer, uint32_t client, const CI2PAddress& clientDest);
	/// The id of the results that belong to a peer.
	[[nodiscard]] static constexpr uint32_t SearchIdOfClient(uint32_t client) { return 0x80000000 | client; }

	/// In the order of their arrival.
	[[nodiscard]] const Files& GetSearchResults(uint32_t searchId) const;
	/// A result with this hash, of the latest search that has one; null when there is none.
	/// @param size tells it from others that liars give the same hash
	[[nodiscard]] const CSearchFile* FindResult(
	    const CMD4Hash& hash, std::optional<uint64_t> size = std::nullopt) const;
	/// Who has the file, as all of them know, and the servers that have named them; see CSearchFile.
	[[nodiscard]] std::map<CI2PAddress, CI2PAddress> FindSources(const CMD4Hash& hash) const;
	void RemoveResults(uint32_t searchId);
	/// FindResult still finds them, as windows go on showing them. What was put aside earlier goes when there
	/// is too much.
	void PutResultsAside(uint32_t searchId);
	/// The user stands to the file in another way than before.
	void UpdateSearchFileByHash(const CMD4Hash& hash);

private:
	struct Found {
		Files files;
		std::size_t count = 0; ///< of results that told something new, also about a known file
		std::map<std::pair<CMD4Hash, uint64_t>, CSearchFile*> byHashAndSize;
	};

	void UpdateStatus(CSearchFile& file) const;

	const Servers& m_servers;
	std::map<uint32_t, Found> m_resultsById;
	uint32_t m_lastAside = 0; ///< the id of the results that were last put aside
};
