#include <algorithm>
#include <chrono>
#include <deque>
#include <random>
#include <system_error>

#include <sys/socket.h>

#include "daemon/core/KadDaemon.h"
#include "daemon/remote/RemoteClient.h"
#include "data/ProtocolNumbers.h"
#include "data/TagList.h"
#include "kademlia/net/SearchTerm.h"
#include "libs/common/Bytes.h"
#include "router/Router.h"
#include "support/SamClient.h"

using std::chrono::steady_clock;

namespace {

/// A datagram of any kind with nonsense in it.
std::string MakeNonsense(std::mt19937& random)
{
	std::string datagram(2 + random() % 1000, 0);
	std::ranges::generate(datagram, [&random] { return static_cast<char>(random()); });
	datagram[0] = static_cast<char>(OP_KADEMLIAHEADER);
	datagram[1] = static_cast<char>(random() % (KADEMLIA2_FIREWALLUDP + 1));
	return datagram;
}

CMemFile& Begin(CMemFile& out, uint8_t opcode, const CUInt128& id)
{
	out.WriteUInt8(OP_KADEMLIAHEADER);
	out.WriteUInt8(opcode);
	out.WriteUInt128(id);
	return out;
}

std::string BytesOf(const CMemFile& datagram)
{
	return std::string(AsCharacters(datagram.GetData()));
}

const CUInt128 KEYWORD(5);

/// Files with names as long as the index takes them.
std::string MakePublication(uint32_t firstFile)
{
	constexpr uint16_t FILES = 7;
	CMemFile out;
	Begin(out, KADEMLIA2_PUBLISH_KEY_REQ, KEYWORD).WriteUInt16(FILES);
	for (uint16_t i = 0; i < FILES; ++i) {
		out.WriteUInt128(CUInt128(firstFile + i));
		TagList{CTagString(TAG_FILENAME, wxString('a', 1'000)), CTagInt64(TAG_FILESIZE, 1)}.WriteTo(out);
	}
	return BytesOf(out);
}

/// For all files, or for words that are looked for in vain.
std::string MakeSearch(bool isDear)
{
	constexpr int WORDS = 20;
	CMemFile out;
	Begin(out, KADEMLIA2_SEARCH_KEY_REQ, KEYWORD).WriteUInt16(isDear ? Kademlia::HAS_CONDITION : 0);
	for (int i = 1; isDear && i <= WORDS; ++i) {
		if (i < WORDS) {
			out.WriteUInt8(0);
			out.WriteUInt8(Kademlia::SSearchTerm::TermOr);
		}
		out.WriteUInt8(1);
		out.WriteString(wxString('a', 300) + "b", EncodingUtf8);
	}
	return BytesOf(out);
}

/// Somebody else asks who is near to an id, again and again until he is answered. Returns how long that
/// takes.
steady_clock::duration AskForNodes(SamSession& node, const KadDaemon& daemon)
{
	constexpr timeval PAUSE{.tv_sec = 2, .tv_usec = 0};
	setsockopt(node.control.GetSocket().Get(), SOL_SOCKET, SO_RCVTIMEO, &PAUSE, sizeof PAUSE);
	CMemFile request;
	request.WriteUInt8(OP_KADEMLIAHEADER);
	request.WriteUInt8(KADEMLIA2_REQ);
	request.WriteUInt8(2);
	request.WriteUInt128(KEYWORD);
	request.WriteUInt128(daemon.GetId());
	const auto start = steady_clock::now();
	while (steady_clock::now() - start < PATIENCE) {
		node.SendDatagram(daemon.GetDestination().GetDestinationText(), BytesOf(request));
		try {
			for (std::string answer; answer.size() < 2 || static_cast<uint8_t>(answer[1]) != KADEMLIA2_RES;) {
				const std::string line = node.control.ReadLine();
				answer = node.control.Read(std::stoul(line.substr(line.find("SIZE=") + 5)));
			}
			break;
		} catch (const std::system_error&) { // nothing has come
		}
	}
	return steady_clock::now() - start;
}

} // namespace

TEST(KademliaDaemons, FindOneAnotherThroughAListOfNodes)
{
	const FastDaemons fast;
	Router router(0, FAST_MANNERS);
	KadDaemon first(router.GetPort(), "");
	first.WaitForLog("Kad started.");
	const std::string nodes = MakeNodes(first.GetId(), first.GetDestination());

	KadDaemon second(router.GetPort(), nodes);
	second.WaitForLog("Connected to Kad (ok)");
	first.WaitForLog("Connected to Kad (ok)");
	KadDaemon third(router.GetPort(), nodes);
	third.WaitForLog("Connected to Kad (ok)");

	router.Restart();
	third.WaitForLog("The connection to the I2P router is lost. Orvex reaches nobody until it is back.");
	third.WaitForLog("Connection to the underlying I2P network successful");

	third.End();
	second.End();
	first.End();
}

TEST(KademliaDaemons, WhoSearchesForAllHeCanHoldsUpNeitherTheWindowNorOtherNodes)
{
	constexpr int STRANGERS = 10;
	const Router router(0, KIND_MANNERS);
	KadDaemon daemon(router.GetPort(), "");
	daemon.WaitForLog("Kad started.");
	const std::string destination = daemon.GetDestination().GetDestinationText();
	EventLoop loop;
	RemoteClient remote(loop, daemon.GetRemotePort());
	ASSERT_EQ(remote.LogIn(PASSWORD_DIGEST).GetOpCode(), EC_OP_AUTH_OK);
	SamSession honest(router.GetPort(), "DATAGRAM", "honest");
	(void)AskForNodes(honest, daemon);

	std::deque<SamSession> strangers;
	for (int i = 0; i < STRANGERS; ++i) {
		strangers.emplace_back(router.GetPort(), "DATAGRAM", "stranger" + std::to_string(i));
		for (uint32_t datagram = 0; datagram < 30; ++datagram) {
			strangers.back().SendDatagram(destination, MakePublication((datagram * STRANGERS + i) * 7));
		}
	}
	std::vector<steady_clock::duration> waits;
	std::vector<steady_clock::duration> waitsOfNode;
	for (int round = 0; round < 20; ++round) {
		for (const SamSession& stranger : strangers) {
			stranger.SendDatagram(destination, MakeSearch(round % 2 == 0));
		}
		const auto start = steady_clock::now();
		ASSERT_EQ(remote.Ask(EC_OP_GET_STATISTICS).GetOpCode(), EC_OP_STATISTICS);
		waits.push_back(steady_clock::now() - start);
		waitsOfNode.push_back(AskForNodes(honest, daemon));
	}
	std::ranges::sort(waits);
	std::ranges::sort(waitsOfNode);
	EXPECT_LT(waits[waits.size() / 2], std::chrono::seconds(1));
	EXPECT_LT(waitsOfNode[waitsOfNode.size() / 2], std::chrono::seconds(5)) << "a datagram to each stranger";
	daemon.End();
}

TEST(KademliaDaemons, AFloodOfNonsenseDisturbsNobody)
{
	constexpr int STRANGERS = 20;
	constexpr int DATAGRAMS = 500; // of each
	const Router router;
	KadDaemon daemon(router.GetPort(), "");
	daemon.WaitForLog("Kad started.");
	const std::string destination = daemon.GetDestination().GetDestinationText();
	EventLoop loop;
	RemoteClient remote(loop, daemon.GetRemotePort());
	ASSERT_EQ(remote.LogIn(PASSWORD_DIGEST).GetOpCode(), EC_OP_AUTH_OK);

	std::mt19937 random(1); // the same in every run
	std::vector<steady_clock::duration> waits;
	for (int i = 0; i < STRANGERS; ++i) {
		const SamSession stranger(router.GetPort(), "DATAGRAM", "stranger" + std::to_string(i));
		for (int sent = 0; sent < DATAGRAMS; ++sent) {
			stranger.SendDatagram(destination, MakeNonsense(random));
			if (sent % 50 == 0) {
				const auto start = steady_clock::now();
				ASSERT_EQ(remote.Ask(EC_OP_GET_STATISTICS).GetOpCode(), EC_OP_STATISTICS);
				waits.push_back(steady_clock::now() - start);
			}
		}
	}
	std::ranges::sort(waits);
	EXPECT_LT(waits[waits.size() / 2], std::chrono::seconds(1));
	EXPECT_EQ(daemon.GetLog().GetText().find("ssertion"), std::string::npos);
	daemon.End();
}
