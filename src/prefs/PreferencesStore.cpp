// Loads and saves the settings in the configuration file.

#include <algorithm>
#include <filesystem>

#include <wx/confbase.h>

#include "app/Version.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/PathText.h"
#include "libs/common/RandomPool.h"
#include "prefs/CfgItems.h"
#include "prefs/DiskQuestion.h"
#include "prefs/OldKeys.h"
#include "prefs/Preferences.h"

namespace {

template <typename Action>
void ForEachLogCategory(Action action)
{
	for (std::size_t i = 0; i < LOG_CATEGORY_COUNT; ++i) {
		const auto category = static_cast<LogCategory>(i);
		action(category, wxString("/Debug/Cat_") + LogCategoryName(category));
	}
}

wxString DownloadKey(uint8_t kind)
{
	return CFormat("/HTTPDownload/URL_%d") % kind;
}

/// 255 stands for any limit from 0 to 253, another one in each run.
uint8_t ChosenPadding(uint8_t setting)
{
	return setting == 255 ? static_cast<uint8_t>(GetRandomUint8() % 254) : setting;
}

} // namespace

std::vector<std::unique_ptr<Cfg_Base>> CPreferences::s_CfgItemList;

void CPreferences::AddConfigItem(std::unique_ptr<Cfg_Base> item)
{
	s_CfgItemList.push_back(std::move(item));
}

void CPreferences::LoadAllItems(wxConfigBase& config)
{
	// Comes before all reading, so that the items find moved values under their present keys.
	ConvertOldKeys(config);
	for (const auto& item : s_CfgItemList) {
		item->LoadFromFile(config);
	}
	ForEachLogCategory([&](LogCategory category, const wxString& key) {
		SetLogEnabled(category, config.Read(key, "0") == "1");
	});
	SetVerboseLog(VerboseDebug);
	// The loaded limits go through their own setters, which turn a stored 65535 into 0.
	SetMaxUpload(MaxUpload);
	SetMaxDownload(MaxDownload);
	MaxPadding = ChosenPadding(CryptoPaddingLenght);
	// A stored 0 becomes 1, the same floor that SetSlotAllocation keeps for received values.
	SlotAllocation = std::max<uint16_t>(SlotAllocation, 1);
	IsNewcomer = !config.HasEntry("/i2p/tcpPrivKey");
}

CPath CPreferences::FollowMove(const wxString& configDir)
{
	constexpr const char* KEY = "/General/ConfigDir";
	wxConfigBase& config = *wxConfigBase::Get();
	CPath from = CPath::FromUniv(config.Read(KEY, wxString()));
	const CPath to(StripSeparators(configDir, wxString::trailing));
	if (!from.IsOk()) { // older versions tell it only by the standard place of the online signature
		const wxString signature = CPath::FromUniv(config.Read("/Pelda/OSDirectory", wxString())).GetRaw();
		const CPath likely(StripSeparators(signature, wxString::trailing));
		// The guess counts only if nothing is there now and its last name is that of the present
		// folder: /a/conf is taken for the former place of /b/conf, /a/sig is not.
		const bool isThere = askDisk(likely, [likely] { return likely.DirExists(); });
		// The user may have chosen another place, on a disk that is away.
		from = isThere || likely.GetFullName() != to.GetFullName() ? CPath() : likely;
	}
	// The error code keeps a vanished folder from throwing; the answer is then false, which counts
	// as moved.
	const auto isSame = [from, to] { // it may have two names
		std::error_code error;
		return std::filesystem::equivalent(from.GetNative(), to.GetNative(), error);
	};
	// Equal text needs no look at the disk. An unknown old place skips the look too and goes on,
	// so that the present folder is noted below for the next start.
	if (from.GetRaw() == to.GetRaw() || (from.IsOk() && askDisk(from, isSame))) {
		return {};
	}
	config.Write(KEY, CPath::ToUniv(to));
	if (!from.IsOk()) {
		return {};
	}
	// Only items that hold a path can move. Each is written back at once, before the categories
	// and the shared folders follow.
	for (const auto& item : s_CfgItemList) {
		if (auto* path = dynamic_cast<Cfg_Path*>(item.get())) {
			path->FollowMove(from, to);
			path->SaveToFile(config);
		}
	}
	FollowMoveOfCats(config, from, to);
	FollowMoveOfSharedFolders(configDir, from, to);
	return from;
}

void CPreferences::SaveAllItems(wxConfigBase& config)
{
	for (const auto& item : s_CfgItemList) {
		item->SaveToFile(config);
	}
	ForEachLogCategory([&](LogCategory category, const wxString& key) {
		config.Write(key, IsLogSwitchedOn(category) ? "1" : "0");
	});
}

bool CPreferences::SavePreferences()
{
	wxConfigBase* config = wxConfigBase::Get();
	config->Write("/Pelda/AppVersion", PROGRAM_VERSION);
	SaveAllItems(*config);
	// Up to here the changes may be only in the config object; this result tells whether they
	// reached the file.
	return config->Flush();
}

void CPreferences::StandIn(const CPath& setting, const CPath& directory)
{
	for (const auto& item : s_CfgItemList) {
		auto* path = dynamic_cast<Cfg_Path*>(item.get());
		if (path != nullptr && path->IsBoundTo(setting)) {
			path->StandIn(directory);
		}
	}
}

// Destroys the items, which the list owns. SaveAllItems would afterwards write only the log
// categories.
void CPreferences::ClearConfigItems()
{
	s_CfgItemList.clear();
}

wxString CPreferences::GetLastHTTPDownloadURL(uint8_t kind)
{
	return wxConfigBase::Get()->Read(DownloadKey(kind), wxString());
}

// Nothing is flushed here; SavePreferences does that for the whole config object.
void CPreferences::SetLastHTTPDownloadURL(uint8_t kind, const wxString& url)
{
	wxConfigBase::Get()->Write(DownloadKey(kind), url);
}
