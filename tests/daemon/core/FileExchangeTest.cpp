/*
 * Runs whole daemons against a Router that carries their traffic, and checks that files arrive
 * byte for byte. A FileSource shares the content and a second daemon fetches it, from a link or
 * through Kad. Lines in the logs mark how far both have come, so the waits must keep their order.
 * Several tests slow the router to catch a transfer half way, stop or disturb something, and lift
 * the limit before they wait for the end.
 */
#include <algorithm>
#include <chrono>

#include "daemon/core/FileSource.h"
#include "daemon/remote/RemoteClient.h"
#include "data/ProtocolNumbers.h"
#include "router/Router.h"
#include "support/SamClient.h"

namespace {

/// Bytes per second: a download of some megabytes is still on its way when the test looks.
constexpr uint64_t SLOW = 100'000;

/// What strangers begin with. The receiver ends each of these streams by itself.
std::vector<std::string> BrokenHandshakes()
{
	const std::string protocol(1, static_cast<char>(OP_EDONKEYPROT));
	const std::string opcode(1, static_cast<char>(OP_HELLO));
	// After the protocol byte come four bytes of length, lowest first: FF FF FF 7F is
	// 2,147,483,647. The 5 in the second one is met by the opcode and four more bytes, so that
	// packet arrives whole and its content is what breaks off. Its string needs the explicit 4,
	// since a C string would end at the first zero.
	return {
	    protocol + "\xFF\xFF\xFF\x7F" + opcode,                                // announces two gigabytes
	    protocol + std::string("\x05\0\0\0", 4) + opcode + "\x10\x09\x09\x09", // ends too soon
	    std::string(200, 'Z'), // looks obfuscated, but no key opens it
	};
}

} // namespace

TEST(FileExchange, ALinkThatNamesItsSourceBringsTheFile)
{
	// One byte, exactly one part, and one byte more than a part, which needs a second part: the
	// sizes around the border.
	const std::map<std::string, SharedContent> contents{
	    {"byte", SharedContent(1)},
	    {"part", SharedContent(PARTSIZE)},
	    {"more", SharedContent(PARTSIZE + 1)},
	};
	KadDaemon::Files files;
	for (const auto& [name, content] : contents) {
		files[name] = content.bytes;
	}
	const FastDaemons fast;
	const Router router(0, FAST_MANNERS);
	FileSource source(router.GetPort(), files);
	KadDaemon daemon(router.GetPort(), source.MakeNodes());
	daemon.WaitForLog("Connected to Kad (ok)");

	for (const auto& [name, content] : contents) {
		daemon.Add(LinkOf(content, name, {source.GetStreamDest()}));
		daemon.WaitForLog("Finished downloading: " + name);
		// Compared inside EXPECT_TRUE, since EXPECT_EQ would print megabytes when they differ.
		EXPECT_TRUE(daemon.GetDownload(name) == content.bytes) << name;
	}
	EXPECT_EQ(source.GetLog().GetText().find("Shared directory not found"), std::string::npos);
	daemon.End();
	source.End();
	// Read after both have ended, so that what they write at the end counts too. The type is
	// spelled out because the two pointers differ and the loop couldn't deduce one.
	for (const KadDaemon* each : std::initializer_list<const KadDaemon*>{&daemon, &source}) {
		EXPECT_GT(ReadWholeFile(each->File("clients.met")).size(), 100U) << "each remembers the other one";
	}
}

TEST(FileExchange, NobodyGetsMoreThanTheUploadLimit)
{
	using std::chrono::steady_clock;
	constexpr std::chrono::milliseconds LEAST_TIME{8'000}; // ten, without what may go out at once
	const SharedContent content(1'000'000);
	const FastDaemons fast;
	const Router router(0, FAST_MANNERS);
	FileSource source(router.GetPort(), {{"film.zip", content.bytes}}, Values{{"Pelda/MaxUpload", "100"}});
	KadDaemon daemon(router.GetPort(), source.MakeNodes());
	daemon.WaitForLog("Connected to Kad (ok)");
	const steady_clock::time_point start = steady_clock::now();
	daemon.Add(LinkOf(content, "film.zip", {source.GetStreamDest()}));
	daemon.WaitForLog("Finished downloading: film.zip");
	// A million bytes at 100,000 a second take ten seconds. The daemons' time runs SPEED times as
	// fast as this clock, so the least time shrinks by the same factor.
	EXPECT_GT(steady_clock::now() - start, LEAST_TIME / FastDaemons::SPEED);
	daemon.End();
	source.End();
}

TEST(FileExchange, ADownloadGoesOnAfterARestart)
{
	const SharedContent content(PARTSIZE);
	const FastDaemons fast;
	Router router(0, KIND_MANNERS);
	router.SetFaults({.bytesPerSecond = SLOW});
	FileSource source(router.GetPort(), {{"film.zip", content.bytes}});
	KadDaemon daemon(router.GetPort(), source.MakeNodes());
	daemon.WaitForLog("Connected to Kad (ok)");
	daemon.Add(LinkOf(content, "film.zip", {source.GetStreamDest()}));
	// Some data must have come before the end, so that there is something to go on from.
	for (int packets = 0; packets < 20; ++packets) {
		daemon.WaitForLog("OP_SENDINGPART from");
	}
	daemon.End();
	EXPECT_EQ(daemon.GetDownload("film.zip"), "");

	router.SetFaults({});
	daemon.StartAtOnce();
	daemon.WaitForLog("Connected to Kad (ok)");
	daemon.WaitForLog("Finished downloading: film.zip");
	EXPECT_TRUE(daemon.GetDownload("film.zip") == content.bytes);
	daemon.End();
	source.End();
}

TEST(FileExchange, ATransferGoesOnSoonAfterItsSourceWasRestarted)
{
	const SharedContent content(PARTSIZE);
	const FastDaemons fast;
	Router router(0, FAST_MANNERS); // it looks for him where he was for longer than the test has patience
	router.SetFaults({.bytesPerSecond = SLOW});
	FileSource source(router.GetPort(), {{"film.zip", content.bytes}});
	KadDaemon daemon(router.GetPort(), source.MakeNodes());
	daemon.WaitForLog("Connected to Kad (ok)");
	daemon.Add(LinkOf(content, "film.zip", {source.GetStreamDest()}));
	// A killed source can write nothing more, so this file has to be there before the kill. The
	// log line paces the loop while data goes on flowing.
	while (!std::filesystem::exists(source.File("lastpeers.dat"))) { // with whom it has to do
		daemon.WaitForLog("OP_SENDINGPART from");
	}
	source.Kill();
	source.Start();
	router.SetFaults({});
	daemon.WaitForLog("Finished downloading: film.zip");
	EXPECT_TRUE(daemon.GetDownload("film.zip") == content.bytes);
	daemon.End();
	source.End();
}

TEST(FileExchange, AKilledDaemonKnowsWhoWasSending)
{
	const SharedContent content(PARTSIZE);
	const FastDaemons fast;
	Router router(0, FAST_MANNERS);
	router.SetFaults({.bytesPerSecond = SLOW});
	FileSource source(router.GetPort(), {{"film.zip", content.bytes}});
	KadDaemon daemon(router.GetPort(), "", {}, {{"Pelda/ConnectToKad", "0"}}); // nobody else tells it
	daemon.Add(LinkOf(content, "film.zip", {source.GetStreamDest()}));
	// The seeds must be on the disk before the kill: with Kad off and the link not given again,
	// the restarted daemon has to take the address of the source from there.
	while (!std::filesystem::exists(daemon.File("Temp/001.part.met.seeds"))) {
		daemon.WaitForLog("OP_SENDINGPART from");
	}
	daemon.Kill();
	daemon.Start();
	router.SetFaults({});
	daemon.WaitForLog("Finished downloading: film.zip");
	EXPECT_TRUE(daemon.GetDownload("film.zip") == content.bytes);
	daemon.End();
	source.End();
}

TEST(FileExchange, KadKnowsWhoHasAFile)
{
	const SharedContent content(1000);
	const FastDaemons fast;
	const Router router(0, FAST_MANNERS);
	FileSource source(router.GetPort(), {{"film", content.bytes}});
	KadDaemon node(router.GetPort(), source.MakeNodes());
	KadDaemon daemon(router.GetPort(), source.MakeNodes());
	source.WaitForLog("Publish file film");        // when it has found its neighbours, which takes a minute
	source.WaitForLog("Publish keyword \"film\""); // they know the source

	// This link names no source, and its file name differs from the shared one, so the daemon has
	// to find the source in Kad by the hash.
	daemon.Add(content.Link().utf8_string());
	daemon.WaitForLog("Finished downloading: Some file.bin");
	EXPECT_TRUE(daemon.GetDownload("Some file.bin") == content.bytes);
	daemon.End();
	node.End();
	source.End();
}

TEST(FileExchange, BrokenHandshakesDisturbNeitherTheUploadNorTheRemoteControl)
{
	const SharedContent content(PARTSIZE / 2);
	Router router;
	router.SetFaults({.bytesPerSecond = SLOW});
	FileSource source(router.GetPort(), {{"film.zip", content.bytes}});
	const std::string destination = source.GetDestination("tcpPrivKey").GetDestinationText();
	EventLoop loop;
	RemoteClient remote(loop, source.GetRemotePort());
	ASSERT_EQ(remote.LogIn(PASSWORD_DIGEST).GetOpCode(), EC_OP_AUTH_OK);
	KadDaemon daemon(router.GetPort(), source.MakeNodes());
	daemon.WaitForLog("Connected to Kad (ok)");
	daemon.Add(LinkOf(content, "film.zip", {source.GetStreamDest()}));
	daemon.WaitForLog("OP_SENDINGPART from");

	router.SetFaults({.bytesPerSecond = SLOW / 10}); // it must not end before the last of them
	const std::vector<std::string> handshakes = BrokenHandshakes();
	std::vector<std::chrono::steady_clock::duration> waits;
	// Thirty strangers, each with a session of its own, go through the three handshakes ten times.
	for (std::size_t i = 0; i < 30; ++i) {
		const SamSession stranger(router.GetPort(), "STREAM", "stranger" + std::to_string(i));
		SamClient stream = stranger.Connect(destination);
		ASSERT_EQ(stream.ReadLine(), "STREAM STATUS RESULT=OK");
		const auto start = std::chrono::steady_clock::now();
		stream.Send(handshakes[i % handshakes.size()]);
		EXPECT_EQ(stream.ReadLine(), ""); // it has ended
		ASSERT_EQ(remote.Ask(EC_OP_GET_STATISTICS).GetOpCode(), EC_OP_STATISTICS);
		waits.push_back(std::chrono::steady_clock::now() - start);
	}
	std::ranges::sort(waits);
	// The middle one of the 30 sorted waits is waits[15], the sixteenth: up to 14 slow ones pass,
	// as one delay on a busy machine proves nothing.
	EXPECT_LT(waits[waits.size() / 2], std::chrono::seconds(1));
	EXPECT_TRUE(daemon.GetDownload("film.zip").empty());

	router.SetFaults({});
	daemon.WaitForLog("Finished downloading: film.zip");
	EXPECT_TRUE(daemon.GetDownload("film.zip") == content.bytes);
	const std::string log = daemon.GetLog().GetText();
	// Both searches find the same place if the line stands there once. A second one would mean
	// that the upload had to be granted anew.
	const std::string begin = "OP_ACCEPTUPLOADREQ from";
	EXPECT_EQ(log.find(begin), log.rfind(begin)) << "The upload was interrupted";
	daemon.End();
	source.End();
}
