#include "gui/mirror/DownQueueRem.h"

#include "gui/mirror/Mirror.h"

namespace {

constexpr std::size_t LOGGED = 200; ///< so much of a link stands in the daemon's log in any case

/// What it is about, and below that its new value.
CECPacket MakeCommand(ECOpCode opcode, CECTag subject, CECTag value)
{
	subject.AddTag(std::move(value));
	return {opcode, {std::move(subject)}};
}

CECPacket ChangeFile(ECOpCode opcode, const MirroredFile& file, CECTag value)
{
	return MakeCommand(opcode, CECTag(EC_TAG_PARTFILE, file.hash), std::move(value));
}

/// With its title, as another one may have this number by now.
CECTag NameCategory(unsigned category, const CPreferences& preferences)
{
	CECTag tag(EC_TAG_PARTFILE_CAT, category);
	if (category != 0 && category < preferences.GetCatCount()) {
		tag.AddTag(CECTag(EC_TAG_CATEGORY_KNOWN_TITLE, preferences.GetCategory(category).title));
	}
	return tag;
}

} // namespace

/// The daemon refuses with one text for all reasons, and writes the true one into its log, behind the link.
/// The window shows that log, too.
void CDownQueueRem::AddLink(const wxString& link, unsigned category)
{
	const CECPacket command = MakeCommand(
	    EC_OP_ADD_LINK, CECTag(EC_TAG_STRING, link), NameCategory(category, m_mirror.preferences));
	m_mirror.Do(command, [this, command, link](const wxString& reason) {
		if (!m_mirror.IsConnected()) {
			m_mirror.LogRefusedCommand(command, reason);
			return;
		}
		// in quotes, as the reason may name it, too
		m_mirror.LookForAlarmBehind("'" + link.Left(LOGGED), [this, command, reason](bool isThere) {
			if (!isThere) {
				m_mirror.LogRefusedCommand(command, reason);
			}
		});
	});
}

void CDownQueueRem::AddSearchResult(uint32_t search, const CSearchFile& result, unsigned category)
{
	// The daemon may have forgotten an older search, and not say so. It finds results by their hash and size,
	// so that only a link tells it which of several names the user has picked.
	if (search != m_mirror.searchlist.GetCurrentSearch() || result.parent != 0) {
		AddLink(CreateED2kLink(result.GetLinked()), category);
		return;
	}
	CECTag subject(EC_TAG_PARTFILE, result.hash);
	subject.AddTag(NameCategory(category, m_mirror.preferences)); // the daemon reads the first tag
	subject.AddTag(CECTag(EC_TAG_PARTFILE_SIZE_FULL, result.size));
	m_mirror.Do({EC_OP_DOWNLOAD_SEARCH_RESULT, {std::move(subject)}});
}

void CDownQueueRem::SendFileCommand(const CPartFile& file, ECOpCode command)
{
	m_mirror.Do({command, {CECTag(EC_TAG_PARTFILE, file.hash)}});
}

void CDownQueueRem::SendFileCommand(
    const CPartFile& file, ECOpCode command, unsigned category, const wxString& title)
{
	CECTag where(EC_TAG_CATEGORY, category);
	where.AddTag(CECTag(EC_TAG_CATEGORY_KNOWN_TITLE, title));
	m_mirror.Do(ChangeFile(command, file, std::move(where)));
}

void CDownQueueRem::SetFilePrio(const CPartFile& file, FilePriority priority)
{
	m_mirror.Do(ChangeFile(EC_OP_PARTFILE_SET_PRIO, file, CECTag(EC_TAG_PARTFILE_PRIO, unsigned{priority})));
}

void CDownQueueRem::SetCatForFile(const CPartFile& file, unsigned category)
{
	m_mirror.Do(ChangeFile(EC_OP_PARTFILE_SET_CAT, file, NameCategory(category, m_mirror.preferences)));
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
