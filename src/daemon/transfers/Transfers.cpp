/*
 * Creates the parts that deal with files, peers, uploads and downloads, and connects them with the
 * servers. While it lives, it is registered as servers.user and passes what the servers report on
 * to the part concerned. The other methods answer questions that need more than one part, such as
 * whether a file is already known.
 */
#include "daemon/transfers/Transfers.h"

#include "daemon/files/AICHStore.h"
#include "daemon/files/CanceledFileList.h"
#include "daemon/files/KnownFileList.h"
#include "daemon/net/Network.h"
#include "daemon/servers/ServerConnect.h"
#include "daemon/servers/Servers.h"
#include "daemon/statistics/Statistics.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "daemon/transfers/peers/ClientCreditsList.h"
#include "daemon/transfers/peers/ClientList.h"
#include "daemon/transfers/peers/ClientTCPSocket.h"
#include "daemon/transfers/peers/FriendList.h"
#include "daemon/transfers/peers/ListenSocket.h"
#include "daemon/transfers/peers/ReturnCalls.h"
#include "daemon/transfers/uploads/SharedFileList.h"
#include "daemon/transfers/uploads/UploadQueue.h"
#include "data/NamedSource.h"
#include "kademlia/kademlia/Kademlia.h"

CTransfers::CTransfers(Servers& ourServers, CPreferences& ourPreferences, const wxString& directory)
    : servers(ourServers), network(ourServers.network), kademlia(ourServers.kademlia),
      preferences(ourPreferences), configDir(directory), aichstore(std::make_unique<CAICHStore>(directory)),
      knownfiles(std::make_unique<CKnownFileList>(directory)),
      canceledfiles(std::make_unique<CCanceledFileList>(directory)),
      clientcredits(std::make_unique<CClientCreditsList>(*this)),
      friendlist(std::make_unique<CFriendList>(*this)), clientlist(std::make_unique<CClientList>(*this)),
      sharedfiles(std::make_unique<CSharedFileList>(*this)),
      downloadqueue(std::make_unique<CDownloadQueue>(*this)),
      uploadqueue(std::make_unique<CUploadQueue>(*this)),
      listensocket(std::make_unique<CListenSocket>(*this)), returncalls(std::make_unique<CReturnCalls>(*this))
{
	// Registered only when all the parts exist, since the handlers below use them without
	// checking.
	servers.user = this;
}

CTransfers::~CTransfers()
{
	// Handing over to nobody comes first, so that no server event reaches this object while it is
	// taken apart. Sockets and clients then go while the other parts are still alive.
	servers.user = &servers.nobody;
	listensocket->KillAllSockets();
	clientlist->DeleteAll();
}

void CTransfers::OnServerConnected()
{
	sharedfiles->ClearED2KPublishInfo();
}

void CTransfers::OnServerLost()
{
	// The same step as on connecting, so publish info is dropped at both ends of a connection.
	sharedfiles->ClearED2KPublishInfo();
}

void CTransfers::OnSourcesFound(
    const CMD4Hash& file, std::span<const NamedSource> sources, const CI2PAddress& server)
{
	CPartFile* download = downloadqueue->FindUnfinished(file);
	// The answer may come when the file is no longer being downloaded; it is then ignored.
	if (download == nullptr) {
		return;
	}
	// Copied because the span is read-only and each source must carry the server that named it.
	std::vector<NamedSource> named(sources.begin(), sources.end());
	for (NamedSource& source : named) {
		source.server = server;
	}
	// Only the server we are connected to counts as local; an answer from another one is marked as
	// remote.
	const bool isOurServer = server == servers.serverconnect->GetServerDest();
	downloadqueue->AddSources(
	    *download, named, isOurServer ? SourceOrigin::LocalServer : SourceOrigin::RemoteServer);
}

void CTransfers::OnCallbackRequested(const NamedSource& peer)
{
	clientlist->CallForServer(peer);
}

FoundFileState CTransfers::GetFileState(const CMD4Hash& file, uint64_t size) const
{
	const CPartFile* download = downloadqueue->GetFileByID(file);
	const CKnownFile* ours = download != nullptr ? download : knownfiles->FindKnownFileByID(file);
	const bool isCanceled = canceledfiles->IsCanceledFile(file);
	// The same hash with another size is not taken for our file: if we have it with 100 bytes and
	// are asked about 200, the result is New, or Canceled if the hash was canceled.
	if (ours == nullptr || ours->GetFileSize() != size) {
		return isCanceled ? FoundFileState::Canceled : FoundFileState::New;
	}
	// A complete file is Known even if it was canceled once; cancellation matters only for the
	// other states.
	if (!ours->IsPartFile()) {
		return FoundFileState::Known;
	}
	return isCanceled ? FoundFileState::DownloadingCanceled : FoundFileState::Downloading;
}

std::chrono::milliseconds CTransfers::Now() const
{
	// Counted from the creation of the statistics, so it suits intervals but is no time of day.
	return network.statistics.GetUptime();
}

bool CTransfers::IsConnected() const
{
	return servers.serverconnect->IsConnected() || kademlia.IsConnected();
}

// Shared files are searched first, then unfinished downloads; null if neither has the hash.
CKnownFile* CTransfers::FindFile(const CMD4Hash& hash) const
{
	CKnownFile* const shared = sharedfiles->GetFileByID(hash);
	return shared != nullptr ? shared : downloadqueue->FindUnfinished(hash);
}
