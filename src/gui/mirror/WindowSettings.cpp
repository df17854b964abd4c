/*
 * Registers the window's settings with CPreferences, each with its key, its variable and its
 * default, and then has them read. The order in Load matters: CPreferences makes its own items
 * first, these are added, and LoadAllItems comes last, when all are known.
 */
#include "gui/mirror/WindowSettings.h"

#include <memory>

#include <wx/confbase.h>

#include "libs/common/Format.h"
#include "prefs/CfgItems.h"
#include "prefs/Preferences.h"

namespace {

// One for each entry of StatColors, in the same order. The red is in the lowest byte: 0x0000C8 is
// a red of 200.
constexpr std::array<uint32_t, 15> FIRST_COLORS{0x400000, 0xFFC0C0, 0x80FF80, 0x00D200, 0x008000, 0x8080FF,
    0x0000C8, 0x00008C, 0xFF9696, 0xC000C0, 0x80FFFF, 0x000000, 0x80FF80, 0x00D200, 0x008000};

// std::type_identity_t keeps the default out of the deduction, so Setting comes from the variable
// alone. Thus the int 4712 fits a uint16_t, and "localhost" a wxString.
template <typename Item, typename Setting>
void Add(const wxString& key, Setting& setting, const std::type_identity_t<Setting>& standard)
{
	CPreferences::AddConfigItem(std::make_unique<Item>(key, setting, standard));
}

} // namespace

void WindowSettings::Load(const wxString& configDir)
{
	CPreferences::CreateConfigItems(configDir, CPreferences::Folders::AtTheDaemon);
	Add<Cfg_Str>("/EC/Host", ECHost, "localhost");
	Add<Cfg_Int<uint16_t>>("/EC/Port", ECPort, 4712);
	Add<Cfg_Str_Encrypted>("/EC/Password", ECPassword, "");
	Add<Cfg_Bool>("/EC/ZLIB", ECZlib, true);
	Add<Cfg_Str>("/EC/Proven", ECProven, "");
	Add<Cfg_Int<int32_t>>("/Brenor_Preferences/MAIN_X_POS", MainXPos, -1);
	Add<Cfg_Int<int32_t>>("/Brenor_Preferences/MAIN_Y_POS", MainYPos, -1);
	Add<Cfg_Int<int32_t>>("/Brenor_Preferences/MAIN_X_SIZE", MainXSize, -1);
	Add<Cfg_Int<int32_t>>("/Brenor_Preferences/MAIN_Y_SIZE", MainYSize, -1);
	Add<Cfg_Bool>("/Brenor_Preferences/Maximized", Maximized, true);
	Add<Cfg_Int<int32_t>>("/Brenor_Preferences/SRV_SPLITTER_POS", ServerSplitter, FIRST_SPLITTER);
	Add<Cfg_Int<int32_t>>("/GUI/TransferWnd/Splitter", TransferSplitter, FIRST_SPLITTER);
	Add<Cfg_Bool>("/GUI/TransferWnd/ShowClientList", ShowSources, true);
	Add<Cfg_Int<int32_t>>("/GUI/SharedWnd/Splitter", SharedSplitter, FIRST_SPLITTER);
	Add<Cfg_Bool>("/GUI/SharedWnd/ShowClientList", ShowPeers, true);
	Add<Cfg_Int<int32_t>>("/GUI/SharedWnd/ClientShowMode", PeersShowMode, 1);
	for (std::size_t i = 0; i < StatColors.size(); ++i) {
		// The index is part of the key, from StatColor0 to StatColor14, so a colour that changes
		// its place in the array also changes its key.
		Add<Cfg_Int<uint32_t>>(CFormat("/Pelda/StatColor%i") % i, StatColors[i], FIRST_COLORS[i]);
	}
	CPreferences::LoadAllItems(*wxConfigBase::Get());
}
