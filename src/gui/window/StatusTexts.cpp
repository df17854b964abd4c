/*
 * Turns the state of the networks, the rates and lines of the log into the words and picture names
 * that the window displays. Nothing is kept between calls. For the networks, the mirror's state
 * goes through one helper for eD2k, one for Kad and one for the connect tool, and their answers
 * are joined into a single NetworkDisplay. The other functions are separate conversions, which
 * also read the preferences where the user can choose what is shown.
 */
#include "gui/window/StatusTexts.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include <wx/bitmap.h>
#include <wx/datetime.h>
#include <wx/dcmemory.h>
#include <wx/intl.h>

#include "data/SizeText.h"
#include "gui/clients/SpeedText.h"
#include "gui/mirror/Mirror.h"
#include "libs/common/Format.h"
#include "libs/common/StringFunctions.h"
#include "prefs/Preferences.h"

namespace {

// In letters. "Up: 0.0 | Down: 0.0" has 19, so only long translations or huge rates are cut.
constexpr std::size_t MAX_RATES_LENGTH = 50;
/// What a rate must exceed to count as a transfer, in kB/s.
constexpr double LEAST_ACTIVITY = 0.01;

// One network's share of the display. An empty text leaves it out of the words, but its picture is
// used all the same.
struct Network {
	wxString text;
	std::string picture;
};

/// Some letters are as wide as a word.
class CRuler {
public:
	/// In letters of usual width.
	std::size_t Measure(wxUniChar letter)
	{
		if (letter.IsAscii()) {
			return 1;
		}
		// Made at the first letter outside ASCII, so plain text needs no drawing context. A memory
		// context must have a bitmap before it can measure; one pixel is enough.
		if (!m_dc.IsOk()) {
			m_ground.Create(1, 1);
			m_dc.SelectObject(m_ground);
		}
		// Rounded down, but at least 1: where the usual width is 8 pixels, a letter of 25 counts
		// 3, and one without any width still counts.
		return static_cast<std::size_t>(std::max(1, m_dc.GetTextExtent(letter).x / m_dc.GetCharWidth()));
	}

private:
	// Declared before the context and so destroyed after it: the bitmap must outlive the context
	// it is selected into.
	wxBitmap m_ground;
	wxMemoryDC m_dc;
};

Network DescribeED2K(const ConnectionState& state, const wxString& server)
{
	// Connected with an ID of 0 isn't enough: that case falls through and is shown as connecting.
	if (state.isED2KConnected && state.clientId != 0) {
		return {server.empty() ? wxString() : (CFormat("eD2k: %s") % Shorten(server)).GetString(),
		    "plug-low:green"};
	}
	if (state.isED2KConnecting || state.isED2KConnected) {
		return {_("eD2k: Connecting"), "plug-low:orange"};
	}
	return {CPreferences::ConnectToED2K ? _("eD2k: Disconnected") : wxString(), "plug-low:red"};
}

Network DescribeKad(const ConnectionState& state)
{
	if (state.isKadConnected) {
		return state.isKadFirewalled ? Network{_("Kad: Firewalled"), "plug-high:yellow"}
		                             : Network{_("Kad: Connected"), "plug-high:green"};
	}
	if (state.isKadRunning) {
		return {_("Kad: Connecting"), "plug-high:yellow"};
	}
	return {CPreferences::ConnectToKad ? _("Kad: Off") : wxString(), "plug-high:red"};
}

ConnectAction FindAction(const ConnectionState& state)
{
	// Cancel goes before Disconnect: with eD2k connected and Kad running but not yet connected,
	// the tool cancels.
	if (state.isI2PConnecting || state.isED2KConnecting || (state.isKadRunning && !state.isKadConnected)) {
		return ConnectAction::Cancel;
	}
	return state.isED2KConnected || state.isKadConnected ? ConnectAction::Disconnect : ConnectAction::Connect;
}

} // namespace

NetworkDisplay DescribeNetworks(const ConnectionState& state, const wxString& server)
{
	const Network ed2k = DescribeED2K(state, server);
	const Network kad = DescribeKad(state);
	// The bar stands only between two texts, as in "eD2k: Disconnected | Kad: Off". The picture's
	// name always has three parts: the globe, then Kad's plug, then eD2k's.
	return {.text = ed2k.text + (ed2k.text.empty() || kad.text.empty() ? "" : " | ") + kad.text,
	    .picture = "globe " + kad.picture + " " + ed2k.picture,
	    .action = FindAction(state)};
}

NetworkDisplay DescribeNetworks(const CMirror& mirror)
{
	if (!mirror.IsConnected()) {
		return {.text = {}, .picture = "globe plug-high:red plug-low:red", .action = ConnectAction::Connect};
	}
	const ConnectionState& state = mirror.serverconnect.GetState();
	const CServer* server = mirror.serverlist.Find(state.currentServer);
	return DescribeNetworks(state, server == nullptr ? wxString() : server->name);
}

wxString DescribeRates(const StatisticsValues& values)
{
	return CFormat("Up: %.1f | Down: %.1f") % Kilobytes(values.uploadRate) % Kilobytes(values.downloadRate);
}

wxString DescribeTranslatedRates(const StatisticsValues& values)
{
	const double up = Kilobytes(values.uploadRate);
	const double down = Kilobytes(values.downloadRate);
	const wxString text = CPreferences::ShowOverhead ? CFormat(_("Up: %.1f(%.1f) | Down: %.1f(%.1f)")) % up %
	                                                       Kilobytes(values.upOverheadRate) % down %
	                                                       Kilobytes(values.downOverheadRate)
	                                                 : CFormat(_("Up: %.1f | Down: %.1f")) % up % down;
	return text.Left(MAX_RATES_LENGTH);
}

const char* GetTransferPicture(const StatisticsValues& values)
{
	const bool isSending = Kilobytes(values.uploadRate) > LEAST_ACTIVITY;
	if (Kilobytes(values.downloadRate) > LEAST_ACTIVITY) {
		return isSending ? "arrows-both" : "arrows-down";
	}
	return isSending ? "arrows-up" : "arrows-idle";
}

unsigned GetDownloadPercent(const StatisticsValues& values)
{
	const double rate = Kilobytes(values.downloadRate);
	// A capacity of 0 can't be divided by, so any download at all counts as a full line.
	if (CPreferences::DownloadCapacity == 0) {
		return rate > 0 ? 100 : 0;
	}
	// Rounded up, so that a slow download doesn't look like none: 3 of 200 is 1.5 percent and
	// gives 2. More than the capacity stays at 100.
	return static_cast<unsigned>(std::min(100.0, std::ceil(rate * 100 / CPreferences::DownloadCapacity)));
}

wxString DescribeUsers(const StatisticsValues& values)
{
	const auto count = [](uint64_t value) { return FormatShortNumber(value); };
	if (CPreferences::ConnectToED2K && CPreferences::ConnectToKad) {
		return CFormat(_("Users: E: %s K: %s | Files: E: %s K: %s")) % count(values.ed2kUsers) %
		       count(values.kadUsers) % count(values.ed2kFiles) % count(values.kadFiles);
	}
	if (CPreferences::ConnectToED2K) {
		return CFormat(_("Users: %s | Files: %s")) % count(values.ed2kUsers) % count(values.ed2kFiles);
	}
	if (CPreferences::ConnectToKad) {
		return CFormat(_("Users: %s | Files: %s")) % count(values.kadUsers) % count(values.kadFiles);
	}
	return _("No networks selected");
}

wxString LeaveOutTime(const wxString& line)
{
	wxDateTime time;
	wxString::const_iterator end;
	if (!time.ParseFormat(line, "%Y-%m-%d %H:%M:%S", &end)) {
		return line;
	}
	// The search begins behind the time, so its own colons don't count. What stands between the
	// time and ": " is dropped, too; a line without ": " stays whole.
	const std::size_t colon = line.find(": ", static_cast<std::size_t>(end - line.begin()));
	return colon == wxString::npos ? line : line.Mid(colon + 2);
}

wxString FitIntoBox(const wxString& text)
{
	constexpr std::size_t LONGEST_TEXT = 2000;
	constexpr std::size_t LONGEST_WORD = 60;
	constexpr int MOST_LINES = 30;
	wxString fitting;
	CRuler ruler;
	std::size_t wordLength = 0;
	int lines = 1;
	bool isBlank = false;
	for (const wxUniChar character : Shorten(text, LONGEST_TEXT)) {
		const bool wasBlank = std::exchange(isBlank, wxIsspace(character) && character != '\n');
		if (isBlank && wasBlank) {
			continue; // what stands behind many would begin a line, as if the program had written it
		}
		// The count begins at 1, so the 30th line break ends the text with an ellipsis in place of
		// a 31st line.
		if (character == '\n' && ++lines > MOST_LINES) {
			return fitting + L"\u2026";
		}
		const std::size_t length = ruler.Measure(character);
		wordLength = wxIsspace(character) ? 0 : wordLength + length;
		// 60 usual letters stay together and the break goes before the 61st, which begins the new
		// count. Of letters three times as wide, 20 fit.
		if (wordLength > LONGEST_WORD) {
			fitting += L"\u200B"; // an invisible place for a new line
			wordLength = length;
		}
		fitting += character;
	}
	return fitting;
}
