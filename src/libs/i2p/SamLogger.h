#pragma once

#include <string>
#include <string_view>

#include <wx/string.h>

enum class SamLogLevel : int { Debug, Info, Warning, Error };

/// Where a unit of the I2P library writes its lines. This one writes nothing. Called from any thread.
class CSamLogger {
public:
	virtual ~CSamLogger() = default;
	virtual void Log(SamLogLevel, const wxString&) {}
	[[nodiscard]] virtual bool IsEnabled(SamLogLevel) const { return false; }
};

/// The loggers of the library, silent until the program installs its own. None is owned.
struct SamLoggers {
	CSamLogger* session;
	CSamLogger* socketBase;
	CSamLogger* socketClient;
	CSamLogger* socketServer;
	CSamLogger* datagramSocket;
};
extern SamLoggers g_samLoggers;

/// The text is built only when the logger wants it.
#define SAM_LOG(unit, level, text)                                                                           \
	do {                                                                                                     \
		if (g_samLoggers.unit->IsEnabled(SamLogLevel::level)) {                                              \
			g_samLoggers.unit->Log(SamLogLevel::level, text);                                                \
		}                                                                                                    \
	} while (false)

/// A line of the bridge or for it that may be logged: private keys are left out.
[[nodiscard]] std::string HidePrivateKeys(std::string_view line);
