// Two small files that tell other programs how the daemon is doing.

#include "daemon/core/OnlineSignature.h"

#include "app/Version.h"
#include "daemon/core/Networks.h"
#include "daemon/core/TarvoApp.h"
#include "daemon/files/DiskTask.h"
#include "daemon/net/Network.h"
#include "daemon/servers/Server.h"
#include "daemon/servers/ServerConnect.h"
#include "daemon/servers/Servers.h"
#include "daemon/statistics/Statistics.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/uploads/SharedFileList.h"
#include "daemon/transfers/uploads/UploadQueue.h"
#include "libs/common/Format.h"
#include "libs/common/PathText.h"
#include "libs/common/StringFunctions.h"
#include "libs/platform/ReplaceFile.h"

namespace {

/// False when it is of no use to try again.
bool Replace(const wxString& path, const std::string& content)
{
	// A full disk counts as success, since it may have room again at the next write. A false would
	// make Write report a failure, and OnWritten would then stop all writing to this folder.
	const std::error_code error =
	    platform::ReplaceShortLivedFile(ToNativePath(path), content, platform::ACCESS_NORMAL);
	return !error || error == std::errc::no_space_on_device;
}

// Turns bytes a second into units of 1024 with one decimal: 1536 gives "1.5".
wxString Rate(double bytes)
{
	return CFormat("%.1f") % (bytes / 1024);
}

// Gives five lines in each state, filled up with "0", because the values that FormatOrvexSig
// appends are told apart by their line alone. A line break inside a name would shift all that
// follows, so the texts go through OneLine.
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

// Two lines: the server, then both rates and the number waiting. Connected with 1536 bytes a
// second down, none up and 3 waiting, it gives "1|name|address|address" and "1.5|0.0|3".
// Connecting looks like not connected here; only the other file has a "2" for it.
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

// Seventeen lines without labels: 1 to 5 from ServerLines, 6 to 10 from Kad to the shared files,
// 11 to 14 from the nick to the version, 15 to 17 for this session. Moving one changes what a
// reader finds on the others.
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

// Sets only what applies: without a server the name, address and ID keep their defaults. A current
// server goes before a running attempt to connect.
void CtarvoApp::DescribeNetworks(OnlineSignature& values) const
{
	const CServerConnect& connection = *m_servers->serverconnect;
	if (const CServer* const server = connection.GetCurrentServer()) {
		values.server = OnlineSignature::Server::Connected;
		values.serverName = server->GetListName();
		values.serverAddress = server->GetAddress();
		// Any client ID other than 0 counts as a high one.
		values.hasHighID = m_network->own.clientId != 0;
	} else if (connection.IsConnecting()) {
		values.server = OnlineSignature::Server::Connecting;
	}
	values.isKadConnected = m_networks->IsConnectedKad();
}

// Runs at each change of the network state, and a last time from ShutDown with isOffline. Then the
// live values keep their defaults, so the files show no networks and rates of 0, but still the
// nick and the all-time totals.
void CtarvoApp::OnlineSig(bool isOffline)
{
	// Use is called even while the files are switched off: the empty folder replaces the old one
	// and so clears an earlier refusal.
	if (!m_onlineSignature.Use(
	        CPreferences::OnlineSignature ? CPreferences::OSDirectory.GetRaw() : wxString())) {
		return;
	}
	OnlineSignature values;
	values.nick = CPreferences::Nick;
	values.totalDownloaded = statistics->GetAllTimeDownloaded();
	values.totalUploaded = statistics->GetAllTimeUploaded();
	if (!isOffline) {
		DescribeNetworks(values);
		values.downloadRate = statistics->GetDownloadRate();
		values.uploadRate = statistics->GetUploadRate();
		values.waitingUploads = m_transfers->uploadqueue->GetWaitingCount();
		values.sharedFiles = m_transfers->sharedfiles->GetCount();
		values.sessionDownloaded = statistics->GetSessionDownloaded();
		values.sessionUploaded = statistics->GetSessionUploaded();
		// Whole seconds, the rest is cut off: 2500 ms give 2.
		values.uptime = static_cast<uint64_t>(statistics->GetUptime() / std::chrono::seconds(1));
	}
	m_onlineSignature.Write(values, isOffline);
}

// A refusal belongs to one folder. After "/a" has failed, "/a" again gives false; but "" and then
// "/a" gives true, as each change clears the mark.
bool COnlineSignatureFiles::Use(const wxString& folder)
{
	if (folder != m_folder) {
		m_folder = folder;
		m_isRefused = false;
	}
	return !m_folder.empty() && !m_isRefused;
}

void COnlineSignatureFiles::Write(const OnlineSignature& values, bool isLast)
{
	// The texts are made here, on the main thread, and copied into the task along with the folder.
	// So the task touches neither this object nor the daemon's values while it waits for the disk.
	const auto write = [folder = m_folder, onlineText = FormatOnlineSig(values),
	                       orvexText = FormatOrvexSig(values)] {
		// Stops at the first failure: without the folder no file is tried, and without the first
		// file the second isn't.
		return !CPath(folder).DirExists()                                 ? Failure::NoFolder
		       : !Replace(JoinPaths(folder, "onlinesig.dat"), onlineText) ? Failure::OnlineSig
		       : !Replace(JoinPaths(folder, "orvexsig.dat"), orvexText)   ? Failure::OrvexSig
		                                                                  : Failure::None;
	};
	const auto onEnd = [this, folder = m_folder](Failure failure) {
		if (folder == m_folder) { // else the user has chosen another one meanwhile
			OnWritten(failure);
		}
	};
	const wxString type = "Online signature in " + m_folder;
	if (!isLast) { // while an earlier one is still being written, the next one tells the news
		AskInBackground(type, "", write, m_lateResults.Guard(onEnd));
	} else if (const auto failure = AskBriefly<Failure>(type, "the last one", write)) {
		// Without an answer from the disk nothing is reported, and the program goes on ending.
		onEnd(*failure);
	}
}

void COnlineSignatureFiles::OnWritten(Failure failure)
{
	// The exchange runs only after a failure. It marks the folder as refused and tells whether it
	// was so already, so that several failed writes give one message.
	if (failure == Failure::None || std::exchange(m_isRefused, true)) {
		return;
	}
	if (failure == Failure::NoFolder) {
		m_alert(_("The folder for Online Signature files you specified is INVALID!\n OnlineSignature will be "
		          "DISABLED until you fix it on preferences."),
		    _("ERROR"), wxOK | wxICON_ERROR);
		return;
	}
	AddLogLine(failure == Failure::OnlineSig ? _("Failed to create OnlineSig File")
	                                         : _("Failed to create Orvex OnlineSig File"),
	    LOG_CRITICAL);
}
