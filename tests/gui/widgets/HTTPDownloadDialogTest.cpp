/*
 * Feeds the dialog byte counts and reads its gauge and text back, then cancels it and expects both
 * the callback and a hidden window.
 */
#include "gui/widgets/HTTPDownloadDialog.h"

#include <gtest/gtest.h>
#include <wx/gauge.h>
#include <wx/stattext.h>

#include "support/EventLoop.h"
#include "support/window/Controls.h"

TEST(HTTPDownloadDialog, ShowsHowFarADownloadIsUntilItIsCancelled)
{
	EventLoop loop;
	bool isCancelled = false;
	CHTTPDownloadDialog dialog(nullptr, [&] { isCancelled = true; });
	dialog.Show();
	const auto& gauge = dynamic_cast<wxGauge&>(*dialog.FindWindow(10074));
	const auto& size = dynamic_cast<wxStaticText&>(*dialog.FindWindow(10075));
	EXPECT_EQ(size.GetLabel(), "Unknown size");
	// The total comes first, and 0 means that it isn't known, so the gauge stays at 0.
	dialog.UpdateGauge(0, 2048);
	EXPECT_EQ(size.GetLabel(), "( 2 kB / Unknown )");
	EXPECT_EQ(gauge.GetValue(), 0);
	// The total doesn't fit into 32 bits; 2 of 8 billion bytes are a quarter, hence 25.
	dialog.UpdateGauge(8'000'000'000, 2'000'000'000);
	EXPECT_EQ(gauge.GetValue(), 25);

	PressButton(dialog, wxID_CANCEL);
	EXPECT_TRUE(isCancelled);
	EXPECT_FALSE(dialog.IsShown());
}
