#pragma once

#include <cstdint>
#include <optional>

#include <wx/string.h>

/// What we want of, or get from, a source.
enum DownloadState : uint8_t {
	DS_DOWNLOADING = 0,
	DS_ONQUEUE = 1,
	DS_ASKING = 2,
	DS_CONNECTING = 3,
	DS_REQHASHSET = 6,
	DS_NONEEDEDPARTS = 7,
	DS_TOOMANYCONNS = 8,
	DS_TOOMANYCONNSKAD = 9,
	DS_LOWTOLOWDEST = 10,
	DS_BANNED = 11,
	DS_ERROR = 12,
	DS_NONE = 13,
	DS_REMOTEQUEUEFULL = 14,
};

/// How far a peer has proven that it owns its user hash.
enum class IdentState : uint8_t { NotAvailable, Needed, Identified, Failed, BadGuy };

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
