/*
 * Splits a magnet link at its first question mark and then at ampersands into pairs of key and
 * value, and joins such pairs to a link again. Nothing is decoded on the way, so order, duplicates
 * and percent escapes survive. The conversion to an ed2k link searches the xt fields for a hash
 * and takes the first xl and dn.
 */
#include "data/MagnetURI.h"

#include <algorithm>
#include <optional>

namespace {

/// The hash text of an exact topic that names an ed2k file.
std::optional<wxString> HashOfTopic(const wxString& topic)
{
	wxString hash;
	if (topic.StartsWith("urn:ed2k:", &hash) || topic.StartsWith("urn:ed2khash:", &hash)) {
		return hash;
	}
	return std::nullopt;
}

std::optional<wxString> FindHash(const std::vector<wxString>& topics)
{
	for (const wxString& topic : topics) {
		if (std::optional<wxString> hash = HashOfTopic(topic)) {
			return hash;
		}
	}
	return std::nullopt;
}

} // namespace

CMagnetURI::CMagnetURI(const wxString& link)
{
	const std::size_t question = link.find('?');
	if (!link.StartsWith("magnet:") || question == wxString::npos) {
		return;
	}
	for (std::size_t start = question + 1; start < link.length();) {
		// Behind the last ampersand find returns npos, the largest value, which min turns into the
		// end of the text.
		const std::size_t end = std::min(link.find('&', start), link.length());
		const wxString field = link.substr(start, end - start);
		// The first equals sign divides: "xt=a=b" has the value "a=b". A field without one is
		// dropped.
		if (const std::size_t equals = field.find('='); equals != field.npos) {
			AddField(field.substr(0, equals), field.substr(equals + 1));
		}
		start = end + 1;
	}
}

std::vector<wxString> CMagnetURI::GetField(const wxString& key) const
{
	std::vector<wxString> values;
	for (const auto& [name, value] : m_fields) {
		if (name == key) {
			values.push_back(value);
		}
	}
	return values;
}

wxString CMagnetURI::GetLink() const
{
	wxString link = "magnet:";
	char separator = '?';
	for (const auto& [key, value] : m_fields) {
		link << separator << key << "=" << value;
		separator = '&';
	}
	return link;
}

bool CMagnetURI::CanConvertToED2K() const
{
	return FindHash(GetField("xt")) && !GetField("xl").empty();
}

wxString CMagnetURI::ToED2KLink() const
{
	if (!CanConvertToED2K()) {
		return "";
	}
	const std::vector<wxString> names = GetField("dn");
	wxString name = names.empty() ? wxString("FileName.ext") : names.front();
	name.Replace("|", "%7C"); // it separates the fields of the new link
	// Taking front() and the hash without a test relies on CanConvertToED2K above.
	return "ed2k://|file|" + name + "|" + GetField("xl").front() + "|" + *FindHash(GetField("xt")) + "|/";
}
