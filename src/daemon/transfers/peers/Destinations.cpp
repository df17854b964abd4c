// What peers say about places in the network: theirs, ours, and those of others.

#include <array>

#include "daemon/net/Network.h"
#include "daemon/servers/ServerList.h"
#include "daemon/servers/Servers.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/peers/ClientList.h"
#include "daemon/transfers/peers/PeerMessages.h"
#include "daemon/transfers/peers/UpDownClient.h"
#include "daemon/transfers/uploads/RequestedFile.h"
#include "data/MemFile.h"
#include "data/ProtocolNumbers.h"
#include "kademlia/utils/UInt128.h"

/// He can be called where his stream comes from, or not at all any more.
void OnChangeClientID(CUpDownClient& client, CMemFile& in)
{
	const CI2PAddress dest = in.ReadAddress();
	const CI2PAddress server = in.ReadAddress();
	const CServerList& servers = *client.GetTransfers().servers.serverlist;
	const bool isServerKnown = servers.GetServerByDest(server) != nullptr;
	if (dest == client.GetUserDest() || (!dest.IsValid() && isServerKnown)) {
		client.SetConnectDest(dest);
		if (isServerKnown) {
			client.SetServerDest(server);
		}
	}
}

void OnPublicIPReq(CUpDownClient& client, CMemFile& /*in*/)
{
	CMemFile out;
	out.WriteAddress(client.GetUserDest());
	client.SendPacket({out, OP_PELDAPROT, OP_PUBLICIP_ANSWER}, Overhead::Other);
}

/// Somebody passes on the wish of a third peer, who can't be called himself, that we call him.
void OnCallback(CUpDownClient& client, CMemFile& in)
{
	CUInt128 everything;
	everything.Subtract(CUInt128(1)); // all bits
	const CUInt128 node = in.ReadUInt128().XOR(everything);
	const CUInt128 file = in.ReadUInt128();
	const CI2PAddress dest = in.ReadAddress();
	std::array<uint8_t, MD4HASH_LENGTH> hash{};
	file.ToByteArray(hash.data());
	const CTransfers& transfers = client.GetTransfers();
	if (transfers.network.own.kadId == node &&
	    FindRequestedFile(transfers, CMD4Hash(hash.data())) != nullptr) {
		transfers.clientlist->CallForPeer(dest);
	}
}
