#include "daemon/transfers/messages/Hello.h"

#include "daemon/transfers/messages/SecureIdent.h"
#include "data/ProtocolNumbers.h"
#include "data/Tag.h"
#include "libs/common/Exceptions.h"
#include "libs/common/Format.h"
#include "libs/common/StringFunctions.h"

namespace {

constexpr uint8_t OUR_CLIENT = 7;         ///< our program among those that speak this protocol
constexpr uint32_t OUR_VERSION = 0x40D05; ///< 2.3.2.5
constexpr uint32_t PROTOCOL_VERSION = 60;
constexpr uint8_t INFO_VERSION = 0x47;
constexpr const char* OUR_MOD = "Orvex SVN";
constexpr uint32_t TRAILER_SIZE = 4;
constexpr uint32_t ML_TRAILER = 0x4B444C4D;
constexpr std::size_t MAX_TEXT = 250; ///< of a stranger that we keep

enum InfoProtocol : uint8_t { INFO_CAPABILITIES = 1, INFO_OS = 0xFF };

/// The bits at a place in a word of options.
uint8_t Bits(uint64_t word, unsigned place, unsigned count = 1)
{
	return static_cast<uint8_t>(word >> place & ((1U << count) - 1));
}

wxString StrangersText(const wxString& text)
{
	return OneLine(text.Left(MAX_TEXT));
}

wxString ModText(const CTag& tag)
{
	if (tag.IsStr()) {
		return StrangersText(tag.GetStr());
	}
	return tag.IsInt() ? wxString(CFormat("ModID=%u") % tag.GetInt()) : "ModID=<Unknown>";
}

uint32_t MiscOptions1(const OwnHello& own)
{
	constexpr uint32_t ALWAYS = 0x34103212;
	return ALWAYS | (own.hasIdentity ? uint32_t{ALL_SIGNATURES} << 16 : 0) |
	       (own.hidesSharedFiles ? 1U << 2 : 0);
}

uint32_t MiscOptions2(const OwnHello& own)
{
	constexpr uint32_t ALWAYS = 0x438;
	return ALWAYS | uint32_t{own.obfuscation.ToByte()} << 7;
}

void ReadMiscOptions1(PeerInfo& info, uint64_t word)
{
	info.aichVersion = Bits(word, 29, 3);
	info.unicodeSupport = Bits(word, 28) != 0;
	info.udpVer = Bits(word, 24, 4);
	info.dataCompVer = Bits(word, 20, 4);
	info.secIdentVer = Bits(word, 16, 4);
	info.sourceExchangeVer = Bits(word, 12, 4);
	info.extendedRequestsVer = Bits(word, 8, 4);
	info.acceptCommentVer = Bits(word, 4, 4);
	info.noViewSharedFiles = Bits(word, 2) != 0;
	info.multiPacket = Bits(word, 1) != 0;
}

void ReadMiscOptions2(PeerInfo& info, uint64_t word)
{
	info.directUdpCallback = Bits(word, 12) != 0;
	info.supportsCaptcha = Bits(word, 11) != 0;
	info.supportsSourceEx2 = Bits(word, 10) != 0;
	info.obfuscation = ObfuscationOptions::FromByte(word >> 7);
	info.supportsExtMultiPacket = Bits(word, 5) != 0;
	info.supportsLargeFiles = Bits(word, 4) != 0;
	info.kadVersion = Bits(word, 0, 4);
}

void ReadVersion(PeerInfo& info, uint64_t word)
{
	info.compatibleClient = static_cast<uint32_t>(word >> 24) & 0xFF;
	info.version = static_cast<uint32_t>(word) & 0xFFFFFF;
	info.peldaVersion = PeerInfo::NEW_VERSION;
	info.sharedDirectories = true;
	info.extProtocol = true;
}

void ReadHelloTag(PeerInfo& info, const CTag& tag)
{
	switch (tag.GetNameId()) {
	case CT_NAME:
		info.userName = StrangersText(tag.GetStr());
		break;
	case CT_VERSION:
		info.version = static_cast<uint32_t>(tag.GetInt());
		break;
	case CT_PELDACOMPAT_OPTIONS:
		info.osInfoSupport = Bits(tag.GetInt(), 0) != 0;
		info.valueBasedTypeTags = Bits(tag.GetInt(), 1) != 0;
		break;
	case CT_PELDA_MISCOPTIONS1:
		ReadMiscOptions1(info, tag.GetInt());
		break;
	case CT_PELDA_MISCOPTIONS2:
		ReadMiscOptions2(info, tag.GetInt());
		break;
	case CT_PELDA_VERSION:
		ReadVersion(info, tag.GetInt());
		break;
	case ET_UDPDEST:
		info.udpDest = tag.GetAddress();
		break;
	case ET_MOD_VERSION:
		info.modString = ModText(tag);
		break;
	default: // servers, and what later versions may tell
		break;
	}
}

void ReadInfoTag(PeerInfo& info, const CTag& tag)
{
	const auto version = [&] { return static_cast<uint8_t>(tag.GetInt()); };
	switch (tag.GetNameId()) {
	case ET_COMPRESSION:
		info.dataCompVer = version();
		break;
	case ET_UDPDEST:
		info.udpDest = tag.GetAddress();
		break;
	case ET_UDPVER:
		info.udpVer = version();
		break;
	case ET_SOURCEEXCHANGE:
		info.sourceExchangeVer = version();
		break;
	case ET_COMMENTS:
		info.acceptCommentVer = version();
		break;
	case ET_EXTENDEDREQUEST:
		info.extendedRequestsVer = version();
		break;
	case ET_COMPATIBLECLIENT:
		info.compatibleClient = static_cast<uint32_t>(tag.GetInt());
		break;
	case ET_FEATURES:
		info.secIdentVer = Bits(tag.GetInt(), 0, 3);
		break;
	case ET_MOD_VERSION:
		info.modString = ModText(tag);
		break;
	default: // what later versions may tell
		break;
	}
}

/// Old clients don't say what goes without saying in their version.
void AddWhatFollowsFromVersion(PeerInfo& info)
{
	if (info.dataCompVer == 0) {
		info.sourceExchangeVer = 0;
		info.extendedRequestsVer = 0;
		info.acceptCommentVer = 0;
		info.udpDest = CI2PAddress();
	}
	if (info.peldaVersion == 0x23 || info.peldaVersion == 0x24) {
		info.udpVer = 1;
	}
	if (info.peldaVersion >= 0x22 && info.peldaVersion <= 0x24) {
		info.sourceExchangeVer = 1;
	}
	if (info.peldaVersion == 0x24) {
		info.acceptCommentVer = 1;
	}
	if (info.peldaVersion > 0x27 && !info.isML) {
		info.sharedDirectories = true;
	}
}

template <typename... Tags>
void WriteTags(CFileDataIO& out, const Tags&... tags)
{
	out.WriteUInt32(sizeof...(tags));
	(out.WriteTag(tags), ...);
}

} // namespace

void WriteHelloAnswer(CFileDataIO& out, const OwnHello& own)
{
	out.WriteHash(own.userHash);
	WriteTags(out, CTagString(CT_NAME, own.nick), CTagInt64(CT_VERSION, PROTOCOL_VERSION),
	    CTagAddress(ET_UDPDEST, own.udpDest),
	    CTagInt64(CT_PELDA_VERSION, uint32_t{OUR_CLIENT} << 24 | OUR_VERSION),
	    CTagInt64(CT_PELDA_MISCOPTIONS1, MiscOptions1(own)),
	    CTagInt64(CT_PELDA_MISCOPTIONS2, MiscOptions2(own)), CTagInt64(CT_PELDACOMPAT_OPTIONS, 1),
	    CTagString(ET_MOD_VERSION, OUR_MOD));
}

void WriteHello(CFileDataIO& out, const OwnHello& own)
{
	out.WriteUInt8(MD4HASH_LENGTH);
	WriteHelloAnswer(out, own);
}

ReceivedHello ReadHelloAnswer(CFileDataIO& in, const PeerInfo& known)
{
	ReceivedHello hello{.info = known};
	PeerInfo& info = hello.info;
	info.userHash = in.ReadHash();
	for (uint32_t left = in.ReadUInt32(); left > 0; --left) {
		const CTag tag = in.ReadTag(true);
		ReadHelloTag(info, tag);
		hello.isExtended |= tag.GetNameId() == CT_PELDA_VERSION;
	}
	if (in.GetLength() - in.GetPosition() == TRAILER_SIZE) {
		info.isML = in.ReadUInt32() == ML_TRAILER;
		info.isHybrid = !info.isML;
		info.sharedDirectories |= info.isHybrid;
	}
	return hello;
}

ReceivedHello ReadHello(CFileDataIO& in)
{
	if (in.ReadUInt8() != MD4HASH_LENGTH) {
		throw CInvalidPacket("Invalid Hello packet: Other userhash sizes than 16 are not implemented");
	}
	return ReadHelloAnswer(in, PeerInfo());
}

void WritePeldaInfo(CFileDataIO& out, const OwnHello& own)
{
	out.WriteUInt8(INFO_VERSION);
	out.WriteUInt8(INFO_CAPABILITIES);
	WriteTags(out, CTagInt64(ET_COMPRESSION, 1), CTagInt64(ET_UDPVER, 4),
	    CTagAddress(ET_UDPDEST, own.udpDest), CTagInt64(ET_SOURCEEXCHANGE, 3), CTagInt64(ET_COMMENTS, 1),
	    CTagInt64(ET_EXTENDEDREQUEST, 2), CTagInt64(ET_FEATURES, own.hasIdentity ? ALL_SIGNATURES : 0),
	    CTagInt64(ET_COMPATIBLECLIENT, OUR_CLIENT), CTagString(ET_MOD_VERSION, OUR_MOD));
}

void WriteOSInfo(CFileDataIO& out)
{
	out.WriteUInt8(INFO_VERSION);
	out.WriteUInt8(INFO_OS);
	WriteTags(out, CTagString(ET_OS_INFO, "Linux")); // any more could tell who we are
}

ReceivedInfo ReadPeldaInfo(CFileDataIO& in, const PeerInfo& known)
{
	ReceivedInfo received{.info = known};
	PeerInfo& info = received.info;
	const uint8_t version = in.ReadUInt8();
	const uint8_t protocol = in.ReadUInt8();
	const uint32_t count = in.ReadUInt32();
	received.isOSInfo = protocol == INFO_OS;
	if (!received.isOSInfo) {
		info.compatibleClient = 0;
		info.peldaVersion = version == 0x2B ? uint8_t{0x22} : version;
		info.extProtocol = protocol == INFO_CAPABILITIES;
	}
	if (!received.isOSInfo && !info.extProtocol) {
		return received;
	}
	for (uint32_t left = count; left > 0; --left) {
		const CTag tag = in.ReadTag(true);
		if (!received.isOSInfo) {
			ReadInfoTag(info, tag);
		} else if (tag.GetNameId() == ET_OS_INFO) {
			info.osInfo = StrangersText(tag.GetStr());
		}
	}
	if (!received.isOSInfo) {
		AddWhatFollowsFromVersion(info);
	}
	return received;
}
