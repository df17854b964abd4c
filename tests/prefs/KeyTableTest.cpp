/*
 * Compares the orvex.conf of a first start with a full expected text, so a key that is added,
 * renamed, moved or given another default fails the test until that text is changed too. What
 * depends on the user or the run stands there as DIR/, DOCUMENTS or RANDOM and is replaced before
 * the comparison. The log categories at the end are counted and not compared.
 */
#include <algorithm>

#include <gtest/gtest.h>
#include <wx/stdpaths.h>

#include "Settings.h"

namespace {

/// What a new user finds in his file, without the 61 log categories behind it.
const std::string FIRST_CONTENT = R"([Pelda]
AppVersion=2.3.2.5
Nick=http://orvex.i2p
QueueSizePref=50
VerboseDebug=0
MaxUpload=0
MaxDownload=0
SlotAllocation=2
Autoconnect=1
MaxSourcesPerFile=300
MaxConnections=500
MaxConnectionsPerFiveSeconds=20
RemoveDeadServer=1
DeadServerRetry=3
ServerKeepAliveTimeout=0
Reconnect=1
Scoresystem=1
Serverlist=0
AddServerListFromServer=0
AddServerListFromClient=0
SafeServerConnect=0
AutoConnectStaticOnly=0
UPnPEnabled=0
UPnPTCPPort=50000
SmartIdCheck=1
ConnectToKad=1
ConnectToED2K=0
TempDir=DIR/Temp
IncomingDir=DOCUMENTS/orvex Downloads
ICH=1
AICHTrust=0
CheckDiskspace=1
MinFreeDiskSpace=1
AddNewFilesPaused=0
PreviewPrio=0
ManualHighPrio=0
StartNextFile=0
StartNextFileSameCat=0
StartNextFileAlpha=0
FileBufferSizePref=16
DAPPref=1
UAPPref=1
AllocateFullFile=0
OSDirectory=DIR/
OnlineSignature=0
OnlineSignatureUpdate=5
EnableTrayIcon=0
MinToTray=0
ConfirmExit=0
StartupMinimized=0
3DDepth=10
ToolTipDelay=1
ShowOverhead=0
ShowInfoOnCatTabs=1
VerticalToolbar=0
VideoPlayer=
StatGraphsInterval=3
statsInterval=30
DownloadCapacity=300
UploadCapacity=100
StatsAverageMinutes=5
VariousStatisticsMaxValue=100
SeeShare=0
ParanoidFiltering=1
IPFilterAutoLoad=1
IPFilterURL=
FilterLevel=127
FilterMessages=1
FilterAllMessages=0
MessagesFromFriendsOnly=0
MessageFromValidSourcesOnly=1
FilterWordMessages=0
MessageFilter=
ShowMessagesInLog=1
FilterComments=0
CommentFilter=
ShareHiddenFiles=0
AutoSortDownloads=0
NewVersionCheck=1
AdvancedSpamFilter=1
MessageUseCaptchas=1
Language=
SplitterbarPosition=75
YourHostname=
DateTimeFormat=%A, %x, %X
AllcatType=0
ShowAllNotCats=0
SmartIdState=0
DropSlowSources=0
Ed2kServersUrl=http://orvex.i2p/server.met.gz
ShowRatesOnTitle=0
StatsServerName=Orvex statistics
StatsServerURL=http://orvex.i2p/stats?hash=
[Browser]
OpenPageInTab=1
CustomBrowserString=
[Kad]
KeepKadContacts=0
WriteMyselfToNodesDat=0
[i2p]
I2PServerUseDynIP=0
I2PServerDynIP=
I2PServerI2PTcpPort=8887
I2PServerI2PUdpPort=8887
I2PSamTcpPort=7656
I2PServerIP=127.0.0.1
I2PProxyPort=4444
I2PServerInternal=1
I2PInboundHops=2
I2POutboundHops=2
I2PNbUDPTunnes=2
I2PNbTCPTunnes=2
I2PPROP_INBOUND_BANDWIDTH=64
I2PPROP_OUTBOUND_BANDWIDTH=32
I2PPROP_INBOUND_BURST_BANDWIDTH=128
I2PPROP_OUTBOUND_BURST_BANDWIDTH=64
I2PBandwidthSharePercentage=80
I2PClientName=Orvex
tcpPrivKey=
udpPrivKey=
[ExternalConnect]
UseSrcSeeds=1
AcceptExternalConnections=0
ECAddress=
ECPort=4712
ECPassword=
UPnPECEnabled=0
ShowProgressBar=1
ShowPercent=1
UseSecIdent=1
IpFilterClients=1
IpFilterServers=1
TransmitOnlyUploadingClients=0
[WebServer]
Enabled=0
Password=
PasswordLow=
Port=4711
WebUPnPTCPPort=50001
UPnPWebServerEnabled=0
UseGzip=1
UseLowRightsUser=0
PageRefreshTime=120
Template=
Path=orvexweb
[GUI]
HideOnClose=0
[Brenor_Preferences]
FastED2KLinksHandler=1
[SkinGUIOptions]
Skin=
[Statistics]
MaxClientVersions=0
[Obfuscation]
IsClientCryptLayerSupported=1
IsCryptLayerRequested=0
IsClientCryptLayerRequired=0
CryptoPaddingLenght=254
CryptoKadUDPKey=RANDOM
[PowerManagement]
PreventSleepWhileDownloading=0
[UserEvents]
[UserEvents/DownloadCompleted]
CoreEnabled=0
CoreCommand=
GUIEnabled=0
GUICommand=
[UserEvents/NewChatSession]
CoreEnabled=0
CoreCommand=
GUIEnabled=0
GUICommand=
[UserEvents/OutOfDiskSpace]
CoreEnabled=0
CoreCommand=
GUIEnabled=0
GUICommand=
[UserEvents/ErrorOnCompletion]
CoreEnabled=0
CoreCommand=
GUIEnabled=0
GUICommand=
[Orvex]
KadNodesUrl=http://orvex.i2p/nodes2.dat
)";

// Replaces the first occurrence only. The text has to contain it: otherwise find returns npos and
// replace throws std::out_of_range.
std::string Replaced(std::string text, const std::string& what, const std::string& with)
{
	return text.replace(text.find(what), what.size(), with);
}

} // namespace

TEST(KeyTable, TheFirstStartWritesEveryKeyWithItsDefault)
{
	// Building this object is the first start, so the file read next holds what the program has
	// written by itself.
	const Settings settings;
	const std::string content = settings.Content("orvex.conf");
	// Parts the exact text from the log categories. Without this heading the position would be
	// npos, and the last substr would throw.
	const std::size_t categories = content.find("[Debug]");

	// The key is unsigned in memory but stands in the file as a signed 32-bit number: 4294967295
	// would be written as -1.
	std::string expected = Replaced(
	    FIRST_CONTENT, "RANDOM", std::to_string(static_cast<int32_t>(CPreferences::CryptoKadUDPKey)));
	expected = Replaced(expected, "DOCUMENTS", wxStandardPaths::Get().GetDocumentsDir().utf8_string());
	// DIR/ occurs twice, for TempDir and OSDirectory, and each call fills in the first one that is
	// left. That works as long as the inserted paths do not contain DIR/ themselves.
	expected = Replaced(expected, "DIR/", settings.File(""));
	expected = Replaced(expected, "DIR/", settings.File(""));
	EXPECT_EQ(content.substr(0, categories), expected);
	// One line for the heading and one for each of the 61 categories.
	EXPECT_EQ(std::ranges::count(content.substr(categories), '\n'), 1 + 61);
}
