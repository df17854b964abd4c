/*
 * Takes reports of transfers, packets, clients and servers and passes them to the lines of the
 * statistics tree, the rate counters and the file with the totals of all times. Bytes enter the
 * rates only with CalculateRates, and RecordHistory stores the rates that were worked out last.
 * Numbers that other parts of the program hold aren't reported here; RefreshTree fetches them
 * through m_networkStatus just before CreateTreeTag builds the answer for a remote control.
 */
#include "daemon/statistics/Statistics.h"

#include <cmath>
#include <ctime>

#include "daemon/statistics/ClientProgram.h"
#include "daemon/statistics/StatisticsTree.h"

using std::chrono::milliseconds;

namespace {

constexpr milliseconds OVERHEAD_WINDOW(5'000);
// Clients with this code share one count and aren't split up by program.
constexpr uint8_t UNKNOWN_SOFTWARE = 54;

void CountPacket(const CStatisticsTree::Traffic& traffic, Overhead kind, uint32_t bytes)
{
	// Without a default case, a compiler can warn when a new kind of Overhead isn't handled here.
	switch (kind) {
	case Overhead::Other:
		return traffic.other->AddPacket(bytes);
	case Overhead::FileRequest:
		return traffic.fileRequests->AddPacket(bytes);
	case Overhead::SourceExchange:
		return traffic.sourceExchange->AddPacket(bytes);
	case Overhead::Server:
		return traffic.server->AddPacket(bytes);
	case Overhead::Kad:
		return traffic.kad->AddPacket(bytes);
	}
}

} // namespace

// The rate counters and the tree start from the same moment. The lambdas hold this, so they are
// good only while the object stays at its address.
CStatistics::CStatistics(std::unique_ptr<CStatisticsFile> file, Clock now)
    : m_now(std::move(now)), m_start(m_now()), m_file(std::move(file)),
      m_upOverheadRate(OVERHEAD_WINDOW, m_start), m_downOverheadRate(OVERHEAD_WINDOW, m_start),
      m_tree(std::make_unique<CStatisticsTree>(
          [this] { return GetAllTimeUploaded(); }, [this] { return GetAllTimeDownloaded(); }, m_start))
{
}

CStatistics::~CStatistics() = default;

// Only the first call starts the timer; later ones leave it alone, so it measures from the first
// file data of this run.
void CStatistics::OnFileData()
{
	if (!m_tree->firstTransferTimer->IsRunning()) {
		m_tree->firstTransferTimer->Start(m_now());
	}
}

void CStatistics::AddUploadedBytes(uint32_t bytes)
{
	// Nothing was transferred, so the timer of the first transfer mustn't start.
	if (bytes == 0) {
		return;
	}
	OnFileData();
	m_tree->up.data->Add(bytes);
	m_tree->uploadSpeed->AddBytes(bytes);
	m_file->AddUploaded(bytes);
}

// Counts for the program alone. The totals and the rate come from AddUploadedBytes, so an upload
// has to be reported to both, whereas AddDownloadFromSoft does it all in one call.
void CStatistics::AddUploadToSoft(uint8_t software, uint32_t bytes)
{
	m_tree->AddUploadToSoft(software, bytes);
}

void CStatistics::AddDownloadFromSoft(uint8_t software, uint32_t bytes)
{
	OnFileData();
	m_tree->down.data->Add(bytes);
	m_tree->downloadSpeed->AddBytes(bytes);
	m_file->AddDownloaded(bytes);
	m_tree->AddDownloadFromSoft(software, bytes);
}

void CStatistics::AddUpOverhead(Overhead kind, uint32_t bytes)
{
	CountPacket(m_tree->up, kind, bytes);
	// The tree counts the packet by its kind, the rate takes all kinds together.
	m_upOverheadRate.AddBytes(bytes);
}

void CStatistics::AddDownOverhead(Overhead kind, uint32_t bytes)
{
	CountPacket(m_tree->down, kind, bytes);
	m_downOverheadRate.AddBytes(bytes);
}

// Goes into a counter of its own and not into the overhead rate.
void CStatistics::AddUpCryptOverhead(uint32_t bytes)
{
	m_tree->up.crypt->Add(bytes);
}

void CStatistics::AddDownCryptOverhead(uint32_t bytes)
{
	m_tree->down.crypt->Add(bytes);
}

void CStatistics::AddSuccessfulUpload(milliseconds duration)
{
	m_tree->successfulUploadSessions->Add();
	// Each session is cut to whole seconds before it is added: 90,500 ms count as 90.
	m_tree->totalUploadTime->Add(static_cast<uint64_t>(duration / std::chrono::seconds(1)));
}

void CStatistics::AddFailedUpload()
{
	m_tree->failedUploadSessions->Add();
}

void CStatistics::AddSourceOrigin(uint8_t origin)
{
	m_tree->AddSourceOrigin(origin);
}

void CStatistics::RemoveSourceOrigin(uint8_t origin)
{
	m_tree->RemoveSourceOrigin(origin);
}

void CStatistics::AddConnectionLimitReached()
{
	// Takes the calendar time and not m_now, because the line shows a date.
	m_tree->connLimitReached->Count(std::time(nullptr));
}

void CStatistics::OnServerConnected()
{
	m_tree->reconnects->Add();
	// A timer that still runs begins again from 0.
	m_tree->serverConnectTimer->Start(m_now());
}

void CStatistics::OnServerDisconnected()
{
	m_tree->serverConnectTimer->Stop();
}

void CStatistics::AddKnownClient(const ClientProgram& client)
{
	if (client.software == UNKNOWN_SOFTWARE) {
		m_tree->unknownClients->Add();
	} else {
		m_tree->AddKnownClient(client);
	}
}

// Needs the same software code that AddKnownClient got. If it changed in between, the client would
// be taken out of a count that it never entered.
void CStatistics::RemoveKnownClient(const ClientProgram& client)
{
	if (client.software == UNKNOWN_SOFTWARE) {
		m_tree->unknownClients->Subtract();
	} else {
		m_tree->RemoveKnownClient(client);
	}
}

void CStatistics::AddFilteredClient()
{
	m_tree->filteredClients->Add();
}

void CStatistics::AddDeletedServer()
{
	m_tree->deletedServers->Add();
}

void CStatistics::AddFilteredServer()
{
	m_tree->filteredServers->Add();
}

void CStatistics::CalculateRates()
{
	// One time for all four, so that their windows end at the same moment.
	const milliseconds now = m_now();
	m_downOverheadRate.CalculateRate(now);
	m_upOverheadRate.CalculateRate(now);
	m_tree->downloadSpeed->CalculateRate(now);
	m_tree->uploadSpeed->CalculateRate(now);
}

void CStatistics::RecordHistory(std::size_t connections, std::size_t kadNodes)
{
	// Also updates the highest number of connections, if this one exceeds it.
	m_tree->activeConnections->Set(connections);
	// Rates are stored in units of 1,024 bytes per second, so 2,048 becomes 2. The two counts are
	// cut to 16 bits and must stay below 65,536.
	m_history.Record({
	    .time = std::chrono::duration<double>(GetUptime()).count(),
	    .uploadRate = static_cast<float>(GetUploadRate() / 1024),
	    .downloadRate = static_cast<float>(GetDownloadRate() / 1024),
	    .connections = static_cast<uint16_t>(connections),
	    .kadNodes = static_cast<uint16_t>(kadNodes),
	});
}

double CStatistics::GetUploadRate() const
{
	return m_tree->uploadSpeed->GetRate();
}

double CStatistics::GetMaxUploadRate() const
{
	return m_tree->uploadSpeed->GetMaxRate();
}

double CStatistics::GetDownloadRate() const
{
	return m_tree->downloadSpeed->GetRate();
}

uint64_t CStatistics::GetSessionUploaded() const
{
	return m_tree->up.data->GetCount();
}

uint64_t CStatistics::GetSessionDownloaded() const
{
	return m_tree->down.data->GetCount();
}

uint32_t CStatistics::GetFoundSourceCount() const
{
	return static_cast<uint32_t>(m_tree->foundSources->GetCount());
}

// Copies the present state into lines that nobody updates in between, so it has to run before the
// tree is sent.
void CStatistics::RefreshTree()
{
	m_tree->Sort();
	// As long as no source for the status is set, the lines get the values of a default one.
	const NetworkStatus status = m_networkStatus ? m_networkStatus() : NetworkStatus{};
	m_tree->waitingUploads->Set(status.waitingUploads);
	m_tree->activeUploads->Set(status.activeUploads);
	m_tree->activeDownloads->Set(status.activeDownloads);
	// Rounds to one decimal place: 12.34 becomes 123.4, then 123, then 12.3.
	m_tree->averageConnections->SetValue(std::round(status.averageConnections * 10) / 10);
	m_tree->bannedClients->Set(status.bannedClients);
	m_tree->sharedFileCount->Set(status.sharedFiles);
	m_tree->sharedFileBytes->Set(status.sharedBytes);
	m_tree->totalServers->Set(status.servers);
	// The failed servers are part of all servers: 10 with 3 failed leave 7.
	m_tree->workingServers->SetValue(status.servers - status.failedServers);
	m_tree->failedServers->SetValue(status.failedServers);
	m_tree->usersOnWorkingServers->SetValue(status.usersOnWorkingServers);
	m_tree->filesOnWorkingServers->SetValue(status.filesOnWorkingServers);
	m_tree->totalUsers->SetValue(status.totalUsers);
	m_tree->totalFiles->SetValue(status.totalFiles);
	m_tree->serverOccupation->SetValue(status.serverOccupation);
}

CECTag CStatistics::CreateTreeTag(uint8_t limit)
{
	RefreshTree();
	// Relies on a root that is visible, since a hidden item gives no tag.
	return *m_tree->root.CreateECTag(limit, m_now());
}
