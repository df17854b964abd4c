/*
 * Loads and saves single settings as entries of the wx configuration, and works out where
 * directories are after a move. An item reads its key into the variable it is bound to and takes
 * the default when there is no such key. Whole numbers pass through ReadCfgInt and WriteCfgInt,
 * which the categories use as well. Directories are decoded first, and the disk is asked only
 * where the name alone doesn't settle the matter.
 */
#include "prefs/CfgItems.h"

#include <limits>

#include <wx/confbase.h>
#include <wx/intl.h>
#include <wx/utils.h>

#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/PathText.h"
#include "prefs/DiskQuestion.h"

namespace {

/// Where the directory is when another one has moved, and all with it that isn't the same at both places.
CPath FindAfterMove(const CPath& directory, CPath from, CPath to)
{
	// Drops the names that both ends share: a move from /home/a/conf to /mnt/a/conf counts as one
	// from /home to /mnt, so /home/a/Films is looked for at /mnt/a/Films. It stops before the
	// root.
	while (from.GetFullName() == to.GetFullName() && from.GetPath().GetRaw().length() > 1) {
		from = from.GetPath();
		to = to.GetPath();
	}
	return directory.StartsWith(from) ? to.JoinPaths(CPath(directory.GetRaw().Mid(from.GetRaw().length())))
	                                  : directory;
}

bool IsThere(const CPath& directory)
{
	return askDisk(directory, [directory] { return directory.DirExists(); });
}

} // namespace

void Cfg_Str::LoadFromFile(const wxConfigBase& config)
{
	m_value = config.Read(GetKey(), m_default);
}

void Cfg_Str::SaveToFile(wxConfigBase& config) const
{
	config.Write(GetKey(), m_value);
}

CPath ReadCfgDirectory(const wxString& stored)
{
	const CPath directory = CPath::FromUniv(stored);
	const CPath printable(directory.GetPrintable());
	// Where there is nothing under a name that is not UTF-8, the characters in the file are the name.
	return directory.GetRaw() == printable.GetRaw() || IsThere(directory) ? directory : printable;
}

CPath ReadTypedDirectory(const wxString& typed)
{
	wxString below;
	return CPath(typed.StartsWith("~/", &below) ? JoinPaths(wxGetHomeDir(), below) : typed);
}

CPath FindMovedDirectory(const CPath& directory, const CPath& from, const CPath& to, const CPath& standard)
{
	const CPath moved = FindAfterMove(directory, from, to);
	if (moved.IsSameDir(directory)) {
		return directory;
	}
	// Below the moved directory itself the new place wins, even if the old one is still there.
	const bool hasCome = directory.StartsWith(from) && moved.DirExists(); // also when it was copied
	// A directory that merely lay beside the moved one must be gone from its old place, and be
	// found at the new one unless that is the standard place.
	const bool isThere = hasCome || (!IsThere(directory) && (moved.IsSameDir(standard) || IsThere(moved)));
	return isThere ? moved : directory;
}

CPath FollowMovedDirectory(const CPath& directory, const CPath& from, const CPath& to, const CPath& standard)
{
	const CPath moved = FindMovedDirectory(directory, from, to, standard);
	if (!moved.IsSameDir(directory) && !moved.IsSameDir(to)) {
		AddLogLine(CFormat(_("The settings have come from '%s' to '%s': '%s' takes the place of '%s'.")) %
		               from.GetPrintable() % to.GetPrintable() % moved.GetPrintable() %
		               directory.GetPrintable(),
		    LOG_CRITICAL_CONSOLE);
	}
	return moved;
}

void Cfg_Path::LoadFromFile(const wxConfigBase& config)
{
	wxString stored;
	m_value = config.Read(GetKey(), &stored) ? ReadCfgDirectory(stored) : m_default;
}

void Cfg_Path::SaveToFile(wxConfigBase& config) const
{
	if (!m_standIn.IsOk() || m_value.GetRaw() != m_standIn.GetRaw()) {
		config.Write(GetKey(), CPath::ToUniv(m_value));
	}
}

void Cfg_DistantPath::LoadFromFile(const wxConfigBase& config)
{
	wxString stored;
	m_value = config.Read(GetKey(), &stored) ? CPath::FromUniv(stored) : m_default;
}

void Cfg_Bool::LoadFromFile(const wxConfigBase& config)
{
	m_value = config.Read(GetKey(), m_default ? "1" : "0") == "1";
}

void Cfg_Bool::SaveToFile(wxConfigBase& config) const
{
	config.Write(GetKey(), m_value ? "1" : "0");
}

int32_t ReadCfgInt(const wxConfigBase& config, const wxString& key, int32_t standard)
{
	using Limits = std::numeric_limits<int32_t>;
	long number = 0;
	// A long may have 64 bits: 3000000000 is read then, but is above 2147483647 and gives the
	// default.
	if (!config.Read(key, &number) || number < Limits::min() || number > Limits::max()) {
		return standard;
	}
	return static_cast<int32_t>(number);
}

void WriteCfgInt(wxConfigBase& config, const wxString& key, int32_t value)
{
	config.Write(key, static_cast<long>(value));
}
