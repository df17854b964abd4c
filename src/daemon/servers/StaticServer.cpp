/*
 * Reads one line of the user's server list into a StaticServer. Fields are cut off the front one
 * after the other, and what is left in the end is the name.
 */
#include "daemon/servers/StaticServer.h"

#include <algorithm>

#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/Number.h"
#include "libs/common/StringFunctions.h"

namespace {

/// What stands before the next comma, without white space around it. The text goes on behind the comma.
std::string_view TakeField(std::string_view& text)
{
	const std::string_view field = text.substr(0, text.find(','));
	// Drops the comma as well: "a, b" leaves " b". Without a comma the whole text is used up.
	text.remove_prefix(std::min(field.size() + 1, text.size()));
	return Strip(field);
}

} // namespace

std::optional<StaticServer> ReadStaticServer(const wxString& line)
{
	const std::string text = line.utf8_string();
	std::string_view rest = text;
	// Two commas are the least; further ones belong to the name.
	if (rest.starts_with('#') || rest.starts_with('/') || std::ranges::count(rest, ',') < 2) {
		return std::nullopt;
	}
	const std::string_view address = TakeField(rest);
	StaticServer server;
	server.destination = CI2PAddress::FromDestinationText(address);
	if (!server.destination.IsValid()) {
		AddLogLine(CFormat("A damaged line in 'staticservers.dat' is left out: %s") % line.Left(40));
		return std::nullopt;
	}
	const uint32_t preference = ReadNumber<uint32_t>(TakeField(rest)).value_or(0);
	// A preference that is unreadable or above 2 becomes 0.
	server.preference = preference <= 2 ? preference : 0;
	rest = Strip(rest);
	server.name = wxString::FromUTF8(std::string(rest.empty() ? address : rest));
	return server;
}
