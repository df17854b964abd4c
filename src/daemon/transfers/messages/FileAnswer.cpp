#include "daemon/transfers/messages/FileAnswer.h"

#include "data/CodeTexts.h"
#include "data/ProtocolNumbers.h"
#include "data/SafeFile.h"
#include "libs/common/Exceptions.h"
#include "libs/common/StringFunctions.h"

namespace {

StringEncoding EncodingFor(bool isUnicode)
{
	return isUnicode ? EncodingUtf8 : EncodingNone;
}

} // namespace

wxString ReadFileName(CFileDataIO& in, bool isUnicode)
{
	constexpr std::size_t MAX_NAME = 255;
	return OneLine(in.ReadString(isUnicode).Left(MAX_NAME));
}

FileAnswer ReadFileAnswer(CFileDataIO& in, bool isUnicode)
{
	FileAnswer answer;
	answer.file = in.ReadHash();
	while (!in.Eof()) {
		switch (in.ReadUInt8()) {
		case OP_REQFILENAMEANSWER:
			answer.name = ReadFileName(in, isUnicode);
			break;
		case OP_FILESTATUS:
			answer.status = ReadPartStatus(in);
			break;
		case OP_AICHFILEHASHANS:
			answer.aichHash = CAICHHash(in);
			break;
		default: // an answer that we don't know has no fields, as far as we can tell
			break;
		}
	}
	return answer;
}

void WriteFileAnswer(CFileDataIO& out, const FileAnswer& answer, bool isUnicode)
{
	out.WriteHash(answer.file);
	if (answer.name) {
		out.WriteUInt8(OP_REQFILENAMEANSWER);
		out.WriteString(*answer.name, EncodingFor(isUnicode));
	}
	if (answer.status) {
		out.WriteUInt8(OP_FILESTATUS);
		WritePartStatus(out, *answer.status);
	}
	if (answer.aichHash) {
		out.WriteUInt8(OP_AICHFILEHASHANS);
		answer.aichHash->Write(out);
	}
}

HashSet ReadHashSet(CFileDataIO& in)
{
	HashSet hashes{.file = in.ReadHash(), .parts = {}};
	const uint64_t left = in.GetLength() - in.GetPosition();
	// the size tells the two widths of the count apart
	const bool isShort = left % MD4HASH_LENGTH == sizeof(uint16_t);
	const uint64_t count = isShort ? in.ReadUInt16() : in.ReadUInt64();
	if (count != (in.GetLength() - in.GetPosition()) / MD4HASH_LENGTH) {
		throw CInvalidPacket("wrong number of part hashes");
	}
	hashes.parts.reserve(count);
	for (uint64_t part = 0; part < count; ++part) {
		hashes.parts.push_back(in.ReadHash());
	}
	return hashes;
}

void WriteHashSet(CFileDataIO& out, const HashSet& hashes)
{
	out.WriteHash(hashes.file);
	out.WriteUInt64(hashes.parts.size());
	for (const CMD4Hash& hash : hashes.parts) {
		out.WriteHash(hash);
	}
}

FileOpinion ReadFileOpinion(CFileDataIO& in, bool isUnicode)
{
	const uint8_t rating = in.ReadUInt8();
	return {.rating = rating > BEST_RATING ? uint8_t{0} : rating,
	    .comment = OneLine(in.ReadString(isUnicode, sizeof(uint32_t), true).Left(FileOpinion::MAX_COMMENT))};
}

void WriteFileOpinion(CFileDataIO& out, const FileOpinion& opinion, bool isUnicode)
{
	out.WriteUInt8(opinion.rating);
	out.WriteString(opinion.comment.Left(FileOpinion::MAX_COMMENT), EncodingFor(isUnicode), sizeof(uint32_t));
}
