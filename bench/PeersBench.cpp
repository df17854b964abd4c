/*
 * Times what many known peers cost a daemon: loading and saving their credits, and creating their
 * clients. Peers are mere numbers, which Numbered turns into the bytes of a hash or an address.
 * ManyCredits prepares the list and its file for LoadCredits and SaveCredits; MeetPeers starts
 * with an empty daemon and measures heap use as well as time.
 */
#include <cstring>
#include <ctime>
#include <malloc.h>
#include <vector>

#include <benchmark/benchmark.h>
#include <gtest/gtest.h>
#include <wx/init.h>

#include "daemon/transfers/Peer.h"

namespace {

constexpr uint32_t CREDITS = 100'000;
constexpr uint32_t CLIENTS = 5'000;

template <typename Raw>
Raw Numbered(uint32_t number)
{
	// All zeros but for the first four bytes, which hold the number in the machine's byte order.
	// Raw must have at least four bytes.
	Raw bytes{};
	std::memcpy(bytes.data(), &number, sizeof number);
	return bytes;
}

CMD4Hash MakeHash(uint32_t number)
{
	return CMD4Hash(Numbered<std::array<uint8_t, MD4HASH_LENGTH>>(number).data());
}

/// A daemon that has exchanged data with 100,000 peers.
struct ManyCredits {
	ManyCredits()
	{
		for (uint32_t i = 1; i <= CREDITS; ++i) {
			peer.transfers.clientcredits->GetCredit(MakeHash(i))->AddDownloaded(i);
		}
		// Writes the file that LoadCredits reads.
		peer.transfers.clientcredits->SaveList();
	}

	const wxInitializer toolkit;
	Settings settings;
	I2PNetwork i2p;
	Peer peer{i2p, settings, 1};
};

/// What the start of the daemon waits for.
void LoadCredits(benchmark::State& state)
{
	const ManyCredits daemon;
	for (auto _ : state) {
		daemon.peer.transfers.clientcredits->LoadList();
	}
}

/// How long the main thread is busy with it. It must stay below 50 ms.
void SaveCredits(benchmark::State& state)
{
	const ManyCredits daemon;
	std::chrono::milliseconds now = daemon.peer.transfers.Now();
	for (auto _ : state) {
		// A made-up clock: moving it on by 14 minutes makes the next save due without any waiting.
		now += std::chrono::minutes(14);
		daemon.peer.transfers.clientcredits->Process(now);
		state.PauseTiming();
		daemon.peer.transfers.clientcredits->SaveList(); // waits for the writer
		state.ResumeTiming();
	}
}

/// 5,000 peers whom we have met. They must take less than 50 MB.
void MeetPeers(benchmark::State& state)
{
	const wxInitializer toolkit;
	Settings settings;
	I2PNetwork i2p;
	Peer peer(i2p, settings, 1);
	std::size_t used = 0;
	for (auto _ : state) {
		const std::size_t before = mallinfo2().uordblks;
		for (uint32_t i = 1; i <= CLIENTS; ++i) {
			const CClientRef client =
			    MakeClient(peer.transfers, CI2PAddress::FromBinary(Numbered<CI2PAddress::Raw>(i)));
			client->SetUserHash(MakeHash(i));
			// Numbers 5,001 to 10,000, so that no UDP address equals one of the addresses above.
			client->SetUDPDest(CI2PAddress::FromBinary(Numbered<CI2PAddress::Raw>(CLIENTS + i)));
			peer.transfers.clientlist->AddClient(*client);
			(void)peer.transfers.clientcredits->GetCredit(MakeHash(i));
		}
		// Read before the clients are deleted, which is not timed.
		used = mallinfo2().uordblks - before;
		state.PauseTiming();
		peer.transfers.clientlist->DeleteAll();
		state.ResumeTiming();
	}
	// The limit of 50 MB means 10,000 bytes for each of the 5,000 peers.
	state.counters["bytes_a_peer"] = static_cast<double>(used) / CLIENTS;
}

} // namespace

BENCHMARK(LoadCredits)->Unit(benchmark::kMillisecond);
BENCHMARK(SaveCredits)->Unit(benchmark::kMillisecond);
BENCHMARK(MeetPeers)->Iterations(3)->Unit(benchmark::kMillisecond);
