#pragma once

#include <chrono>
#include <memory>

#include <wx/string.h>

#include "app/LateDeletion.h"
#include "daemon/net/FrequencyLimit.h"
#include "daemon/servers/ServerUser.h"

class CAICHStore;
class CCanceledFileList;
class CClientCreditsList;
class CClientList;
class CDownloadQueue;
class CFriendList;
class CKnownFile;
class CKnownFileList;
class CListenSocket;
class CMD4Hash;
class CPreferences;
class CReturnCalls;
class CSharedFileList;
class CUploadQueue;
struct Network;
struct Servers;
namespace Kademlia {
class CKademlia;
}

/// The files that we exchange with peers, and the peers. There is one object of each kind, and they find one
/// another here. None loads or saves anything before it is told to. Main thread only.
class CTransfers : public CServerUser {
public:
	/// @param configDir ends with a separator
	CTransfers(Servers& servers, CPreferences& preferences, const wxString& configDir);
	~CTransfers() override;
	CTransfers(const CTransfers&) = delete;
	CTransfers& operator=(const CTransfers&) = delete;

	/// A clock that never jumps. The first moment of the program is 0.
	[[nodiscard]] std::chrono::milliseconds Now() const;
	/// To a server or to Kad: sources can be found and asked.
	[[nodiscard]] bool IsConnected() const;
	/// The file with that hash, shared or still downloading, or null.
	[[nodiscard]] CKnownFile* FindFile(const CMD4Hash& hash) const;

	// What servers tell.
	void OnServerConnected() override;
	void OnServerLost() override;
	void OnSourcesFound(
	    const CMD4Hash& file, std::span<const NamedSource> sources, const CI2PAddress& server) override;
	void OnCallbackRequested(const NamedSource& peer) override;
	[[nodiscard]] FoundFileState GetFileState(const CMD4Hash& file, uint64_t size) const override;

	Servers& servers;
	Network& network;
	Kademlia::CKademlia& kademlia;
	CPreferences& preferences;
	const wxString configDir;
	CLateDeletion ended; ///< peers, downloads and upload slots: they die nowhere else
	/// Lines about peers that the user always sees. More would only fill the disk.
	CFrequencyLimit shownLines{1'200};
	/// Those of them that nobody has asked a peer for, such as his questions, which he can send again and
	/// again: the others should still be there when the user looks.
	CFrequencyLimit shownUnasked{60, std::chrono::hours(1)};
	std::unique_ptr<CAICHStore> aichstore;
	std::unique_ptr<CKnownFileList> knownfiles;
	std::unique_ptr<CCanceledFileList> canceledfiles;
	std::unique_ptr<CClientCreditsList> clientcredits;
	std::unique_ptr<CFriendList> friendlist;
	std::unique_ptr<CClientList> clientlist;
	std::unique_ptr<CSharedFileList> sharedfiles;
	std::unique_ptr<CDownloadQueue> downloadqueue;
	std::unique_ptr<CUploadQueue> uploadqueue;
	std::unique_ptr<CListenSocket> listensocket;
	std::unique_ptr<CReturnCalls> returncalls;
};
