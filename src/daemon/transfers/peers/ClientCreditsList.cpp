/*
 * Keeps the credits of peers in a map by user hash and public key, and stores them in a file.
 * LoadList fills the map from the file or its backup without those who have expired, and GetCredit
 * finds or adds entries. Process drops worthless entries at intervals and has the rest written in
 * the background, while SaveList writes at once. A damaged file sets m_mustKeepOldFile, and Write
 * then puts it aside before replacing it. LoadKeyPair gets our own key, without which GetCredit
 * goes by the hash alone.
 */
#include "daemon/transfers/peers/ClientCreditsList.h"

#include <algorithm>
#include <array>
#include <ctime>
#include <utility>
#include <vector>

#include <cryptopp/cryptlib.h>
#include <wx/intl.h>

#include "daemon/transfers/Transfers.h"
#include "daemon/transfers/peers/RSAIdentity.h"
#include "data/MemFile.h"
#include "libs/common/Bytes.h"
#include "libs/common/DamagedFile.h"
#include "libs/common/ErrorText.h"
#include "libs/common/Exceptions.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/platform/File.h"
#include "libs/platform/ReplaceFile.h"
#include "prefs/Preferences.h"

namespace {

constexpr const char* FILE_NAME = "clients.met";
constexpr const char* KEY_FILE_NAME = "cryptkey.dat";
constexpr uint8_t FILE_VERSION = 0x12;
constexpr int64_t DAY = 24 * 60 * 60;    ///< in seconds, as all times here
constexpr int64_t LIFETIME = 150 * DAY;  ///< that an absent peer is remembered
constexpr int64_t LONG_PAUSE = 30 * DAY; ///< without any peer
constexpr std::chrono::minutes SAVE_INTERVAL{13};

// Must read the fields in the order of WriteCredits. The key always takes MAX_KEY_SIZE bytes in
// the file, and the byte before it tells how many of them count: for 76, all 80 are read and the
// last 4 cut off.
CreditData ReadCredits(CFileDataIO& in)
{
	CreditData data;
	data.userHash = in.ReadHash();
	data.uploaded = in.ReadUInt64();
	data.downloaded = in.ReadUInt64();
	data.lastSeen = in.ReadUInt32();
	data.flags = in.ReadUInt16();
	const std::size_t keySize = in.ReadUInt8();
	data.secureIdent = in.ReadBytes(CreditData::MAX_KEY_SIZE);
	if (keySize > data.secureIdent.size()) {
		throw CInvalidPacket("a public key is too long");
	}
	data.secureIdent.resize(keySize);
	return data;
}

void WriteCredits(CFileDataIO& out, const CreditData& data)
{
	static constexpr std::array<uint8_t, CreditData::MAX_KEY_SIZE> REST{};
	out.WriteHash(data.userHash);
	out.WriteUInt64(data.uploaded);
	out.WriteUInt64(data.downloaded);
	out.WriteUInt32(data.lastSeen);
	out.WriteUInt16(data.flags);
	out.WriteUInt8(static_cast<uint8_t>(data.secureIdent.size()));
	out.WriteBytes(data.secureIdent);
	// Fills the key up with zeros, so that all records have the same length.
	out.WriteBytes(std::span(REST).subspan(data.secureIdent.size()));
}

/// Drops whom nobody has seen for long, judged by who was seen last: the clock may be wrong today, or have
/// been wrong then. Time in which there was nobody at all doesn't count. Returns how many had to go.
std::size_t DropExpired(std::vector<CreditData>& records)
{
	// Without records there is no last one to judge by, and max_element would return the end.
	if (records.empty()) {
		return 0;
	}
	const int64_t now = std::time(nullptr);
	// If the last peer was seen 200 days ago, the limit is 350 days ago, and one seen 300 days ago
	// stays. If a stamp lies in the future, min takes today instead; otherwise that one stamp
	// could make everybody else expire.
	const int64_t last = std::ranges::max_element(records, {}, &CreditData::lastSeen)->lastSeen;
	const std::size_t expired = std::erase_if(records,
	    [oldest = std::min(now, last) - LIFETIME](const CreditData& data) { return data.lastSeen < oldest; });
	// Moves all stamps by the same time, so their distances stay. In the example the last peer is
	// now seen today and the other 100 days ago. Without this, the first new stamp would make the
	// pause count against all the others.
	if (now - last > LONG_PAUSE) {
		for (CreditData& data : records) {
			data.lastSeen += static_cast<uint32_t>(now - last);
		}
	}
	return expired;
}

struct CreditFile {
	std::vector<CreditData> records; ///< of a damaged file those before the damage
	bool isWhole = false;
};

// Returns what could be read, even from a damaged file: a record that breaks off throws before it
// is added, and those before it stay. Only a file with as many records as it announces is whole.
// One of another version gives no records and isn't whole.
CreditFile ReadCreditFile(const CPath& path)
{
	CreditFile file;
	std::string content;
	if (const std::error_code error = platform::ReadWholeFile(path.GetNative(), content)) {
		AddLogLine(
		    LogCategory::Credits, _("Failed to load creditfile") + (": " + ErrorText(error)), LOG_CRITICAL);
		return file;
	}
	try {
		CMemFile in(AsBytes(content));
		if (in.ReadUInt8() != FILE_VERSION) {
			AddLogLine(LogCategory::Credits, _("Creditfile is outdated and will be replaced"), LOG_CRITICAL);
			return file;
		}
		for (uint32_t left = in.ReadUInt32(); left > 0; --left) {
			file.records.push_back(ReadCredits(in));
		}
		file.isWhole = true;
	} catch (const CVarkException& e) {
		AddLogLine(LogCategory::Credits,
		    _("WARNING: Corruptions found while reading Creditfile!") + (" " + e.what()), LOG_CRITICAL);
	}
	return file;
}

/// Anybody can get a little from us, or give us some bytes, under any number of names. Nobody is better or
/// worse off for it.
bool IsWorthKeeping(const CClientCredits& credits)
{
	constexpr uint64_t LITTLE = 1'000'000; ///< bytes
	constexpr uint64_t LITTLE_GIFT = 100'000;
	// One of the two is enough: who gave us 100,000 bytes is kept even if he got nothing.
	return credits.GetUploadedTotal() >= LITTLE || credits.GetDownloadedTotal() >= LITTLE_GIFT;
}

} // namespace

CClientCreditsList::CClientCreditsList(CTransfers& transfers)
    : m_transfers(transfers), m_path(transfers.configDir + FILE_NAME), m_lastSaved(transfers.Now())
{
}

CClientCreditsList::~CClientCreditsList() = default;

// Finds the credits of a peer or makes new ones, and marks him as seen. When proofs can be
// examined, hash and key must both match, so somebody who names a known hash with another key
// starts with an empty account.
std::shared_ptr<CClientCredits> CClientCreditsList::GetCredit(
    const CMD4Hash& userHash, const std::vector<uint8_t>& key)
{
	// An empty key sorts before all others, so this finds the first entry with the hash, whatever
	// its key.
	const auto known = m_clients.lower_bound({userHash, {}});
	const bool isHashKnown = known != m_clients.end() && known->first.first == userHash;
	// when we can't examine proofs, whoever names the hash is its owner
	std::shared_ptr<CClientCredits>& credits =
	    isHashKnown && !CryptoAvailable() ? known->second : m_clients[{userHash, key}];
	// A new place in the map holds a null pointer. Since credits is a reference, the assignment
	// below fills the map itself.
	if (credits == nullptr) {
		CreditData data;
		data.userHash = userHash;
		data.secureIdent = key;
		credits = std::make_shared<CClientCredits>(std::move(data));
	}
	credits->StampLastSeen();
	return credits;
}

// A use count of 1 means that only the map holds the credits. Those in use elsewhere must stay
// however small they are, or the next GetCredit would make a second object for the same peer.
void CClientCreditsList::Process(std::chrono::milliseconds now)
{
	if (now - m_lastSaved <= SAVE_INTERVAL || m_writer.IsRunning()) {
		return;
	}
	// Set before the attempt, so after a failure the next one comes only when the interval has
	// passed again.
	m_lastSaved = now;
	// whoever has only said hello isn't worth his memory
	std::erase_if(m_clients,
	    [](const auto& entry) { return entry.second.use_count() == 1 && !IsWorthKeeping(*entry.second); });
	// The content is built here and not in the task, which therefore never looks at m_clients
	// while it may change. A file that already has this content isn't written again.
	const auto write = [this, content = Build()](const std::stop_token&) {
		if (!platform::HasContent(m_path.GetNative(), AsCharacters(content->GetData()))) {
			Write(*content);
		}
	};
	if (m_writer.Start(write)) {
		AddLogLine(LogCategory::Credits, "Failed to create creditfile", LOG_CRITICAL);
	}
}

void CClientCreditsList::SaveList()
{
	// The background task writes the same file and uses m_mustKeepOldFile too, so it has to end
	// first.
	m_writer.Stop();
	Write(*Build());
}

std::shared_ptr<const CMemFile> CClientCreditsList::Build() const
{
	uint32_t count = 0;
	const auto content = std::make_shared<CMemFile>();
	CMemFile& out = *content;
	out.WriteUInt8(FILE_VERSION);
	// Holds the place of the count, which is known only after the loop, since not every entry is
	// written. It lies behind the one byte of the version.
	out.WriteUInt32(0);
	for (const auto& [owner, credits] : m_clients) {
		if (IsWorthKeeping(*credits)) {
			WriteCredits(out, credits->GetData());
			++count;
		}
	}
	out.Seek(sizeof(FILE_VERSION));
	out.WriteUInt32(count);
	return content;
}

void CClientCreditsList::Write(const CMemFile& content)
{
	// When the damaged file can't be put aside, nothing is written and the flag stays, so the next
	// save tries again.
	if (m_mustKeepOldFile && !KeepDamagedFile(m_path)) {
		return;
	}
	m_mustKeepOldFile = false;
	if (const std::error_code error =
	        platform::ReplaceFile(m_path.GetNative(), AsCharacters(content.GetData()))) {
		AddLogLine(
		    LogCategory::Credits, "IO failure while saving clients.met: " + ErrorText(error), LOG_CRITICAL);
		return;
	}
	LOG_DEBUG(LogCategory::Credits, "Saved Credit list");
}

// Takes the file if it is whole, and otherwise whichever of file and backup gives more. A whole
// file also becomes the new backup, but not when the old backup is larger: a file that has lost
// records mustn't replace it.
void CClientCreditsList::LoadList()
{
	const CPath backup = m_path.AppendExt("bak");
	if (!m_path.FileExists() && !backup.FileExists()) {
		return;
	}
	CreditFile file = ReadCreditFile(m_path);
	if (!file.isWhole) {
		m_mustKeepOldFile = true;
		CreditFile copy = ReadCreditFile(backup);
		// If the file breaks off after 40 records and the backup after 60, the backup wins. A
		// whole one wins in any case.
		if (copy.isWhole || copy.records.size() > file.records.size()) {
			file = std::move(copy);
		}
	} else if (backup.GetFileSize() <= m_path.GetFileSize() && !CPath::BackupFile(m_path, ".bak")) {
		AddLogLine(LogCategory::Credits,
		    CFormat(_("Could not create backup file '%s'")) % m_path.GetPrintable(), LOG_CRITICAL);
	}
	Take(std::move(file.records));
}

void CClientCreditsList::Take(std::vector<CreditData> records)
{
	const auto expired = static_cast<unsigned>(DropExpired(records));
	m_clients.clear();
	for (CreditData& data : records) {
		// Copies hash and key before the record is moved away in the next step. Of two records
		// with the same owner the later one stays.
		const Owner owner(data.userHash, data.secureIdent);
		m_clients[owner] = std::make_shared<CClientCredits>(std::move(data));
	}
	const auto known = static_cast<unsigned>(m_clients.size());
	wxString text = CFormat(wxPLURAL("Creditfile loaded, %u client is known",
	                    "Creditfile loaded, %u clients are known", known)) %
	                known;
	if (expired != 0) {
		text += CFormat(wxPLURAL(
		            " - Credits expired for %u client!", " - Credits expired for %u clients!", expired)) %
		        expired;
	}
	LOG_DEBUG(LogCategory::Credits, text);
}

bool CClientCreditsList::CryptoAvailable() const
{
	return CPreferences::ECUseSecIdent && m_identity != nullptr;
}

void CClientCreditsList::LoadKeyPair()
try {
	if (!CPreferences::ECUseSecIdent || m_identity != nullptr) {
		return;
	}
	const CPath file(m_transfers.configDir + KEY_FILE_NAME);
	std::string stored;
	const std::error_code unreadable = platform::ReadWholeFile(file.GetNative(), stored);
	// Only a missing file may lead to a new key. One that exists but can't be read may still hold
	// our identity, and must not be replaced.
	if (unreadable && unreadable != std::errc::no_such_file_or_directory) {
		AddLogLine(
		    LogCategory::Credits, _("Cannot access 'cryptkey.dat', please check permissions."), LOG_CRITICAL);
		return;
	}
	if (stored.empty()) {
		AddLogLine(unreadable ? _("No 'cryptkey.dat' file found, creating.")
		                      : _("'cryptkey.dat' is empty, recreating keypair."));
		stored = RSAIdentity::Create();
		// The key is used only once it is on the disk.
		if (const std::error_code error = platform::ReplaceFile(file.GetNative(), stored)) {
			AddLogLine(LogCategory::Credits, _("Failed to create new RSA keypair: ") + ErrorText(error),
			    LOG_CRITICAL);
			return; // others would take us for a new peer after each start
		}
		LOG_DEBUG(LogCategory::Credits, "Created new RSA keypair");
	}
	// A stored key that can't be parsed throws here. m_identity then stays empty, CryptoAvailable
	// is false, and the file is left as it is.
	m_identity = std::make_unique<RSAIdentity>(stored);
} catch (const CryptoPP::Exception& e) {
	AddLogLine(LogCategory::Credits,
	    _("Error while initializing encryption keys: ") + wxString::FromUTF8(e.what()) + ". " +
	        CFormat(_("Without the file '%s' a new key is made at the next start; peers then take you for "
	                  "somebody new.")) %
	            (m_transfers.configDir + KEY_FILE_NAME),
	    LOG_CRITICAL);
}
