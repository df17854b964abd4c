/*
 * Checks what a daemon says about itself when it meets another, and what it makes of the other's
 * words. HelloWith builds a hello byte by byte and Read sends it through ReadHello, while ValueOf
 * looks into a hello that WriteHello made. The resulting PeerInfo is what IdentifyProgram judges
 * by, which Program calls with a user hash put in. In the end both packets are damaged in many
 * ways to see that the readers only ever throw the expected exception.
 */
#include "daemon/transfers/messages/Hello.h"

#include <gtest/gtest.h>

#include "daemon/transfers/peers/PeerProgram.h"
#include "data/MemFile.h"
#include "data/ProtocolNumbers.h"
#include "data/Tag.h"
#include "libs/common/Exceptions.h"
#include "support/Mutate.h"

namespace {

/// A user hash as our own family of programs makes them.
CMD4Hash FamilyHash()
{
	CMD4Hash hash;
	hash[5] = 14;
	hash[14] = 'o';
	return hash;
}

// The order is that of the wire: the length of the hash, the hash, the number of tags, the tags.
// The trailer comes behind the last tag, where ReadHello looks for the marks of old programs.
std::vector<uint8_t> HelloWith(const std::vector<CTag>& tags, std::string_view trailer = {})
{
	CMemFile out;
	out.WriteUInt8(16);
	out.WriteHash(FamilyHash());
	out.WriteUInt32(static_cast<uint32_t>(tags.size()));
	for (const CTag& tag : tags) {
		out.WriteTag(tag);
	}
	out.WriteBytes(BytesOf(trailer));
	return {out.GetData().begin(), out.GetData().end()};
}

PeerInfo Read(const std::vector<uint8_t>& hello)
{
	CMemFile in{std::span(hello)};
	return ReadHello(in).info;
}

/// What the wire carries for a tag, without its running number.
std::string ValueOf(const CMemFile& hello, uint8_t name)
{
	// Skips the length byte and the hash to get to the number of tags. The value comes as hex
	// without leading zeros, and a missing tag gives "none" instead of a failure.
	CMemFile in(hello.GetData());
	in.Seek(1 + MD4HASH_LENGTH);
	for (uint32_t left = in.ReadUInt32(); left > 0; --left) {
		const CTag tag = in.ReadTag(true);
		if (tag.GetNameId() == name) {
			return wxString::Format("%x", static_cast<unsigned>(tag.GetInt())).utf8_string();
		}
	}
	return "none";
}

PeerProgram Program(PeerInfo info, const CMD4Hash& userHash = FamilyHash())
{
	// The hash given here replaces the one in the info, and a case that names no user gets "x".
	info.userHash = userHash;
	if (info.userName.empty()) {
		info.userName = "x";
	}
	return IdentifyProgram(info);
}

} // namespace

TEST(Hello, OurOptionsFollowTheSettings)
{
	const OwnHello modest{.userHash = FamilyHash(), .nick = "x", .udpDest = {}};
	OwnHello strict = modest;
	strict.hasIdentity = strict.hidesSharedFiles = true;
	strict.obfuscation = {.isSupported = true, .isRequested = true, .isRequired = true};
	for (const auto& [own, options1, options2] : std::vector<std::tuple<OwnHello, std::string, std::string>>{
	         {modest, "34103212", "438"}, {strict, "34173216", "7b8"}}) {
		CMemFile out;
		WriteHello(out, own);
		EXPECT_EQ(ValueOf(out, CT_PELDA_MISCOPTIONS1), options1);
		EXPECT_EQ(ValueOf(out, CT_PELDA_MISCOPTIONS2), options2);
		EXPECT_EQ(ValueOf(out, CT_PELDA_VERSION), "7040d05");
		EXPECT_EQ(ValueOf(out, CT_VERSION), "3c");
	}
}

TEST(Hello, EachObfuscationBitCountsOnlyWithTheOneBefore)
{
	// 0x080 is support, 0x100 the request and 0x200 the demand. 0x100 without support counts for
	// nothing, 0x280 lacks the request and so shrinks to support alone, and only 0x380 gives all
	// three, 1 + 2 + 4.
	for (const auto& [word, expected] :
	    std::vector<std::pair<unsigned, int>>{{0x100, 0}, {0x080, 1}, {0x280, 1}, {0x380, 7}}) {
		const PeerInfo info = Read(HelloWith({CTagInt64(CT_PELDA_MISCOPTIONS2, word)}));
		EXPECT_EQ(info.obfuscation.ToByte(), expected) << word;
	}
}

TEST(Hello, StrangersTextsFillOneShortLine)
{
	const PeerInfo info =
	    Read(HelloWith({CTagString(CT_NAME, "a\nb"), CTagString(ET_MOD_VERSION, wxString('x', 9'999))}));
	EXPECT_EQ(info.userName, "a b");
	EXPECT_LT(info.modString.length(), 300U);
	// A number in place of the text is no error: it becomes a text itself.
	EXPECT_EQ(Read(HelloWith({CTagInt64(ET_MOD_VERSION, 5)})).modString, "ModID=5");
}

TEST(Hello, FourBytesBehindTheTagsTellOldPrograms)
{
	// Four bytes that aren't "MLDK" mean a hybrid, whatever they are; five mean nothing.
	EXPECT_TRUE(Read(HelloWith({}, "MLDK")).isML);
	const PeerInfo hybrid = Read(HelloWith({}, "abcd"));
	EXPECT_TRUE(hybrid.isHybrid && hybrid.sharedDirectories && !hybrid.isML);
	EXPECT_FALSE(Read(HelloWith({}, "abcde")).isHybrid);
}

TEST(Hello, AnInfoPacketWithoutCompressionComesFromAnOldClient)
{
	const auto read = [](uint8_t version, uint8_t protocol, const std::vector<CTag>& tags) {
		CMemFile packet;
		packet.WriteUInt8(version);
		packet.WriteUInt8(protocol);
		packet.WriteUInt32(static_cast<uint32_t>(tags.size()));
		for (const CTag& tag : tags) {
			packet.WriteTag(tag);
		}
		packet.Rewind();
		return ReadPeldaInfo(packet, PeerInfo());
	};
	// Without a compression tag 0x2B is lowered to 0x22, and the source exchange follows from that
	// version.
	const PeerInfo old = read(0x2B, 1, {CTagInt64(ET_SOURCEEXCHANGE, 3)}).info;
	EXPECT_EQ(old.peldaVersion, 0x22);
	EXPECT_EQ(old.sourceExchangeVer, 1); // by its version, whatever it says
	// Here the compression is there, but the protocol number is 2 instead of 1.
	EXPECT_FALSE(read(0x47, 2, {CTagInt64(ET_COMPRESSION, 1)}).info.extProtocol);
	// The protocol 0xFF turns the same packet into one about the operating system.
	const ReceivedInfo system = read(0x47, 0xFF, {CTagString(ET_OS_INFO, "BeOS")});
	EXPECT_TRUE(system.isOSInfo);
	EXPECT_EQ(system.info.osInfo, "BeOS");
}

TEST(Hello, NoDamageIsWorseThanAnException)
{
	CMemFile hello;
	WriteHello(hello, {.userHash = FamilyHash(), .nick = "x", .udpDest = {}});
	CMemFile info;
	WritePeldaInfo(info, {.userHash = FamilyHash(), .nick = "x", .udpDest = {}});
	const auto copy = [](const CMemFile& file) {
		return std::vector<uint8_t>(file.GetData().begin(), file.GetData().end());
	};
	// Our own packets are the undamaged samples, and both readers get each mutation, also those of
	// the other's packet. Any exception but a CVarkException escapes and fails the test.
	ForEachMutation({copy(hello), copy(info)}, [](std::span<const uint8_t> bytes) {
		try {
			CMemFile in(bytes);
			(void)IdentifyProgram(ReadHello(in).info);
		} catch (const CVarkException&) { // the peer's fault
		}
		try {
			CMemFile in(bytes);
			(void)ReadPeldaInfo(in, PeerInfo());
		} catch (const CVarkException&) {
		}
	});
}

TEST(PeerProgram, IsToldByWhatItSays)
{
	struct Case {
		PeerInfo info;
		CMD4Hash userHash;
		std::string expected; ///< code, name, version, number
	};
	const auto family = [](uint32_t client, uint32_t version, const char* mod = "", const char* user = "x",
	                        uint8_t peldaVersion = PeerInfo::NEW_VERSION) {
		PeerInfo info;
		info.compatibleClient = client;
		info.version = version;
		info.peldaVersion = peldaVersion;
		info.modString = mod;
		info.userName = user;
		return info;
	};
	const auto other = [](uint32_t version, bool isHybrid) {
		PeerInfo info;
		info.version = version;
		info.isHybrid = isHybrid;
		return info;
	};
	// 0x40D05 holds 2, 3, 2 and 5 in fields of 7, 7, 3 and 7 bits from the top; the number is 2 *
	// 100000 + 3 * 1000 + 2 * 100 = 203200, without the last field. A peldaVersion other than
	// NEW_VERSION is read by its hex digits instead: 0x42 is v0.42. "zindo" counts only in small
	// letters.
	for (const Case& c : std::vector<Case>{
	         {family(7, 0x40D05, "Orvex SVN"), FamilyHash(), "7 Orvex SVN v2.3.2.5 203200"},
	         {family(0, 50 << 10 | 1 << 7), FamilyHash(), "0 Pelda v0.50b 50100"},
	         {family(0, 0, "", "a zindo. b"), FamilyHash(), "2 Zindo (Fake Pelda) v0.0.0 0"},
	         {family(0, 0, "", "a Zindo. b"), FamilyHash(), "0 Pelda v0.0a 0"},
	         {family(42, 0, "", "x", 0x42), FamilyHash(), "255 Pelda Compatible(0x2a) v0.42 42000"},
	         {other(60, false), {}, "51 eDonkey v0.0 600"},
	         {other(10'000, false), {}, "51 eDonkey v1.0 100000"},
	         {other(50'001, true), {}, "50 eDonkeyHybrid v4.0.1 400100"},
	     }) {
		const PeerProgram program = Program(c.info, c.userHash);
		EXPECT_EQ(std::to_string(program.software) + " " + program.name.utf8_string() + " " +
		              program.versionText.utf8_string() + " " + std::to_string(program.version),
		    c.expected);
	}
	EXPECT_EQ(IdentifyProgram(PeerInfo()).name, "Unknown");
}
