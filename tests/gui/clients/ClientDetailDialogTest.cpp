#include "gui/clients/ClientDetailDialog.h"

#include <gtest/gtest.h>
#include <wx/stattext.h>

#include "gui/mirror/FakeCore.h"
#include "gui/mirror/Mirror.h"
#include "support/EventLoop.h"
#include "support/window/Screen.h"

namespace {

class ClientDetails : public testing::Test {
protected:
	void Tell(std::vector<CECTag> client)
	{
		mirror.RequestUpdate();
		core.Answer(EC_OP_GET_UPDATE, Files({WithChildren(CECEmptyTag(EC_TAG_CLIENT), std::move(client))}));
	}

	EventLoop loop;
	FakeCore core;
	CMirror mirror{core};
	TestWindow window{[](wxWindow* parent) { return new wxPanel(parent); }};
};

wxString GetText(const wxWindow& dialog, int id)
{
	return static_cast<wxStaticText*>(dialog.FindWindow(id))->GetLabelText();
}

} // namespace

TEST_F(ClientDetails, ShowWhatIsKnownAndSayWhatIsnt)
{
	Tell({WithChildren(CECTag(EC_TAG_CLIENT, 5U), {CECTag(EC_TAG_CLIENT_UPLOAD_STATE, uint8_t{US_NONE})})});
	CClientDetailDialog dialog(&window.GetFrame(), mirror, 5);
	EXPECT_EQ(GetText(dialog, IDW_CLIENT_USERNAME), "Unknown");
	EXPECT_EQ(GetText(dialog, IDW_CLIENT_QUEUE_RANK), "-");
	EXPECT_EQ(GetText(dialog, IDW_CLIENT_CURRENT_REQUEST), "-");

	Tell({WithChildren(CECTag(EC_TAG_CLIENT, 5U),
	    {CECTag(EC_TAG_CLIENT_NAME, "R&B"), CECTag(EC_TAG_CLIENT_UPLOAD_STATE, uint8_t{US_ONUPLOADQUEUE}),
	        CECTag(EC_TAG_CLIENT_OBFUSCATION_STATUS, uint8_t{2})})});
	EXPECT_EQ(GetText(dialog, IDW_CLIENT_USERNAME), "R&B");
	EXPECT_EQ(GetText(dialog, IDW_CLIENT_QUEUE_RANK), "0");
	EXPECT_EQ(GetText(dialog, IDW_CLIENT_OBFUSCATION), "Supported");
}

TEST_F(ClientDetails, CloseWhenThePeerHasGone)
{
	Tell({CECTag(EC_TAG_CLIENT, 5U)});
	CClientDetailDialog dialog(&window.GetFrame(), mirror, 5);
	dialog.CallAfter([this] { Tell({}); });
	EXPECT_EQ(dialog.ShowModal(), 0);
}
