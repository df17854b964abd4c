#pragma once

#include <chrono>
#include <optional>
#include <vector>

#include "app/LateResults.h"
#include "data/ED2KLink.h"
#include "data/MD4Hash.h"
#include "libs/i2p/I2PAddress.h"

class CPartFile;
class CTransfers;

/// The sources that links have named. A download that has lost all others gets them back. Main thread only.
class CLinkSources {
public:
	explicit CLinkSources(CTransfers& transfers) : m_transfers(transfers) {}

	/// Of several links to one file, the newest one that names sources counts.
	void Add(const CED2KFileLink& link);
	/// Takes those that the record of the download has kept since an earlier run. They are tried when it has
	/// no others.
	void Restore(CPartFile& file);
	/// Every tick.
	void Process(std::chrono::milliseconds now);
	/// A download runs again: it took nobody while it was stopped.
	void TryAgainSoon();
	/// The router finds nobody there, so calls are a burden to nobody.
	void OnAbsent(const CI2PAddress& dest);
	/// The user's link to this file says that he has it.
	[[nodiscard]] bool IsNamed(const CMD4Hash& file, const CI2PAddress& dest) const;

private:
	struct Source {
		CMD4Hash file;
		CED2KFileLink::LinkSourceEntry entry;
		bool isDue = false;      ///< the download should get him
		CI2PAddress dest = {};   ///< where he was last found to be
		unsigned lostRounds = 0; ///< in which the download had no source, though he may have been there
	};

	void Revive();
	void TryDue();
	void AskRouter();
	void AddToDownload(const Source& source) const;

	CTransfers& m_transfers;
	std::vector<Source> m_sources; ///< of downloads that aren't complete
	CMD4Hash m_lastFile;           ///< for which the router was asked last
	bool m_isRouterAsked = false;  ///< it hasn't answered yet
	std::optional<std::chrono::milliseconds> m_lastTry;
	bool m_wasConnected = false; ///< to a server or Kad
	CLateResults m_lateResults;
};
