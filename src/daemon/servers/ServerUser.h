#pragma once

#include <cstdint>
#include <span>

#include "data/NamedSource.h"
#include "data/TransferStates.h"

/// What servers and searches need from those who exchange files. This one exchanges none.
class CServerUser {
public:
	virtual ~CServerUser() = default;

	/// Time to offer our files anew.
	virtual void OnServerConnected() {}
	virtual void OnServerLost() {}
	/// @param server that named them; the one we are connected to, or any other that answered a question
	virtual void OnSourcesFound(
	    const CMD4Hash& /*file*/, std::span<const NamedSource> /*sources*/, const CI2PAddress& /*server*/)
	{
	}
	/// A peer that we can't be called by asks us to call him.
	virtual void OnCallbackRequested(const NamedSource& /*peer*/) {}
	/// @param size that somebody says it has: liars offer files with a wrong one
	[[nodiscard]] virtual FoundFileState GetFileState(const CMD4Hash& /*file*/, uint64_t /*size*/) const
	{
		return FoundFileState::New;
	}
};
