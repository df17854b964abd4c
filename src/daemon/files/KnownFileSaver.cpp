#include "daemon/files/KnownFileSaver.h"

#include "daemon/files/KnownFile.h"
#include "data/MemFile.h"
#include "libs/common/Bytes.h"
#include "libs/common/DamagedFile.h"
#include "libs/common/ErrorText.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/platform/Clock.h"
#include "libs/platform/ReplaceFile.h"

using std::chrono::milliseconds;

namespace {

constexpr milliseconds STEP{10};
constexpr milliseconds STEP_PAUSE{20}; ///< between two steps

} // namespace

CKnownFileSaver::CKnownFileSaver(CPath path, std::function<Files()> collect, milliseconds pause)
    : m_path(std::move(path)), m_collect(std::move(collect)), m_pause(pause)
{
}

void CKnownFileSaver::Save()
{
	m_isWanted = true;
	if (!m_nextStep.IsRunning()) {
		m_nextStep.CallAfter(STEP_PAUSE);
	}
}

bool CKnownFileSaver::Finish()
{
	m_nextStep.Stop();
	m_writer.Stop();
	Begin();
	(void)Build(milliseconds::max());
	return Write(*std::exchange(m_content, nullptr));
}

void CKnownFileSaver::GoOn()
{
	if (m_writer.IsRunning()) {
		m_nextStep.CallAfter(STEP_PAUSE);
		return;
	}
	if (!m_content) {
		if (!m_isWanted && !m_hasFailed) {
			return;
		}
		const milliseconds now = platform::MonotonicNow();
		if (now < m_earliestStart) {
			m_nextStep.CallAfter(m_earliestStart - now);
			return;
		}
		m_earliestStart = now + m_pause;
		Begin();
	}
	if (Build(STEP)) {
		const std::error_code error = m_writer.Start(
		    [this, content = std::exchange(m_content, nullptr)](const std::stop_token&) { Write(*content); });
		m_isWanted |= static_cast<bool>(error);
	}
	m_nextStep.CallAfter(STEP_PAUSE);
}

void CKnownFileSaver::Begin()
{
	LOG_DEBUG(LogCategory::KnownFiles, CFormat("start saving %s") % m_path.GetFullName().GetPrintable());
	m_isWanted = false;
	m_files = m_collect();
	m_next = 0;
	m_content = std::make_shared<CMemFile>();
	m_content->WriteUInt8(FILE_HEADER);
	m_content->WriteUInt32(static_cast<uint32_t>(m_files.size()));
}

/// Writes records for so long; true when none is left.
bool CKnownFileSaver::Build(milliseconds limit)
{
	const milliseconds start = platform::MonotonicNow();
	while (m_next < m_files.size() && platform::MonotonicNow() - start < limit) {
		m_files[m_next++]->WriteToFile(*m_content);
	}
	return m_next == m_files.size();
}

bool CKnownFileSaver::Write(const CMemFile& content)
{
	const wxString name = m_path.GetFullName().GetPrintable();
	const bool isFirstFailure = !m_hasFailed.exchange(true);
	if (m_mustKeepOldFile && !KeepDamagedFile(m_path)) {
		return false;
	}
	m_mustKeepOldFile = false;
	const std::error_code error =
	    platform::ReplaceFile(m_path.GetNative(), AsCharacters(content.GetData()), platform::ACCESS_PRIVATE);
	if (error) {
		if (isFirstFailure) { // the next ones would say the same, every minute
			AddLogLine(
			    CFormat("Error while saving %s file: %s") % name % ErrorText(error), LOG_CRITICAL_CONSOLE);
		}
		return false;
	}
	m_hasFailed = false;
	LOG_DEBUG(LogCategory::KnownFiles, CFormat("finished saving %s") % name);
	return true;
}
