#pragma once

#include <span>
#include <string>
#include <vector>

#include <zlib.h>

#include "daemon/transfers/ScriptedPeer.h"
#include "daemon/transfers/downloads/Downloader.h"
#include "daemon/transfers/messages/BlockMessages.h"
#include "daemon/transfers/messages/FileAnswer.h"
#include "daemon/transfers/messages/Hello.h"
#include "data/ProtocolNumbers.h"
#include "data/Tag.h"

inline std::vector<uint8_t> Pack(std::span<const uint8_t> bytes)
{
	uLongf size = compressBound(bytes.size());
	std::vector<uint8_t> packed(size);
	EXPECT_EQ(compress2(packed.data(), &size, bytes.data(), bytes.size(), Z_BEST_COMPRESSION), Z_OK);
	packed.resize(size);
	return packed;
}

/// Somebody who has a file, and answers as the test wants.
class ScriptedSource : public ScriptedPeer {
public:
	ScriptedSource(I2PNetwork& i2p, const SharedContent& content) : ScriptedPeer(i2p), m_content(content)
	{
		static uint8_t number = 0;
		m_userHash[0] = ++number;
	}

	bool takesTags = false; ///< block requests come in their second form
	wxString nick = "Source";

	/// Waits for the call of a daemon that has heard of him.
	void BeCalled()
	{
		Accept();
		EXPECT_GT(WaitFor(OP_HELLO).size(), 100U);
		CMemFile hello;
		WriteHelloAnswer(hello, {.userHash = m_userHash, .nick = nick, .udpDest = {}});
		Send({hello, OP_EDONKEYPROT, OP_HELLOANSWER});
	}

	/// Connects to the daemon, which then asks him for the file.
	/// @param isOld he knows none of the messages that came later
	/// @return the client that he is there
	[[nodiscard]] CClientRef Offer(Peer& daemon, CPartFile& file, bool isOld = false)
	{
		m_isOld = isOld;
		Connect(daemon);
		CMemFile hello;
		if (isOld) {
			hello.WriteUInt8(MD4HASH_LENGTH);
			hello.WriteHash(m_userHash);
			hello.WriteUInt32(takesTags ? 1 : 0);
			if (takesTags) {
				hello.WriteTag(CTagInt64(CT_PELDACOMPAT_OPTIONS, 2));
			}
		} else {
			WriteHello(hello, {.userHash = m_userHash, .nick = nick, .udpDest = {}});
		}
		Send({hello, OP_EDONKEYPROT, OP_HELLO});
		EXPECT_GT(WaitFor(OP_HELLOANSWER).size(), 100U);
		CUpDownClient* client = daemon.transfers.clientlist->FindClientByDest(GetDest());
		if (client == nullptr) {
			return {};
		}
		daemon.transfers.downloadqueue->AddConnectedClientAsSource(file, *client);
		EXPECT_EQ(client->Download().GetRequestFile(), &file);
		EXPECT_TRUE(client->Download().AskForDownload());
		return client->GetRef();
	}

	/// Answers the questions about the file: he has all of it, unless the test says something else.
	void AnswerQuestions(const PartStatus& parts = {})
	{
		FileAnswer answer{.file = m_content.hash, .name = "His name", .status = parts, .aichHash = {}};
		CMemFile out;
		if (m_isOld) {
			EXPECT_EQ(WaitFor(OP_REQUESTFILENAME).size(), MD4HASH_LENGTH);
			out.WriteHash(answer.file);
			out.WriteString(*answer.name);
			Send({out, OP_EDONKEYPROT, OP_REQFILENAMEANSWER});
			if (m_content.bytes.size() > PARTSIZE) {
				CMemFile status;
				status.WriteHash(answer.file);
				WritePartStatus(status, parts);
				Send({status, OP_EDONKEYPROT, OP_FILESTATUS});
			}
		} else {
			EXPECT_GT(WaitFor(OP_MULTIPACKET_EXT).size(), MD4HASH_LENGTH);
			if (m_content.bytes.size() <= PARTSIZE) {
				answer.status.reset();
			}
			WriteFileAnswer(out, answer, true);
			Send({out, OP_PELDAPROT, OP_MULTIPACKETANSWER});
		}
	}

	void SendHashSet(const std::vector<CMD4Hash>& parts)
	{
		EXPECT_EQ(WaitFor(OP_HASHSETREQUEST).size(), MD4HASH_LENGTH);
		CMemFile out;
		WriteHashSet(out, {.file = m_content.hash, .parts = parts});
		Send({out, OP_EDONKEYPROT, OP_HASHSETANSWER});
	}

	void GiveSlot()
	{
		EXPECT_EQ(WaitFor(OP_STARTUPLOADREQ).size(), MD4HASH_LENGTH);
		Send(CPacket(OP_ACCEPTUPLOADREQ, 0, OP_EDONKEYPROT));
	}
	/// He ends it, and gives another one at once.
	void RenewSlot()
	{
		Send(CPacket(OP_OUTOFPARTREQS, 0, OP_EDONKEYPROT));
		Send(CPacket(OP_ACCEPTUPLOADREQ, 0, OP_EDONKEYPROT));
	}

	/// The blocks that he is asked for; none when there is another end.
	[[nodiscard]] std::vector<ByteRange> WaitForBlocks()
	{
		const std::string payload = WaitFor(OP_REQUESTPARTS);
		CMemFile in(AsBytes(payload));
		if (payload.size() < MD4HASH_LENGTH) {
			return {};
		}
		return takesTags ? ReadTaggedBlockRequest(in).blocks : ReadBlockRequest(in).blocks;
	}

	/// In packets, as everybody does.
	void SendBlock(const ByteRange& block)
	{
		constexpr uint64_t PACKET = 10'240;
		for (uint64_t start = block.start; start <= block.end; start += PACKET) {
			SendData(start, AsBytes(m_content.bytes).subspan(start, std::min(PACKET, block.end - start + 1)));
		}
	}

	/// As one packet, however long it gets.
	void SendData(uint64_t start, std::span<const uint8_t> bytes)
	{
		Send(WritePlainData({.file = m_content.hash, .start = start, .bytes = bytes}, false));
	}
	void SendPacked(uint64_t blockStart, std::span<const uint8_t> bytes)
	{
		Send(WritePackedData({.file = m_content.hash,
		                         .blockStart = blockStart,
		                         .packedSize = static_cast<uint32_t>(bytes.size()),
		                         .bytes = bytes},
		    false));
	}
	void SendQueueRank(uint32_t rank)
	{
		CMemFile out;
		out.WriteUInt32(rank);
		Send({out, OP_EDONKEYPROT, OP_QUEUERANK});
	}

private:
	const SharedContent& m_content;
	CMD4Hash m_userHash;
	bool m_isOld = false;
};
