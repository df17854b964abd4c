/*
 * Turns one node of the daemon's statistics tree into the line that the window shows.
 * GetDisplayString reads the node's values with GetValue, translates the label, and has Fill put
 * the values into its fields in their order. Fill finds the fields itself, with ReadField, and
 * never uses the label as a format string. So the fields and the values need not agree in number
 * or type.
 */
#include "gui/mirror/StatTreeText.h"

#include <optional>
#include <span>
#include <variant>

#include <wx/intl.h>

#include "data/SizeText.h"
#include "libs/common/StringFunctions.h"
#include "libs/ec/cpp/ECTag.h"

namespace {

/// What goes into a field of the label.
using Value = std::variant<uint64_t, double, wxString>;

// The decimals matter only for a double: 0.5 becomes "0.50" with 2, and "0.5" with -1.
wxString ToText(const Value& value, int decimals)
{
	if (const auto* const number = std::get_if<uint64_t>(&value)) {
		return wxString::Format("%llu", static_cast<unsigned long long>(*number));
	}
	if (const auto* const fraction = std::get_if<double>(&value)) {
		return decimals < 0 ? wxString::Format("%g", *fraction) : wxString::FromDouble(*fraction, decimals);
	}
	return std::get<wxString>(value);
}

/// A value, and in parentheses the one that stands below it.
Value GetValue(const CECTag& tag)
{
	// GetValue calls itself for the nested value, which may have one of its own. A nested fraction
	// is shown as a percentage: "12" with 4.5 below it gives "12 (4.50%)".
	const auto withNested = [&](const wxString& text) -> Value {
		const CECTag* const nested = tag.GetTagByName(EC_TAG_STAT_NODE_VALUE);
		if (nested == nullptr) {
			return text;
		}
		const Value value = GetValue(*nested);
		const wxString percent = std::holds_alternative<double>(value) ? "%" : "";
		return text + " (" + ToText(value, 2) + percent + ")";
	};
	const CECTag* const type = tag.GetTagByName(EC_TAG_STAT_VALUE_TYPE);
	// Without a type it is a plain number, and a nested value is not looked for.
	if (type == nullptr) {
		return tag.GetInt();
	}
	switch (static_cast<ECStatValueType>(type->GetInt())) {
	case ECStatValueType::NumberText:
		return withNested(ToText(tag.GetInt(), 0));
	case ECStatValueType::ByteCount:
		return withNested(FormatByteCount(tag.GetInt()));
	case ECStatValueType::ShortNumber:
		return withNested(FormatShortNumber(tag.GetInt()));
	case ECStatValueType::Duration:
		return withNested(FormatDuration(static_cast<uint32_t>(tag.GetInt())));
	case ECStatValueType::Speed:
		return withNested(FormatSpeed(static_cast<uint32_t>(tag.GetInt())));
	case ECStatValueType::Text:
		return withNested(wxGetTranslation(tag.GetStringData()));
	case ECStatValueType::Fraction:
		return tag.GetDoubleData();
	}
	// A type that we don't know gives an empty text. It still fills its field, so the values
	// behind it don't move up.
	return wxString();
}

/// Where the user's language has no text for the label with its value, it may have one for the label alone.
wxString Translate(const wxString& label)
{
	// If "Shared: %s" comes back unchanged, "Shared" is looked up alone and gets its ": %s" again.
	const wxString translated = wxGetTranslation(label);
	wxString bare;
	return translated == label && label.EndsWith(": %s", &bare) ? wxGetTranslation(bare) + ": %s"
	                                                            : translated;
}

/// A field of a label, such as "%s", "%llu" or "%.2f".
struct Field {
	std::size_t end = 0; ///< behind its letter
	int decimals = -1;   ///< -1: as many as there are
};

std::optional<Field> ReadField(const wxString& label, std::size_t percent)
{
	Field field;
	// In "%.2f" the point sets decimals to 0, the 2 replaces that, and the f ends the field. Of
	// several digits the last one counts. A digit without a point before it, as in "%5d", makes it
	// no field.
	for (std::size_t i = percent + 1; i < label.length(); ++i) {
		const wxUniChar character = label[i];
		if (character == '.') {
			field.decimals = 0;
		} else if (character >= '0' && character <= '9' && field.decimals >= 0) {
			field.decimals = static_cast<int>(character.GetValue() - '0');
		} else if (character != 'l') {
			field.end = i + 1;
			const bool isLetter = wxString("diufgs").Find(character) != wxNOT_FOUND;
			return isLetter ? std::optional(field) : std::nullopt;
		}
	}
	return std::nullopt;
}

wxString Fill(const wxString& label, std::span<const Value> values)
{
	wxString text;
	for (std::size_t i = 0; i < label.length();) {
		const std::optional<Field> field = label[i] == '%' ? ReadField(label, i) : std::nullopt;
		if (field) {
			// A field without a value left is dropped: "%s of %s" with only "3" gives "3 of ".
			// Surplus values are ignored.
			if (!values.empty()) {
				text += ToText(values.front(), field->decimals);
				values = values.subspan(1);
			}
			i = field->end;
		} else {
			text += label[i];
			// ReadField refuses "%%", so one sign is copied here and both are passed. Any other
			// lone "%" stays as it is.
			i += label.Mid(i, 2) == "%%" ? 2 : 1;
		}
	}
	return text;
}

} // namespace

wxString GetDisplayString(const CECTag& node)
{
	std::vector<Value> values;
	for (const CECTag& child : node.GetChildren()) {
		if (child.GetTagName() == EC_TAG_STAT_NODE_VALUE) {
			values.push_back(GetValue(child));
		}
	}
	constexpr std::size_t LONGEST = 200;
	// Cut twice, as translation and values can make a short label long again.
	return Shorten(Fill(Translate(Shorten(node.GetStringData(), LONGEST)), values), LONGEST);
}
