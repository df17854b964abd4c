/*
 * Starts, stops and feeds the daemon's Kad through the mirror, and fetches its list of nodes.
 * Parsing and exporting the nodes share one request, RequestText(), whose callback runs when the
 * answer is there.
 */
#include "gui/mirror/KadRoutingZoneRem.h"

#include <wx/intl.h>

#include "gui/mirror/Mirror.h"
#include "libs/common/Format.h"
#include "libs/common/SeparatorTokenizer.h"
#include "libs/platform/ReplaceFile.h"

void CKadRoutingZoneRem::StartKad()
{
	m_mirror.Do(CECPacket(EC_OP_KAD_START));
}

void CKadRoutingZoneRem::StopKad()
{
	m_mirror.Do(CECPacket(EC_OP_KAD_STOP));
}

void CKadRoutingZoneRem::BootstrapKad(const CI2PAddress& dest)
{
	m_mirror.Do({EC_OP_KAD_BOOTSTRAP_FROM_DEST, {CECTag(EC_TAG_BOOTSTRAP_DEST, dest)}});
}

void CKadRoutingZoneRem::UpdateNodesFromURL(const wxString& url)
{
	m_mirror.FetchFromURL(EC_OP_KAD_UPDATE_FROM_URL, EC_TAG_KAD_NODES_URL, url);
}

void CKadRoutingZoneRem::RequestText(std::function<void(const wxString& text)> onText)
{
	CECPacket request(EC_OP_GET_KAD_NODES);
	request.AddTag(CECTag(EC_TAG_KAD_NODES_FILE, "")); // the daemon wants one, and writes none
	// The callback moves into the closure because the answer comes after this method has returned.
	// Without a text tag in the answer it gets an empty text.
	m_mirror.Ask(request, [onText = std::move(onText)](const CECPacket& answer) {
		onText(answer.GetTagByNameSafe(EC_TAG_KAD_NODES_TEXT).GetStringData());
	});
}

void CKadRoutingZoneRem::RequestNodes(OnNodes onNodes)
{
	RequestText([onNodes = std::move(onNodes)](const wxString& text) {
		std::vector<CI2PAddress> nodes;
		// One destination a line. Lines that don't parse, blank ones among them, are dropped, and
		// with no valid line the caller still gets an empty list.
		for (CSeparatorTokenizer lines(text, '\n'); lines.HasMore();) {
			const CI2PAddress node = CI2PAddress::FromDestinationText(lines.GetNextTrimmed().ToStdString());
			if (node.IsValid()) {
				nodes.push_back(node);
			}
		}
		onNodes(nodes);
	});
}

void CKadRoutingZoneRem::ExportKadNodes(const CPath& file)
{
	RequestText([file](const wxString& text) {
		// A result that tests true means failure here.
		if (platform::ReplaceFile(file.GetNative(), text.utf8_string(), platform::ACCESS_NORMAL)) {
			AddLogLine(
			    CFormat(_("The nodes could not be written to '%s'.")) % file.GetPrintable(), LOG_CRITICAL);
		} else {
			AddLogLine(
			    CFormat(_("The nodes stand in '%s'. The first one is your own destination: whoever gets "
			              "the file learns it.")) %
			    file.GetPrintable());
		}
	});
}
