#include "daemon/transfers/downloads/DownloadSide.h"

DownloadSide::DownloadSide(CUpDownClient& client) : m_client(client) {}

DownloadSide::~DownloadSide() = default;

void DownloadSide::SetDownloadState(DownloadState state)
{
	m_downloadState = state;
}

void DownloadSide::OnConnected() {}

void DownloadSide::OnDisconnected() {}

void DownloadSide::OnDeleted() {}
