#include "daemon/transfers/uploads/UploadSide.h"

#include "daemon/net/BanList.h"
#include "daemon/net/Network.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadSide.h"
#include "daemon/transfers/peers/ClientCredits.h"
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

void UploadSide::SetWaitStartTime()
{
	if (CClientCredits* credits = m_client.GetCredits()) {
		(void)credits->GetSecureWaitStartTime(
		    m_client.GetUserDest().hashCode(), m_client.GetTransfers().Now());
	}
}

void UploadSide::ClearWaitStartTime()
{
	if (CClientCredits* credits = m_client.GetCredits()) {
		credits->ClearWaitStartTime();
	}
}

bool UploadSide::TakeSourceRequest(std::chrono::milliseconds now, bool isRare)
{
	constexpr std::chrono::minutes INTERVAL{160};
	constexpr std::chrono::minutes INTERVAL_OF_RARE_FILES{40};
	constexpr std::chrono::milliseconds TOLERANCE{22'050}; ///< for his clock and the way to us
	if (m_lastSourceRequest &&
	    now - *m_lastSourceRequest + TOLERANCE <= (isRare ? INTERVAL_OF_RARE_FILES : INTERVAL)) {
		return false;
	}
	m_lastSourceRequest = now;
	return true;
}
