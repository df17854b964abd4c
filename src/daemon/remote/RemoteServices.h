#pragma once

class CPreferences;
class CStatistics;
class RemoteCore;

/// What the requests of remote controls work on. All of it outlives the listener.
struct RemoteServices {
	RemoteCore& core;
	CPreferences& preferences;
	CStatistics& statistics;
};
