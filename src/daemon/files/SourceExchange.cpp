/*
 * Builds the packet that names other sources of a file to a client who asked. The request settles
 * the form and version of the answer, then the candidates are filtered by what the asker lacks,
 * and chance picks as many as the size limit allows. The chosen ones are written in the layout of
 * that version, and a long packet is compressed. Without a matching part count or a useful source
 * there is no packet.
 */
#include "daemon/files/SourceExchange.h"

#include <algorithm>
#include <iterator>
#include <random>
#include <vector>

#include "daemon/files/KnownFile.h"
#include "data/BitVector.h"
#include "data/MemFile.h"
#include "data/ProtocolNumbers.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/RandomPool.h"

namespace {

constexpr uint8_t NEWEST_VERSION = 4;
/// Thousands may want one file within an hour, and each of them asks: longer answers would take the whole
/// line, and who comes then would wait in vain even for a greeting.
constexpr std::size_t MAX_SOURCES = 50;
constexpr std::size_t MIN_SOURCES = 5;
// The size of a record in version 4, the longest that WriteSource makes: address, user hash and
// one byte of options.
constexpr std::size_t SOURCE_SIZE = CI2PAddress::RAW_SIZE + MD4HASH_LENGTH + 1;
constexpr uint32_t MAX_UNPACKED = 354; ///< longer answers are compressed

/// Whether somebody has a part that another one lacks.
bool HasMore(const BitVector& parts, const BitVector& than)
{
	// Both vectors must have the same number of bits, which IsUseful checks first. Whole bytes are
	// compared at once and the rest bit by bit: of 20 parts, two bytes cover 0 to 15, and the
	// second loop takes 16 to 19.
	const std::size_t count = parts.size();
	const auto mine = parts.GetData();
	const auto others = than.GetData();
	const std::size_t fullBytes = count / 8;
	for (std::size_t i = 0; i < fullBytes; ++i) {
		if ((mine[i] & ~others[i]) != 0) {
			return true;
		}
	}
	for (std::size_t part = fullBytes * 8; part < count; ++part) {
		if (parts.get(part) && !than.get(part)) {
			return true;
		}
	}
	return false;
}

bool IsUseful(const SourceCandidate& candidate, const BitVector& askersParts)
{
	const BitVector& parts = candidate.parts;
	// A candidate who never told his parts counts as useful, since he may have something.
	return parts.size() == 0 || (parts.size() == askersParts.size() && HasMore(parts, askersParts));
}

void WriteSource(CFileDataIO& file, const NamedSource& source, uint8_t version)
{
	file.WriteAddress(source.dest);
	// Version 1 has the address alone, 2 and 3 add the user hash, and 4 adds the options. A reader
	// needs the version to know the length of a record.
	if (version >= 2) {
		file.WriteHash(source.userHash);
	}
	if (version >= 4) {
		file.WriteUInt8(source.connectOptions);
	}
}

/// Chance chooses among many, so that not all of them call the same few.
std::vector<SourceCandidate> ChooseUseful(
    std::span<const SourceCandidate> candidates, const BitVector& askersParts, std::size_t count)
{
	std::vector<SourceCandidate> useful;
	std::ranges::copy_if(candidates, std::back_inserter(useful),
	    [&](const SourceCandidate& candidate) { return IsUseful(candidate, askersParts); });
	std::vector<SourceCandidate> chosen;
	// Takes all of them when there are no more than count. Each call has a new seed, so repeated
	// requests get different choices.
	std::ranges::sample(useful, std::back_inserter(chosen), count, std::minstd_rand(GetRandomUint32()));
	return chosen;
}

} // namespace

std::optional<CPacket> CreateSrcInfoPacket(const CKnownFile& file, const SourceRequest& request,
    std::span<const SourceCandidate> candidates, std::size_t maxBytes)
{
	// HasMore could not compare the parts of vectors with different lengths, so such a request
	// gets no answer.
	if (request.parts.size() != file.GetPartCount()) {
		LOG_DEBUG(LogCategory::KnownFiles,
		    CFormat("Impossible situation: different partcounts for the same known file: %i (client) and %i "
		            "(file)") %
		        request.parts.size() % file.GetPartCount());
		return std::nullopt;
	}
	const bool isSecondForm = request.supportsSourceExchange2 && request.requestedVersion > 0;
	// In the second form the asker names the version, and we answer with ours if his is higher: 7
	// becomes 4. In the first form the version that he announced is used as it is.
	const uint8_t version =
	    isSecondForm ? std::min(request.requestedVersion, NEWEST_VERSION) : request.sourceExchangeVersion;
	if (isSecondForm && request.requestedOptions != 0) {
		LOG_DEBUG(LogCategory::KnownFiles,
		    CFormat("Client requested unknown options for SourceExchange2: %u") % request.requestedOptions);
	} else if (request.supportsSourceExchange2 && !isSecondForm) {
		LOG_DEBUG(LogCategory::KnownFiles, "Client which announced to support SX2 sent SX1 packet instead");
	}

	// The limit is turned into a number of sources by the longest record, then kept within 5 and
	// 50. A maxBytes of 0 thus still allows 5.
	const std::vector<SourceCandidate> sources =
	    ChooseUseful(candidates, request.parts, std::clamp(maxBytes / SOURCE_SIZE, MIN_SOURCES, MAX_SOURCES));
	if (sources.empty()) {
		return std::nullopt;
	}
	CMemFile answer;
	// Only the second form tells its version in the packet. In the first, both sides must know it
	// beforehand.
	if (isSecondForm) {
		answer.WriteUInt8(version);
	}
	answer.WriteHash(file.GetFileHash());
	answer.WriteUInt16(static_cast<uint16_t>(sources.size()));
	for (const SourceCandidate& candidate : sources) {
		WriteSource(answer, candidate.source, version);
	}
	CPacket packet(answer, OP_PELDAPROT, isSecondForm ? OP_ANSWERSOURCES2 : OP_ANSWERSOURCES);
	if (packet.GetPacketSize() > MAX_UNPACKED) {
		packet.PackPacket();
	}
	return packet;
}
