#pragma once

#include <string>

#include <wx/string.h>

class CMirror;
struct ConnectionState;
struct StatisticsValues;

/// What pressing the connect tool does now.
enum class ConnectAction { Connect, Cancel, Disconnect };

/// How the state of the networks is shown in the main window.
struct NetworkDisplay {
	wxString text;
	std::string picture; ///< for GetPicture
	ConnectAction action = ConnectAction::Connect;

	[[nodiscard]] bool operator==(const NetworkDisplay&) const = default;
};

/// @param server the name of the one that the daemon is connected to
[[nodiscard]] NetworkDisplay DescribeNetworks(const ConnectionState& state, const wxString& server);

/// As the daemon last told; without a connection to it, nothing is known.
[[nodiscard]] NetworkDisplay DescribeNetworks(const CMirror& mirror);

/// Without translation it is for the title of the window.
[[nodiscard]] wxString DescribeRates(const StatisticsValues& values);
[[nodiscard]] wxString DescribeTranslatedRates(const StatisticsValues& values);
[[nodiscard]] const char* GetTransferPicture(const StatisticsValues& values);
/// How much of the line's capacity downloads take.
[[nodiscard]] unsigned GetDownloadPercent(const StatisticsValues& values);

[[nodiscard]] wxString DescribeUsers(const StatisticsValues& values);

/// What a line of the log says, without its time.
[[nodiscard]] wxString LeaveOutTime(const wxString& line);

/// For a message or a tip, which would else be wider than the screen when a link stands in it.
[[nodiscard]] wxString FitIntoBox(const wxString& text);
