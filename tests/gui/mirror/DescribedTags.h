/*
 * Turns tags into short texts that a test can compare in one line, going down through the children
 * by way of two functions that call each other.
 */
#pragma once

#include <string>
#include <vector>

#include <wx/string.h>

#include "libs/ec/cpp/ECPacket.h"

[[nodiscard]] inline std::string Describe(const std::vector<CECTag>& tags);

/// "0300=1234{0309=5}": a tag with its value and the tags below it.
[[nodiscard]] inline std::string Describe(const CECTag& tag)
{
	std::string value;
	switch (tag.GetType()) {
	// The value stays empty, as in "0806={0600=5}".
	case EC_TAGTYPE_CUSTOM:
		break;
	case EC_TAGTYPE_STRING:
		value = "'" + tag.GetStringDataSTL() + "'";
		break;
	case EC_TAGTYPE_HASH16:
		// Four characters are enough to tell the hashes and destinations of the tests apart.
		value = tag.GetMD4Data().Encode().Left(4).utf8_string();
		break;
	case EC_TAGTYPE_I2PADDRESS:
		value = tag.GetAddressData().GetDestinationText().substr(0, 4);
		break;
	// Whatever is left is read as a whole number.
	default:
		value = std::to_string(tag.GetInt());
	}
	const std::string children = tag.GetChildren().empty() ? "" : "{" + Describe(tag.GetChildren()) + "}";
	return wxString::Format("%04x=", tag.GetTagName()).utf8_string() + value + children;
}

[[nodiscard]] inline std::string Describe(const std::vector<CECTag>& tags)
{
	std::string text;
	for (const CECTag& tag : tags) {
		text += (text.empty() ? "" : " ") + Describe(tag);
	}
	return text;
}
