#pragma once

#include "daemon/statistics/ClientProgram.h"

class CMD4Hash;
struct PeerInfo;

/// What a peer's program calls itself, for people and for the statistics.
struct PeerProgram : ClientProgram {
	wxString name;
};

/// Programs that speak the extended protocol mark the user hashes that they make.
[[nodiscard]] bool IsOfOurFamily(const CMD4Hash& userHash);

/// A program that can't be told has the code of an unknown one.
[[nodiscard]] PeerProgram IdentifyProgram(const PeerInfo& info);
