#pragma once

#include <cstdint>

class CFileDataIO;
class CI2PAddress;
class CMD4Hash;
class CServer;

/// How the user stands to a file that a search has found.
enum class FoundFileState : uint8_t { New, Downloading, Known, Canceled };

/// What servers and searches need from those who exchange files.
class CServerUser {
public:
	virtual ~CServerUser() = default;

	/// Time to offer our files anew.
	virtual void OnServerConnected(CServer& server) = 0;
	virtual void OnServerLost() = 0;
	/// @param in the rest of the answer: a count and the sources
	virtual void OnSourcesFound(const CMD4Hash& file, CFileDataIO& in, const CI2PAddress& server) = 0;
	/// A peer that we can't be called by asks us to call him.
	virtual void OnCallbackRequested(
	    const CI2PAddress& peer, const CMD4Hash& userHash, uint8_t options) = 0;
	[[nodiscard]] virtual FoundFileState GetFileState(const CMD4Hash& file) const = 0;
};
