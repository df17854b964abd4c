#pragma once

#include "daemon/files/AICHStore.h"
#include "daemon/files/CanceledFileList.h"
#include "daemon/files/KnownFileList.h"
#include "daemon/files/KnownFiles.h"
#include "daemon/net/IPFilter.h"
#include "daemon/net/Node.h"
#include "daemon/net/UploadBandwidthThrottler.h"
#include "daemon/runtime/ThreadScheduler.h"
#include "daemon/servers/Servers.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/downloads/DownloadSide.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "daemon/transfers/peers/ClientCreditsList.h"
#include "daemon/transfers/peers/ClientList.h"
#include "daemon/transfers/peers/ClientTCPSocket.h"
#include "daemon/transfers/peers/FriendList.h"
#include "daemon/transfers/peers/ListenSocket.h"
#include "daemon/transfers/peers/RSAIdentity.h"
#include "daemon/transfers/peers/UpDownClient.h"
#include "daemon/transfers/uploads/SharedFileList.h"
#include "daemon/transfers/uploads/UploadQueue.h"
#include "daemon/transfers/uploads/UploadSide.h"
#include "kademlia/kademlia/Kademlia.h"
#include "libs/i2p/I2PNetwork.h"

/// The part of a daemon that exchanges files with peers. A test may have several: they share the settings,
/// and talk to one another through the router.
class Peer {
public:
	/// @param number from which the user hash is made
	Peer(I2PNetwork& i2p, Settings& settings, uint8_t number)
	    : node(settings), kademlia(node.network, *node.network.clientudp, wxString::FromUTF8(m_dir.File(""))),
	      servers(node.network, kademlia, wxString::FromUTF8(m_dir.File(""))),
	      transfers(servers, settings.Prefs(), wxString::FromUTF8(m_dir.File(""))),
	      m_listener([this](CI2PSocketEvent& event) { OnEvent(event); })
	{
		OwnNode& own = node.network.own;
		own.userHash[0] = number;
		own.userHash[5] = 14;
		own.userHash[14] = 'o';
		transfers.clientcredits->LoadKeyPair();
		node.network.throttler->StartThread();
		CThreadScheduler::Start();
		node.network.ipfilter->Start(wxString::FromUTF8(m_dir.File("")));
		SocketPointer<wxI2PSocketServer>& listener = node.network.endpoints.listensocket;
		listener = MakeSocket<wxI2PSocketServer>("");
		m_listener.Use(*listener);
		EXPECT_TRUE(i2p.loop.RunUntil([&] { return m_isReady && node.network.ipfilter->IsReady(); }));
	}

	[[nodiscard]] const CI2PAddress& GetDest() const { return node.network.own.streamDest; }
	/// A client for the other one, as if somebody had told us of him.
	[[nodiscard]] CClientRef Know(const Peer& other)
	{
		const CClientRef client = MakeClient(transfers, other.GetDest());
		transfers.clientlist->AddClient(*client);
		return client;
	}
	/// The client that the other one is here; not linked when he is none.
	[[nodiscard]] CClientRef Find(const Peer& other) const
	{
		CUpDownClient* client = transfers.clientlist->FindClientByDest(other.GetDest());
		return client == nullptr ? CClientRef() : client->GetRef();
	}
	[[nodiscard]] std::string File(const std::string& name) const { return m_dir.File(name); }

private:
	TempDir m_dir;

public:
	Node node;
	Kademlia::CKademlia kademlia;
	Servers servers;
	CTransfers transfers;

private:
	void OnEvent(CI2PSocketEvent& event)
	{
		if (event.GetSocketEvent() != wxSOCKET_CONNECTION) {
			return;
		}
		if (m_isReady) {
			transfers.listensocket->OnAccept();
			return;
		}
		m_isReady = true;
		node.network.own.streamDest = node.network.endpoints.listensocket->GetLocal();
	}

	SocketUser m_listener;
	bool m_isReady = false;
};
