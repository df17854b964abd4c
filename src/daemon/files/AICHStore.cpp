#include "daemon/files/AICHStore.h"

#include <algorithm>
#include <array>

#include <wx/intl.h>

#include "daemon/files/AICHHashTree.h"
#include "data/MemFile.h"
#include "data/PartSize.h"
#include "data/SHA.h"
#include "libs/common/ByteOrder.h"
#include "libs/common/Exceptions.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"

namespace {

constexpr uint8_t VERSION = 0x02;
constexpr uint64_t HASHSIZE = CAICHHash::HASHSIZE;

/// What stands before the block hashes of a record. The number of hashes took 8 bytes in the old file.
template <typename Count>
struct RecordHead {
	static constexpr uint64_t SIZE = HASHSIZE + sizeof(Count);

	explicit RecordHead(CFile& file)
	{
		std::array<uint8_t, SIZE> bytes{};
		file.Read(bytes.data(), bytes.size());
		masterHash = CAICHHash(bytes.data());
		count = LoadLittleEndian<Count>(bytes.data() + HASHSIZE);
	}

	CAICHHash masterHash;
	Count count;
};
using Head = RecordHead<uint32_t>;
using OldHead = RecordHead<uint64_t>;

void LogFailure(LogCategory category, const wxString& text)
{
	AddLogLine(category, text, LOG_CRITICAL);
}

/// The next record of the old file as the new one has it; nothing when it can't be read whole.
std::vector<uint8_t> ReadOldRecord(CFile& from)
try {
	const OldHead head(from);
	if (head.count == 0 || head.count > from.GetAvailable() / HASHSIZE) { // no file is without a hash: a hole
		return {};
	}
	CMemFile record;
	head.masterHash.Write(record);
	record.WriteUInt32(static_cast<uint32_t>(head.count));
	record.WriteBytes(from.ReadBytes(head.count * HASHSIZE));
	return {record.GetData().begin(), record.GetData().end()};
} catch (const CSafeIOException&) {
	return {};
}

/// False when a record can't be read: those behind it are left out.
bool CopyOldRecords(CFile& from, CFile& to)
{
	while (from.GetAvailable() > 0) {
		const std::vector<uint8_t> record = ReadOldRecord(from);
		if (record.empty()) {
			return false;
		}
		to.WriteBytes(record);
	}
	return true;
}

bool HasRecordAt(CFile& file, uint64_t position, std::span<const uint8_t> record)
try {
	file.Seek(static_cast<int64_t>(position));
	return std::ranges::equal(file.ReadBytes(record.size()), record);
} catch (const CSafeIOException&) {
	return false;
}

/// The block hashes of a file; nothing when the record has another number of them.
std::vector<uint8_t> ReadRecord(CFile& file, uint64_t position, uint64_t blocks)
{
	file.Seek(static_cast<int64_t>(position));
	const Head head(file);
	return head.count == blocks ? file.ReadBytes(blocks * HASHSIZE) : std::vector<uint8_t>();
}

/// Fills the tree below the root. Tells what is wrong with the hashes, "" when nothing is.
wxString FillTree(CAICHHashTree& root, const std::vector<uint8_t>& hashes)
{
	if (hashes.empty()) {
		return "Available Hashs and expected hashcount differ!";
	}
	const CAICHHash masterHash = root.GetHash();
	CMemFile in(std::span<const uint8_t>{hashes});
	root.LoadLowestLevelHashs(in);
	CSHA algorithm;
	root.ReCalculateHash(algorithm, false);
	return root.GetHash() == masterHash
	           ? ""
	           : "Calculated Masterhash differs from given Masterhash - hashset corrupt!";
}

} // namespace

std::size_t CAICHStore::FirstBytes::operator()(const CAICHHash& hash) const
{
	return LoadLittleEndian<std::size_t>(hash.GetRawHash());
}

CAICHStore::CAICHStore(const wxString& configDir)
    : m_path(configDir + "known2_64.met"), m_oldPath(configDir + "known2.met")
{
}

bool CAICHStore::Open()
{
	const std::scoped_lock lock(m_mutex);
	return OpenLocked();
}

bool CAICHStore::OpenLocked()
{
	if (m_file.IsOpened()) {
		return true;
	}
	if (!m_path.FileExists() && m_oldPath.FileExists() && !ConvertKnown2ToKnown64()) {
		return false;
	}
	if ((!m_path.FileExists() && !m_file.Create(m_path, false, CFile::ACCESS_PRIVATE)) ||
	    !m_file.Open(m_path, CFile::ModeReadWrite, CFile::ACCESS_PRIVATE)) {
		LogFailure(LogCategory::AichHasher, "Error, failed to open 'known2_64.met' file!");
		return false;
	}
	try {
		ReadIndex();
	} catch (const CSafeIOException& e) {
		LogFailure(LogCategory::AichHasher, "IO failure while reading hashlist (Aborting): " + e.what());
		(void)m_file.Close();
		return false;
	}
	LOG_DEBUG(LogCategory::AichHasher, "Masterhashes of known files have been loaded.");
	return true;
}

void CAICHStore::ReadIndex()
{
	m_positions.clear();
	const uint64_t length = m_file.GetLength();
	uint64_t good = 0;
	if (length > 0 && m_file.ReadUInt8() == VERSION) {
		good = 1;
		while (length - good >= Head::SIZE) {
			const Head head(m_file);
			const uint64_t end = good + Head::SIZE + head.count * HASHSIZE;
			if (head.count == 0 || end > length) { // no file is without a hash: the rest may be a hole
				break;
			}
			m_positions.insert_or_assign(head.masterHash, std::exchange(good, end));
			m_file.Seek(static_cast<int64_t>(end));
		}
	}
	if (good < length) {
		CutDamagedEnd(good);
	}
	if (good == 0) {
		m_file.Seek(0);
		m_file.WriteUInt8(VERSION);
	}
}

void CAICHStore::CutDamagedEnd(uint64_t length)
{
	LogFailure(LogCategory::AichHasher, "Hashlist corrupted, truncating file.");
	// The damage may be one wrong count with thousands of good records behind it.
	if (!CPath::BackupFile(m_path, ".damaged") || !m_file.SetLength(length)) {
		throw CIOFailureException("The damaged file could not be kept and cut.");
	}
}

/// False when the new file can't be written now. It must not come into being without the old records.
bool CAICHStore::ConvertKnown2ToKnown64()
{
	CFile from;
	if (!from.Open(m_oldPath)) {
		LogFailure(LogCategory::AichHasher, "Failed to open 'known2.met' file.");
		return true;
	}
	CFile to; // takes its name only when it is whole, so a conversion that broke off is done again
	if (!to.Open(m_path, CFile::ModeSafeWrite, CFile::ACCESS_PRIVATE)) {
		LogFailure(LogCategory::AichHasher, "Failed to create 'known2_64.met' file.");
		return false;
	}
	AddLogLine(
	    CFormat(_("Converting old AICH hashsets in '%s' to 64b in '%s'.")) % "known2.met" % "known2_64.met");
	try {
		to.WriteUInt8(VERSION);
		if (!CopyOldRecords(from, to)) {
			LogFailure(LogCategory::AichHasher, "Error reading old 'known2.met' file.");
		}
		return to.Close();
	} catch (const CSafeIOException& e) {
		LogFailure(LogCategory::AichHasher, "IO error while converting 'known2.met' file: " + e.what());
		return false;
	}
}

bool CAICHStore::Contains(const CAICHHash& masterHash)
{
	const std::scoped_lock lock(m_mutex);
	return OpenLocked() && m_positions.contains(masterHash);
}

bool CAICHStore::Save(const CAICHHashTree& root)
{
	const auto blocks = static_cast<uint32_t>(CountBlocks(root.GetDataSize()));
	const uint64_t size = Head::SIZE + blocks * HASHSIZE;
	CMemFile record(static_cast<uint32_t>(size));
	root.GetHash().Write(record);
	record.WriteUInt32(blocks);
	if (!root.IsHashValid() || !root.WriteLowestLevelHashs(record, 0, true, false)) {
		LogFailure(LogCategory::SHAHashSet, "Failed to save HashSet: WriteLowestLevelHashs() failed!");
		return false;
	}
	wxCHECK_MSG(record.GetLength() == size, false, "The tree has another number of blocks than its file.");

	const std::scoped_lock lock(m_mutex);
	if (!OpenLocked()) {
		LogFailure(LogCategory::SHAHashSet, "Failed to save HashSet: opening met file failed!");
		return false;
	}
	const auto known = m_positions.find(root.GetHash());
	if (known != m_positions.end() && HasRecordAt(m_file, known->second, record.GetData())) {
		return true;
	}
	if (!Append(record.GetData())) {
		return false;
	}
	m_positions.insert_or_assign(root.GetHash(), m_file.GetLength() - size);
	LOG_DEBUG(LogCategory::SHAHashSet,
	    CFormat("Successfully saved PeldaAC Hashset, %u Hashs + 1 Masterhash written") % blocks);
	return true;
}

bool CAICHStore::Append(std::span<const uint8_t> record)
{
	const uint64_t end = m_file.GetLength();
	try {
		m_file.Seek(static_cast<int64_t>(end));
		m_file.WriteBytes(record);
		return true;
	} catch (const CSafeIOException& e) {
		LogFailure(LogCategory::SHAHashSet, "IO error while saving AICH HashSet: " + e.what());
		if (!m_file.SetLength(end)) { // half a record would hide all later ones
			(void)m_file.Close();     // the next one to come repairs the file
		}
		return false;
	}
}

CAICHStore::LoadResult CAICHStore::Load(CAICHHashTree& root)
{
	const CAICHHash masterHash = root.GetHash();
	uint64_t position = 0;
	std::vector<uint8_t> hashes;
	try {
		const std::scoped_lock lock(m_mutex);
		if (!OpenLocked()) {
			return LoadResult::Failed;
		}
		const auto record = m_positions.find(masterHash);
		if (record == m_positions.end()) {
			LogFailure(LogCategory::SHAHashSet, "Failed to load HashSet: HashSet not found!");
			return LoadResult::Missing;
		}
		position = record->second;
		hashes = ReadRecord(m_file, position, CountBlocks(root.GetDataSize()));
	} catch (const CSafeIOException& e) {
		LogFailure(LogCategory::SHAHashSet, "IO error while loading AICH HashSet: " + e.what());
		return LoadResult::Failed;
	}
	const wxString damage = FillTree(root, hashes); // without the mutex: this takes long for a large file
	if (damage.empty()) {
		return LoadResult::Loaded;
	}
	LogFailure(LogCategory::SHAHashSet, "Failed to load HashSet: " + damage);
	Forget(masterHash, position);
	root.SetHash(masterHash);
	root.DeleteChildren();
	return LoadResult::Missing;
}

/// Unless the hashes were stored anew meanwhile.
void CAICHStore::Forget(const CAICHHash& masterHash, uint64_t position)
{
	const std::scoped_lock lock(m_mutex);
	const auto record = m_positions.find(masterHash);
	if (record != m_positions.end() && record->second == position) {
		m_positions.erase(record);
	}
}
