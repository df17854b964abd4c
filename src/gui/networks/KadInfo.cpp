#include "gui/networks/KadInfo.h"

#include <wx/intl.h>

#include "data/SizeText.h"
#include "gui/mirror/ServerConnectRem.h"
#include "gui/mirror/Statistics.h"
#include "libs/common/Format.h"

InfoRows DescribeKad(const ConnectionState& state, const StatisticsValues& values)
{
	if (!state.isKadRunning) {
		return {{_("Kademlia Status:"), _("Not running")}};
	}
	InfoRows rows{{_("Kademlia Status:"), _("Running")},
	    {_("Status:"), state.isKadConnected ? _("Connected") : _("Disconnected")}};
	if (state.isKadConnected) {
		const auto count = [](uint64_t value) -> wxString { return CFormat("%d") % value; };
		rows.insert(rows.end(), {{_("Connection State:"), _("OK")},
		                            {_("Indexed sources:"), count(values.kadIndexedSources)},
		                            {_("Indexed keywords:"), count(values.kadIndexedKeywords)},
		                            {_("Indexed notes:"), count(values.kadIndexedNotes)},
		                            {_("Indexed load:"), count(values.kadIndexedLoad)},
		                            {_("Average Users:"), FormatShortNumber(values.kadUsers)},
		                            {_("Average Files:"), FormatShortNumber(values.kadFiles)}});
	}
	return rows;
}
