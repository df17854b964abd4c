/*
 * Builds the text of a shared file's statistics, one translated label and value to a line.
 */
#include "data/FileSummary.h"

#include <wx/intl.h>

#include "data/SizeText.h"
#include "libs/common/Format.h"

wxString FileSummary::GetText() const
{
	// In percent of the file's size: 300 bytes uploaded of a file of 200 give 150.00. An empty
	// file gets 0 instead of a division by zero.
	const double ratio = size == 0 ? 0 : static_cast<double>(uploaded) / static_cast<double>(size) * 100;
	wxString text = _("File name") + ": " + name + "\n";
	text += _("File size") + ": " + FormatByteCount(size) + "\n";
	text += _("Share ratio") + CFormat(": %.2f%%\n") % ratio;
	text += _("Uploaded") + ": " + FormatByteCount(uploaded) + " (" + FormatByteCount(uploadedNow) + ")\n";
	text += _("Requested") + CFormat(": %u (%u)\n") % requested % requestedNow;
	text += _("Accepted") + CFormat(": %u (%u)\n") % accepted % acceptedNow;
	text += _("On Queue") + CFormat(": %u\n") % onQueue;
	text += _("Complete sources") + CFormat(": %u\n") % completeSources;
	text += _("Total sources") + CFormat(": %u\n") % totalSources;
	return text;
}
