/*
 * Keeps the contacts in a file from one session to the next. ReadContacts takes the header and
 * then records of fixed size; ReadFile puts them into the routing table, or only sifts them if the
 * list is for bootstrapping. WriteFile gathers contacts from the table, builds the whole content
 * in memory and leaves the writing to m_saver. Reading also sets m_stored and m_mustKeepOldFile,
 * from which WriteFile later learns what to fill up with and whether the old file must be kept, so
 * reading has to come first.
 */
#include "kademlia/routing/NodesFile.h"

#include <algorithm>
#include <memory>

#include <wx/intl.h>

#include "data/MD4.h"
#include "data/MemFile.h"
#include "kademlia/routing/RoutingTable.h"
#include "libs/common/Bytes.h"
#include "libs/common/DamagedFile.h"
#include "libs/common/ErrorText.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/platform/File.h"
#include "libs/platform/ReplaceFile.h"

namespace Kademlia {

namespace {

constexpr uint32_t FORMAT_VERSION = 2; ///< that is written; read are all up to 3
constexpr uint32_t MAX_VERSION = 3;
constexpr uint32_t EDITION_FOR_BOOTSTRAP = 1;
constexpr std::size_t MAX_WRITTEN = 200;
constexpr std::size_t ENOUGH_CONTACTS = 25; ///< nobody needs earlier ones any more
constexpr std::size_t MAX_WITH_EARLIER = 50;

struct Header {
	uint32_t version = 0;
	uint32_t count = 0;
	bool isForBootstrap = false;
};

Header ReadHeader(CFileDataIO& file)
{
	Header header;
	header.count = file.ReadUInt32();
	// A number other than 0 is already the count, and version 0 then stands for the oldest format.
	// Newer files begin with 0 and have their version next.
	if (header.count != 0) {
		return header; // the oldest files begin with it
	}
	header.version = file.ReadUInt32();
	// The count is still 0 here, so no records are read from a file of an unknown version.
	if (header.version == 0 || header.version > MAX_VERSION) {
		return header;
	}
	// Only version 3 has this extra number. For the others && stops before the read, which would
	// otherwise swallow the count.
	header.isForBootstrap = header.version == MAX_VERSION && file.ReadUInt32() == EDITION_FOR_BOOTSTRAP;
	header.count = file.ReadUInt32();
	return header;
}

/// Whom the user has named is stored under an id that is made from his destination.
CUInt128 GetStandInId(const CI2PAddress& dest)
{
	return CUInt128(CalculateMD4(dest.GetRaw()).GetHash());
}

std::vector<CI2PAddress> TakeNamed(std::vector<ContactPtr>& contacts)
{
	std::vector<CI2PAddress> named;
	std::erase_if(contacts, [&named](const ContactPtr& contact) {
		// The id can be worked out again from the destination, so the file needs no mark for those
		// whom the user has named.
		const bool isNamed = contact->GetClientID() == GetStandInId(contact->GetUDPDest());
		if (isNamed) {
			named.push_back(contact->GetUDPDest());
		}
		return isNamed;
	});
	return named;
}

CContact::Form GetForm(const Header& header)
{
	return header.version == 0                            ? CContact::Form::Kad1
	       : header.version == 1 || header.isForBootstrap ? CContact::Form::Kad2
	                                                      : CContact::Form::NodesFile;
}

/// @param records how many these are together
std::shared_ptr<const CMemFile> BuildFile(uint32_t records, const CContact* self,
    const std::vector<CI2PAddress>& named, const std::vector<ContactPtr>& contacts)
{
	const auto content = std::make_shared<CMemFile>();
	// The 0 tells ReadHeader that a version follows.
	content->WriteUInt32(0);
	content->WriteUInt32(FORMAT_VERSION);
	// Must be the exact number of records written below: when fewer can be read than announced,
	// ReadStored takes the file for damaged.
	content->WriteUInt32(records);
	if (self != nullptr) {
		self->Write(*content, CContact::Form::NodesFile);
	}
	for (const CI2PAddress& dest : named) {
		CContact({GetStandInId(dest), dest, {}}, 0).Write(*content, CContact::Form::NodesFile);
	}
	for (const ContactPtr& contact : contacts) {
		contact->Write(*content, CContact::Form::NodesFile);
	}
	return content;
}

} // namespace

StoredContacts ReadContacts(std::span<const uint8_t> content, uint32_t now)
{
	StoredContacts stored;
	CMemFile file(content);
	Header header;
	try {
		header = ReadHeader(file);
	} catch (const CSafeIOException&) {
		// Nothing is announced then, so ReadStored doesn't report damage, but it still has the old
		// file kept, as there are no contacts.
		return stored;
	}
	stored.announced = header.count;
	stored.isForBootstrap = header.isForBootstrap;
	const CContact::Form form = GetForm(header);
	const std::size_t size = CContact::GetSize(form);
	std::span<const uint8_t> rest = content.subspan(file.GetPosition());
	// Ends with the bytes that are there, whatever count the header claims. The step to the next
	// record is in the loop's head, so it is also made after a bad record, which costs only
	// itself.
	for (uint32_t i = 0; i < header.count && rest.size() >= size; ++i, rest = rest.subspan(size)) {
		try {
			stored.contacts.push_back(CContact::Read(rest.first(size), form, now));
		} catch (const CVarkException& error) {
			LOG_DEBUG(LogCategory::KadRouting,
			    CFormat("Kad contact %u has a bad type (%s). Discarded.") % (i + 1) % error.what());
		}
	}
	return stored;
}

bool HasContacts(const CPath& file)
{
	std::string content;
	// An error code is true for a failure, hence the negation. The time 0 does no harm, as the
	// contacts are dropped at once.
	return !platform::ReadWholeFile(file.GetNative(), content) &&
	       !ReadContacts(AsBytes(content), 0).contacts.empty();
}

StoredContacts CNodesFile::ReadStored(uint32_t now)
{
	std::string content;
	const std::error_code error = platform::ReadWholeFile(m_path.GetNative(), content);
	// A missing file is no error: it isn't logged, and there is nothing to keep.
	const bool isThere = error != std::errc::no_such_file_or_directory;
	if (error && isThere) {
		AddLogLine(LogCategory::KadRouting,
		    "IO error in CRoutingZone::readFile: " + m_path.GetPrintable() + " (" + ErrorText(error) + ")",
		    LOG_CRITICAL);
	}
	StoredContacts stored = ReadContacts(AsBytes(content), now);
	// Records that were discarded count as well: 199 contacts of 200 announced are enough for the
	// file to be kept aside before it is overwritten.
	const bool isDamaged = stored.contacts.size() < stored.announced;
	m_mustKeepOldFile = isThere && (stored.contacts.empty() || isDamaged);
	if (isDamaged) {
		AddLogLine(
		    CFormat(_("Contact file %s is corrupted. You should download a new one if you have trouble "
		              "connecting to Kad.\nError message : %s")) %
		        m_path.GetPrintable() %
		        (CFormat(_("only %u of %u contacts can be read")) % stored.contacts.size() % stored.announced)
		            .GetString(),
		    LOG_CRITICAL);
	}
	return stored;
}

FirstContacts CNodesFile::ReadFile(CRoutingTable& table, uint32_t now)
{
	StoredContacts stored = ReadStored(now);
	// Taken out first, so that the ids made from their destinations don't get into the table.
	std::vector<CI2PAddress> named = TakeNamed(stored.contacts);
	if (stored.isForBootstrap) {
		// These aren't added to the table, only handed back to the caller.
		std::erase_if(stored.contacts, [&table](const ContactPtr& contact) {
			return table.IsFiltered(contact->GetUDPDest()) || !table.AcceptsContact(*contact) ||
			       !contact->SpeaksKad2();
		});
	} else {
		// Has to be found out before the next step, which removes contacts from the list.
		const bool isAnyVerified = std::ranges::any_of(stored.contacts, &CContact::IsIPVerified);
		std::erase_if(stored.contacts, [&](const ContactPtr& contact) {
			(void)contact->TakeKad2Check();
			// The condition itself does the adding and runs once for each contact. Those that the
			// table refuses, or doesn't count as added, leave the list.
			return table.AddContact(contact, false, now) != CRoutingTable::Change::Added;
		});
		if (!isAnyVerified) {
			LOG_DEBUG(LogCategory::KadRouting,
			    "No verified contacts found in nodes.dat - might be an old file version. Setting all "
			    "contacts verified for this time to speed up Kad bootstrapping.");
			table.SetAllContactsVerified();
		}
	}
	// Copies the pointers, since the list itself is moved away below. The contact records are
	// shared with the table.
	m_stored = stored.contacts;
	if (const auto count = static_cast<unsigned>(m_stored.size()); count > 0) {
		AddLogLine(CFormat(wxPLURAL("Read %u Kad contact", "Read %u Kad contacts", count)) % count);
	}
	return {.contacts = std::move(stored.contacts),
	    .isForBootstrap = stored.isForBootstrap,
	    .named = std::move(named)};
}

/// Those first who answer. Who isn't there just now may be the only one tomorrow.
std::vector<ContactPtr> CNodesFile::CollectContacts(const CRoutingTable& table) const
{
	std::vector<ContactPtr> contacts = table.GetBootstrapContacts(MAX_WRITTEN);
	(void)TakeNamed(contacts); // strangers with such ids would push out whom the user has named
	// Within both groups the order from the table stays.
	std::ranges::stable_partition(contacts, &CContact::IsAnswering);
	if (contacts.size() >= ENOUGH_CONTACTS) {
		return contacts;
	}
	// With an empty table earlier contacts may fill the whole file. Otherwise they fill it up to
	// 50: 10 from the table take at most 40 earlier ones.
	const std::size_t limit = contacts.empty() ? MAX_WRITTEN : MAX_WITH_EARLIER;
	for (const ContactPtr& earlier : m_stored) {
		const auto isSame = [&earlier](const ContactPtr& contact) {
			// By destination and not by id: the same node may have come back with another id.
			return contact->GetUDPDest() == earlier->GetUDPDest();
		};
		if (contacts.size() < limit && std::ranges::none_of(contacts, isSame)) {
			contacts.push_back(earlier);
		}
	}
	return contacts;
}

void CNodesFile::WriteFile(const CRoutingTable& table, const CContact* self,
    const std::vector<CI2PAddress>& named, bool isInBackground)
{
	const std::size_t known = table.GetNumContacts();
	// An empty table mustn't wipe out what was stored. Our own record alone is written only if
	// there were no stored contacts; named destinations are always reason enough.
	if (known == 0 && named.empty() && (self == nullptr || !m_stored.empty())) {
		if (!isInBackground) {
			AddLogLine(CFormat(wxPLURAL("Only %d Kad contact available, nodes.dat not written",
			               "Only %d Kad contacts available, nodes.dat not written", 0)) %
			           known);
		}
		return;
	}
	// If the old file can't be kept it isn't overwritten either. The flag stays set, so the next
	// call tries again.
	if (m_mustKeepOldFile && !KeepDamagedFile(m_path)) {
		return;
	}
	m_mustKeepOldFile = false;
	std::vector<ContactPtr> contacts = CollectContacts(table);
	const std::size_t records = contacts.size() + named.size() + (self != nullptr ? 1 : 0);
	const auto content = BuildFile(static_cast<uint32_t>(records), self, named, contacts);
	// Only now, as BuildFile needed the list. What is written becomes the earlier contacts of the
	// next call.
	m_stored = std::move(contacts);
	const wxString done =
	    CFormat(wxPLURAL("Wrote %d Kad contact", "Wrote %d Kad contacts", static_cast<unsigned>(records))) %
	    records;
	// The content is finished before the job starts, so the job touches neither the table nor the
	// contacts. It does use this object, which must exist until the job is done.
	m_saver.Start([this, content, done, isInBackground] {
		const bool isSaved = Write(*content);
		if (isSaved && !isInBackground) {
			AddLogLine(done);
		}
		return isSaved;
	});
	if (!isInBackground) {
		(void)m_saver.Wait();
	}
}

void CNodesFile::Replace(const CPath& list)
{
	const wxString failure = _("The downloaded nodes list can't be saved, Kad goes on with the old one.");
	(void)m_saver.Save([this, list, failure] {
		// Goes through the same m_saver as WriteFile. The contacts in m_stored remain those of the
		// old list.
		const bool isSaved = CPath::RenameFile(list, m_path, true);
		if (!isSaved) {
			AddLogLine(failure, LOG_CRITICAL);
		}
		return isSaved;
	});
}

bool CNodesFile::Write(const CMemFile& content) const
{
	// The same content isn't written again and counts as saved.
	if (platform::HasContent(m_path.GetNative(), AsCharacters(content.GetData()))) {
		return true;
	}
	const std::error_code error = platform::ReplaceFile(m_path.GetNative(), AsCharacters(content.GetData()));
	if (error) {
		AddLogLine(LogCategory::KadRouting,
		    "IO failure in CRoutingZone::writeFile: " + m_path.GetPrintable() + " (" + ErrorText(error) + ")",
		    LOG_CRITICAL);
	}
	return !error;
}

wxString ExportNodesText(const std::vector<ContactPtr>& contacts, int64_t maxChars)
{
	std::string text;
	for (const ContactPtr& contact : contacts) {
		const std::string line = contact->GetUDPDest().GetDestinationText() + "\n";
		// A negative maxChars means no limit. Only whole lines are taken, newline included: with
		// lines of 500 characters and a limit of 1200 there are two. The first that doesn't fit
		// ends the text, even if a later one were shorter.
		if (maxChars >= 0 && text.size() + line.size() > static_cast<uint64_t>(maxChars)) {
			break;
		}
		text += line;
	}
	return wxString::FromAscii(text.c_str());
}

} // namespace Kademlia
