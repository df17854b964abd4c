#pragma once

#include <filesystem>
#include <string>

#include "daemon/transfers/ScriptedPeer.h"
#include "daemon/transfers/messages/BlockMessages.h"
#include "daemon/transfers/messages/Hello.h"
#include "data/ProtocolNumbers.h"
#include "libs/common/LoopTimer.h"

/// A daemon that shares the directory "Shared". Its time stands still unless the test moves it.
class SharingDaemon {
public:
	SharingDaemon()
	{
		const auto makeDirectory = [&](const char* name) {
			std::filesystem::create_directories(settings.File(name));
			return CPath(wxString::FromUTF8(settings.File(name)));
		};
		settings.Prefs().GetCategory(0).incomingDir = makeDirectory("Incoming");
		settings.Prefs().SetSharedFolders({makeDirectory("Shared")});
		CPreferences::Nick = "Daemon";
		CPreferences::MaxUpload = 0;
		m_ticks.CallAfter(TICK);
	}
	~SharingDaemon()
	{
		CThreadScheduler::Terminate();
		i2p.loop.RunPending(); // what files were hashed
	}
	SharingDaemon(const SharingDaemon&) = delete;
	SharingDaemon& operator=(const SharingDaemon&) = delete;

	/// Nobody has written it lately, so that it is hashed at once.
	std::filesystem::path Write(const std::string& name, const std::string& content)
	{
		const std::filesystem::path path = settings.File("Shared/" + name);
		WriteWholeFile(path, content);
		last_write_time(path, last_write_time(path) - std::chrono::hours(1));
		return path;
	}
	/// Null as long as no file of that name is shared.
	[[nodiscard]] CKnownFile* Find(const std::string& name) const
	{
		for (CKnownFile* file : peer.transfers.sharedfiles->CopyFileList()) {
			if (file->GetFileName().GetNative() == name) {
				return file;
			}
		}
		return nullptr;
	}
	CKnownFile& Share(const std::string& name, const std::string& content)
	{
		Write(name, content);
		peer.transfers.sharedfiles->Reload();
		EXPECT_TRUE(i2p.loop.RunUntil([&] { return Find(name) != nullptr; }));
		return *Find(name);
	}
	[[nodiscard]] CUploadQueue& Queue() const { return *peer.transfers.uploadqueue; }

	Settings settings;
	I2PNetwork i2p;
	Peer peer{i2p, settings, 1};

private:
	static constexpr std::chrono::milliseconds TICK{5};

	CLoopTimer m_ticks{[this] {
		Queue().Process(peer.transfers.Now());
		m_ticks.CallAfter(TICK);
	}};
};

/// Somebody who wants a file from the daemon.
class ScriptedDownloader : public ScriptedPeer {
public:
	/// @param number from which the user hash is made
	ScriptedDownloader(SharingDaemon& daemon, uint8_t number) : ScriptedPeer(daemon.i2p), m_daemon(daemon)
	{
		CMD4Hash userHash;
		userHash[0] = number;
		CMemFile hello;
		WriteHello(hello, {.userHash = userHash, .nick = "Stranger", .udpDest = {}});
		Connect(daemon.peer);
		Send({hello, OP_EDONKEYPROT, OP_HELLO});
		EXPECT_GT(WaitFor(OP_HELLOANSWER).size(), 100U);
	}

	using ScriptedPeer::Send;
	void Ask(uint8_t opcode, const CKnownFile& file)
	{
		CMemFile out;
		out.WriteHash(file.GetFileHash());
		Send({out, OP_EDONKEYPROT, opcode});
	}
	/// At once: nobody else wants one.
	void GetSlot(const CKnownFile& file)
	{
		Ask(OP_STARTUPLOADREQ, file);
		EXPECT_EQ(WaitFor(OP_ACCEPTUPLOADREQ), "");
	}
	void AskForBlock(const CKnownFile& file, const ByteRange& block)
	{
		Send(WriteBlockRequest({.file = file.GetFileHash(), .blocks = {block}}, false));
	}
	/// What the daemon knows of him.
	[[nodiscard]] CUpDownClient& AtDaemon() const
	{
		return *m_daemon.peer.transfers.clientlist->FindClientByDest(GetDest());
	}

private:
	SharingDaemon& m_daemon;
};
