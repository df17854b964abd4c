/*
 * Reads the list of sources that a peer sends. The version of the records is either given or found
 * from their total size, and that size must match the count exactly before a record is read, so
 * ReadSource can't run past the end. An answer that doesn't fit is logged and gives an empty list.
 */
#include "daemon/transfers/messages/SourceAnswer.h"

#include "data/MemFile.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"

namespace {

// One record, by its version.
constexpr uint64_t DEST = CI2PAddress::RAW_SIZE;
// The version is the index; 0 is only a filler, as ReadSourceAnswer refuses it.
constexpr uint64_t RECORD_SIZES[] = {
    0, 3 * DEST + MD4HASH_LENGTH, DEST + MD4HASH_LENGTH, DEST + MD4HASH_LENGTH, DEST + MD4HASH_LENGTH + 1};
constexpr uint8_t NEWEST_VERSION = 4;

NamedSource ReadSource(CMemFile& in, uint8_t version)
{
	NamedSource source;
	if (version == 1) {
		// The order is that of the bytes. The hash must be read too, though nobody keeps it, or
		// the next record would start 16 bytes early.
		source.server = in.ReadAddress();
		source.dest = in.ReadAddress();
		source.udpDest = in.ReadAddress();
		(void)in.ReadHash();
		return source;
	}
	source.dest = in.ReadAddress();
	source.userHash = in.ReadHash();
	source.connectOptions = version == NEWEST_VERSION ? in.ReadUInt8() : uint8_t{0};
	return source;
}

/// Nothing when the size fits no version that the peer knows.
std::optional<uint8_t> FindVersion(uint16_t count, uint64_t size, uint8_t announced)
{
	if (size == count * RECORD_SIZES[1]) {
		return announced == 1 ? std::optional<uint8_t>(1) : std::nullopt;
	}
	// Versions 2 and 3 have the same size and are read alike, so 2 stands for both.
	if (size == count * RECORD_SIZES[2]) {
		return announced >= 2 ? std::optional<uint8_t>(2) : std::nullopt;
	}
	return size == count * RECORD_SIZES[4] && announced == NEWEST_VERSION ? std::optional(NEWEST_VERSION)
	                                                                      : std::nullopt;
}

} // namespace

std::vector<NamedSource> ReadSourceAnswer(
    CMemFile& in, std::optional<uint8_t> version, uint8_t announcedVersion, const wxString& fileName)
{
	const uint16_t count = in.ReadUInt16();
	const uint64_t size = in.GetAvailable();
	if (version && (*version == 0 || *version > NEWEST_VERSION)) {
		LOG_DEBUG(
		    LogCategory::PartFile, CFormat("Invalid source exchange type version: %i") % unsigned{*version});
		return {};
	}
	// Three records of version 4 must take 3 * (DEST + 17) bytes, no more and no less.
	if (version && size != count * RECORD_SIZES[*version]) {
		LOG_DEBUG(LogCategory::PartFile, "Invalid source exchange data size.");
		return {};
	}
	if (!version) {
		version = FindVersion(count, size, announcedVersion);
	}
	if (!version) {
		LOG_DEBUG(LogCategory::Client,
		    CFormat("Received invalid source exchange packet (v%u) of data size %u for %s") %
		        unsigned{announcedVersion} % size % fileName);
		return {};
	}
	std::vector<NamedSource> sources;
	for (unsigned i = 0; i < count; ++i) {
		sources.push_back(ReadSource(in, *version));
	}
	return sources;
}
