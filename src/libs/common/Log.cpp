/*
 * Filters log lines by category and hands them to one sink for the whole program. SetLogSink
 * exchanges the sink in an atomic pointer, and AddLogLine reads it for each line; without a sink
 * the line is dropped. Category numbers index both the names and the switches, so the table of
 * names must keep the order of the enumeration.
 */
#include "libs/common/Log.h"

namespace {

constexpr std::array<const char*, LOG_CATEGORY_COUNT> CATEGORY_NAMES{
    "General",
    "Hasher",
    "ED2k Client",
    "Local Client Protocol",
    "Remote Client Protocol",
    "Packet Parsing Errors",
    "CFile",
    "FileIO",
    "ZLib",
    "AICH-Hasher",
    "AICH-Transfer",
    "AICH-Recovery",
    "ListenSocket",
    "Credits",
    "ClientUDPSocket",
    "DownloadQueue",
    "UploadQueue",
    "UploadSlots",
    "IPFilter",
    "KnownFileList",
    "PartFiles",
    "SHAHashSet",
    "Servers",
    "Proxy",
    "Searching",
    "ServerUDP",
    "Client Kademlia UDP",
    "Kademlia Search",
    "Kademlia Routing",
    "Kademlia Indexing",
    "Kademlia Publishing",
    "Kademlia Main Thread",
    "Kademlia Preferences",
    "PartFileConvert",
    "VarkUDPSocket",
    "ThreadScheduler",
    "Universal Plug and Play",
    "Kademlia UDP Firewall Tester",
    "Kademlia Packet Tracking",
    "Kademlia Entry Tracking",
    "External Connect",
    "HTTP",
    "ED2KLink",
    "I2PDatagramSocket",
    "I2PEvents",
    "I2PSocketClient",
    "I2PSocketBase",
    "I2PRouter",
    "I2PSocketServer",
    "I2PSocket",
    "I2PSocketReadThreads",
    "I2PSocketWriteThreads",
    "I2PAddress",
    "MyMutex",
    "CTag",
    "I2PClient",
    "wxAddPendingEvent",
    "Kad source count",
    "Sam launcher",
    "Sam session",
    "Crypto",
};
// Missing initializers would leave null pointers at the end, so this catches a category added
// without a name, though not a wrong order.
static_assert(CATEGORY_NAMES.back() != nullptr);

std::atomic<CLogSink*> g_sink{nullptr};

} // namespace

const char* LogCategoryName(LogCategory category)
{
	const auto index = static_cast<std::size_t>(category);
	// A number outside the table gets an empty name, and AddLogLine then writes the text without a
	// prefix.
	return index < LOG_CATEGORY_COUNT ? CATEGORY_NAMES[index] : "";
}

CLogSink* SetLogSink(CLogSink* sink)
{
	// The former sink is returned, so that a caller can put it back.
	return g_sink.exchange(sink);
}

void SetLogEnabled(LogCategory category, bool on)
{
	const auto index = static_cast<std::size_t>(category);
	if (index < LOG_CATEGORY_COUNT) {
		log_detail::enabled[index] = on;
	}
}

bool IsLogSwitchedOn(LogCategory category)
{
	const auto index = static_cast<std::size_t>(category);
	return index < LOG_CATEGORY_COUNT && log_detail::enabled[index];
}

void AddLogLine(LogCategory category, const wxString& text, const LogOptions& options)
{
	// Critical lines and those without a category pass whatever the switches say.
	if (category != LogCategory::None && !options.critical && !IsLogEnabled(category)) {
		return;
	}
	// Read once, so that the test for null and the call below use the same sink even if it is
	// exchanged in between.
	CLogSink* sink = g_sink;
	if (sink == nullptr) {
		return;
	}
	const wxString name = LogCategoryName(category);
	LogOptions shown = options;
	if (category == LogCategory::ExternalConnect && !options.critical) {
		shown.toGUI = false; // each look at the log would add lines about itself
	}
	sink->OnLogLine(name.empty() ? text : name + ": " + text, shown);
}
