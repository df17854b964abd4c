#pragma once

class CPreferences;
class CStatistics;
class CRemoteCore;
struct Network;
namespace Kademlia {
class CKademlia;
}

/// What the requests of remote controls work on. All of it outlives the listener.
struct RemoteServices {
	CRemoteCore& core;
	CPreferences& preferences;
	CStatistics& statistics;
	Network& network;
	Kademlia::CKademlia& kademlia;
};
