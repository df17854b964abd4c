#include <gtest/gtest.h>

#include "data/CFile.h"
#include "data/MemFile.h"
#include "kademlia/routing/Contact.h"
#include "router/Router.h"
#include "support/Program.h"

namespace {

/// "secret"
const std::string PASSWORD_DIGEST = "5EBE2294ECD0E0F08EAB7690D2A6EE69";

/// A daemon that takes part in the Kademlia network alone.
class KadDaemon {
public:
	/// @param nodes what its "nodes.dat" holds at the start
	KadDaemon(const Router& router, const std::string& nodes)
	{
		WriteWholeFile(m_dir.File("orvex.conf"),
		    "[ExternalConnect]\nAcceptExternalConnections=1\nECPort=0\nECPassword=" + PASSWORD_DIGEST +
		        "\n[Pelda]\nAutoconnect=1\nConnectToKad=1\nConnectToED2K=0\nIncomingDir=" +
		        m_dir.File("Incoming") +
		        "\n[i2p]\nI2PServerInternal=0\nI2PSamTcpPort=" + std::to_string(router.GetPort()) + "\n");
		if (!nodes.empty()) {
			WriteWholeFile(m_dir.File("nodes.dat"), nodes);
		}
		m_program = std::make_unique<Program>("orvexd", std::vector{"--config-dir=" + m_dir.Path().string()});
	}

	void WaitForLog(const std::string& text) { m_log.WaitFor(text); }
	void End()
	{
		m_program->SendSignal(SIGTERM);
		EXPECT_EQ(m_program->WaitForEnd(), 0);
	}
	[[nodiscard]] CUInt128 GetId() const
	{
		CFile file(CPath(wxString::FromUTF8(m_dir.File("preferencesKad.dat"))));
		(void)file.ReadUInt16();
		return file.ReadUInt128();
	}
	[[nodiscard]] std::string GetNodes() const { return ReadWholeFile(m_dir.File("nodes.dat")); }

private:
	TempDir m_dir;
	LogFile m_log{m_dir.File("logfile")};
	std::unique_ptr<Program> m_program;
};

CI2PAddress GetDatagramDestination(const Router& router)
{
	for (const RouterSession& session : router.GetSessions()) {
		if (session.style == "DATAGRAM") {
			return CI2PAddress::FromDestinationText(session.destination);
		}
	}
	return {};
}

/// A list to begin with, as one finds it on web sites.
std::string MakeNodes(const CUInt128& id, const CI2PAddress& dest)
{
	CMemFile file;
	for (const uint32_t word : {0U, 3U, 1U, 1U}) {
		file.WriteUInt32(word);
	}
	Kademlia::CContact({id, dest, {}}, 0).Write(file, Kademlia::CContact::Form::Kad2);
	const auto bytes = file.GetData();
	return {bytes.begin(), bytes.end()};
}

TEST(KademliaDaemons, FindOneAnotherThroughAListOfNodes)
{
	Router router;
	KadDaemon first(router, "");
	first.WaitForLog("Kad started.");
	const std::string nodes = MakeNodes(first.GetId(), GetDatagramDestination(router));

	KadDaemon second(router, nodes);
	second.WaitForLog("Connected to Kad (ok)");
	first.WaitForLog("Connected to Kad (ok)");
	KadDaemon third(router, nodes);
	third.WaitForLog("Connected to Kad (ok)");

	third.End();
	EXPECT_NE(third.GetNodes(), nodes) << "it has written whom it knows";
	second.End();
	first.End();
}

} // namespace
