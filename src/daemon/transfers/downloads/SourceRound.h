#pragma once

#include <chrono>
#include <optional>

class CBlockChoice;
class CPartFile;
class CTransfers;
class CUpDownClient;

/// Goes through the sources of a download that runs: asks each when it is his turn, lets those of no use make
/// room for others, and looks for more. Main thread only.
class CSourceRound {
public:
	/// @param blocks of the file
	CSourceRound(CTransfers& transfers, CPartFile& file, CBlockChoice& blocks)
	    : m_transfers(transfers), m_file(file), m_blocks(blocks)
	{
	}

	/// Once a second.
	void Process(std::chrono::milliseconds now);
	/// Something is free again, maybe for those who had nothing to send: the next round asks them.
	void OnFreeBlocks() { m_hasMoreToAsk = true; }

private:
	void ProcessSource(CUpDownClient& source, std::chrono::milliseconds now, bool hasMoreToAsk);
	void ProcessSourceWithoutParts(CUpDownClient& source, std::chrono::milliseconds now, bool hasMoreToAsk);
	[[nodiscard]] bool MayAsk(const CUpDownClient& source) const;
	[[nodiscard]] bool MayDrop(std::chrono::milliseconds pause, std::chrono::milliseconds now) const;
	void Drop(CUpDownClient& source, std::chrono::milliseconds now);
	void DropVain(std::chrono::milliseconds now);
	void ShareSlowBlocks();
	void SwapToThisFile();
	void SearchKad(std::chrono::milliseconds now);

	CTransfers& m_transfers;
	CPartFile& m_file;
	CBlockChoice& m_blocks;
	bool m_hasMoreToAsk = false;
	std::optional<std::chrono::milliseconds> m_lastDrop;
	std::optional<std::chrono::milliseconds> m_lastSwap; ///< of all who are asked for other files
};
