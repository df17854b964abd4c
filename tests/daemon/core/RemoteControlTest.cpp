#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <memory>

#include <gtest/gtest.h>

#include "app/LinkHandover.h"
#include "daemon/core/SteeredDaemon.h"
#include "daemon/remote/RemoteClient.h"
#include "support/Program.h"

namespace {

/// A real daemon without an I2P router.
class RemoteControl : public testing::Test {
protected:
	RemoteControl() { Start(); }

	void Start()
	{
		daemon = std::make_unique<Program>("orvexd", home.With({"--log-stdout"}));
		daemon->WaitFor("Orvex is running.");
		port = home.WaitForRemotePort();
	}

	/// One that has logged in.
	std::unique_ptr<RemoteClient> Connect()
	{
		auto client = std::make_unique<RemoteClient>(loop, port);
		EXPECT_EQ(client->LogIn(PASSWORD_DIGEST).GetOpCode(), EC_OP_AUTH_OK);
		return client;
	}

	[[nodiscard]] std::ptrdiff_t OpenSockets() const
	{
		const std::string files = "/proc/" + std::to_string(daemon->GetId()) + "/fd";
		return std::ranges::count_if(std::filesystem::directory_iterator(files), [](const auto& entry) {
			std::error_code error; // it may be closed just now
			return std::filesystem::read_symlink(entry, error).string().starts_with("socket:");
		});
	}

	const FastDaemons fast;
	const Home home;
	EventLoop loop;
	std::unique_ptr<Program> daemon;
	uint16_t port = 0;
};

} // namespace

TEST_F(RemoteControl, IsAnsweredInTimeWhenTheClockIsPutBack)
{
	daemon.reset();
	const char* const options = std::getenv("ASAN_OPTIONS");
	const std::string oldOptions = options == nullptr ? "" : options;
	setenv("ASAN_OPTIONS", (oldOptions + ":verify_asan_link_order=0").c_str(), 1);
	setenv("LD_PRELOAD", PathOfProgram("libbackward_clock.so").c_str(), 1);
	Start();
	unsetenv("LD_PRELOAD");
	setenv("ASAN_OPTIONS", oldOptions.c_str(), 1);
	RemoteClient stranger(loop, port);
	EXPECT_EQ(TextOf(stranger.LogIn("wrong")), "Authentication failed: wrong password.");
}

TEST(RemoteUser, WhoDisconnectsStaysOutOfKad)
{
	const FastDaemons fast;
	EventLoop loop;
	const uint16_t port = Router().GetPort(); // it comes later
	SteeredDaemon user(loop, port);
	const auto has = [&](ECStateBit bit) { return (user.GetState().GetInt() & bit) != 0; };
	EXPECT_TRUE(has(EC_STATE_I2P_CONNECTING));
	EXPECT_EQ(user.Ask(EC_OP_DISCONNECT).GetOpCode(), EC_OP_NOOP);
	const Router router(port, FAST_MANNERS);
	user.WaitUntil("In the I2P network", [&] { return has(EC_STATE_I2P_READY); });
	EXPECT_FALSE(has(EC_STATE_KAD_RUNNING));
	EXPECT_EQ(user.Ask(EC_OP_I2P_RECONNECT).GetOpCode(), EC_OP_NOOP); // as after a change of settings
	user.WaitUntil("In it anew", [&] { return has(EC_STATE_I2P_READY); });
	EXPECT_FALSE(has(EC_STATE_KAD_RUNNING));

	EXPECT_EQ(user.Ask(EC_OP_KAD_START).GetOpCode(), EC_OP_NOOP);
	EXPECT_TRUE(has(EC_STATE_KAD_RUNNING));
	EXPECT_EQ(user.Ask(EC_OP_I2P_DISCONNECT).GetOpCode(), EC_OP_NOOP);
	EXPECT_FALSE(has(EC_STATE_KAD_RUNNING));
}

TEST_F(RemoteControl, WhoHasLeftI2PIsBackWhenHeConnects)
{
	const auto client = Connect();
	const auto getState = [&] {
		return client->Ask(EC_OP_GET_CONNSTATE).GetTagByNameSafe(EC_TAG_CONNSTATE).GetInt();
	};
	EXPECT_EQ(client->Ask(EC_OP_I2P_DISCONNECT).GetOpCode(), EC_OP_NOOP);
	EXPECT_EQ(getState(), 0U);
	EXPECT_EQ(client->Ask(EC_OP_CONNECT).GetOpCode(), EC_OP_STRINGS);
	EXPECT_NE(getState() & (EC_STATE_I2P_CONNECTING | EC_STATE_I2P_READY), 0U);
}

TEST_F(RemoteControl, RefusedLoginsLeaveNoOpenSockets)
{
	const std::unique_ptr<RemoteClient> user = Connect();
	const std::ptrdiff_t before = OpenSockets();
	for (int i = 0; i < 3; ++i) {
		RemoteClient stranger(loop, port);
		ASSERT_EQ(TextOf(stranger.LogIn("wrong")), "Authentication failed: wrong password.");
	}
	for (int i = 0; i < 100; ++i) {
		ByteClient(loop, port).Send("00000020 00000003 080000");
	}
	EXPECT_TRUE(loop.RunUntil([&] { return OpenSockets() <= before; }));
	EXPECT_EQ(user->Ask(EC_OP_GET_CONNSTATE).GetOpCode(), EC_OP_DATA);
}

TEST_F(RemoteControl, ChangedSettingsOutliveTheDaemon)
{
	CECTag general = CECEmptyTag(EC_TAG_PREFS_GENERAL);
	general.AddTag(CECTag(EC_TAG_GENERAL_NICK, "Ann"));
	CECPacket change(EC_OP_SET_PREFERENCES, EC_DETAIL_UPDATE);
	change.AddTag(std::move(general));
	const std::unique_ptr<RemoteClient> first = Connect();
	EXPECT_EQ(first->Ask(change).GetOpCode(), EC_OP_NOOP);
	EXPECT_EQ(first->Ask(EC_OP_SHUTDOWN).GetOpCode(), EC_OP_NOOP);
	EXPECT_EQ(daemon->WaitForEnd(), 0);

	Start();
	CECPacket question(EC_OP_GET_PREFERENCES);
	question.AddTag(CECTag(EC_TAG_SELECT_PREFS, 2U));
	const CECPacket answer = Connect()->Ask(question);
	EXPECT_EQ(
	    answer.GetTagByNameSafe(EC_TAG_PREFS_GENERAL).GetTagByNameSafe(EC_TAG_GENERAL_NICK).GetStringData(),
	    "Ann");
}

TEST_F(RemoteControl, ANewLogIsReadFromItsStart)
{
	const std::unique_ptr<RemoteClient> client = Connect();
	const auto newLines = [&] {
		const CECPacket reply = client->Ask(EC_OP_GET_STATISTICS);
		std::string lines;
		for (const CECTag& line : reply.GetTagByNameSafe(EC_TAG_STATS_LOG_LINES).GetChildren()) {
			lines += line.GetStringDataSTL();
		}
		return lines;
	};
	EXPECT_NE(newLines().find("Orvex is running."), std::string::npos);
	EXPECT_EQ(client->Ask(EC_OP_RESET_LOG).GetOpCode(), EC_OP_NOOP);
	EXPECT_NE(newLines().find("Log has been reset"), std::string::npos);
}

TEST_F(RemoteControl, AResetLeavesNoLogOfTheLastRun)
{
	daemon.reset();
	Start();
	ASSERT_NE(home.Content("logfile.bak"), "");
	EXPECT_EQ(Connect()->Ask(EC_OP_RESET_LOG).GetOpCode(), EC_OP_NOOP);
	EXPECT_FALSE(std::filesystem::exists(home.File("logfile.bak")));
}

TEST_F(RemoteControl, NobodyKeepsTheOthersWaiting)
{
	const std::unique_ptr<RemoteClient> deaf = Connect();
	for (int i = 0; i < 5000; ++i) {
		deaf->Send(CECPacket(EC_OP_GET_STATSTREE));
	}
	const std::unique_ptr<RemoteClient> mad = Connect();
	mad->Bytes().Send("00000021 00000008 0102030405060708");
	EXPECT_TRUE(mad->Bytes().IsClosedByPeer());

	std::vector<std::unique_ptr<RemoteClient>> pollers;
	for (int i = 0; i < 10; ++i) {
		pollers.push_back(Connect());
	}
	for (int round = 0; round < 10; ++round) {
		for (const auto& poller : pollers) {
			poller->Send(CECPacket(EC_OP_GET_STATISTICS));
		}
		for (const auto& poller : pollers) {
			ASSERT_EQ(poller->Receive().GetOpCode(), EC_OP_STATISTICS);
		}
	}
}

TEST_F(RemoteControl, IsAnsweredWhileThousandsOfLinksComeIn)
{
	constexpr int COUNT = 2000;
	std::vector<wxString> links;
	for (int i = 1; i <= COUNT; ++i) {
		links.push_back(wxString::Format("ed2k://|file|film %d|100|%032d|/:0", i, i));
	}
	const std::unique_ptr<RemoteClient> user = Connect();
	ASSERT_TRUE(CLinkHandover(home.File("")).AddLines(links));
	daemon->WaitFor("Downloading film 1");
	EXPECT_EQ(user->Ask(EC_OP_GET_CONNSTATE).GetOpCode(), EC_OP_DATA);
	EXPECT_EQ(daemon->GetOutput().find("Downloading film " + std::to_string(COUNT)), std::string::npos);
	daemon->WaitFor("Downloading film " + std::to_string(COUNT));
}
