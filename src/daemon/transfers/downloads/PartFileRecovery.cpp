// Corrupt parts: who can tell which of their blocks are good, and what becomes of those who sent the others.

#include <algorithm>

#include <wx/intl.h>

#include "daemon/net/BanList.h"
#include "daemon/net/Network.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/downloads/DownloadSide.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "daemon/transfers/peers/ClientCredits.h"
#include "daemon/transfers/peers/ClientList.h"
#include "daemon/transfers/uploads/UploadSide.h"
#include "data/PartSize.h"
#include "data/SizeText.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/RandomPool.h"

namespace {

/// Somebody who has named the hash tree that we trust, and owes us nothing of one. Not linked when there is
/// nobody.
CClientRef ChooseTreeOwner(const CPartFile& file, const CAICHRequests& requests)
{
	std::vector<CClientRef> owners;
	std::ranges::copy_if(file.GetSources(), std::back_inserter(owners), [&](const CClientRef& source) {
		return source->GetInfo().SupportsAICH() &&
		       source->Download().GetAICHHash() == file.GetAICHHashSet().GetMasterHash() &&
		       !requests.GetAICHReqDetails(source->GetECID());
	});
	// The empty case has to be answered first, since the modulo would otherwise divide by zero.
	// The random pick spreads the requests over the owners instead of always asking the first one
	// in the list.
	return owners.empty() ? CClientRef() : owners[GetRandomUint16() % owners.size()];
}

} // namespace

// OnPartHashed calls this when its judgement needs the tree. There are three ways on: the data is
// in memory already and the part is judged with it, a source is asked for it, or the blocks are
// simply freed again. The early returns leave the part as it was, because nothing has been held
// yet.
void CPartFile::RequestAICHRecovery(uint16_t part)
{
	const CAICHHashSet& hashes = GetAICHHashSet();
	if (!hashes.IsTrusted()) {
		LOG_DEBUG(LogCategory::AichRecovery,
		    "Unable to request AICH Recoverydata because we have no trusted Masterhash");
		return;
	}
	const ByteRange range = m_parts.RangeOf(part);
	if (range.GetLength() <= ZQBLOCKSIZE) {
		return; // it is corrupt as a whole
	}
	CAICHRequests& requests = m_transfers.downloadqueue->aichRequests;
	// Tested before the part is held, so that a second call can't push back the deadline of a
	// request that is under way.
	if (requests.IsRequestPending(GetECID(), part)) {
		LOG_DEBUG(LogCategory::AichRecovery, "RequestAICHRecovery: Already a request for this part pending");
		return;
	}
	constexpr std::chrono::seconds LONGEST_WAIT{30};
	// From here on each way out has to deal with the hold. Either the tree arrives, or ReleasePart
	// ends it, or the answer fails to come and the deadline 30 seconds from now applies.
	m_parts.Hold(part, m_transfers.Now() + LONGEST_WAIT);
	if (GetAICHHashSet().IsPartDataAvailable(range.start)) {
		LOG_DEBUG(LogCategory::AichRecovery, "Found PartRecoveryData in memory");
		AICHRecoveryDataAvailable(part);
		return;
	}
	const CClientRef source = ChooseTreeOwner(*this, requests);
	if (!source.IsLinked()) {
		LOG_DEBUG(LogCategory::AichRecovery,
		    "Unable to request AICH Recoverydata because found no client who "
		    "supports it and has the same hash as the trusted one");
		// There is nobody to wait for, so the blocks become free at once and not after the
		// deadline.
		ReleasePart(part);
		return;
	}
	LOG_DEBUG(LogCategory::AichRecovery,
	    CFormat("Requesting AICH Hash (%s) form client %s") % "HighId" % source->GetClientInfoText());
	source->Download().SendAICHRequest(*this, part);
}

/// Its blocks are asked for again.
void CPartFile::ReleasePart(unsigned part)
{
	// The part is released first, so that its blocks are free by the time the round of the sources
	// hears of them.
	m_parts.Release(part);
	m_sourceRound.OnFreeBlocks();
}

void CPartFile::AICHRecoveryDataAvailable(uint16_t part)
{
	// This only notes that the part can be judged by its tree. GoOn then gets to CheckNextPart,
	// but not while a task is running or a write is due; in that case a later call picks the part
	// up.
	m_parts.OnTreeAvailable(part);
	GoOn();
}

void CPartFile::PunishSenders(const std::vector<CCorruptionBlackBox::Suspect>& suspects)
{
	const wxString name = GetFileName().GetPrintable();
	const wxString number = m_metFile.GetFullName().RemoveAllExt().GetPrintable();
	for (const CCorruptionBlackBox::Suspect& suspect : suspects) {
		// The sender may have gone since his bytes came in. Then there is only his destination,
		// and each use of the pointer below has to allow for null.
		CUpDownClient* sender = m_transfers.clientlist->FindClientByDest(suspect.sender);
		const wxString info =
		    sender != nullptr ? sender->GetClientInfoText() : suspect.sender.GetHashCodeText();
		// Suspects within the limit are tracked, too, not just those who are banned.
		if (sender != nullptr) {
			m_transfers.clientlist->TrackClient(*sender);
		}
		if (!suspect.isGuilty) {
			LOG_DEBUG(LogCategory::PartFile,
			    CFormat("CorruptionBlackBox(%s): Reporting: Found client which probably sent %d of %d "
			            "corrupted data, but it is within the acceptable limit, %s") %
			        number % suspect.corruptBytes % suspect.checkedBytes % info);
			continue;
		}
		LOG_DEBUG(LogCategory::PartFile,
		    CFormat("CorruptionBlackBox(%s): Banning: Found client which sent %d of %d corrupted data, %s") %
		        number % suspect.corruptBytes % suspect.checkedBytes % info);
		AddLogLine(CFormat(_("Banned client %s for sending %s corrupt data of %s total for the file '%s'")) %
		           (sender != nullptr ? sender->GetClientShortInfoText() : suspect.sender.GetHashCodeText()) %
		           FormatByteCount(suspect.corruptBytes) % FormatByteCount(suspect.checkedBytes) % name);
		// Done for a guilty sender whether or not his client is still known, as the list goes by
		// destination.
		m_sources.AddDead(suspect.sender, m_transfers.Now()); // a ban is short
		if (sender != nullptr) {
			sender->Upload().Ban();
			sender->Download().SetDownloadState(DS_BANNED);
			// This comes last: nothing here touches the client after it has been disconnected.
			sender->Disconnected("Upload of corrupted data");
		} else {
			m_transfers.network.bans->AddBannedClient(suspect.sender);
		}
	}
}

void CPartFile::BelieveSenders()
{
	// The order matters: RewardSenders hands out only what the parts count as earned when it is
	// called.
	m_parts.BelieveSenders();
	RewardSenders();
}

void CPartFile::RewardSenders()
{
	// One percent of the file, but no more than one part: 700,000,000 bytes give 7,000,000 if that
	// is below PARTSIZE. The division drops the remainder, so a file of less than 100 bytes gives
	// 0.
	const uint64_t enough = std::min(GetFileSize() / 100, PARTSIZE);
	for (const auto& [sender, bytes] : m_parts.TakeEarned()) {
		m_sources.OnGift(sender, bytes, enough);
		// BufferReceivedData fills this map, and only for senders who had credits when their bytes
		// were taken. A sender without an entry still counts as a giver above. Looking him up with
		// find avoids adding an empty entry for him.
		const auto credits = m_senderCredits.find(sender);
		if (credits != m_senderCredits.end()) {
			credits->second->AddDownloaded(bytes);
		}
	}
}

void CPartFile::Distrust(unsigned part, const CUpDownClient& sender, std::chrono::milliseconds now)
{
	// The parts know a sender by his destination, the reservations by his client, so both have to
	// be told. Only his own blocks in this part are given up; those of others go on.
	m_parts.Distrust(part, sender.GetUserDest(), now);
	m_blocks.EndPart(sender, part);
}
