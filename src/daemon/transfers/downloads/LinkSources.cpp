#include "daemon/transfers/downloads/LinkSources.h"

#include <algorithm>
#include <bit>
#include <set>
#include <tuple>
#include <utility>

#include "daemon/files/OwnTags.h"
#include "daemon/net/IPFilter.h"
#include "daemon/net/Network.h"
#include "daemon/runtime/AsyncDns.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/downloads/DownloadSide.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "data/NamedSource.h"
#include "data/ObfuscationOptions.h"
#include "data/Tag.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "prefs/Preferences.h"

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

/// Whoever didn't have it may have it now: else the user wouldn't say so anew.
void AskAgain(CPartFile& file)
{
	file.Sources().ForgetDead();
	for (const auto* sources : {&file.Sources().GetAll(), &file.Sources().GetBusyElsewhere()}) {
		for (const CClientRef& source : std::set(*sources)) {
			source->Download().ForgetLosses(file);
		}
	}
}

} // namespace

void CLinkSources::Add(const CED2KFileLink& link)
{
	CPartFile* file = m_transfers.downloadqueue->FindUnfinished(link.GetHash());
	if (link.GetSources().empty() || file == nullptr) {
		return;
	}
	std::erase_if(m_sources, [&](const Source& old) { return old.file == link.GetHash(); });
	for (const CED2KFileLink::LinkSourceEntry& source : link.GetSources()) {
		AddLogLine(LogCategory::DownloadQueue,
		    CFormat("Adding source for ED2K link: dest=%s") % source.address.Left(9), LOG_CRITICAL);
		m_sources.push_back({.file = link.GetHash(), .entry = source, .isDue = true});
	}
	file->AddTagUnique(CTagString(TAG_LINK, ToText(link)));
	file->SaveUserChange();
	AskAgain(*file);
	TryDue();
}

void CLinkSources::Restore(CPartFile& file)
try {
	const wxString& text = file.GetStrTagValue(TAG_LINK);
	if (text.empty()) {
		return;
	}
	if (CPreferences::IsNewcomer) { // a call would tell them who had the old destination
		file.AddTagUnique(CTagString(TAG_LINK, ""));
		file.SaveUserChange();
		return;
	}
	const CED2KFileLink link(text);
	for (const CED2KFileLink::LinkSourceEntry& source : link.GetSources()) {
		m_sources.push_back({.file = file.GetFileHash(), .entry = source});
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
		return m_transfers.downloadqueue->FindUnfinished(source.file) == nullptr;
	});
	for (Source& source : m_sources) {
		const CPartFile& file = *m_transfers.downloadqueue->FindUnfinished(source.file);
		if (file.Sources().GetCurrentCount() > 0) {
			source.lostRounds = 0;
		} else if (file.GetSourceCount() == 0 && !file.IsPaused() && IsTurnOf(++source.lostRounds)) {
			source.isDue = true;
		}
	}
	TryDue();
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

bool CLinkSources::IsNamed(const CMD4Hash& file, const CI2PAddress& dest) const
{
	return std::ranges::any_of(m_sources, [&, text = dest.GetText()](const Source& source) {
		return source.file == file && (source.dest == dest || source.entry.address == text);
	});
}

/// Links name their sources by destinations, or by names that the router may know. Nobody else is asked.
void CLinkSources::TryDue()
{
	for (Source& source : m_sources) {
		const wxString& name = source.entry.address;
		if (!source.isDue || name.Lower().EndsWith(".i2p")) {
			continue;
		}
		source.isDue = false;
		try {
			source.dest = CI2PAddress::FromString(name);
			AddToDownload(source);
		} catch (const CI2PAddress::DataFormatException&) {
			AddLogLine(
			    CFormat("CDownloadQueue::AddToResolve : DataFormatException in i2p destination %s\n") % name,
			    LOG_CRITICAL);
		}
	}
	AskRouter();
}

/// The router may need long for a name that nobody has, and a link may hold hundreds of them. So the
/// downloads take turns.
void CLinkSources::AskRouter()
{
	const auto next = std::ranges::min_element(m_sources, {}, [this](const Source& source) {
		return std::tuple(!source.isDue, source.file <= m_lastFile, source.file);
	});
	if (m_isRouterAsked || next == m_sources.end() || !next->isDue) {
		return;
	}
	next->isDue = false;
	m_lastFile = next->file;
	m_isRouterAsked = true;
	CAsyncDNS::LookUp(next->entry.address,
	    m_lateResults.Guard([this, file = next->file, name = next->entry.address](const CI2PAddress& answer) {
		    m_isRouterAsked = false;
		    for (Source& source : m_sources) {
			    if (source.file == file && source.entry.address == name) {
				    source.dest = answer;
				    AddToDownload(source);
			    }
		    }
		    AskRouter();
	    }));
}

void CLinkSources::AddToDownload(const Source& source) const
{
	LOG_DEBUG(LogCategory::DownloadQueue, CFormat("OnHostnameResolved %s") % source.dest.GetHashCodeText());
	CPartFile* file = m_transfers.downloadqueue->FindUnfinished(source.file);
	if (file != nullptr && source.dest.IsValid()) {
		const NamedSource named = ToNamedSource(source.dest, source.entry);
		m_transfers.downloadqueue->AddSources(*file, {&named, 1}, SourceOrigin::Link);
	}
}
