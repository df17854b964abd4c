#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <utility>
#include <vector>

#include <wx/string.h>

#include "data/CodeTexts.h"
#include "data/MD4Hash.h"
#include "libs/common/Path.h"
#include "prefs/Category.h"
#include "prefs/ProxySettings.h"

class Cfg_Base;
class wxConfigBase;

/// The settings of a program, and the lists that are stored beside them: shared directories, download
/// categories and the addresses of server lists.
///
/// The settings are plain values, named after their keys in "orvex.conf" (KeyTable.cpp). Main thread only:
/// what a worker needs is handed to it.
///
/// The window has a copy of the daemon's, and beside it its own settings. The folders that they name are on
/// the daemon's machine, so the window neither looks for them nor makes them.
class CPreferences {
public:
	// Connections. Limits are in kB/s, 0 is unlimited.
	static inline wxString Nick;
	static inline uint16_t MaxUpload = 0;
	static inline uint16_t MaxDownload = 0;
	static inline uint32_t UploadCapacity = 0;
	static inline uint32_t DownloadCapacity = 0;
	static inline uint16_t SlotAllocation = 0; ///< kB/s for one upload slot
	static inline uint8_t QueueSizePref = 0;   ///< hundreds of waiting clients
	static inline uint16_t MaxSourcesPerFile = 0;
	static inline uint16_t MaxConnections = 0;
	static inline uint16_t MaxConnectionsPerFiveSeconds = 0;
	static inline bool Autoconnect = false;
	static inline bool Reconnect = false;
	static inline bool ConnectToKad = false;
	static inline bool ConnectToED2K = false;
	static inline bool NewVersionCheck = false;
	static inline bool UPnPEnabled = false;
	static inline uint16_t UPnPTCPPort = 0;
	static inline wxString YourHostname; ///< for created links with sources

	// Kademlia.
	static inline uint32_t KeepKadContacts = 0;
	static inline bool WriteMyselfToNodesDat = false;
	static inline wxString KadNodesUrl;

	// I2P router.
	static inline bool I2PServerInternal = false; ///< the router runs on this machine
	static inline wxString I2PServerIP;           ///< where it runs otherwise
	static inline uint16_t I2PSamTcpPort = 0;
	static inline uint16_t I2PProxyPort = 0;
	static inline uint16_t I2PServerI2PTcpPort = 0;
	static inline uint16_t I2PServerI2PUdpPort = 0;
	static inline bool I2PServerUseDynIP = false;
	static inline wxString I2PServerDynIP;
	static inline wxString I2PClientName; ///< prefix of the tunnels' names
	static inline uint8_t I2PInboundHops = 0;
	static inline uint8_t I2POutboundHops = 0;
	static constexpr uint8_t MIN_TUNNELS = 3; ///< the router is asked for no fewer, whatever is stored
	static inline uint8_t I2PNbUDPTunnes = 0;
	static inline uint8_t I2PNbTCPTunnes = 0;
	static inline uint16_t I2PPROP_INBOUND_BANDWIDTH = 0;
	static inline uint16_t I2PPROP_OUTBOUND_BANDWIDTH = 0;
	static inline uint16_t I2PPROP_INBOUND_BURST_BANDWIDTH = 0;
	static inline uint16_t I2PPROP_OUTBOUND_BURST_BANDWIDTH = 0;
	static inline uint8_t I2PBandwidthSharePercentage = 0;
	/// The line of our key isn't there: this run makes another destination than we may have had. It is there
	/// and empty as long as there has been no router.
	static inline bool IsNewcomer = false;
	static inline wxString tcpPrivKey; ///< secret: the stream destination
	static inline wxString udpPrivKey; ///< secret: the datagram destination

	// Servers.
	static inline wxString Ed2kServersUrl;
	static inline bool Serverlist = false; ///< update the server list at the start
	static inline bool AddServerListFromServer = false;
	static inline bool AddServerListFromClient = false;
	static inline bool RemoveDeadServer = false;
	static inline uint16_t DeadServerRetry = 0;        ///< failures after which a server is dead
	static inline uint32_t ServerKeepAliveTimeout = 0; ///< minutes, 0 sends nothing
	static inline bool Scoresystem = false;
	static inline bool SafeServerConnect = false;
	static inline bool AutoConnectStaticOnly = false;
	static inline bool SmartIdCheck = false;
	static inline uint8_t SmartIdState = 0;
	static inline bool ManualHighPrio = false;

	// Files.
	static inline CPath TempDir;
	static inline CPath IncomingDir;
	static inline bool ICH = false;
	static inline bool AICHTrust = false; ///< trust master hashes that clients announce
	static inline bool CheckDiskspace = false;
	static inline uint32_t MinFreeDiskSpace = 0; ///< MiB
	static inline bool AllocateFullFile = false;
	static inline uint8_t FileBufferSizePref = 0; ///< in units of 15000 bytes
	static inline bool AddNewFilesPaused = false;
	static inline bool PreviewPrio = false;
	static inline bool StartNextFile = false;
	static inline bool StartNextFileSameCat = false;
	static inline bool StartNextFileAlpha = false;
	static inline bool ECUseSrcSeeds = false;
	static inline bool DAPPref = false; ///< new downloads choose their priority themselves
	static inline bool UAPPref = false; ///< new shared files do
	static inline bool DropSlowSources = false;
	static inline bool ShareHiddenFiles = false;
	static inline uint8_t SeeShare = 0; ///< who may browse the shared files: 0, 1 or 2
	static inline AllCategoryFilter AllcatType{};
	static inline bool AutoSortDownloads = false;

	// Remote control and web server. Passwords are the 32 digits of their MD5 digest, or empty.
	static inline bool AcceptExternalConnections = false;
	static inline wxString ECAddress; ///< empty: all interfaces
	static inline uint32_t ECPort = 0;
	static inline wxString ECPassword;
	static inline bool TransmitOnlyUploadingClients = false;
	static inline bool UPnPECEnabled = false;
	static inline bool WebEnabled = false;
	static inline wxString WebPath; ///< the program to start
	static inline wxString WebPassword;
	static inline wxString WebPasswordLow;
	static inline uint16_t WebPort = 0;
	static inline uint16_t WebUPnPTCPPort = 0;
	static inline bool UPnPWebServerEnabled = false;
	static inline bool WebUseGzip = false;
	static inline bool WebUseLowRightsUser = false;
	static inline uint32_t WebPageRefreshTime = 0;
	static inline wxString WebTemplate;

	// Security and filters.
	static inline bool ECUseSecIdent = false;
	static inline bool IsClientCryptLayerSupported = false;
	static inline bool IsCryptLayerRequested = false;
	static inline bool IsClientCryptLayerRequired = false;
	static inline uint8_t CryptoPaddingLenght = 0; ///< 255: we choose MaxPadding
	static inline uint32_t CryptoKadUDPKey = 0;
	static inline bool IpFilterClients = false;
	static inline bool IpFilterServers = false;
	static inline bool ParanoidFiltering = false;
	static inline bool IPFilterAutoLoad = false;
	static inline wxString IPFilterURL;
	static inline uint8_t FilterLevel = 0;
	static inline bool FilterMessages = false;
	static inline bool FilterAllMessages = false;
	static inline bool MessagesFromFriendsOnly = false;
	static inline bool MessageFromValidSourcesOnly = false;
	static inline bool FilterWordMessages = false;
	static inline wxString MessageFilter; ///< words with commas between them
	static inline bool ShowMessagesInLog = false;
	static inline bool AdvancedSpamFilter = false;
	static inline bool MessageUseCaptchas = false;
	static inline bool FilterComments = false;
	static inline wxString CommentFilter; ///< words with commas between them

	// The daemon's own files, log and language.
	static inline CPath OSDirectory; ///< of the online signature
	static inline bool OnlineSignature = false;
	static inline uint16_t OnlineSignatureUpdate = 0; ///< seconds
	static inline bool VerboseDebug = false;
	static inline uint8_t StatsAverageMinutes = 0;
	static inline uint32_t MaxClientVersions = 0;
	static inline bool PreventSleepWhileDownloading = false;
	static inline wxString Language;

	// Kept for remote controls; the daemon does nothing with them.
	static inline bool OpenPageInTab = false;
	static inline wxString CustomBrowserString;
	static inline bool HideOnClose = false;
	static inline bool EnableTrayIcon = false;
	static inline bool MinToTray = false;
	static inline bool ConfirmExit = false;
	static inline bool StartupMinimized = false;
	static inline uint8_t Depth3D = 0;
	static inline uint8_t ToolTipDelay = 0;
	static inline bool ShowOverhead = false;
	static inline bool ShowInfoOnCatTabs = false;
	static inline bool ShowAllNotCats = false;
	static inline bool FastED2KLinksHandler = false;
	static inline bool ShowProgressBar = false;
	static inline bool ShowPercent = false;
	static inline wxString Skin;
	static inline bool VerticalToolbar = false;
	static inline wxString VideoPlayer;
	static inline uint16_t StatGraphsInterval = 0;
	static inline uint16_t statsInterval = 0;
	static inline uint8_t VariousStatisticsMaxValue = 0;
	static inline uint8_t SplitterbarPosition = 0;
	static inline wxString DateTimeFormat;
	static inline uint8_t ShowRatesOnTitle = 0;
	static inline wxString StatsServerName;
	static inline wxString StatsServerURL;

	// Without a key: they last as long as the process.
	static inline uint16_t I2CPPort = 0;  ///< the router's client port; 7654 while I2PServerInternal is on
	static inline uint8_t MaxPadding = 0; ///< bytes in the handshake of a hidden stream
	static inline bool PrefsFlag180B = false;
	static inline bool PrefsFlag1902 = false;
	static inline bool PrefsFlag1903 = false;
	static inline uint8_t SrcDropMode = 0;
	static inline uint32_t SrcDropQueueValue = 0;
	static inline uint32_t SrcDropTimer = 0;

	/// Names this user to peers and servers; kept in "preferences.dat".
	static inline CMD4Hash UserHash;

	/// Where the folders are that the settings name.
	enum class Folders { Here, AtTheDaemon };

	// Start and end of the program: the table first, then the values from the configuration file.
	/// @param configDir ends with a separator
	static void CreateConfigItems(const wxString& configDir, Folders folders = Folders::Here);
	/// Adds a setting that only this program has.
	static void AddConfigItem(std::unique_ptr<Cfg_Base> item);
	static void LoadAllItems(wxConfigBase& config);
	/// The configuration folder may have come from elsewhere since the last start, with its whole home
	/// perhaps. Then the folders in it are meant that have come along, and others where they were is nothing.
	/// @return where it was; not valid when it was here
	static CPath FollowMove(const wxString& configDir);
	static void SaveAllItems(wxConfigBase& config);
	static void ClearConfigItems();
	/// Writes all settings to the program's configuration file. False when the file could not be written.
	static bool SavePreferences();
	/// Uses another directory until the end of the process. What the file says stays, unless somebody chooses
	/// a new one.
	/// @param setting TempDir or IncomingDir
	static void StandIn(const CPath& setting, const CPath& directory);

	/// Reads the lists and the user hash from the directory; a user without one gets a new one.
	explicit CPreferences(const wxString& configDir);
	/// The window's copy. Its only file is the configuration file.
	CPreferences() = default;
	CPreferences(const CPreferences&) = delete;
	CPreferences& operator=(const CPreferences&) = delete;

	/// Writes the user hash, all settings and the shared directories. Nothing is saved at exit: call this
	/// after a change that is to last. False when something could not be written.
	bool Save();
	/// Tries again what could not be written, for as long as that takes. Costs little when all is saved.
	bool SaveTheRest();

	/// Some may not be there at the moment, such as those on a disk that is not connected.
	[[nodiscard]] const std::vector<CPath>& GetSharedFolders() const { return m_sharedFolders; }
	void SetSharedFolders(std::vector<CPath> folders)
	{
		m_areFoldersNew |= !IsCopy() && folders != m_sharedFolders;
		m_sharedFolders = std::move(folders);
	}
	void ReloadSharedFolders();
	/// Where server lists can be fetched from, as the user wrote them into "addresses.dat".
	[[nodiscard]] const std::vector<wxString>& GetServerListAddresses() const { return m_addresses; }

	// Category 0 stands for no category and is always there. An index that doesn't exist answers with it.
	[[nodiscard]] std::size_t GetCatCount() const { return m_CatList.size(); }
	[[nodiscard]] CCategory& GetCategory(std::size_t index);
	[[nodiscard]] const CCategory& GetCategory(std::size_t index) const;
	[[nodiscard]] const CPath& GetCatPath(std::size_t index) const { return GetCategory(index).incomingDir; }
	[[nodiscard]] uint32_t GetCatColor(std::size_t index) const { return GetCategory(index).color; }
	/// Where the category with this title stands, at best at this index: the others move when one is removed.
	/// 0 when there is none.
	[[nodiscard]] std::size_t FindCategory(std::size_t index, const wxString& title) const;
	/// Where the category of a stored download stands now; 0 when it is gone.
	/// @param id 0 when an older version has stored it: then only the number is known that it had
	[[nodiscard]] std::size_t FindStoredCategory(uint32_t id, std::size_t number) const;
	/// Returns the index of the new category.
	std::size_t AddCat(CCategory category);
	/// Adds and saves a category. False when it could not get its directory and has the general one.
	bool CreateCategory(const CCategory& wanted);
	/// Changes and saves a category. False when it could not get its directory and keeps the old one, or when
	/// there is no such category.
	bool UpdateCategory(std::size_t index, const CCategory& wanted);
	/// Removes a category and saves. Without any left, the view of all downloads loses its filter.
	void RemoveCat(std::size_t index);
	void LoadCats();
	/// In the window this saves the filter of its list alone: the daemon keeps the categories.
	void SaveCats() const;

	/// The download limit, or the highest one that is fair to others with this upload limit.
	[[nodiscard]] static uint16_t GetFairDownload(uint16_t upload, uint16_t download);
	/// What holds at present, while MaxDownload is what the user wants.
	[[nodiscard]] static uint16_t GetDownloadLimit();
	[[nodiscard]] static uint16_t GetRecommendedMaxConnections(int systemLimit);
	[[nodiscard]] static bool IsMessageFiltered(const wxString& message);
	[[nodiscard]] static bool IsCommentFiltered(const wxString& comment);

	// These grow with each change, for whoever keeps a copy.
	[[nodiscard]] uint32_t GetSettingsNumber() const { return m_settingsNumber; }
	[[nodiscard]] uint32_t GetCategoriesNumber() const { return m_categoriesNumber; }

	/// The last address that a kind of HTTP download came from; empty when there is none.
	[[nodiscard]] static wxString GetLastHTTPDownloadURL(uint8_t kind);
	static void SetLastHTTPDownloadURL(uint8_t kind, const wxString& url);

	/// The machine that the I2P router runs on.
	[[nodiscard]] static wxString GetI2PServerHost();
	/// The router's HTTP proxy, which all HTTP downloads go through.
	[[nodiscard]] static CProxySettings GetProxySettings();
	// The options with which the endpoints are opened at the I2P router.
	using Properties = std::map<wxString, wxString>;
	[[nodiscard]] static Properties GetI2PTcpSessionProperties();
	[[nodiscard]] static Properties GetI2PUdpSessionProperties();
	[[nodiscard]] static Properties GetI2PRouterProperties();

	static void SetMaxUpload(uint16_t limit);
	static void SetMaxDownload(uint16_t limit);

	/// Whether this is the window's copy of the daemon's settings.
	[[nodiscard]] bool IsCopy() const { return m_configDir.empty(); }

protected:
	/// The first one is that of no category.
	void SetCategories(std::vector<CCategory> categories) { m_CatList = std::move(categories); }

private:
	static void FollowMoveOfCats(wxConfigBase& config, const CPath& from, const CPath& to);
	static void FollowMoveOfSharedFolders(const wxString& configDir, const CPath& from, const CPath& to);
	void SaveUserHash();
	void SaveSharedFolders();

	static std::vector<std::unique_ptr<Cfg_Base>> s_CfgItemList; ///< in the order of the file

	wxString m_configDir;
	bool m_isHashNew = false; ///< "preferences.dat" holds another one
	bool m_hasFailed = false; ///< to write one of the two, which was logged
	std::vector<CPath> m_sharedFolders;
	bool m_areFoldersNew = false; ///< "shareddir.dat" holds others
	std::vector<wxString> m_addresses;
	std::vector<CCategory> m_CatList = std::vector<CCategory>(1);
	uint32_t m_settingsNumber = 1;
	uint32_t m_categoriesNumber = 1;
};
