/*
 * Times remote control packets that carry 100,000 file tags. Files() builds the packet from
 * FileTag(), WritePacket turns it into bytes and ReadPacket parses them. One benchmark takes the
 * three steps together; others take one step alone and prepare its input before the loop. The last
 * two measure compression of a written body and the comparison with values remembered from an
 * earlier pass.
 */
#include <benchmark/benchmark.h>

#include "libs/ec/cpp/ECBody.h"
#include "libs/ec/cpp/ECValueMap.h"

namespace {

CECTag FileTag(uint32_t id)
{
	CECTag file(EC_TAG_KNOWNFILE, id);
	file.AddTag(CECTag(EC_TAG_PARTFILE_NAME, "A file with a name of usual length.avi"));
	file.AddTag(CECTag(EC_TAG_PARTFILE_SIZE_FULL, uint64_t{734003200} + id));
	file.AddTag(CECTag(EC_TAG_PARTFILE_HASH, CMD4Hash()));
	file.AddTag(CECTag(EC_TAG_KNOWNFILE_REQ_COUNT, id % 1000));
	// The widening has to come before the shift: from id 4096 on, the result no longer fits into
	// 32 bits.
	file.AddTag(CECTag(EC_TAG_KNOWNFILE_XFERRED_ALL, uint64_t{id} << 20));
	file.AddTag(CECTag(EC_TAG_KNOWNFILE_PRIO, id % 5));
	return file;
}

/// 100,000 files, in two groups because a tag has at most 65,534 children.
CECPacket Files()
{
	CECPacket packet(EC_OP_SHARED_FILES);
	for (uint32_t group = 0; group < 2; ++group) {
		CECTag files = CECEmptyTag(EC_TAG_KNOWNFILE);
		for (uint32_t i = 0; i < 50000; ++i) {
			// The ids run on across the groups: 0 to 49,999 in the first, 50,000 to 99,999 in the
			// second.
			files.AddTag(FileTag(group * 50000 + i));
		}
		// Moved, because a copy would duplicate 50,000 tags with their children.
		packet.AddTag(std::move(files));
	}
	return packet;
}

void BuildWriteRead(benchmark::State& state)
{
	// Writer and reader must get the same flag, since the body is parsed in the form in which it
	// was written.
	const bool utf8Numbers = state.range(0) != 0;
	std::size_t length = 0;
	for (auto _ : state) {
		const std::vector<uint8_t> body = WritePacket(Files(), utf8Numbers);
		benchmark::DoNotOptimize(ReadPacket(body, utf8Numbers));
		length = body.size();
	}
	state.counters["bytes"] = static_cast<double>(length);
}
BENCHMARK(BuildWriteRead)->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);

void Build(benchmark::State& state)
{
	for (auto _ : state) {
		benchmark::DoNotOptimize(Files());
	}
}
BENCHMARK(Build)->Unit(benchmark::kMillisecond);

void Write(benchmark::State& state)
{
	const CECPacket packet = Files();
	for (auto _ : state) {
		benchmark::DoNotOptimize(WritePacket(packet, false));
	}
}
BENCHMARK(Write)->Unit(benchmark::kMillisecond);

void Read(benchmark::State& state)
{
	const std::vector<uint8_t> body = WritePacket(Files(), false);
	for (auto _ : state) {
		benchmark::DoNotOptimize(ReadPacket(body, false));
	}
}
BENCHMARK(Read)->Unit(benchmark::kMillisecond);

void CompressAndInflate(benchmark::State& state)
{
	const std::vector<uint8_t> body = WritePacket(Files(), false);
	for (auto _ : state) {
		benchmark::DoNotOptimize(InflateBody(DeflateBody(body), MAX_INFLATED_BODY));
	}
}
BENCHMARK(CompressAndInflate)->Unit(benchmark::kMillisecond);

/// What a poll costs when nothing has changed.
void CompareWithValueMap(benchmark::State& state)
{
	const wxString name = "A file with a name of usual length.avi";
	// The maps outlive the passes. The first pass meets empty maps, and later ones offer the same
	// values again.
	std::vector<CECValueMap> maps(1000);
	for (auto _ : state) {
		for (uint32_t i = 0; i < maps.size(); ++i) {
			CECTag file(EC_TAG_KNOWNFILE, i);
			file.AddTagIfChanged(EC_TAG_PARTFILE_NAME, name, &maps[i]);
			file.AddTagIfChanged(EC_TAG_PARTFILE_SIZE_FULL, uint64_t{734003200}, &maps[i]);
			file.AddTagIfChanged(EC_TAG_PARTFILE_HASH, CMD4Hash(), &maps[i]);
			benchmark::DoNotOptimize(file);
		}
	}
}
BENCHMARK(CompareWithValueMap)->Unit(benchmark::kMicrosecond);

} // namespace
