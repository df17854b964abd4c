#include <gtest/gtest.h>

#include "Home.h"
#include "daemon/transfers/messages/Hello.h"
#include "data/MemFile.h"
#include "data/Packet.h"
#include "data/ProtocolNumbers.h"
#include "libs/common/Bytes.h"
#include "support/Mutate.h"
#include "support/Program.h"
#include "support/SamClient.h"

namespace {

/// A daemon that peers can call.
struct CallableDaemon {
	CallableDaemon()
	{
		log.WaitFor("Connection to the underlying I2P network successful");
		for (const RouterSession& session : router.GetSessions()) {
			destination = session.style == "STREAM" ? session.destination : destination;
		}
	}

	/// A new stream to it, which has sent these bytes.
	[[nodiscard]] SamClient Send(const SamSession& peer, std::string_view bytes) const
	{
		SamClient stream = peer.Connect(destination);
		EXPECT_EQ(stream.ReadLine(), "STREAM STATUS RESULT=OK");
		stream.Send(bytes);
		return stream;
	}

	Router router;
	Home home{SettingsFor(router)};
	Program program{"orvexd", home.With({})};
	LogFile log{home.File("logfile")};
	std::string destination;
};

std::string MakeHello()
{
	CMD4Hash userHash;
	userHash[0] = 9;
	CMemFile out;
	WriteHello(out, {.userHash = userHash, .nick = "Stranger", .udpDest = {}});
	CPacket packet(out, OP_EDONKEYPROT, OP_HELLO);
	return std::string(AsCharacters(packet.GetPacket()));
}

} // namespace

TEST(PeerDaemon, AnswersAHelloWhateverOthersSend)
{
	CallableDaemon daemon;
	const std::string hello = MakeHello();
	const SamSession vandals(daemon.router.GetPort(), "STREAM", "vandals");
	std::vector<SamClient> streams;
	ForEachMutation({BytesOf(hello.substr(0, 60))},
	    [&](std::span<const uint8_t> bytes) {
		    streams.push_back(daemon.Send(vandals, AsCharacters(bytes)));
		    if (streams.size() == 8) {
			    streams.clear();
		    }
	    },
	    {.rounds = 100});
	streams.clear();

	const SamSession peer(daemon.router.GetPort(), "STREAM", "peer");
	SamClient stream = daemon.Send(peer, hello);
	const std::string header = stream.Read(CPacket::HEADER_SIZE);
	ASSERT_EQ(header.size(), CPacket::HEADER_SIZE);
	EXPECT_EQ(header[0], OP_EDONKEYPROT);
	EXPECT_EQ(header[5], OP_HELLOANSWER);

	daemon.program.SendSignal(SIGTERM);
	EXPECT_EQ(daemon.program.WaitForEnd(), 0);
	EXPECT_FALSE(daemon.home.Content("cryptkey.dat").empty());
}
