/*
 * Checks how settings are loaded, saved and corrected, and how limits, filters and router options
 * are derived from them. A typical test sets static members of CPreferences and saves, or hands a
 * written file to RestartWith, then starts again and reads the members. Others damage files, fill
 * the disk, take a folder away or move the home, to see that nothing the user had chosen is lost.
 * Since the values are static, the tests without a Settings object set up for themselves what they
 * depend on.
 */
#include "prefs/Preferences.h"

#include <array>

#include <gtest/gtest.h>

#include "Settings.h"
#include "prefs/DiskQuestion.h"
#include "support/CapturedLog.h"
#include "support/FullDisk.h"

namespace {

namespace fs = std::filesystem;

template <typename Value>
struct Case {
	std::string stored;
	Value expected;
};

std::string Utf8(const wxString& text)
{
	return text.utf8_string();
}

} // namespace

TEST(Preferences, SettingsComeBackAfterARestart)
{
	Settings settings;
	// By default wxConfig puts environment variables in the place of names such as $HOME when it
	// reads a text. These have to come back as they were typed, like the quotes and brackets
	// below.
	CPreferences::Nick = wxString::FromUTF8("é $HOME ${USER}");
	CPreferences::WebPath = "/opt/my \"web\"/$(id)";
	CPreferences::IncomingDir = CPath(wxString::FromUTF8("/data/日本"));
	CPreferences::CryptoKadUDPKey = 4294967295;
	CPreferences::MaxUpload = 65000;
	CPreferences::AICHTrust = true;
	CPreferences::ICH = false;
	settings.Prefs().Save();

	settings.Restart();
	EXPECT_EQ(Utf8(CPreferences::Nick), "é $HOME ${USER}");
	EXPECT_EQ(Utf8(CPreferences::WebPath), "/opt/my \"web\"/$(id)");
	EXPECT_EQ(Utf8(CPreferences::IncomingDir.GetRaw()), "/data/日本");
	EXPECT_EQ(CPreferences::CryptoKadUDPKey, 4294967295);
	EXPECT_EQ(CPreferences::MaxUpload, 65000);
	EXPECT_TRUE(CPreferences::AICHTrust);
	EXPECT_FALSE(CPreferences::ICH);
}

TEST(Preferences, AnyPaddingStaysThatWhenWeChooseOne)
{
	Settings settings;
	settings.RestartWith("orvex.conf", "[Obfuscation]\nCryptoPaddingLenght=255\n");
	// 255 in the file leaves the choice of a padding to the program. The choice must not be saved
	// in its place, or it would be fixed from then on.
	EXPECT_LT(CPreferences::MaxPadding, 254);
	settings.Prefs().Save();
	EXPECT_NE(settings.Content("orvex.conf").find("CryptoPaddingLenght=255"), std::string::npos);
}

TEST(Preferences, OddValuesAreReadAsEver)
{
	Settings settings;
	// The level is a byte, so 300 - 256 = 44 and -1 becomes 255. A blank behind the number does no
	// harm, but what is no number, or is too large like 4294967295, gives the default of 127.
	for (const auto& [stored, expected] : std::vector<Case<int>>{
	         {"300", 44}, {"-1", 255}, {"7 ", 7}, {"7a", 127}, {"", 127}, {"4294967295", 127}}) {
		settings.RestartWith("orvex.conf", "[Pelda]\nFilterLevel=" + stored + "\n");
		EXPECT_EQ(CPreferences::FilterLevel, expected) << stored;
	}
	// Just the exact text 1 is true. Other text does not bring back the default, which is true for
	// ICH, but gives false.
	for (const auto& [stored, expected] :
	    std::vector<Case<bool>>{{"1", true}, {"0", false}, {"true", false}, {"01", false}, {"", false}}) {
		settings.RestartWith("orvex.conf", "[Pelda]\nICH=" + stored + "\n");
		EXPECT_EQ(CPreferences::ICH, expected) << stored;
	}
}

TEST(Preferences, DirectoriesBelowAnyHomeAreTakenAsTheyAre)
{
	const TempDir empty;
	const wxString home = wxString::FromUTF8("/home/Jörg 日/.Orvex/");
	CPreferences::CreateConfigItems(home);
	// The directory is empty, so there is no file to read and TempDir gets its default below the
	// given home.
	CPreferences::LoadAllItems(*CConfigFile::Open(empty.File("orvex.conf")));
	EXPECT_EQ(CPreferences::TempDir.GetRaw(), home + "Temp");
	// The items are static and were made for this home, so they must not be left to the next test.
	CPreferences::ClearConfigItems();
}

TEST(Preferences, DirectoriesMayBeWrittenByHand)
{
	Settings settings;
	const std::string folder = settings.File("Jörg");
	fs::create_directory(folder);
	settings.RestartWith("shareddir.dat", folder + "\n");
	ASSERT_EQ(settings.Prefs().GetSharedFolders().size(), 1);
	EXPECT_EQ(Utf8(settings.Prefs().GetSharedFolders()[0].GetRaw()), folder);
	settings.RestartWith("orvex.conf", "[Pelda]\nIncomingDir=" + folder + "/new\n");
	EXPECT_EQ(Utf8(CPreferences::IncomingDir.GetRaw()), folder + "/new");
}

TEST(Preferences, OldKeysAreMovedForGood)
{
	Settings settings;
	settings.RestartWith("orvex.conf", "[Pelda]\nExecOnCompletion=1\nExecOnCompletionCommand=ding %FILE\n"
	                                   "[SkinGUIOptions]\nSkin=dark\nUseSkinFiles=0\n");
	// The first start moves the old keys, and this one shows that they stay moved. UseSkinFiles=0
	// meant that the named skin was not in use, so Skin has to end up empty.
	settings.Restart();
	const std::string content = settings.Content("orvex.conf");
	EXPECT_EQ(content.find("ExecOnCompletion"), content.npos);
	EXPECT_NE(content.find("CoreCommand=ding %FILE"), content.npos);
	EXPECT_NE(content.find("CoreEnabled=1"), content.npos);
	EXPECT_EQ(CPreferences::Skin, "");
}

TEST(Preferences, OnlyWhoRemovesHisKeyIsSomebodyNew)
{
	Settings settings;
	EXPECT_TRUE(CPreferences::IsNewcomer);
	settings.Prefs().Save();
	settings.Restart();
	EXPECT_FALSE(CPreferences::IsNewcomer) << "there was no router yet, but his downloads wait";
	// This file has no tcpPrivKey at all, while the file saved above does have the entry, even if
	// it is empty.
	settings.RestartWith("orvex.conf", "[i2p]\nudpPrivKey=x\n");
	EXPECT_TRUE(CPreferences::IsNewcomer);
}

TEST(Preferences, AUserKeepsHisHash)
{
	Settings settings;
	const CMD4Hash hash = CPreferences::UserHash;
	// Bytes 5 and 14 are the same in the hash of each user.
	EXPECT_EQ(hash[5], 14);
	EXPECT_EQ(hash[14], 111);
	settings.Restart();
	EXPECT_EQ(CPreferences::UserHash, hash);
}

TEST(Preferences, ADamagedUserHashCostsNothingElse)
{
	Settings settings;
	const std::string folder = settings.File("Füße");
	fs::create_directory(folder);
	settings.Prefs().SetSharedFolders({CPath(wxString::FromUTF8(folder))});
	settings.Prefs().Save();
	const CMD4Hash hash = CPreferences::UserHash;

	// The first is too short for a hash of 16 bytes, the second long enough but all zeros. Both
	// lead to a message, a new hash and a copy of the bad file under another name.
	for (const std::string& damaged : {std::string("half"), std::string(17, '\0')}) {
		const CapturedLog log;
		settings.RestartWith("preferences.dat", damaged);
		EXPECT_TRUE(log.Contains("Error while reading userhash: "));
		EXPECT_NE(CPreferences::UserHash, hash);
		EXPECT_EQ(settings.Content("preferences.dat.damaged"), damaged);
	}

	settings.Restart();
	ASSERT_EQ(settings.Prefs().GetSharedFolders().size(), 1);
	EXPECT_EQ(Utf8(settings.Prefs().GetSharedFolders()[0].GetRaw()), folder);
}

TEST(Preferences, SharedFoldersOutliveAStartWithoutThem)
{
	Settings settings;
	const std::string latin = settings.File("J\xF6rg"); // a name that is not UTF-8
	const std::string blank = settings.File("ends in a blank ");
	fs::create_directory(blank);
	settings.Prefs().SetSharedFolders({CPath(wxString(latin.c_str(), *wxConvFileName)), CPath(blank)});
	settings.Prefs().Save();

	// The first folder has not been made yet, so this start does not find it. It has to stay in
	// the list all the same, even when the list is read, set and saved again.
	settings.Restart();
	settings.Prefs().SetSharedFolders(settings.Prefs().GetSharedFolders()); // as a remote control does
	settings.Prefs().Save();

	// Now that both exist, their names are compared byte by byte: no conversion of the first to
	// UTF-8, no trimming of the blank in the second.
	fs::create_directory(latin);
	settings.Restart();
	ASSERT_EQ(settings.Prefs().GetSharedFolders().size(), 2);
	EXPECT_EQ(settings.Prefs().GetSharedFolders()[0].GetNative(), latin);
	EXPECT_EQ(settings.Prefs().GetSharedFolders()[1].GetNative(), blank);
}

TEST(Preferences, TheDiskIsAskedOnceForThousandsOfSharedFolders)
{
	Settings settings;
	std::string folders;
	for (int i = 0; i < 3000; ++i) {
		folders += "/media/disk/J\xF6rg " + std::to_string(i) + "\n";
	}
	WriteWholeFile(settings.File("shareddir.dat"), folders);
	int questions = 0;
	// Puts a counting function in the place of the global askDisk. The old one returns right after
	// the reload, because the lambda refers to variables of this test.
	const auto ask = std::exchange(askDisk, [&](const CPath&, const std::function<bool()>& question) {
		++questions;
		return question();
	});
	settings.Prefs().ReloadSharedFolders();
	askDisk = ask;
	EXPECT_EQ(settings.Prefs().GetSharedFolders().size(), 3000);
	EXPECT_EQ(questions, 1);
}

TEST(Preferences, ADirectoryStandsInWithoutAffectingTheFile)
{
	Settings settings;
	settings.RestartWith("orvex.conf", "[Pelda]\nTempDir=/media/disk/Temp\n");
	CPreferences::StandIn(CPreferences::TempDir, CPath("/tmp"));
	EXPECT_EQ(CPreferences::TempDir.GetRaw(), "/tmp");
	EXPECT_TRUE(settings.Prefs().Save());
	settings.Restart();
	EXPECT_EQ(CPreferences::TempDir.GetRaw(), "/media/disk/Temp");

	CPreferences::StandIn(CPreferences::TempDir, CPath("/tmp"));
	CPreferences::TempDir = CPath("/chosen"); // by a remote control
	EXPECT_TRUE(settings.Prefs().Save());
	settings.Restart();
	EXPECT_EQ(CPreferences::TempDir.GetRaw(), "/chosen");
}

TEST(Preferences, FoldersFollowAHomeThatHasMoved)
{
	Settings settings;
	const std::string bob = settings.File("bob");
	const std::string ann = settings.File("ann");
	fs::create_directories(bob + "/Films");
	// Writes a file that names ann as the former home, loads it as if the program now ran in bob,
	// and lets FollowMove adapt the paths. It returns TempDir and IncomingDir as read after one
	// more start, so the result has been through the file.
	const auto startAt = [&](const std::string& home, const std::string& films) {
		settings.RestartWith("orvex.conf", "[General]\nConfigDir=" + ann + "/.Orvex\n[Pelda]\nTempDir=" +
		                                       home + "/.Orvex/Temp\nIncomingDir=" + films + "\n");
		// The items were made for the directory of the test. They are made anew for bob before the
		// file is loaded into them.
		CPreferences::ClearConfigItems();
		CPreferences::CreateConfigItems(wxString::FromUTF8(bob + "/.Orvex/"));
		CPreferences::LoadAllItems(*wxConfigBase::Get());
		CPreferences::FollowMove(wxString::FromUTF8(bob + "/.Orvex/"));
		EXPECT_TRUE(settings.Prefs().SaveTheRest());
		settings.Restart();
		return CPreferences::TempDir.GetNative() + " " + CPreferences::IncomingDir.GetNative();
	};
	// Films exists in bob, so the path changes from ann to bob.
	EXPECT_EQ(startAt(ann, ann + "/Films"), bob + "/.Orvex/Temp " + bob + "/Films");
	// Here neither path moves: the first is not below ann, and bob has no Songs.
	EXPECT_EQ(startAt("/media/disk", ann + "/Songs"), "/media/disk/.Orvex/Temp " + ann + "/Songs")
	    << "only what has come along, or has its standard place there";

	fs::create_directories(bob + "/.Orvex/Temp"); // it was copied
	fs::create_directories(ann + "/.Orvex/Temp");
	fs::create_directories(ann + "/Films");
	// Films is still there in the old home and stays, though bob has one too. Only Temp, inside
	// the program's own directory, moves.
	EXPECT_EQ(startAt(ann, ann + "/Films"), bob + "/.Orvex/Temp " + ann + "/Films");

	fs::remove_all(ann);
	fs::create_directory_symlink(bob, ann); // another name for the same home
	// Both names lead to the same folders, so the paths stay as the user has written them.
	EXPECT_EQ(startAt(ann, ann + "/Films"), ann + "/.Orvex/Temp " + ann + "/Films");
}

TEST(Preferences, SharedFoldersAndThoseOfCategoriesFollowAHomeThatHasMoved)
{
	Settings settings;
	const std::string ann = settings.File("ann");
	const std::string bob = settings.File("bob");
	fs::create_directories(bob + "/.Orvex");
	fs::create_directories(bob + "/Films");
	WriteWholeFile(bob + "/.Orvex/shareddir.dat", ann + "/Films\n/media/disk\n");
	settings.RestartWith("orvex.conf", "[General]\nConfigDir=" + ann + "/.Orvex\nCount=1\n[Cat#1]\n" +
	                                       "Title=films\nIncoming=" + ann + "/Films\n");
	CPreferences::FollowMove(wxString::FromUTF8(bob + "/.Orvex/"));
	EXPECT_TRUE(settings.Prefs().SaveTheRest());
	settings.Restart();
	EXPECT_EQ(settings.Prefs().GetCategory(1).incomingDir.GetNative(), bob + "/Films");
	// The list is saved with \r\n between the lines and none at the end. /media/disk is not below
	// ann and stays.
	EXPECT_EQ(ReadWholeFile(bob + "/.Orvex/shareddir.dat"), bob + "/Films\r\n/media/disk");
}

TEST(Preferences, AnAbsentDiskForTheOnlineSignatureIsNoMove)
{
	Settings settings;
	settings.RestartWith("orvex.conf", "[Pelda]\nOSDirectory=/media/disk/signature\n");
	EXPECT_FALSE(CPreferences::FollowMove(wxString::FromUTF8(settings.File(""))).IsOk());
}

TEST(Preferences, WhatAFullDiskRefusedIsSavedLater)
{
	Settings settings;
	// With the files gone, everything has to be written anew, and a save that leaves one out shows
	// after the restart.
	for (const char* file : {"orvex.conf", "preferences.dat", "shareddir.dat"}) {
		fs::remove(settings.File(file));
	}
	settings.Prefs().SetSharedFolders({CPath(settings.File(""))});
	const CapturedLog log;
	std::vector<bool> saved;
	{
		const FullDisk full(1); // also for what a failed check would print
		saved = {settings.Prefs().Save(), settings.Prefs().SaveTheRest()};
	}
	EXPECT_EQ(saved, std::vector<bool>({false, false}));
	EXPECT_TRUE(log.Contains("Cannot save the configuration file"));
	const CMD4Hash hash = CPreferences::UserHash;
	// The failed save must not count as done. Otherwise this call would write nothing, and the
	// restart would bring another hash.
	EXPECT_TRUE(settings.Prefs().SaveTheRest());
	settings.Restart();
	EXPECT_EQ(CPreferences::UserHash, hash);
	EXPECT_EQ(settings.Prefs().GetSharedFolders().size(), 1);
}

TEST(Preferences, AListOfSharedFoldersThatCannotBeReadIsKept)
{
	Settings settings;
	settings.Prefs().SetSharedFolders({CPath(settings.File(""))});
	EXPECT_TRUE(settings.Prefs().Save()); // else no reload would look at the file
	// The first two bytes announce UTF-16, which takes at least two bytes for a character, but a
	// single one follows. So the text cannot be decoded.
	const std::string damaged = "\xFF\xFEx";
	WriteWholeFile(settings.File("shareddir.dat"), damaged);
	settings.Prefs().ReloadSharedFolders();
	EXPECT_EQ(settings.Prefs().GetSharedFolders().size(), 1);

	// This start cannot read the list either, and saving must not put an empty one in its place.
	settings.Restart();
	settings.Prefs().Save();
	EXPECT_EQ(settings.Content("shareddir.dat"), damaged);
}

TEST(Preferences, ALowUploadLimitHoldsBackDownloadsForAsLongAsItStands)
{
	struct Limits {
		uint16_t upload, download, expected;
	};
	// Downloads may have three times an upload of 2 or 3, so 2 gives 6 and 3 gives 9, and four
	// times an upload of 5, which gives 20. An upload of 10 sets no bound. A lower limit of the
	// user wins, as 4 does over 6. Both 0 and 65535 stand for no limit.
	for (const Limits& limits : std::vector<Limits>{
	         {0, 7, 7}, {2, 0, 6}, {2, 4, 4}, {3, 100, 9}, {5, 0, 20}, {10, 0, 0}, {65535, 65535, 0}}) {
		CPreferences::SetMaxDownload(limits.download);
		CPreferences::SetMaxUpload(limits.upload);
		EXPECT_EQ(CPreferences::GetDownloadLimit(), limits.expected)
		    << limits.upload << " " << limits.download;
		// The bound is worked out on asking and not stored, so with more upload the user's own
		// limit is back. The remainder turns 65535 into 0 and leaves the other values alone.
		CPreferences::SetMaxUpload(100);
		EXPECT_EQ(CPreferences::GetDownloadLimit(), limits.download % 65535) << "what the user has chosen";
	}
}

TEST(Preferences, LimitsHoldAlsoForWhatWasWrittenByHand)
{
	Settings settings;
	// Loading has to apply the same rules as the setters: 3 * 2 = 6 for downloads, and at least
	// one slot.
	settings.RestartWith("orvex.conf", "[Pelda]\nMaxUpload=2\nMaxDownload=0\nSlotAllocation=0\n");
	EXPECT_EQ(CPreferences::GetDownloadLimit(), 6);
	EXPECT_EQ(CPreferences::SlotAllocation, 1);
}

TEST(Preferences, RecommendedConnectionsLeaveTheSystemSome)
{
	// Of 20 to 256 connections ten are left to the system, of more than that twenty: 256 gives
	// 246, but 257 gives 237. 500 is the most, reached at 520, and also the answer to -1. A limit
	// of 19 is too small to take from.
	for (const auto& [limit, expected] : std::vector<std::pair<int, int>>{
	         {-1, 500}, {19, 19}, {20, 10}, {256, 246}, {257, 237}, {520, 500}, {521, 500}}) {
		EXPECT_EQ(CPreferences::GetRecommendedMaxConnections(limit), expected) << limit;
	}
}

TEST(Preferences, FiltersFindWordsInAnyCase)
{
	CPreferences::FilterWordMessages = CPreferences::FilterComments = true;
	struct Filter {
		wxString words;
		const char* text;
		bool expected;
	};
	// Commas part the words, and an empty word is found in any text, so "a,,b" matches x. Empty
	// words at the end do not count after a real one, as "a,," shows, but commas alone do match.
	for (const Filter& filter : std::vector<Filter>{
	         {"spam, Fake", "a FAKE file", true},
	         {"spam, Fake", "a good file", false},
	         {"a,,b", "x", true},
	         {"a,,", "x", false},
	         {",,", "x", true},
	         {"", "x", false},
	         {wxString(',', 1'000'000) + "a", "x", true},
	     }) {
		CPreferences::MessageFilter = CPreferences::CommentFilter = filter.words;
		EXPECT_EQ(CPreferences::IsMessageFiltered(filter.text), filter.expected) << filter.words.Left(20);
		EXPECT_EQ(CPreferences::IsCommentFiltered(filter.text), filter.expected) << filter.words.Left(20);
	}
	// A lone * stands for everything in the message filter. For comments it is an ordinary
	// character, which x does not contain.
	CPreferences::MessageFilter = CPreferences::CommentFilter = "*";
	EXPECT_TRUE(CPreferences::IsMessageFiltered("x"));
	EXPECT_FALSE(CPreferences::IsCommentFiltered("x"));
}

TEST(Preferences, DownloadsAndSamGoToTheSameRouter)
{
	CPreferences::I2PServerIP = "10.0.0.7";
	for (const bool internal : {true, false}) {
		// The internal router runs on this machine, so the address that is set counts only for an
		// external one.
		CPreferences::I2PServerInternal = internal;
		const wxString expected = internal ? "127.0.0.1" : "10.0.0.7";
		EXPECT_EQ(CPreferences::GetProxySettings().m_host, expected);
		EXPECT_EQ(CPreferences::GetI2PRouterProperties().at("sam.host"), expected);
	}
}

TEST(Preferences, FewTunnelsAreMoreThanTwo)
{
	Settings settings;
	// Small numbers are raised, and more so for the way in: 2 gives 5 inbound and 3 outbound
	// tunnels, while 6 is taken for both.
	for (const auto& [stored, toUs, out] :
	    std::vector<std::array<std::string, 3>>{{"2", "5", "3"}, {"6", "6", "6"}}) {
		settings.RestartWith(
		    "orvex.conf", "[i2p]\nI2PNbTCPTunnes=" + stored + "\nI2PNbUDPTunnes=" + stored + "\n");
		for (const auto& options :
		    {CPreferences::GetI2PTcpSessionProperties(), CPreferences::GetI2PUdpSessionProperties()}) {
			EXPECT_EQ(Utf8(options.at("inbound.quantity")), toUs);
			EXPECT_EQ(Utf8(options.at("outbound.quantity")), out);
		}
	}
}
