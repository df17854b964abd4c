#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include <wx/string.h>

#include "app/Saver.h"
#include "daemon/runtime/ObservableQueue.h"
#include "libs/common/Path.h"
#include "libs/i2p/I2PAddress.h"

class CMemFile;
class CServer;
struct NetworkStatus;
struct Servers;

/// All servers that we know. They are kept in "server.met", and those that the user wants to keep also in
/// "staticservers.dat". Main thread only.
class CServerList : public CObservableQueue<CServer*> {
public:
	/// @param configDir ends with a separator
	CServerList(Servers& servers, const wxString& configDir);
	~CServerList() override;

	/// Reads the two files.
	void Init();

	/// Takes the server, unless its destination is missing, filtered or known, or there are enough. One that
	/// is refused stays the caller's.
	/// @param fromUser he is told what came of it
	bool AddServer(std::unique_ptr<CServer>&& server, bool fromUser = false);
	/// False while we are connected to it: then it stays.
	bool RemoveServer(CServer& server);
	void RemoveDeadServers();
	/// None of them counts as dead any more.
	void ForgiveFailures();
	/// Removes those that the IP filter blocks. When we are connected to one, we go to another.
	void FilterServers();
	void SetStaticServer(CServer& server, bool isStatic);

	[[nodiscard]] std::size_t GetCount() const { return m_list.size(); }
	[[nodiscard]] std::vector<CServer*> CopySnapshot() const;
	// Null when there is none.
	[[nodiscard]] CServer* GetServerByDest(const CI2PAddress& destination) const;
	[[nodiscard]] CServer* GetServerByECID(uint32_t id) const;

	// The way to a server that takes us.
	/// Begins with the first again.
	/// @param byPreference those that the user prefers come first from now on
	void Rewind(bool byPreference);
	/// Null at the end.
	/// @param obfuscatedOnly passes over servers that take no obfuscated connections
	[[nodiscard]] CServer* GetNextServer(bool obfuscatedOnly);
	/// The one that GetNextServer has just returned comes again.
	void PutBack() { --m_nextServer; }

	/// Asks the next server that is due how it is doing. Call it every few seconds.
	void ServerStats();

	/// The servers' part of it.
	[[nodiscard]] NetworkStatus GetStatus() const;
	/// The counts of a server have changed.
	void OnCountsChanged();

	/// Adds the servers of a file to the list. False when it is damaged or missing; what could be read is in
	/// the list then.
	bool LoadServerMet(const CPath& path);
	/// False when the old file had to stay, as far as the disk has told it by then.
	bool SaveServerMet();
	/// The same, when servers have come or gone since the last time. Call it now and then: a program can end
	/// without warning.
	void SaveChanges();

private:
	void ObserverAdded(ObserverType* observer) override;

	[[nodiscard]] bool IsFiltered(const CServer& server) const;
	void DoRemoveServer(const CServer& server);
	[[nodiscard]] CServer* GetNextStatServer();
	[[nodiscard]] bool IsPingDue(const CServer& server) const;

	bool ReadRecords(CMemFile& file, bool isOwn);
	void MergeServer(std::unique_ptr<CServer> server);
	[[nodiscard]] bool WriteServerMet(const std::string& content);
	void LoadStaticServers();
	void SaveStaticServers() const;

	Servers& m_servers;
	CPath m_serverMet;
	CPath m_staticServers;
	bool m_hasChanged = false; ///< since "server.met" was read or written
	std::vector<std::shared_ptr<CServer>> m_list;
	std::map<CI2PAddress, CServer*> m_byDest;
	std::size_t m_nextServer = 0;     ///< to be connected to
	std::size_t m_nextStatServer = 0; ///< to be asked how it is doing
	bool m_mustKeepOldFile = false;   ///< "server.met" could not be read whole. The saver's own after Init.
	CSaver m_saver;
};
