#pragma once

#include <functional>

#include "libs/ec/cpp/ECPacket.h"

/// The daemon as somebody who answers: over the connection, or from a script inside a test.
class CCore {
public:
	using OnReply = std::function<void(const CECPacket& reply)>;

	virtual ~CCore() = default;
	/// Every request is answered, later and in order. Without a connection, and when it breaks, the answer is
	/// a refusal of our own.
	virtual void SendRequest(const CECPacket& request, OnReply onReply) = 0;
	/// So many requests are unanswered that nobody should ask for news.
	[[nodiscard]] virtual bool IsRequestQueueFull() const = 0;
	/// Otherwise what we know of the daemon is old.
	[[nodiscard]] virtual bool IsConnected() const { return true; }
	/// Whether the daemon's folders are also ours.
	[[nodiscard]] virtual bool IsConnectedToLocalMachine() const { return false; }
};
