#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <utility>

#include <wx/string.h>

#include "app/ConfigDirectory.h"
#include "app/LateResults.h"

/// What the online signature tells other programs about the daemon.
struct OnlineSignature {
	enum class Server { NotConnected, Connected, Connecting };
	Server server = Server::NotConnected;
	wxString serverName; ///< these three while connected
	wxString serverAddress;
	bool hasHighID = false;
	bool isKadConnected = false;

	double downloadRate = 0; ///< bytes a second
	double uploadRate = 0;
	std::size_t waitingUploads = 0;
	std::size_t sharedFiles = 0;
	uint64_t sessionDownloaded = 0; ///< bytes
	uint64_t sessionUploaded = 0;
	uint64_t uptime = 0; ///< seconds

	// These stand there also while the daemon is off.
	wxString nick;
	uint64_t totalDownloaded = 0;
	uint64_t totalUploaded = 0;
};

/// The fields between "|" of "onlinesig.dat".
[[nodiscard]] std::string FormatOnlineSig(const OnlineSignature& values);
/// The values of "orvexsig.dat", each on a line of its own.
[[nodiscard]] std::string FormatOrvexSig(const OnlineSignature& values);

/// Writes both files again and again. Main thread only.
class COnlineSignatureFiles {
public:
	/// @param alert tells the user when his folder can't be used
	explicit COnlineSignatureFiles(AlertFunction alert) : m_alert(std::move(alert)) {}

	/// Whether anything is to be written. A folder that has refused a file is left alone until the user names
	/// another one, or switches the files on anew.
	/// @param folder empty while he wants no files
	[[nodiscard]] bool Use(const wxString& folder);
	/// @param isLast the program ends
	void Write(const OnlineSignature& values, bool isLast);

private:
	enum class Failure { None, NoFolder, OnlineSig, OrvexSig }; ///< or the file that can't be written

	void OnWritten(Failure failure);

	AlertFunction m_alert;
	wxString m_folder;
	bool m_isRefused = false;
	CLateResults m_lateResults;
};
