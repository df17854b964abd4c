#include "gui/settings/SparePages.h"

#include <wx/intl.h>
#include <wx/listctrl.h>

#include "gui/layout/Layout.h"
#include "gui/settings/SettingIds.h"

using namespace layout;

void PreferencesProxyTab(wxWindow* page)
{
	Fill(page)({
	    Group(_("General"))({
	        Check(IDW_PROXY, _("Enable Proxy")).Tip(_("Enable/disable proxy support")),
	        {Text(_("Proxy type:")),
	            Choice(IDW_PROXY_TYPE, {_("SOCKS5"), _("SOCKS4"), _("HTTP"), _("SOCKS4a")})
	                .Tip(_("The type of proxy you are connecting to"))
	                .Grow()},
	        {Text(_("Proxy host:")), Field(IDW_PROXY_HOST).Tip(_("The proxy host name")).Grow()},
	        {Text(_("Proxy port:")), Field(IDW_PROXY_PORT).Tip(_("The proxy port")).Grow()},
	    }),
	    Group(_("Authentication"))({
	        Check(IDW_PROXY_LOGIN, _("Enable authentication"))
	            .Tip(_("Enable/disable username/password authentication")),
	        {Text(_("Username:")),
	            Field(IDW_PROXY_USER).Tip(_("The username to use to connect to the proxy")).Grow()},
	        {Text(_("Password:")), Field(IDW_PROXY_PASSWORD, "", wxTE_PASSWORD)
	                                   .Tip(_("The password to use to connect to the proxy"))
	                                   .Grow()},
	    }),
	    Check(IDW_SERVERS_WITHOUT_PROXY, _("Automatic server connect without proxy")),
	});
}

void partfileImportDlg(wxWindow* dialog)
{
	const auto makeList = [](wxWindow* parent) {
		return new wxListCtrl(parent, IDW_IMPORT_LIST, wxDefaultPosition, wxDefaultSize, wxLC_REPORT);
	};
	Fill(dialog)({
	    Group(_("Waiting..."))({
	        Side({Text("", IDW_IMPORT_STATE), Gap(), Text("", IDW_IMPORT_PROGRESS)}),
	        Gauge(IDW_IMPORT_GAUGE),
	    }),
	    Own(makeList).Grow(),
	    Side({Button(IDW_IMPORT_ADD, _("Add imports")).Default(),
	        Button(IDW_IMPORT_RETRY, _("Retry selected")), Button(IDW_IMPORT_REMOVE, _("Remove selected")),
	        Gap(), Button(wxID_CANCEL, _("Close"))}),
	});
}
