#include "gui/clients/HistoryGraph.h"

#include <gtest/gtest.h>
#include <wx/stattext.h>

#include "gui/mirror/FakeCore.h"
#include "gui/mirror/Mirror.h"
#include "gui/mirror/WindowSettings.h"
#include "gui/widgets/OScopeCtrl.h"
#include "prefs/Preferences.h"
#include "support/EventLoop.h"
#include "support/window/Screen.h"

TEST(Averages, OfAllAndOfTheLastValues)
{
	CAverages averages;
	EXPECT_EQ(averages.GetOfAll(), 0);
	EXPECT_EQ(averages.GetOfLast(3), 0);
	for (const double value : {10, 20, 30, 60}) {
		averages.Add(value);
	}
	EXPECT_EQ(averages.GetOfAll(), 30);
	EXPECT_EQ(averages.GetOfLast(2), 45);
	EXPECT_EQ(averages.GetOfLast(0), 60);
	EXPECT_EQ(averages.GetOfLast(100), 30);
}
