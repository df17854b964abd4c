#include "daemon/transfers/messages/PartStatus.h"

#include <vector>

#include "data/PartSize.h"
#include "data/SafeFile.h"
#include "libs/common/Exceptions.h"

namespace {

constexpr uint64_t MAX_PARTS = CountParts(MAX_FILE_SIZE) + 1;

} // namespace

PartStatus WithPartCount(const PartStatus& status, std::size_t count)
{
	PartStatus result(count, false);
	for (std::size_t part = 0; part < count; ++part) {
		result.set(part, part >= status.size() || status.get(part));
	}
	return result;
}

PartStatus ReadPartStatus(CFileDataIO& in)
{
	const uint64_t count = in.ReadUInt64();
	if (count > MAX_PARTS) {
		throw CInvalidPacket("more parts than a file can have");
	}
	const std::vector<uint8_t> bytes = in.ReadBytes((count + 7) / 8);
	PartStatus status(count, false);
	for (std::size_t part = 0; part < count; ++part) {
		if ((bytes[part / 8] >> (part % 8) & 1) != 0) {
			status.set(part, true);
		}
	}
	return status;
}

void WritePartStatus(CFileDataIO& out, const PartStatus& status)
{
	out.WriteUInt64(status.size());
	out.WriteBytes(status.GetData());
}
