/*
 * Compares the messages about files and their blocks with the bytes they have on the wire, given
 * as hex text. Written turns what a writer puts out into such text, ReadFrom feeds such text to a
 * reader, and many tests go both ways to see that nothing is lost. Others give lengths, counts and
 * ranges that don't fit the data. At the end damaged packets go through all the readers used here.
 */
#include <gtest/gtest.h>

#include "daemon/transfers/messages/BlockMessages.h"
#include "daemon/transfers/messages/FileAnswer.h"
#include "daemon/transfers/messages/FileRequest.h"
#include "data/MemFile.h"
#include "data/ProtocolNumbers.h"
#include "libs/common/Exceptions.h"
#include "support/Hex.h"
#include "support/Mutate.h"

namespace {

const CMD4Hash FILE_HASH(FromHex("00112233445566778899AABBCCDDEEFF").data());
// The same bytes as FILE_HASH. The space at the end lets more bytes be appended directly, and has
// to be cut off where the hash comes last.
const std::string HASH = "00 11 22 33 44 55 66 77 88 99 AA BB CC DD EE FF ";

BitVector Parts(std::size_t size, std::initializer_list<std::size_t> present)
{
	BitVector parts(size, false);
	for (const std::size_t part : present) {
		parts.set(part, true);
	}
	return parts;
}

template <typename Write>
std::string Written(Write&& write)
{
	CMemFile out;
	write(out);
	return HexOf(out.GetData());
}

template <typename Read>
auto ReadFrom(const std::string& hex, Read&& read)
{
	// The bytes live only as long as this call, so a reader must not return anything that points
	// into them and is used later.
	const std::vector<uint8_t> bytes = FromHex(hex);
	CMemFile in{std::span(bytes)};
	return read(in);
}

} // namespace

TEST(FileRequest, EachVersionTellsMoreOfOnesOwnCopy)
{
	const OwnCopy copy{.parts = Parts(9, {0, 8}), .completeSources = 3};
	// The number of parts takes 8 bytes, then comes a bit for each part, the lowest first: part 0
	// is the first bit of the first byte, part 8 the first bit of the second.
	const std::string parts = "09 00 00 00 00 00 00 00 01 01";
	for (const auto& [version, bytes] : std::vector<std::pair<uint8_t, std::string>>{
	         {0, ""}, {1, parts}, {2, parts + " 03 00"}, {9, parts + " 03 00"}}) {
		EXPECT_EQ(Written([&](CMemFile& out) { WriteOwnCopy(out, copy, version); }), bytes);
		const OwnCopy read = ReadFrom(bytes, [&](CMemFile& in) { return ReadOwnCopy(in, version); });
		EXPECT_EQ(read.parts.has_value(), version >= 1);
		EXPECT_EQ(read.completeSources, version >= 2 ? copy.completeSources : std::nullopt);
	}
}

TEST(FileRequest, QuestionsAreReadWholeWhateverTheyAre)
{
	// 3B asks for the name and carries our own copy, 66 asks for sources with version 4, and 33
	// and 5F stand alone. The FF that is appended for reading doesn't spoil the questions before
	// it, and it is gone when the request is written again.
	const std::string bytes = HASH + "01 02 00 00 00 00 00 00 "          // size
	                                 "3B 00 00 00 00 00 00 00 00 07 00 " // no parts, 7 complete sources
	                                 "33 66 04 00 00 5F";
	const FileRequest request =
	    ReadFrom(bytes + " FF", [](CMemFile& in) { return ReadFileRequest(in, true, 2); });
	EXPECT_EQ(request.file, FILE_HASH);
	EXPECT_EQ(request.size, 0x0201U);
	ASSERT_TRUE(request.name && request.sources);
	EXPECT_EQ(request.name->completeSources, 7);
	EXPECT_EQ(request.sources->version, 4);
	EXPECT_TRUE(request.wantsStatus && request.wantsAICHHash);
	EXPECT_EQ(Written([&](CMemFile& out) { WriteFileRequest(out, request, true, 2); }), bytes);
}

TEST(FileAnswer, PartHashesAreCountedWith16BitsOrWith64)
{
	// Both widths are read, but only the one with 64 bits is written.
	for (const std::string count : {"01 00 ", "01 00 00 00 00 00 00 00 "}) {
		const HashSet hashes = ReadFrom(HASH + count + HASH, ReadHashSet);
		EXPECT_EQ(hashes.parts, std::vector{FILE_HASH}) << count;
	}
	EXPECT_EQ(Written([](CMemFile& out) {
		WriteHashSet(out, {FILE_HASH, {FILE_HASH}});
	}),
	    HASH + "01 00 00 00 00 00 00 00 " + HASH.substr(0, HASH.size() - 1));
	// Two hashes are announced and one is there.
	EXPECT_THROW(ReadFrom(HASH + "02 00 " + HASH, ReadHashSet), CInvalidPacket);
}

TEST(FileAnswer, ALongNameBlindsNoRemoteControl)
{
	FileAnswer answer;
	answer.name = "a\nb" + wxString('x', 65'000);
	CMemFile bytes;
	WriteFileAnswer(bytes, answer, true);
	bytes.Rewind();
	// 3 + 252 = 255 characters are left of 65'003, and the line break has become a space.
	EXPECT_EQ(ReadFileAnswer(bytes, true).name, "a b" + wxString('x', 252));
}

TEST(FileAnswer, OpinionsAreCutToTheirLimits)
{
	// The best rating is 5, so 6 counts as none. The comment ends where the packet ends.
	const FileOpinion opinion = ReadFrom("06 FF FF FF FF 4F 4B",
	    [](CMemFile& in) { return ReadFileOpinion(in, true); }); // the length promises too much
	EXPECT_EQ(opinion.rating, 0);
	EXPECT_EQ(opinion.comment, "OK");
	// Eight characters of hex are three bytes: the rating 5 and the length 0x32, which is 50
	// instead of 60.
	EXPECT_EQ(Written([](CMemFile& out) {
		WriteFileOpinion(out, {5, wxString('x', 60)}, true);
	}).substr(0, 8),
	    "05 32 00");
}

TEST(BlockMessages, ClassicRequestsHaveThreeBlocksAndExclusiveEnds)
{
	const BlockRequest request{.file = FILE_HASH, .blocks = {{.start = 5, .end = 99}}};
	const CPacket packet = WriteBlockRequest(request, true);
	EXPECT_EQ(packet.GetProtocol(), OP_PELDAPROT);
	// 16 bytes of hash, three starts and three ends of 8 bytes each, even though only one block is
	// wanted.
	EXPECT_EQ(packet.GetPacketSize(), 64U);
	CMemFile in(packet.GetPayload());
	EXPECT_EQ(ReadBlockRequest(in).blocks, request.blocks);

	const std::string zero = "00 00 00 00 00 00 00 00 ";
	const std::string ten = "0A 00 00 00 00 00 00 00 ";
	// The starts come first, then the ends: 0 to 0 and 10 to 10 are empty as the end is exclusive,
	// and 10 to 0 runs backwards. All three are dropped without an exception.
	EXPECT_TRUE(ReadFrom(HASH + zero + ten + ten + zero + ten + zero, ReadBlockRequest).blocks.empty());
}

TEST(BlockMessages, TaggedRequestsHaveInclusiveEnds)
{
	// The last byte is 184'319, so the block has 184'320 bytes.
	const BlockRequest request{.file = FILE_HASH, .blocks = {{.start = 0, .end = 184'319}}};
	const std::string bytes = HexOf(WriteTaggedBlockRequest(request).GetPayload());
	EXPECT_EQ(bytes.substr(0, HASH.size() + 8), HASH + "01 89 00");
	EXPECT_EQ(ReadFrom(bytes, ReadTaggedBlockRequest).blocks, request.blocks);
	// The end is the greatest number of 64 bits: from 0 up to and including it, the length would
	// overflow to 0.
	EXPECT_THROW(ReadFrom(HASH + "01 89 00 00 00 00 00 00 A9 00 00 00 00 00 FF FF FF FF FF FF FF FF",
	                 ReadTaggedBlockRequest),
	    CInvalidPacket);
}

TEST(BlockMessages, DataMustBeAsLongAsItSays)
{
	const std::vector<uint8_t> bytes = BytesOf("abc");
	const CPacket packet = WritePlainData({.file = FILE_HASH, .start = 7, .bytes = bytes}, false);
	const std::string payload = HexOf(packet.GetPayload());
	// Three bytes from 7 on end before 10, which is 0A.
	EXPECT_EQ(payload, HASH + "07 00 00 00 00 00 00 00 0A 00 00 00 00 00 00 00 61 62 63");
	EXPECT_EQ(ReadFrom(payload, [](CMemFile& in) { return ReadPlainData(in).bytes.size(); }), 3U);
	EXPECT_THROW(ReadFrom(payload + " 64", ReadPlainData), CInvalidPacket);
	// 32 bytes are only the hash, the start and the end: the three promised bytes are missing.
	EXPECT_THROW(ReadFrom(payload.substr(0, 3 * 32 - 1), ReadPlainData), CInvalidPacket);
}

TEST(Messages, NoDamageIsWorseThanAnException)
{
	const std::vector<uint8_t> request =
	    FromHex(HASH + "3B 09 00 00 00 00 00 00 00 FF 01 07 00 33 66 04 00 00 5F");
	const std::vector<uint8_t> answer =
	    FromHex(HASH + "3C 02 00 4F 4B 34 09 00 00 00 00 00 00 00 FF 01 5E " + HASH + "00 00 00 00");
	// The zeros make it longer than the 64 bytes of a classic request, so ReadBlockRequest has
	// enough to read as well.
	const std::vector<uint8_t> blocks =
	    FromHex(HASH + "01 89 00 00 00 00 00 00 88 00 00 00 00 00 FF FF" + std::string(3 * 48, '0'));
	ForEachMutation({request, answer, blocks}, [](std::span<const uint8_t> bytes) {
		const auto read = [&](auto&& reader) {
			// Each reader starts at the first byte again, whatever the one before has consumed.
			CMemFile in(bytes);
			try {
				reader(in);
			} catch (const CVarkException&) { // the peer's fault
			}
		};
		read([](CMemFile& in) { return ReadFileRequest(in, false, 2); });
		read([](CMemFile& in) { return ReadFileAnswer(in, true); });
		read([](CMemFile& in) { return ReadHashSet(in); });
		read([](CMemFile& in) { return ReadFileOpinion(in, true); });
		read([](CMemFile& in) { return ReadBlockRequest(in); });
		read([](CMemFile& in) { return ReadTaggedBlockRequest(in); });
		read([](CMemFile& in) { return ReadPlainData(in); });
		read([](CMemFile& in) { return ReadPackedData(in); });
	});
}
