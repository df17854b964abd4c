#pragma once

#include <optional>
#include <vector>

#include <wx/string.h>

/// What a player is told.
struct PreviewedFile {
	wxString path;
	wxString name;
};

/// The program and its arguments. Each stands for itself, whatever the file is called: no shell takes the
/// command apart.
/// @param command of the user, with $file, %PARTFILE and %PARTNAME for the file; without them it comes last
[[nodiscard]] std::vector<wxString> GetPreviewCommand(const wxString& command, const PreviewedFile& file);

/// The command, so that its programs reach no network. A film can name addresses, which players open at once:
/// whoever made it would learn where we are. Nothing where that isn't possible.
[[nodiscard]] std::optional<std::vector<wxString>> WithoutNetwork(const std::vector<wxString>& command);

/// The programs of the command that this machine lacks. One that is to run in an xterm counts, too: its
/// window would be gone before anybody could read why.
[[nodiscard]] std::vector<wxString> FindMissingPrograms(const std::vector<wxString>& arguments);

/// What is used when the user has chosen no player.
inline constexpr const char* USUAL_PREVIEW_COMMAND =
    "xterm -T \"Orvex Preview\" -iconic -e mplayer \"$file\"";
