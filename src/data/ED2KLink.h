#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include <wx/string.h>

#include "data/AICHHash.h"
#include "data/MD4Hash.h"
#include "libs/i2p/I2PAddress.h"

class CMemFile;

/// A link that begins with "ed2k://". It never changes.
///
/// The constructors of all links throw the message for the user, a wxString, when the text is no such link.
class CED2KLink {
public:
	enum class Kind { ServerList, Server, File };

	virtual ~CED2KLink() = default;
	CED2KLink(const CED2KLink&) = delete;
	CED2KLink& operator=(const CED2KLink&) = delete;

	/// A text that makes the same link again, but for the optional parts of a file link.
	[[nodiscard]] virtual wxString GetLink() const = 0;
	/// Names the class of the object.
	[[nodiscard]] Kind GetKind() const { return m_kind; }

protected:
	explicit CED2KLink(Kind kind) : m_kind(kind) {}

private:
	Kind m_kind;
};

/// Browsers and chats write each "|" of a copied link as "%7C".
[[nodiscard]] wxString RestoreBars(wxString link);

/// Makes the link that the text is. Throws as the constructors do.
[[nodiscard]] std::unique_ptr<CED2KLink> CreateLinkFromUrl(const wxString& link);

/// Where to fetch a list of servers.
class CED2KServerListLink : public CED2KLink {
public:
	explicit CED2KServerListLink(const wxString& link);

	[[nodiscard]] wxString GetLink() const override;
	[[nodiscard]] const wxString& GetAddress() const { return m_address; }

private:
	wxString m_address;
};

class CED2KServerLink : public CED2KLink {
public:
	explicit CED2KServerLink(const wxString& link);

	[[nodiscard]] wxString GetLink() const override;
	/// A destination, or a name that the router may know.
	[[nodiscard]] const CI2PAddress& GetAddress() const { return m_address; }

private:
	CI2PAddress m_address;
};

class CED2KFileLink : public CED2KLink {
public:
	struct LinkSourceEntry {
		wxString address;         ///< as it stands in the link
		wxString sourceHash;      ///< in lower case; only with bit 0x80 of the options
		uint8_t cryptOptions = 0; ///< what the source can do to hide the protocol
	};

	explicit CED2KFileLink(const wxString& link);
	~CED2KFileLink() override;

	[[nodiscard]] wxString GetLink() const override;
	[[nodiscard]] const wxString& GetName() const { return m_name; }
	[[nodiscard]] uint64_t GetSize() const { return m_size; }
	[[nodiscard]] const CMD4Hash& GetHash() const { return m_hash; }
	[[nodiscard]] bool HasValidAICHHash() const { return m_aichHash.has_value(); }
	/// All zero when the link has none.
	[[nodiscard]] CAICHHash GetAICHHash() const { return m_aichHash.value_or(CAICHHash()); }
	[[nodiscard]] const std::vector<LinkSourceEntry>& GetSources() const { return m_sources; }
	/// The file's hash, a 16-bit count and so many part hashes, ready to be read; null when the link has
	/// none.
	[[nodiscard]] CMemFile* GetHashSet() const { return m_hashset.get(); }

private:
	void ReadSources(const wxString& part);
	void ReadPartHashes(const wxString& list);
	void ReadAICHHash(const wxString& text);

	wxString m_name;
	uint64_t m_size = 0;
	CMD4Hash m_hash;
	std::optional<CAICHHash> m_aichHash;
	std::vector<LinkSourceEntry> m_sources;
	std::unique_ptr<CMemFile> m_hashset;
};
