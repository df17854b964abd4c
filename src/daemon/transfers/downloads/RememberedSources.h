#pragma once

#include <chrono>
#include <cstdint>
#include <vector>

#include "app/LateResults.h"
#include "data/NamedSource.h"

class CPartFile;
class CTransfers;

/// The sources that a rare download remembers over a restart. Main thread only.
class CRememberedSources {
public:
	CRememberedSources(CTransfers& transfers, CPartFile& file) : m_transfers(transfers), m_file(file) {}

	/// The download gets those of the last run back, as soon as its disk has told them.
	void Load();
	/// Takes those who are there now. The end of the program stores them.
	void Update();
	/// Stores some of those who send, unless one of them is among the last ones that were stored. We may be
	/// killed at any moment, and then one is enough to go on with: he names others.
	void StoreSenders(std::chrono::milliseconds now);
	[[nodiscard]] const std::vector<NamedSource>& GetAll() const { return m_seeds; }

private:
	void OnLoaded(const std::vector<uint8_t>& seeds);

	CTransfers& m_transfers;
	CPartFile& m_file;
	std::vector<NamedSource> m_seeds;
	std::chrono::milliseconds m_lastStore{0};
	CLateResults m_lateResults;
};
