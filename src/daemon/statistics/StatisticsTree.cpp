/*
 * Builds the fixed lines of the tree once, in the constructor, and adds lines for programs,
 * versions, systems and source origins when the first peer reports them. Fixed lines are reached
 * through the public pointers, reported ones by an id computed from the reported value. Adding and
 * removing must compute the same id, or the counter is not found. The counting methods leave the
 * sorting to Sort.
 */
#include "daemon/statistics/StatisticsTree.h"

#include <wx/debug.h>

#include "daemon/statistics/ClientProgram.h"
#include "data/DataToText.h"

using std::chrono::milliseconds;

namespace {

constexpr milliseconds TRANSFER_WINDOW(30'000);

// Where lines stand among the children of a sorted one: the highest first, and what peers report in between.
constexpr uint32_t FIRST = 0x80000000;
// Fixed lines in sorted parents have ids below this, except the one with FIRST. Software and
// origin codes are one byte, so their lines take 0x100 to 0x1FF.
constexpr uint32_t REPORTED = 0x100;

// The parent takes ownership; the returned pointer keeps the concrete type, so callers can store
// it and use the methods of that type.
template <typename Item, typename... Arguments>
Item* AddLine(CStatTreeItemBase& parent, uint32_t id, const char* label, Arguments&&... arguments)
{
	return &parent.AddChild(std::make_unique<Item>(label, std::forward<Arguments>(arguments)...), id);
}

/// Codes that share a name share a line.
uint32_t GetClientSoftwareNodeId(uint8_t software)
{
	// Codes 40 and 68 land on the line of code 4, code 10 on that of 152, and 53 on that of 0.
	// Every lookup by software has to go through here, otherwise a client added under one code
	// would be missed on removal.
	switch (software) {
	case 53:
		return REPORTED;
	case 40:
	case 68:
		return REPORTED + 4;
	case 10:
		return REPORTED + 152;
	default:
		return REPORTED + software;
	}
}

/// The programs that tell their operating system.
bool TellsSystem(uint8_t software)
{
	// Decides in AddProgram whether a program gets a second group of counters, and with it whether
	// Program::systems has a value.
	return software == 3 || software == 6 || software == 7 || software == 10;
}

/// Any text has the same id in every run, and none has that of the empty one.
uint32_t GetOSNodeId(const wxString& system)
{
	if (system.empty()) {
		return 0;
	}
	uint32_t hash = 0;
	const auto add = [&hash](uint32_t unit) { hash = (((hash + unit) * 4) ^ hash) - hash; };
	for (const wxUniChar character : system) {
		const uint32_t code = character.GetValue();
		// Characters beyond 16 bits are hashed as their two UTF-16 surrogates: U+1F600 adds 0xD83D
		// and then 0xDE00.
		if (code > 0xFFFF) {
			add(0xD800 + ((code - 0x10000) >> 10U));
			add(0xDC00 + (code & 0x3FFU));
		} else {
			add(code);
		}
	}
	// The mask clears the top bit, which keeps the id below FIRST, and bit 8, which REPORTED then
	// sets. So the result is at least 0x100 and can't be the 0 of an empty text.
	return ((hash + (hash >> 1U)) & 0x7FFFFEFFU) | REPORTED;
}

/// Makes the line when it isn't there yet.
template <typename NameOf>
void Count(CDynamicCounters& counters, uint32_t id, NameOf nameOf, uint64_t amount = 1)
{
	// nameOf runs only when the line is missing, which spares building a text for each packet. The
	// first name given for an id stays; later ones are not looked at.
	CStatTreeItemCounter* counter = counters.Find(id);
	(counter != nullptr ? *counter : counters.Add(id, nameOf())).Add(amount);
}

wxString NameOr(const wxString& name, const char* otherwise)
{
	return name.empty() ? wxString(otherwise) : name;
}

} // namespace

// The order of the steps matters: AddConnection makes lines that read uptimeTimer, up.data and
// down.data, so the timer and the transfer lines must exist before it runs.
CStatisticsTree::CStatisticsTree(AllTimeTotal uploaded, AllTimeTotal downloaded, milliseconds now)
{
	uptimeTimer = AddLine<CStatTreeItemTimer>(root, 0, "Uptime: %s");
	uptimeTimer->Start(now);
	AddTransfer(std::move(uploaded), std::move(downloaded));
	AddConnection(now);
	AddClients();
	AddServers();
	AddSharedFiles();
}

void CStatisticsTree::AddTransfer(AllTimeTotal uploaded, AllTimeTotal downloaded)
{
	// Sorted with the highest id first: the ratio (3), uploads (2), downloads (1). The ratio is
	// nevertheless added last, because it refers to the data lines of both directions.
	auto& transfer = *AddLine<CStatTreeItemBase>(root, 0, "Transfer", CStatTreeItemBase::SORTED);
	const CDynamicCounters::Style bySoftware{.flags = 0, .type = ECStatValueType::ByteCount};

	auto& uploads = *AddLine<CStatTreeItemBase>(transfer, 2, "Uploads");
	up.data = AddLine<CStatTreeItemUlDlCounter>(
	    uploads, 0, "Uploaded Data (Session (Total)): %s", std::move(uploaded));
	// The counters need the line they hang under, so they can be created only now; this is why the
	// member is an optional.
	m_uploadedBySoftware.emplace(*up.data, bySoftware);
	AddTraffic(uploads, up);
	activeUploads = AddLine<CStatTreeItemCounter>(uploads, 0, "Active Uploads: %s");
	waitingUploads = AddLine<CStatTreeItemCounter>(uploads, 0, "Waiting Uploads: %s");
	successfulUploadSessions =
	    AddLine<CStatTreeItemCounter>(uploads, 0, "Total successful upload sessions: %s");
	failedUploadSessions = AddLine<CStatTreeItemCounter>(uploads, 0, "Total failed upload sessions: %s");
	// Never added to the tree, so it has no parent to own it and is kept by this object. The
	// average divides it by the number of successful sessions, so both must be raised together for
	// each upload that succeeded.
	totalUploadTime = std::make_unique<CStatTreeItemCounter>("");
	AddLine<CStatTreeItemAverage>(uploads, 0, "Average upload time: %s", *totalUploadTime,
	    *successfulUploadSessions, ECStatValueType::Duration);

	auto& downloads = *AddLine<CStatTreeItemBase>(transfer, 1, "Downloads");
	down.data = AddLine<CStatTreeItemUlDlCounter>(
	    downloads, 0, "Downloaded Data (Session (Total)): %s", std::move(downloaded));
	m_downloadedBySoftware.emplace(*down.data, bySoftware);
	AddTraffic(downloads, down);
	foundSources =
	    AddLine<CStatTreeItemCounter>(downloads, 0, "Found Sources: %s", CStatTreeItemBase::SORTED);
	m_sourcesByOrigin.emplace(*foundSources, CDynamicCounters::Style{});
	activeDownloads = AddLine<CStatTreeItemCounter>(downloads, 0, "Active Downloads (chunks): %s");

	AddLine<CStatTreeItemRatio>(transfer, 3, "Session UL:DL Ratio (Total): %s", *up.data, *down.data);
}

// Makes the same overhead lines for either direction and stores them in the given Traffic. Its
// data member is set by AddTransfer, not here.
void CStatisticsTree::AddTraffic(CStatTreeItemBase& parent, Traffic& traffic)
{
	traffic.other = AddLine<CStatTreeItemPacketTotals>(parent, 0, "Total Overhead (Packets): %s");
	traffic.fileRequests = AddLine<CStatTreeItemPackets>(parent, 0, "File Request Overhead (Packets): %s");
	traffic.sourceExchange =
	    AddLine<CStatTreeItemPackets>(parent, 0, "Source Exchange Overhead (Packets): %s");
	traffic.server = AddLine<CStatTreeItemPackets>(parent, 0, "Server Overhead (Packets): %s");
	traffic.kad = AddLine<CStatTreeItemPackets>(parent, 0, "Kad Overhead (Packets): %s");
	// The total is told of its four parts and takes them in by itself. Crypt overhead is not among
	// them, so its bytes don't show up in the total.
	for (const CStatTreeItemPackets* part :
	    {traffic.fileRequests, traffic.sourceExchange, traffic.server, traffic.kad}) {
		traffic.other->Include(*part);
	}
	traffic.crypt =
	    AddLine<CStatTreeItemCounter>(parent, 0, "Crypt overhead (UDP): %s", 0U, ECStatValueType::ByteCount);
}

void CStatisticsTree::AddConnection(milliseconds now)
{
	auto& parent = *AddLine<CStatTreeItemBase>(root, 0, "Connection");
	AddLine<CStatTreeItemAverageSpeed>(
	    parent, 0, "Average download rate (Session): %s", *down.data, *uptimeTimer);
	AddLine<CStatTreeItemAverageSpeed>(
	    parent, 0, "Average upload rate (Session): %s", *up.data, *uptimeTimer);
	downloadSpeed =
	    AddLine<CStatTreeItemRateCounter>(parent, 0, "Max download rate (Session): %s", TRANSFER_WINDOW, now);
	uploadSpeed =
	    AddLine<CStatTreeItemRateCounter>(parent, 0, "Max upload rate (Session): %s", TRANSFER_WINDOW, now);
	reconnects = AddLine<CStatTreeItemReconnects>(parent, 0, "Reconnects: %i");
	firstTransferTimer = AddLine<CStatTreeItemTimer>(
	    parent, 0, "Time Since First Transfer: %s", CStatTreeItemBase::HIDE_WHEN_ZERO);
	// Unlike uptimeTimer, this timer and the one for the first transfer are not started here;
	// somebody has to start them when the event happens.
	serverConnectTimer = AddLine<CStatTreeItemTimer>(
	    parent, 0, "Connected To Server Since: %s", CStatTreeItemBase::HIDE_WHEN_ZERO);
	activeConnections = AddLine<CStatTreeItemCounterMax>(parent, 0, "Active Connections (estimate): %i");
	connLimitReached =
	    AddLine<CStatTreeItemMaxConnLimitReached>(parent, 0, "Max Connection Limit Reached: %s");
	averageConnections = AddLine<CStatTreeItemSimple>(parent, 0, "Average Connections (estimate): %g", 0.0);
	// Reads the peak from activeConnections, which must therefore be created earlier.
	AddLine<CStatTreeItemPeakConnections>(parent, 0, "Peak Connections (estimate): %i", *activeConnections);
}

void CStatisticsTree::AddClients()
{
	knownClients = AddLine<CStatTreeItemHiddenCounter>(root, 0, "Clients", CStatTreeItemBase::SORTED);
	// The ids 6, 2 and 1 are below REPORTED, so these three lines stand after the programs that
	// peers report, while the total stands before them.
	unknownClients = AddLine<CStatTreeItemCounter>(*knownClients, 6, "Unknown: %s");
	filteredClients = AddLine<CStatTreeItemCounter>(*knownClients, 2, "Filtered: %s");
	bannedClients = AddLine<CStatTreeItemCounter>(*knownClients, 1, "Banned: %s");
	AddLine<CStatTreeItemTotalClients>(
	    *knownClients, FIRST, "Total: %i Known: %i", *knownClients, *unknownClients);
}

void CStatisticsTree::AddServers()
{
	// Counts start as uint64_t and the occupation as a double, the types in which NetworkStatus
	// delivers them.
	const uint64_t none = 0;
	auto& parent = *AddLine<CStatTreeItemBase>(root, 0, "Servers");
	workingServers = AddLine<CStatTreeItemSimple>(parent, 0, "Working Servers: %i", none);
	failedServers = AddLine<CStatTreeItemSimple>(parent, 0, "Failed Servers: %i", none);
	totalServers = AddLine<CStatTreeItemCounter>(parent, 0, "Total: %s");
	deletedServers = AddLine<CStatTreeItemCounter>(parent, 0, "Deleted Servers: %s");
	filteredServers = AddLine<CStatTreeItemCounter>(parent, 0, "Filtered Servers: %s");
	usersOnWorkingServers = AddLine<CStatTreeItemSimple>(parent, 0, "Users on Working Servers: %llu", none);
	filesOnWorkingServers = AddLine<CStatTreeItemSimple>(parent, 0, "Files on Working Servers: %llu", none);
	totalUsers = AddLine<CStatTreeItemSimple>(parent, 0, "Total Users: %llu", none);
	totalFiles = AddLine<CStatTreeItemSimple>(parent, 0, "Total Files: %llu", none);
	serverOccupation = AddLine<CStatTreeItemSimple>(parent, 0, "Server Occupation: %.2f%%", 0.0);
}

void CStatisticsTree::AddSharedFiles()
{
	auto& parent = *AddLine<CStatTreeItemBase>(root, 0, "Shared Files");
	sharedFileCount = AddLine<CStatTreeItemCounter>(parent, 0, "Number of Shared Files: %s");
	sharedFileBytes = AddLine<CStatTreeItemCounter>(
	    parent, 0, "Total size of Shared Files: %s", 0U, ECStatValueType::ByteCount);
	// Computed from the two lines above, so updating those is enough to bring the average up to
	// date.
	AddLine<CStatTreeItemAverage>(
	    parent, 0, "Average file size: %s", *sharedFileBytes, *sharedFileCount, ECStatValueType::ByteCount);
}

void CStatisticsTree::AddUploadToSoft(uint8_t software, uint32_t bytes)
{
	const auto name = [software] { return ClientSoftwareToString(software); };
	// The bytes are added to the line of the software. This method makes no call to add them to
	// up.data as well.
	Count(*m_uploadedBySoftware, GetClientSoftwareNodeId(software), name, bytes);
}

void CStatisticsTree::AddDownloadFromSoft(uint8_t software, uint32_t bytes)
{
	const auto name = [software] { return ClientSoftwareToString(software); };
	Count(*m_downloadedBySoftware, GetClientSoftwareNodeId(software), name, bytes);
}

void CStatisticsTree::AddSourceOrigin(uint8_t origin)
{
	// The sum and the line of the origin move together here and in RemoveSourceOrigin, so that the
	// parts add up to the sum.
	foundSources->Add();
	Count(*m_sourcesByOrigin, REPORTED + origin, [origin] { return OriginToText(origin); });
}

void CStatisticsTree::RemoveSourceOrigin(uint8_t origin)
{
	// Looked up before anything is subtracted: wxCHECK_RET leaves the method for an origin without
	// a line, and foundSources keeps its value.
	CStatTreeItemCounter* counter = m_sourcesByOrigin->Find(REPORTED + origin);
	wxCHECK_RET(counter, "a source goes that never came");
	counter->Subtract();
	foundSources->Subtract();
}

// Creates the line of a program and the counters below it. It must be called only when m_programs
// has no entry for the id: insert would keep the old entry, while a second line would already be
// in the tree. The returned reference stays valid when more programs are added, as a std::map
// doesn't move its elements.
CStatisticsTree::Program& CStatisticsTree::AddProgram(uint8_t software)
{
	using enum CStatTreeItemBase::Flags;
	const uint32_t id = GetClientSoftwareNodeId(software);
	const bool tellsSystem = TellsSystem(software);
	// CAPPED belongs to the line whose children are the versions. That is the program's own line
	// here, or the separate "Version" line when systems are listed too.
	const unsigned flags = SORTED | PERCENTAGE | HIDE_WHEN_ZERO | (tellsSystem ? 0U : CAPPED);
	auto* clients = &knownClients->AddChild(
	    std::make_unique<CStatTreeItemCounter>(ClientSoftwareToString(software) + ": %s", flags), id);
	if (!tellsSystem) {
		return m_programs.insert({id, {clients, CDynamicCounters(*clients, {}), std::nullopt}}).first->second;
	}
	// A plain line stands between these counters and the line with the number of clients, hence
	// the level to skip.
	const CDynamicCounters::Style style{.skipOneLevel = true};
	// Id 2 puts the versions before the operating systems with id 1.
	auto& versions = *AddLine<CStatTreeItemBase>(*clients, 2, "Version", SORTED | CAPPED);
	auto& systems = *AddLine<CStatTreeItemBase>(*clients, 1, "Operating System", SORTED);
	return m_programs
	    .insert({id, {clients, CDynamicCounters(versions, style), CDynamicCounters(systems, style)}})
	    .first->second;
}

// Counts the client in the sum, for its program, for its version and, if the program has them, for
// its system. Programs whose codes share a node id also share versions and systems.
void CStatisticsTree::AddKnownClient(const ClientProgram& client)
{
	const auto known = m_programs.find(GetClientSoftwareNodeId(client.software));
	Program& program = known == m_programs.end() ? AddProgram(client.software) : known->second;
	knownClients->Add();
	program.clients->Add();
	// An empty version text still counts, under the name "Unknown" if it is the first with this
	// version number.
	Count(program.versions, client.version, [&] { return NameOr(client.versionText, "Unknown"); });
	if (program.systems) {
		Count(*program.systems, GetOSNodeId(client.system),
		    [&] { return NameOr(client.system, "Not Received"); });
	}
}

// Undoes AddKnownClient by computing the same ids again, so software, version and system must not
// have changed in between. Lines are not deleted when they reach 0; a later client of the same
// kind finds and reuses them.
void CStatisticsTree::RemoveKnownClient(const ClientProgram& client)
{
	const auto program = m_programs.find(GetClientSoftwareNodeId(client.software));
	wxCHECK_RET(program != m_programs.end(), "client");
	// Find, unlike Count, makes no line, so a version that was never added ends the method before
	// the sums are touched.
	CStatTreeItemCounter* version = program->second.versions.Find(client.version);
	wxCHECK_RET(version, "a version goes that never came");
	knownClients->Subtract();
	program->second.clients->Subtract();
	version->Subtract();
	if (program->second.systems) {
		CStatTreeItemCounter* OSNode = program->second.systems->Find(GetOSNodeId(client.system));
		wxCHECK_RET(OSNode, "an operating system goes that never came");
		OSNode->Subtract();
	}
}

// Covers the four lines under which reported values get their own lines. None of the counting
// methods calls it, so it has to run before the tree is shown if the order is to match the counts.
void CStatisticsTree::Sort()
{
	up.data->SortChildren();
	down.data->SortChildren();
	foundSources->SortChildren();
	knownClients->SortChildren();
}
