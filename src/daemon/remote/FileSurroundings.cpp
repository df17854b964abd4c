#include "daemon/remote/FileSurroundings.h"

#include <string_view>

#include "daemon/files/KnownFile.h"
#include "daemon/net/Network.h"
#include "daemon/servers/ServerConnect.h"
#include "daemon/servers/Servers.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/peers/ClientList.h"
#include "daemon/transfers/peers/UpDownClient.h"
#include "daemon/transfers/uploads/UploadSide.h"
#include "libs/common/Bytes.h"

namespace {

/// Makes one number of many values.
class CStateHash {
public:
	void Add(uint64_t value)
	{
		m_hash = (m_hash ^ value) * 0x9E3779B97F4A7C15;
		m_hash ^= m_hash >> 32;
	}
	void Add(const wxString& text)
	{
		Add(std::hash<std::wstring_view>()(std::wstring_view(text.wx_str(), text.length())));
	}
	void Add(const CFileStatistic::Counts& counts)
	{
		Add(counts.requests);
		Add(counts.accepts);
		Add(counts.transferred);
	}
	[[nodiscard]] uint64_t Get() const { return m_hash; }

private:
	uint64_t m_hash = 1;
};

} // namespace

CFileSurroundings::CFileSurroundings(const CTransfers& transfers)
{
	const OwnNode& own = transfers.network.own;
	m_self.isReachable = transfers.servers.serverconnect->IsConnected() && own.clientId != 0;
	m_self.destination = own.streamDest.GetText();
	m_linkState = m_self.isReachable ? own.streamDest.hashCode() : 0;
	for (const auto& [id, client] : transfers.clientlist->GetClientMap()) {
		if (client->Upload().GetUploadState() == US_ONUPLOADQUEUE) {
			++m_waiting[client->Upload().GetUploadFile()];
		}
	}
}

wxString CFileSurroundings::GetLink(const CKnownFile& file) const
{
	const LinkedFile linked{file.GetFileName(), file.GetFileSize(), file.GetFileHash()};
	return m_self.isReachable ? CreateED2kLink(linked, m_self, false, false) : CreateED2kLink(linked);
}

uint16_t CFileSurroundings::GetWaitingCount(const CKnownFile& file) const
{
	const auto found = m_waiting.find(&file);
	return found == m_waiting.end() ? 0 : found->second;
}

uint64_t CFileSurroundings::GetStateOf(const CKnownFile& file) const
{
	CStateHash state;
	state.Add(m_linkState);
	state.Add(GetWaitingCount(file));
	state.Add(file.GetStatistic().GetSession());
	state.Add(file.GetStatistic().GetAllTime());
	state.Add(file.HasUsableAICHHashSet() ? 1 : 0);
	state.Add(std::hash<std::string_view>()(
	    AsCharacters({file.GetAICHHashSet().GetMasterHash().GetRawHash(), CAICHHash::HASHSIZE})));
	state.Add(file.GetUpPriority());
	state.Add(file.IsAutoUpPriority() ? 1 : 0);
	state.Add(file.GetTotalSources());
	state.Add(file.GetCompleteSources());
	state.Add(file.GetCompleteSourcesLow());
	state.Add(file.GetCompleteSourcesHigh());
	for (const uint16_t count : file.GetPartAvailability()) {
		state.Add(count);
	}
	state.Add(file.GetFileSize());
	state.Add(file.GetFileName().GetRaw());
	state.Add(file.GetFilePath().GetRaw());
	state.Add(file.GetFileComment());
	state.Add(file.GetFileRating());
	return state.Get();
}
