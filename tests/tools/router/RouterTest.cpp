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

	SamClient second = Greeted(router);
	EXPECT_EQ(second.Ask(create + "b"), "SESSION STATUS RESULT=DUPLICATED_DEST");
	EXPECT_EQ(second.Ask(create + "a"), "SESSION STATUS RESULT=DUPLICATED_ID");
	EXPECT_EQ(second.Ask("SESSION CREATE STYLE=STREAM DESTINATION=short ID=c"),
	    "SESSION STATUS RESULT=INVALID_KEY");
}

TEST(Router, CarriesAStreamInBothDirectionsToItsEnd)
{
	const Router router;
	TwoEnds ends(router);
	ends.called.Send("question");
	ends.called.EndSending();
	EXPECT_EQ(ends.accepted.Read(100), "question");
	ends.accepted.Send("answer");
	ends.accepted.EndSending();
	EXPECT_EQ(ends.called.Read(100), "answer");
}

TEST(Router, HoldsACallerUntilSomebodyAccepts)
{
	const Router router;
	const SamSession one(router.GetPort(), "STREAM", "one");
	const SamSession two(router.GetPort(), "STREAM", "two");
	SamClient called = one.Connect(two.destination);
	called.Send("early");
	SamClient accepted = two.Accept();
	EXPECT_EQ(accepted.ReadLine(), STREAM_OK);
	EXPECT_EQ(accepted.ReadLine(), one.destination);
	EXPECT_EQ(accepted.Read(5), "early");
	EXPECT_EQ(called.ReadLine(), STREAM_OK);
}

TEST(Router, RefusesAStreamToNobody)
{
	const Router router;
	const SamSession one(router.GetPort(), "STREAM", "one");
	const std::string stranger(516, 'A');
	EXPECT_EQ(one.Connect(stranger).ReadLine(), "STREAM STATUS RESULT=CANT_REACH_PEER");
	EXPECT_EQ(one.Connect("short").ReadLine(), "STREAM STATUS RESULT=INVALID_KEY");
}

TEST(Router, DeliversDatagramsWhole)
{
	const Router router;
	SamSession one(router.GetPort(), "DATAGRAM", "one");
	SamSession two(router.GetPort(), "DATAGRAM", "two");
	for (const std::size_t size : {1, 7600, 65535}) {
		const std::string payload(size, '\n');
		const std::string sized = " SIZE=" + std::to_string(size);
		one.control.Send("DATAGRAM SEND DESTINATION=" + two.destination + sized + "\n" + payload);
		EXPECT_EQ(two.control.ReadLine(), "DATAGRAM RECEIVED DESTINATION=" + one.destination + sized);
		EXPECT_EQ(two.control.Read(size), payload);
	}
}

TEST(Router, ASlowReaderStopsItsWriterAndNobodyElse)
{
	const Router router;
	TwoEnds ends(router);
	std::string sent(30'000'000, '\0');
	std::ranges::generate(sent, [i = 0U]() mutable { return static_cast<char>(i++ / 1000); });
	const auto sending = std::async(std::launch::async, [&] { ends.called.Send(sent); });
	EXPECT_EQ(sending.wait_for(milliseconds(100)), std::future_status::timeout)
	    << "the router takes everything";
	Greeted(router);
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
	patient.Send("DEST GENERATE\nNAMING LOOKUP NAME=x\n");
	EXPECT_TRUE(patient.ReadLine().starts_with("DEST REPLY"));
	EXPECT_EQ(patient.ReadLine(), "NAMING REPLY RESULT=KEY_NOT_FOUND NAME=x");
	EXPECT_GE(std::chrono::steady_clock::now() - start, milliseconds(50));

	router.SetFaults({.pieceSize = 10});
	patient.Send("DEST GENERATE\n");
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
	std::mt19937 random(1);
	const std::vector<std::string> words = {"HELLO VERSION", "SESSION CREATE", "STYLE=DATAGRAM",
	    "STYLE=STREAM", "DESTINATION=TRANSIENT", "ID=x", "STREAM CONNECT", "STREAM ACCEPT", "DATAGRAM SEND",
	    "SIZE=99999999999999999999", "SIZE=-1", "SIZE=5", "NAMING LOOKUP", "NAME=ME", "=", "\"", "\n", "\n",
	    "\n", std::string(9000, 'x'), std::string(1, '\0'), "DESTINATION=" + std::string(516, 'A')};
	for (int round = 0; round < 200; ++round) {
		SamClient client(router.GetPort());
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
	Program router("orvex-router", {"0"});
	const std::string line = router.WaitFor("SAM bridge on 127.0.0.1:");
	const int port = std::stoi(line.substr(line.find("0.1:") + 4));
	EXPECT_EQ(SamClient(static_cast<uint16_t>(port)).Ask(HELLO), "HELLO REPLY RESULT=OK VERSION=3.0");

	Program second("orvex-router", {std::to_string(port)});
	second.WaitFor("Address already in use");
	EXPECT_EQ(second.WaitForEnd(), 1);
}
