/*
 * Works out the texts and the share ratio that pages show for a file, from the values the daemon
 * last sent.
 */
#include "gui/mirror/KnownFile.h"

#include <wx/intl.h>

#include "data/DataToText.h"
#include "data/SizeText.h"
#include "libs/common/Format.h"

double CKnownFile::GetShareRatio() const
{
	// An empty file would divide by zero. With 2,500 bytes uploaded of a file of 1,000 the ratio
	// is 2.5, which GetInfoSummary() shows as 250.00%.
	return size == 0 ? 0 : static_cast<double>(allTimeUploaded) / static_cast<double>(size);
}

wxString CKnownFile::GetUpPriorityText() const
{
	return PriorityToStr(upPriority, isAutoUpPriority);
}

wxString CKnownFile::GetInfoSummary() const
{
	// The count since the daemon's start comes first and the one of all time in brackets, as for
	// requests and accepts below.
	const wxString sent = FormatByteCount(uploaded) + " (" + FormatByteCount(allTimeUploaded) + ")";
	wxString text = _("File name") + ": " + name + "\n";
	text += _("File size") + ": " + FormatByteCount(size) + "\n";
	text += _("Share ratio") + CFormat(": %.2f%%\n") % (GetShareRatio() * 100);
	text += _("Uploaded") + ": " + sent + "\n";
	text += _("Requested") + CFormat(": %u (%u)\n") % requests % allTimeRequests;
	text += _("Accepted") + CFormat(": %u (%u)\n") % accepts % allTimeAccepts;
	text += _("On Queue") + CFormat(": %u\n") % onQueue;
	text += _("Complete sources") + CFormat(": %u\n") % completeSources;
	text += _("Total sources") + CFormat(": %u\n") % totalSources;
	return text;
}
