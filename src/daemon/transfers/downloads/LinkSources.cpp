#include "daemon/transfers/downloads/LinkSources.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "daemon/files/OwnTags.h"
#include "daemon/net/IPFilter.h"
#include "daemon/net/Network.h"
#include "daemon/runtime/AsyncDns.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "daemon/transfers/messages/SourceAnswer.h"
#include "data/ObfuscationOptions.h"
#include "data/Tag.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"

using std::chrono::milliseconds;

namespace {

NamedSource ToNamedSource(const CI2PAddress& address, const CED2KFileLink::LinkSourceEntry& entry)
{
	NamedSource source{.dest = address, .connectOptions = entry.cryptOptions};
	if ((entry.cryptOptions & ObfuscationOptions::HAS_USER_HASH) != 0 &&
	    !source.userHash.Decode(entry.sourceHash)) {
		source.userHash = {};
	}
	return source;
}

/// The link with its first sources, and without its name: it may be endless, and a record has little room.
wxString ToText(const CED2KFileLink& link)
{
	constexpr std::size_t MAX_REMEMBERED = 10;
	constexpr std::size_t LONGEST = 1'000;
	wxString text = CFormat("ed2k://|file|-|%u|%s|sources") % link.GetSize() % link.GetHash().Encode();
	std::size_t count = 0;
	for (const CED2KFileLink::LinkSourceEntry& source : link.GetSources()) {
		const wxString entry = wxString(",") << source.address << ":" << unsigned{source.cryptOptions} << ":"
		                                     << source.sourceHash;
		if (entry.length() <= LONGEST && ++count <= MAX_REMEMBERED) {
			text += entry;
		}
	}
	return count == 0 ? wxString() : text + "|/";
}

/// A link may name somebody who has never had the file, and all who have read it would call him for weeks: so
/// he is left alone for longer and longer, up to an hour. Whoever isn't in the network at all doesn't notice
/// our calls, and we mustn't miss him when he comes.
bool IsTurnOf(unsigned round)
{
	constexpr unsigned HOUR = 12; ///< rounds
	return round < HOUR ? std::has_single_bit(round) : round % HOUR == 0;
}

} // namespace

void CLinkSources::Add(const CED2KFileLink& link)
{
	std::vector<Source> sources;
	for (const CED2KFileLink::LinkSourceEntry& source : link.GetSources()) {
		AddLogLine(LogCategory::DownloadQueue,
		    CFormat("Adding source for ED2K link: dest=%s") % source.address.Left(9), LOG_CRITICAL);
		sources.push_back({link.GetHash(), source});
	}
	if (sources.empty()) {
		return;
	}
	if (CPartFile* file = m_transfers.downloadqueue->GetFileByID(link.GetHash())) {
		file->AddTagUnique(CTagString(TAG_LINK, ToText(link)));
		file->SaveUserChange();
	}
	std::erase_if(m_sources, [&](const Source& old) { return old.file == link.GetHash(); });
	m_sources.insert(m_sources.end(), sources.begin(), sources.end());
	Resolve(sources);
}

void CLinkSources::Restore(const CPartFile& file)
try {
	const wxString& text = file.GetStrTagValue(TAG_LINK);
	if (text.empty()) {
		return;
	}
	const CED2KFileLink link(text);
	for (const CED2KFileLink::LinkSourceEntry& source : link.GetSources()) {
		m_sources.push_back({file.GetFileHash(), source});
	}
} catch (const wxString&) { // the record is damaged
}

void CLinkSources::Process(milliseconds now)
{
	constexpr std::chrono::minutes INTERVAL{5};
	if (!m_transfers.network.ipfilter->IsReady()) {
		return; // it blocks everybody, also those of a link that has started the daemon
	}
	const bool wasConnected = std::exchange(m_wasConnected, m_transfers.IsConnected());
	if (m_wasConnected && !wasConnected) {
		TryAgainSoon(); // perhaps only we were out of reach
	}
	if (!m_lastTry || now - *m_lastTry >= INTERVAL) {
		m_lastTry = now;
		Revive();
	}
}

/// A source that can't be reached is forgotten. When a download has no other, those of its link are tried
/// again.
void CLinkSources::Revive()
{
	std::erase_if(m_sources, [this](const Source& source) {
		const CPartFile* file = m_transfers.downloadqueue->GetFileByID(source.file);
		return file == nullptr || !file->IsPartFile();
	});
	std::vector<Source> lost;
	for (Source& source : m_sources) {
		const CPartFile& file = *m_transfers.downloadqueue->GetFileByID(source.file);
		if (file.Sources().GetCurrentCount() > 0) {
			source.lostRounds = 0;
		} else if (file.GetSourceCount() == 0 && !file.IsPaused() && IsTurnOf(++source.lostRounds)) {
			lost.push_back(source);
		}
	}
	Resolve(lost);
}

void CLinkSources::TryAgainSoon()
{
	m_lastTry.reset();
	for (Source& source : m_sources) {
		source.lostRounds = 0;
	}
}

void CLinkSources::OnAbsent(const CI2PAddress& dest)
{
	for (Source& source : m_sources) {
		if (source.dest == dest) {
			source.lostRounds = 0;
		}
	}
}

/// Links name their sources by destinations, or by names that the router may know. Nobody else is asked.
void CLinkSources::Resolve(const std::vector<Source>& sources)
{
	for (const Source& source : sources) {
		const wxString& name = source.entry.address;
		CI2PAddress address;
		try {
			address = CI2PAddress::FromString(name);
		} catch (const CI2PAddress::DataFormatException&) {
			AddLogLine(
			    CFormat("CDownloadQueue::AddToResolve : DataFormatException in i2p destination %s\n") % name,
			    LOG_CRITICAL);
		}
		if (address.IsValid() || !name.Lower().EndsWith(".i2p")) {
			OnResolved(source, address);
		} else if (!IsUnresolved(source)) {
			m_unresolved.emplace(source.file, source);
		}
	}
	ResolveNext();
}

bool CLinkSources::IsUnresolved(const Source& source) const
{
	const auto [first, last] = m_unresolved.equal_range(source.file);
	return std::any_of(
	    first, last, [&](const auto& other) { return other.second.entry.address == source.entry.address; });
}

/// The router may need long for a name that nobody has, and a link may hold hundreds of them. So the
/// downloads take turns.
void CLinkSources::ResolveNext()
{
	if (m_isRouterAsked || m_unresolved.empty()) {
		return;
	}
	auto next = m_unresolved.upper_bound(m_lastFile);
	next = next == m_unresolved.end() ? m_unresolved.begin() : next;
	const Source source = std::move(next->second);
	m_unresolved.erase(next);
	m_lastFile = source.file;
	m_isRouterAsked = true;
	CAsyncDNS::LookUp(source.entry.address, m_lateResults.Guard([this, source](const CI2PAddress& answer) {
		m_isRouterAsked = false;
		OnResolved(source, answer);
		ResolveNext();
	}));
}

void CLinkSources::OnResolved(const Source& source, const CI2PAddress& address)
{
	LOG_DEBUG(LogCategory::DownloadQueue, CFormat("OnHostnameResolved %s") % address.GetHashCodeText());
	for (Source& known : m_sources) {
		if (known.file == source.file && known.entry.address == source.entry.address) {
			known.dest = address;
		}
	}
	CPartFile* file = m_transfers.downloadqueue->GetFileByID(source.file);
	if (file != nullptr && file->IsPartFile() && address.IsValid()) {
		const NamedSource named = ToNamedSource(address, source.entry);
		m_transfers.downloadqueue->AddSources(*file, {&named, 1}, SourceOrigin::Link);
	}
}
