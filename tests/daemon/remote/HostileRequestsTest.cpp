/*
 * Runs damaged variants of one request, rich in tags, through the request table and checks that
 * the server still answers afterwards. The server is first filled with a download, a shared file,
 * a server and a peer, so that the identifiers in the sample lead to existing objects. Each
 * variant that can still be read is tried under all harmless opcodes on a separate connection,
 * without a socket in between. The logged-in client then asks one ordinary question.
 */
#include "LoggedInClient.h"
#include "daemon/files/KnownFiles.h"
#include "daemon/remote/ECServerSocket.h"
#include "daemon/remote/RequestTable.h"
#include "daemon/servers/Server.h"
#include "daemon/servers/ServerList.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/peers/ClientList.h"
#include "daemon/transfers/peers/UpDownClient.h"
#include "daemon/transfers/uploads/SharedFileList.h"
#include "support/Mutate.h"

namespace {

CECTag With(CECTag tag, CECTag child)
{
	tag.AddTag(std::move(child));
	return tag;
}

/// Whether requests of that kind stay inside this process. The others fetch lists from addresses that they
/// name, or create directories.
bool IsHarmless(int opcode)
{
	static const std::set<int> others{EC_OP_SERVER_UPDATE_FROM_URL, EC_OP_IPFILTER_UPDATE,
	    EC_OP_SET_PREFERENCES, EC_OP_CREATE_CATEGORY, EC_OP_UPDATE_CATEGORY};
	return !others.contains(opcode);
}

} // namespace

TEST_F(LoggedInClient, DamagedRequestsOfAllKindsAreAnswered)
{
	const TempDir temp;
	CPreferences::TempDir = CPath(wxString::FromUTF8(temp.Path().string()));
	CPreferences::ConnectToED2K = CPreferences::ConnectToKad = true;
	const wxString link = "ed2k://|file|a.bin|1000|" + HashOf(1).Encode() + "|/";
	ASSERT_TRUE(server.transfers.downloadqueue->AddLink(link));
	CKnownFile file(SmallFile("a", 1));
	server.transfers.sharedfiles->SafeAddKnownFile(file);
	const CI2PAddress dest = CI2PAddress::FromBinary(CI2PAddress::Raw{1, 2, 3, 4});
	server.servers.serverlist->AddServer(std::make_unique<CServer>(dest));
	const CClientRef peer = MakeClient(server.transfers, dest);
	server.transfers.clientlist->AddClient(*peer);

	// The opcode here plays no part later: the loop below takes over only the children and puts
	// its own opcode before them.
	CECPacket sample(EC_OP_NOOP);
	sample.AddTag(With(CECTag(EC_TAG_PARTFILE, HashOf(1)), CECTag(EC_TAG_PARTFILE_PRIO, 2U)));
	sample.AddTag(With(CECTag(EC_TAG_KNOWNFILE, HashOf(1)), CECTag(EC_TAG_KNOWNFILE_COMMENT, "good")));
	sample.AddTag(CECTag(EC_TAG_PARTFILE_NAME, "b"));
	sample.AddTag(CECTag(EC_TAG_CLIENT, peer->GetECID()));
	sample.AddTag(With(CECEmptyTag(EC_TAG_FRIEND_ADD), CECTag(EC_TAG_CLIENT, peer->GetECID())));
	sample.AddTag(CECTag(EC_TAG_STRING, link));
	sample.AddTag(Detail(EC_DETAIL_INC_UPDATE));

	auto* const connection = new CECServerSocket(std::make_shared<RemoteConnections>( // deletes itself
	    RemoteServices{server.core, server.settings.Prefs(), server.statistics, server.transfers},
	    RemoteTimes{}));
	unsigned answers = 0;
	const auto ask = [&](std::span<const uint8_t> body) {
		try {
			const CECPacket packet = ReadPacket(body, false);
			// The counter is an int because a uint8_t would wrap from 0xFF to 0 and the loop would
			// not end.
			for (int opcode = 0; opcode <= 0xFF; ++opcode) {
				if (IsHarmless(opcode)) {
					(void)WritePacket(
					    ProcessRequest2(
					        CECPacket(static_cast<uint8_t>(opcode), packet.GetChildren()), *connection),
					    false);
					// Counted only once the answer has also been written out as bytes.
					++answers;
				}
			}
		} catch (const CInvalidPacket&) { // ends the connection
		}
	};
	ForEachMutation({WritePacket(sample, false)}, ask, {.rounds = 600});
	// One variant gives at most 256 - 5 = 251 answers, so at least four variants must have been
	// readable.
	EXPECT_GT(answers, 1000U);
	connection->Kill();
	EXPECT_EQ(client.Ask(EC_OP_GET_CONNSTATE).GetOpCode(), EC_OP_DATA);
}
