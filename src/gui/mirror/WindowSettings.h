#pragma once

#include <array>
#include <cstdint>

#include <wx/string.h>

/// The settings that only the window has, beside those of CPreferences. They stand in the same file and are
/// saved together, by CPreferences::SavePreferences. Main thread only.
struct WindowSettings {
	// The last login that is to be remembered.
	static inline wxString ECHost;
	static inline uint16_t ECPort = 0;
	static inline wxString ECPassword; ///< the 32 digits of its MD5 digest, or empty
	static inline bool ECZlib = false; ///< answers may be compressed
	/// "host:port" of each daemon that has proved to know the password, the last one first, with blanks
	/// between. Whoever listens there must do so.
	static inline wxString ECProven;

	// The main window; -1: the toolkit chooses.
	static inline int32_t MainXPos = 0;
	static inline int32_t MainYPos = 0;
	static inline int32_t MainXSize = 0;
	static inline int32_t MainYSize = 0;
	static inline bool Maximized = false;

	// Where the dividers of pages stand, in pixels, and what is shown beside them.
	static constexpr int32_t FIRST_SPLITTER = 463;
	static inline int32_t ServerSplitter = 0;
	static inline int32_t TransferSplitter = 0;
	static inline bool ShowSources = false; ///< below the downloads
	static inline int32_t SharedSplitter = 0;
	static inline bool ShowPeers = false; ///< below the shared files
	static inline int32_t PeersShowMode = 0;

	/// Of the graphs, as 0xBBGGRR, which is what wxColour takes.
	static inline std::array<uint32_t, 15> StatColors{};

	/// Reads the window's settings and those of CPreferences from the toolkit's current configuration file.
	/// @param configDir ends with a separator
	static void Load(const wxString& configDir);
};
