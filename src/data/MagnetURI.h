#pragma once

#include <utility>
#include <vector>

#include <wx/string.h>

/// A magnet link: a list of fields, kept exactly as they stand in its text.
class CMagnetURI {
public:
	CMagnetURI() = default;
	/// Anything but a magnet link has no fields.
	explicit CMagnetURI(const wxString& link);

	void AddField(const wxString& key, const wxString& value) { m_fields.emplace_back(key, value); }
	/// The values of all fields of that key.
	[[nodiscard]] std::vector<wxString> GetField(const wxString& key) const;
	[[nodiscard]] wxString GetLink() const;

	[[nodiscard]] bool CanConvertToED2K() const;
	/// The text of an ed2k file link, unchecked; "" when the fields don't name such a file.
	[[nodiscard]] wxString ToED2KLink() const;

private:
	std::vector<std::pair<wxString, wxString>> m_fields;
};
