#pragma once

#include <cstdint>

#include "app/Saver.h"
#include "libs/common/Path.h"

class wxConfigBase;

/// The file with the bytes of all times, those of this run included.
class CStatisticsFile {
public:
	struct Totals {
		uint64_t uploaded = 0;
		uint64_t downloaded = 0;
	};

	/// Reads the file; a missing or broken one counts as empty, but a broken one is kept aside. Totals that
	/// an older program has left in the configuration are added, and go from there to the file.
	CStatisticsFile(const CPath& path, wxConfigBase& config);

	[[nodiscard]] const Totals& GetTotals() const { return m_totals; }
	void AddUploaded(uint64_t bytes);
	void AddDownloaded(uint64_t bytes);

	/// Does nothing when nothing has changed since the last save that worked. The first of several failures
	/// is logged.
	void Save();
	/// The same without waiting for the disk.
	void SaveInBackground();

private:
	void Load();
	void TakeFromConfig(wxConfigBase& config);
	[[nodiscard]] bool Write(const Totals& totals);

	CPath m_path;
	Totals m_totals;
	bool m_changed = false;

	// The saver's own as soon as the file is read.
	bool m_mustKeepOldFile = false; ///< it could not be read
	bool m_hasFailed = false;       ///< and has said so
	CSaver m_saver;
};
