#include "daemon/transfers/Transfers.h"

#include "daemon/files/AICHStore.h"
#include "daemon/files/CanceledFileList.h"
#include "daemon/files/KnownFileList.h"
#include "daemon/net/Network.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/downloads/PartFile.h"
#include "daemon/transfers/peers/ClientCreditsList.h"
#include "daemon/transfers/peers/ClientList.h"
#include "daemon/transfers/peers/ClientTCPSocket.h"
#include "daemon/transfers/peers/FriendList.h"
#include "daemon/transfers/peers/ListenSocket.h"
#include "daemon/transfers/uploads/SharedFileList.h"
#include "daemon/transfers/uploads/UploadQueue.h"

CTransfers::CTransfers(Network& ourNetwork, Kademlia::CKademlia& ourNode, CPreferences& ourPreferences,
    const wxString& directory)
    : network(ourNetwork), kademlia(ourNode), preferences(ourPreferences), configDir(directory),
      aichstore(std::make_unique<CAICHStore>(directory)),
      knownfiles(std::make_unique<CKnownFileList>(directory)),
      canceledfiles(std::make_unique<CCanceledFileList>(directory)),
      clientcredits(std::make_unique<CClientCreditsList>(*this)),
      friendlist(std::make_unique<CFriendList>(*this)), clientlist(std::make_unique<CClientList>(*this)),
      sharedfiles(std::make_unique<CSharedFileList>(*this)),
      downloadqueue(std::make_unique<CDownloadQueue>(*this)),
      uploadqueue(std::make_unique<CUploadQueue>(*this)), listensocket(std::make_unique<CListenSocket>(*this))
{
}

CTransfers::~CTransfers()
{
	listensocket->KillAllSockets();
	clientlist->DeleteAll();
}

std::chrono::milliseconds CTransfers::Now() const
{
	return network.statistics.GetUptime();
}

CKnownFile* CTransfers::FindFile(const CMD4Hash& hash) const
{
	CKnownFile* file = sharedfiles->GetFileByID(hash);
	return file != nullptr ? file : downloadqueue->GetFileByID(hash);
}
