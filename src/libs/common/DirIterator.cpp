/*
 * Lists a directory through wxDir, but asks it only when it is open; otherwise the answer is an
 * empty path or false.
 */
#include "libs/common/DirIterator.h"

CPath CDirIterator::GetFirstFile(int kinds, const wxString& pattern)
{
	wxString name;
	return IsOpened() && GetFirst(&name, pattern, kinds) ? CPath(name) : CPath();
}

CPath CDirIterator::GetNextFile()
{
	wxString name;
	return IsOpened() && GetNext(&name) ? CPath(name) : CPath();
}

bool CDirIterator::HasSubDirs(const wxString& pattern) const
{
	return IsOpened() && wxDir::HasSubDirs(pattern);
}
