// What our hashers cost beside the library behind them, on the sizes that files are hashed in.

#include <vector>

// Has to come before the library's headers: it makes them provide the namespace CryptoPP::Weak, in
// which MD4 is used below.
#define CRYPTOPP_ENABLE_NAMESPACE_WEAK 1
#include <benchmark/benchmark.h>
#include <cryptopp/md4.h>
#include <cryptopp/sha.h>

#include "data/MD4.h"
#include "data/SHA.h"

namespace {

const std::vector<uint8_t> PART(9'728'000, 0x55);
// A view into PART, which must therefore be defined before it and keep its size.
const std::span<const uint8_t> BLOCK = std::span(PART).first(184'320);

void CountBytes(benchmark::State& state, std::size_t perRun)
{
	state.SetBytesProcessed(state.iterations() * static_cast<int64_t>(perRun));
}

void SHA1OfABlock(benchmark::State& state)
{
	CSHA sha;
	CAICHHash hash;
	for (auto _ : state) {
		// The hasher is reused, so each pass has to clear what the last one left.
		sha.Reset();
		sha.Add(BLOCK.data(), static_cast<uint32_t>(BLOCK.size()));
		sha.Finish(hash);
		benchmark::DoNotOptimize(hash);
	}
	CountBytes(state, BLOCK.size());
}
BENCHMARK(SHA1OfABlock);

void SHA1OfABlockByTheLibrary(benchmark::State& state)
{
	CryptoPP::SHA1 sha;
	CAICHHash hash;
	for (auto _ : state) {
		// Starts afresh by itself, so no reset is needed. The digest goes straight into the
		// storage of the hash, which must have room for all of it.
		sha.CalculateDigest(hash.GetRawHash(), BLOCK.data(), BLOCK.size());
		benchmark::DoNotOptimize(hash);
	}
	CountBytes(state, BLOCK.size());
}
BENCHMARK(SHA1OfABlockByTheLibrary);

void MD4OfAPart(benchmark::State& state)
{
	for (auto _ : state) {
		benchmark::DoNotOptimize(CalculateMD4(PART));
	}
	CountBytes(state, PART.size());
}
BENCHMARK(MD4OfAPart)->Unit(benchmark::kMillisecond);

void MD4OfAPartByTheLibrary(benchmark::State& state)
{
	CryptoPP::Weak::MD4 md4;
	CMD4Hash hash;
	for (auto _ : state) {
		// Hashes the same bytes as MD4OfAPart, so the two speeds can be compared directly.
		md4.CalculateDigest(hash.GetHash(), PART.data(), PART.size());
		benchmark::DoNotOptimize(hash);
	}
	CountBytes(state, PART.size());
}
BENCHMARK(MD4OfAPartByTheLibrary)->Unit(benchmark::kMillisecond);

} // namespace
