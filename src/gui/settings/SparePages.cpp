/*
 * Describes three windows for the layout helpers, which create the controls inside the window that
 * the caller passes. No control here is given a setting through Shows, so nothing that is entered
 * is stored or filled in again. Code that wants to use a control has to find it by its id, and
 * only after the function has run.
 */
#include "gui/settings/SparePages.h"

#include <wx/intl.h>
#include <wx/listctrl.h>

#include "gui/layout/Layout.h"
#include "gui/settings/SettingIds.h"
#include "gui/widgets/Colours.h"

using namespace layout;

// The position in the list is what wxChoice reports: 0 for SOCKS5, 1 for SOCKS4, 2 for HTTP and 3
// for SOCKS4a. Code that stores the number depends on this order.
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
	// A toolkit window needs its parent when it is created, and the parent is known only while the
	// layout is built. So Own gets a function that makes the list, not the list itself.
	const auto makeList = [](wxWindow* parent) {
		return new wxListCtrl(parent, IDW_IMPORT_LIST, wxDefaultPosition, wxDefaultSize, wxLC_REPORT);
	};
	// The two texts start empty and have ids so that state and progress can be written into them
	// later. A wxDialog closes by itself on a button with wxID_CANCEL, so "Close" needs no
	// handler.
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

void PreferencesNotifyTab(wxWindow* page)
{
	Fill(page)({
	    Group(_("Messages popup"))({
	        Check(IDW_NOTIFY_SOUND, _("Use sound")).Off(),
	        {Field(IDW_NOTIFY_SOUND_FILE).Grow().Off(), Button(IDW_NOTIFY_BROWSE, _("Browse..."))},
	        Text(_("Popout when ;")),
	        Check(IDW_NOTIFY_SESSION, _("Starts a new chat session")).Indented(),
	        Check(IDW_NOTIFY_MESSAGE, _("A new chat message is received")).Indented(),
	        Check(IDW_NOTIFY_DOWNLOAD, _("A download is added or finished")).Indented(),
	        Check(IDW_NOTIFY_VERSION, _("New orvex version detected")).Indented(),
	        Check(IDW_NOTIFY_URGENT, _("Urgent OOD, serverconnection lost")).Indented(),
	    }),
	    Group(_("Notify by Mail"))({
	        Check(IDW_NOTIFY_MAIL, _("Send an Email when transfer complete.")).Off(),
	        {Text(_("SMTP server :")), Field(IDW_NOTIFY_MAIL_SERVER).Grow().Off()},
	        {Text(_("Email Address :")), Field(IDW_NOTIFY_MAIL_ADDRESS).Grow().Off()},
	    }),
	});
	// Has to come after Fill: before that FindWindow would return null, which is dereferenced
	// here.
	SetTextColour(*page->FindWindow(IDW_NOTIFY_URGENT), *wxRED);
}
