#include "daemon/transfers/uploads/KadPublisher.h"

#include <algorithm>

#include "daemon/files/KnownFile.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/uploads/SharedFileList.h"
#include "data/Keywords.h"
#include "kademlia/kademlia/Kademlia.h"
#include "kademlia/kademlia/SearchManager.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"

using Kademlia::SearchType;

namespace {

constexpr uint32_t PAUSE = 2; ///< between two publications of a kind
constexpr uint32_t KEYWORD_INTERVAL = 24 * 60 * 60;
constexpr uint32_t PAUSE_FOR_FURTHER_FILES = 5 * 60;
constexpr std::size_t MAX_SEARCHES = 60;
constexpr std::size_t MAX_WAITING = 5;
constexpr std::size_t MAX_STEPS = 5000; ///< that look for something that is due
constexpr std::size_t MAX_FILES = 150;  ///< in one publication of a keyword

} // namespace

CKadPublisher::~CKadPublisher()
{
	if (m_transfers.kademlia.IsRunning()) {
		for (const auto& [search, file] : m_searches) {
			m_transfers.kademlia.GetSearches().StopSearch(search);
		}
	}
}

CKnownFile* CKadPublisher::FindFile(const CMD4Hash& hash)
{
	return m_transfers.sharedfiles->GetFileByID(hash);
}

void CKadPublisher::AddKeywords(const CKnownFile& file)
{
	for (const wxString& keyword : GetFileKeywords(file.GetFileName())) {
		m_keywords.AddKeyword(keyword, file.GetFileHash(), m_now + PAUSE_FOR_FURTHER_FILES);
	}
}

void CKadPublisher::RemoveKeywords(const CKnownFile& file)
{
	if (m_keywords.GetCount() != 0) {
		for (const wxString& keyword : GetFileKeywords(file.GetFileName())) {
			m_keywords.RemoveKeyword(keyword, file.GetFileHash());
		}
	}
}

void CKadPublisher::OnRenamed(const CKnownFile& file, const CPath& oldName)
{
	AddKeywords(file);
	const std::vector<wxString> kept = GetFileKeywords(file.GetFileName());
	for (const wxString& keyword : GetFileKeywords(oldName)) {
		if (std::ranges::find(kept, keyword) == kept.end()) {
			m_keywords.RemoveKeyword(keyword, file.GetFileHash());
		}
	}
}

void CKadPublisher::OnStored(uint32_t search)
{
	const auto found = m_searches.find(search);
	if (const CKnownFile* file = found != m_searches.end() ? FindFile(found->second) : nullptr) {
		AddKeywords(*file); // whoever finds it now finds a source too
	}
}

void CKadPublisher::OnEnd(uint32_t search, uint32_t answers)
{
	const auto found = m_searches.find(search);
	if (found == m_searches.end()) {
		return;
	}
	const CMD4Hash hash = found->second;
	m_searches.erase(found);
	CKnownFile* file = FindFile(hash);
	if (file != nullptr && m_transfers.kademlia.GetSearches().IsStopping()) {
		file->ForgetKadSourcePublish(); // hardly anybody was told
	} else if (file != nullptr && answers > 0) {
		AddKeywords(*file); // we may be the only node
	}
}

void CKadPublisher::Publish(uint32_t clock)
{
	m_putBack += clock < m_clock ? m_clock - clock : 0;
	m_clock = clock;
	m_now = clock + m_putBack;
	const uint32_t now = m_now;
	const Kademlia::CKademlia& kademlia = m_transfers.kademlia;
	if (!kademlia.IsConnected() || !kademlia.MayPublish() || m_transfers.sharedfiles->GetCount() == 0) {
		return;
	}
	if (m_keywords.nextPublishTime <= now && HasRoomFor(SearchType::StoreKeyword)) {
		PublishNextKeyword(now);
	}
	if (m_sources.nextTime <= now && HasRoomFor(SearchType::StoreFile)) {
		PublishNextFile(m_sources, now, &CKadPublisher::PublishSource);
	}
	if (m_notes.nextTime <= now && m_transfers.kademlia.GetSearches().GetCount(SearchType::StoreNotes) == 0) {
		PublishNextFile(m_notes, now, &CKadPublisher::PublishNotes);
	}
}

bool CKadPublisher::HasRoomFor(SearchType type) const
{
	const Kademlia::CSearchManager& searches = m_transfers.kademlia.GetSearches();
	return searches.GetCount(type) < MAX_SEARCHES && searches.CountWaiting(type) < MAX_WAITING;
}

void CKadPublisher::PublishNextKeyword(uint32_t now)
{
	m_keywords.nextPublishTime = now + PAUSE;
	for (std::size_t steps = std::min(m_keywords.GetCount(), MAX_STEPS); steps > 0; --steps) {
		CPublishKeyword& keyword = *m_keywords.GetNextKeyword();
		if (keyword.nextPublishTime <= now && PublishKeyword(keyword, now)) {
			return;
		}
	}
}

void CKadPublisher::PublishNextFile(
    Round& round, uint32_t now, bool (CKadPublisher::*publish)(CKnownFile&, uint32_t))
{
	round.nextTime = now + PAUSE;
	for (CKnownFile* const file : m_transfers.sharedfiles->GetFilesAfter(round.last, MAX_STEPS)) {
		round.last = file->GetFileHash();
		if ((this->*publish)(*file, now)) {
			return;
		}
	}
}

bool CKadPublisher::PublishKeyword(CPublishKeyword& keyword, uint32_t now)
{
	std::vector<CMD4Hash> files = keyword.GetFiles();
	std::erase_if(files, [&](const CMD4Hash& hash) {
		const CKnownFile* file = FindFile(hash);
		return file == nullptr || file->IsPartFile();
	});
	if (files.empty()) {
		return false;
	}
	if (keyword.filesLeft == 0) {
		keyword.filesLeft = files.size();
		keyword.roundStart = now;
	}
	const CMD4Hash next = files[files.size() > MAX_FILES ? MAX_FILES : 0];
	files.resize(std::min(files.size(), MAX_FILES));
	const std::size_t count = files.size();
	const std::optional<uint32_t> search = m_transfers.kademlia.GetSearches().PublishKeyword(
	    Kademlia::KadGetKeywordHash(keyword.GetKeyword()), std::move(files), *this);
	if (!search) {
		return false;
	}
	keyword.RotateReferences(next);
	keyword.filesLeft -= std::min(keyword.filesLeft, count);
	m_searches.emplace(*search, CMD4Hash());
	keyword.nextPublishTime = keyword.filesLeft > 0 ? now + PAUSE_FOR_FURTHER_FILES
	                                                : std::max(now + PAUSE_FOR_FURTHER_FILES,
	                                                      keyword.roundStart + KEYWORD_INTERVAL);
	LOG_DEBUG(LogCategory::KadPublish,
	    CFormat("Search %d: Start publishing keyword '%s'") % *search % keyword.GetKeyword());
	LOG_DEBUG(LogCategory::KnownFiles,
	    CFormat("CSharedFileList::Publish keyword \"%s\" (%d refs)") % keyword.GetKeyword() % count);
	return true;
}

bool CKadPublisher::StartLookup(SearchType type, const CKnownFile& file)
{
	const CUInt128 target(file.GetFileHash().GetHash());
	const std::optional<uint32_t> search =
	    m_transfers.kademlia.GetSearches().PrepareLookup(type, target, *this);
	if (search) {
		m_searches.emplace(*search, type == SearchType::StoreFile ? file.GetFileHash() : CMD4Hash());
	}
	return search.has_value();
}

bool CKadPublisher::PublishSource(CKnownFile& file, uint32_t now)
{
	if (!file.IsKadSourcePublishDue(now)) {
		return false;
	}
	const wxString name = file.GetFileName().GetPrintable();
	LOG_DEBUG(LogCategory::KnownFiles,
	    CFormat("CSharedFileList::Publish file %s (ID: %s)") % name % file.GetFileHash().Encode());
	if (!StartLookup(SearchType::StoreFile, file)) {
		file.ForgetKadSourcePublish();
		return false;
	}
	return true;
}

bool CKadPublisher::PublishNotes(CKnownFile& file, uint32_t now)
{
	if (!file.IsKadNotesPublishDue(now)) {
		return false;
	}
	if (!StartLookup(SearchType::StoreNotes, file)) {
		file.ForgetKadNotesPublish();
		return false;
	}
	return true;
}
