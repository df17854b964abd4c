#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <vector>

#include "data/AbstractFile.h"
#include "data/TransferStates.h"
#include "libs/ec/cpp/ECID.h"

class CFileDataIO;

/// How servers, peers and Kad describe a file that they know.
struct SearchRecord {
	CMD4Hash file;
	CI2PAddress client; ///< who has it; may be missing
	TagList tags;
};
/// Throws when it is damaged.
[[nodiscard]] SearchRecord ReadSearchRecord(CFileDataIO& in);
/// A peer describes what he shares in the way in which we describe it to servers. He is the client.
[[nodiscard]] SearchRecord ReadOfferedFile(CFileDataIO& in, const CI2PAddress& peer);

/// A file that a search has found. When it has several names, it has a child for each, and shows their totals
/// and the name that most servers or nodes of Kad give first: each can invent sources. Of the names that a
/// single server gives it is the one with the most sources. In Kad each name comes
/// with the sources of the whole file, so there it has those of its own name. Main thread only.
class CSearchFile : public CAbstractFile, public CECID {
public:
	/// Clients that have the file, each with the server that named him; that one may be missing.
	using SourceDests = std::map<CI2PAddress, CI2PAddress>;
	using Children = std::vector<std::unique_ptr<CSearchFile>>;

	/// @param server or node of Kad that answers; not valid for clients
	/// @param isFromKad every node tells the same sources, so that their counts don't add up
	CSearchFile(SearchRecord record, uint32_t searchId, const CI2PAddress& server, bool isFromKad = false);

	/// The same file under a name, or from somebody, that may be new. It has no children.
	void AddChild(std::unique_ptr<CSearchFile> file);

	/// Null unless it is a child.
	[[nodiscard]] const CSearchFile* GetParent() const { return m_parent; }
	[[nodiscard]] bool HasChildren() const { return !m_children.empty(); }
	[[nodiscard]] const Children& GetChildren() const { return m_children; }

	[[nodiscard]] uint32_t GetSearchID() const { return m_searchId; }
	[[nodiscard]] uint32_t GetSourceCount() const { return m_sourceCount; }
	[[nodiscard]] uint32_t GetCompleteSourceCount() const { return m_completeSourceCount; }
	[[nodiscard]] const SourceDests& GetSourceDests() const { return m_sourceDests; }

	[[nodiscard]] FoundFileState GetDownloadStatus() const { return m_status; }
	/// Also that of its children.
	void SetDownloadStatus(FoundFileState status);

private:
	/// The same file, as the first of its own children.
	CSearchFile(const CSearchFile& parent);

	void AdoptChild(std::unique_ptr<CSearchFile> child);
	void MergeFrom(const CSearchFile& other);
	void AddSourceCounts(const CSearchFile& other);
	void UpdateParent();

	CSearchFile* m_parent = nullptr;
	Children m_children;
	std::map<wxString, CSearchFile*> m_childrenByName;
	uint32_t m_searchId;
	uint32_t m_sourceCount = 0;
	uint32_t m_completeSourceCount = 0;
	bool m_isFromKad;
	std::set<CI2PAddress> m_tellers; ///< servers or nodes of Kad that have told of the file
	std::size_t m_votes = 1;         ///< how many of them gave it this name first
	FoundFileState m_status = FoundFileState::New;
	SourceDests m_sourceDests;
};
