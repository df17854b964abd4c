/*
 * Keeps what we know of one peer in step with all that counts or indexes him here: statistics,
 * client list, credits and friends. Destinations that he is found by change through ChangeKeys,
 * and his program is counted under the value stored last. Credits come with TakeCredits, after he
 * has proven a key, and go with LoseCredits. SafeDelete takes him out of the lists while a
 * reference still holds the object.
 */
#include "daemon/transfers/peers/UpDownClient.h"

#include <wx/intl.h>

#include "daemon/net/Network.h"
#include "daemon/statistics/Statistics.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadSide.h"
#include "daemon/transfers/peers/ClientCreditsList.h"
#include "daemon/transfers/peers/ClientList.h"
#include "daemon/transfers/peers/ClientTCPSocket.h"
#include "daemon/transfers/peers/Friend.h"
#include "daemon/transfers/peers/FriendList.h"
#include "daemon/transfers/peers/ListenSocket.h"
#include "daemon/transfers/uploads/UploadSide.h"
#include "data/NamedSource.h"
#include "libs/common/Format.h"

// m_info is declared before m_program, so it is already built when IdentifyProgram reads it here.
CUpDownClient::CUpDownClient(CTransfers& transfers, const CI2PAddress& dest)
    : m_transfers(transfers), m_program(IdentifyProgram(m_info)), m_connectDest(dest),
      m_download(std::make_unique<DownloadSide>(*this)), m_upload(std::make_unique<UploadSide>(*this))
{
	m_transfers.network.statistics.AddKnownClient(m_program);
}

CUpDownClient::~CUpDownClient()
{
	m_transfers.network.statistics.RemoveKnownClient(m_program);
}

void CUpDownClient::SafeDelete()
{
	if (IsDeleted()) {
		return;
	}
	// Needs a reference of its own before the lists let go of him: the steps below still use the
	// members.
	m_transfers.ended.Take(shared_from_this());
	CloseSocket();
	m_transfers.clientlist->RemoveClient(*this);
	// From here IsDeleted is true, also for what both sides do in OnDeleted, and a second call
	// returns at the top.
	m_lifeState = LifeState::Deleting;
	m_upload->OnDeleted();
	m_download->OnDeleted();
	CFriendList::Unlink(*this);
}

void CUpDownClient::ChangeKeys(const std::function<void()>& change)
{
	const bool isListed = m_lifeState == LifeState::Listed;
	// The old keys must go while the members still hold them; after the change they could no
	// longer be worked out from him.
	if (isListed) {
		m_transfers.clientlist->RemoveKeys(*this);
	}
	change();
	if (isListed) {
		m_transfers.clientlist->AddKeys(*this);
	}
}

void CUpDownClient::SetUserHash(const CMD4Hash& hash)
{
	m_info.userHash = hash;
}

void CUpDownClient::SetConnectDest(const CI2PAddress& dest)
{
	ChangeKeys([&] { m_connectDest = dest; });
}

void CUpDownClient::SetUDPDest(const CI2PAddress& dest)
{
	ChangeKeys([&] { m_info.udpDest = dest; });
}

void CUpDownClient::SetConnectOptions(uint8_t options)
{
	m_info.obfuscation = ObfuscationOptions::FromByte(options);
}

NamedSource CUpDownClient::AsSource() const
{
	return {.dest = GetDest(), .userHash = m_info.userHash, .connectOptions = m_info.obfuscation.ToByte()};
}

void CUpDownClient::UpdateProgram()
{
	CStatistics& statistics = m_transfers.network.statistics;
	// Taken off under the old program before that is overwritten, else its count would stay one
	// too high.
	statistics.RemoveKnownClient(m_program);
	m_program = IdentifyProgram(m_info);
	statistics.AddKnownClient(m_program);
}

wxString CUpDownClient::GetClientInfoText() const
{
	return CFormat("Client %s on Dest: %s using %s %s %s") %
	       (GetUserName().empty() ? wxString(_("Unknown")) : GetUserName()) % m_userDest.GetHashCodeText() %
	       m_program.name % m_program.versionText % m_info.modString;
}

wxString CUpDownClient::GetClientShortInfoText() const
{
	return CFormat("'%s' (%s %s %s)") % (GetUserName().empty() ? wxString(_("Unknown")) : GetUserName()) %
	       m_program.name % m_program.versionText % m_info.modString;
}

bool CUpDownClient::GetFriendSlot() const
{
	return m_friend != nullptr && m_friend->GetRecord().hasSlot;
}

bool CUpDownClient::TakeCredits()
{
	const std::shared_ptr<CClientCredits> credits =
	    m_transfers.clientcredits->GetCredit(m_info.userHash, m_identification.GetProvenKey());
	// SetOwner can replace the owner, and Reunite needs the former one. When SetOwner refuses,
	// m_credits stays as it was.
	const CI2PAddress before = credits->GetOwner();
	if (!credits->SetOwner(m_userDest, m_identification.CoversDestination())) {
		return false;
	}
	m_credits = credits;
	m_transfers.clientlist->Reunite(*this, before);
	m_transfers.friendlist->Recognise(*this);
	return true;
}

void CUpDownClient::LoseCredits()
{
	m_identification.Forget();
	m_credits = nullptr;
}

float CUpDownClient::GetScoreRatio() const
{
	return m_credits == nullptr ? 1 : m_credits->GetScoreRatio();
}
