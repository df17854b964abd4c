#pragma once

#include <array>
#include <atomic>
#include <cstddef>

#include <wx/string.h>

/// The debug categories; each can be switched on by itself. Their order is that of LogCategoryName.
enum class LogCategory : int {
	None = -1,
	General,
	Hasher,
	Client,
	LocalClientProtocol,
	RemoteClientProtocol,
	PacketErrors,
	CFile,
	FileIO,
	ZLib,
	AichHasher,
	AichTransfer,
	AichRecovery,
	ListenSocket,
	Credits,
	ClientUDP,
	DownloadQueue,
	UploadQueue,
	UploadSlots,
	IPFilter,
	KnownFiles,
	PartFile,
	SHAHashSet,
	Servers,
	Proxy,
	Searching,
	ServerUDP,
	ClientKadUDP,
	KadSearch,
	KadRouting,
	KadIndex,
	KadPublish,
	KadMain,
	KadPrefs,
	PartFileConvert,
	VarkUDPSocket,
	ThreadScheduler,
	PortMapping,
	KadUDPFirewallTester,
	KadPacketTracking,
	KadEntryTracking,
	ExternalConnect,
	HTTP,
	ED2KLink,
	I2PDatagramSocket,
	I2PEvents,
	I2PSocketClient,
	I2PSocketBase,
	I2PRouter,
	I2PSocketServer,
	I2PSocket,
	I2PSocketReadThreads,
	I2PSocketWriteThreads,
	I2PAddress,
	Mutex,
	Tag,
	I2PClient,
	PendingEvent,
	KadSourceCount,
	SamLauncher,
	SamSession,
	Crypto,
	Count, ///< how many there are
};

inline constexpr std::size_t LOG_CATEGORY_COUNT = static_cast<std::size_t>(LogCategory::Count);

/// The name that stands before a line of the category and in its configuration key.
[[nodiscard]] const char* LogCategoryName(LogCategory category);

struct LogOptions {
	bool critical = false; ///< written also when its category is off
	bool toStdout = false; ///< printed on standard output as well
	bool toGUI = true;     ///< a remote control may read it
};

inline constexpr LogOptions LOG_CRITICAL{.critical = true};
inline constexpr LogOptions LOG_CONSOLE{.toStdout = true};
inline constexpr LogOptions LOG_CRITICAL_CONSOLE{.critical = true, .toStdout = true};

/// Takes the finished lines. Called from any thread.
class CLogSink {
public:
	virtual ~CLogSink() = default;
	virtual void OnLogLine(const wxString& text, const LogOptions& options) = 0;
};

/// Returns the sink that was there before. Without one, lines are dropped.
CLogSink* SetLogSink(CLogSink* sink);

namespace log_detail {
inline std::atomic<bool> verbose{false};
inline std::array<std::atomic<bool>, LOG_CATEGORY_COUNT> enabled{};
} // namespace log_detail

/// The master switch of all categories.
inline void SetVerboseLog(bool on)
{
	log_detail::verbose = on;
}

void SetLogEnabled(LogCategory category, bool on);

/// The category's own switch, whatever the master switch says.
[[nodiscard]] bool IsLogSwitchedOn(LogCategory category);

/// True when a line of the category would be written.
[[nodiscard]] inline bool IsLogEnabled(LogCategory category)
{
	const auto index = static_cast<std::size_t>(category);
	return log_detail::verbose.load(std::memory_order_relaxed) && index < LOG_CATEGORY_COUNT &&
	       log_detail::enabled[index].load(std::memory_order_relaxed);
}

/// Adds one line to the program's log: always without a category, else when the category is on or the
/// line is critical. Any thread.
void AddLogLine(LogCategory category, const wxString& text, const LogOptions& options = {});

inline void AddLogLine(const wxString& text, const LogOptions& options = {})
{
	AddLogLine(LogCategory::None, text, options);
}

/// A debug line. The text is built only when the category is on.
#define LOG_DEBUG(category, text)                                                                            \
	do {                                                                                                     \
		if (IsLogEnabled(category)) {                                                                        \
			AddLogLine(category, text);                                                                      \
		}                                                                                                    \
	} while (false)
