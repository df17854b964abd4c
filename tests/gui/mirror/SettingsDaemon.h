/*
 * Plays the daemon's side of the settings without a socket. Requests queue up until AnswerAll, so
 * a test decides when replies arrive. The groups start from a fresh CPreferences, are changed by
 * the window's requests or by Set, and are what the next question for preferences gets. Through
 * isGone, refusal and onSet a test bends the answers.
 */
#pragma once

#include <deque>
#include <functional>
#include <map>
#include <optional>
#include <utility>
#include <vector>

#include "gui/mirror/Core.h"
#include "prefs/ECPrefsPacket.h"
#include "prefs/Preferences.h"
#include "support/TempDir.h"

/// A daemon that keeps its settings as it is told them, and answers later.
class SettingsDaemon : public CCore {
public:
	SettingsDaemon()
	{
		const TempDir home;
		for (const CECTag& group :
		    CEC_Prefs_Packet(CPreferences(wxString::FromUTF8(home.File(""))), 0xFFFF).GetChildren()) {
			groups[group.GetTagName()] = group;
		}
	}

	void SendRequest(const CECPacket& request, OnReply onReply) override
	{
		m_requests.emplace_back(request, std::move(onReply));
	}
	[[nodiscard]] bool IsRequestQueueFull() const override { return false; }
	[[nodiscard]] bool IsConnectedToLocalMachine() const override { return isLocal; }
	bool isLocal = true;
	bool isGone = false; ///< the connection breaks before it answers

	/// Until nobody asks any more.
	void AnswerAll()
	{
		while (!m_requests.empty()) {
			// Taken out of the queue before the handler runs, since the handler may send another
			// request, which is then answered in the same loop.
			const auto [request, onReply] = std::move(m_requests.front());
			m_requests.pop_front();
			onReply(Answer(request));
		}
	}

	CECPacket Answer(const CECPacket& request)
	{
		if (isGone) {
			return {EC_OP_FAILED, {CECTag(EC_TAG_STRING, "gone")}};
		}
		if (request.GetOpCode() == EC_OP_GET_PREFERENCES) {
			CECPacket reply(EC_OP_SET_PREFERENCES, request.GetDetailLevel());
			for (const auto& [name, group] : groups) {
				reply.AddTag(CECTag(group));
			}
			return reply;
		}
		if (request.GetOpCode() == EC_OP_GET_STATISTICS) {
			return CECPacket(EC_OP_STATISTICS);
		}
		if (request.GetOpCode() == EC_OP_GET_UPDATE) {
			return CECPacket(EC_OP_SHARED_FILES);
		}
		// Plain questions have returned above, so this list holds only what was meant to change
		// something.
		commands.push_back(request);
		if (request.GetOpCode() == EC_OP_SET_PREFERENCES) {
			for (const CECTag& group : request.GetChildren()) {
				// A group is replaced whole: a setting that the request leaves out is gone
				// afterwards.
				groups[group.GetTagName()] = group;
			}
			onSet();
		}
		return refusal.value_or(CECPacket(EC_OP_NOOP));
	}

	/// Another remote control makes a setting what it wants.
	void Set(ECTagName group, const CECTag& setting)
	{
		CECTag changed = CECEmptyTag(group);
		changed.AddTag(CECTag(setting));
		for (const CECTag& other : groups[group].GetChildren()) {
			if (other.GetTagName() != setting.GetTagName()) {
				changed.AddTag(CECTag(other));
			}
		}
		groups[group] = changed;
	}
	[[nodiscard]] const CECTag& Get(ECTagName group, ECTagName setting)
	{
		// Asking for an unknown group creates an empty one, which is why this method isn't const.
		return groups[group].GetTagByNameSafe(setting);
	}

	std::map<uint16_t, CECTag> groups;
	std::vector<CECPacket> commands;
	std::optional<CECPacket> refusal;
	std::function<void()> onSet = [] {};

private:
	std::deque<std::pair<CECPacket, OnReply>> m_requests;
};
