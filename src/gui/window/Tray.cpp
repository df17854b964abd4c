#include "gui/window/Tray.h"

#include <wx/intl.h>
#include <wx/menu.h>

#include "gui/mirror/Mirror.h"
#include "gui/widgets/BindCommand.h"
#include "gui/window/StatusTexts.h"
#include "gui/window/TrayMenu.h"
#include "libs/common/Format.h"

void CTray::CreateOrRemove()
{
	// The toolkit reports success also where there is no tray.
	const bool isWanted = CPreferences::EnableTrayIcon && wxTaskBarIcon::IsAvailable();
	if (isWanted && !m_icon) {
		CreateSystray();
	} else if (!isWanted) {
		m_icon.reset();
	}
}

void CTray::CreateSystray()
{
	m_icon = std::make_unique<CVarkTrayIcon>(
	    [this] { return MakeTrayMenu(m_mirror, m_window.isShown()); }, m_window.showOrHide);
	BindCommands();
	Update();
}

void CTray::BindCommands()
{
	const auto bind = [this](int id, const std::function<void()>& command) {
		BindCommand(*m_icon, wxEVT_MENU, id, command);
	};
	bind(IDM_TRAY_DISCONNECT, m_window.connectOrNot);
	bind(IDM_TRAY_CONNECT, m_window.connectOrNot);
	bind(IDM_TRAY_HIDE, m_window.showOrHide);
	bind(IDM_TRAY_SHOW, m_window.showOrHide);
	bind(IDM_TRAY_EXIT, m_window.exit);
	for (int choice = 0; choice <= static_cast<int>(TrayLimits().size()); ++choice) {
		bind(IDM_UPLOAD_UNLIMITED + choice,
		    [=, this] { SetLimit(CPreferences::SetMaxUpload, CPreferences::UploadCapacity, choice); });
		bind(IDM_DOWNLOAD_UNLIMITED + choice,
		    [=, this] { SetLimit(CPreferences::SetMaxDownload, CPreferences::DownloadCapacity, choice); });
	}
}

/// @param choice 0 is unlimited
void CTray::SetLimit(void (*set)(uint16_t limit), uint32_t capacity, int choice)
{
	const uint16_t limit =
	    choice == 0 ? uint16_t{0} : GetTrayLimits(capacity)[static_cast<std::size_t>(choice) - 1];
	m_mirror.preferences.SendToRemote([=] { set(limit); });
}

void CTray::Update()
{
	if (!m_icon) {
		return;
	}
	const ConnectionState& state = m_mirror.serverconnect.GetState();
	const StatisticsValues& values = m_mirror.statistics.GetValues();
	if (!m_mirror.IsConnected()) {
		m_icon->SetTrayIcon(false, 0);
		m_icon->SetTrayToolTip(CFormat("Orvex (%s)") % _("Not connected"));
		return;
	}
	const bool isConnected = state.isED2KConnected || state.isKadConnected;
	m_icon->SetTrayIcon(isConnected, GetDownloadPercent(values));
	m_icon->SetTrayToolTip(
	    CFormat(isConnected ? _("Orvex (%s | Connected)") : _("Orvex (%s | Disconnected)")) %
	    DescribeTranslatedRates(values));
}
