#include <malloc.h>

#include <benchmark/benchmark.h>
#include <wx/init.h>

#include "daemon/files/KnownFiles.h"
#include "daemon/remote/ECServerSocket.h"
#include "daemon/remote/RemoteServer.h"
#include "daemon/remote/Requests.h"
#include "daemon/runtime/ThreadScheduler.h"
#include "daemon/transfers/downloads/DownloadQueue.h"
#include "daemon/transfers/peers/ClientList.h"
#include "daemon/transfers/peers/UpDownClient.h"
#include "daemon/transfers/uploads/SharedFileList.h"
#include "libs/common/ByteOrder.h"
#include "libs/ec/cpp/ECBody.h"

// What it costs the daemon's main thread to keep the lists of a remote control up to date. The window asks
// for it every three seconds, all day.

namespace {

double UsedMegabytes()
{
	return static_cast<double>(mallinfo2().uordblks) / (1 << 20);
}

template <typename Hash>
Hash Numbered(uint32_t number)
{
	Hash hash{};
	StoreBigEndian(std::span(hash).first(4), number);
	return hash;
}

/// A daemon with many files and peers, and a remote control.
class Setup {
public:
	Setup(int64_t files, int64_t peers, int64_t downloads)
	{
		CPreferences::TempDir = CPreferences::IncomingDir = CPath(wxString::FromUTF8(temp.Path().string()));
		for (uint32_t i = 1; i <= files; ++i) {
			HashedFile file = SmallFile(wxString::Format("Some film with a name of usual length %u.avi", i));
			file.directory = CPath("/home/somebody/shared files/films");
			file.fileHash = CMD4Hash(Numbered<std::array<uint8_t, 16>>(i).data());
			m_files.push_back(std::make_unique<CKnownFile>(file));
			server.transfers.sharedfiles->SafeAddKnownFile(*m_files.back());
		}
		for (uint32_t i = 1; i <= peers; ++i) {
			const CClientRef peer =
			    MakeClient(server.transfers, CI2PAddress::FromBinary(Numbered<CI2PAddress::Raw>(i)));
			server.transfers.clientlist->AddClient(*peer);
		}
		for (int i = 1; i <= downloads; ++i) {
			server.transfers.downloadqueue->AddLink(
			    wxString::Format("ed2k://|file|Some film.avi|734003200|%032X|/", i));
		}
	}
	~Setup() { m_connection->Kill(); }
	Setup(const Setup&) = delete;
	Setup& operator=(const Setup&) = delete;

	/// Returns the number of objects in the answer.
	std::size_t Poll()
	{
		const CECPacket reply =
		    *OnGetUpdate(CECPacket(EC_OP_GET_UPDATE, EC_DETAIL_INC_UPDATE), *m_connection);
		frame = DeflateBody(WritePacket(reply, false)).size();
		return reply.GetChildren().size() + reply.GetTagByNameSafe(EC_TAG_CLIENT).GetChildren().size();
	}

	/// Until the remote control knows everything. Returns how many answers it took.
	unsigned PollUntilAllIsTold()
	{
		unsigned polls = 1;
		for (std::size_t last = 0, now = Poll(); now != last; ++polls) {
			last = std::exchange(now, Poll());
		}
		return polls;
	}

	const wxInitializer toolkit;
	TempDir temp;
	RemoteServer server;
	std::size_t frame = 0; ///< bytes of the last answer

private:
	std::vector<std::unique_ptr<CKnownFile>> m_files;
	CECServerSocket* m_connection = new CECServerSocket(std::make_shared<RemoteConnections>(
	    RemoteServices{server.core, server.settings.Prefs(), server.statistics, server.transfers},
	    RemoteTimes{})); // deletes itself
};

/// A remote control that knows everything asks again.
void PollWithoutChanges(benchmark::State& state)
{
	Setup setup(state.range(0), state.range(1), state.range(2));
	const double before = UsedMegabytes();
	setup.PollUntilAllIsTold();
	state.counters["MB"] = UsedMegabytes() - before;
	for (auto _ : state) {
		benchmark::DoNotOptimize(setup.Poll());
	}
	state.counters["bytes"] = static_cast<double>(setup.frame);
}
BENCHMARK(PollWithoutChanges)
    ->ArgNames({"files", "peers", "downloads"})
    ->Args({100'000, 0, 0})
    ->Args({0, 10'000, 0})
    ->Args({0, 0, 1'000})
    ->Unit(benchmark::kMillisecond);

/// The answers after a login: how many there are, and how long each keeps others waiting.
void FirstPolls(benchmark::State& state)
{
	Setup setup(70'000, 0, 0);
	for (auto _ : state) {
		state.counters["polls"] = setup.PollUntilAllIsTold();
	}
}
BENCHMARK(FirstPolls)->Iterations(1)->Unit(benchmark::kMillisecond);

} // namespace
