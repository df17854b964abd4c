#include "gui/transfers/TransferWnd.h"

#include <gtest/gtest.h>

#include "gui/mirror/Mirror.h"
#include "support/EventLoop.h"
#include "support/window/Screen.h"

TEST(TransferWnd, FillsTheWindow)
{
	EventLoop loop;
	struct : CCore {
		void SendRequest(const CECPacket&, OnReply) override {}
		[[nodiscard]] bool IsRequestQueueFull() const override { return false; }
	} core;
	CMirror mirror(core);
	TestWindow window([&](wxWindow* parent) { return new CTransferWnd(parent, mirror); });
	EXPECT_EQ(window.GetFrame().GetChildren().front()->GetSize(), window.GetFrame().GetClientSize());
}
