#pragma once

#include <memory>

#include "router/ByteQueue.h"
#include "router/Connection.h"

struct Session;

/// A connection, and what the bridge and the loop know about it.
struct Client : Connection, std::enable_shared_from_this<Client> {
	/// What the client's bytes mean.
	enum class Role {
		Greeting, ///< a HELLO must come first
		Commands,
		Caller,   ///< asked for a stream and waits for the other end
		Accepter, ///< waits for a caller
		Stream,   ///< bytes for the peer
		Leaving,  ///< nothing any more
	};

	using Connection::Connection;

	Role role = Role::Greeting;
	ByteQueue input;            ///< read, but not used yet
	Session* session = nullptr; ///< the one it owns, or the one its stream belongs to
	Client* peer = nullptr;     ///< the other end of its stream
	bool isBusy = false;        ///< a late answer is due before its next command
	bool isAnswerHeld = false;  ///< its next answer leaves together with what follows
	bool hasNewInput = false;   ///< since its last datagram
	bool isDeaf = false;        ///< what it says is not understood any more

	bool isScheduled = false;
	bool isPaused = false; ///< the pace keeps bytes back; a timer is set
	bool isClosed = false;
};
