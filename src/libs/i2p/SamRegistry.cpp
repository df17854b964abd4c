/*
 * Keeps a map from private keys to stream sessions, and a count of id changes by key, both under
 * one lock. The map holds weak pointers, so an entry doesn't keep its session alive and may
 * outlive it. A session starts under its key or a temporary one, SetDestKey moves it to the real
 * key and Release takes it out.
 */
#include "libs/i2p/SamRegistry.h"

#include <algorithm>
#include <map>
#include <mutex>

#include "libs/common/Format.h"
#include "libs/i2p/SamCommands.h"
#include "libs/i2p/SamSession.h"

namespace {

std::mutex g_lock;
std::map<wxString, std::weak_ptr<CSam>> g_sessions; // their owners hold them
uint64_t g_temporaryKeys = 0;
std::map<wxString, unsigned> g_changedIds; // how often, by private key

// Call it with g_lock held. It compares the objects, since a session may stand under a temporary
// key.
auto FindEntry(const CSam& session)
{
	return std::ranges::find_if(
	    g_sessions, [&](const auto& entry) { return entry.second.lock().get() == &session; });
}

} // namespace

std::shared_ptr<CSam> sam_registry::NewServerSession(
    wxEvtHandler& owner, const wxString& privateKey, const wxString& options)
{
	const std::scoped_lock lock(g_lock);
	const wxString key =
	    privateKey.empty() ? (CFormat("temp_%lld") % ++g_temporaryKeys).GetString() : privateKey;
	std::weak_ptr<CSam>& entry = g_sessions[key];
	// An entry whose session is gone counts as free and is used again.
	if (!entry.expired()) {
		return nullptr;
	}
	auto session = std::make_shared<CSam>(privateKey, options);
	session->SetOwner(&owner);
	entry = session;
	return session;
}

std::shared_ptr<CSam> sam_registry::FindSession(const wxString& privateKey)
{
	const std::scoped_lock lock(g_lock);
	const auto found = privateKey.empty() ? g_sessions.begin() : g_sessions.find(privateKey);
	return found == g_sessions.end() ? nullptr : found->second.lock();
}

void sam_registry::SetDestKey(CSam& session, const wxString& privateKey)
{
	session.SetDestKey(privateKey);
	const std::scoped_lock lock(g_lock);
	const auto entry = FindEntry(session);
	// When the key has an entry already, the session stays where it is.
	if (entry != g_sessions.end() && !g_sessions.contains(privateKey)) {
		auto node = g_sessions.extract(entry);
		node.key() = privateKey;
		g_sessions.insert(std::move(node));
	}
}

wxString sam_registry::GetSessionId(const wxString& privateKey)
{
	const std::scoped_lock lock(g_lock);
	const auto changed = g_changedIds.find(privateKey);
	const wxString id = sam_command::MakeSessionId(privateKey);
	// After two changes the id ends in "_2".
	return changed == g_changedIds.end() ? id : id + '_' + std::to_string(changed->second);
}

void sam_registry::ChangeSessionId(const wxString& privateKey)
{
	const std::scoped_lock lock(g_lock);
	++g_changedIds[privateKey];
}

void sam_registry::Release(CSam& session)
{
	{
		const std::scoped_lock lock(g_lock);
		if (const auto entry = FindEntry(session); entry != g_sessions.end()) {
			g_sessions.erase(entry);
		}
	}
	// Closing runs without the lock, which one thread can't take twice.
	session.SetOwner(nullptr);
	session.CloseSession();
}
