#pragma once

#include <cstdint>
#include <span>

#include "data/MD4Hash.h"
#include "data/TransferStates.h"
#include "libs/i2p/I2PAddress.h"

/// Somebody who has a file, as a server names him.
struct ServerSource {
	CI2PAddress destination;
	uint8_t connectOptions = 0; ///< see ObfuscationOptions; 0 when the server doesn't tell
	CMD4Hash userHash;          ///< empty when the server doesn't tell
};

/// What servers and searches need from those who exchange files. This one exchanges none.
class CServerUser {
public:
	virtual ~CServerUser() = default;

	/// Time to offer our files anew.
	virtual void OnServerConnected() {}
	virtual void OnServerLost() {}
	/// @param server that named them; the one we are connected to, or any other that answered a question
	virtual void OnSourcesFound(
	    const CMD4Hash& /*file*/, std::span<const ServerSource> /*sources*/, const CI2PAddress& /*server*/)
	{
	}
	/// A peer that we can't be called by asks us to call him.
	/// @param userHash empty when the server doesn't tell
	virtual void OnCallbackRequested(
	    const CI2PAddress& /*peer*/, const CMD4Hash& /*userHash*/, uint8_t /*options*/)
	{
	}
	/// @param size that somebody says it has: liars offer files with a wrong one
	[[nodiscard]] virtual FoundFileState GetFileState(const CMD4Hash& /*file*/, uint64_t /*size*/) const
	{
		return FoundFileState::New;
	}
};
