#pragma once

#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <memory>
#include <stdexcept>
#include <string>
#include <vector>

#include <gtest/gtest.h>

#include "daemon/core/Home.h"
#include "daemon/remote/RemoteClient.h"
#include "support/Program.h"

/// A new user's daemon: it knows its router and its password. Its user has nothing but a remote control.
class SteeredDaemon {
public:
	/// @param launcher a program that starts another one, and its arguments
	SteeredDaemon(
	    EventLoop& loop, const Router& router, Values settings = {}, std::vector<std::string> launcher = {})
	    : SteeredDaemon(loop, router.GetPort(), std::move(settings), std::move(launcher))
	{
	}
	SteeredDaemon(
	    EventLoop& loop, uint16_t routerPort, Values settings = {}, std::vector<std::string> launcher = {})
	    : m_loop(loop), m_home(With(std::move(settings), {{"i2p/I2PSamTcpPort", std::to_string(routerPort)}}))
	{
		StartWith(std::move(launcher));
	}

	void StartWith(std::vector<std::string> launcher)
	{
		m_command = std::move(launcher);
		m_command.push_back(PathOfProgram("orvexd"));
		Start();
	}

	void Start()
	{
		std::filesystem::remove(m_home.File("logfile")); // so that nobody reads the old one
		m_program = std::make_unique<Program>(
		    m_command.front(), m_home.With({m_command.begin() + 1, m_command.end()}));
		m_port = m_home.WaitForRemotePort([this] { return m_program->HasEnded(); });
		Connect();
	}
	void End()
	{
		EXPECT_EQ(Ask(EC_OP_SHUTDOWN).GetOpCode(), EC_OP_NOOP);
		WaitForEnd();
	}
	void WaitForEnd()
	{
		m_remote.reset();
		EXPECT_EQ(m_program->WaitForEnd(), 0) << m_program->GetOutput();
	}
	void Restart()
	{
		End();
		Start();
	}
	/// Without a chance to save anything. It is started anew.
	void Kill()
	{
		EndWithoutWarning();
		Start();
	}
	void EndWithoutWarning()
	{
		m_remote.reset();
		m_program->SendSignal(SIGKILL);
		EXPECT_EQ(m_program->WaitForEnd(), -SIGKILL) << m_program->GetOutput();
	}
	[[nodiscard]] int GetProcess() const { return m_program->GetId(); }
	/// Where his settings and downloads lie.
	[[nodiscard]] std::string GetFolder() const { return m_home.File(""); }
	/// One more, until the next start. A daemon whose time flies may lose its patience during the login.
	[[nodiscard]] std::unique_ptr<RemoteClient> MakeRemoteControl() const
	{
		for (int tries = std::getenv(FastDaemons::SPEED_SETTING) == nullptr ? 1 : 5;; --tries) {
			auto remote = std::make_unique<RemoteClient>(m_loop, m_port);
			const int reply = remote->LogIn(PASSWORD_DIGEST).GetOpCode();
			if (reply == EC_OP_AUTH_OK || tries == 1) {
				EXPECT_EQ(reply, EC_OP_AUTH_OK);
				return remote;
			}
		}
	}

	template <typename... Tags>
	CECPacket Ask(ECOpCode opcode, Tags... tags)
	{
		CECPacket request(opcode);
		(request.AddTag(std::move(tags)), ...);
		return m_remote->Ask(request);
	}
	/// As by a remote control that has seen nothing yet: such a one is told everything.
	template <typename... Tags>
	CECPacket AskAnew(ECOpCode opcode, Tags... tags)
	{
		Connect();
		return Ask(opcode, std::move(tags)...);
	}
	/// Looks every now and then, as a remote control does.
	void WaitUntil(const std::string& what, const std::function<bool()>& condition)
	{
		const auto end = std::chrono::steady_clock::now() + PATIENCE;
		while (!condition()) {
			if (std::chrono::steady_clock::now() > end) {
				throw std::runtime_error(what + " never happened:\n" + GetLog());
			}
			m_loop.RunFor(std::chrono::milliseconds(50));
		}
	}
	[[nodiscard]] std::string GetLog() const { return m_home.Content("logfile"); }

	// --- What users do
	void Set(ECTagName group, CECTag setting)
	{
		CECTag settings = CECEmptyTag(group);
		settings.AddTag(std::move(setting));
		EXPECT_EQ(Ask(EC_OP_SET_PREFERENCES, std::move(settings)).GetOpCode(), EC_OP_NOOP);
	}
	void Share(const std::string& directory)
	{
		CECTag list(EC_TAG_DIRECTORIES_SHARED, 1U);
		list.AddTag(CECTag(EC_TAG_STRING, wxString::FromUTF8(directory)));
		Set(EC_TAG_PREFS_DIRECTORIES, std::move(list));
	}
	void JoinKadThrough(SteeredDaemon& other)
	{
		const CI2PAddress dest = other.GetDest(EC_TAG_OWN_UDP_DEST);
		EXPECT_EQ(
		    Ask(EC_OP_KAD_BOOTSTRAP_FROM_DEST, CECTag(EC_TAG_BOOTSTRAP_DEST, dest)).GetOpCode(), EC_OP_NOOP);
		WaitForKad();
	}
	void WaitForKad()
	{
		constexpr uint64_t IN_KAD = 0x04;
		WaitUntil("Connected to Kad", [this] { return (GetState().GetInt() & IN_KAD) != 0; });
	}
	/// Adds the server, and uses servers alone from now on.
	void ConnectTo(const std::string& server)
	{
		constexpr uint64_t HAS_SERVER = 0x01;
		(void)GetDest(EC_TAG_OWN_TCP_DEST);
		Set(EC_TAG_PREFS_CONNECTIONS, CECTag(EC_TAG_CONN_CONNECT_TO_ED2K, 1U));
		Set(EC_TAG_PREFS_CONNECTIONS, CECTag(EC_TAG_CONN_CONNECT_TO_KAD, 0U));
		Ask(EC_OP_KAD_STOP);
		EXPECT_EQ(
		    Ask(EC_OP_SERVER_ADD, CECTag(EC_TAG_SERVER_ADDRESS, wxString(server))).GetOpCode(), EC_OP_NOOP);
		EXPECT_EQ(Ask(EC_OP_SERVER_CONNECT).GetOpCode(), EC_OP_NOOP);
		WaitUntil("Connected to the server", [&] { return (GetState().GetInt() & HAS_SERVER) != 0; });
	}
	/// The result with this name, as soon as there is one.
	CECTag Search(uint8_t kind, const std::string& words, const std::string& name)
	{
		CECTag search(EC_TAG_SEARCH_TYPE, kind);
		search.AddTag(CECTag(EC_TAG_SEARCH_NAME, wxString::FromUTF8(words)));
		EXPECT_EQ(Ask(EC_OP_SEARCH_START, std::move(search)).GetOpCode(), EC_OP_STRINGS);
		return WaitForFile(EC_OP_SEARCH_RESULTS, name);
	}
	void Download(const CECTag& result)
	{
		const CMD4Hash hash = result.GetTagByNameSafe(EC_TAG_PARTFILE_HASH).GetMD4Data();
		EXPECT_EQ(
		    Ask(EC_OP_DOWNLOAD_SEARCH_RESULT, CECTag(EC_TAG_PARTFILE, hash)).GetOpCode(), EC_OP_STRINGS);
	}

	// --- What they see
	CECTag GetState() { return Ask(EC_OP_GET_CONNSTATE).GetTagByNameSafe(EC_TAG_CONNSTATE); }
	/// Where others reach him, when he is in the I2P network.
	CI2PAddress GetDest(ECTagName kind)
	{
		CI2PAddress dest;
		WaitUntil("A destination", [&] {
			dest = GetState().GetTagByNameSafe(kind).GetAddressData();
			return dest.IsValid();
		});
		return dest;
	}
	/// Waits until the file is in the list that answers the request.
	/// @param isReady tells whether it looks as it should
	CECTag WaitForFile(
	    ECOpCode list, const std::string& name, const std::function<bool(const CECTag&)>& isReady = {})
	{
		CECTag found;
		WaitUntil(name, [&] {
			for (const CECTag& file : Ask(list).GetChildren()) {
				if (file.GetTagByNameSafe(EC_TAG_PARTFILE_NAME).GetStringDataSTL() == name &&
				    (!isReady || isReady(file))) {
					found = file;
					return true;
				}
			}
			return false;
		});
		return found;
	}
	/// What lies in the folder for downloads.
	[[nodiscard]] std::string GetDownload(const std::string& name) const
	{
		return m_home.Content("Incoming/" + name);
	}

	/// Waits until the daemon keeps so much for others in Kad.
	void WaitForIndexed(ECTagName kind, uint64_t count)
	{
		WaitUntil("An entry in the index",
		    [&] { return Ask(EC_OP_GET_STATISTICS).GetTagByNameSafe(kind).GetInt() >= count; });
	}
	void WaitForDownload(const std::string& name)
	{
		WaitUntil("The end of the download", [&] {
			return std::filesystem::exists(m_home.File("Incoming/" + name)) &&
			       Ask(EC_OP_GET_DLOAD_QUEUE).GetChildren().empty();
		});
	}

private:
	void Connect() { m_remote = MakeRemoteControl(); }
	static Values With(Values settings, Values others)
	{
		settings.merge(others);
		return settings;
	}

	EventLoop& m_loop;
	Home m_home;
	std::vector<std::string> m_command;
	std::unique_ptr<Program> m_program;
	std::unique_ptr<RemoteClient> m_remote;
	uint16_t m_port = 0;
};
