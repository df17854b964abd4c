/*
 * Times the tag and buffer code of the data library, and a debug line that is switched off.
 * WriteMillionTags writes one constant list over and over; it is the measured work of one
 * benchmark and the preparation of another, which reads the tags back. A file keeps its position
 * between calls, so the reader has to rewind before each pass.
 */
#include <benchmark/benchmark.h>

#include "data/MemFile.h"
#include "data/ProtocolNumbers.h"
#include "data/TagList.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"

namespace {

constexpr int MILLION = 1'000'000;

const TagList& MixedTags()
{
	static const TagList tags{CTagString(TAG_FILENAME, "A file name of usual length.avi"),
	    CTagInt64(TAG_FILESIZE, 734003200), CTagString(TAG_FILETYPE, "Video"), CTagInt64(TAG_SOURCES, 12),
	    CTagHash(TAG_PART_HASH, CMD4Hash()), CTagCouple(TAG_GAP_START, 0, 734003200),
	    CTagFloat(TAG_AVAILABILITY, 1.5F), CTagBlob(TAG_CORRUPTEDPARTS, CTag::Blob(20)),
	    CTagString(TAG_MEDIA_ARTIST, wxString::FromUTF8("Исполнитель"), EncodingUtf8Bom),
	    CTagInt64(TAG_MEDIA_BITRATE, 192)};
	return tags;
}

void WriteMillionTags(CMemFile& file)
{
	// The list has ten tags, so 100,000 copies of it make the million.
	for (std::size_t written = 0; written < MILLION; written += MixedTags().size()) {
		MixedTags().WriteTo(file);
	}
}

void WriteTags(benchmark::State& state)
{
	for (auto _ : state) {
		// A new file in each pass makes its growth part of the measured time.
		CMemFile file;
		WriteMillionTags(file);
		benchmark::DoNotOptimize(file.GetData());
	}
}

void ReadTags(benchmark::State& state)
{
	CMemFile file;
	WriteMillionTags(file);
	for (auto _ : state) {
		file.Rewind();
		while (!file.Eof()) {
			benchmark::DoNotOptimize(file.ReadTagList(true));
		}
	}
}

void GrowMemFileTo100MB(benchmark::State& state)
{
	const std::array<uint8_t, 1000> block{};
	for (auto _ : state) {
		CMemFile file;
		while (file.GetLength() < 100 * MILLION) {
			// Blocks of 1,000 bytes take 100,000 writes to reach the length.
			file.Write(block.data(), block.size());
		}
	}
}

void MillionLogLinesThatAreOff(benchmark::State& state)
{
	for (auto _ : state) {
		for (int line = 0; line < MILLION; ++line) {
			LOG_DEBUG(LogCategory::Client, CFormat("line %d") % line);
		}
	}
}

} // namespace

BENCHMARK(WriteTags)->Unit(benchmark::kMillisecond);
BENCHMARK(ReadTags)->Unit(benchmark::kMillisecond);
BENCHMARK(GrowMemFileTo100MB)->Unit(benchmark::kMillisecond);
BENCHMARK(MillionLogLinesThatAreOff)->Unit(benchmark::kMillisecond);
