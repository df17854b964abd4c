/*
 * Times how a mirror takes in answers about 65,000 files, beginning with their bytes. AnswerOf
 * builds and serializes an answer before the timed loop; Take lets the mirror ask and has the fake
 * core reply with the parsed packet. TakeAllFiles gives the first answer to a new mirror in each
 * round, while TakeUpdate gives later answers to one mirror that knows all files already.
 */
#include <benchmark/benchmark.h>

#include "gui/mirror/FakeCore.h"
#include "gui/mirror/Mirror.h"
#include "libs/common/Format.h"
#include "libs/ec/cpp/ECBody.h"

namespace {

constexpr uint32_t FILES = 65'000;

/// A shared file as it is told first.
CECTag NewFile(uint32_t id)
{
	CMD4Hash hash;
	// Two bytes of the id are enough to make each hash unique, as 65,000 is below 65,536. Id 300
	// gives the bytes 44 and 1.
	hash[0] = static_cast<uint8_t>(id);
	hash[1] = static_cast<uint8_t>(id >> 8);
	const wxString name = CFormat("A file with a name of usual length %u.avi") % id;
	CECTag file(EC_TAG_KNOWNFILE, id);
	file.AddTag(CECTag(EC_TAG_KNOWNFILE_ACCEPT_COUNT, 0U));
	file.AddTag(CECTag(EC_TAG_KNOWNFILE_ACCEPT_COUNT_ALL, id % 100));
	file.AddTag(CECTag(EC_TAG_KNOWNFILE_REQ_COUNT, 0U));
	file.AddTag(CECTag(EC_TAG_KNOWNFILE_REQ_COUNT_ALL, id % 1000));
	file.AddTag(CECTag(EC_TAG_KNOWNFILE_XFERRED, 0U));
	// Widened before the shift: from id 4096 on, the result no longer fits into 32 bits.
	file.AddTag(CECTag(EC_TAG_KNOWNFILE_XFERRED_ALL, uint64_t{id} << 20));
	file.AddTag(CECTag(EC_TAG_KNOWNFILE_AICH_MASTERHASH, "ABCDEFGHIJKLMNOPQRSTUVWXYZ234567"));
	file.AddTag(CECTag(EC_TAG_KNOWNFILE_PRIO, id % 3));
	file.AddTag(CECTag(EC_TAG_KNOWNFILE_COMPLETE_SOURCES_LOW, 0U));
	file.AddTag(CECTag(EC_TAG_KNOWNFILE_COMPLETE_SOURCES_HIGH, 0U));
	file.AddTag(CECTag(EC_TAG_KNOWNFILE_COMPLETE_SOURCES, 0U));
	file.AddTag(CECTag(EC_TAG_KNOWNFILE_SOURCE_COUNT, id % 7));
	file.AddTag(CECTag(EC_TAG_KNOWNFILE_ON_QUEUE, 0U));
	file.AddTag(CECTag(EC_TAG_PARTFILE_NAME, name));
	file.AddTag(CECTag(EC_TAG_PARTFILE_HASH, hash));
	file.AddTag(CECTag(EC_TAG_KNOWNFILE_FILENAME, "/home/somebody/Downloads/Incoming"));
	file.AddTag(CECTag(EC_TAG_PARTFILE_SIZE_FULL, uint64_t{734'003'200} + id));
	file.AddTag(CECTag(
	    EC_TAG_PARTFILE_ED2K_LINK, "ed2k://|file|" + name + "|734003200|0123456789ABCDEF0123456789ABCDEF|/"));
	file.AddTag(CECTag(EC_TAG_KNOWNFILE_COMMENT, ""));
	file.AddTag(CECTag(EC_TAG_KNOWNFILE_RATING, 0U));
	return file;
}

// Only four counters beside the id. File 123 gets 23 requests and 6 sources.
CECTag ChangedFile(uint32_t id)
{
	return WithChildren(CECTag(EC_TAG_KNOWNFILE, id),
	    {CECTag(EC_TAG_KNOWNFILE_REQ_COUNT, id % 50), CECTag(EC_TAG_KNOWNFILE_XFERRED, id),
	        CECTag(EC_TAG_KNOWNFILE_XFERRED_ALL, id), CECTag(EC_TAG_KNOWNFILE_SOURCE_COUNT, id % 9)});
}

std::vector<uint8_t> AnswerOf(CECTag (*makeFile)(uint32_t id))
{
	CECPacket answer(EC_OP_SHARED_FILES);
	for (uint32_t id = 1; id <= FILES; ++id) {
		answer.AddTag(makeFile(id));
	}
	return WritePacket(answer, true);
}

/// From the bytes of the answer to the observers.
void Take(FakeCore& core, CMirror& mirror, std::span<const uint8_t> answer)
{
	// The answer names the request it belongs to, so the request has to come first.
	mirror.RequestUpdate();
	core.Answer(EC_OP_GET_UPDATE, ReadPacket(answer, true));
}

void TakeAllFiles(benchmark::State& state)
{
	const std::vector<uint8_t> all = AnswerOf(NewFile);
	for (auto _ : state) {
		// Made anew in each round, so building and destroying both is part of the time.
		FakeCore core;
		CMirror mirror(core);
		Take(core, mirror, all);
	}
}
BENCHMARK(TakeAllFiles)->Unit(benchmark::kMillisecond);

void TakeUpdate(benchmark::State& state, CECTag (*makeFile)(uint32_t id))
{
	FakeCore core;
	CMirror mirror(core);
	// Not timed: the mirror must know the files before an update can refer to them by id.
	Take(core, mirror, AnswerOf(NewFile));
	const std::vector<uint8_t> answer = AnswerOf(makeFile);
	for (auto _ : state) {
		Take(core, mirror, answer);
	}
}
// An id without values, which leaves the cost of parsing and walking through all entries.
BENCHMARK_CAPTURE(TakeUpdate, NothingChanged, [](uint32_t id) {
	return CECTag(EC_TAG_KNOWNFILE, id);
})->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(TakeUpdate, AllChanged, ChangedFile)->Unit(benchmark::kMillisecond);

} // namespace
