/*
 * Opens a download in an external video player and tells the user about obstacles. StartPlayer
 * looks for the file and the programs, builds the argument list, and has it shut off from the
 * network or asks for consent where that can't be done. A CPlayer then watches the child process
 * and reports an early failure. Events can run while a message box is open, so the download is
 * looked up again after the first round of messages.
 */
#include "gui/transfers/Player.h"

#include <chrono>
#include <optional>

#include <wx/msgdlg.h>

#include "app/ChildProcess.h"
#include "gui/clients/ShowRefusal.h"
#include "gui/mirror/Mirror.h"
#include "gui/transfers/Preview.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/PathText.h"
#include "libs/common/StringFunctions.h"

namespace {

void ShowFault(wxWindow& parent, const wxString& text)
{
	wxMessageBox(text, _("File preview"), wxOK | wxICON_ERROR, &parent);
}

/// Where the download lies now. Tells the user when it isn't on this machine.
std::optional<wxString> FindFile(wxWindow& parent, const CMirror& mirror, uint64_t download)
{
	const CPartFile* const file = mirror.knownfiles.FindDownload(download);
	// A download that has left the mirror ends the preview without a message; the one below is for
	// a file that can't be found on the disk.
	if (file == nullptr) {
		return std::nullopt;
	}
	// The place of a complete file is its folder.
	const wxString path = file->IsPartFile() ? file->place : JoinPaths(file->place, file->name);
	if (CPath(path).FileExists()) {
		return path;
	}
	ShowFault(parent, CFormat(_("There is no such file on this machine: %s\n\nIt has been moved or "
	                            "deleted, or Orvex itself runs on another machine.")) %
	                      OneLine(path));
	return std::nullopt;
}

/// Tells the user what is missing.
bool HasPrograms(wxWindow& parent, const wxString& command)
{
	wxString missing;
	// Finding the programs takes no file, so its path and name are left empty.
	for (const wxString& name : FindMissingPrograms(GetPreviewCommand(command, {}))) {
		missing += (missing.empty() ? "" : ", ") + name;
	}
	if (!missing.empty()) {
		ShowFault(parent,
		    CFormat(_("This needs a program that isn't installed here: %s\n\nYou can choose your video "
		              "player in the preferences, on the page \"General\".")) %
		        missing);
	}
	return missing.empty();
}

/// Once the user has agreed, he isn't asked again before the next start.
bool MayPlayerUseNetwork(wxWindow& parent)
{
	static bool hasAgreed = false;
	if (!hasAgreed) {
		// A refusal isn't kept, so the question comes back with the next preview.
		hasAgreed =
		    wxMessageBox(_("Open this file although your player can reach the Internet?\n\nA film can name "
		                   "addresses, which players open at once, and not through I2P: whoever made it may "
		                   "learn who you are. Orvex keeps the network from your player where it can, but "
		                   "this system doesn't let it."),
		        _("File preview"), wxYES_NO | wxNO_DEFAULT | wxICON_QUESTION, &parent) == wxYES;
	}
	return hasAgreed;
}

/// Players tell why they can't play a file in a terminal, which nobody sees.
class CPlayer : public CTerminationProcess {
public:
	/// @param failure is shown when it fails
	CPlayer(wxWindow& parent, const wxString& command, const wxString& failure)
	    : CTerminationProcess(command), m_show(ShowRefusalIn(parent)), m_failure(failure)
	{
	}

	void OnTerminate(int pid, int status) override
	{
		constexpr std::chrono::seconds SHORTEST_SHOW{5}; // later, the user may have ended it himself
		// An exit status of 1 after two seconds is shown; the same status after eight seconds, or
		// status 0 at any time, isn't.
		if (status > 0 && std::chrono::steady_clock::now() - m_start < SHORTEST_SHOW) {
			m_show(m_failure);
		}
		CTerminationProcess::OnTerminate(pid, status);
	}

private:
	std::function<void(const wxString& text)> m_show;
	wxString m_failure;
	// Set as the object is made, just before the child starts. The steady clock isn't disturbed
	// when somebody changes the system time.
	std::chrono::steady_clock::time_point m_start = std::chrono::steady_clock::now();
};

wxString DescribeFailure(const CPartFile& file)
{
	wxString text = CFormat(_("Your player can't play this file: %s")) % Shorten(OneLine(file.name));
	if (file.IsPartFile()) {
		text +=
		    "\n\n" + _("It isn't complete, and some films need their end, too. Orvex gets that early while "
		               "\"Try to download first and last chunks first\" is ticked in the preferences, on the "
		               "page \"Files\".");
	}
	return text;
}

} // namespace

void StartPlayer(wxWindow& parent, const CMirror& mirror, uint64_t download)
{
	const bool isUsual = CPreferences::VideoPlayer.empty();
	const wxString command = isUsual ? wxString(USUAL_PREVIEW_COMMAND) : CPreferences::VideoPlayer;
	// Both checks precede the hint below, so nobody is advised about players when the preview
	// can't start anyway.
	if (!FindFile(parent, mirror, download) || !HasPrograms(parent, command)) {
		return;
	}
	if (isUsual) {
		wxMessageBox(
		    _("To prevent this warning to show up in every preview,\nset your preferred video player in "
		      "preferences (default is mplayer)."),
		    _("File preview"), wxOK, &parent);
	}
	const std::optional<wxString> path = FindFile(parent, mirror, download); // it may have moved meanwhile
	// Fetched only after the message box, because the mirror may have changed while it was open
	// and an earlier pointer could be stale.
	const CPartFile* const file = mirror.knownfiles.FindDownload(download);
	if (!path || file == nullptr) {
		return;
	}
	// Copies what it needs from the file now, since MayPlayerUseNetwork may open another box,
	// during which the download can vanish.
	const wxString playerFailure = DescribeFailure(*file);
	// The name is the last part of the path: "/films/001.part" gives "001.part".
	const std::vector<wxString> arguments =
	    GetPreviewCommand(command, {.path = *path, .name = path->AfterLast('/')});
	const std::optional<std::vector<wxString>> offline = WithoutNetwork(arguments);
	// Consent is needed only where no barrier could be put before the command.
	if (!offline && !MayPlayerUseNetwork(parent)) {
		return;
	}
	// The plain arguments are used only after the user has agreed above. A result of 0 is treated
	// as a failed start.
	if (StartChild(offline.value_or(arguments), std::make_unique<CPlayer>(parent, command, playerFailure)) ==
	    0) {
		const wxString failure =
		    CFormat(_("ERROR: Failed to execute external media-player! Command: `%s'")) % command;
		AddLogLine(failure, LOG_CRITICAL);
		ShowFault(parent, failure);
	}
}
