#include "daemon/transfers/messages/BlockMessages.h"

#include <algorithm>
#include <array>
#include <limits>

#include "data/MemFile.h"
#include "data/ProtocolNumbers.h"
#include "data/Tag.h"
#include "libs/common/Exceptions.h"
#include "libs/common/Log.h"

namespace {

std::span<const uint8_t> RestOf(const CMemFile& in)
{
	return in.GetData().subspan(in.GetPosition());
}

CPacket MakeDataPacket(const CMemFile& head, std::span<const uint8_t> bytes, uint8_t protocol, uint8_t opcode,
    bool isFromPartFile)
{
	const std::span<const uint8_t> start = head.GetData();
	CPacket packet(opcode, static_cast<uint32_t>(start.size() + bytes.size()), protocol, isFromPartFile);
	packet.CopyToDataBuffer(0, start);
	packet.CopyToDataBuffer(start.size(), bytes);
	return packet;
}

} // namespace

BlockRequest ReadBlockRequest(CMemFile& in)
{
	BlockRequest request{.file = in.ReadHash(), .blocks = {}};
	std::array<uint64_t, BlockRequest::MAX_CLASSIC_BLOCKS> starts{};
	for (uint64_t& start : starts) {
		start = in.ReadUInt64();
	}
	for (const uint64_t start : starts) {
		const uint64_t behind = in.ReadUInt64();
		if (start < behind) {
			request.blocks.push_back({.start = start, .end = behind - 1});
		} else if (behind != 0 || start != 0) { // nothing but zeros is a block less
			LOG_DEBUG(LogCategory::Client, "Client request is invalid!");
		}
	}
	return request;
}

BlockRequest ReadTaggedBlockRequest(CMemFile& in)
{
	BlockRequest request{.file = in.ReadHash(), .blocks = {}};
	const unsigned count = in.ReadUInt8();
	for (unsigned i = 0; i < count; ++i) {
		const uint64_t start = in.ReadTag(true).GetInt();
		const uint64_t end = in.ReadTag(true).GetInt();
		if (end < start || end == std::numeric_limits<uint64_t>::max()) {
			throw CInvalidPacket("Client request is invalid!");
		}
		request.blocks.push_back({.start = start, .end = end});
	}
	return request;
}

CPacket WriteBlockRequest(const BlockRequest& request, bool isForLargeFiles)
{
	CMemFile out;
	out.WriteHash(request.file);
	for (std::size_t i = 0; i < BlockRequest::MAX_CLASSIC_BLOCKS; ++i) {
		out.WriteUInt64(i < request.blocks.size() ? request.blocks[i].start : 0);
	}
	for (std::size_t i = 0; i < BlockRequest::MAX_CLASSIC_BLOCKS; ++i) {
		out.WriteUInt64(i < request.blocks.size() ? request.blocks[i].end + 1 : 0);
	}
	return {out, isForLargeFiles ? OP_PELDAPROT : OP_EDONKEYPROT, OP_REQUESTPARTS};
}

CPacket WriteTaggedBlockRequest(const BlockRequest& request)
{
	const std::size_t count = std::min(BlockRequest::MAX_BLOCKS, request.blocks.size());
	CMemFile out;
	out.WriteHash(request.file);
	out.WriteUInt8(static_cast<uint8_t>(count));
	for (const ByteRange& block : std::span(request.blocks).first(count)) {
		out.WriteTag(CTagInt64(0, block.start));
		out.WriteTag(CTagInt64(0, block.end));
	}
	return {out, OP_ED2KV2PROT, OP_REQUESTPARTS};
}

PlainData ReadPlainData(CMemFile& in)
{
	PlainData data{.file = in.ReadHash(), .start = in.ReadUInt64(), .bytes = {}};
	const uint64_t end = in.ReadUInt64();
	data.bytes = RestOf(in);
	if (data.bytes.empty() || end - data.start != data.bytes.size()) {
		throw CInvalidPacket("Corrupted or invalid DataBlock received (ProcessBlockPacket)");
	}
	return data;
}

PackedData ReadPackedData(CMemFile& in)
{
	PackedData data{
	    .file = in.ReadHash(), .blockStart = in.ReadUInt64(), .packedSize = in.ReadUInt32(), .bytes = {}};
	data.bytes = RestOf(in);
	if (data.bytes.empty()) {
		throw CInvalidPacket("Corrupted or invalid DataBlock received (ProcessBlockPacket)");
	}
	return data;
}

CPacket WritePlainData(const PlainData& data, bool isFromPartFile)
{
	CMemFile head;
	head.WriteHash(data.file);
	head.WriteUInt64(data.start);
	head.WriteUInt64(data.start + data.bytes.size());
	return MakeDataPacket(head, data.bytes, OP_EDONKEYPROT, OP_SENDINGPART, isFromPartFile);
}

CPacket WritePackedData(const PackedData& data, bool isFromPartFile)
{
	CMemFile head;
	head.WriteHash(data.file);
	head.WriteUInt64(data.blockStart);
	head.WriteUInt32(data.packedSize);
	return MakeDataPacket(head, data.bytes, OP_PELDAPROT, OP_COMPRESSEDPART, isFromPartFile);
}
