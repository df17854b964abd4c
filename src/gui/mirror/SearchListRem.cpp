/*
 * Sends the searches of this window to the daemon and keeps what it answers under the window's own
 * search numbers. StartNewSearch makes a search current once the daemon has taken it. From then on
 * RequestResults asks for results and for progress, and OnResults and OnProgress store the answers
 * and tell the mirror what is new. Results outlast the time in which their search is current;
 * after it, FollowFiles keeps their states up to date.
 */
#include "gui/mirror/SearchListRem.h"

#include <algorithm>
#include <utility>

#include <wx/intl.h>

#include "gui/mirror/Mirror.h"
#include "gui/mirror/TakeTag.h"

namespace {

constexpr uint32_t LOCAL_RUNNING = 0xFFFF;
constexpr uint32_t KAD_ENDED = 0xFFFE;

CECPacket MakeSearch(SearchPlace kind, const CSearchParams& params)
{
	CECTag search(EC_TAG_SEARCH_TYPE, uint32_t{kind});
	search.AddTag(CECTag(EC_TAG_SEARCH_NAME, params.text));
	search.AddTag(CECTag(EC_TAG_SEARCH_FILE_TYPE, params.fileType));
	if (!params.fileExtension.empty()) {
		search.AddTag(CECTag(EC_TAG_SEARCH_EXTENSION, params.fileExtension));
	}
	const auto addNumber = [&](ECTagName name, uint64_t number) {
		if (number != 0) {
			search.AddTag(CECTag(name, number));
		}
	};
	addNumber(EC_TAG_SEARCH_AVAILABILITY, params.minAvailability);
	addNumber(EC_TAG_SEARCH_MIN_SIZE, params.minSize);
	addNumber(EC_TAG_SEARCH_MAX_SIZE, params.maxSize);
	return {EC_OP_SEARCH_START, {std::move(search)}};
}

// The same number means something else for each kind. With 0 a local or global search has ended,
// but a Kad search still runs, since only KAD_ENDED ends it. A global search at 40 is running at
// 40 percent, and 150 is cut to 100. The cut comes before the cast, which could drop the high bits
// of a large number.
CSearchListRem::Progress ReadProgress(SearchPlace kind, uint64_t value)
{
	switch (kind) {
	case LocalSearch:
		return {.isRunning = value == LOCAL_RUNNING};
	case GlobalSearch:
		return {.isRunning = value != 0, .percent = static_cast<unsigned>(std::min<uint64_t>(value, 100))};
	case KadSearch:
		return {.isRunning = value != KAD_ENDED};
	}
	return {};
}

void TakeResult(const CECTag& tag, CSearchFile& result)
{
	if (const CECTag* const name = tag.GetTagByName(EC_TAG_PARTFILE_NAME)) {
		result.SetName(name->GetStringData());
	}
	tag.AssignIfExist(EC_TAG_PARTFILE_HASH, result.hash);
	tag.AssignIfExist(EC_TAG_PARTFILE_SIZE_FULL, result.size);
	tag.AssignIfExist(EC_TAG_PARTFILE_SOURCE_COUNT, result.sourceCount);
	tag.AssignIfExist(EC_TAG_PARTFILE_SOURCE_COUNT_XFER, result.completeSourceCount);
	tag.AssignIfExist(EC_TAG_SEARCHFILE_PARENT, result.parent);
	TakeCode(tag, EC_TAG_PARTFILE_STATUS, result.status);
}

} // namespace

void CSearchResults::ProcessUpdate(const CECTag& answer, MirrorChanges& changes)
{
	TakeAnswer(answer, changes.results, EC_TAG_SEARCHFILE, [this](const CECTag& tag, CSearchFile& result) {
		// The child is entered only when its parent has changed, so an answer that repeats the
		// parent adds no second entry. Result 7 with the new parent 3 goes into the children of 3;
		// when 3 is told again, nothing happens.
		const uint32_t parentBefore = result.parent;
		TakeResult(tag, result);
		if (CSearchFile* const parent = Get(result.parent); result.parent != parentBefore && parent) {
			parent->children.push_back(result.id);
		}
	});
}

MirrorChanges::Ids CSearchResults::UpdateStatus(
    const std::function<FoundFileState(const CSearchFile& result)>& getStatus)
{
	MirrorChanges::Ids touched;
	for (const uint64_t id : GetIds()) {
		CSearchFile& result = *Get(id);
		const FoundFileState status = getStatus(result);
		if (status != result.status) {
			result.status = status;
			touched.push_back(id);
		}
	}
	return touched;
}

void CSearchListRem::StartNewSearch(
    uint32_t search, SearchPlace kind, const CSearchParams& params, const OnStarted& onStarted)
{
	m_current = {}; // what the daemon tells from now on is no longer about the search before
	// Until the answer comes there is no current search, and after a refusal it stays so.
	m_mirror.Ask(
	    MakeSearch(kind, params),
	    [=, this](const CECPacket& answer) {
		    m_current = {.id = search,
		        .number = answer.AssignIfExist<uint32_t>(EC_TAG_SEARCH_NUMBER),
		        .kind = kind,
		        .progress = {.isRunning = true}};
		    // Makes the empty list now, since OnResults drops answers to a search that has none.
		    m_results[search];
		    onStarted("");
		    RequestResults();
	    },
	    [onStarted](const wxString& reason) {
		    onStarted(reason.empty() ? _("The search could not be started.") : reason);
	    });
}

void CSearchListRem::StopSearch()
{
	if (m_current.id == 0) {
		return;
	}
	m_mirror.Do(AboutCurrent(EC_OP_SEARCH_STOP));
	// The id stays, so late results are still taken, while OnProgress passes over a late answer
	// that would show the search as running again.
	m_current.isStopped = true;
	m_current.progress = {};
	m_mirror.Tell({.search = m_current.id, .searchProgress = true});
}

const CSearchResults& CSearchListRem::GetSearchResults(uint32_t search) const
{
	static const CSearchResults none;
	const auto found = m_results.find(search);
	return found == m_results.end() ? none : found->second;
}

const CSearchFile* CSearchListRem::Find(uint32_t search, uint64_t result) const
{
	return GetSearchResults(search).Find(result);
}

void CSearchListRem::RemoveResults(uint32_t search)
{
	if (search == m_current.id) {
		// The request takes its number from m_current, so it is made before that is cleared.
		m_mirror.Do(AboutCurrent(EC_OP_SEARCH_STOP));
		m_current = {};
	}
	m_results.erase(search);
}

void CSearchListRem::FollowFiles(const MirrorChanges::Ids& files)
{
	if (files.empty() || m_results.empty()) {
		return;
	}
	std::map<std::pair<CMD4Hash, uint64_t>, FoundFileState> states; // by hash and size
	for (const uint64_t id : files) {
		if (const CKnownFile* const file = m_mirror.knownfiles.Find(id)) {
			states[{file->hash, file->size}] = FoundFileState::Known;
		}
	}
	// Downloads come second, so a file that is in both groups counts as downloading.
	for (const CPartFile& download : m_mirror.knownfiles.GetDownloads()) {
		if (download.status != PartFileStatus::Complete) {
			states[{download.hash, download.size}] = FoundFileState::Downloading;
		}
	}
	const auto getStatus = [&states](const CSearchFile& result) {
		const auto state = states.find({result.hash, result.size});
		if (state != states.end()) {
			return state->second;
		}
		// A result whose file is in neither group keeps its state, unless it was being downloaded:
		// that download is no longer there, so it becomes Canceled.
		const bool wasDownloading = result.status == FoundFileState::Downloading ||
		                            result.status == FoundFileState::DownloadingCanceled;
		return wasDownloading ? FoundFileState::Canceled : result.status;
	};
	for (auto& [search, results] : m_results) {
		if (search == m_current.id) {
			continue;
		}
		MirrorChanges changes{.results = results.UpdateStatus(getStatus), .search = search};
		if (!changes.results.empty()) {
			m_mirror.Tell(changes);
		}
	}
}

void CSearchListRem::CheckNumber(const CECPacket& answer)
{
	// An answer without a number ends nothing. If ours is 4 and the daemon tells 5, ours is over,
	// but its results stay.
	const CECTag* const number = answer.GetTagByName(EC_TAG_SEARCH_NUMBER);
	if (number != nullptr && number->GetInt() != m_current.number) {
		OnEnd();
	}
}

/// The daemon has another search now, or none.
void CSearchListRem::OnEnd()
{
	// Cleared before the news goes out, so whoever asks then finds no current search. With id 0
	// there was none, and nobody is told.
	if (const uint32_t ended = std::exchange(m_current, {}).id; ended != 0) {
		m_mirror.Tell({.search = ended, .searchProgress = true});
	}
}

CECPacket CSearchListRem::AboutCurrent(ECOpCode opcode, ECDetailLevel detail) const
{
	CECPacket request(opcode, detail);
	if (m_current.number != 0) {
		request.AddTag(CECTag(EC_TAG_SEARCH_NUMBER, m_current.number));
	}
	return request;
}

void CSearchListRem::RequestResults()
{
	if (m_current.id == 0 || m_isAnswerDue) {
		return;
	}
	// One flag covers both requests. Replies come in the order of the requests, so the progress,
	// asked for last, clears it. A refusal must clear it too, or nothing would be asked again.
	m_isAnswerDue = true;
	// An answer belongs to the search that was current when it was asked for.
	m_mirror.Ask(AboutCurrent(EC_OP_SEARCH_RESULTS, EC_DETAIL_INC_UPDATE),
	    [this, search = m_current.id](const CECPacket& answer) { OnResults(search, answer); });
	m_mirror.Ask(
	    AboutCurrent(EC_OP_SEARCH_PROGRESS),
	    [this, search = m_current.id](const CECPacket& answer) {
		    m_isAnswerDue = false;
		    OnProgress(search, answer);
	    },
	    [this](const wxString& /*reason*/) { m_isAnswerDue = false; });
}

void CSearchListRem::OnResults(uint32_t search, const CECPacket& answer)
{
	const auto results = m_results.find(search);
	if (answer.GetOpCode() != EC_OP_SEARCH_RESULTS || results == m_results.end()) {
		return;
	}
	MirrorChanges changes{.search = search};
	results->second.ProcessUpdate(answer, changes);
	if (!changes.results.empty()) {
		m_mirror.Tell(changes);
	}
	// An answer to a former search may carry its old number, which would end the new one.
	if (search == m_current.id) {
		CheckNumber(answer);
	}
}

void CSearchListRem::OnProgress(uint32_t search, const CECPacket& answer)
{
	if (answer.GetOpCode() != EC_OP_SEARCH_PROGRESS || search != m_current.id || m_current.isStopped) {
		return;
	}
	const Progress progress =
	    ReadProgress(m_current.kind, answer.GetTagByNameSafe(EC_TAG_SEARCH_PROGRESS).GetInt());
	if (progress != m_current.progress) {
		m_current.progress = progress;
		m_mirror.Tell({.search = search, .searchProgress = true});
	}
}
