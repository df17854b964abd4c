#include "gui/window/TrayMenu.h"

#include <algorithm>

#include <wx/control.h>
#include <wx/intl.h>
#include <wx/menu.h>

#include "data/SizeText.h"
#include "gui/clients/SpeedText.h"
#include "gui/mirror/Mirror.h"
#include "gui/window/StatusTexts.h"
#include "libs/common/Format.h"
#include "libs/common/StringFunctions.h"

namespace {

/// Names are others' business: they mustn't name keys.
wxString AsLabel(wxString text)
{
	text.Replace("\t", " ");
	return wxControl::EscapeMnemonics(text);
}

void AddInfo(wxMenu& menu, const wxString& text)
{
	menu.Append(IDM_TRAY_INFO, AsLabel(text));
}

wxString LimitText(uint16_t limit, const wxString& none, const wxString& some)
{
	return limit == 0 ? none : (CFormat(some) % limit).GetString();
}

void AddServer(wxMenu& menu, const CMirror& mirror)
{
	const ConnectionState& state = mirror.serverconnect.GetState();
	const CServer* server = mirror.serverlist.Find(state.currentServer);
	const bool hasId = state.isED2KConnected && state.clientId != 0;
	AddInfo(
	    menu, _("ClientID: ") + (hasId ? (CFormat("%u") % state.clientId).GetString() : _("Not connected")));
	AddInfo(menu, _("ServerName: ") + (server == nullptr ? _("Not connected") : Shorten(server->name)));
	AddInfo(
	    menu, _("ServerDest: ") + (server == nullptr ? _("Not Connected") : server->dest.GetHashCodeText()));
	AddInfo(menu,
	    state.tcpDest.IsValid() ? "TCP Dest: " + state.tcpDest.GetHashCodeText() : "TCP Dest: Not Ready");
	AddInfo(menu, state.udpDest.IsValid() ? _("UDP Dest: ") + state.udpDest.GetHashCodeText()
	                                      : _("UDP Dest: Not Ready"));
}

wxMenu* MakeClientMenu(const CMirror& mirror)
{
	const StatisticsValues& values = mirror.statistics.GetValues();
	const wxString& nick = CPreferences::Nick;
	auto* menu = new wxMenu;
	AddInfo(*menu, CFormat(_("Nickname: %s")) % (nick.empty() ? _("No Nickname Selected!") : nick));
	AddServer(*menu, mirror);
	AddInfo(*menu,
	    CPreferences::OnlineSignature ? _("Online Signature: Enabled") : _("Online Signature: Disabled"));
	const auto uptime = static_cast<uint32_t>(mirror.statistics.GetUptime().count());
	AddInfo(*menu, CFormat(_("Uptime: %s")) % FormatDuration(uptime));
	AddInfo(*menu, CFormat(_("Shared files: %d")) % values.sharedFileCount);
	AddInfo(*menu, CFormat(_("Queued clients: %d")) % values.waitingUserCount);
	AddInfo(*menu, CFormat(_("Total DL: %s")) % FormatByteCount(values.totalReceivedBytes));
	AddInfo(*menu, CFormat(_("Total UL: %s")) % FormatByteCount(values.totalSentBytes));
	return menu;
}

/// @param upload the limit of uploads, when this is that of downloads: those that it doesn't allow are grey
wxMenu* MakeLimitMenu(int firstId, uint32_t capacity, uint16_t upload = 0)
{
	auto* menu = new wxMenu;
	const auto add = [&](uint16_t limit, const wxString& text) {
		menu->Append(firstId++, text)->Enable(CPreferences::GetFairDownload(upload, limit) == limit);
	};
	add(0, _("Unlimited"));
	for (const uint16_t limit : GetTrayLimits(capacity)) {
		add(limit, CFormat("%u %s") % limit % _("kB/s"));
	}
	return menu;
}

void AddState(wxMenu& menu, const CMirror& mirror)
{
	if (!mirror.IsConnected()) {
		AddInfo(menu, _("Not connected"));
		return;
	}
	const StatisticsValues& values = mirror.statistics.GetValues();
	AddInfo(menu, _("Speed limits:") + " " + LimitText(CPreferences::MaxUpload, _("UL: None"), _("UL: %u")) +
	                  ", " + LimitText(CPreferences::GetDownloadLimit(), _("DL: None"), _("DL: %u")));
	AddInfo(menu, CFormat(_("Download speed: %.1f")) % Kilobytes(values.downloadRate));
	AddInfo(menu, CFormat(_("Upload speed: %.1f")) % Kilobytes(values.uploadRate));
}

} // namespace

TrayLimits GetTrayLimits(uint32_t capacity)
{
	constexpr uint32_t MOST = 65534; // the next one would be stored as "unlimited"
	const uint32_t step = capacity == 0 ? 20 : std::max(2U, capacity / 5);
	TrayLimits limits{};
	for (uint32_t i = 0; i < limits.size(); ++i) {
		const uint64_t limit = uint64_t{step} * (limits.size() - i);
		limits[i] = static_cast<uint16_t>(std::min<uint64_t>(limit, MOST));
	}
	return limits;
}

std::unique_ptr<wxMenu> MakeTrayMenu(const CMirror& mirror, bool isWindowShown)
{
	auto menu = std::make_unique<wxMenu>(); // GTK would show a title as a line of its own
	menu->Append(IDM_TRAY_INFO, "Orvex SVN");
	menu->AppendSeparator();
	AddState(*menu, mirror);
	menu->AppendSeparator();
	menu->AppendSubMenu(MakeClientMenu(mirror), _("Client Information"));
	menu->AppendSeparator();
	menu->AppendSubMenu(MakeLimitMenu(IDM_UPLOAD_UNLIMITED, CPreferences::UploadCapacity), _("Upload limit"));
	menu->AppendSubMenu(
	    MakeLimitMenu(IDM_DOWNLOAD_UNLIMITED, CPreferences::DownloadCapacity, CPreferences::MaxUpload),
	    _("Download limit"));
	menu->AppendSeparator();
	if (DescribeNetworks(mirror).action == ConnectAction::Connect) {
		menu->Append(IDM_TRAY_CONNECT, _("Connect"));
	} else {
		menu->Append(IDM_TRAY_DISCONNECT, _("Disconnect"));
	}
	menu->AppendSeparator();
	if (isWindowShown) {
		menu->Append(IDM_TRAY_HIDE, _("Hide Orvex"));
	} else {
		menu->Append(IDM_TRAY_SHOW, _("Show Orvex"));
	}
	menu->AppendSeparator();
	menu->Append(IDM_TRAY_EXIT, _("Exit"));
	return menu;
}
