// The pages "I2P Connection", "Connection" and "Servers".

#include <wx/checkbox.h>
#include <wx/msgdlg.h>

#include "app/ProgramPaths.h"
#include "gui/layout/Layout.h"
#include "gui/settings/EditServerListDlg.h"
#include "gui/settings/PageTools.h"
#include "gui/settings/Pages.h"
#include "gui/settings/Setting.h"
#include "gui/settings/SettingIds.h"
#include "gui/widgets/BindCommand.h"
#include "gui/widgets/Pictures.h"
#include "libs/common/Path.h"
#include "prefs/Preferences.h"

using namespace layout;
using P = CPreferences;

namespace {

// The range is exactly what a uint16_t holds, so a number that the field accepts can't wrap around
// when it is stored: 65535 still fits, 65536 would become 0. The setting must be taken by
// reference, since it is passed on to CSetting; taken by value, it would be a parameter that is
// gone when this returns.
CPiece Port(wxWindowID id, uint16_t& setting)
{
	return Number(id, 0, 65535).Shows(CSetting(setting));
}

// Has the range of Port for the same reason, but is tied to the box IDW_I2P_INTERNAL, so it
// belongs on a page that has this box.
CPiece Bandwidth(wxWindowID id, uint16_t& setting, const wxString& tip)
{
	return Number(id, 0, 65535).Shows(CSetting(setting)).Tip(tip).OnlyWith(IDW_I2P_INTERNAL);
}

} // namespace

// The box IDW_I2P_INTERNAL divides the page: pieces that set up a router inside the program hang
// on it with OnlyWith, whereas the address field for an outside router has OnlyWithout. The SAM
// and proxy ports, the hops and the tunnels are tied to neither. The box itself has no Shows, so
// it is linked to no preference here.
void PreferencesI2PTab(wxWindow* page, CMirror& /*mirror*/)
{
	const wxString dynIPTip =
	    _("Enter here the fix IP or DynIP of the machine running the server, as seen from "
	      "the outside world (a.b.c.d format or dns name).");
	const wxString burstTip = _("Extended bandwidth (one minute max).");
	// Appended to the tips of both tunnel numbers, as the reason for their lower bound. The bound
	// itself is P::MIN_TUNNELS, but the number five is written out in this text: whoever changes
	// the constant must look at this sentence and its translations, too.
	const wxString fewestTip = _("At least five of them lead to you, so that others find you soon.");
	// Inner braces make one row of several pieces. The row of the UDP port begins with two empty
	// texts, which take the places of "IP/dynIP" and its field, so that its label and number come
	// below those of the TCP port. Without them both would slide to the left.
	Fill(page)({
	    Side({Picture(GetPicture("figure:yellow")), Text(_("I2P Connection"))}),
	    Group(_("I2P router"))({
	        Check(IDW_I2P_INTERNAL, _("Enable internal I2P server"))
	            .Off()
	            .Tip(_("Orvex has no I2P router of its own.")),
	        Group(_("I2P router <--- Orvex"))({
	            {Text(_("router IP")),
	                Field(IDW_I2P_ADDRESS)
	                    .Shows(CSetting(P::I2PServerIP))
	                    .Tip(_("The router will contact Orvex on this address (ip or dns name). "
	                           "Leave blank for autodetection.\n 127.0.0.1 is a good value if the "
	                           "router runs on the same computer."))
	                    .OnlyWithout(IDW_I2P_INTERNAL)
	                    .Grow(),
	                Text(_("tcp port:")),
	                Port(IDW_I2P_SAM_PORT, P::I2PSamTcpPort)
	                    .Tip(_("The tcp port on wich the I2P SAM bridge is listening"))},
	            {Text(_("Web proxy")), Port(IDW_I2P_PROXY_PORT, P::I2PProxyPort)
	                                       .Tip(_("Proxy port (for browsing the I2P web (eepsites)"))},
	        }),
	        Group(_("I2P router <--- world"))({
	            Check(IDW_I2P_USE_DYN_IP, _("Use DynIP for connection to I2P network"))
	                .Shows(CSetting(P::I2PServerUseDynIP))
	                .Tip(dynIPTip)
	                .OnlyWith(IDW_I2P_INTERNAL),
	            {Text(_("IP/dynIP")),
	                Field(IDW_I2P_DYN_IP)
	                    .Shows(CSetting(P::I2PServerDynIP))
	                    .Tip(dynIPTip)
	                    .OnlyWith(IDW_I2P_INTERNAL)
	                    .Grow(),
	                Text(_("tcp port:")),
	                Port(IDW_I2P_TCP_PORT, P::I2PServerI2PTcpPort)
	                    .Tip(_("Enter here the TCP port on which your internal I2P server will be reachable "
	                           "from "
	                           "other servers participating in the I2P network."))
	                    .OnlyWith(IDW_I2P_INTERNAL)},
	            {Text(""), Text(""), Text(_("udp port:")),
	                Port(IDW_I2P_UDP_PORT, P::I2PServerI2PUdpPort)
	                    .Tip(_("Enter here the UDP port on which your internal I2P server will be reachable "
	                           "from "
	                           "other servers participating in the I2P network."))
	                    .OnlyWith(IDW_I2P_INTERNAL)},
	        }),
	    }),
	    Group(_("I2P bandwidth"))({
	        {Text(_("Max Incoming kB/s")),
	            Bandwidth(IDW_I2P_IN_BANDWIDTH, P::I2PPROP_INBOUND_BANDWIDTH,
	                _("Maximum incoming kB per second. Should be greater than orvex bandwidth.")),
	            Text(_("Max Outbound kB/s")),
	            Bandwidth(IDW_I2P_OUT_BANDWIDTH, P::I2PPROP_OUTBOUND_BANDWIDTH,
	                _("Maximum outbound kB per second. Should be greater than orvex bandwidth."))},
	        {Text(_("Max Burst. Incoming kB/s")),
	            Bandwidth(IDW_I2P_IN_BURST, P::I2PPROP_INBOUND_BURST_BANDWIDTH, burstTip),
	            Text(_("Max Burst. Outbound kB/s")),
	            Bandwidth(IDW_I2P_OUT_BURST, P::I2PPROP_OUTBOUND_BURST_BANDWIDTH, burstTip)},
	        {Text(_("Min Inbound hops")),
	            Number(IDW_I2P_IN_HOPS, 0, 10)
	                .Shows(CSetting(P::I2PInboundHops))
	                .Tip(_("Minimal number of peers relaying incoming connections (+/- 1).")),
	            Text(_("Min Outbound hops")),
	            Number(IDW_I2P_OUT_HOPS, 0, 10)
	                .Shows(CSetting(P::I2POutboundHops))
	                .Tip(_("Minimal number of peers relaying outgoing connections (+/- 1)."))},
	        Text(_("With 0 hops you aren't anonymous: others learn the address of your router.")),
	        {Text(_("Number of UDP tunnels")),
	            Number(IDW_I2P_UDP_TUNNELS, P::MIN_TUNNELS, 6)
	                .Shows(CSetting(P::I2PNbUDPTunnes))
	                .Tip(_("Number of tunnels for the UDP connection") + "\n" + fewestTip),
	            Text(_("Number of TCP tunnels")),
	            Number(IDW_I2P_TCP_TUNNELS, P::MIN_TUNNELS, 6)
	                .Shows(CSetting(P::I2PNbTCPTunnes))
	                .Tip(_("Number of tunnels for the TCP connections") + "\n" + fewestTip)},
	        {Text(_("Sharing (%)")),
	            Number(IDW_I2P_SHARE, 0, 100)
	                .Shows(CSetting(P::I2PBandwidthSharePercentage))
	                .Tip(_("Sharing a higher percentage of your bandwidth will improve your anonymity and "
	                       "help the "
	                       "network."))
	                .OnlyWith(IDW_I2P_INTERNAL)},
	    }),
	});
}

// The pieces bring their own link to the preferences, so nothing is left to do after Fill. The
// note on slow uploads only informs: for an upload limit of 5 kB/s it means at most 20 kB/s of
// download, but the two numbers are entered independently here.
void PreferencesConnectionTab(wxWindow* page, CMirror& /*mirror*/)
{
	// The label of the UPnP port has an id and the same OnlyWith as its number, so that the two
	// follow the box together. Slot allocation starts at 1, not at 0 as both limits do.
	Fill(page)({
	    Group(_("Bandwidth limits"))({
	        {Text(_("Download")), Number(IDW_MAX_DOWNLOAD, 0, 19375).Shows(CSetting(P::MaxDownload)),
	            Text(_("kB/s"))},
	        {Text(_("Upload")), Number(IDW_MAX_UPLOAD, 0, 19375).Shows(CSetting(P::MaxUpload)),
	            Text(_("kB/s"))},
	        {Text(_("Slot Allocation")).Indented(),
	            Number(IDW_SLOT_ALLOCATION, 1, 100).Shows(CSetting(P::SlotAllocation)), Text(_("kB/s"))},
	        Text(_("With an upload limit below 10 kB/s, downloads get at most four times that.")),
	    }),
	    Group(_("Ports"))({
	        WithoutEffect(Check(IDW_UPNP, _("Enable UPnP"))),
	        {Text(_("UPnP TCP Port (Optional):"), IDW_UPNP_PORT_LABEL).OnlyWith(IDW_UPNP),
	            Port(IDW_UPNP_PORT, P::UPnPTCPPort).OnlyWith(IDW_UPNP)},
	    }),
	    {Text(_("Max sources per downloading file:")),
	        Number(IDW_MAX_SOURCES, 40, 5000).Shows(CSetting(P::MaxSourcesPerFile))},
	    {Text(_("Max simultaneous connections:")),
	        Number(IDW_MAX_CONNECTIONS, 5, 7500).Shows(CSetting(P::MaxConnections))},
	    Side({
	        Group(_("Networks"))({Side({
	            OnlyInFile(Check(IDW_ED2K, _("ED2K")).Shows(CSetting(P::ConnectToED2K))),
	            Check(IDW_KAD, _("Kademlia")).Shows(CSetting(P::ConnectToKad)),
	        })}),
	        Lines({
	            Check(IDW_AUTOCONNECT, _("Autoconnect on startup")).Shows(CSetting(P::Autoconnect)),
	            Check(IDW_RECONNECT, _("Reconnect on loss")).Shows(CSetting(P::Reconnect)),
	        }),
	    }),
	});
}

// Builds the page and then adds two handlers that work on one file: the button "List" edits
// addresses.dat, and the box for the update at startup refuses its tick as long as that file is
// empty.
void PreferencesServerTab(wxWindow* page, CMirror& /*mirror*/)
{
	// The setting comes in by reference for the sake of CSetting, as in Port. OnlyInFile goes
	// round the finished box, its link to the preference included.
	const auto option = [](wxWindowID id, const wxString& text, bool& setting) {
		return OnlyInFile(Check(id, text).Shows(CSetting(setting)));
	};
	Fill(page)({
	    Group(_("Server Options"))({
	        Side({option(IDW_REMOVE_DEAD, _("Remove dead server after"), P::RemoveDeadServer),
	            Number(IDW_DEAD_RETRIES, 1, 10).Shows(CSetting(P::DeadServerRetry)).OnlyWith(IDW_REMOVE_DEAD),
	            Text(_("retries")).Off()}),
	        Side({option(IDW_SERVER_LIST_UPDATE, _("Auto-update server list at startup"), P::Serverlist),
	            Button(IDW_EDIT_SERVER_LIST, _("List")).Off()}),
	        option(IDW_LIST_FROM_SERVER, _("Update server list when connecting to a server"),
	            P::AddServerListFromServer),
	        option(IDW_LIST_FROM_CLIENT, _("Update server list when a client connects"),
	            P::AddServerListFromClient),
	        option(IDW_SCORE_SYSTEM, _("Use priority system"), P::Scoresystem),
	        option(IDW_SMART_ID_CHECK, _("Use smart LowID check on connect"), P::SmartIdCheck),
	        option(IDW_SAFE_CONNECT, _("Safe connect"), P::SafeServerConnect),
	        option(
	            IDW_STATIC_ONLY, _("Autoconnect to servers in static list only"), P::AutoConnectStaticOnly),
	        WithoutEffect(Check(IDW_MANUAL_HIGH_PRIO, _("Set manually added servers to High Priority"))),
	    }),
	});
	// Copied into both lambdas by [=]. They run long after this function has returned, so a
	// reference to this local path would dangle.
	const CPath addresses(GetConfigDir() + "addresses.dat");
	// The result of ShowModal isn't needed: on OK the dialog has written the file itself.
	BindCommand(*page, wxEVT_BUTTON, IDW_EDIT_SERVER_LIST, [=] {
		EditServerListDlg(page, _("Edit server list"),
		    _("Add here URL's to download server.met files.\nOnly one url on each line."), addresses)
		    .ShowModal();
	});
	page->Bind(
	    wxEVT_CHECKBOX,
	    [=](wxCommandEvent& event) {
		    // The size is asked for at each tick, since the list may have been filled or emptied
		    // in the dialog meanwhile. Taking the tick away needs no test.
		    if (event.IsChecked() && addresses.GetFileSize() == 0) {
			    // The id given to Bind lets in only this check box, which makes the cast valid.
			    // SetValue sends no event of its own, so the handler isn't called again. Done
			    // before the message, it shows the box unticked behind it.
			    static_cast<wxCheckBox*>(event.GetEventObject())->SetValue(false);
			    wxMessageBox(
			        _("Your Auto-update servers list is in blank.\nPlease fill in at least one URL to point "
			          "to "
			          "a valid server.met file.\nClick on the button \"List\" by this checkbox to enter an "
			          "URL."),
			        _("Message"), wxOK | wxICON_INFORMATION, page);
		    }
	    },
	    IDW_SERVER_LIST_UPDATE);
}
