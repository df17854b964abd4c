#include "daemon/transfers/messages/FileRequest.h"

#include <algorithm>

#include "data/MemFile.h"
#include "data/Packet.h"
#include "data/ProtocolNumbers.h"
#include "libs/common/Exceptions.h"

CPacket AboutFile(const CMD4Hash& file, uint8_t protocol, uint8_t opcode)
{
	CMemFile out;
	out.WriteHash(file);
	return {out, protocol, opcode};
}

CMD4Hash ReadOnlyHash(CMemFile& in, const char* complaint)
{
	if (in.GetAvailable() != MD4HASH_LENGTH) {
		throw CInvalidPacket(complaint);
	}
	return in.ReadHash();
}

OwnCopy ReadOwnCopy(CFileDataIO& in, uint8_t version)
{
	OwnCopy copy;
	version = std::min(version, OwnCopy::VERSION);
	if (version >= 1) {
		copy.parts = ReadPartStatus(in);
	}
	if (version >= 2) {
		copy.completeSources = in.ReadUInt16();
	}
	return copy;
}

void WriteOwnCopy(CFileDataIO& out, const OwnCopy& copy, uint8_t version)
{
	version = std::min(version, OwnCopy::VERSION);
	if (version >= 1) {
		WritePartStatus(out, copy.parts.value_or(PartStatus()));
	}
	if (version >= 2) {
		out.WriteUInt16(copy.completeSources.value_or(0));
	}
}

FileRequest ReadFileRequest(CFileDataIO& in, bool hasSize, uint8_t version)
{
	FileRequest request;
	request.file = in.ReadHash();
	if (hasSize) {
		request.size = in.ReadUInt64();
	}
	while (!in.Eof()) {
		switch (in.ReadUInt8()) {
		case OP_REQUESTFILENAME:
			request.name = ReadOwnCopy(in, version);
			break;
		case OP_SETREQFILEID:
			request.wantsStatus = true;
			break;
		case OP_REQUESTSOURCES:
			request.sources = SourceQuestion();
			break;
		case OP_REQUESTSOURCES2:
			request.sources = SourceQuestion{.version = in.ReadUInt8(), .options = in.ReadUInt16()};
			break;
		case OP_AICHFILEHASHREQ:
			request.wantsAICHHash = true;
			break;
		default: // a question that we don't know has no fields, as far as we can tell
			break;
		}
	}
	return request;
}

void WriteFileRequest(CFileDataIO& out, const FileRequest& request, bool hasSize, uint8_t version)
{
	out.WriteHash(request.file);
	if (hasSize) {
		out.WriteUInt64(request.size);
	}
	if (request.name) {
		out.WriteUInt8(OP_REQUESTFILENAME);
		WriteOwnCopy(out, *request.name, version);
	}
	if (request.wantsStatus) {
		out.WriteUInt8(OP_SETREQFILEID);
	}
	if (request.sources && request.sources->version == 0) {
		out.WriteUInt8(OP_REQUESTSOURCES);
	} else if (request.sources) {
		out.WriteUInt8(OP_REQUESTSOURCES2);
		out.WriteUInt8(request.sources->version);
		out.WriteUInt16(request.sources->options);
	}
	if (request.wantsAICHHash) {
		out.WriteUInt8(OP_AICHFILEHASHREQ);
	}
}
