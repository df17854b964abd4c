#pragma once

#include <csignal>
#include <filesystem>
#include <map>
#include <memory>
#include <string>

#include <gtest/gtest.h>

#include "app/LinkHandover.h"
#include "daemon/core/Home.h"
#include "data/CFile.h"
#include "data/MemFile.h"
#include "kademlia/routing/Contact.h"
#include "support/Program.h"

/// A daemon that takes part in the Kademlia network alone.
class KadDaemon {
public:
	using Files = std::map<std::string, std::string>; // by name

	/// @param nodes what its "nodes.dat" holds at the start
	/// @param shared what lies in the directory that it shares
	KadDaemon(uint16_t routerPort, const std::string& nodes, const Files& shared = {}, Values settings = {})
	    : m_home(WithKad(routerPort, std::move(settings))), m_nodes(nodes)
	{
		std::filesystem::create_directory(File("Shared"));
		for (const auto& [name, content] : shared) {
			WriteWholeFile(File("Shared/" + name), content);
		}
		WriteWholeFile(File("shareddir.dat"), File("Shared") + "\n");
		StartAtOnce();
	}

	/// Without a rest for its keys, which the router has to forgive when this isn't the first start. And as
	/// if it knew many nodes, of which one answers soon.
	void StartAtOnce()
	{
		std::filesystem::remove(m_home.File("i2psessions.dat"));
		if (!m_nodes.empty()) {
			WriteWholeFile(m_home.File("nodes.dat"), m_nodes);
		}
		Start();
	}
	void Start()
	{
		std::filesystem::remove(m_home.File("logfile")); // so that nobody reads the old one
		m_log = LogFile(m_home.File("logfile"));
		m_program = std::make_unique<Program>("orvexd", m_home.With({}));
	}
	std::string WaitForLog(const std::string& text)
	{
		return m_log.WaitFor(text, [this] { return m_program->HasEnded(); });
	}
	/// From its beginning, for what may happen at any time.
	[[nodiscard]] LogFile GetLog() const { return LogFile(m_home.File("logfile")); }
	/// As a second program would that was started with the link. It may still wait for the first one.
	void Add(const std::string& link) const
	{
		const CLinkHandover handover(wxString::FromUTF8(m_home.File("")));
		EXPECT_TRUE(handover.AddLines({wxString::FromUTF8(link)}));
	}
	/// The file that it has downloaded.
	[[nodiscard]] std::string GetDownload(const std::string& name) const
	{
		return ReadWholeFile(m_home.File("Incoming/" + name));
	}
	void End()
	{
		m_program->SendSignal(SIGTERM);
		EXPECT_EQ(m_program->WaitForEnd(), 0);
	}
	void Kill()
	{
		m_program->SendSignal(SIGKILL);
		EXPECT_EQ(m_program->WaitForEnd(), -SIGKILL);
	}
	[[nodiscard]] std::string File(const std::string& name) const { return m_home.File(name); }
	/// Where its datagrams arrive, or its streams.
	[[nodiscard]] CI2PAddress GetDestination(const std::string& key = "udpPrivKey") const
	{
		const std::string settings = ReadWholeFile(m_home.File("orvex.conf"));
		const std::size_t found = settings.find("\n" + key + "=");
		return CI2PAddress::FromDestinationText(
		    std::string_view(settings).substr(found + key.size() + 2, CI2PAddress::TEXT_SIZE));
	}
	/// Where remote controls connect.
	[[nodiscard]] uint16_t GetRemotePort() const { return m_home.WaitForRemotePort(); }
	[[nodiscard]] CUInt128 GetId() const
	{
		CFile file(CPath(wxString::FromUTF8(m_home.File("preferencesKad.dat"))));
		(void)file.ReadUInt16();
		return file.ReadUInt128();
	}

private:
	static Values WithKad(uint16_t routerPort, Values settings)
	{
		settings.merge(Values{
		    {"Debug/Cat_KnownFileList", "1"},
		    {"Debug/Cat_Remote Client Protocol", "1"},
		    {"Pelda/Autoconnect", "1"},
		    {"Pelda/ConnectToED2K", "0"},
		    {"Pelda/ConnectToKad", "1"},
		    {"Pelda/VerboseDebug", "1"},
		    {"i2p/I2PInboundHops", "1"},
		    {"i2p/I2POutboundHops", "1"},
		    {"i2p/I2PSamTcpPort", std::to_string(routerPort)},
		});
		return settings;
	}

	Home m_home;
	std::string m_nodes;
	LogFile m_log{m_home.File("logfile")};
	std::unique_ptr<Program> m_program;
};

/// A list to begin with, as one finds it on web sites.
[[nodiscard]] inline std::string MakeNodes(const CUInt128& id, const CI2PAddress& dest)
{
	CMemFile file;
	for (const uint32_t word : {0U, 3U, 1U, 1U}) {
		file.WriteUInt32(word);
	}
	Kademlia::CContact({id, dest, {}}, 0).Write(file, Kademlia::CContact::Form::Kad2);
	const auto bytes = file.GetData();
	return {bytes.begin(), bytes.end()};
}
