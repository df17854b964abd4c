/*
 * Translates settings to tags and back, for the exchange between the daemon and the windows that
 * hold a copy. Each table entry pairs the address of a setting with two functions: one adds its
 * tag to a group, the other applies a received group. Both programs use the same entries, and
 * IsCopy tells those that behave differently which side they are on. The functions refer to the
 * static settings themselves, so they work with the values of the moment. Several special entries
 * start from a plain one and replace one of its functions.
 */
#include "prefs/PrefsTable.h"

#include <algorithm>
#include <limits>

#include <wx/intl.h>

#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "prefs/CfgItems.h"
#include "prefs/Preferences.h"

namespace {

using P = CPreferences;

/// An empty tag while the setting is on.
/// @param isSent for a tag that some other setting can hold back
PrefsSetting Switch(ECTagName name, bool& value, bool (*isSent)() = nullptr)
{
	// The setting is captured by reference and the rest by copy. The functions outlive this call,
	// so value must be something that lives as long as the table, such as a static member.
	return {
	    &value,
	    [=, &value](CECTag& group, const P&) {
		    if (value && (isSent == nullptr || isSent())) {
			    group.AddTag(CECEmptyTag(name));
		    }
	    },
	    [=, &value](const CECTag& group, bool presence, P&) {
		    const CECTag* tag = group.GetTagByName(name);
		    // With presence set the group is taken as complete, so a missing tag turns the setting
		    // off. Without it a missing tag changes nothing and the number in the tag decides: 0
		    // is off, anything else on.
		    if (presence) {
			    value = tag != nullptr;
		    } else if (tag != nullptr) {
			    value = tag->GetInt() != 0;
		    }
	    },
	};
}

/// A number, a text, or a bool that is always sent as 0 or 1. Changes only when its tag is there.
template <typename T>
PrefsSetting Value(ECTagName name, T& value)
{
	return {
	    &value,
	    [=, &value](CECTag& group, const P&) { group.AddTag(CECTag(name, value)); },
	    [=, &value](const CECTag& group, bool, P&) { group.AssignIfExist(name, value); },
	};
}

// For settings with a rule of their own: the received number goes to the setter and not straight
// into the variable. 65535 for the upload limit thus ends up as 0, and 0 for the slot allocation
// as 1.
template <typename T>
PrefsSetting Value(ECTagName name, const T& value, void (*set)(T))
{
	return {
	    &value,
	    [=, &value](CECTag& group, const P&) { group.AddTag(CECTag(name, value)); },
	    [=](const CECTag& group, bool, P&) {
		    if (T received{}; group.AssignIfExist(name, received)) {
			    set(received);
		    }
	    },
	};
}

/// A number that travels in smaller units than it is kept in.
template <typename T>
PrefsSetting Scaled(ECTagName name, T& value, uint32_t factor)
{
	// The setting is widened before it is multiplied: a file buffer of 10 goes out as 150000,
	// which would not fit its own eight bits.
	return {
	    &value,
	    [=, &value](CECTag& group, const P&) { group.AddTag(CECTag(name, uint32_t{value} * factor)); },
	    [=, &value](const CECTag& group, bool, P&) {
		    if (uint32_t received = 0; group.AssignIfExist(name, received)) {
			    // Division drops the remainder, so 100000 bytes come back as 6 units of 15000. The
			    // bound comes before the cast: 8000000 gives 533, which would wrap to 21 in eight
			    // bits and becomes 255 instead.
			    value = static_cast<T>(std::min<uint32_t>(received / factor, std::numeric_limits<T>::max()));
		    }
	    },
	};
}

/// A directory. An empty text is none.
PrefsSetting Directory(ECTagName name, CPath& value)
{
	return {
	    &value,
	    [=, &value](CECTag& group, const P&) { group.AddTag(CECTag(name, value.GetRaw())); },
	    [=, &value](const CECTag& group, bool, P&) {
		    // A directory can be replaced this way but not cleared, since an empty text is passed
		    // over.
		    if (const wxString path = group.GetTagByNameSafe(name).GetStringData(); !path.empty()) {
			    value = ReadTypedDirectory(path);
		    }
	    },
	};
}

/// Where downloads go that have no category. One that can't be used isn't taken.
PrefsSetting IncomingDirectory()
{
	PrefsSetting setting = Directory(EC_TAG_DIRECTORIES_INCOMING, P::IncomingDir);
	// Sending stays that of Directory. Receiving goes through category 0 instead of the variable,
	// because UpdateCategory can refuse a directory and also saves the change.
	setting.apply = [](const CECTag& group, bool, P& preferences) {
		const wxString path = group.GetTagByNameSafe(EC_TAG_DIRECTORIES_INCOMING).GetStringData();
		if (path.empty() || path == P::IncomingDir.GetRaw()) {
			return;
		}
		CCategory all = preferences.GetCategory(0);
		all.incomingDir = ReadTypedDirectory(path);
		if (!preferences.UpdateCategory(0, all)) {
			AddLogLine(CFormat(_("Finished downloads can't go to '%s'. They still go to '%s'.")) % path %
			               P::IncomingDir.GetPrintable(),
			    LOG_CRITICAL);
		}
	};
	return setting;
}

/// Only the low 16 bits are sent, but all are taken.
PrefsSetting LowHalf(ECTagName name, uint32_t& value)
{
	PrefsSetting setting = Value(name, value);
	// 70000 goes out as 4464, its remainder by 65536. Receiving is still that of Value and takes
	// the full 32 bits.
	setting.add = [=, &value](
	                  CECTag& group, const P&) { group.AddTag(CECTag(name, static_cast<uint16_t>(value))); };
	return setting;
}

/// While the router runs on the daemon's machine the daemon tells that address. It keeps the other one, which
/// it would lose if the window sent back what it was told.
template <typename T>
PrefsSetting RouterValue(ECTagName name, T& value, const T& internal)
{
	PrefsSetting setting = Value(name, value);
	// The parameter internal refers to a temporary in MakeTable, but the capture copies what it
	// refers to. Only value is held by reference.
	setting.add = [=, &value](CECTag& group, const P& preferences) {
		if (!P::I2PServerInternal) {
			group.AddTag(CECTag(name, value));
		} else if (!preferences.IsCopy()) {
			group.AddTag(CECTag(name, internal));
		}
	};
	return setting;
}

void AddPassword(CECTag& parent, const wxString& digits)
{
	CMD4Hash digest;
	// Text that doesn't decode yields no tag at all, so a receiver keeps the password that it has.
	if (digest.Decode(digits)) { // a user may have written the password itself into the file
		parent.AddTag(CECTag(EC_TAG_PASSWORD_HASH, digest));
	}
}

void ApplyPassword(const CECTag& parent, wxString& digits)
{
	const CECTag* tag = parent.GetTagByName(EC_TAG_PASSWORD_HASH);
	// The type is checked before the data is read as a digest. A missing tag or one of another
	// type leaves the password, so it can be replaced here but not removed.
	if (tag != nullptr && tag->GetType() == EC_TAGTYPE_HASH16) {
		digits = tag->GetMD4Data().Encode();
	}
}

// This digest lies directly in the group, while that of the low rights user lies inside its
// switch, so the two tags of the same name don't meet.
PrefsSetting WebPassword()
{
	return {
	    &P::WebPassword,
	    [](CECTag& group, const P&) { AddPassword(group, P::WebPassword); },
	    [](const CECTag& group, bool, P&) { ApplyPassword(group, P::WebPassword); },
	};
}

/// The switch carries the password of that user.
PrefsSetting LowRightsUser()
{
	constexpr ECTagName NAME = EC_TAG_WEBSERVER_USE_LOW_RIGHTS_USER;
	// Only the receiving half of this is used. The lambda below holds a copy, as the local is gone
	// when the table is in use.
	const PrefsSetting plain = Switch(NAME, P::WebUseLowRightsUser);
	return {
	    &P::WebUseLowRightsUser,
	    [=](CECTag& group, const P&) {
		    if (P::WebUseLowRightsUser) {
			    CECTag user = CECEmptyTag(NAME);
			    AddPassword(user, P::WebPasswordLow);
			    group.AddTag(std::move(user));
		    }
	    },
	    [=](const CECTag& group, bool presence, P& preferences) {
		    plain.apply(group, presence, preferences);
		    // A switch without a digest inside changes only the switch and leaves the stored
		    // password.
		    ApplyPassword(group.GetTagByNameSafe(NAME), P::WebPasswordLow);
	    },
	};
}

/// Only a new one is sent, never that of the daemon.
PrefsSetting RemoteControlPassword()
{
	return {
	    &P::ECPassword,
	    [](CECTag& group, const P& preferences) {
		    CMD4Hash digest;
		    if (preferences.IsCopy() && digest.Decode(P::ECPassword)) {
			    group.AddTag(CECTag(EC_TAG_REMOTECONTROL_PASSWORD, digest));
		    }
	    },
	    [](const CECTag& group, bool, P& preferences) {
		    const CECTag* digest = group.GetTagByName(EC_TAG_REMOTECONTROL_PASSWORD);
		    // Happens whether or not the group has a digest, so a password that was sent doesn't
		    // go out again with later changes.
		    if (preferences.IsCopy()) {
			    P::ECPassword.clear(); // the daemon has it
		    } else if (digest != nullptr && digest->GetType() == EC_TAGTYPE_HASH16) {
			    P::ECPassword = digest->GetMD4Data().Encode();
		    }
	    },
	};
}

/// In the daemon's own file 0 stands for any free port. No remote control can set it, but the window sends
/// back what it was told beside a change.
PrefsSetting RemoteControlPort()
{
	PrefsSetting setting = Value(EC_TAG_REMOTECONTROL_PORT, P::ECPort);
	setting.apply = [](const CECTag& group, bool, P& preferences) {
		uint32_t port = 0;
		const bool isTold = group.AssignIfExist(EC_TAG_REMOTECONTROL_PORT, port);
		// The daemon refuses 0, so nobody can switch it to any free port from afar, while a window
		// takes 0 as the daemon's report. Numbers above 65535, such as 70000, are dropped on both
		// sides.
		if (isTold && port <= std::numeric_limits<uint16_t>::max() && (port > 0 || preferences.IsCopy())) {
			P::ECPort = port;
		}
	};
	return setting;
}

/// Only the daemon tells it: whoever sends one gives the daemon another identity.
PrefsSetting UserHash()
{
	return {
	    &P::UserHash,
	    [](CECTag& group, const P& preferences) {
		    if (!preferences.IsCopy()) {
			    group.AddTag(CECTag(EC_TAG_GENERAL_USER_HASH, P::UserHash));
		    }
	    },
	    [](const CECTag& group, bool, P&) {
		    const CMD4Hash hash = group.GetTagByNameSafe(EC_TAG_GENERAL_USER_HASH).GetMD4Data();
		    // An empty hash is not taken, so a group without a usable one leaves the user's
		    // identity as it is.
		    if (!hash.IsEmpty()) {
			    P::UserHash = hash;
		    }
	    },
	};
}

/// The shared directories are stored with one on each line.
bool IsLine(const wxString& path)
{
	return path.find_first_of("\r\n") == wxString::npos;
}

// The folders belong to the CPreferences object and have no static variable, so the address of a
// marker stands where other entries have that of their setting.
PrefsSetting SharedDirectories()
{
	return {
	    &SHARED_FOLDERS_SETTING,
	    [](CECTag& group, const P& preferences) {
		    const std::vector<CPath>& folders = preferences.GetSharedFolders();
		    // The tag's own value is the number of folders; the receiving side doesn't read it and
		    // goes by the children alone.
		    CECTag list(EC_TAG_DIRECTORIES_SHARED, static_cast<uint32_t>(folders.size()));
		    for (const CPath& folder : folders) {
			    list.AddTag(CECTag(EC_TAG_STRING, folder.GetRaw()));
		    }
		    group.AddTag(std::move(list));
	    },
	    [](const CECTag& group, bool, P& preferences) {
		    // What arrives replaces the whole list: a tag without children empties it, while no
		    // tag at all changes nothing.
		    if (const CECTag* list = group.GetTagByName(EC_TAG_DIRECTORIES_SHARED)) {
			    std::vector<CPath> folders;
			    std::vector<CPath> refused;
			    for (const CECTag& folder : list->GetChildren()) {
				    if (const wxString path = folder.GetStringData(); !path.empty()) {
					    (IsLine(path) ? folders : refused).emplace_back(path);
				    }
			    }
			    // One log line names the first refused path, however many there are. The usable
			    // ones are still taken.
			    if (!refused.empty()) {
				    AddLogLine(CFormat(_("Folders with a line break in their name can't be shared: '%s'")) %
				                   refused.front().GetPrintable(),
				        LOG_CRITICAL);
			    }
			    preferences.SetSharedFolders(std::move(folders));
		    }
	    },
	};
}

PrefsSetting VerboseDebug()
{
	PrefsSetting setting = Switch(EC_TAG_CORETWEAKS_VERBOSE_DEBUG, P::VerboseDebug);
	// The capture takes a copy of the plain function before the assignment replaces it, so store
	// is the one of Switch and not this new one.
	setting.apply = [store = setting.apply](const CECTag& group, bool presence, P& preferences) {
		store(group, presence, preferences);
		SetVerboseLog(P::VerboseDebug);
	};
	return setting;
}

/// They belong to the log of both programs.
PrefsSetting LogCategories()
{
	return {
	    &LOG_CATEGORIES_SETTING,
	    [](CECTag& group, const P&) {
		    // One character for each category, in the order of LogCategory, with no names: the
		    // place alone says which is meant. Two programs must therefore agree on that order,
		    // and a category put in between shifts all after it.
		    std::string switches;
		    for (std::size_t i = 0; i < LOG_CATEGORY_COUNT; ++i) {
			    switches += IsLogSwitchedOn(static_cast<LogCategory>(i)) ? '1' : '0';
		    }
		    group.AddTag(CECTag(EC_TAG_CORETWEAKS_LOG_CATEGORIES, switches));
	    },
	    [](const CECTag& group, bool, P&) {
		    const std::string switches =
		        group.GetTagByNameSafe(EC_TAG_CORETWEAKS_LOG_CATEGORIES).GetStringDataSTL();
		    // A shorter text leaves the remaining categories as they are, and surplus characters
		    // are ignored. Any character but 1 switches off.
		    for (std::size_t i = 0; i < std::min(switches.size(), LOG_CATEGORY_COUNT); ++i) {
			    SetLogEnabled(static_cast<LogCategory>(i), switches[i] == '1');
		    }
	    },
	};
}

// Keeps at least 1 kB/s for a slot, as LoadAllItems does with the stored value.
void SetSlotAllocation(uint16_t limit)
{
	P::SlotAllocation = std::max<uint16_t>(limit, 1);
}

// Each group has a bit of its own, the tag that encloses it, and its entries. The rows aren't
// sorted by bit, so a new one needs a check against all others. A bool under Switch travels by the
// presence of its tag, a bool under Value as a number that is always sent; changing one to the
// other changes what the receiver has to understand.
std::vector<PrefsGroup> MakeTable()
{
	return {
	    {0x0002, EC_TAG_PREFS_GENERAL,
	        {
	            Value(EC_TAG_GENERAL_NICK, P::Nick),
	            UserHash(),
	            Value(EC_TAG_GENERAL_CHECK_NEW_VERSION, P::NewVersionCheck),
	        }},
	    {0x4000, EC_TAG_PREFS_I2P,
	        {
	            Value(EC_TAG_I2P_SERVER_DYN_IP, P::I2PServerDynIP),
	            Value(EC_TAG_I2P_SERVER_TCP_PORT, P::I2PServerI2PTcpPort),
	            Value(EC_TAG_I2P_SERVER_UDP_PORT, P::I2PServerI2PUdpPort),
	            Switch(EC_TAG_I2P_SERVER_USE_DYN_IP, P::I2PServerUseDynIP),
	            RouterValue(EC_TAG_I2P_SERVER_IP, P::I2PServerIP, wxString("127.0.0.1")),
	            RouterValue(EC_TAG_I2P_I2CP_PORT, P::I2CPPort, uint16_t{7654}),
	            Value(EC_TAG_I2P_SAM_TCP_PORT, P::I2PSamTcpPort),
	            Value(EC_TAG_I2P_PROXY_PORT, P::I2PProxyPort),
	            Switch(EC_TAG_I2P_SERVER_INTERNAL, P::I2PServerInternal),
	            Value(EC_TAG_I2P_INBOUND_HOPS, P::I2PInboundHops),
	            Value(EC_TAG_I2P_OUTBOUND_HOPS, P::I2POutboundHops),
	            Value(EC_TAG_I2P_UDP_TUNNELS, P::I2PNbUDPTunnes),
	            Value(EC_TAG_I2P_TCP_TUNNELS, P::I2PNbTCPTunnes),
	            Value(EC_TAG_I2P_BANDWIDTH_SHARE_PERCENTAGE, P::I2PBandwidthSharePercentage),
	            Value(EC_TAG_I2P_CLIENT_NAME, P::I2PClientName),
	            Value(EC_TAG_I2P_INBOUND_BANDWIDTH, P::I2PPROP_INBOUND_BANDWIDTH),
	            Value(EC_TAG_I2P_OUTBOUND_BANDWIDTH, P::I2PPROP_OUTBOUND_BANDWIDTH),
	            Value(EC_TAG_I2P_INBOUND_BURST_BANDWIDTH, P::I2PPROP_INBOUND_BURST_BANDWIDTH),
	            Value(EC_TAG_I2P_OUTBOUND_BURST_BANDWIDTH, P::I2PPROP_OUTBOUND_BURST_BANDWIDTH),
	        }},
	    {0x0004, EC_TAG_PREFS_CONNECTIONS,
	        {
	            Value(EC_TAG_CONN_UPLOAD_CAPACITY, P::UploadCapacity),
	            Value(EC_TAG_CONN_DOWNLOAD_CAPACITY, P::DownloadCapacity),
	            Value(EC_TAG_CONN_MAX_UPLOAD, P::MaxUpload, P::SetMaxUpload),
	            Value(EC_TAG_CONN_MAX_DOWNLOAD, P::MaxDownload, P::SetMaxDownload),
	            Value(EC_TAG_CONN_SLOT_ALLOCATION, P::SlotAllocation, SetSlotAllocation),
	            Value(EC_TAG_CONN_MAX_SOURCES_PER_FILE, P::MaxSourcesPerFile),
	            Value(EC_TAG_CONN_MAX_CONNECTIONS, P::MaxConnections),
	            Switch(EC_TAG_CONN_AUTOCONNECT, P::Autoconnect),
	            Switch(EC_TAG_CONN_RECONNECT, P::Reconnect),
	            Switch(EC_TAG_CONN_CONNECT_TO_ED2K, P::ConnectToED2K),
	            Switch(EC_TAG_CONN_CONNECT_TO_KAD, P::ConnectToKad),
	        }},
	    {0x0008, EC_TAG_PREFS_MESSAGEFILTER,
	        {
	            Switch(EC_TAG_MSGFILTER_FILTER_MESSAGES, P::FilterMessages),
	            Switch(EC_TAG_MSGFILTER_FILTER_ALL_MESSAGES, P::FilterAllMessages),
	            Switch(EC_TAG_MSGFILTER_FROM_FRIENDS_ONLY, P::MessagesFromFriendsOnly),
	            Switch(EC_TAG_MSGFILTER_FROM_VALID_SOURCES_ONLY, P::MessageFromValidSourcesOnly),
	            Switch(EC_TAG_MSGFILTER_FILTER_WORD_MESSAGES, P::FilterWordMessages),
	            Value(EC_TAG_MSGFILTER_MESSAGE_FILTER, P::MessageFilter),
	            Value(EC_TAG_MSGFILTER_FILTER_COMMENTS, P::FilterComments),
	            Value(EC_TAG_MSGFILTER_COMMENT_FILTER, P::CommentFilter),
	        }},
	    {0x0010, EC_TAG_PREFS_WEBSERVER,
	        {
	            Value(EC_TAG_WEBSERVER_PORT, P::WebPort),
	            Switch(EC_TAG_WEBSERVER_ENABLED, P::WebEnabled),
	            WebPassword(),
	            LowRightsUser(),
	            Switch(EC_TAG_WEBSERVER_USE_GZIP, P::WebUseGzip),
	            Value(EC_TAG_WEBSERVER_PAGE_REFRESH_TIME, P::WebPageRefreshTime),
	            Value(EC_TAG_WEBSERVER_TEMPLATE, P::WebTemplate),
	            Value(EC_TAG_REMOTECONTROL_ADDRESS, P::ECAddress),
	            RemoteControlPort(),
	            RemoteControlPassword(),
	        }},
	    {0x0020, EC_TAG_PREFS_ONLINESIG,
	        {
	            Switch(EC_TAG_ONLINESIG_ENABLED, P::OnlineSignature),
	            Directory(EC_TAG_ONLINESIG_DIRECTORY, P::OSDirectory),
	            Value(EC_TAG_ONLINESIG_UPDATE, P::OnlineSignatureUpdate),
	        }},
	    {0x0040, EC_TAG_PREFS_SERVERS,
	        {
	            Switch(EC_TAG_SERVERS_REMOVE_DEAD, P::RemoveDeadServer),
	            Value(EC_TAG_SERVERS_DEAD_SERVER_RETRY, P::DeadServerRetry),
	            Switch(EC_TAG_SERVERS_SERVERLIST, P::Serverlist),
	            Switch(EC_TAG_SERVERS_ADD_FROM_SERVER, P::AddServerListFromServer),
	            Switch(EC_TAG_SERVERS_ADD_FROM_CLIENT, P::AddServerListFromClient),
	            Switch(EC_TAG_SERVERS_SCORESYSTEM, P::Scoresystem),
	            Switch(EC_TAG_SERVERS_SMART_ID_CHECK, P::SmartIdCheck),
	            Switch(EC_TAG_SERVERS_SAFE_SERVER_CONNECT, P::SafeServerConnect),
	            Switch(EC_TAG_SERVERS_AUTOCONNECT_STATIC_ONLY, P::AutoConnectStaticOnly),
	            Switch(EC_TAG_SERVERS_MANUAL_HIGH_PRIO, P::ManualHighPrio),
	            Value(EC_TAG_SERVERS_ED2K_SERVERS_URL, P::Ed2kServersUrl),
	        }},
	    {0x0080, EC_TAG_PREFS_FILES,
	        {
	            Switch(EC_TAG_FILES_ICH, P::ICH),
	            Switch(EC_TAG_FILES_AICH_TRUST, P::AICHTrust),
	            Switch(EC_TAG_FILES_ADD_NEW_FILES_PAUSED, P::AddNewFilesPaused),
	            Switch(EC_TAG_FILES_DAP_PREF, P::DAPPref),
	            Switch(EC_TAG_FILES_PREVIEW_PRIO, P::PreviewPrio),
	            Switch(EC_TAG_FILES_UAP_PREF, P::UAPPref),
	            Switch(EC_TAG_FILES_START_NEXT_FILE, P::StartNextFile),
	            Switch(EC_TAG_FILES_START_NEXT_FILE_SAME_CAT, P::StartNextFileSameCat),
	            Switch(EC_TAG_FILES_USE_SRC_SEEDS, P::ECUseSrcSeeds),
	            Switch(EC_TAG_FILES_SPARE_SWITCH, P::PrefsFlag180B),
	            Switch(EC_TAG_FILES_ALLOCATE_FULL_FILE, P::AllocateFullFile),
	            Switch(EC_TAG_FILES_CHECK_DISKSPACE, P::CheckDiskspace),
	            Value(EC_TAG_FILES_MIN_FREE_DISKSPACE, P::MinFreeDiskSpace),
	            Value(EC_TAG_FILES_START_NEXT_FILE_ALPHA, P::StartNextFileAlpha),
	        }},
	    {0x0100, EC_TAG_PREFS_SRCDROP,
	        {
	            Value(EC_TAG_SRCDROP_MODE, P::SrcDropMode),
	            Switch(EC_TAG_SRCDROP_DROP_FULL_QUEUE, P::PrefsFlag1902),
	            Switch(EC_TAG_SRCDROP_DROP_HIGH_QUEUE, P::PrefsFlag1903),
	            LowHalf(EC_TAG_SRCDROP_HIGH_QUEUE_VALUE, P::SrcDropQueueValue),
	            LowHalf(EC_TAG_SRCDROP_TIMER, P::SrcDropTimer),
	        }},
	    {0x0200, EC_TAG_PREFS_DIRECTORIES,
	        {
	            IncomingDirectory(),
	            Directory(EC_TAG_DIRECTORIES_TEMP, P::TempDir),
	            SharedDirectories(),
	            Value(EC_TAG_DIRECTORIES_SHARE_HIDDEN, P::ShareHiddenFiles),
	        }},
	    {0x0800, EC_TAG_PREFS_SECURITY,
	        {
	            Value(EC_TAG_SECURITY_SEE_SHARE, P::SeeShare),
	            Switch(EC_TAG_SECURITY_IPFILTER_CLIENTS, P::IpFilterClients),
	            Switch(EC_TAG_SECURITY_IPFILTER_SERVERS, P::IpFilterServers),
	            Switch(EC_TAG_SECURITY_IPFILTER_AUTO_LOAD, P::IPFilterAutoLoad),
	            Value(EC_TAG_SECURITY_IPFILTER_URL, P::IPFilterURL),
	            Value(EC_TAG_SECURITY_FILTER_LEVEL, P::FilterLevel),
	            Switch(EC_TAG_SECURITY_USE_SEC_IDENT, P::ECUseSecIdent),
	            Switch(EC_TAG_SECURITY_OBFUSCATION_SUPPORTED, P::IsClientCryptLayerSupported),
	            Switch(EC_TAG_SECURITY_OBFUSCATION_REQUESTED, P::IsCryptLayerRequested,
	                [] { return P::IsClientCryptLayerSupported; }),
	            Switch(EC_TAG_SECURITY_OBFUSCATION_REQUIRED, P::IsClientCryptLayerRequired,
	                [] { return P::IsClientCryptLayerSupported && P::IsCryptLayerRequested; }),
	        }},
	    {0x1000, EC_TAG_PREFS_CORETWEAKS,
	        {
	            Value(EC_TAG_CORETWEAKS_MAX_CONN_PER_FIVE_SECONDS, P::MaxConnectionsPerFiveSeconds),
	            VerboseDebug(),
	            LogCategories(),
	            Scaled(EC_TAG_CORETWEAKS_FILE_BUFFER_SIZE, P::FileBufferSizePref, 15000),
	            Scaled(EC_TAG_CORETWEAKS_QUEUE_SIZE, P::QueueSizePref, 100),
	            Scaled(EC_TAG_CORETWEAKS_SERVER_KEEPALIVE_TIMEOUT, P::ServerKeepAliveTimeout, 60000),
	        }},
	    {0x2000, EC_TAG_PREFS_KADEMLIA,
	        {
	            Value(EC_TAG_KAD_NODES_URL, P::KadNodesUrl),
	            Value(EC_TAG_KAD_KEEP_CONTACTS, P::KeepKadContacts),
	            Value(EC_TAG_KAD_WRITE_MYSELF, P::WriteMyselfToNodesDat),
	        }},
	};
}

} // namespace

const std::vector<PrefsGroup>& GetPrefsTable()
{
	// Built on the first call and kept until the program ends, so callers may hold on to the
	// reference.
	static const std::vector<PrefsGroup> table = MakeTable();
	return table;
}
