#include "gui/mirror/DownQueueRem.h"

#include "gui/mirror/Mirror.h"

namespace {

/// What it is about, and below that its new value.
CECPacket MakeCommand(ECOpCode opcode, CECTag subject, ECTagName name, unsigned value)
{
	subject.AddTag(CECTag(name, value));
	return {opcode, {std::move(subject)}};
}

CECPacket ChangeFile(ECOpCode opcode, const MirroredFile& file, ECTagName name, unsigned value)
{
	return MakeCommand(opcode, CECTag(EC_TAG_PARTFILE, file.hash), name, value);
}

CECPacket MakeLink(const wxString& link, unsigned category)
{
	return MakeCommand(EC_OP_ADD_LINK, CECTag(EC_TAG_STRING, link), EC_TAG_PARTFILE_CAT, category);
}

} // namespace

void CDownQueueRem::AddLink(const wxString& link, unsigned category, OnRefused onRefused)
{
	if (!onRefused) {
		m_mirror.Do(MakeLink(link, category));
		return;
	}
	const auto onRefusal = [this, link, onRefused = std::move(onRefused)](const wxString& reason) {
		// the daemon has one text for all reasons, and writes the true one into its log, behind the link
		m_mirror.FindAlarmBehind(link, [reason, onRefused](const wxString& alarm) {
			onRefused(alarm.empty() ? reason : reason + "\n" + alarm);
		});
	};
	m_mirror.Do(MakeLink(link, category), onRefusal);
}

void CDownQueueRem::AddSearchResult(uint32_t search, const CSearchFile& result, unsigned category)
{
	if (search !=
	    m_mirror.searchlist.GetCurrentSearch()) { // the daemon may have forgotten it, and not say so
		AddLink(CreateED2kLink(result.GetLinked()), category);
		return;
	}
	m_mirror.Do(ChangeFile(EC_OP_DOWNLOAD_SEARCH_RESULT, result, EC_TAG_PARTFILE_CAT, category));
}

void CDownQueueRem::SendFileCommand(const CPartFile& file, ECOpCode command)
{
	m_mirror.Do({command, {CECTag(EC_TAG_PARTFILE, file.hash)}});
}

void CDownQueueRem::SetFilePrio(const CPartFile& file, FilePriority priority)
{
	m_mirror.Do(ChangeFile(EC_OP_PARTFILE_SET_PRIO, file, EC_TAG_PARTFILE_PRIO, priority));
}

void CDownQueueRem::SetAutoFilePrio(const CPartFile& file, bool isAutomatic)
{
	SetFilePrio(file, isAutomatic ? PRIORITY_AUTO : file.downPriority);
}

void CDownQueueRem::SetCatForFile(const CPartFile& file, unsigned category)
{
	m_mirror.Do(ChangeFile(EC_OP_PARTFILE_SET_CAT, file, EC_TAG_PARTFILE_CAT, category));
}

void CDownQueueRem::ClearCompletedDownloads(const std::vector<uint64_t>& files)
{
	CECPacket packet(EC_OP_CLEAR_COMPLETED);
	for (const uint64_t file : files) {
		packet.AddTag(CECTag(EC_TAG_ECID, file));
	}
	m_mirror.Do(packet);
}

void CDownQueueRem::SwapToAnotherFile(const CUpDownClient& source, const CPartFile& file)
{
	m_mirror.Do(
	    {EC_OP_SWAP_CLIENT_TO_FILE, {CECTag(EC_TAG_CLIENT, source.id), CECTag(EC_TAG_PARTFILE, file.hash)}});
}
