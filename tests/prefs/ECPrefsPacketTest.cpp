/*
 * Checks the way of the preferences through a CEC_Prefs_Packet: it is built from the current
 * settings for a mask of groups, written and read again as for a remote control, and applied.
 * EverythingChanged turns such a packet into one with other values, and ExpectSameSettings
 * compares it with a packet built after a restart. The detail level matters to Apply: in an update
 * a switch is on when its tag is present and off when it is missing, while at full detail the
 * value of the tag counts. Many settings are static members of CPreferences, so two preference
 * objects in one test share them.
 */
#include <set>

#include <gtest/gtest.h>

#include "Settings.h"
#include "libs/ec/cpp/Frame.h"
#include "libs/ec/cpp/TagNames.h"
#include "prefs/ECPrefsPacket.h"

namespace {

constexpr uint32_t ALL_GROUPS = 0xFFFFFFFF;

/// As a remote control would get it.
CECPacket Sent(const CECPacket& packet)
{
	return ReadPacket(WritePacket(packet, false), false);
}

// Puts the settings into a single group and passes the packet through Sent, so that Apply gets
// tags as a receiver has decoded them.
CECPacket WithGroup(ECDetailLevel detail, ECTagName group, std::vector<CECTag> settings)
{
	CECTag tag = CECEmptyTag(group);
	for (CECTag& setting : settings) {
		tag.AddTag(std::move(setting));
	}
	CECPacket packet(EC_OP_SET_PREFERENCES, detail);
	packet.AddTag(std::move(tag));
	return Sent(packet);
}

/// Another value of the same kind that the daemon can store.
CECTag Changed(const CECTag& setting, const std::string& directory)
{
	const uint16_t name = setting.GetTagName();
	// A tag without data is a switch that is on by being there, so it has no value to change.
	if (setting.GetTagDataLen() == 0) {
		return setting;
	}
	switch (name) {
	// These two are flipped, since adding 1 to a switch that is 1 would give 2.
	case EC_TAG_GENERAL_CHECK_NEW_VERSION:
	case EC_TAG_DIRECTORIES_SHARE_HIDDEN:
		return {name, setting.GetInt() == 0};
	// This and the next two are kept in coarser steps, so adding 1 could be lost on storing: a
	// queue size of 5099 is kept as 50 steps of 100.
	case EC_TAG_CORETWEAKS_FILE_BUFFER_SIZE:
		return {name, setting.GetInt() + 15000};
	case EC_TAG_CORETWEAKS_QUEUE_SIZE:
		return {name, setting.GetInt() + 100};
	case EC_TAG_CORETWEAKS_SERVER_KEEPALIVE_TIMEOUT:
		return {name, setting.GetInt() + 60000};
	case EC_TAG_CORETWEAKS_LOG_CATEGORIES: {
		std::string switches = setting.GetStringDataSTL();
		switches.back() = switches.back() == '0' ? '1' : '0';
		return {name, switches};
	}
	// The number in the tag is the count of folders, and their paths follow as child tags.
	case EC_TAG_DIRECTORIES_SHARED: {
		CECTag list(name, 1U);
		list.AddTag(CECTag(EC_TAG_STRING, directory));
		return list;
	}
	// Changes byte 0 only, because bytes 5 and 14 of a user hash have fixed values.
	case EC_TAG_GENERAL_USER_HASH: {
		CMD4Hash hash = setting.GetMD4Data();
		hash[0] ^= 1;
		return {name, hash};
	}
	// The é makes sure that text beyond ASCII survives both the packet and the file.
	default:
		return setting.GetType() == EC_TAGTYPE_STRING ? CECTag(name, setting.GetStringDataSTL() + "é")
		                                              : CECTag(name, setting.GetInt() + 1);
	}
}

/// The whole packet with every value changed and every switch on.
CECPacket EverythingChanged(const CECPacket& settings, const std::string& directory)
{
	CECPacket packet(EC_OP_SET_PREFERENCES, EC_DETAIL_UPDATE);
	for (const CECTag& group : settings.GetChildren()) {
		CECTag changed = CECEmptyTag(group.GetTagName());
		// Goes by number and not by child, because a switch that is off has no tag in the packet.
		// The empty tag added for it turns it on.
		for (uint16_t name = group.GetTagName() + 1U; name < group.GetTagName() + 0x20; ++name) {
			const CECTag* setting = group.GetTagByName(name);
			if (name != EC_TAG_I2P_SERVER_INTERNAL) { // it would hide the router's address
				changed.AddTag(setting == nullptr ? CECEmptyTag(name) : Changed(*setting, directory));
			}
		}
		// These numbers lie outside the range of the loop above, so they are picked from the tags
		// that are present.
		for (const CECTag& setting : group.GetChildren()) {
			if (setting.GetTagName() >= group.GetTagName() + 0x80) { // our own numbers
				changed.AddTag(Changed(setting, directory));
			}
		}
		packet.AddTag(std::move(changed));
	}
	return Sent(packet);
}

/// What stands in the configuration files.
void ExpectSameSettings(const CECPacket& sent, const CECPacket& stored)
{
	const std::set<uint16_t> memoryOnly{EC_TAG_I2P_I2CP_PORT, EC_TAG_FILES_SPARE_SWITCH};
	// Goes through what was stored and not through what was sent, since EverythingChanged also
	// sends empty tags for numbers that may have no setting.
	for (const CECTag& group : stored.GetChildren()) {
		const CECTag& expected = sent.GetTagByNameSafe(group.GetTagName());
		for (const CECTag& setting : group.GetChildren()) {
			if (group.GetTagName() != EC_TAG_PREFS_SRCDROP && !memoryOnly.contains(setting.GetTagName())) {
				EXPECT_EQ(expected.GetTagByNameSafe(setting.GetTagName()), setting) << setting.GetTagName();
			}
		}
	}
}

} // namespace

TEST(PrefsPacket, EverySettingArrivesAndComesBackAfterARestart)
{
	Settings settings;
	std::filesystem::create_directory(settings.File("shared"));
	CPreferences::IncomingDir = CPath(wxString(settings.File("Incoming")));
	const CECPacket sent =
	    EverythingChanged(CEC_Prefs_Packet(settings.Prefs(), ALL_GROUPS), settings.File("shared"));
	CEC_Prefs_Packet::Apply(sent, settings.Prefs());
	settings.Restart();
	const CEC_Prefs_Packet stored(settings.Prefs(), ALL_GROUPS);
	ExpectSameSettings(sent, stored);

	// every group again, but without a tag: switches go off, everything else stays
	CECPacket empty(EC_OP_SET_PREFERENCES, EC_DETAIL_UPDATE);
	for (const CECTag& group : stored.GetChildren()) {
		empty.AddTag(CECEmptyTag(group.GetTagName()));
	}
	CEC_Prefs_Packet::Apply(Sent(empty), settings.Prefs());
	settings.Restart();
	for (const CECTag& group : CEC_Prefs_Packet(settings.Prefs(), ALL_GROUPS).GetChildren()) {
		for (const CECTag& setting : group.GetChildren()) {
			// A switch that is on would come without data, so finding no such tag means that the
			// switches went off.
			EXPECT_GT(setting.GetTagDataLen(), 0) << setting.GetTagName();
		}
	}
}

TEST(PrefsPacket, GroupsComeInTheirOwnOrder)
{
	Settings settings;
	// The mask has three bits set, which gives three groups.
	EXPECT_EQ(Names(CEC_Prefs_Packet(settings.Prefs(), 0x4006)),
	    (std::vector<uint16_t>{EC_TAG_PREFS_GENERAL, EC_TAG_PREFS_I2P, EC_TAG_PREFS_CONNECTIONS}));
	// None of these bits brings a group, so just the detail level remains, which the packet above,
	// made without that argument, does not list.
	EXPECT_EQ(Names(CEC_Prefs_Packet(settings.Prefs(), 0xFFFF8401, EC_DETAIL_UPDATE)),
	    std::vector<uint16_t>{EC_TAG_DETAIL_LEVEL});
}

TEST(PrefsPacket, ObfuscationTagsStandTogether)
{
	Settings settings;
	CPreferences::IsCryptLayerRequested = CPreferences::IsClientCryptLayerRequired = true;
	for (const bool supported : {false, true}) {
		CPreferences::IsClientCryptLayerSupported = supported;
		const CEC_Prefs_Packet packet(settings.Prefs(), 0x0800);
		// The three tags come together or not at all: without support, the two settings that are
		// on stay out as well.
		for (const ECTagName name : {EC_TAG_SECURITY_OBFUSCATION_SUPPORTED,
		         EC_TAG_SECURITY_OBFUSCATION_REQUESTED, EC_TAG_SECURITY_OBFUSCATION_REQUIRED}) {
			EXPECT_EQ(packet.GetChildren().front().GetTagByName(name) != nullptr, supported);
		}
	}
}

TEST(PrefsPacket, AtFullDetailASwitchTakesItsValue)
{
	Settings settings;
	CPreferences::ICH = CPreferences::AICHTrust = true;
	CPreferences::DAPPref = false;
	// The empty tag would turn ICH on in an update, but here it has no value and turns it off.
	// AICHTrust has no tag and keeps its state, where an update would clear it.
	CEC_Prefs_Packet::Apply(WithGroup(EC_DETAIL_FULL, EC_TAG_PREFS_FILES,
	                            {CECEmptyTag(EC_TAG_FILES_ICH), CECTag(EC_TAG_FILES_DAP_PREF, 1U)}),
	    settings.Prefs());
	EXPECT_FALSE(CPreferences::ICH);
	EXPECT_TRUE(CPreferences::AICHTrust);
	EXPECT_TRUE(CPreferences::DAPPref);
}

TEST(PrefsPacket, OddValuesAreCutClampedOrIgnored)
{
	Settings settings;
	const CMD4Hash user = CPreferences::UserHash;
	const CPath incoming = CPreferences::IncomingDir;
	CPreferences::WebPassword = wxString(32, 'A');
	const auto apply = [&settings](ECTagName group, std::vector<CECTag> values) {
		CEC_Prefs_Packet::Apply(WithGroup(EC_DETAIL_UPDATE, group, std::move(values)), settings.Prefs());
	};
	apply(EC_TAG_PREFS_CONNECTIONS, {CECTag(EC_TAG_CONN_SLOT_ALLOCATION, 0U)});
	EXPECT_EQ(CPreferences::SlotAllocation, 1);
	// Unlike 0, which is raised to 1, this is cut to 16 bits: 70000 - 65536 = 4464.
	apply(EC_TAG_PREFS_CONNECTIONS, {CECTag(EC_TAG_CONN_SLOT_ALLOCATION, 70000U)});
	EXPECT_EQ(CPreferences::SlotAllocation, 4464);

	// 3840000 / 15000 = 256 does not fit in a byte and is clamped to 255, where a cut would give
	// 0. 5099 / 100 is rounded down to 50.
	apply(EC_TAG_PREFS_CORETWEAKS,
	    {CECTag(EC_TAG_CORETWEAKS_FILE_BUFFER_SIZE, 3840000U), CECTag(EC_TAG_CORETWEAKS_QUEUE_SIZE, 5099U)});
	EXPECT_EQ(CPreferences::FileBufferSizePref, 255);
	EXPECT_EQ(CPreferences::QueueSizePref, 50);

	apply(EC_TAG_PREFS_GENERAL, {CECTag(EC_TAG_GENERAL_USER_HASH, CMD4Hash())});
	apply(EC_TAG_PREFS_GENERAL, {CECTag(EC_TAG_GENERAL_USER_HASH, "text")});
	EXPECT_EQ(CPreferences::UserHash, user);
	apply(EC_TAG_PREFS_DIRECTORIES, {CECTag(EC_TAG_DIRECTORIES_INCOMING, "")});
	EXPECT_EQ(CPreferences::IncomingDir, incoming);
	CECTag shared(EC_TAG_DIRECTORIES_SHARED, 3U);
	// The empty path is dropped, and so is the one with a line break: shared folders are saved one
	// to a line, so it would come back as two.
	for (const char* path : {"", "films\n/etc", "/films"}) {
		shared.AddTag(CECTag(EC_TAG_STRING, path));
	}
	apply(EC_TAG_PREFS_DIRECTORIES, {shared});
	EXPECT_EQ(settings.Prefs().GetSharedFolders(), std::vector<CPath>{CPath("/films")});
	apply(EC_TAG_PREFS_WEBSERVER, {CECTag(EC_TAG_PASSWORD_HASH, "text")});
	EXPECT_EQ(CPreferences::WebPassword, wxString(32, 'A'));
	apply(EC_TAG_PREFS_WEBSERVER, {CECTag(EC_TAG_PASSWORD_HASH, CMD4Hash())});
	EXPECT_EQ(CPreferences::WebPassword, wxString(32, '0'));
}

TEST(PrefsPacket, WebPasswordsTravelAsDigests)
{
	Settings settings;
	CPreferences::WebPassword = wxString(32, 'a');
	CPreferences::WebPasswordLow = wxString(32, 'b');
	CPreferences::WebUseLowRightsUser = true;
	const CECPacket sent = Sent(CEC_Prefs_Packet(settings.Prefs(), 0x0010, EC_DETAIL_UPDATE));
	CPreferences::WebPassword = CPreferences::WebPasswordLow = "";
	CEC_Prefs_Packet::Apply(sent, settings.Prefs());
	// The 32 hex digits travel as a hash of 16 bytes and are written out in capitals, so a comes
	// back as A.
	EXPECT_EQ(CPreferences::WebPassword, wxString(32, 'A'));
	EXPECT_EQ(CPreferences::WebPasswordLow, wxString(32, 'B'));
	EXPECT_TRUE(CPreferences::WebUseLowRightsUser);
}

TEST(PrefsPacket, AWebPasswordThatTheUserHasWrittenInWordsSurvivesAChangeBesideIt)
{
	Settings settings;
	CPreferences::WebPassword = "my cat";
	// These words are not 32 hex digits and cannot travel as a hash. Applying the packet must not
	// clear them.
	const CECPacket told = Sent(CEC_Prefs_Packet(settings.Prefs(), ALL_GROUPS));
	ASSERT_TRUE(CEC_Prefs_Packet::Apply(told, settings.Prefs()));
	EXPECT_EQ(CPreferences::WebPassword, "my cat");
}

TEST(PrefsPacket, ANewPasswordForRemoteControlsReachesTheDaemonWhichNeverTellsIt)
{
	Settings settings;
	// Plays the window, while settings.Prefs() is the daemon. Both share the static ECPassword, so
	// it is set to B before the packet is applied: otherwise the check for A would prove nothing.
	CPreferences window;
	CPreferences::ECPassword = wxString(32, 'A');
	const CECPacket fromWindow = Sent(CEC_Prefs_Packet(window, 0x0010, EC_DETAIL_UPDATE));
	CPreferences::ECPassword = wxString(32, 'B');
	CEC_Prefs_Packet::Apply(fromWindow, settings.Prefs());
	EXPECT_EQ(CPreferences::ECPassword, wxString(32, 'A'));

	const CECPacket fromDaemon = Sent(CEC_Prefs_Packet(settings.Prefs(), 0x0010, EC_DETAIL_UPDATE));
	const CECTag& group = fromDaemon.GetTagByNameSafe(EC_TAG_PREFS_WEBSERVER);
	EXPECT_EQ(group.GetTagByName(EC_TAG_REMOTECONTROL_PASSWORD), nullptr);
	CEC_Prefs_Packet::Apply(fromDaemon, settings.Prefs());
	EXPECT_EQ(CPreferences::ECPassword, wxString(32, 'A'));
	// The same packet without a password acts differently on each side: the daemon has kept its
	// own, the window forgets the one it sent.
	CEC_Prefs_Packet::Apply(fromDaemon, window);
	EXPECT_EQ(CPreferences::ECPassword, "") << "else the window would send it again and again";
}
