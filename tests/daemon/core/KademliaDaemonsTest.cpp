#include "daemon/core/KadDaemon.h"
#include "router/Router.h"

TEST(KademliaDaemons, FindOneAnotherThroughAListOfNodes)
{
	const Router router;
	KadDaemon first(router.GetPort(), "");
	first.WaitForLog("Kad started.");
	const std::string nodes = MakeNodes(first.GetId(), first.GetDestination());

	KadDaemon second(router.GetPort(), nodes);
	second.WaitForLog("Connected to Kad (ok)");
	first.WaitForLog("Connected to Kad (ok)");
	KadDaemon third(router.GetPort(), nodes);
	third.WaitForLog("Connected to Kad (ok)");

	third.End();
	second.End();
	first.End();
}
