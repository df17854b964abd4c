#include "libs/ec/cpp/RLE.h"

#include <algorithm>

#include "libs/common/Format.h"
#include "libs/common/Log.h"

namespace {

constexpr std::ptrdiff_t MAX_RUN = 255;

/// Bytes that the shorter buffer lacks count as zero.
void Combine(std::vector<uint8_t>& data, std::span<const uint8_t> other)
{
	std::ranges::transform(data, other, data.begin(), std::bit_xor<uint8_t>());
}

std::vector<uint8_t> CodeRuns(std::span<const uint8_t> data)
{
	std::vector<uint8_t> coded;
	for (auto start = data.begin(); start != data.end();) {
		const auto limit = start + std::min(data.end() - start, MAX_RUN);
		const auto end = std::ranges::find_if(start, limit, [start](uint8_t byte) { return byte != *start; });
		coded.push_back(*start);
		if (end - start > 1) {
			coded.push_back(*start);
			coded.push_back(static_cast<uint8_t>(end - start));
		}
		start = end;
	}
	return coded;
}

struct Run {
	uint8_t byte = 0;
	std::size_t length = 0;
};

/// Takes the next run away from the front.
Run TakeRun(std::span<const uint8_t>& coded)
{
	const bool isCounted = coded.size() > 2 && coded[0] == coded[1];
	const Run run{.byte = coded[0], .length = isCounted ? coded[2] : std::size_t{1}};
	coded = coded.subspan(isCounted ? 3 : 1);
	return run;
}

std::vector<uint8_t> ExpandRuns(std::span<const uint8_t> coded)
{
	std::vector<uint8_t> data;
	while (!coded.empty()) {
		const Run run = TakeRun(coded);
		data.insert(data.end(), run.length, run.byte);
	}
	return data;
}

} // namespace

RLE_Data::Coded RLE_Data::Encode(std::span<const uint8_t> data)
{
	std::vector<uint8_t> difference(data.begin(), data.end());
	Combine(difference, m_buffer);
	const bool changed = data.size() != m_buffer.size() ||
	                     std::ranges::any_of(difference, [](uint8_t byte) { return byte != 0; });
	m_buffer.assign(data.begin(), data.end());
	return {CodeRuns(difference), changed};
}

RLE_Data::Coded RLE_Data::Encode(const std::vector<uint64_t>& values)
{
	std::vector<uint8_t> planes(values.size() * 8);
	for (std::size_t i = 0; i < planes.size(); ++i) {
		planes[i] = static_cast<uint8_t>(values[i % values.size()] >> 8 * (i / values.size()));
	}
	return Encode(planes);
}

RLE_Data::Coded RLE_Data::Encode(const std::vector<uint16_t>& counts)
{
	std::vector<uint8_t> bytes(counts.size());
	std::ranges::transform(counts, bytes.begin(),
	    [](uint16_t count) { return static_cast<uint8_t>(std::min<uint16_t>(count, 255)); });
	return Encode(bytes);
}

std::size_t RLE_Data::GetDecodedLength(std::span<const uint8_t> coded)
{
	std::size_t length = 0;
	while (!coded.empty()) {
		length += TakeRun(coded).length;
	}
	return length;
}

std::span<const uint8_t> RLE_Data::Decode(std::span<const uint8_t> coded)
{
	std::vector<uint8_t> data = ExpandRuns(coded);
	Combine(data, m_buffer);
	m_buffer = std::move(data);
	return m_buffer;
}

std::vector<uint64_t> RLE_Data::DecodeValues(std::span<const uint8_t> coded)
{
	const std::span<const uint8_t> planes = Decode(coded);
	if (planes.size() % 8 != 0) {
		LOG_DEBUG(
		    LogCategory::ExternalConnect, CFormat("%u bytes are no list of 64-bit numbers") % planes.size());
	}
	std::vector<uint64_t> values(planes.size() / 8);
	for (std::size_t i = 0; i < values.size() * 8; ++i) {
		values[i % values.size()] |= static_cast<uint64_t>(planes[i]) << 8 * (i / values.size());
	}
	return values;
}
