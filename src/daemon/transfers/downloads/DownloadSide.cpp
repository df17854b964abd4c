#include "daemon/transfers/downloads/DownloadSide.h"

#include "daemon/transfers/downloads/PartFile.h"

DownloadSide::DownloadSide(CUpDownClient& client) : m_client(client) {}

DownloadSide::~DownloadSide() = default;

void DownloadSide::SetRequestFile(CPartFile* file)
{
	if (m_reqfile != nullptr) {
		m_reqfile->OnSourceStateChanged(m_client, m_downloadState, std::nullopt);
	}
	m_reqfile = file;
	if (m_reqfile != nullptr) {
		m_reqfile->OnSourceStateChanged(m_client, std::nullopt, m_downloadState);
	}
}

void DownloadSide::SetDownloadState(DownloadState state)
{
	if (m_reqfile != nullptr) {
		m_reqfile->OnSourceStateChanged(m_client, m_downloadState, state);
	}
	m_downloadState = state;
}

void DownloadSide::OnConnected() {}

void DownloadSide::OnDisconnected() {}

void DownloadSide::OnDeleted() {}

bool DownloadSide::AskForDownload()
{
	return true;
}

void DownloadSide::UDPReaskForDownload() {}

void DownloadSide::SendAICHRequest(CPartFile& /*file*/, uint16_t /*part*/) {}

float DownloadSide::SetDownloadLimit(uint32_t /*share*/)
{
	return 0;
}

float DownloadSide::GetKBpsDown() const
{
	return 0;
}

void DownloadSide::CancelTransfer(DownloadState next)
{
	SetDownloadState(next);
}

bool DownloadSide::AddRequestForAnotherFile(CPartFile& /*file*/)
{
	return false;
}

bool DownloadSide::RemoveRequestForAnotherFile(CPartFile& /*file*/)
{
	return false;
}

void DownloadSide::ClearOtherRequestedFiles() {}

bool DownloadSide::SwapToAnotherFile(const SwapOptions& /*options*/, CPartFile* /*target*/)
{
	return false;
}

bool DownloadSide::IsRemoteQueueFull() const
{
	return false;
}
