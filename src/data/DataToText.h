#pragma once

#include <optional>

#include <wx/string.h>

#include "data/TransferStates.h"

// Names of protocol numbers, for log lines. A number without a name gives a text that says so.
[[nodiscard]] wxString TagIdToString(unsigned id);
[[nodiscard]] wxString ED2KOpcodeToString(int opcode);
[[nodiscard]] wxString KadOpcodeToString(unsigned opcode);
[[nodiscard]] wxString OpcodeToString(unsigned protocol, unsigned opcode);

/// "" for an unknown code.
[[nodiscard]] wxString ClientSoftwareToString(unsigned code);
/// How we learned of a source.
[[nodiscard]] wxString OriginToText(unsigned origin);

// Texts for the user, in his language.
[[nodiscard]] wxString PriorityToStr(unsigned priority, bool automatic);
[[nodiscard]] wxString ConvertStateToStr(unsigned state);
[[nodiscard]] wxString DownloadStateToStr(unsigned state, bool queueFull);
/// @param state of the peer's credit record; without one the text is empty
[[nodiscard]] wxString SecureIdentStateToStr(bool cryptoAvailable, std::optional<IdentState> state);
