#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <set>
#include <utility>
#include <vector>

#include "daemon/transfers/uploads/SharedFileWalk.h"
#include "data/MD4Hash.h"

class CKnownFile;
class CServer;
class CSharedFileIndex;
class CTransfers;

/// Tells the server that we are connected to of our files, some at a time.
class CServerPublisher {
public:
	CServerPublisher(CTransfers& transfers, const CSharedFileIndex& files)
	    : m_transfers(transfers), m_files(files)
	{
	}

	/// Once a second: begins when it is time, and when there is news.
	void Publish(std::chrono::milliseconds now);
	/// The server doesn't know the file, or not as it is now.
	void OnNews(CKnownFile& file);
	/// There is another server, or none: it knows nothing of our files yet.
	void OnServerChanged();

private:
	void Consider(const CKnownFile& file);
	void SendOffer();
	void SendListToServer(const CServer& server, const std::vector<CKnownFile*>& files);

	CTransfers& m_transfers;
	const CSharedFileIndex& m_files;
	uint32_t m_server = 1;                                ///< number of the connection to it
	bool m_hasNews = true;                                ///< it doesn't know all files
	std::optional<std::chrono::milliseconds> m_lastOffer; ///< to it
	std::size_t m_maxOffered = 0;                         ///< files at once
	std::set<std::pair<unsigned, CMD4Hash>> m_offer;      ///< of which it is to hear next, by their ranks
	CSharedFileWalk m_search{
	    m_files, [this](const CKnownFile& file) { Consider(file); }, [this] { SendOffer(); }};
};
