#pragma once

#include <memory>
#include <utility>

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

template <typename Socket, typename... Arguments>
[[nodiscard]] SocketPointer<Socket> MakeSocket(Arguments&&... arguments)
{
	return SocketPointer<Socket>(new Socket(std::forward<Arguments>(arguments)...));
}
