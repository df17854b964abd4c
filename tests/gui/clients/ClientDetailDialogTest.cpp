/*
 * Opens the details of one peer on a mirror of the daemon's data, and checks that they follow each
 * new message while the dialog exists, up to the peer's departure.
 */
#include "gui/clients/ClientDetailDialog.h"

#include <gtest/gtest.h>
#include <wx/stattext.h>

#include "gui/mirror/WindowTest.h"
#include "support/window/Screen.h"

namespace {

class ClientDetails : public WindowTest {
protected:
	void TellClients(std::vector<CECTag> clients)
	{
		Tell({WithChildren(CECEmptyTag(EC_TAG_CLIENT), std::move(clients))});
	}

	TestWindow window{[](wxWindow* parent) { return new wxPanel(parent); }};
};

wxString GetText(const wxWindow& dialog, int id)
{
	return static_cast<wxStaticText*>(dialog.FindWindow(id))->GetLabelText();
}

} // namespace

TEST_F(ClientDetails, ShowWhatIsKnownAndSayWhatIsnt)
{
	TellClients(
	    {WithChildren(CECTag(EC_TAG_CLIENT, 5U), {CECTag(EC_TAG_CLIENT_UPLOAD_STATE, uint8_t{US_NONE})})});
	CClientDetailDialog dialog(&window.GetFrame(), mirror, 5);
	EXPECT_EQ(GetText(dialog, IDW_CLIENT_USERNAME), "Unknown");
	EXPECT_EQ(GetText(dialog, IDW_CLIENT_QUEUE_RANK), "-");
	EXPECT_EQ(GetText(dialog, IDW_CLIENT_CURRENT_REQUEST), "-");

	TellClients({WithChildren(CECTag(EC_TAG_CLIENT, 5U),
	    {CECTag(EC_TAG_CLIENT_NAME, "R&B"), CECTag(EC_TAG_CLIENT_UPLOAD_STATE, uint8_t{US_ONUPLOADQUEUE}),
	        CECTag(EC_TAG_CLIENT_OBFUSCATION_STATUS, uint8_t{2})})});
	// GetLabelText() drops each single & as the mark of an access key. A name that was set as it
	// stands would come back as "RB", so the dialog has to escape it first.
	EXPECT_EQ(GetText(dialog, IDW_CLIENT_USERNAME), "R&B");
	EXPECT_EQ(GetText(dialog, IDW_CLIENT_QUEUE_RANK), "0");
	EXPECT_EQ(GetText(dialog, IDW_CLIENT_OBFUSCATION), "Supported");
}

TEST_F(ClientDetails, CloseWhenThePeerHasGone)
{
	TellClients({CECTag(EC_TAG_CLIENT, 5U)});
	CClientDetailDialog dialog(&window.GetFrame(), mirror, 5);
	// ShowModal() blocks, so the departure is queued beforehand and arrives inside the dialog's
	// own event loop. If the dialog stayed open, the test would never end.
	dialog.CallAfter([this] { TellClients({}); });
	EXPECT_EQ(dialog.ShowModal(), 0);
}
