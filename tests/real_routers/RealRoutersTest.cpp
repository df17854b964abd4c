// The transport on a private network of real routers: see tools/test-i2p.sh.

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <deque>
#include <future>
#include <iostream>
#include <map>
#include <poll.h>
#include <sys/stat.h>
#include <thread>

#include "daemon/core/FileSource.h"
#include "daemon/core/SteeredDaemon.h"
#include "daemon/remote/RemoteClient.h"
#include "daemon/transfers/downloads/Downloader.h"
#include "data/ProtocolNumbers.h"
#include "data/SearchParams.h"
#include "libs/i2p/I2PNetwork.h"
#include "libs/i2p/SamReplyParser.h"
#include "support/SamClient.h"

using namespace std::chrono_literals;

namespace {

constexpr uint16_t FIRST_ROUTER = 7660;
constexpr uint16_t SECOND_ROUTER = 7661;
constexpr uint16_t THIRD_ROUTER = 7662;

/// For so long a router sticks to the keys that it has agreed on with somebody new. If he comes back with
/// others meanwhile, he can't read its answers.
constexpr std::chrono::seconds KEYS_OF_NEW_PEERS = 2min;

/// Somebody on a router of his own, which doesn't know any way yet: for minutes routers use the old one to
/// who has moved.
class Stranger {
public:
	// The daemon has two destinations, one for streams and one for datagrams, and each is tried by
	// itself. EXPECT lets the second run even when the first stays out of reach.
	void ExpectToReach(const KadDaemon& daemon)
	{
		EXPECT_TRUE(GetsIntoStreamTo(daemon.GetDestination("tcpPrivKey")));
		EXPECT_TRUE(GetsAnswerFrom(daemon.GetDestination()));
	}

private:
	static SamSession Open(const std::string& style)
	{
		// Two sessions open at once, on two threads, and later strangers follow on the same
		// router. The atomic counter gives each a name of its own, such as "stranger1" and
		// "stranger2", as session names on one router mustn't clash.
		static std::atomic<int> number = 0;
		return {THIRD_ROUTER, style, "stranger" + std::to_string(++number)};
	}

	/// Who accepts him hears nonsense, and ends the stream. Otherwise the router does, after ten seconds.
	[[nodiscard]] bool GetsIntoStreamTo(const CI2PAddress& destination) const
	{
		for (int tries = 0; tries < 12; ++tries) {
			SamClient stream = m_streams.Connect(destination.GetDestinationText());
			if (stream.ReadLine() == "STREAM STATUS RESULT=OK") {
				const auto start = std::chrono::steady_clock::now();
				stream.Send(static_cast<char>(OP_EDONKEYPROT) + std::string("\xFF\xFF\xFF\x7F\x01"));
				// An empty line stands for the end of the stream. Only an end within 8 seconds
				// shows that the daemon heard the bytes: after 2 seconds it counts, after 10 it
				// was the router, and the next try follows.
				if (stream.ReadLine().empty() && std::chrono::steady_clock::now() - start < 8s) {
					return true;
				}
			}
			std::this_thread::sleep_for(5s);
		}
		return false;
	}

	/// A Kademlia node doesn't listen to who asks too often.
	[[nodiscard]] bool GetsAnswerFrom(const CI2PAddress& node)
	{
		// Braces make a string of these two bytes. Parentheses would choose the constructor that
		// takes a count and a character.
		const std::string question{
		    static_cast<char>(OP_KADEMLIAHEADER), static_cast<char>(KADEMLIA2_BOOTSTRAP_REQ)};
		for (int tries = 0; tries < 12; ++tries) {
			// The question is sent anew in each try, because datagrams can get lost. Waiting up to
			// 7 seconds for an answer also spaces the questions out, so twelve silent tries take
			// 84 seconds.
			m_datagrams.SendDatagram(node.GetDestinationText(), question);
			pollfd answer{m_datagrams.control.GetSocket().Get(), POLLIN, 0};
			if (poll(&answer, 1, 7000) == 1) {
				// The payload follows its header line on the same connection. It has to be read
				// whoever sent it, or the next ReadLine would begin in the middle of it.
				const SamReply line = ParseSamReply(m_datagrams.control.ReadLine());
				(void)m_datagrams.control.Read(GetPayloadSize(line).value_or(0));
				// The session serves several calls, so a late answer from the daemon asked before
				// may turn up here. It mustn't count for this one.
				if (line.Get("DESTINATION") == node.GetDestinationText()) {
					return true;
				}
			}
		}
		return false;
	}

	// Members are initialized in the order of their declaration: the datagram session opens on
	// another thread while the stream session opens on this one, and get() then collects it.
	// m_datagrams has to stay below m_opening.
	std::future<SamSession> m_opening = std::async(std::launch::async, Open, "DATAGRAM");
	SamSession m_streams = Open("STREAM");
	SamSession m_datagrams = m_opening.get();
};

/// Routers need more time than tests have patience.
void WaitFor(KadDaemon& daemon, const std::string& text)
{
	// Six timeouts are only reported. The seventh wait, below the loop, lets its exception through
	// and so fails the test.
	for (int tries = 0; tries < 6; ++tries) {
		try {
			daemon.WaitForLog(text);
			return;
		} catch (const std::runtime_error&) {
			std::cout << "Still waiting for \"" << text << "\"" << std::endl;
		}
	}
	daemon.WaitForLog(text);
}

void WaitForNetwork(KadDaemon& daemon)
{
	WaitFor(daemon, "Connection to the underlying I2P network successful");
}

/// How much of its first download the daemon has stored.
int64_t GetStoredBytes(const KadDaemon& daemon)
{
	// Zeroed, so that a download without a file yet counts as 0 bytes.
	struct stat info {};
	(void)stat(daemon.File("Temp/001.part").c_str(), &info);
	// Counts the blocks in use, in units of 512 bytes, and not the length of the file: a sparse
	// file can have its full length long before its content has come.
	return info.st_blocks * 512;
}

void ExpectProgress(const KadDaemon& daemon, const std::string& event, std::chrono::seconds limit = 3min)
{
	constexpr int64_t PROGRESS = 600'000; // more than may have waited to be stored
	const int64_t before = GetStoredBytes(daemon);
	const auto start = std::chrono::steady_clock::now();
	const auto getTime = [&] {
		return std::chrono::round<std::chrono::seconds>(std::chrono::steady_clock::now() - start);
	};
	while (GetStoredBytes(daemon) - before < PROGRESS && getTime() < limit) {
		std::this_thread::sleep_for(1s);
	}
	// The time is rounded to whole seconds: with a limit of 180, progress after 179.6 seconds is
	// too late, since 180 isn't less than 180.
	EXPECT_LT(getTime(), limit) << event;
	std::cout << event << ": the transfer goes on after " << getTime().count() << " s" << std::endl;
}

/// What a user does in his remote control.
void DisconnectAndConnect(uint16_t port)
{
	EventLoop loop;
	RemoteClient user(loop, port);
	EXPECT_EQ(user.LogIn(wxString(PASSWORD_DIGEST).Lower()).GetOpCode(), EC_OP_AUTH_OK);
	EXPECT_EQ(user.Ask(EC_OP_I2P_DISCONNECT).GetOpCode(), EC_OP_NOOP);
	EXPECT_EQ(user.Ask(EC_OP_I2P_CONNECT).GetOpCode(), EC_OP_NOOP);
}

} // namespace

TEST(RealRouters, DaemonsReachEachOtherWhateverWasRestarted)
{
	const SharedContent film(20'000'000);
	KadDaemon first(FIRST_ROUTER, "", {{"film", film.bytes}});
	WaitForNetwork(first);
	// Nobody else is in this Kad network yet, so its start is all to wait for. The second daemon
	// then gets the first one's ID and destination as its way in.
	first.WaitForLog("Kad started.");
	KadDaemon second(SECOND_ROUTER, MakeNodes(first.GetId(), first.GetDestination()));
	WaitForNetwork(second);
	WaitFor(second, "Connected to Kad (ok)");
	{
		Stranger stranger;
		stranger.ExpectToReach(first);
		stranger.ExpectToReach(second);
	}

	// Two different interruptions: the first daemon keeps running and only leaves I2P for a
	// moment, while the second ends and starts again.
	DisconnectAndConnect(first.GetRemotePort());
	second.End();
	second.Start();
	for (KadDaemon* daemon : {&first, &second}) {
		WaitForNetwork(*daemon);
		WaitFor(*daemon, "Connected to Kad (ok)");
	}
	{
		Stranger stranger;
		stranger.ExpectToReach(first);
		stranger.ExpectToReach(second);
	}

	ASSERT_EQ(std::system("tools/i2pnet.sh restart 5"), 0); // the second daemon's
	WaitForNetwork(second);
	Stranger().ExpectToReach(second);

	second.Add(film.Link().utf8_string()); // only Kad knows who has it
	WaitFor(second, "Finished downloading: Some file.bin");
	// EXPECT_EQ would print both contents, 20 MB each, when they differ.
	EXPECT_TRUE(second.GetDownload("Some file.bin") == film.bytes);
	second.End();
	first.End();
}

TEST(RealRouters, ATransferGoesOnSoonWhateverWasRestarted)
{
	// The transfer has to outlast all four events, hence the big file and the limited upload. Once
	// complete, it could store nothing more and ExpectProgress would run into its limit.
	const SharedContent film(90'000'000);
	KadDaemon source(FIRST_ROUTER, "", {{"film.zip", film.bytes}}, {{"Pelda/MaxUpload", "40"}});
	WaitForNetwork(source);
	source.WaitForLog("Kad started.");
	KadDaemon daemon(SECOND_ROUTER, MakeNodes(source.GetId(), source.GetDestination()));
	WaitForNetwork(daemon);
	daemon.Add(LinkOf(film, "film.zip", {source.GetDestination("tcpPrivKey")}));
	ExpectProgress(daemon, "The first call", 10min);

	// An ASSERT in one of these functions leaves only that function, so ExpectProgress and the
	// later events still follow.
	const std::vector<std::pair<std::string, std::function<void()>>> events{
	    {"The source was killed and began anew",
	        [&] {
		        source.Kill();
		        source.Start();
	        }},
	    {"The source ended and began anew",
	        [&] {
		        source.End();
		        source.Start();
	        }},
	    {"The source's router was restarted", [] { ASSERT_EQ(std::system("tools/i2pnet.sh restart 4"), 0); }},
	    {"The own router was restarted", [] { ASSERT_EQ(std::system("tools/i2pnet.sh restart 5"), 0); }},
	};
	for (const auto& [event, happen] : events) {
		// Waits before each event, so that keys agreed on after the previous one no longer bind
		// the routers. Otherwise the time measured would include that delay.
		std::this_thread::sleep_for(KEYS_OF_NEW_PEERS);
		happen();
		ExpectProgress(daemon, event);
	}
	daemon.End();
	source.End();
}

TEST(RealRouters, ThreeNewUsersFindAFileByAWordSoon)
{
	EventLoop loop;
	const TempDir shared;
	WriteWholeFile(shared.File("summer holiday.avi"), std::string(100'000, 's'));
	SteeredDaemon ann(loop, FIRST_ROUTER);
	SteeredDaemon bob(loop, SECOND_ROUTER);
	SteeredDaemon eve(loop, THIRD_ROUTER);
	ann.Share(shared.Path().string());
	// Done before the clock starts, so that the time this takes doesn't count towards the 30
	// seconds.
	for (SteeredDaemon* daemon : {&ann, &bob, &eve}) {
		(void)daemon->GetDest(EC_TAG_OWN_UDP_DEST);
	}
	bob.JoinKadThrough(ann);
	eve.JoinKadThrough(ann);
	const auto start = std::chrono::steady_clock::now();
	const auto getTime = [&] {
		return std::chrono::round<std::chrono::seconds>(std::chrono::steady_clock::now() - start);
	};
	// Each round starts a new search and looks for results every 200 ms. Without any, the next
	// searches begin after about 10 and 20 seconds, so the third is the last that can succeed in
	// time.
	while (eve.Ask(EC_OP_SEARCH_RESULTS).GetChildren().empty()) {
		CECTag search(EC_TAG_SEARCH_TYPE, static_cast<uint8_t>(KadSearch));
		search.AddTag(CECTag(EC_TAG_SEARCH_NAME, "summer"));
		EXPECT_EQ(eve.Ask(EC_OP_SEARCH_START, std::move(search)).GetOpCode(), EC_OP_STRINGS);
		const auto end = std::chrono::steady_clock::now() + 10s; // then the user tries again
		while (
		    eve.Ask(EC_OP_SEARCH_RESULTS).GetChildren().empty() && std::chrono::steady_clock::now() < end) {
			std::this_thread::sleep_for(200ms);
		}
	}
	std::cout << "The file was found after " << getTime().count() << " s" << std::endl;
	EXPECT_LT(getTime(), 30s);
}

TEST(RealRouters, DatagramsSentAtOnceAllArrive)
{
	EventLoop loop;
	I2PNetwork::UseRouter(FIRST_ROUTER);
	SocketUser user;
	const SocketPointer<wxI2PDatagramSocket> sender(new wxI2PDatagramSocket({}));
	user.Use(*sender);
	// Opening a session blocks, and the sender needs this thread's event loop to connect. So the
	// receiver opens on another thread.
	auto peer =
	    std::async(std::launch::async, [] { return SamSession(SECOND_ROUTER, "DATAGRAM", "receiver"); });
	ASSERT_TRUE(
	    loop.RunUntil([&] { return user.IsConnected() && peer.wait_for(0s) == std::future_status::ready; }));
	SamSession receiver = peer.get();
	const CI2PAddress to = CI2PAddress::FromDestinationText(receiver.destination);
	const auto send = [&](std::size_t size) {
		sender->SendTo(to, std::string(size, 'x').data(), static_cast<uint32_t>(size));
	};
	// Written by the reading thread while the event loop looks at it, hence atomic. The map needs
	// no lock, because it is compared only after that thread has finished.
	std::atomic<int> greetings = 0;
	std::map<uint32_t, int> received; // by size
	auto all = std::async(std::launch::async, [&] {
		// 86 is 40 + 40 + 6, the datagrams sent below. Greetings are left out, as several may
		// arrive late, among the others.
		for (int count = 0; count < 86;) {
			const uint32_t size = GetPayloadSize(ParseSamReply(receiver.control.ReadLine())).value_or(0);
			(void)receiver.control.Read(size);
			if (size == 1) {
				++greetings;
			} else {
				++received[size];
				++count;
			}
		}
	});
	ASSERT_TRUE(loop.RunUntil([&, next = std::chrono::steady_clock::now()]() mutable {
		if (std::chrono::steady_clock::now() >= next) {
			send(1); // the first one is lost while the router looks for the way
			next += 1s;
		}
		return greetings > 0;
	}));
	for (const auto& [size, count] : std::map<std::size_t, int>{{100, 40}, {1000, 40}, {7600, 6}}) {
		for (int i = 0; i < count; ++i) {
			send(size);
		}
	}
	ASSERT_TRUE(loop.RunUntil([&] { return all.wait_for(0s) == std::future_status::ready; }));
	EXPECT_EQ(received, (std::map<uint32_t, int>{{100, 40}, {1000, 40}, {7600, 6}}));
}

TEST(RealRouters, ThreeHundredCallersComeInAtOnce)
{
	EventLoop loop;
	I2PNetwork::UseRouter(FIRST_ROUTER);
	SocketPointer<wxI2PSocketServer> listener;
	std::deque<SocketPointer<wxI2PSocketClient>> streams;
	bool isReady = false;
	SocketUser user([&](CI2PSocketEvent& event) {
		// The first connection event tells that the listener itself is ready: exchange returns
		// false, and nothing is accepted. Each later one is a caller. Other events leave isReady
		// alone.
		if (event.GetSocketEvent() == wxSOCKET_CONNECTION && std::exchange(isReady, true)) {
			streams.push_back(listener->Accept());
			streams.back()->Write("welcome", 7);
		}
	});
	listener = MakeSocket<wxI2PSocketServer>(wxString());
	user.Use(*listener);
	auto peer = std::async(std::launch::async, [] { return SamSession(SECOND_ROUTER, "STREAM", "peer"); });
	ASSERT_TRUE(loop.RunUntil([&] { return isReady && peer.wait_for(0s) == std::future_status::ready; }));

	const SamSession session = peer.get();
	// The router's OK alone isn't enough: the seven bytes show that the listener has accepted this
	// caller.
	const auto isWelcome = [](SamClient& caller) {
		return caller.ReadLine() == "STREAM STATUS RESULT=OK" && caller.Read(7) == "welcome";
	};
	std::chrono::steady_clock::time_point start;
	// The destination is copied here, on the thread of the event loop, so that the other thread
	// never touches the listener.
	auto welcomed = std::async(std::launch::async, [&, to = listener->GetLocal().GetDestinationText()] {
		for (SamClient first = session.Connect(to); !isWelcome(first); first = session.Connect(to)) {
			std::this_thread::sleep_for(1s); // until the router has announced the listener
		}
		start = std::chrono::steady_clock::now();
		std::deque<SamClient> callers;
		// All 300 calls go out before the first reply is read. Checking each one right after its
		// call would bring them in one by one.
		for (int i = 0; i < 300; ++i) {
			callers.push_back(session.Connect(to));
		}
		return std::ranges::count_if(callers, isWelcome);
	});
	ASSERT_TRUE(loop.RunUntil([&] { return welcomed.wait_for(0s) == std::future_status::ready; }));
	EXPECT_EQ(welcomed.get(), 300);
	EXPECT_LT(std::chrono::steady_clock::now() - start, 10s);
}
