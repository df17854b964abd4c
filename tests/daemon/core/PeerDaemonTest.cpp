#include <gtest/gtest.h>

#include "Home.h"
#include "daemon/core/Stranger.h"
#include "daemon/transfers/peers/Friend.h"
#include "support/Mutate.h"
#include "support/Program.h"

namespace {

/// A daemon that peers can call, and one of them.
struct CallableDaemon {
	/// @param isFriend the peer is a friend of the user
	explicit CallableDaemon(Values settings = {}, bool isFriend = false)
	    : home([&] {
		      settings.merge(SettingsFor(router));
		      return settings;
	      }())
	{
		if (isFriend) {
			CMemFile friends;
			friends.WriteUInt8(0x0E);
			friends.WriteUInt32(1);
			WriteFriend(friends, {.userHash = {},
			                         .dest = CI2PAddress::FromDestinationText(peer.destination),
			                         .name = "Friend"});
			WriteWholeFile(home.File("zqfriends.met"), std::string(AsCharacters(friends.GetData())));
		}
		program = std::make_unique<Program>("orvexd", home.With({}));
		log.WaitFor("Connection to the underlying I2P network successful");
		for (const RouterSession& session : router.GetSessions()) {
			if (session.style == "STREAM" && session.destination != peer.destination) {
				destination = session.destination;
			}
		}
	}

	/// A new stream to it, which has sent these bytes.
	[[nodiscard]] SamClient Send(const SamSession& from, std::string_view bytes) const
	{
		SamClient stream = from.Connect(destination);
		EXPECT_EQ(stream.ReadLine(), "STREAM STATUS RESULT=OK");
		stream.Send(bytes);
		return stream;
	}

	Router router;
	SamSession peer{router.GetPort(), "STREAM", "peer"};
	Home home;
	std::unique_ptr<Program> program;
	LogFile log{home.File("logfile")};
	std::string destination;
};

/// A message of one kind after another, with this payload.
class Messages {
public:
	std::string Make(std::span<const uint8_t> bytes)
	{
		constexpr unsigned KINDS = OP_REQUESTSOURCES2 - OP_HELLO + 1;
		CMemFile payload;
		payload.WriteBytes(bytes);
		const unsigned number = m_count++;
		return BytesOf(CPacket(payload, number % 2 == 0 ? OP_EDONKEYPROT : OP_PELDAPROT,
		    static_cast<uint8_t>(OP_HELLO + number / 2 % KINDS)));
	}

private:
	unsigned m_count = 0;
};

} // namespace

TEST(PeerDaemon, AnswersAHelloWhateverOthersSend)
{
	CallableDaemon daemon;
	const std::string hello = MakeHello();
	const SamSession vandals(daemon.router.GetPort(), "STREAM", "vandals");
	std::vector<SamClient> streams;
	const auto send = [&](std::string_view bytes) {
		streams.push_back(daemon.Send(vandals, bytes));
		if (streams.size() == 8) {
			streams.clear();
		}
	};
	ForEachMutation({BytesOf(hello.substr(0, 60))},
	    [&](std::span<const uint8_t> bytes) { send(AsCharacters(bytes)); }, {.rounds = 100});
	Messages messages;
	ForEachMutation({std::vector<uint8_t>(MD4HASH_LENGTH + 8)},
	    [&](std::span<const uint8_t> bytes) { send(hello + messages.Make(bytes)); }, {.rounds = 100});
	streams.clear();

	SamClient stream = daemon.Send(daemon.peer, hello);
	const std::string header = stream.Read(CPacket::HEADER_SIZE);
	ASSERT_EQ(header.size(), CPacket::HEADER_SIZE);
	EXPECT_EQ(header[0], OP_EDONKEYPROT);
	EXPECT_EQ(header[5], OP_HELLOANSWER);

	daemon.program->SendSignal(SIGTERM);
	EXPECT_EQ(daemon.program->WaitForEnd(), 0);
	EXPECT_EQ(daemon.program->GetOutput().find("ssertion"), std::string::npos) << daemon.program->GetOutput();
	EXPECT_FALSE(daemon.home.Content("cryptkey.dat").empty());
}

TEST(PeerDaemon, TakesAChatMessageAndShowsItsFilesToWhomTheUserWants)
{
	CMemFile chat;
	chat.WriteString("Hello");
	const std::string bytes = MakeHello() + BytesOf(CPacket(chat, OP_EDONKEYPROT, OP_MESSAGE)) +
	                          BytesOf(CPacket(OP_ASKSHAREDDIRS, 0, OP_EDONKEYPROT));
	constexpr char YES = OP_ASKSHAREDDIRSANS;
	constexpr char NO = OP_ASKSHAREDDENIEDANS;
	for (const auto& [policy, isFriend, answer] : std::vector<std::tuple<std::string, bool, char>>{
	         {"0", false, YES}, {"1", false, NO}, {"1", true, YES}, {"2", true, NO}}) {
		CallableDaemon daemon(
		    {{"Pelda/SeeShare", policy}, {"Pelda/VerboseDebug", "1"}, {"Debug/Cat_ED2k Client", "1"}},
		    isFriend);
		SamClient stream = daemon.Send(daemon.peer, bytes);
		EXPECT_EQ(WaitForOne(stream, std::string{YES, NO}), answer) << policy << isFriend;
		daemon.log.WaitFor("): 5 characters");
	}
}
