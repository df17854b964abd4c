#pragma once

#include <functional>

#include "app/Observable.h"
#include "gui/mirror/Core.h"
#include "gui/mirror/KnownFilesRem.h"
#include "gui/mirror/MirrorChanges.h"

/// What the daemon has, as it last told us, and the way to ask it for something. Main thread only.
class CMirror : public CObservable<MirrorChanges> {
public:
	using OnRefused = std::function<void(const wxString& reason)>;

	explicit CMirror(CCore& core) : m_core(core) {}

	/// Asks for what is no part of the updates. A refusal goes to the log.
	void Ask(const CECPacket& question, CCore::OnReply onReply);
	/// Has the daemon do something. When it refuses, whoever asked hears why, or else the log.
	void Do(const CECPacket& command, OnRefused onRefused = {});
	/// Asks what is new among files, clients, servers and friends, unless the last answer is still on its
	/// way.
	void RequestUpdate();

	CKnownFilesRem knownfiles;

private:
	void OnUpdate(const CECPacket& answer);

	CCore& m_core;
	bool m_isUpdateDue = false; ///< asked for, and not yet here
};
