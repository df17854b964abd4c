#include "daemon/core/OnlineSignature.h"

#include "data/Version.h"
#include "libs/common/Format.h"

namespace {

wxString Rate(double bytes)
{
	return CFormat("%.1f") % (bytes / 1024);
}

/// A line break in a name would shift everything behind it.
wxString OneLine(wxString text)
{
	for (wxUniCharRef character : text) {
		if (character < 0x20 || character == 0x7f) {
			character = ' ';
		}
	}
	return text;
}

wxString ServerLines(const OnlineSignature& values)
{
	switch (values.server) {
	case OnlineSignature::Server::Connected: {
		const wxString address = OneLine(values.serverAddress);
		return CFormat("1\n%s\n%s\n%s\n%s\n") % OneLine(values.serverName) % address % address %
		       (values.hasHighID ? "H" : "L");
	}
	case OnlineSignature::Server::Connecting:
		return "2\n0\n0\n0\n0\n";
	case OnlineSignature::Server::NotConnected:
		break;
	}
	return "0\n0\n0\n0\n0\n";
}

} // namespace

std::string FormatOnlineSig(const OnlineSignature& values)
{
	wxString server = "0";
	if (values.server == OnlineSignature::Server::Connected) {
		const wxString address = OneLine(values.serverAddress);
		server = "1|" + OneLine(values.serverName) + "|" + address + "|" + address;
	}
	const wxString text = CFormat("%s\n%s|%s|%u\n") % server % Rate(values.downloadRate) %
	                      Rate(values.uploadRate) % values.waitingUploads;
	return text.utf8_string();
}

std::string FormatOrvexSig(const OnlineSignature& values)
{
	wxString text = ServerLines(values);
	text += CFormat("%s\n%s\n%s\n%u\n%u\n") % (values.isKadConnected ? "2" : "0") %
	        Rate(values.downloadRate) % Rate(values.uploadRate) % values.waitingUploads % values.sharedFiles;
	text += CFormat("%s\n%llu\n%llu\n%s\n") % OneLine(values.nick) % values.totalDownloaded %
	        values.totalUploaded % PROGRAM_VERSION;
	text += CFormat("%llu\n%llu\n%llu\n") % values.sessionDownloaded % values.sessionUploaded % values.uptime;
	return text.utf8_string();
}
