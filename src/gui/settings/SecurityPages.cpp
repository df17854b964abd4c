// The pages "Security", "Filters" and "Remote Controls".

#include <wx/msgdlg.h>
#include <wx/stattext.h>
#include <wx/stdpaths.h>
#include <wx/textctrl.h>

#include "app/ProgramPaths.h"
#include "gui/layout/Layout.h"
#include "gui/mirror/Mirror.h"
#include "gui/settings/PageTools.h"
#include "gui/settings/Pages.h"
#include "gui/settings/Setting.h"
#include "gui/settings/SettingIds.h"
#include "gui/settings/SharedFolders.h"
#include "gui/widgets/BindCommand.h"
#include "libs/common/PathText.h"
#include "libs/common/StringFunctions.h"

using namespace layout;
using P = CPreferences;

namespace {

/// Those on this machine.
std::vector<CChoiceSetting::Option> GetWebTemplates()
{
	// A folder name that occurs under both roots gets one entry: if the configuration directory
	// and the resource directory each have webserver/blue, the second "blue" is found in the list
	// and skipped. A root without a readable webserver folder adds nothing, as GetSubFolders is
	// then empty.
	std::vector<CChoiceSetting::Option> templates;
	for (const wxString& directory : {GetConfigDir(), wxStandardPaths::Get().GetResourcesDir()}) {
		for (const CPath& folder : GetSubFolders(CPath(JoinPaths(directory, "webserver")))) {
			const wxString name = folder.GetFullName().GetRaw();
			if (std::ranges::find(templates, name, &CChoiceSetting::Option::value) == templates.end()) {
				templates.push_back({name, name});
			}
		}
	}
	// The entry for the empty value goes in last, though at the front, because its name depends on
	// whether any folder was found. The list therefore has at least one entry, and a setting that
	// is still empty finds its match in it.
	templates.insert(
	    templates.begin(), {"", templates.empty() ? _("no options available") : _("- default -")});
	return templates;
}

/// The daemon's lines on its filter name the file in every language. What a server says stands behind a
/// colon.
bool IsOfFilter(const wxString& line)
{
	// A clock time such as 12:30:05 has no blank behind its colons, so the search passes over it
	// and stops at the colon that ends the time. Without any ": " the sum wraps around from npos
	// to 1, and only the first character is cut off.
	const wxString text = line.Mid(line.find(": ") + 2); // behind the time
	// BeforeFirst gives the whole text when there is no colon. "ipfilter.dat loaded" thus counts,
	// while "Message: get my ipfilter" does not, since the word stands behind the colon there.
	return text.BeforeFirst(':').Contains("ipfilter");
}

/// What the daemon's log has said last of its filter.
class CFilterNews : public wxStaticText, private CObserver<MirrorChanges> {
public:
	// The label starts empty and waits for ReceiveNotification. As it doesn't resize itself, a
	// long line can't upset the layout of the page; its end is cut off with an ellipsis, and the
	// tooltip holds the rest.
	CFilterNews(wxWindow* parent, CMirror& mirror)
	    : wxStaticText(parent, IDW_FILTER_NEWS, "", wxDefaultPosition, wxDefaultSize,
	          wxST_ELLIPSIZE_END | wxST_NO_AUTORESIZE)
	{
		// CObserver is a private base, so the conversion to it works only inside the class. That
		// is why the label registers itself instead of leaving this to the page.
		mirror.AddObserver(this);
	}

private:
	// Each matching line replaces the one before, so the last of a batch stays. A batch without
	// such a line leaves label and tooltip as they are.
	void ReceiveNotification(CObservable<MirrorChanges>* /*subject*/, const MirrorChanges& changes) override
	{
		for (const wxString& line : changes.log) {
			if (IsOfFilter(line)) {
				// The first character, which stands before the time, is not for the user. Mid
				// makes a copy, so Trim, which works in place, doesn't touch the line in the log.
				const wxString text = OneLine(line.Mid(1).Trim());
				// SetLabelText shows an ampersand as it is, where SetLabel would take it for the
				// mark of a shortcut key. Addresses in the log may well contain one.
				SetLabelText(text);
				SetToolTip(text);
			}
		}
	}
};

} // namespace

void PreferencesSecurityTab(wxWindow* page, CMirror& mirror)
{
	Fill(page)({
	    Group(_("Protocol Obfuscation"))({
	        Check(IDW_OBFUSCATION, _("Support Protocol Obfuscation"))
	            .Shows(CSetting(P::IsClientCryptLayerSupported))
	            .Tip(_("This option enabled Protocol Obfuscation, and makes Orvex accept obfuscated "
	                   "connections from "
	                   "other clients."))
	            .OnlyWithout(IDW_OBFUSCATION_REQUESTED),
	        Check(IDW_OBFUSCATION_REQUESTED, _("Use obfuscation for outgoing connections"))
	            .Shows(CSetting(P::IsCryptLayerRequested))
	            .Tip(_("This option makes Orvex use Protocol Obfuscation when connecting other "
	                   "clients/servers."))
	            .Indented()
	            .OnlyWith(IDW_OBFUSCATION)
	            .OnlyWithout(IDW_OBFUSCATION_REQUIRED),
	        Check(IDW_OBFUSCATION_REQUIRED, _("Accept only obfuscated connections"))
	            .Shows(CSetting(P::IsClientCryptLayerRequired))
	            .Tip(_("This option makes Orvex only accept obfuscated connections. You will have less "
	                   "sources, but "
	                   "all your traffic will be obfuscated"))
	            .Indented()
	            .OnlyWith(IDW_OBFUSCATION_REQUESTED),
	    }),
	    Group(_("File Options"))({
	        Radio(IDW_SEE_SHARE, _("Who can see shared files:"), {_("Everybody"), _("Friends"), _("No one")})
	            .Shows(CSetting(P::SeeShare))
	            .Tip(_("Select who can request to view a list of your shared files.")),
	    }),
	    Group(_("Destinations Filtering"))({
	        Side({
	            Lines({
	                Check(IDW_FILTER_SERVERS, _("Filter servers")).Shows(CSetting(P::IpFilterServers)),
	                Check(IDW_FILTER_CLIENTS, _("Filter clients"))
	                    .Shows(CSetting(P::IpFilterClients))
	                    .Tip(_("Enable filtering of the client IPs defined in the file "
	                           "<confdir>/ipfilter.dat.")),
	            }),
	            Gap(),
	            Button(IDW_RELOAD_FILTER, _("Reload List"))
	                .Tip(_("Reload the list of IPs to filter from the file <confdir>/ipfilter.dat")),
	        }),
	        Side({Text(_("URL:")), Field(IDW_FILTER_URL).Shows(CSetting(P::IPFilterURL)).Grow(),
	            Button(IDW_UPDATE_FILTER, _("Update now"))}),
	        Own([&](wxWindow* parent) { return new CFilterNews(parent, mirror); }).Widen(),
	        Check(IDW_FILTER_AUTO_LOAD, _("Auto-update filter at startup"))
	            .Shows(CSetting(P::IPFilterAutoLoad)),
	        {Text(_("Filtering Level:")), Number(IDW_FILTER_LEVEL, 0, 255).Shows(CSetting(P::FilterLevel))},
	        WithoutEffect(Check(IDW_PARANOID, _("Paranoid handling of non-matching I2P Destinations"))),
	    }),
	    Group(_("Client Identification:"))({
	        Check(IDW_SECURE_IDENT, _("Use Secure Identification"))
	            .Shows(CSetting(P::ECUseSecIdent))
	            .Tip(_("Secure Identification uses a handshake approch to safely identify clients for use "
	                   "with the "
	                   "credit system. It is recommended to enable this option. You will not receive credits "
	                   "if SUI is "
	                   "not enabled.")),
	    }),
	});
	// The page keeps only a reference to the mirror here, as it does for the other button, so the
	// mirror has to outlive the page.
	BindCommand(*page, wxEVT_BUTTON, IDW_RELOAD_FILTER, [&mirror] { mirror.ipfilter.Reload(); });
	// The address comes from the field and not from P::IPFilterURL, which gets the text only when
	// the dialog transfers its settings. An address just typed can so be tried before OK.
	BindCommand(*page, wxEVT_BUTTON, IDW_UPDATE_FILTER, [&mirror, page] {
		const wxString url = static_cast<wxTextCtrl*>(page->FindWindow(IDW_FILTER_URL))->GetValue();
		// Blanks alone count as no address. Trim changes the string it is called on, hence the
		// copy; Update gets the text as it was typed.
		if (wxString(url).Trim().empty()) {
			wxMessageBox(_("Enter the web address of a list first."), _("Info"), wxOK, page);
		} else {
			mirror.ipfilter.Update(url);
		}
	});
}

// Only the two controls under "Comments" have a setting behind them. Those for messages are made
// without Shows, so a transfer neither fills nor reads them.
void PreferencesFilteringTab(wxWindow* page, CMirror& /*mirror*/)
{
	// No messages arrive, so there is nothing to filter.
	const auto filter = [](wxWindowID id, const wxString& text) { return WithoutEffect(Check(id, text)); };
	Fill(page)({
	    Group(_("Messages"))({
	        filter(IDW_FILTER_MESSAGES, _("Filter incoming messages (except current chat):")),
	        Group(_("Filtering Options:"))({
	            filter(IDW_FILTER_ALL_MESSAGES, _("Filter all messages")).Indented(),
	            filter(IDW_FRIENDS_ONLY, _("Filter messages from people not on your friend list")).Indented(),
	            filter(IDW_VALID_SOURCES_ONLY, _("Filter messages from unknown clients")).Indented(),
	            filter(IDW_FILTER_WORDS, _("Filter messages containing (use ',' as separator):")).Indented(),
	            WithoutEffect(Field(IDW_MESSAGE_WORDS)).Indented(),
	        }),
	        filter(IDW_MESSAGES_IN_LOG, _("Show received messages in the log")),
	    }),
	    Group(_("Comments"))({
	        Check(IDW_FILTER_COMMENTS, _("Filter comments containing (use ',' as separator):"))
	            .Shows(CSetting(P::FilterComments)),
	        Field(IDW_COMMENT_WORDS)
	            .Shows(CSetting(P::CommentFilter))
	            .Tip(_("add here the words Orvex should filter and block messages including it"))
	            .Indented()
	            .OnlyWith(IDW_FILTER_COMMENTS),
	    }),
	});
}

void PreferencesRemoteControlsTab(wxWindow* page, CMirror& /*mirror*/)
{
	// The field is filled with the stored digest. While it stays untouched, the text equals what
	// was shown and CSetting stores nothing, so a digest is never digested again; only a changed
	// text goes through CPasswordSetting::FromForm. The variable is taken by reference because the
	// setting writes to it later.
	const auto password = [](wxWindowID id, wxString& setting) {
		return Field(id, "", wxTE_PASSWORD).Shows(CPasswordSetting(setting)).Grow();
	};
	// GetWebTemplates is handed over as a function and not called here. The choice asks it at each
	// filling, so a template folder added while the dialog was hidden is offered the next time.
	Fill(page)({
	    Group(_("External Connection Parameters"))({
	        Check(IDW_ACCEPT_EC, _("Accept external connections")).Off(),
	        {Text(_("IP of the listening interface:")).Tip(_("(Leave empty for any)")),
	            Field(IDW_EC_ADDRESS)
	                .Shows(CSetting(P::ECAddress))
	                .Tip(_("Enter here a valid ip in the a.b.c.d format for the listening EC interface. An "
	                       "empty field or 0.0.0.0 will mean any interface."))
	                .Grow()},
	        {Text(_("TCP port")), Number(IDW_EC_PORT, 1025, 65535).Shows(CSetting(P::ECPort))},
	        WithoutEffect(Check(IDW_EC_UPNP, _("Enable UPnP port forwarding on the EC port"))),
	        {Text(_("Password")), password(IDW_EC_PASSWORD, P::ECPassword)},
	    }),
	    Group(_("Web server parameters"))({
	        Check(IDW_WEB_ENABLED, _("Run webserver on startup")).Shows(CSetting(P::WebEnabled)),
	        {Text(_("Web template")),
	            Choice(IDW_WEB_TEMPLATE).Shows(CChoiceSetting(P::WebTemplate, GetWebTemplates)).Grow()},
	        {Text(_("Full rights password")), password(IDW_WEB_PASSWORD, P::WebPassword)},
	        Check(IDW_WEB_LOW_RIGHTS, _("Enable Low rights User")).Shows(CSetting(P::WebUseLowRightsUser)),
	        {Text(_("Low rights password")),
	            password(IDW_WEB_PASSWORD_LOW, P::WebPasswordLow).OnlyWith(IDW_WEB_LOW_RIGHTS)},
	        Text(_("Passwords can be changed here, but not taken away.")),
	        {Text(_("TCP port:")), Number(IDW_WEB_PORT, 1025, 65535).Shows(CSetting(P::WebPort))},
	        WithoutEffect(Check(IDW_WEB_UPNP, _("Enable UPnP port forwarding of the web server port"))),
	        {Text(_("Web server UPnP TCP port (Optional)"), IDW_WEB_UPNP_PORT_LABEL)
	                .Indented()
	                .OnlyWith(IDW_WEB_UPNP),
	            Number(IDW_WEB_UPNP_PORT, 1025, 65535)
	                .Shows(CSetting(P::WebUPnPTCPPort))
	                .OnlyWith(IDW_WEB_UPNP)},
	        {Text(_("Page Refresh Time (in secs)")),
	            Number(IDW_WEB_REFRESH, 120, 600).Shows(CSetting(P::WebPageRefreshTime))},
	        Check(IDW_WEB_GZIP, _("Enable Gzip compression")).Shows(CSetting(P::WebUseGzip)),
	    }),
	});
	// The box has no setting that could fill it, so it is ticked by hand, and only after Fill has
	// made it. No transfer reads it back.
	SetTicked(page, IDW_ACCEPT_EC); // this window is such a connection, and the daemon needs them
}
