/*
 * Feeds a downloading client thousands of damaged variants of the messages a source may send.
 * MakeSamples() builds a good payload for each message, ForEachMutation() damages it, and
 * HandleMessage() gets the result while the client is downloading. An exception is a fine answer;
 * what counts is that the client still exists after each kind of message and that the file hasn't
 * been stopped at the end.
 */
#include <gtest/gtest.h>

#include "daemon/transfers/downloads/ScriptedSource.h"
#include "daemon/transfers/peers/MessageTable.h"
#include "support/Mutate.h"

namespace {

/// Each message that a source may send, as a good one looks.
struct Sample {
	uint8_t protocol;
	uint8_t opcode;
	std::function<void(CMemFile&)> write; ///< what follows the hash of the file
	// False for the queue ranks, which concern no single file.
	bool hasHash = true;
};

// The value of the hash doesn't matter here, only that the field has its place and size.
void WriteAICHHash(CMemFile& out)
{
	CAICHHash().Write(out);
}

// The functions keep a reference to the content, so it must outlive the samples.
std::vector<Sample> MakeSamples(const SharedContent& content)
{
	const auto nothing = [](CMemFile&) {};
	// Start and end of the range, 0 and 300, and then just as many bytes.
	const auto data = [&content](CMemFile& out) {
		out.WriteUInt64(0);
		out.WriteUInt64(300);
		out.WriteBytes(AsBytes(content.bytes).first(300));
	};
	const auto packed = [&content](CMemFile& out) {
		out.WriteUInt64(0);
		out.WriteUInt32(1000);
		out.WriteBytes(Pack(AsBytes(content.bytes).first(300)));
	};
	const auto name = [](CMemFile& out) { out.WriteString("name"); };
	// Two parts, as the content of the test has, and one byte of bits in which only the first part
	// is set.
	const auto status = [](CMemFile& out) {
		out.WriteUInt64(2);
		out.WriteUInt8(1);
	};
	const auto hashSet = [&content](CMemFile& out) {
		out.WriteUInt64(content.parts.size());
		for (const CMD4Hash& part : content.parts) {
			out.WriteHash(part);
		}
	};
	// Several answers in one message, each behind its own opcode. It copies the other functions,
	// because they are gone when this one returns and the sample is still in use.
	const auto combined = [=](CMemFile& out) {
		out.WriteUInt8(OP_REQFILENAMEANSWER);
		name(out);
		out.WriteUInt8(OP_FILESTATUS);
		status(out);
		out.WriteUInt8(OP_AICHFILEHASHANS);
		WriteAICHHash(out);
	};
	const auto recoveryData = [](CMemFile& out) {
		out.WriteUInt64(0);
		WriteAICHHash(out);
		out.WriteUInt16(1);
		out.WriteUInt16(3);
		WriteAICHHash(out);
		out.WriteUInt16(0);
	};
	const auto sources = [](CMemFile& out) {
		out.WriteUInt16(1);
		out.WriteBytes(std::vector<uint8_t>(404, 1));
	};
	return {
	    {OP_EDONKEYPROT, OP_FILEREQANSNOFIL, nothing},
	    {OP_EDONKEYPROT, OP_REQFILENAMEANSWER, name},
	    {OP_EDONKEYPROT, OP_FILESTATUS, status},
	    {OP_EDONKEYPROT, OP_HASHSETANSWER, hashSet},
	    {OP_PELDAPROT, OP_MULTIPACKETANSWER, combined},
	    {OP_PELDAPROT, OP_ANSWERSOURCES, sources},
	    {OP_PELDAPROT, OP_AICHFILEHASHANS, WriteAICHHash},
	    {OP_PELDAPROT, OP_AICHANSWER, recoveryData},
	    {OP_PELDAPROT, OP_AICHREQUEST, recoveryData},
	    {OP_EDONKEYPROT, OP_SENDINGPART, data},
	    {OP_PELDAPROT, OP_COMPRESSEDPART, packed},
	    {OP_EDONKEYPROT, OP_QUEUERANK, [](CMemFile& out) { out.WriteUInt32(9); }, false},
	    {OP_PELDAPROT, OP_QUEUERANKING, [](CMemFile& out) { out.WriteBytes(std::vector<uint8_t>(12)); },
	        false},
	    {OP_ED2KV2PROT, OP_QUEUERANK,
	        [](CMemFile& out) {
		        out.WriteUInt8(1);
		        out.WriteTag(CTagInt64(0, 9));
	        },
	        false},
	    {OP_EDONKEYPROT, OP_ACCEPTUPLOADREQ, nothing},
	    {OP_EDONKEYPROT, OP_OUTOFPARTREQS, nothing},
	};
}

} // namespace

TEST_F(Downloader, NoDamagedAnswerOfASourceDoesHarm)
{
	const SharedContent content(PARTSIZE + 1000);
	CPartFile& file = Download(content);
	ScriptedSource from(i2p, content);
	const CClientRef client = from.Offer(peer, file, true);
	DownloadSide& side = client->Download();
	// A damaged message may have taken the client off the file or out of the download. This puts
	// him back, so that the next variant meets a running download and isn't just ignored. Nothing
	// is done when he is still at it.
	const auto beginAnew = [&] {
		if (side.GetRequestFile() == &file && side.GetDownloadState() == DS_DOWNLOADING) {
			return;
		}
		// The file and its source come first, then the place in the queue; only then can the slot
		// start the download.
		side.SetRequestFile(&file);
		file.Sources().Add(*client);
		side.SetDownloadState(DS_ONQUEUE);
		side.OnSlot();
	};
	for (const Sample& sample : MakeSamples(content)) {
		CMemFile good;
		if (sample.hasHash) {
			good.WriteHash(content.hash);
		}
		sample.write(good);
		ForEachMutation({{good.GetData().begin(), good.GetData().end()}},
		    [&](std::span<const uint8_t> bytes) {
			    beginAnew();
			    // Asked anew before each variant, in case an earlier answer has used up the
			    // request.
			    Queue().aichRequests.Add(client->GetECID(), {.file = file.GetECID(), .part = 0});
			    CMemFile in(bytes);
			    try {
				    HandleMessage(*client, sample.protocol, sample.opcode, in);
			    } catch (const CVarkException&) { // ends the connection
			    }
		    },
		    {.rounds = 10'000});
		// Checked after each kind of message, so a failure names the opcode. The braces make it a
		// number; it would be printed as a character otherwise.
		ASSERT_FALSE(client->IsDeleted()) << unsigned{sample.opcode};
		i2p.loop.RunPending();
	}
	EXPECT_FALSE(file.IsStopped());
}
