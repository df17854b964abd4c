#pragma once

#include <chrono>

#include <wx/string.h>

class CPath;

/// Private keys rest between two sessions. A router that gets one back sooner says yes, and a moment later
/// ends the new session together with the old one, without a word. Main thread.
namespace key_rest {

/// Remembers in this file what the next run of the program has to know.
void UseFile(const CPath& file);
/// Ten seconds, where nobody asks for another length.
void SetLength(std::chrono::milliseconds length);

/// The router is asked for a session with the key.
void Begin(const wxString& privateKey);
/// The session is closed.
void End(const wxString& privateKey);
/// How long the key still has to rest; 0 when it may be used.
/// @param silence of the router before it greeted us just now. After a long one it was hanging, and hears
/// only now that earlier sessions have ended.
[[nodiscard]] std::chrono::milliseconds GetRest(
    const wxString& privateKey, std::chrono::milliseconds silence = {});

} // namespace key_rest
