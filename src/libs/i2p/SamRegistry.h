#pragma once

#include <memory>

#include <wx/string.h>

class CSam;
class wxEvtHandler;

/// The stream sessions of this process by their private keys. New streams are opened through one of them.
/// Any thread.
namespace sam_registry {

/// Null when there is a session with this key already. An empty key asks for a session that gets its key
/// later.
[[nodiscard]] std::shared_ptr<CSam> NewServerSession(
    wxEvtHandler& owner, const wxString& privateKey, const wxString& options);

/// The session with this key, or with an empty one the first of all; null when there is none.
[[nodiscard]] std::shared_ptr<CSam> FindSession(const wxString& privateKey);

/// The session has got its key.
void SetDestKey(CSam& session, const wxString& privateKey);

/// The id under which the router knows the session with this key.
[[nodiscard]] wxString GetSessionId(const wxString& privateKey);
/// The id is taken: the next session with this key gets another one.
void ChangeSessionId(const wxString& privateKey);

/// Its owner gives the session up: it is closed and not found any more.
void Release(CSam& session);

} // namespace sam_registry
