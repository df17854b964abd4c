/*
 * Writes ed2k and magnet links for files, and checks links from outside before they go to the
 * download queue. The longer ed2k links are made from the plain one. In the other direction
 * CheckPassedLink turns magnet links into ed2k links first, so both kinds pass through the same
 * parser and leave as one line of text.
 */
#include "app/LinkBuilder.h"

#include <wx/intl.h>

#include "data/ED2KLink.h"
#include "data/MagnetURI.h"
#include "libs/common/Format.h"
#include "libs/common/Hex.h"
#include "libs/common/Log.h"
#include "libs/common/PathText.h"

namespace {

/// Writes the unwanted characters as %XX. They must be ASCII.
template <typename Predicate>
wxString Escape(const wxString& text, Predicate isUnwanted)
{
	wxString escaped;
	for (const wxUniChar character : text) {
		if (isUnwanted(character)) {
			const auto byte = static_cast<uint8_t>(character.GetValue());
			escaped += '%' + ToHex({&byte, 1});
		} else {
			escaped += character;
		}
	}
	return escaped;
}

/// @param separators what has a meaning of its own in the link
wxString CleanName(const CPath& name, const wxString& separators)
{
	const auto isSeparator = [&](wxUniChar character) {
		return separators.find(character) != wxString::npos;
	};
	return CleanupName(Escape(name.GetPrintable(), isSeparator), false, false);
}

/// The printed form of a link drops these.
bool HasOptionalParts(const CED2KFileLink& link)
{
	return !link.GetSources().empty() || link.GetHashSet() != nullptr || link.HasValidAICHHash();
}

/// The received text, safe to stand in a line of its own.
wxString WholeLink(const wxString& text)
{
	// A line break within the link would make two lines of it in the queue.
	const wxString line = Escape(text, [](wxUniChar character) { return character < ' '; });
	// The closing "|/" also keeps a number at the end of the link, as in "|sources,a:4662", away
	// from the place where a category is looked for.
	return line.EndsWith("/") ? line : line + "|/";
}

} // namespace

wxString CreateED2kLink(const LinkedFile& file)
{
	// A "|" in the name would end its field early, and a "%" would look like the start of an
	// escape.
	return CFormat("ed2k://|file|%s|%i|%s|/") % CleanName(file.name, "%|") % file.size % file.hash.Encode();
}

wxString CreateED2kLink(
    const LinkedFile& file, const OwnSource& source, bool useHostname, bool addCryptOptions)
{
	wxString link = CreateED2kLink(file);
	if (!source.isReachable) {
		AddLogLine(_("WARNING: You can't add yourself as a source for an eD2k link while having a lowid."),
		    LOG_CRITICAL);
		return link;
	}
	link += "|sources," + (useHostname ? source.hostname : source.destination);
	if (addCryptOptions) {
		// HAS_USER_HASH announces the hash behind the second colon; ":0" comes without one.
		link += source.obfuscation.isSupported
		            ? CFormat(":%u:%s") % (ObfuscationOptions::HAS_USER_HASH | source.obfuscation.ToByte()) %
		                  source.userHash.Encode()
		            : wxString(":0");
	}
	return link + "|/";
}

wxString CreateED2kAICHLink(const LinkedFile& file, const wxString& aichHash)
{
	const wxString link = CreateED2kLink(file);
	// Only the last slash is cut off, so "...|/" becomes "...|h=HASH|/".
	return aichHash.empty() ? link : link.BeforeLast('/') + "h=" + aichHash + "|/";
}

wxString CreateMagnetLink(const LinkedFile& file)
{
	const wxString hash = file.hash.Encode().Lower();
	CMagnetURI link;
	// In a magnet link "&" separates the fields and "#" would begin a fragment, so both are
	// escaped as well.
	link.AddField("dn", CleanName(file.name, "%|&#"));
	link.AddField("xt", "urn:ed2k:" + hash);
	link.AddField("xt", "urn:ed2khash:" + hash);
	link.AddField("xl", CFormat("%d") % file.size);
	return link.GetLink();
}

std::optional<wxString> CheckPassedLink(const wxString& link, unsigned category)
{
	wxString text = RestoreBars(link);
	if (text.StartsWith("magnet:")) {
		text = CMagnetURI(text).ToED2KLink();
		if (text.empty()) {
			AddLogLine(CFormat("Cannot convert magnet link to eD2k: %s") % link, LOG_CRITICAL);
			return std::nullopt;
		}
	}
	try {
		const std::unique_ptr<CED2KLink> parsed = CreateLinkFromUrl(text);
		// Null for links to anything but a file; these are printed from the parsed form and get no
		// category.
		const auto* file = dynamic_cast<const CED2KFileLink*>(parsed.get());
		// Printing a link with sources or hashes would lose them, so its own text goes on instead.
		wxString line = file != nullptr && HasOptionalParts(*file) ? WholeLink(text) : parsed->GetLink();
		if (file != nullptr && category != 0) {
			// Category 3 makes "...|/:3", which SplitCategory takes apart again.
			line += CFormat(":%u") % category;
		}
		return line;
	} catch (const wxString& error) {
		AddLogLine(CFormat("Invalid eD2k link \"%s\" - ERROR: %s") % text % error, LOG_CRITICAL);
		return std::nullopt;
	}
}
