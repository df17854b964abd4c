// The two files of the server list.

#include <algorithm>
#include <utility>

#include <wx/intl.h>

#include "daemon/servers/Server.h"
#include "daemon/servers/ServerList.h"
#include "daemon/servers/StaticServer.h"
#include "data/MemFile.h"
#include "libs/common/Bytes.h"
#include "libs/common/DamagedFile.h"
#include "libs/common/ErrorText.h"
#include "libs/common/Exceptions.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/TextFile.h"
#include "libs/common/Unpack.h"
#include "libs/platform/ReplaceFile.h"

namespace {

constexpr uint8_t FILE_HEADER = 0xE0;
constexpr uint8_t OLD_FILE_HEADER = 0x0E;                 ///< the same records
// 4 * 1024 * 1024 = 4,194,304 bytes.
constexpr uint64_t MAX_UNPACKED_LIST = uint64_t{4} << 20; ///< as large as one that comes unpacked

} // namespace

// Used for our own file, its backup and downloaded lists alike. The servers go into the list as
// they are read, so a false result doesn't mean that nothing was added.
bool CServerList::LoadServerMet(const CPath& path)
{
	const wxString name = path.GetPrintable();
	AddLogLine(CFormat(_("Loading server.met file: %s")) % name);
	if (!path.FileExists()) {
		AddLogLine(_("Server.met file not found!"));
		return false;
	}
	// Before the file is read, since the content below is to be the list and not the archive
	// around it. The kind is judged only after reading, so that a file that can't be opened is
	// reported as that and not as an unknown format.
	const FileKind kind = UnpackArchive(path, {"server.met"}, MAX_UNPACKED_LIST).kind;
	std::string content;
	if (const std::error_code error = platform::ReadWholeFile(path.GetNative(), content)) {
		AddLogLine(
		    CFormat(_("Failed to open server.met!") + " %s (%s)") % name % ErrorText(error), LOG_CRITICAL);
		return false;
	}
	if (kind != FileKindMet) {
		AddLogLine(CFormat(_("Failed to load server.met file '%s', unknown format encountered.")) % name,
		    LOG_CRITICAL);
		return false;
	}
	CMemFile file(AsBytes(content));
	// The backup counts as ours too: Init falls back on it, and the user's priorities must survive
	// that.
	const bool isOwn = path == m_serverMet || path == m_serverMet.AppendExt("bak");
	return ReadRecords(file, isOwn);
}

/// @param isOwn else its priorities and failures are those of whoever has made the list
bool CServerList::ReadRecords(CMemFile& file, bool isOwn)
try {
	const uint8_t header = file.ReadUInt8();
	if (header != FILE_HEADER && header != OLD_FILE_HEADER) {
		AddLogLine(
		    CFormat(_("Server.met file corrupt, found invalid versiontag: 0x%x, size %i")) % header % 1,
		    LOG_CRITICAL);
		return false;
	}
	const std::size_t knownServers = m_list.size();
	const uint32_t count = file.ReadUInt32();
	// The count comes from the file and nothing is reserved for it. When it is too high, reading
	// past the end throws, and the servers merged until then stay.
	for (uint32_t i = 0; i < count; ++i) {
		std::unique_ptr<CServer> server = CServer::ReadFrom(file);
		if (!isOwn) {
			server->preference = CServer::PREFERENCE_NORMAL;
			server->failedCount = 0;
		}
		MergeServer(std::move(server));
	}
	const auto added = static_cast<unsigned>(m_list.size() - knownServers);
	// Into an empty list the count of the file is told, otherwise only what was new: a file of 5
	// servers with 2 known ones gives "5 servers found" at the start, but "3 servers added" later.
	AddLogLine(knownServers == 0 ? CFormat(wxPLURAL("%i server in server.met found",
	                                   "%i servers in server.met found", count)) %
	                                   count
	                             : CFormat(wxPLURAL("%d server added", "%d servers added", added)) % added,
	    {.critical = added > 0 && knownServers > 0});
	return file.GetAvailable() == 0; // a damaged count hides the records behind it
} catch (const CInvalidPacket& error) {
	AddLogLine(CFormat(_("Error: the file 'server.met' is corrupted: %s")) % error.what(), LOG_CRITICAL);
	return false;
} catch (const CSafeIOException& error) {
	AddLogLine(CFormat(_("IO error while reading 'server.met': %s")) % error.what(), LOG_CRITICAL);
	return false;
}

void CServerList::MergeServer(std::unique_ptr<CServer> server)
{
	// The move only offers the server: AddServer takes a reference, and the pointer is emptied
	// only when the server is accepted.
	if (AddServer(std::move(server))) {
		return;
	}
	// It was refused, and is still ours. What the user or the server itself has said of it counts more.
	if (CServer* const known = GetServerByDest(server->GetDest())) {
		if (known->HasStandInName()) {
			known->SetListName(server->GetListName());
		}
		if (known->GetDescription().empty()) {
			known->SetDescription(server->GetDescription());
		}
	}
}

void CServerList::SaveChanges()
{
	if (m_hasChanged) {
		SaveServerMet();
	}
}

bool CServerList::SaveServerMet()
{
	m_hasChanged = false; // also when it fails: the next change or the end of the program tries again
	CMemFile file;
	file.WriteUInt8(FILE_HEADER);
	file.WriteUInt32(static_cast<uint32_t>(m_list.size()));
	for (const auto& server : m_list) {
		server->WriteTo(file);
	}
	// The content is complete before the saver gets it, and the function owns its copy. Later
	// changes to the list can't mix with what is being written.
	return m_saver.Save(
	    [this, content = std::string(AsCharacters(file.GetData()))] { return WriteServerMet(content); });
}

// First secures the old file, then replaces it. If the first step fails the old file is left
// alone, and false is returned.
bool CServerList::WriteServerMet(const std::string& content)
{
	// The backup may be the only good copy of a damaged file.
	const bool isOldFileSafe = m_mustKeepOldFile
	                               ? KeepDamagedFile(m_serverMet)
	                               : !m_serverMet.FileExists() || CPath::BackupFile(m_serverMet, ".bak");
	if (!isOldFileSafe) {
		AddLogLine(_("Failed to save server.met!"));
		return false;
	}
	// Cleared only once the damaged file has been kept. If that fails, the next save tries it
	// again instead of overwriting the backup.
	m_mustKeepOldFile = false;
	if (const std::error_code error = platform::ReplaceFile(m_serverMet.GetNative(), content)) {
		AddLogLine("IO failure while writing 'server.met': " + ErrorText(error), LOG_CRITICAL);
		return false;
	}
	return true;
}

void CServerList::LoadStaticServers()
{
	CTextFile file;
	if (!m_staticServers.FileExists() || !file.Open(m_staticServers, CTextFile::read)) {
		return;
	}
	for (const wxString& line : file.ReadLines()) {
		const std::optional<StaticServer> entry = ReadStaticServer(line);
		if (!entry) {
			continue;
		}
		auto added = std::make_unique<CServer>(entry->destination);
		// Set before AddServer, which lets static servers in even when the list is full.
		added->isStatic = true;
		AddServer(std::move(added)); // refused when "server.met" has it
		// Looked up again, as it may be the new server or the one from "server.met"; the entry's
		// name and priority apply to either. Null when the filter has refused it.
		if (CServer* const server = GetServerByDest(entry->destination)) {
			server->SetListName(entry->name);
			server->preference = entry->preference;
			server->isStatic = true;
		}
	}
}

// Writes the file anew from the list, one line per static server with address, priority and name.
// Whoever is no longer static or no longer in the list vanishes from it.
void CServerList::SaveStaticServers() const
{
	std::vector<wxString> lines;
	for (const auto& server : m_list) {
		if (server->isStatic) {
			lines.push_back(
			    CFormat("%s,%u,%s") % server->GetAddress() % server->preference % server->GetListName());
		}
	}
	CTextFile file;
	if (!file.Open(m_staticServers, CTextFile::write) || !file.WriteLines(lines)) {
		AddLogLine(CFormat(_("Failed to open '%s'")) % m_staticServers.GetPrintable());
	}
}
