#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include <wx/string.h>

#include "app/Saver.h"
#include "kademlia/routing/Contact.h"
#include "libs/common/Path.h"

class CMemFile;

namespace Kademlia {

class CRoutingTable;

/// What a "nodes.dat" holds.
struct StoredContacts {
	std::vector<ContactPtr> contacts;
	bool isForBootstrap = false; ///< a long list to begin with: none of them is to be kept
	uint32_t announced = 0;      ///< how many there should be
};

/// A damaged record costs only itself, and a cut file only what is missing.
[[nodiscard]] StoredContacts ReadContacts(std::span<const uint8_t> content, uint32_t now);

/// Whether a downloaded "nodes.dat" is worth having.
[[nodiscard]] bool HasContacts(const CPath& file);

/// Whom a node asks for others when it starts.
struct FirstContacts {
	std::vector<ContactPtr> contacts; ///< who was there last comes first
	bool isForBootstrap = false;      ///< they are a long list to begin with, in no order
	std::vector<CI2PAddress> named;   ///< by the user; nobody knows their ids
};

/// Keeps the contacts of the routing table for the next start.
class CNodesFile {
public:
	explicit CNodesFile(CPath path) : m_path(std::move(path)) {}

	FirstContacts ReadFile(CRoutingTable& table, uint32_t now);
	/// While a node knows only a few, earlier ones stay in the file, too.
	/// @param self stands first in the file, if there is one
	/// @param named whom the user has named
	/// @param isInBackground doesn't wait for the disk at all, and only failures are logged
	void WriteFile(const CRoutingTable& table, const CContact* self,
	    const std::vector<CI2PAddress>& named = {}, bool isInBackground = false);
	/// Puts a new list in its place.
	void Replace(const CPath& list);
	/// Until it has ended, ReadFile may find what was there before.
	[[nodiscard]] bool IsWriting() { return m_saver.IsRunning(); }

private:
	/// Tells the user what is wrong with the file.
	[[nodiscard]] StoredContacts ReadStored(uint32_t now);
	[[nodiscard]] std::vector<ContactPtr> CollectContacts(const CRoutingTable& table) const;
	/// False when the disk refused it.
	[[nodiscard]] bool Write(const CMemFile& content) const;

	CPath m_path;
	std::vector<ContactPtr> m_stored; ///< in the file
	bool m_mustKeepOldFile = false;   ///< it was not read whole
	CSaver m_saver;
};

/// A line for each contact, with his datagram destination.
/// @param maxChars nothing more is added when the text would become longer; negative for no limit
[[nodiscard]] wxString ExportNodesText(const std::vector<ContactPtr>& contacts, int64_t maxChars = -1);

} // namespace Kademlia
