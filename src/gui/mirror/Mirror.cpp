/*
 * Keeps the mirror in step with the daemon by asking again and again. Poll picks the request that
 * is due, Ask sends it and sorts refusals from answers, and the lists take their parts of an
 * answer before Tell informs the observers. Do sends a command and then asks for news, as the
 * reply itself isn't read. Flags keep a second update or statistics request from starting while
 * one is under way. After a break, the first whole answer replaces the old objects instead of
 * adding to them.
 */
#include "gui/mirror/Mirror.h"

#include <utility>

#include <wx/intl.h>

#include "app/UserEvents.h"
#include "gui/mirror/CommandText.h"
#include "libs/common/Log.h"
#include "libs/common/StringFunctions.h"
#include "prefs/Preferences.h"

namespace {

/// Fit for one line of the log or a message box, whatever the daemon says.
wxString ReadReason(const CECPacket& refusal)
{
	constexpr std::size_t MAX_REASON = 1000;
	return OneLine(Shorten(refusal.GetTagByNameSafe(EC_TAG_STRING).GetStringData(), MAX_REASON));
}

void LogRefusal(const wxString& reason)
{
	// A refusal may come without a reason, and an empty line would tell the user nothing.
	AddLogLine(reason.empty() ? _("The daemon refused this.") : reason, LOG_CRITICAL);
}

} // namespace

void CMirror::OnConnectionBroken()
{
	Tell({.daemon = true});
}

void CMirror::OnConnectionBack(bool isOtherDaemon)
{
	if (isOtherDaemon) {
		ForgetAll();
	}
	m_hasLostCommand = false;
	m_wasUpdateRefused = true; // what the daemon tells now is no difference to what it told before
	m_log.BeginAnew();
	Tell({.daemon = true});
	preferences.LoadRemote();
	RequestUpdate();
	RequestStatistics();
}

void CMirror::ForgetAll()
{
	// Makes OnUpdate announce once more when the new daemon has told everything.
	m_hasToldAll = false;
	MirrorChanges changes;
	// With no answer between the beginning and the end, no object has been told again, so all of
	// them go and their ids land in the changes.
	ForEachList(changes, [](auto& list, MirrorChanges::Ids& ids) {
		list.BeginAnew();
		list.EndAnew(ids);
	});
	Tell(changes);
	searchlist.OnOtherDaemon();
	statistics.OnOtherDaemon();
}

void CMirror::Ask(const CECPacket& question, CCore::OnReply onReply, OnRefused onRefused)
{
	if (!onRefused) {
		onRefused = [this](const wxString& reason) { LogRefusedQuestion(reason); };
	}
	m_core.SendRequest(
	    question, [onReply = std::move(onReply), onRefused = std::move(onRefused)](const CECPacket& reply) {
		    if (reply.GetOpCode() == EC_OP_FAILED) {
			    onRefused(ReadReason(reply));
		    } else {
			    onReply(reply);
		    }
	    });
}

/// Without a connection the next question finds out what the last one wanted to know.
void CMirror::LogRefusedQuestion(const wxString& reason) const
{
	if (IsConnected()) {
		LogRefusal(reason);
	}
}

void CMirror::LogRefusedCommand(const CECPacket& command, const wxString& reason)
{
	// Once set, this stays until OnConnectionBack, even if later commands are refused over a
	// working connection.
	m_hasLostCommand = m_hasLostCommand || !IsConnected();
	LogRefusal(IsConnected() ? reason : reason + " (" + DescribeCommand(command, knownfiles) + ")");
}

void CMirror::Do(const CECPacket& command, OnRefused onRefused)
{
	if (!onRefused) {
		// The command is copied, as the refusal comes later, when the caller's packet may be gone.
		onRefused = [this, command](const wxString& reason) { LogRefusedCommand(command, reason); };
	}
	const auto seeWhatHasBecomeOfIt = [this](const CECPacket& /*reply*/) {
		RequestUpdate();
		RequestStatistics(); // networks, and what the daemon has logged
	};
	Ask(command, seeWhatHasBecomeOfIt, std::move(onRefused));
}

void CMirror::FetchFromURL(ECOpCode command, ECTagName name, wxString url)
{
	url.Trim().Trim(false); // it may have been pasted
	if (url.empty()) {      // the daemon would forget the address that it has, and fetch nothing
		AddLogLine(_("There is no address to fetch this from."), LOG_CRITICAL);
		return;
	}
	Do({command, {CECTag(name, url)}});
}

void CMirror::ResetLog()
{
	Do(CECPacket(EC_OP_RESET_LOG));
}

void CMirror::RequestUpdate()
{
	if (m_isUpdateDue) {
		return;
	}
	m_isUpdateDue = true;
	CECPacket question(EC_OP_GET_UPDATE, EC_DETAIL_INC_UPDATE);
	// OnUpdate takes an answer without this tag for a whole one, not a difference.
	question.AddTag(CECEmptyTag(EC_TAG_GONE));
	Ask(
	    question,
	    [this](const CECPacket& answer) {
		    // Cleared before OnUpdate, which may ask for the next portion; RequestUpdate would
		    // otherwise return at once.
		    m_isUpdateDue = false;
		    OnUpdate(answer);
	    },
	    [this](const wxString& reason) {
		    m_isUpdateDue = false;
		    m_wasUpdateRefused = true;
		    LogRefusedQuestion(reason);
	    });
}

void CMirror::OnUpdate(const CECPacket& answer)
{
	if (answer.GetOpCode() != EC_OP_SHARED_FILES) { // it names no objects: all that we have would be gone
		return;
	}
	MirrorChanges changes;
	const bool isWhole = answer.GetTagByName(EC_TAG_GONE) == nullptr;
	// The exchange comes first, so the flag is cleared even when the answer isn't whole. BeginAnew
	// must run before TakeObjects, so that the lists can tell which objects came again.
	if (std::exchange(m_wasUpdateRefused, false) && isWhole) {
		m_isToldAnew = true; // also what the daemon otherwise codes as a difference
		ForEachList(changes, [](auto& list, MirrorChanges::Ids& /*ids*/) { list.BeginAnew(); });
	}
	constexpr std::size_t PORTION = 100; // the daemon tells new objects in portions, which are always larger
	// With 40 new objects this is the last portion; with 100 or more another request follows.
	const bool isLast = TakeObjects(answer, changes) < PORTION;
	if (!isLast) {
		RequestUpdate();
	} else if (std::exchange(m_isToldAnew, false)) {
		// Waits for the last portion, since an earlier end would remove objects that are still to
		// be told. The flag lasts across portions: after 150, 120 and 30 new objects, only the
		// third answer gets here.
		ForEachList(changes, [](auto& list, MirrorChanges::Ids& ids) { list.EndAnew(ids); });
	}
	Tell(changes);
	if (isLast && !std::exchange(m_hasToldAll, true)) {
		Tell({}); // who has nothing to show by now may say so
	}
	searchlist.FollowFiles(changes.files);
}

std::size_t CMirror::TakeObjects(const CECPacket& answer, MirrorChanges& changes)
{
	// Files stand directly in the answer, so this takes all of it; the other kinds each come
	// inside a list tag of their own.
	std::size_t newCount = knownfiles.ProcessUpdate(answer, changes);
	for (const CECTag& list : answer.GetChildren()) {
		switch (list.GetTagName()) {
		case EC_TAG_CLIENT:
			newCount += clientlist.ProcessUpdate(list, changes);
			break;
		case EC_TAG_SERVER:
			newCount += serverlist.ProcessUpdate(list, changes);
			break;
		case EC_TAG_FRIEND:
			newCount += friendlist.ProcessUpdate(list, changes);
			break;
		default:
			break;
		}
	}
	return newCount;
}

void CMirror::RequestStatistics()
{
	if (!m_areStatisticsDue) {
		m_areStatisticsDue = true;
		AskForStatistics([this] { m_areStatisticsDue = false; });
	}
}

void CMirror::LookForAlarmBehind(const wxString& text, std::function<void(bool isThere)> onDone)
{
	// Asks even if a statistics request is already under way, and looks at the log only after the
	// last portion of lines is in.
	AskForStatistics([this, text, onDone = std::move(onDone)] { onDone(m_log.HasAlarmBehind(text)); });
}

void CMirror::AskForStatistics(const std::function<void()>& onDone)
{
	Ask(
	    CECPacket(EC_OP_GET_STATISTICS, EC_DETAIL_INC_UPDATE),
	    [this, onDone](const CECPacket& answer) {
		    // A full portion may have more lines behind it, so onDone waits until a shorter one
		    // comes.
		    if (OnStatistics(answer) >= CDaemonLog::PORTION) {
			    AskForStatistics(onDone);
		    } else {
			    onDone();
		    }
	    },
	    [this, onDone](const wxString& reason) {
		    LogRefusedQuestion(reason);
		    // Also needed after a refusal: without it m_areStatisticsDue would stay set, and
		    // RequestStatistics would never ask again.
		    onDone();
	    });
}

std::size_t CMirror::OnStatistics(const CECPacket& answer)
{
	if (answer.GetOpCode() != EC_OP_STATISTICS) {
		// Counts as a short portion, which ends the asking.
		return 0;
	}
	statistics.TakeValues(answer);
	MirrorChanges changes{.statistics = true};
	if (const CECTag* const state = answer.GetTagByName(EC_TAG_CONNSTATE)) {
		changes.connection = serverconnect.TakeState(*state);
	}
	const std::vector<CECTag>& lines = answer.GetTagByNameSafe(EC_TAG_STATS_LOG_LINES).GetChildren();
	changes.log = m_log.Take(lines);
	Tell(changes);
	preferences.CheckNumbers(answer);
	searchlist.CheckNumber(answer);
	return lines.size();
}

void CMirror::Poll(Page page)
{
	// Counted even when the queue is full, so that the intervals below keep to real time.
	++m_seconds;
	if (m_core.IsRequestQueueFull()) {
		return;
	}
	if (page != m_cycle.page) {
		m_cycle.page = page;
		m_cycle.step = 2; // what the user looks at now comes first
	}
	// Both times start at LONG_AGO, so the first call finds more than a million seconds passed.
	m_cycle.tree = {.passed = m_seconds - m_treeAsked, .wanted = CPreferences::statsInterval};
	m_cycle.history = {.passed = m_seconds - m_historyAsked, .wanted = CPreferences::StatGraphsInterval};
	m_cycle.awaitsDownloads = CUserEvents::IsGUICommandEnabled(CUserEvents::DownloadCompleted) ||
	                          CUserEvents::IsGUICommandEnabled(CUserEvents::ErrorOnCompletion);
	m_cycle.isSearching = searchlist.GetProgress().isRunning;
	const PollRequest request = m_cycle.GetDueRequest();
	m_cycle.step = (m_cycle.step + 1) % 3;
	switch (request) {
	case PollRequest::Nothing:
		break;
	case PollRequest::Statistics:
		RequestStatistics();
		break;
	case PollRequest::Update:
		RequestUpdate();
		break;
	case PollRequest::SearchResults:
		RequestResults();
		break;
	case PollRequest::StatisticsTree:
		// Noted when asking, not when the answer comes, so a slow daemon doesn't stretch the
		// interval.
		m_treeAsked = m_seconds;
		statistics.RequestTree();
		break;
	case PollRequest::History:
		m_historyAsked = m_seconds;
		statistics.RequestHistory(std::chrono::seconds(CPreferences::StatGraphsInterval));
		break;
	}
}
