#include "daemon/transfers/uploads/UploadSide.h"

#include "daemon/net/BanList.h"
#include "daemon/net/Network.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadSide.h"
#include "daemon/transfers/peers/ClientList.h"
#include "daemon/transfers/peers/UpDownClient.h"
#include "libs/common/Log.h"

UploadSide::UploadSide(CUpDownClient& client) : m_client(client) {}

UploadSide::~UploadSide() = default;

void UploadSide::SetUploadState(UploadState state)
{
	m_uploadState = state;
}

void UploadSide::OnConnected() {}

void UploadSide::OnDisconnected() {}

void UploadSide::OnDeleted() {}

void UploadSide::Ban()
{
	CTransfers& transfers = m_client.GetTransfers();
	transfers.clientlist->TrackClient(m_client);
	transfers.network.bans->AddBannedClient(m_client.GetIP());
	LOG_DEBUG(
	    LogCategory::Client, "Client '" + m_client.GetUserName() +
	                             "' seems to be an aggressive client and is banned from the uploadqueue");
	SetUploadState(US_BANNED);
}

void UploadSide::UnBan()
{
	CTransfers& transfers = m_client.GetTransfers();
	transfers.clientlist->TrackClient(m_client);
	transfers.network.bans->RemoveBannedClient(m_client.GetIP());
	SetUploadState(US_NONE);
}

bool UploadSide::IsBanned() const
{
	return m_client.Download().GetDownloadState() != DS_DOWNLOADING &&
	       m_client.GetTransfers().network.bans->IsBannedClient(m_client.GetIP());
}
