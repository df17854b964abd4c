/*
 * Works out which program a peer runs, and which version, from what the peer has told of itself.
 * IdentifyProgram first looks for a user name, then at the marks in the user hash. With the family
 * mark, NameFamilyMember picks code and name, and ReadFamilyVersion then formats the version to
 * suit that code. Without it, IdentifyStranger goes by the flags and the other marks. Both ways
 * give a version number on one scale, so that versions of a program can be compared.
 */
#include "daemon/transfers/peers/PeerProgram.h"

#include <wx/intl.h>

#include "daemon/transfers/messages/PeerInfo.h"
#include "data/DataToText.h"
#include "libs/common/Format.h"

namespace {

// Codes of programs, as ClientSoftwareToString names them.
enum Software : uint8_t {
	// IdentifyProgram compares these numbers with the compatibleClient that a peer sends, so they
	// can't be renumbered.
	SO_PELDA = 0,
	SO_VARK = 2,
	SO_TARVO = 3,
	SO_PELDAPLUS = 5,
	SO_HYDRANODE = 6,
	SO_ORVEX = 7,
	SO_NEW_MLDONKEY = 10,
	SO_LPHANT = 20,
	SO_EDONKEYHYBRID = 50,
	SO_EDONKEY = 51,
	SO_OLD_MLDONKEY = 52,
	SO_OLD_PELDA = 53,
	SO_UNKNOWN = 54,
	SO_NEW_MLDONKEY2 = 152,
	SO_COMPATIBLE = 255,
};

/// Old versions count in steps, so that newer ones are larger.
constexpr uint32_t MAJOR = 100'000;
constexpr uint32_t MINOR = 1'000;
constexpr uint32_t UPDATE = 100;

/// Programs of one family mark the user hashes that they make.
enum class HashType { Family, MLDonkey, OldPelda, Other };

// Two bytes, at index 5 and 14, must both fit. A hash of random bytes has a given mark about once
// in 65,536 times.
HashType GetHashType(const CMD4Hash& userHash)
{
	if (userHash[5] == 14 && userHash[14] == 'o') {
		return HashType::Family;
	}
	if (userHash[5] == 'M' && userHash[14] == 'L') {
		return HashType::MLDonkey;
	}
	return userHash[5] == 13 && userHash[14] == 'n' ? HashType::OldPelda : HashType::Other;
}

void SetSoftware(PeerProgram& program, Software code)
{
	program.software = code;
	program.name = ClientSoftwareToString(code);
}

struct Version {
	uint32_t major = 0;
	uint32_t minor = 0;
	uint32_t update = 0;
};

// The number of digits tells the layout, so the largest is tested first. The leading digit is one
// more than the major version, hence the - 1: 10512 gives 0, 51 and 2, and 1051 gives 0 and 51.
// Shorter words have no major part: 501 gives minor 50 and update 1.
Version ReadHybridVersion(uint32_t word)
{
	if (word > 100'000) {
		return {.major = word / 100'000 - 1, .minor = word % 100'000 / 100, .update = word % 100};
	}
	if (word > 10'000) {
		return {.major = word / 10'000 - 1, .minor = word % 10'000 / 10, .update = word % 10};
	}
	if (word > 1'000) {
		return {.major = word / 1'000 - 1, .minor = word % 1'000};
	}
	return word > 100 ? Version{.minor = word / 10, .update = word % 10} : Version{.minor = word};
}

void IdentifyStranger(PeerProgram& program, const PeerInfo& info, HashType hashType)
{
	const uint32_t word = info.version;
	if (info.isHybrid) {
		SetSoftware(program, SO_EDONKEYHYBRID);
		const Version version = ReadHybridVersion(word);
		program.version = version.major * MAJOR + version.minor * MINOR + version.update * UPDATE;
		program.versionText =
		    version.update != 0
		        ? wxString(CFormat("v%u.%u.%u") % version.major % version.minor % version.update)
		        : wxString(CFormat("v%u.%u") % version.major % version.minor);
	} else if (info.isML || hashType == HashType::MLDonkey || hashType == HashType::OldPelda) {
		SetSoftware(program, info.isML || hashType == HashType::MLDonkey ? SO_OLD_MLDONKEY : SO_OLD_PELDA);
		program.version = word * MINOR;
		program.versionText = CFormat("v0.%u") % word;
	} else {
		SetSoftware(program, SO_EDONKEY);
		// A word of 5100 becomes 51,000, which is shown as v0.51.
		program.version = word * 10;
		program.versionText = CFormat("v%u.%u") % (program.version / MAJOR) % (program.version / MINOR % 100);
	}
}

bool IsZindo(const PeerInfo& info)
{
	return info.modString.Lower().Contains("zindo") || info.userName.Contains("zindo.");
}

/// The name of a program that says itself which one it is.
void NameFamilyMember(PeerProgram& program, const PeerInfo& info)
{
	program.software = static_cast<uint8_t>(info.compatibleClient);
	program.name = ClientSoftwareToString(info.compatibleClient);
	// Must come before the mod string replaces the name. The return also keeps the new SO_VARK
	// code away from the version check below, which is for peers that sent this code themselves.
	if (info.compatibleClient == SO_PELDA && IsZindo(info)) {
		program.software = SO_VARK;
		program.name =
		    info.modString.empty() ? wxString(_("Zindo (Fake Pelda)")) : info.modString + _(" (Fake Pelda)");
		return;
	}
	if (!info.modString.empty() && info.compatibleClient != SO_PELDA) {
		program.name = info.modString;
	}
	if (info.compatibleClient == SO_VARK && info.peldaVersion > 38 &&
	    info.peldaVersion != PeerInfo::NEW_VERSION) {
		program.name += CFormat(_(" (Fake Pelda version %#x)")) % info.peldaVersion;
	}
	// The name is still empty when ClientSoftwareToString gave none for the code and no mod string
	// filled it. Then the flags decide, and failing these the name shows the code in hex.
	if (!program.name.empty()) {
		return;
	}
	if (info.isML || info.isHybrid) {
		SetSoftware(program, info.isML ? SO_OLD_MLDONKEY : SO_EDONKEYHYBRID);
	} else {
		SetSoftware(program, SO_COMPATIBLE);
		program.name = CFormat("%s(%#x)") % program.name % info.compatibleClient;
	}
}

wxString NewVersionText(uint8_t software, const Version& version, uint32_t build)
{
	switch (software) {
	case SO_VARK:
	case SO_TARVO:
	case SO_HYDRANODE:
	case SO_NEW_MLDONKEY:
	case SO_OLD_MLDONKEY:
	case SO_NEW_MLDONKEY2:
		return CFormat("v%u.%u.%u") % version.major % version.minor % version.update;
	case SO_PELDAPLUS: {
		wxString text = CFormat("v%u") % version.major;
		if (version.minor != 0) {
			text += CFormat(".%u") % version.minor;
		}
		if (version.update != 0) {
			// Here update 0 has no letter and 1 is 'a'. In the default case below, 0 is already
			// 'a' and 1 is 'b'.
			text += static_cast<char>('a' - 1 + version.update);
		}
		return text;
	}
	case SO_ORVEX:
		return CFormat("v%u.%u.%u.%u") % version.major % version.minor % version.update % build;
	case SO_LPHANT:
		// Major 1, minor 5 and update 0 give " v0.05a".
		return CFormat(" v%u.%.2u%c") % (static_cast<int>(version.major) - 1) % version.minor %
		       static_cast<char>('a' + version.update);
	default:
		return CFormat("v%u.%u%c") % version.major % version.minor % static_cast<char>('a' + version.update);
	}
}

// Needs the code that NameFamilyMember has set, since the text depends on it. A peldaVersion of 0
// leaves the version as it is.
void ReadFamilyVersion(PeerProgram& program, const PeerInfo& info)
{
	if (info.peldaVersion == 0) {
		return;
	}
	if (info.peldaVersion == PeerInfo::NEW_VERSION) {
		const uint32_t word = info.version;
		// From the top: 7 bits major, 7 minor, 3 update, and the lowest 7 are the build. The word
		// 51328 is 50 << 10 plus 1 << 7, so it gives 0, 50 and 1, and the number 50,100.
		const Version version{
		    .major = word >> 17 & 0x7F, .minor = word >> 10 & 0x7F, .update = word >> 7 & 7};
		program.version = version.major * MAJOR + version.minor * MINOR + version.update * UPDATE;
		program.versionText = NewVersionText(program.software, version, word & 0x7F);
		return;
	}
	// Each hex digit stands for a decimal one: 0x44 gives 44, so 44,000 and "v0.44".
	const uint32_t number = (info.peldaVersion & 0xFU) + (info.peldaVersion >> 4U) * 10;
	program.version = number * MINOR;
	switch (program.software) {
	case SO_TARVO:
	case SO_ORVEX:
		program.versionText = CFormat(_("1.x (based on Pelda v0.%u)")) % number;
		break;
	case SO_LPHANT:
		program.versionText = "< v0.05";
		break;
	default:
		program.versionText = CFormat("v0.%u") % number;
	}
}

} // namespace

bool IsOfOurFamily(const CMD4Hash& userHash)
{
	return GetHashType(userHash) == HashType::Family;
}

PeerProgram IdentifyProgram(const PeerInfo& info)
{
	PeerProgram program;
	program.system = info.osInfo;
	if (info.userName.empty()) {
		program.software = SO_UNKNOWN;
		program.name = program.versionText = _("Unknown");
		return program;
	}
	const HashType hashType = GetHashType(info.userHash);
	if (hashType == HashType::Family) {
		NameFamilyMember(program, info);
		ReadFamilyVersion(program, info);
	} else {
		IdentifyStranger(program, info, hashType);
	}
	return program;
}
