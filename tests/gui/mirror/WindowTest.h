#pragma once

#include <utility>
#include <vector>

#include <gtest/gtest.h>

#include "gui/mirror/FakeCore.h"
#include "gui/mirror/Mirror.h"
#include "gui/mirror/WindowConfig.h"
#include "support/EventLoop.h"

/// A window's program, or a part of it, whose daemon says what the test wants.
class WindowTest : public testing::Test {
protected:
	/// Downloads, shared files, and lists of clients, servers and friends: what is new of them.
	void Tell(std::vector<CECTag> news)
	{
		mirror.RequestUpdate();
		core.Answer(EC_OP_GET_UPDATE, Files(std::move(news)));
	}
	void TellStatistics(std::vector<CECTag> values)
	{
		mirror.RequestStatistics();
		core.Answer(EC_OP_GET_STATISTICS, {EC_OP_STATISTICS, std::move(values)});
	}

	EventLoop loop;
	TempDir home;
	WindowConfig config{home};
	FakeCore core;
	CMirror mirror{core};
};
