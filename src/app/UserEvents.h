#pragma once

#include <cstdint>

#include <wx/string.h>

#include "data/MD4Hash.h"
#include "libs/common/Path.h"

/// The commands that the user has run when something happens. Each event has one for the daemon and one for
/// the graphical program. Main thread only.
class CUserEvents {
public:
	enum EventType { DownloadCompleted, NewChatSession, OutOfDiskSpace, ErrorOnCompletion };

	/// What a command can be told about a download.
	struct File {
		CPath fullName; ///< where it is now
		CPath name;
		CMD4Hash hash;
		uint64_t size = 0;
		uint32_t activeSeconds = 0;
	};

	[[nodiscard]] static unsigned GetCount();
	/// The event's part of its configuration keys.
	[[nodiscard]] static const wxString& GetKey(unsigned event);
	[[nodiscard]] static const wxString& GetDisplayName(unsigned event);

	[[nodiscard]] static bool IsCoreCommandEnabled(unsigned event) { return *GetCoreEnableVar(event); }
	[[nodiscard]] static bool IsGUICommandEnabled(unsigned event) { return *GetGUIEnableVar(event); }
	// The variables behind the configuration keys; they live as long as the program.
	[[nodiscard]] static bool* GetCoreEnableVar(unsigned event);
	[[nodiscard]] static wxString* GetCoreCommandVar(unsigned event);
	[[nodiscard]] static bool* GetGUIEnableVar(unsigned event);
	[[nodiscard]] static wxString* GetGUICommandVar(unsigned event);

	/// The graphical program calls this once: from then on its own commands are run.
	static void UseGUICommands();

	/// Runs the event's command, if there is one and it is enabled, and doesn't wait for it.
	static void ProcessEvent(EventType event, const File& file);
	/// @param text the sender of NewChatSession, the partition of OutOfDiskSpace
	static void ProcessEvent(EventType event, const wxString& text);
};
