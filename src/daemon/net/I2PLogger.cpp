/*
 * Passes what the I2P library logs on to the program's log. Each adapter adds the category of its
 * unit and marks warnings and worse as critical; installing them puts their addresses into the
 * library's global table.
 */
#include "daemon/net/I2PLogger.h"

#include "libs/common/Log.h"
#include "libs/i2p/SamLogger.h"

namespace {

class wxCLogger : public CSamLogger {
public:
	explicit wxCLogger(LogCategory category) : m_category(category) {}

	void Log(SamLogLevel level, const wxString& text) override
	{
		AddLogLine(m_category, text, {.critical = level >= SamLogLevel::Warning});
	}

	[[nodiscard]] bool IsEnabled(SamLogLevel level) const override
	{
		return level == SamLogLevel::Error || IsLogEnabled(m_category);
	}

private:
	LogCategory m_category;
};

} // namespace

void InstallI2PLoggers()
{
	// Static, because the table still points to them after the return.
	static wxCLogger session(LogCategory::SamSession);
	static wxCLogger socketBase(LogCategory::I2PSocketBase);
	static wxCLogger socketClient(LogCategory::I2PSocketClient);
	static wxCLogger socketServer(LogCategory::I2PSocketServer);
	static wxCLogger datagramSocket(LogCategory::I2PDatagramSocket);
	g_samLoggers = {&session, &socketBase, &socketClient, &socketServer, &datagramSocket};
}
