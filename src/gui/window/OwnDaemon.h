#pragma once

#include <ctime>
#include <optional>

#include "gui/window/ConnectDlg.h"

/// The login to the daemon that runs on the same configuration folder, as its files tell it. None when it
/// takes no remote controls now. It isn't remembered: it would replace one to another machine, and grow old.
/// @param configDir ends with a separator
[[nodiscard]] std::optional<CoreLogin> FindOwnDaemon(const wxString& configDir);

/// Tells one start of that daemon from the next; -1 when it takes no remote controls now.
[[nodiscard]] time_t GetStartOfOwnDaemon(const wxString& configDir);

/// A remembered login after the daemon has taken another password or port, which is in the settings now.
/// @param password the digits of its digest, empty when it is the old one
/// @param oldPort of the daemon; the login has another one when it goes through a tunnel, and keeps that
[[nodiscard]] CoreLogin RenewLogin(CoreLogin login, const wxString& password, uint32_t oldPort);
