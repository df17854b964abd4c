#pragma once

#include <cstdint>
#include <functional>

#include "app/Observable.h"
#include "gui/mirror/Core.h"
#include "gui/mirror/DaemonLog.h"
#include "gui/mirror/DownQueueRem.h"
#include "gui/mirror/FriendListRem.h"
#include "gui/mirror/IPFilterRem.h"
#include "gui/mirror/KadRoutingZoneRem.h"
#include "gui/mirror/KnownFilesRem.h"
#include "gui/mirror/MirrorChanges.h"
#include "gui/mirror/PollCycle.h"
#include "gui/mirror/PreferencesRem.h"
#include "gui/mirror/SearchListRem.h"
#include "gui/mirror/ServerConnectRem.h"
#include "gui/mirror/ServerListRem.h"
#include "gui/mirror/SharedFilesRem.h"
#include "gui/mirror/Statistics.h"
#include "gui/mirror/UpDownClientListRem.h"

/// What the daemon has, as it last told us, and the way to ask it for something. Main thread only.
class CMirror : public CObservable<MirrorChanges> {
public:
	using OnRefused = std::function<void(const wxString& reason)>;

	explicit CMirror(CCore& core) : m_core(core) {}

	/// Asks for what is no part of the updates. When the daemon refuses, whoever asked hears why, or else the
	/// log.
	void Ask(const CECPacket& question, CCore::OnReply onReply, OnRefused onRefused = {});
	/// Has the daemon do something, and asks what has become of it. A refusal is told likewise.
	void Do(const CECPacket& command, OnRefused onRefused = {});
	/// Has the daemon fetch something from the web. Without an address nothing happens, and the log says so.
	/// @param name of the tag for the address
	void FetchFromURL(ECOpCode command, ECTagName name, wxString url);

	/// Asks what is new among files, clients, servers and friends, unless the last answer is still on its
	/// way.
	void RequestUpdate();
	/// Asks what the current search has found, likewise.
	void RequestResults() { searchlist.RequestResults(); }
	/// Asks for the numbers, the connection state and the new lines of the log, likewise.
	void RequestStatistics();
	void LogRefusedCommand(const CECPacket& command, const wxString& reason);
	/// Asks at once what the daemon has logged, and whether a line for the user's eyes stands behind the last
	/// one with the text.
	void LookForAlarmBehind(const wxString& text, std::function<void(bool isThere)> onDone);
	/// Asks for what is due. Call it once a second.
	/// @param page which the user looks at
	void Poll(Page page);

	/// The connection to the daemon has broken. What stands here is old until it is back.
	void OnConnectionBroken();
	/// It is back: the daemon tells all anew.
	/// @param isOtherDaemon nothing that we know of its objects holds any longer, their ids included
	void OnConnectionBack(bool isOtherDaemon);
	[[nodiscard]] bool IsConnected() const { return m_core.IsConnected(); }
	/// Whether the user has wanted something that wasn't done, as the connection was or is broken.
	[[nodiscard]] bool HasLostCommand() const { return m_hasLostCommand; }
	/// Whether the daemon has told all files, clients, servers and friends since its start: what isn't here,
	/// it doesn't have.
	[[nodiscard]] bool HasToldAll() const { return m_hasToldAll; }
	/// Whether the daemon's folders are also ours.
	[[nodiscard]] bool IsConnectedToLocalMachine() const { return m_core.IsConnectedToLocalMachine(); }

	/// Has the daemon empty its log.
	void ResetLog();
	/// Tells all pages of a change that came another way than with an answer of the above.
	void Tell(const MirrorChanges& changes) { NotifyObservers(changes); }

	CKnownFilesRem knownfiles;
	CUpDownClientListRem clientlist;
	CServerListRem serverlist{*this};
	CFriendListRem friendlist{*this};
	CSearchListRem searchlist{*this};
	CDownQueueRem downloadqueue{*this}; ///< commands
	CSharedFilesRem sharedfiles{*this}; ///< commands
	CServerConnectRem serverconnect{*this};
	CKadRoutingZoneRem kademlia{*this};
	CIPFilterRem ipfilter{*this}; ///< commands
	CStatistics statistics{*this};
	CPreferencesRem preferences{*this}; ///< the daemon's

private:
	/// Calls it with each list that updates are about, and with the place for its ids in the changes.
	template <typename Function>
	void ForEachList(MirrorChanges& changes, Function function)
	{
		function(knownfiles, changes.files);
		function(clientlist, changes.clients);
		function(serverlist, changes.servers);
		function(friendlist, changes.friends);
	}

	void OnUpdate(const CECPacket& answer);
	/// Returns how many are new.
	std::size_t TakeObjects(const CECPacket& answer, MirrorChanges& changes);
	void ForgetAll();
	void LogRefusedQuestion(const wxString& reason) const;
	void AskForStatistics(const std::function<void()>& onDone);
	/// Returns how many lines of the log it had.
	std::size_t OnStatistics(const CECPacket& answer);

	CCore& m_core;
	bool m_isUpdateDue = false;      ///< asked for, and not yet here
	bool m_wasUpdateRefused = false; ///< the last one
	bool m_isToldAnew = false;       ///< the daemon tells all objects once more
	bool m_hasToldAll = false;
	bool m_hasLostCommand = false; ///< until the connection is back
	bool m_areStatisticsDue = false;
	CDaemonLog m_log;
	PollCycle m_cycle;
	// Calls of Poll.
	static constexpr int64_t LONG_AGO = -1'000'000;
	int64_t m_seconds = 0;
	int64_t m_treeAsked = LONG_AGO;
	int64_t m_historyAsked = LONG_AGO;
};
