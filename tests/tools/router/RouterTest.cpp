/*
 * Tests the tools' SAM router through real connections on this machine. Greeted gives a client
 * that has said hello, TwoEnds an open stream between two sessions, and the tests compare what
 * SamClient and SamSession read with whole answer lines. Each read takes the next bytes of its
 * connection, so the order of reads is part of a test. An empty ReadOnce stands for a connection
 * that the router has closed. Where something happens late, the test gives the router short times
 * of its own.
 */
#include <algorithm>
#include <future>
#include <random>

#include <gtest/gtest.h>

#include "router/Router.h"
#include "support/Program.h"
#include "support/SamClient.h"

using std::chrono::milliseconds;

namespace {

const std::string HELLO = "HELLO VERSION MIN=3.0 MAX=3.0";
const std::string STREAM_OK = "STREAM STATUS RESULT=OK";

SamClient Greeted(const Router& router)
{
	SamClient client(router.GetPort());
	EXPECT_EQ(client.Ask(HELLO), "HELLO REPLY RESULT=OK VERSION=3.0");
	return client;
}

// Takes what follows " KEY=" up to the next space, or "" without such a key. A key at the very
// start of a line isn't found. In "X SIZE=12" the match is at 1 and the value at 1 + 4 + 2 = 7;
// with no space after it the length comes out far too big, and substr stops at the end of the
// line.
std::string ValueOf(const std::string& key, const std::string& line)
{
	const std::size_t start = line.find(" " + key + "=");
	return start == line.npos
	           ? ""
	           : line.substr(start + key.size() + 2, line.find(' ', start + 1) - start - key.size() - 2);
}

RouterFaults AnswerTo(const std::string& command, const RouterAnswer& answer)
{
	RouterFaults faults;
	faults.answers[command] = answer;
	return faults;
}

// Nothing marks the end of the payload: SIZE alone tells where the next command begins.
std::string DatagramTo(const SamSession& peer, const std::string& payload)
{
	return "DATAGRAM SEND DESTINATION=" + peer.destination + " SIZE=" + std::to_string(payload.size()) +
	       "\n" + payload;
}

// An open stream from one to two. The members are made in the order in which they are declared, so
// two already accepts when one calls. The accepting side gets two lines, OK and the caller's
// destination; both are read here, so that the tests meet only the stream's own bytes.
struct TwoEnds {
	explicit TwoEnds(const Router& router)
	    : one(router.GetPort(), "STREAM", "one"), two(router.GetPort(), "STREAM", "two"),
	      accepted(two.Accept()), called(one.Connect(two.destination))
	{
		EXPECT_EQ(accepted.ReadLine(), STREAM_OK);
		EXPECT_EQ(called.ReadLine(), STREAM_OK);
		EXPECT_EQ(accepted.ReadLine(), one.destination);
	}

	SamSession one;
	SamSession two;
	SamClient accepted;
	SamClient called;
};

} // namespace

TEST(Router, KeepsADestinationThatAClientBringsBack)
{
	const Router router;
	SamClient first = Greeted(router);
	const std::string keys = first.Ask("DEST GENERATE");
	const std::string destination = ValueOf("PUB", keys);
	EXPECT_EQ(destination.size(), 516U);
	EXPECT_EQ(ValueOf("PRIV", keys).substr(0, 516), destination);

	const std::string create = "SESSION CREATE STYLE=STREAM DESTINATION=" + ValueOf("PRIV", keys) + " ID=";
	EXPECT_TRUE(
	    first.Ask(create + "a inbound.nickname=\"two words\"").starts_with("SESSION STATUS RESULT=OK"));
	EXPECT_EQ(first.Ask("NAMING LOOKUP NAME=ME"), "NAMING REPLY RESULT=OK NAME=ME VALUE=" + destination);

	// The client named first is still connected and holds the session a, so one key serves two
	// sessions at once as long as their ids differ.
	EXPECT_TRUE(Greeted(router).Ask(create + "b").starts_with("SESSION STATUS RESULT=OK"));
	for (const auto& [refused, result] : std::map<std::string, std::string>{
	         {create + "a", "DUPLICATED_ID"},
	         {"SESSION CREATE STYLE=STREAM DESTINATION=short ID=c", "INVALID_KEY"},
	     }) {
		SamClient other = Greeted(router);
		EXPECT_EQ(other.Ask(refused), "SESSION STATUS RESULT=" + result);
		EXPECT_EQ(other.ReadOnce(), "");
	}
}

TEST(Router, TakesASessionAlongWhoseKeyWasClosedBefore)
{
	const Router router(0, {.keyEnd = milliseconds(300)});
	const SamSession one(router.GetPort(), "STREAM", "one");
	// This session is a temporary: it closes at the end of the statement, and only its key stays.
	const std::string key = SamSession(router.GetPort(), "STREAM", "old").privateKey;
	SamSession again(router.GetPort(), "STREAM", "new", key);
	SamClient accepted = again.Accept();
	EXPECT_EQ(accepted.ReadLine(), STREAM_OK);
	SamClient called = one.Connect(again.destination);
	EXPECT_EQ(called.ReadLine(), STREAM_OK);
	EXPECT_EQ(accepted.ReadLine(), one.destination);

	// Calls go through until the router ends the session because of its old key; the first other
	// answer ends the loop.
	while (again.Connect(one.destination).ReadLine() == STREAM_OK) {
	}
	EXPECT_EQ(again.Connect(one.destination).ReadLine(), "STREAM STATUS RESULT=INVALID_ID");
	EXPECT_EQ(again.Accept().ReadLine(), STREAM_OK) << "it learns nothing";
	EXPECT_EQ(again.control.Ask("NAMING LOOKUP NAME=x"), "NAMING REPLY RESULT=INVALID_KEY NAME=x");
}

TEST(Router, CarriesAStreamInBothDirectionsUntilOneEndHasSentAll)
{
	const Router router;
	TwoEnds ends(router);
	ends.accepted.Send("welcome");
	EXPECT_EQ(ends.called.Read(7), "welcome");
	ends.called.Send("question");
	// Read(100) returns early because the stream has ended after "question". That end closes the
	// other direction, too, so the answer is lost, and "welcome" had to go before it.
	ends.called.EndSending();
	EXPECT_EQ(ends.accepted.Read(100), "question");
	ends.accepted.Send("answer");
	EXPECT_EQ(ends.called.Read(100), "");
}

TEST(Router, TellsLateThatTheSessionBehindAStreamHasEnded)
{
	Router router(0, {.silence = milliseconds(500)});
	TwoEnds ends(router);
	router.DropSession("two");
	ends.called.Send("to nowhere");
	// The read blocks, so it gets a thread of its own, and after 100 of the 500 ms it must still
	// be waiting. The future is destroyed before the ends and the router, and its destructor waits
	// for the thread that uses them.
	const auto end = std::async(std::launch::async, [&] { return ends.called.ReadOnce(); });
	EXPECT_EQ(end.wait_for(milliseconds(100)), std::future_status::timeout);
}

TEST(Router, HoldsACallerUntilSomebodyAccepts)
{
	const Router router;
	const SamSession one(router.GetPort(), "STREAM", "one");
	const SamSession two(router.GetPort(), "STREAM", "two");
	SamClient called = one.Connect(two.destination);
	EXPECT_EQ(called.ReadLine(), STREAM_OK);
	called.Send("early");
	SamClient accepted = two.Accept();
	EXPECT_EQ(accepted.ReadLine(), STREAM_OK);
	EXPECT_EQ(accepted.ReadLine(), one.destination);
	EXPECT_EQ(accepted.Read(5), "early");
}

TEST(Router, TellsACallerLateThatNobodyIsThere)
{
	const Router router(0, {.callEnd = milliseconds(50)});
	const SamSession one(router.GetPort(), "STREAM", "one");
	const std::string gone = SamSession(router.GetPort(), "STREAM", "two").destination;
	SamClient called = one.Connect(gone);
	// Somebody who was there once is called first and missed only after callEnd: OK, then the end.
	// An address that the router has never seen is refused in the first line, and so is one of a
	// wrong length.
	EXPECT_EQ(called.ReadLine(), STREAM_OK);
	EXPECT_EQ(called.ReadOnce(), "");
	EXPECT_EQ(one.Connect(std::string(516, 'A')).ReadLine(), "STREAM STATUS RESULT=CANT_REACH_PEER");
	EXPECT_EQ(one.Connect("short").ReadLine(), "STREAM STATUS RESULT=INVALID_KEY");
}

TEST(Router, KnowsItselfByALongerName)
{
	const Router router;
	// This client has no session, and its name is 8 characters longer than the 516 of a generated
	// destination.
	EXPECT_EQ(ValueOf("VALUE", Greeted(router).Ask("NAMING LOOKUP NAME=ME")).size(), 524U);
}

TEST(Router, SpeaksAVersionThatTheClientKnows)
{
	const Router router;
	for (const auto& [range, answer] : std::map<std::string, std::string>{
	         {"", "RESULT=OK VERSION=3.0"},
	         {" MIN=3.1 MAX=3.3", "RESULT=OK VERSION=3.1"},
	         {" MIN=4.0 MAX=4.1", "RESULT=NOVERSION"},
	     }) {
		EXPECT_EQ(SamClient(router.GetPort()).Ask("HELLO VERSION" + range), "HELLO REPLY " + answer);
	}
}

TEST(Router, DeliversDatagramsWhole)
{
	const Router router(0, KIND_MANNERS);
	SamSession one(router.GetPort(), "DATAGRAM", "one");
	SamSession two(router.GetPort(), "DATAGRAM", "two");
	for (const std::size_t size : {1, 7600, 65535}) {
		// A payload of line breaks would be cut by a router that looked for the end of a line
		// instead of counting bytes.
		const std::string payload(size, '\n');
		one.control.Send(DatagramTo(two, payload));
		EXPECT_EQ(two.control.ReadLine(),
		    "DATAGRAM RECEIVED DESTINATION=" + one.destination + " SIZE=" + std::to_string(size));
		EXPECT_EQ(two.control.Read(size), payload);
	}
}

TEST(Router, LosesDatagramsAsRealOnesDo)
{
	const Router router;
	SamSession two(router.GetPort(), "DATAGRAM", "two");
	// Reads a header and then as many bytes as it tells, so that the next header can be read as a
	// line. A datagram is known to be lost when a later one comes in its place.
	const auto nextPayload = [&] {
		const std::string line = two.control.ReadLine();
		return two.control.Read(std::stoul(ValueOf("SIZE", line)));
	};
	SamSession one(router.GetPort(), "DATAGRAM", "one");
	one.SendDatagram(two.destination, "the first one");
	one.SendDatagram(two.destination, std::string(7700, 'x'));
	one.SendDatagram(two.destination, "a");
	EXPECT_EQ(nextPayload(), "a");
	two.SendDatagram(one.destination, "answer");
	EXPECT_EQ(one.control.Read(std::stoul(ValueOf("SIZE", one.control.ReadLine()))), "answer");

	// Of three commands in one write only the first is handled; the others stay until this
	// connection brings more bytes. SendDatagram doesn't wake them, but a single byte on the
	// control connection lets c out.
	one.control.Send(DatagramTo(two, "b") + DatagramTo(two, "c") + DatagramTo(two, "d"));
	EXPECT_EQ(nextPayload(), "b");
	one.SendDatagram(two.destination, "e");
	EXPECT_EQ(nextPayload(), "e") << "the others wait for more bytes";
	one.control.Send("x");
	EXPECT_EQ(nextPayload(), "c");

	// SIZE says 4, but only "ha" follows.
	std::string half = DatagramTo(two, "half");
	half.resize(half.size() - 2);
	for (const std::string& mangled : {DatagramTo(two, std::string(7700, 'x')), half}) {
		SamSession other(router.GetPort(), "DATAGRAM", "other" + std::to_string(mangled.size()));
		other.SendDatagram(two.destination, "the first one");
		other.control.Send(mangled);
		EXPECT_FALSE(router.GetSessions().empty()) << "it has read all that was sent before";
		other.control.Send(DatagramTo(two, "never"));
		other.SendDatagram(two.destination, "f");
		EXPECT_EQ(nextPayload(), "f");
	}
}

TEST(Router, LooksForAPeerWhereHeWasBeforeUntilHeSaysSomething)
{
	const Router router(0, {.keyEnd = {}, .losesDatagrams = false});
	SamSession sender(router.GetPort(), "DATAGRAM", "sender");
	// Optional, so that the old session can close before the new one opens with the same key; the
	// key is copied before that.
	std::optional<SamSession> peer(std::in_place, router.GetPort(), "DATAGRAM", "first");
	const std::string key = peer->privateKey;
	sender.SendDatagram(peer->destination, "a");
	EXPECT_EQ(ValueOf("SIZE", peer->control.ReadLine()), "1");
	peer.reset();
	peer.emplace(router.GetPort(), "DATAGRAM", "second", key);
	// The router still looks for the peer in the closed session. The sizes tell the datagrams
	// apart: had this one arrived, the last check would read 4 instead of 2.
	sender.SendDatagram(peer->destination, "lost");
	peer->SendDatagram(sender.destination, "here I am");
	EXPECT_EQ(ValueOf("SIZE", sender.control.ReadLine()), "9");
	sender.SendDatagram(peer->destination, "bc");
	EXPECT_EQ(ValueOf("SIZE", peer->control.ReadLine()), "2");
}

TEST(Router, ASlowReaderStopsItsWriterAndNobodyElse)
{
	const Router router;
	TwoEnds ends(router);
	std::string sent(30'000'000, '\0');
	// The value changes every 1000 bytes, so that a piece that is missing or out of place shows.
	std::ranges::generate(sent, [i = 0U]() mutable { return static_cast<char>(i++ / 1000); });
	const auto sending = std::async(std::launch::async, [&] { ends.called.Send(sent); });
	EXPECT_EQ(sending.wait_for(milliseconds(100)), std::future_status::timeout)
	    << "the router takes everything";
	Greeted(router);
	// Reading sets the writer free. The comparison stands inside EXPECT_TRUE so that a failure
	// doesn't print 30 MB.
	EXPECT_TRUE(ends.accepted.Read(sent.size()) == sent);
}

TEST(Router, AnswersAClientThatReadsLater)
{
	const Router router;
	SamClient client = Greeted(router);
	std::string questions;
	for (int i = 0; i < 5000; ++i) {
		questions += "DEST GENERATE\n";
	}
	// The keys in each answer have 516 + 884 characters, so about 7 MB of answers are due before
	// the first is read. If the router stopped taking questions meanwhile, Send would never
	// return.
	client.Send(questions);
	for (int i = 0; i < 5000; ++i) {
		ASSERT_TRUE(client.ReadLine().starts_with("DEST REPLY PUB=")) << i;
	}
}

TEST(Router, MisbehavesWhenAsked)
{
	Router router;
	router.SetFaults(AnswerTo("HELLO VERSION", {.line = "HELLO REPLY RESULT=NOVERSION"}));
	EXPECT_EQ(SamClient(router.GetPort()).Ask(HELLO), "HELLO REPLY RESULT=NOVERSION");

	router.SetFaults(AnswerTo("DEST GENERATE", {.delay = milliseconds(50)}));
	SamClient patient = Greeted(router);
	const auto start = std::chrono::steady_clock::now();
	// The delay holds back the answer to the second question as well, so the answers keep the
	// order of the questions.
	patient.Send("DEST GENERATE\nNAMING LOOKUP NAME=x\n");
	EXPECT_TRUE(patient.ReadLine().starts_with("DEST REPLY"));
	EXPECT_EQ(patient.ReadLine(), "NAMING REPLY RESULT=INVALID_KEY NAME=x");
	EXPECT_GE(std::chrono::steady_clock::now() - start, milliseconds(50));

	router.SetFaults({.pieceSize = 10});
	patient.Send("DEST GENERATE\n");
	// One read gets only a piece of the answer, whose private key alone has 884 characters; the
	// client has to put the line together.
	const std::string piece = patient.ReadOnce();
	const std::string rest = patient.ReadLine();
	EXPECT_EQ(ValueOf("PRIV", piece + rest).size(), 884U);
	EXPECT_FALSE(rest.empty());
}

TEST(Router, SendsTheAnswerTogetherWithTheCallersName)
{
	Router router;
	router.SetFaults(AnswerTo("STREAM ACCEPT", {.withNext = true}));
	const SamSession one(router.GetPort(), "STREAM", "one");
	const SamSession two(router.GetPort(), "STREAM", "two");
	SamClient accepted = two.Accept();
	SamClient called = one.Connect(two.destination);
	// withNext keeps the OK back until the caller's name follows, so one read gets both lines.
	EXPECT_EQ(accepted.ReadOnce(), STREAM_OK + "\n" + one.destination + "\n");
}

TEST(Router, ForgetsWhatItIsToldTo)
{
	Router router;
	TwoEnds ends(router);
	SamSession datagrams(router.GetPort(), "DATAGRAM", "datagrams");
	router.DropSession("two");
	EXPECT_EQ(ends.accepted.ReadOnce(), "");
	EXPECT_EQ(ends.called.ReadOnce(), "");
	EXPECT_EQ(ends.two.control.ReadOnce(), "");
	EXPECT_EQ(router.GetSessions().size(), 2U);
	router.Restart();
	EXPECT_TRUE(router.GetSessions().empty());
	EXPECT_EQ(datagrams.control.ReadOnce(), "");
	Greeted(router);
}

TEST(Router, LivesThroughWhateverClientsSend)
{
	const Router router;
	// The seed is fixed, so that each run sends the same texts.
	std::mt19937 random(1);
	const std::vector<std::string> words = {"HELLO VERSION", "SESSION CREATE", "STYLE=DATAGRAM",
	    "STYLE=STREAM", "DESTINATION=TRANSIENT", "ID=x", "STREAM CONNECT", "STREAM ACCEPT", "DATAGRAM SEND",
	    "SIZE=99999999999999999999", "SIZE=-1", "SIZE=5", "NAMING LOOKUP", "NAME=ME", "=", "\"", "\n", "\n",
	    "\n", std::string(9000, 'x'), std::string(1, '\0'), "DESTINATION=" + std::string(516, 'A')};
	for (int round = 0; round < 200; ++round) {
		SamClient client(router.GetPort());
		// Every second client greets first, so that the words also reach what comes after a
		// greeting.
		std::string text = round % 2 == 0 ? HELLO + "\n" : "";
		for (int i = 0; i < 30; ++i) {
			text += words[random() % words.size()] + " ";
		}
		try {
			client.Send(text);
		} catch (const std::system_error&) {
			// it may hang up on us
		}
	}
	TwoEnds stillWorks(router);
}

TEST(Router, RunsAsAProgram)
{
	// Port 0 lets the system choose a free port, which the program then tells. The second program
	// asks for that same port while the first still has it.
	Program router("orvex-router", {"0"});
	const std::string line = router.WaitFor("SAM bridge on 127.0.0.1:");
	const int port = std::stoi(line.substr(line.find("0.1:") + 4));
	EXPECT_EQ(SamClient(static_cast<uint16_t>(port)).Ask(HELLO), "HELLO REPLY RESULT=OK VERSION=3.0");

	Program second("orvex-router", {std::to_string(port)});
	second.WaitFor("Address already in use");
	EXPECT_EQ(second.WaitForEnd(), 1);
}
