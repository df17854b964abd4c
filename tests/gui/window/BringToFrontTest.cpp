/*
 * Checks which window GTK takes for the owner of a dialog after StayAboveOthers. The wx parent is
 * the main frame for each dialog here and tells nothing, so the owner is read from GTK itself.
 */
#include "gui/window/BringToFront.h"

#include <gtest/gtest.h>
#include <wx/dialog.h>
#include <wx/frame.h>

#include "gui/widgets/GtkFunction.h"
#include "support/EventLoop.h"
#include "support/window/Screen.h"

TEST(BringToFront, ADialogBelongsToTheOneThatWaitsForIt)
{
	const auto getOwner = FindGtkFunction<void* (*)(void*)>("gtk_window_get_transient_for");
	auto* window = new wxFrame(nullptr, wxID_ANY, "");
	window->Show();
	wxDialog settings(window, wxID_ANY, "");
	settings.Show();
	const wxDialog hidden(window, wxID_ANY, "");
	wxDialog message(window, wxID_ANY, "");
	// The settings come first and get the frame; the message then finds the settings open and gets
	// these. The dialog that was never shown must not be chosen.
	for (wxDialog* const dialog : {&settings, &message}) {
		StayAboveOthers(*dialog);
		dialog->Show();
		PaintAll();
	}
	EXPECT_EQ(getOwner(settings.GetHandle()), window->GetHandle());
	EXPECT_EQ(getOwner(message.GetHandle()), settings.GetHandle());
	window->Destroy();
}

TEST(BringToFront, ADialogDoesNotVanishWithAMinimisedOne)
{
	const auto getOwner = FindGtkFunction<void* (*)(void*)>("gtk_window_get_transient_for");
	EventLoop loop;
	const WindowManager manager;
	auto* window = new wxFrame(nullptr, wxID_ANY, "");
	window->Show();
	wxDialog settings(window, wxID_ANY, "");
	settings.Show();
	ASSERT_TRUE(loop.RunUntil([&] { return window->IsActive() || settings.IsActive(); }));
	wxDialog first(window, wxID_ANY, "");
	wxDialog second(window, wxID_ANY, "");
	const auto show = [](wxDialog& message) {
		StayAboveOthers(message);
		message.Show();
		PaintAll();
	};
	show(first);
	{
		// Is destroyed at the end of the block, so what follows must cope with a dialog that was
		// on top and exists no more.
		wxDialog gone(window, wxID_ANY, "");
		show(gone);
	}
	settings.Iconize();
	ASSERT_TRUE(loop.RunUntil([&] { return settings.IsIconized(); }));
	// No new call of StayAboveOthers was made for this dialog: minimising the settings alone must
	// have given it to the frame.
	EXPECT_EQ(getOwner(first.GetHandle()), window->GetHandle());
	first.Hide();
	show(second);
	EXPECT_EQ(getOwner(second.GetHandle()), window->GetHandle());
	window->Destroy();
}
