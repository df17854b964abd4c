#pragma once

class CPreferences;
class CStatistics;
class CRemoteCore;
class CTransfers;

/// What the requests of remote controls work on. All of it outlives the listener.
struct RemoteServices {
	CRemoteCore& core;
	CPreferences& preferences;
	CStatistics& statistics;
	CTransfers& transfers; ///< leads to the servers, Kad and the network as well
};
