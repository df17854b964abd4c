#pragma once

#include <memory>

/// Sockets, ours and the toolkit's, are deleted from the event loop, after the events that still wait for
/// them.
struct DestroySocket {
	template <typename Socket>
	void operator()(Socket* socket) const
	{
		socket->Destroy();
	}
};

template <typename Socket>
using SocketPointer = std::unique_ptr<Socket, DestroySocket>;
