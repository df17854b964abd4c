// The keys of the configuration file: each with its kind, its setting and its default, in the order of the
// file.

#include <wx/stdpaths.h>

#include "app/UserEvents.h"
#include "app/Version.h"
#include "libs/common/PathText.h"
#include "libs/common/RandomPool.h"
#include "prefs/CfgItems.h"
#include "prefs/Preferences.h"

namespace {

const wxString HOMEPAGE = PROJECT_HOMEPAGE;

/// The system names no limit of its own.
constexpr int SYSTEM_CONNECTION_LIMIT = -1;

// configDir must end with a separator: "/home/me/conf/" gives "/home/me/conf/Incoming". That
// folder is used when the system names none for documents.
CPath DefaultIncomingDir(const wxString& configDir)
{
	const wxString documents = wxStandardPaths::Get().GetDocumentsDir();
	return documents.empty() ? CPath(configDir + "Incoming") : CPath(JoinPaths(documents, "orvex Downloads"));
}

// Puts the items into a list that outlives it. Which Add is taken depends on whether the caller
// names a class, as Cfg_Str, or a class template, as Cfg_Int.
struct Table {
	// std::type_identity_t keeps the default out of the deduction, so Setting comes from the
	// variable alone and "" is converted to a wxString. Otherwise the two types would contradict
	// each other and the call wouldn't compile.
	template <typename Item, typename Setting>
	void Add(const wxString& key, Setting& setting, const std::type_identity_t<Setting>& standard)
	{
		items.push_back(std::make_unique<Item>(key, setting, standard));
	}
	// Number comes from the variable, so a uint16_t gets a Cfg_Int of uint16_t. The table needn't
	// repeat the type, and a variable that changes its width takes its item along.
	template <template <typename> class Item, typename Number>
	void Add(const wxString& key, Number& setting, std::type_identity_t<Number> standard)
	{
		items.push_back(std::make_unique<Item<Number>>(key, setting, standard));
	}

	// Cfg_Path looks at the disk when the stored name can be read in two ways. For settings of
	// another machine this disk says nothing, so Cfg_DistantPath takes the decoded name as it is.
	void AddFolder(const wxString& key, CPath& setting, const CPath& standard)
	{
		if (folders == CPreferences::Folders::Here) {
			Add<Cfg_Path>(key, setting, standard);
		} else {
			Add<Cfg_DistantPath>(key, setting, standard);
		}
	}

	// The list owns the items, and each item refers to its setting. So the variables have to live
	// as long as the list.
	std::vector<std::unique_ptr<Cfg_Base>>& items;
	CPreferences::Folders folders;
};

} // namespace

// Only builds the items and appends them to s_CfgItemList; a setting gets its value when its item
// is loaded. The list is not emptied first, so it must be empty when this is called, or keys would
// stand there twice. A key that is renamed here loses what users have stored under it, and they
// get the default. A new default reaches only files that lack the key, since saving also writes
// values that equal the default.
void CPreferences::CreateConfigItems(const wxString& configDir, Folders folders)
{
	Table table{s_CfgItemList, folders};
	table.Add<Cfg_Str>("/Pelda/Nick", Nick, HOMEPAGE);
	// Reads as true for "1" alone: a "true" that a user wrote into the file turns the switch off,
	// though its default is on.
	table.Add<Cfg_Bool>("/Browser/OpenPageInTab", OpenPageInTab, true);
	table.Add<Cfg_Str>("/Browser/CustomBrowserString", CustomBrowserString, "");
	table.Add<Cfg_Int>("/Pelda/QueueSizePref", QueueSizePref, 50);
	table.Add<Cfg_Bool>("/Pelda/VerboseDebug", VerboseDebug, false);
	table.Add<Cfg_Int>("/Pelda/MaxUpload", MaxUpload, 0);
	table.Add<Cfg_Int>("/Pelda/MaxDownload", MaxDownload, 0);
	table.Add<Cfg_Int>("/Pelda/SlotAllocation", SlotAllocation, 2);
	table.Add<Cfg_Bool>("/Pelda/Autoconnect", Autoconnect, true);
	table.Add<Cfg_Int>("/Pelda/MaxSourcesPerFile", MaxSourcesPerFile, 300);
	table.Add<Cfg_Int>(
	    "/Pelda/MaxConnections", MaxConnections, GetRecommendedMaxConnections(SYSTEM_CONNECTION_LIMIT));
	table.Add<Cfg_Int>("/Pelda/MaxConnectionsPerFiveSeconds", MaxConnectionsPerFiveSeconds, 20);
	table.Add<Cfg_Int>("/Kad/KeepKadContacts", KeepKadContacts, 0);
	table.Add<Cfg_Bool>("/Kad/WriteMyselfToNodesDat", WriteMyselfToNodesDat, false);
	table.Add<Cfg_Bool>("/i2p/I2PServerUseDynIP", I2PServerUseDynIP, false);
	table.Add<Cfg_Str>("/i2p/I2PServerDynIP", I2PServerDynIP, "");
	table.Add<Cfg_Int>("/i2p/I2PServerI2PTcpPort", I2PServerI2PTcpPort, 8887);
	table.Add<Cfg_Int>("/i2p/I2PServerI2PUdpPort", I2PServerI2PUdpPort, 8887);
	table.Add<Cfg_Int>("/i2p/I2PSamTcpPort", I2PSamTcpPort, 7656);
	// GetI2PServerHost takes this address only while I2PServerInternal is off, and otherwise
	// answers 127.0.0.1. Blanks around it are cut off there, not when it is loaded.
	table.Add<Cfg_Str>("/i2p/I2PServerIP", I2PServerIP, "127.0.0.1");
	table.Add<Cfg_Int>("/i2p/I2PProxyPort", I2PProxyPort, 4444);
	table.Add<Cfg_Bool>("/i2p/I2PServerInternal", I2PServerInternal, true);
	table.Add<Cfg_Int>("/i2p/I2PInboundHops", I2PInboundHops, 2);
	table.Add<Cfg_Int>("/i2p/I2POutboundHops", I2POutboundHops, 2);
	// SessionProperties raises it to its minimum: 2 here becomes 5 inbound tunnels, and outbound
	// ones are at least CPreferences::MIN_TUNNELS. From 5 on, the inbound number is the one set
	// here. The same goes for I2PNbTCPTunnes.
	table.Add<Cfg_Int>("/i2p/I2PNbUDPTunnes", I2PNbUDPTunnes, 2);
	table.Add<Cfg_Int>("/i2p/I2PNbTCPTunnes", I2PNbTCPTunnes, 2);
	table.Add<Cfg_Int>("/i2p/I2PPROP_INBOUND_BANDWIDTH", I2PPROP_INBOUND_BANDWIDTH, 64);
	table.Add<Cfg_Int>("/i2p/I2PPROP_OUTBOUND_BANDWIDTH", I2PPROP_OUTBOUND_BANDWIDTH, 32);
	table.Add<Cfg_Int>("/i2p/I2PPROP_INBOUND_BURST_BANDWIDTH", I2PPROP_INBOUND_BURST_BANDWIDTH, 128);
	table.Add<Cfg_Int>("/i2p/I2PPROP_OUTBOUND_BURST_BANDWIDTH", I2PPROP_OUTBOUND_BURST_BANDWIDTH, 64);
	table.Add<Cfg_Int>("/i2p/I2PBandwidthSharePercentage", I2PBandwidthSharePercentage, 80);
	// The sessions use it with "_TCP" or "_UDP" behind it, as the nickname of their inbound
	// tunnels.
	table.Add<Cfg_Str>("/i2p/I2PClientName", I2PClientName, "Orvex");
	table.Add<Cfg_Bool>("/Pelda/RemoveDeadServer", RemoveDeadServer, true);
	table.Add<Cfg_Int>("/Pelda/DeadServerRetry", DeadServerRetry, 3);
	table.Add<Cfg_Int>("/Pelda/ServerKeepAliveTimeout", ServerKeepAliveTimeout, 0);
	table.Add<Cfg_Bool>("/Pelda/Reconnect", Reconnect, true);
	table.Add<Cfg_Bool>("/Pelda/Scoresystem", Scoresystem, true);
	table.Add<Cfg_Bool>("/Pelda/Serverlist", Serverlist, false);
	table.Add<Cfg_Bool>("/Pelda/AddServerListFromServer", AddServerListFromServer, false);
	table.Add<Cfg_Bool>("/Pelda/AddServerListFromClient", AddServerListFromClient, false);
	table.Add<Cfg_Bool>("/Pelda/SafeServerConnect", SafeServerConnect, false);
	table.Add<Cfg_Bool>("/Pelda/AutoConnectStaticOnly", AutoConnectStaticOnly, false);
	table.Add<Cfg_Bool>("/Pelda/UPnPEnabled", UPnPEnabled, false);
	table.Add<Cfg_Int>("/Pelda/UPnPTCPPort", UPnPTCPPort, 50000);
	table.Add<Cfg_Bool>("/Pelda/SmartIdCheck", SmartIdCheck, true);
	table.Add<Cfg_Bool>("/Pelda/ConnectToKad", ConnectToKad, true);
	table.Add<Cfg_Bool>("/Pelda/ConnectToED2K", ConnectToED2K, false);
	table.AddFolder("/Pelda/TempDir", TempDir, CPath(configDir + "Temp"));
	// UpdateCategory reads this key by its full name to learn which folder the user chose while
	// another stands in. A change of the key has to be made there too.
	table.AddFolder("/Pelda/IncomingDir", IncomingDir, DefaultIncomingDir(configDir));
	table.Add<Cfg_Bool>("/Pelda/ICH", ICH, true);
	table.Add<Cfg_Bool>("/Pelda/AICHTrust", AICHTrust, false);
	table.Add<Cfg_Bool>("/Pelda/CheckDiskspace", CheckDiskspace, true);
	table.Add<Cfg_Int>("/Pelda/MinFreeDiskSpace", MinFreeDiskSpace, 1);
	table.Add<Cfg_Bool>("/Pelda/AddNewFilesPaused", AddNewFilesPaused, false);
	table.Add<Cfg_Bool>("/Pelda/PreviewPrio", PreviewPrio, false);
	table.Add<Cfg_Bool>("/Pelda/ManualHighPrio", ManualHighPrio, false);
	table.Add<Cfg_Bool>("/Pelda/StartNextFile", StartNextFile, false);
	table.Add<Cfg_Bool>("/Pelda/StartNextFileSameCat", StartNextFileSameCat, false);
	table.Add<Cfg_Bool>("/Pelda/StartNextFileAlpha", StartNextFileAlpha, false);
	table.Add<Cfg_Bool>("/ExternalConnect/UseSrcSeeds", ECUseSrcSeeds, true);
	table.Add<Cfg_Int>("/Pelda/FileBufferSizePref", FileBufferSizePref, 16);
	table.Add<Cfg_Bool>("/Pelda/DAPPref", DAPPref, true);
	table.Add<Cfg_Bool>("/Pelda/UAPPref", UAPPref, true);
	table.Add<Cfg_Bool>("/Pelda/AllocateFullFile", AllocateFullFile, false);
	table.AddFolder("/Pelda/OSDirectory", OSDirectory, CPath(configDir));
	table.Add<Cfg_Bool>("/Pelda/OnlineSignature", OnlineSignature, false);
	table.Add<Cfg_Int>("/Pelda/OnlineSignatureUpdate", OnlineSignatureUpdate, 5);
	table.Add<Cfg_Bool>("/WebServer/Enabled", WebEnabled, false);
	// The digest is kept and not the password, so a default here can be an empty text or 32
	// hexadecimal digits, but no readable word.
	table.Add<Cfg_Str_Encrypted>("/WebServer/Password", WebPassword, "");
	table.Add<Cfg_Str_Encrypted>("/WebServer/PasswordLow", WebPasswordLow, "");
	// ReadCfgInt checks for 32 bits, not for the range of the variable: with 16 bits, 70000 in the
	// file comes out as 4464.
	table.Add<Cfg_Int>("/WebServer/Port", WebPort, 4711);
	table.Add<Cfg_Int>("/WebServer/WebUPnPTCPPort", WebUPnPTCPPort, 50001);
	table.Add<Cfg_Bool>("/WebServer/UPnPWebServerEnabled", UPnPWebServerEnabled, false);
	table.Add<Cfg_Bool>("/WebServer/UseGzip", WebUseGzip, true);
	table.Add<Cfg_Bool>("/WebServer/UseLowRightsUser", WebUseLowRightsUser, false);
	table.Add<Cfg_Int>("/WebServer/PageRefreshTime", WebPageRefreshTime, 120);
	table.Add<Cfg_Skin>("/WebServer/Template", WebTemplate, "");
	table.Add<Cfg_Bool>("/ExternalConnect/AcceptExternalConnections", AcceptExternalConnections, false);
	table.Add<Cfg_Str>("/ExternalConnect/ECAddress", ECAddress, "");
	table.Add<Cfg_Int>("/ExternalConnect/ECPort", ECPort, 4712);
	table.Add<Cfg_Str_Encrypted>("/ExternalConnect/ECPassword", ECPassword, "");
	table.Add<Cfg_Bool>("/ExternalConnect/UPnPECEnabled", UPnPECEnabled, false);
	table.Add<Cfg_Bool>("/GUI/HideOnClose", HideOnClose, false);
	table.Add<Cfg_Bool>("/Pelda/EnableTrayIcon", EnableTrayIcon, false);
	table.Add<Cfg_Bool>("/Pelda/MinToTray", MinToTray, false);
	table.Add<Cfg_Bool>("/Pelda/ConfirmExit", ConfirmExit, false);
	table.Add<Cfg_Bool>("/Pelda/StartupMinimized", StartupMinimized, false);
	// Key and variable needn't have the same name. Here they can't, as no C++ name begins with a
	// digit.
	table.Add<Cfg_Int>("/Pelda/3DDepth", Depth3D, 10);
	table.Add<Cfg_Int>("/Pelda/ToolTipDelay", ToolTipDelay, 1);
	table.Add<Cfg_Bool>("/Pelda/ShowOverhead", ShowOverhead, false);
	table.Add<Cfg_Bool>("/Pelda/ShowInfoOnCatTabs", ShowInfoOnCatTabs, true);
	table.Add<Cfg_Bool>("/Brenor_Preferences/FastED2KLinksHandler", FastED2KLinksHandler, true);
	table.Add<Cfg_Bool>("/ExternalConnect/ShowProgressBar", ShowProgressBar, true);
	table.Add<Cfg_Bool>("/ExternalConnect/ShowPercent", ShowPercent, true);
	table.Add<Cfg_Skin>("/SkinGUIOptions/Skin", Skin, "");
	table.Add<Cfg_Bool>("/Pelda/VerticalToolbar", VerticalToolbar, false);
	table.Add<Cfg_Str>("/Pelda/VideoPlayer", VideoPlayer, "");
	table.Add<Cfg_Int>("/Pelda/StatGraphsInterval", StatGraphsInterval, 3);
	table.Add<Cfg_Int>("/Pelda/statsInterval", statsInterval, 30);
	table.Add<Cfg_Int>("/Pelda/DownloadCapacity", DownloadCapacity, 300);
	table.Add<Cfg_Int>("/Pelda/UploadCapacity", UploadCapacity, 100);
	table.Add<Cfg_Int>("/Pelda/StatsAverageMinutes", StatsAverageMinutes, 5);
	table.Add<Cfg_Int>("/Pelda/VariousStatisticsMaxValue", VariousStatisticsMaxValue, 100);
	table.Add<Cfg_Int>("/Statistics/MaxClientVersions", MaxClientVersions, 0);
	table.Add<Cfg_Int>("/Pelda/SeeShare", SeeShare, 0);
	table.Add<Cfg_Bool>("/ExternalConnect/UseSecIdent", ECUseSecIdent, true);
	table.Add<Cfg_Bool>("/ExternalConnect/IpFilterClients", IpFilterClients, true);
	table.Add<Cfg_Bool>("/ExternalConnect/IpFilterServers", IpFilterServers, true);
	table.Add<Cfg_Bool>("/Pelda/ParanoidFiltering", ParanoidFiltering, true);
	table.Add<Cfg_Bool>("/Pelda/IPFilterAutoLoad", IPFilterAutoLoad, true);
	table.Add<Cfg_Str>("/Pelda/IPFilterURL", IPFilterURL, "");
	table.Add<Cfg_Int>("/Pelda/FilterLevel", FilterLevel, 127);
	table.Add<Cfg_Bool>("/Pelda/FilterMessages", FilterMessages, true);
	table.Add<Cfg_Bool>("/Pelda/FilterAllMessages", FilterAllMessages, false);
	table.Add<Cfg_Bool>("/Pelda/MessagesFromFriendsOnly", MessagesFromFriendsOnly, false);
	table.Add<Cfg_Bool>("/Pelda/MessageFromValidSourcesOnly", MessageFromValidSourcesOnly, true);
	table.Add<Cfg_Bool>("/Pelda/FilterWordMessages", FilterWordMessages, false);
	table.Add<Cfg_Str>("/Pelda/MessageFilter", MessageFilter, "");
	table.Add<Cfg_Bool>("/Pelda/ShowMessagesInLog", ShowMessagesInLog, true);
	table.Add<Cfg_Bool>("/Pelda/FilterComments", FilterComments, false);
	table.Add<Cfg_Str>("/Pelda/CommentFilter", CommentFilter, "");
	table.Add<Cfg_Bool>("/Pelda/ShareHiddenFiles", ShareHiddenFiles, false);
	table.Add<Cfg_Bool>("/Pelda/AutoSortDownloads", AutoSortDownloads, false);
	table.Add<Cfg_Bool>("/Pelda/NewVersionCheck", NewVersionCheck, true);
	table.Add<Cfg_Bool>("/Obfuscation/IsClientCryptLayerSupported", IsClientCryptLayerSupported, true);
	table.Add<Cfg_Bool>("/Obfuscation/IsCryptLayerRequested", IsCryptLayerRequested, false);
	table.Add<Cfg_Bool>("/Obfuscation/IsClientCryptLayerRequired", IsClientCryptLayerRequired, false);
	table.Add<Cfg_Bool>("/PowerManagement/PreventSleepWhileDownloading", PreventSleepWhileDownloading, false);

	// Each event brings four entries in a group named by its key. A new event in CUserEvents gets
	// them without a change here, while a changed key loses the switches and commands stored under
	// the old one.
	for (unsigned event = 0; event < CUserEvents::GetCount(); ++event) {
		const wxString group = "/UserEvents/" + CUserEvents::GetKey(event);
		// The getters return pointers, and the item keeps a reference to what they point at, so
		// these variables must not move while the list exists.
		table.Add<Cfg_Bool>(group + "/CoreEnabled", *CUserEvents::GetCoreEnableVar(event), false);
		table.Add<Cfg_Str>(group + "/CoreCommand", *CUserEvents::GetCoreCommandVar(event), "");
		table.Add<Cfg_Bool>(group + "/GUIEnabled", *CUserEvents::GetGUIEnableVar(event), false);
		table.Add<Cfg_Str>(group + "/GUICommand", *CUserEvents::GetGUICommandVar(event), "");
	}

	table.Add<Cfg_Bool>("/Pelda/AdvancedSpamFilter", AdvancedSpamFilter, true);
	table.Add<Cfg_Bool>("/Pelda/MessageUseCaptchas", MessageUseCaptchas, true);
	table.Add<Cfg_Int>("/Obfuscation/CryptoPaddingLenght", CryptoPaddingLenght, 254);
	// Drawn anew whenever the table is built, so it serves files that have no key yet; once saved,
	// the stored number is used. The file holds it with a sign: 4000000000 stands there as
	// -294967296 and comes back as 4000000000 in a 32-bit variable.
	table.Add<Cfg_Int>("/Obfuscation/CryptoKadUDPKey", CryptoKadUDPKey, GetRandomUint32());
	table.Add<Cfg_Str>("/Pelda/Language", Language, "");
	table.Add<Cfg_Int>("/Pelda/SplitterbarPosition", SplitterbarPosition, 75);
	table.Add<Cfg_Str>("/Pelda/YourHostname", YourHostname, "");
	// In the manner of strftime: the weekday, then date and time as the locale writes them.
	table.Add<Cfg_Str>("/Pelda/DateTimeFormat", DateTimeFormat, "%A, %x, %X");
	// The braces give the value 0, as in RemoveCat when category 0 alone is left. SaveCats writes
	// the same key by its full name, so both places must agree. The file keeps the number, so the
	// existing values must keep theirs.
	table.Add<Cfg_Int>("/Pelda/AllcatType", AllcatType, {});
	table.Add<Cfg_Bool>("/Pelda/ShowAllNotCats", ShowAllNotCats, false);
	table.Add<Cfg_Int>("/Pelda/SmartIdState", SmartIdState, 0);
	table.Add<Cfg_Str>("/i2p/tcpPrivKey", tcpPrivKey, "");
	table.Add<Cfg_Str>("/i2p/udpPrivKey", udpPrivKey, "");
	table.Add<Cfg_Bool>("/Pelda/DropSlowSources", DropSlowSources, false);
	// Follows HOMEPAGE, as do the defaults of Ed2kServersUrl and StatsServerURL below, for users
	// whose file has no address of its own.
	table.Add<Cfg_Str>("/Orvex/KadNodesUrl", KadNodesUrl, HOMEPAGE + "/nodes2.dat");
	table.Add<Cfg_Str>("/Pelda/Ed2kServersUrl", Ed2kServersUrl, HOMEPAGE + "/server.met.gz");
	table.Add<Cfg_Int>("/Pelda/ShowRatesOnTitle", ShowRatesOnTitle, 0);
	table.Add<Cfg_Str>("/WebServer/Path", WebPath, "orvexweb");
	table.Add<Cfg_Str>("/Pelda/StatsServerName", StatsServerName, "Orvex statistics");
	table.Add<Cfg_Str>("/Pelda/StatsServerURL", StatsServerURL, HOMEPAGE + "/stats?hash=");
	table.Add<Cfg_Bool>("/ExternalConnect/TransmitOnlyUploadingClients", TransmitOnlyUploadingClients, false);
}
