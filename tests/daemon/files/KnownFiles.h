#pragma once

#include <wx/fileconf.h>

#include "daemon/files/FileHashing.h"
#include "daemon/files/HashedFile.h"
#include "daemon/files/KnownFile.h"
#include "data/PartSize.h"
#include "support/Hex.h"

/// An empty configuration of the program, for as long as it lives.
class Configuration {
public:
	Configuration() { wxConfigBase::Set(&m_config); }
	~Configuration() { wxConfigBase::Set(nullptr); }
	Configuration(const Configuration&) = delete;
	Configuration& operator=(const Configuration&) = delete;

private:
	wxFileConfig m_config{"", "", "", "", 0};
};

[[nodiscard]] inline CMD4Hash HashOf(uint8_t firstByte)
{
	CMD4Hash hash;
	hash[0] = firstByte;
	return hash;
}

/// A file below one part, as hashing finds it.
[[nodiscard]] inline HashedFile SmallFile(
    const wxString& name, uint8_t hash = 1, time_t modified = 0x01020304, uint64_t size = 5)
{
	HashedFile file;
	file.name = CPath(name);
	file.size = size;
	file.modified = modified;
	file.fileHash = HashOf(hash);
	return file;
}

/// A file of one full part: it has a second hash, that of nothing.
[[nodiscard]] inline HashedFile FullPart(const wxString& name)
{
	HashedFile file = SmallFile(name, 0, 0x01020304, PARTSIZE);
	file.partHashes = {HashOf(0x11), CMD4Hash(FromHex("31D6CFE0D16AE931B73C59D7E0C089C0").data())};
	file.fileHash = CreateHashFromHashlist(file.partHashes);
	return file;
}
