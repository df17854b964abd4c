#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <utility>
#include <vector>

#include "daemon/files/RequestedBlocks.h"

class CDownloadParts;
class CPartFile;
class CUpDownClient;

/// Which blocks of a download each source is asked for. Main thread only.
class CBlockChoice {
public:
	/// @param parts of the file
	CBlockChoice(const CPartFile& file, CDownloadParts& parts) : m_file(file), m_parts(parts) {}

	/// Blocks that nobody else was asked for. They are his until he gives them back.
	[[nodiscard]] std::vector<ByteRange> Reserve(const CUpDownClient& source, unsigned count);
	/// @param hasSent something of use in the same slot, be it of another block: he may go on in the next one
	void Release(const ByteRange& block, bool hasSent);
	/// For whoever has nothing else to do: blocks that were given back by somebody who had sent nothing, or
	/// more than once, and that another one was asked for since. Those who send next to nothing could keep
	/// the last ones for ever by taking turns.
	[[nodiscard]] std::vector<ByteRange> FindOverdue(const CUpDownClient& source, std::size_t count) const;
	/// What sources were asked for and have not sent yet.
	[[nodiscard]] const CRequestedBlocks& GetRequested() const { return m_requested; }

	/// Whether there is anything that he could be asked for.
	[[nodiscard]] bool HasAnyFor(const CUpDownClient& source) const
	{
		return ChoosePart(source).has_value() || !FindOverdue(source, 1).empty();
	}
	/// Somebody else has the part, too, of whom we expect less that he spoils it. What others have and do is
	/// as old as the last LookAtOthers.
	[[nodiscard]] bool IsLeftToOthers(unsigned part, const CUpDownClient& source) const;
	void LookAtOthers() { m_leastDoubts.clear(); }

	// A source is asked for one part after the other. These end it before it is whole: for a source,
	// whichever part it is or only this one, or for all of them.
	void EndPart(const CUpDownClient& source);
	void EndPart(const CUpDownClient& source, unsigned part);
	void EndPart(unsigned part);

private:
	[[nodiscard]] std::optional<unsigned> ChoosePart(const CUpDownClient& source) const;
	[[nodiscard]] unsigned FindLeastDoubt(unsigned part, bool ofAll, std::chrono::milliseconds now) const;

	const CPartFile& m_file;
	CDownloadParts& m_parts;
	CRequestedBlocks m_requested;
	std::set<uint64_t> m_givenBack;              ///< unfinished blocks, by their ends
	std::set<uint64_t> m_waitedFor;              ///< the same, but in vain
	std::map<uint32_t, unsigned> m_currentParts; ///< from which a source sends, by his remote-control id
	/// What FindLeastDoubt has found. Else hundreds of sources would be compared with one another, in each of
	/// hundreds of parts.
	mutable std::map<std::pair<unsigned, bool>, unsigned> m_leastDoubts;
};
