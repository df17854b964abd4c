/*
 * Decides what is done with a message from a peer whose client exists already. A table fixed at
 * compile time gives, for each pair of protocol and opcode, the handler, the kind of overhead to
 * count and whether the handshake must be over. HandleMessage looks up the pair, counts the bytes,
 * checks the handshake and only then lets the handler read the content. IsFileData asks the same
 * table, so both always agree on what file data is. A new kind of message needs a line in the
 * table and a handler with the common signature.
 */
#include "daemon/transfers/peers/MessageTable.h"

#include <algorithm>
#include <array>
#include <optional>

#include "daemon/net/Network.h"
#include "daemon/statistics/Statistics.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadMessages.h"
#include "daemon/transfers/peers/PeerMessages.h"
#include "daemon/transfers/peers/UpDownClient.h"
#include "daemon/transfers/uploads/UploadMessages.h"
#include "data/DataToText.h"
#include "data/MemFile.h"
#include "data/ProtocolNumbers.h"
#include "libs/common/Exceptions.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"

namespace {

/// What happens with one kind of message.
struct MessageEntry {
	// Only together with the opcode does this name a message: OP_REQUESTPARTS is in the table
	// under three protocols, and under OP_ED2KV2PROT it has a handler of its own.
	uint8_t protocol = 0;
	uint8_t opcode = 0;
	// HandleMessage calls this without a test for null, so each line of the table has to name a
	// handler, if only OnIgnored.
	void (*handle)(CUpDownClient& client, CMemFile& in) = nullptr;
	// A line that left this out would compile, and its message would pass for file data and be
	// missing from the overhead.
	std::optional<Overhead> overhead; ///< nothing for file data
	// Lines that don't mention it let the message through at any time, as those must that carry
	// the handshake itself.
	bool isAfterHandshake = false;    ///< whoever sends it before is thrown out
};

// An empty optional compares equal to this, so the same name serves in the table and in the test
// of IsFileData.
constexpr auto FILE_DATA = std::nullopt;
// Gives the last column a word to read, where a bare true would say nothing.
constexpr bool AFTER_HANDSHAKE = true;

/// The hello isn't here: it makes the client that all others need.
constexpr std::array MESSAGES = std::to_array<MessageEntry>({
    // who he is
    {OP_EDONKEYPROT, OP_HELLOANSWER, OnHelloAnswer, Overhead::Other},
    {OP_PELDAPROT, OP_PELDAINFO, OnPeldaInfo, Overhead::Other},
    {OP_PELDAPROT, OP_PELDAINFOANSWER, OnPeldaInfoAnswer, Overhead::Other},
    {OP_PELDAPROT, OP_SECIDENTSTATE, OnSecIdentState, Overhead::Other, AFTER_HANDSHAKE},
    {OP_PELDAPROT, OP_PUBLICKEY, OnPublicKey, Overhead::Other, AFTER_HANDSHAKE},
    {OP_PELDAPROT, OP_SIGNATURE, OnSignature, Overhead::Other, AFTER_HANDSHAKE},

    // where he is, and where we are
    {OP_EDONKEYPROT, OP_CHANGE_CLIENT_ID, OnChangeClientID, Overhead::Other},
    {OP_PELDAPROT, OP_PUBLICIP_REQ, OnPublicIPReq, Overhead::Other},
    {OP_PELDAPROT, OP_CALLBACK, OnCallback, Overhead::FileRequest, AFTER_HANDSHAKE},

    // chat
    {OP_EDONKEYPROT, OP_MESSAGE, OnMessage, Overhead::Other},

    // looking through the files of others
    {OP_EDONKEYPROT, OP_ASKSHAREDFILES, OnAskSharedFiles, Overhead::Other},
    {OP_EDONKEYPROT, OP_ASKSHAREDFILESANSWER, OnAskSharedFilesAnswer, Overhead::Other},
    {OP_EDONKEYPROT, OP_ASKSHAREDDIRS, OnAskSharedDirs, Overhead::Other},
    {OP_EDONKEYPROT, OP_ASKSHAREDFILESDIR, OnAskSharedFilesDir, Overhead::Other},
    {OP_EDONKEYPROT, OP_ASKSHAREDDIRSANS, OnAskSharedDirsAnswer, Overhead::Other},
    {OP_EDONKEYPROT, OP_ASKSHAREDFILESDIRANS, OnAskSharedFilesDirAnswer, Overhead::Other},
    {OP_EDONKEYPROT, OP_ASKSHAREDDENIEDANS, OnAskSharedDeniedAnswer, Overhead::Other},

    // what others want from us
    {OP_EDONKEYPROT, OP_REQUESTFILENAME, OnRequestFileName, Overhead::FileRequest},
    {OP_EDONKEYPROT, OP_SETREQFILEID, OnSetReqFileID, Overhead::FileRequest},
    {OP_EDONKEYPROT, OP_HASHSETREQUEST, OnHashSetRequest, Overhead::FileRequest},
    {OP_PELDAPROT, OP_MULTIPACKET, OnMultiPacket, Overhead::FileRequest, AFTER_HANDSHAKE},
    {OP_PELDAPROT, OP_MULTIPACKET_EXT, OnMultiPacketExt, Overhead::FileRequest, AFTER_HANDSHAKE},
    {OP_PELDAPROT, OP_REQUESTSOURCES, OnRequestSources, Overhead::SourceExchange, AFTER_HANDSHAKE},
    {OP_PELDAPROT, OP_REQUESTSOURCES2, OnRequestSources2, Overhead::SourceExchange, AFTER_HANDSHAKE},
    {OP_PELDAPROT, OP_AICHFILEHASHREQ, OnAICHFileHashReq, Overhead::Other},
    {OP_EDONKEYPROT, OP_STARTUPLOADREQ, OnStartUploadReq, Overhead::FileRequest},
    {OP_EDONKEYPROT, OP_REQUESTPARTS, OnRequestParts, Overhead::FileRequest},
    {OP_PELDAPROT, OP_REQUESTPARTS, OnRequestParts, Overhead::FileRequest},
    {OP_ED2KV2PROT, OP_REQUESTPARTS, OnTaggedRequestParts, Overhead::FileRequest},
    {OP_EDONKEYPROT, OP_CANCELTRANSFER, OnCancelTransfer, Overhead::FileRequest},
    {OP_EDONKEYPROT, OP_END_OF_DOWNLOAD, OnEndOfDownload, Overhead::FileRequest},

    // what a source answers
    {OP_EDONKEYPROT, OP_FILEREQANSNOFIL, OnFileReqAnsNoFile, Overhead::FileRequest},
    {OP_EDONKEYPROT, OP_REQFILENAMEANSWER, OnReqFileNameAnswer, Overhead::FileRequest},
    {OP_EDONKEYPROT, OP_FILESTATUS, OnFileStatus, Overhead::FileRequest},
    {OP_EDONKEYPROT, OP_HASHSETANSWER, OnHashSetAnswer, Overhead::FileRequest},
    {OP_PELDAPROT, OP_MULTIPACKETANSWER, OnMultiPacketAnswer, Overhead::FileRequest, AFTER_HANDSHAKE},
    {OP_PELDAPROT, OP_ANSWERSOURCES, OnAnswerSources, Overhead::SourceExchange, AFTER_HANDSHAKE},
    {OP_PELDAPROT, OP_ANSWERSOURCES2, OnAnswerSources2, Overhead::SourceExchange, AFTER_HANDSHAKE},
    {OP_PELDAPROT, OP_FILEDESC, OnFileDesc, Overhead::FileRequest, AFTER_HANDSHAKE},
    {OP_PELDAPROT, OP_AICHFILEHASHANS, OnAICHFileHashAns, Overhead::Other},

    // our place in his queue, and what we get from him
    {OP_EDONKEYPROT, OP_QUEUERANK, OnQueueRank, Overhead::FileRequest},
    {OP_PELDAPROT, OP_QUEUERANKING, OnQueueRanking, Overhead::Other, AFTER_HANDSHAKE},
    {OP_ED2KV2PROT, OP_QUEUERANK, OnTaggedQueueRank, Overhead::FileRequest},
    {OP_EDONKEYPROT, OP_ACCEPTUPLOADREQ, OnAcceptUploadReq, Overhead::FileRequest},
    {OP_EDONKEYPROT, OP_OUTOFPARTREQS, OnOutOfPartReqs, Overhead::FileRequest},
    {OP_EDONKEYPROT, OP_SENDINGPART, OnSendingPart, FILE_DATA},
    {OP_PELDAPROT, OP_SENDINGPART, OnSendingPart, FILE_DATA, AFTER_HANDSHAKE},
    {OP_PELDAPROT, OP_COMPRESSEDPART, OnCompressedPart, FILE_DATA, AFTER_HANDSHAKE},

    // recovery data, in both directions
    {OP_PELDAPROT, OP_AICHREQUEST, OnAICHRequest, Overhead::Other},
    {OP_PELDAPROT, OP_AICHANSWER, OnAICHAnswer, Overhead::Other},

    // what means nothing to us
    {OP_PELDAPROT, OP_PUBLICIP_ANSWER, OnIgnored, Overhead::Other},
    {OP_EDONKEYPROT, OP_CHANGE_SLOT, OnIgnored, Overhead::Other},
    {OP_PELDAPROT, OP_REQUESTPREVIEW, OnIgnored, Overhead::Other},
    {OP_PELDAPROT, OP_PREVIEWANSWER, OnIgnored, Overhead::Other},
    {OP_PELDAPROT, OP_CHATCAPTCHAREQ, OnIgnored, Overhead::Other},
    {OP_PELDAPROT, OP_CHATCAPTCHARES, OnIgnored, Overhead::Other},
});

// Goes through the table from the top and takes the first match, so a second line for the same
// pair would never be reached. The pointer leads into the constant table and stays valid; null
// means that the pair isn't there.
const MessageEntry* FindMessage(uint8_t protocol, uint8_t opcode)
{
	const auto found = std::ranges::find_if(MESSAGES, [&](const MessageEntry& message) {
		return message.protocol == protocol && message.opcode == opcode;
	});
	return found == MESSAGES.end() ? nullptr : &*found;
}

// Each text takes three values in this order: the opcode in decimal, the same opcode in
// hexadecimal, and the peer. An opcode of 26 thus shows as 26 and 1a. HandleMessage passes the
// opcode twice for this reason, and a changed text must keep to the same three.
const char* DescribeUnknown(uint8_t protocol)
{
	switch (protocol) {
	case OP_EDONKEYPROT:
		return "Edonkey packet: unknown opcode: %i %x from %s";
	case OP_ED2KV2PROT:
		return "ED2Kv2 packet : unknown opcode: %i %x from %s";
	// Catches every protocol but the two above, not only OP_PELDAPROT.
	default:
		return "Pelda packet : unknown opcode: %i %x from %s";
	}
}

} // namespace

bool IsFileData(uint8_t protocol, uint8_t opcode)
{
	const MessageEntry* message = FindMessage(protocol, opcode);
	// A message that isn't in the table is no file data. The test for null has to come first, as
	// there is no entry to look into.
	return message != nullptr && message->overhead == FILE_DATA;
}

void HandleMessage(CUpDownClient& client, uint8_t protocol, uint8_t opcode, CMemFile& in)
{
	CStatistics& statistics = client.GetTransfers().network.statistics;
	// The whole length, whatever part of it has been read.
	const auto size = static_cast<uint32_t>(in.GetLength());
	const MessageEntry* message = FindMessage(protocol, opcode);
	// An unknown message is no error: it is counted and logged, and the normal return lets the
	// peer go on. So programs that know more messages than we do aren't thrown out for them.
	if (message == nullptr) {
		statistics.AddDownOverhead(Overhead::Other, size);
		LOG_DEBUG(LogCategory::RemoteClientProtocol,
		    CFormat(DescribeUnknown(protocol)) % opcode % opcode % client.GetUserDest().GetHashCodeText());
		return;
	}
	LOG_DEBUG(LogCategory::RemoteClientProtocol, CFormat("Remote Client: %s from %s") %
	                                                 ED2KOpcodeToString(opcode) %
	                                                 client.GetUserDest().GetHashCodeText());
	// Counted before the check of the handshake, as the bytes have arrived even when the message
	// is then refused. File data has no kind of overhead and isn't counted here.
	if (message->overhead) {
		statistics.AddDownOverhead(*message->overhead, size);
	}
	// With the handshake unfinished, OP_MULTIPACKET throws here, while OP_REQUESTFILENAME goes on
	// to its handler. The handler of a refused message never sees its content.
	if (message->isAfterHandshake && !client.CheckHandshakeFinished()) {
		throw CInvalidPacket(
		    CFormat("Client send %s before finishing handshake") % ED2KOpcodeToString(opcode));
	}
	// Nothing is caught here, so what a handler throws about bad content reaches the caller just
	// like the exception above. This is the last step, and nothing after it relies on the state in
	// which the handler leaves the client.
	message->handle(client, in);
}
