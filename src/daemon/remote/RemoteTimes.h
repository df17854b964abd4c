#pragma once

#include <chrono>

/// How long the listener for remote controls waits for what.
struct RemoteTimes {
	std::chrono::milliseconds login = std::chrono::seconds(30);   ///< then a connection without one is closed
	std::chrono::milliseconds pause = std::chrono::seconds(1);    ///< after a wrong password: see CLoginGate
	std::chrono::milliseconds nextTry = std::chrono::seconds(10); ///< when another program has the port
	std::chrono::milliseconds news = std::chrono::seconds(1);     ///< between two looks for them
};
