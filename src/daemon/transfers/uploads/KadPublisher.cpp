#include "daemon/transfers/uploads/KadPublisher.h"

#include <algorithm>
#include <array>
#include <ranges>

#include "daemon/files/KnownFile.h"
#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/uploads/SharedFileList.h"
#include "data/Keywords.h"
#include "kademlia/kademlia/Kademlia.h"
#include "kademlia/kademlia/SearchManager.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/RandomPool.h"

using Kademlia::SearchType;

namespace {

constexpr uint32_t PAUSE = 2; ///< between two publications of a kind
/// Others forget a word after a day, and thousands of words take hours to be published.
constexpr uint32_t KEYWORD_INTERVAL = 20 * 60 * 60;
constexpr uint32_t NOTHING_TO_PUBLISH = 5 * 60;
constexpr uint32_t PAUSE_AFTER_SILENCE = 5 * 60;
constexpr uint32_t PAUSE_AFTER_REFUSAL = 15 * 60;
/// Files that were published under a word at different times come together again.
constexpr uint32_t TIME_TO_JOIN = 12 * 60 * 60;
constexpr std::size_t MAX_SEARCHES = 60;
constexpr std::size_t MAX_WAITING = 5;
constexpr std::size_t MAX_STEPS = 5000; ///< that look for something that is due
constexpr std::size_t MAX_FILES = 150;  ///< in one publication of a keyword

} // namespace

/// Chance chooses the first file: whoever is here for an hour each evening may have more files than have
/// their turn in it, and it would always be the same ones.
CKadPublisher::CKadPublisher(CTransfers& transfers) : m_transfers(transfers)
{
	FillRandom({m_sources.last.GetHash(), MD4HASH_LENGTH});
}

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

void CKadPublisher::OnShared(const CKnownFile& file, uint32_t clock)
{
	if (file.IsKadSourcePublished(clock)) {
		AddKeywords(file);
	}
}

void CKadPublisher::OnNews(const CKnownFile& file)
{
	constexpr std::size_t MAX_NEWS = 20; ///< a whole collection is none
	if (m_news.size() == MAX_NEWS) {
		m_news.erase(m_news.begin());
	}
	m_news.push_back(file.GetFileHash());
}

void CKadPublisher::AddKeywords(const CKnownFile& file)
{
	if (file.IsPartFile()) {
		return;
	}
	for (const wxString& keyword : GetFileKeywords(file.GetFileName())) {
		m_keywords.AddKeyword(keyword, file.GetFileHash(), m_now);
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
	for (const wxString& keyword : GetFileKeywords(oldName)) {
		m_keywords.RemoveKeyword(keyword, file.GetFileHash());
	}
	PreferKeywords(file); // also those that it keeps: others know it there by its old name
}

void CKadPublisher::OnStored(uint32_t search)
{
	const auto found = m_searches.find(search);
	if (found == m_searches.end()) {
		return;
	}
	found->second.isStored = true;
	if (found->second.type == SearchType::StoreFile) {
		const CMD4Hash& hash = found->second.files.front();
		const bool isNews = std::erase(m_news, hash) != 0;
		if (const CKnownFile* file = FindFile(hash)) { // whoever finds it now finds a source too
			isNews ? PreferKeywords(*file) : AddKeywords(*file);
		}
	}
}

void CKadPublisher::OnEnd(uint32_t search, uint32_t answers)
{
	const auto found = m_searches.extract(search);
	if (found.empty()) {
		return;
	}
	const Publication& ended = found.mapped();
	const bool isCutOff = m_transfers.kademlia.GetSearches().IsStopping();
	const bool isVain = isCutOff || !ended.isStored; // hardly anybody was told
	const uint32_t again = m_now + (isCutOff ? 0 : PAUSE_AFTER_SILENCE);
	if (ended.type == SearchType::StoreKeyword) {
		if (isVain) {
			m_keywords.PublishAgain(ended.keyword, ended.files, again);
		}
		return;
	}
	CKnownFile* const file = FindFile(ended.files.front());
	if (file == nullptr) {
		return;
	}
	if (ended.type == SearchType::StoreFile && answers > 0 && !isCutOff) {
		AddKeywords(*file); // we may be the only node
	}
	if (isVain) {
		ended.type == SearchType::StoreFile ? file->SetKadSourceDue(again) : file->SetKadNotesDue(again);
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
		m_wasNews = !m_wasNews && PublishNews(now); // there is always some while a collection is hashed
		if (!m_wasNews) {
			PublishNextFile(m_sources, now, &CKadPublisher::PublishSource);
		}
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
	constexpr int MAX_TRIES = 20; ///< others may want no more of a word
	m_keywords.nextPublishTime = now + PAUSE;
	for (int tries = MAX_TRIES; tries > 0; --tries) {
		CPublishKeyword* const keyword = FindMostUrgentKeyword(now);
		if (keyword == nullptr || PublishKeyword(*keyword, now)) {
			return;
		}
	}
}

/// One of a file that is news, a new one, and the one that has waited longest for further files, in turn:
/// all files of a user may have some of them, and yet each brings others.
CPublishKeyword* CKadPublisher::FindMostUrgentKeyword(uint32_t now)
{
	CPublishKeyword* fresh = nullptr;
	CPublishKeyword* known = nullptr;
	for (std::size_t steps = std::min(m_keywords.GetCount(), MAX_STEPS); steps > 0; --steps) {
		CPublishKeyword* const next = m_keywords.GetNextKeyword();
		CPublishKeyword*& found = next->nextPublishTime == 0 ? fresh : known;
		if (found == nullptr || next->nextPublishTime < found->nextPublishTime) {
			found = next;
		}
	}
	const std::array kinds{m_keywords.GetPreferred(now), fresh, known};
	for (std::size_t i = 0; i < kinds.size(); ++i) {
		m_lastKind = (m_lastKind + 1) % kinds.size();
		CPublishKeyword* const next = kinds.at(m_lastKind);
		if (next != nullptr && next->nextPublishTime <= now) {
			return next;
		}
	}
	return nullptr;
}

bool CKadPublisher::PublishNews(uint32_t now)
{
	for (const CMD4Hash& hash : m_news | std::views::reverse) {
		CKnownFile* const file = FindFile(hash);
		if (file != nullptr && PublishSource(*file, now)) {
			m_sources.nextTime = now + PAUSE;
			PreferKeywords(*file);
			return true;
		}
	}
	return false;
}

void CKadPublisher::PreferKeywords(const CKnownFile& file)
{
	AddKeywords(file);
	const std::vector<wxString> keywords = GetFileKeywords(file.GetFileName());
	for (const wxString& keyword : keywords | std::views::reverse) { // its title comes first, not its format
		m_keywords.Prefer(keyword);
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
	if (std::ranges::any_of(m_searches,
	        [&](const auto& running) { return running.second.keyword == keyword.GetKeyword(); })) {
		keyword.nextPublishTime = now + keyword.GetRest(); // there are further files already
		return false;
	}
	std::vector<CMD4Hash> files = keyword.GetDueFiles(now + TIME_TO_JOIN, MAX_FILES);
	std::erase_if(files, [&](const CMD4Hash& hash) {
		const bool isGone = FindFile(hash) == nullptr;
		if (isGone) {
			keyword.RemoveReference(hash);
		}
		return isGone;
	});
	if (files.empty()) {
		keyword.nextPublishTime = now + NOTHING_TO_PUBLISH;
		return false;
	}
	const std::optional<uint32_t> search = m_transfers.kademlia.GetSearches().PublishKeyword(
	    Kademlia::KadGetKeywordHash(keyword.GetKeyword()), files, *this);
	if (!search) {
		keyword.nextPublishTime = now + PAUSE_AFTER_REFUSAL;
		return false;
	}
	m_keywords.OnPublished(keyword.GetKeyword());
	keyword.SetDue(files, now + KEYWORD_INTERVAL);
	keyword.nextPublishTime = std::max(now + keyword.GetRest(), keyword.GetFirstDue());
	LOG_DEBUG(LogCategory::KadPublish,
	    CFormat("Search %d: Start publishing keyword '%s'") % *search % keyword.GetKeyword());
	LOG_DEBUG(LogCategory::KnownFiles,
	    CFormat("CSharedFileList::Publish keyword \"%s\" (%d refs)") % keyword.GetKeyword() % files.size());
	m_searches.emplace(
	    *search, Publication{SearchType::StoreKeyword, std::move(files), keyword.GetKeyword()});
	return true;
}

bool CKadPublisher::StartLookup(SearchType type, const CKnownFile& file)
{
	const CUInt128 target(file.GetFileHash().GetHash());
	const std::optional<uint32_t> search =
	    m_transfers.kademlia.GetSearches().PrepareLookup(type, target, *this);
	if (search) {
		m_searches.emplace(*search, Publication{type, {file.GetFileHash()}, {}});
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
		file.SetKadNotesDue(0);
		return false;
	}
	return true;
}
