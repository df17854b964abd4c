/*
 * Turns a packet into the bytes of a frame's body and back, and packs or unpacks such a body with
 * zlib. Writing goes over the tags twice: first to store the length of each tag with children,
 * then to write, taking the stored lengths in the same order. Reading is one recursive pass that
 * consumes the body from its front and checks stated lengths against what the children took.
 * Lengths count numbers in full width, even where the body holds the short form.
 */
#include "libs/ec/cpp/ECBody.h"

#include <algorithm>
#include <array>
#include <memory>

#include <zlib.h>

#include "libs/common/ByteOrder.h"
#include "libs/common/Exceptions.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/ec/cpp/ECNumber.h"

namespace {

/// Tags inside tags: reading and destroying them is recursive.
constexpr unsigned MAX_DEPTH = 64;

/// Several times as many as the longest lists have. An empty one takes three bytes of a body, which pack
/// well, and fifty of memory.
constexpr std::size_t MAX_TAGS = 4'000'000;

void ShowZError(int code, const char* message)
{
	// Sorted by code from -6 to 2, so the distance from Z_VERSION_ERROR is the index: Z_DATA_ERROR
	// is -3 and finds entry 3. For a code outside this range at() throws.
	static constexpr std::array NAMES = {"Z_VERSION_ERROR", "Z_BUF_ERROR", "Z_MEM_ERROR", "Z_DATA_ERROR",
	    "Z_STREAM_ERROR", "Z_ERRNO", "Z_OK", "Z_STREAM_END", "Z_NEED_DICT"};
	LOG_DEBUG(LogCategory::ExternalConnect,
	    CFormat("ZLib operation returned %s") % NAMES.at(static_cast<std::size_t>(code - Z_VERSION_ERROR)));
	if (message != nullptr) {
		LOG_DEBUG(LogCategory::ExternalConnect, CFormat("ZLib error message: %s") % message);
	}
}

class BodyWriter {
public:
	explicit BodyWriter(bool utf8Numbers) : m_utf8Numbers(utf8Numbers) {}

	/// The lengths come before what they count: all of them are found in one pass.
	void Measure(const CECTag& root) { m_bytes.reserve(MeasureTag(root, 0) + CECTag::GetHeaderLen(true)); }

	void WriteNumber(uint32_t value, unsigned width)
	{
		std::array<uint8_t, MAX_UTF8_NUMBER> bytes{};
		std::size_t length = width;
		if (m_utf8Numbers) {
			length = EncodeUTF8Number(bytes, value);
		} else {
			StoreBigEndian(std::span(bytes).first(width), value);
		}
		WriteBuffer({bytes.data(), length});
	}

	void WriteBuffer(std::span<const uint8_t> bytes)
	{
		m_bytes.insert(m_bytes.end(), bytes.begin(), bytes.end());
	}

	// Name and flag, type and length come first, then the children with their count, and the tag's
	// own data last. A tag named 5 that has children starts with 5 * 2 + 1 = 11.
	void WriteTag(const CECTag& tag)
	{
		const uint8_t type = tag.GetType();
		wxASSERT(type != EC_TAGTYPE_UNKNOWN);
		const bool hasChildren = !tag.GetChildren().empty();
		WriteNumber(tag.GetTagName() * 2U + (hasChildren ? 1U : 0U), 2);
		WriteNumber(type, 1);
		if (hasChildren) {
			WriteNumber(m_lengths[m_nextLength++], 4);
			WriteChildren(tag);
		} else {
			WriteNumber(tag.GetTagDataLen(), 4);
		}
		WriteBuffer(tag.GetRawValue());
	}

	void WriteChildren(const CECTag& tag)
	{
		WriteNumber(static_cast<uint32_t>(tag.GetChildren().size()), 2);
		for (const CECTag& child : tag.GetChildren()) {
			WriteTag(child);
		}
	}

	/// The root's own length, which a packet doesn't write.
	void SkipLength() { ++m_nextLength; }

	[[nodiscard]] std::vector<uint8_t> Take() { return std::move(m_bytes); }

private:
	// Adds up the tag's own data and, for each child, its length and its header. The header of the
	// tag itself is left to the caller to add.
	std::size_t MeasureTag(const CECTag& tag, unsigned depth)
	{
		std::size_t length = tag.GetTagDataLen();
		if (!tag.GetChildren().empty()) {
			// The place is taken before the recursion, so that a parent stands before its
			// children, as WriteTag needs it. It is kept as an index because push_back further
			// down can move the entries.
			const std::size_t index = m_lengths.size();
			m_lengths.push_back(0);
			for (const CECTag& child : tag.GetChildren()) {
				length += MeasureTag(child, depth + 1) + CECTag::GetHeaderLen(!child.GetChildren().empty());
			}
			// A sum that the cast cuts is never written: the check of the length below throws
			// first.
			m_lengths[index] = static_cast<uint32_t>(length);
		}
		if (tag.GetChildren().size() > CECTag::MAX_CHILDREN) {
			throw CInvalidParamsEx(CFormat("a tag with %u children") % tag.GetChildren().size());
		}
		if (depth > MAX_DEPTH) {
			throw CInvalidParamsEx("tags are nested too deep");
		}
		if (length > MAX_INFLATED_BODY) {
			throw CInvalidParamsEx(CFormat("%u bytes") % length);
		}
		return length;
	}

	std::vector<uint8_t> m_bytes;
	std::vector<uint32_t> m_lengths; // of the tags with children, in the order in which they are written
	std::size_t m_nextLength = 0;
	bool m_utf8Numbers;
};

class BodyReader {
public:
	BodyReader(std::span<const uint8_t> body, bool utf8Numbers) : m_left(body), m_utf8Numbers(utf8Numbers) {}

	/// A number too large for its width is cut to it.
	uint32_t ReadNumber(unsigned width)
	{
		if (m_utf8Numbers) {
			uint32_t value = 0;
			const std::size_t length = DecodeUTF8Number(value, m_left);
			if (length == 0) {
				throw CInvalidPacket("no valid number");
			}
			m_left = m_left.subspan(length);
			// Width 4 stands apart because a shift by 32 bits is undefined. For width 2 the mask
			// is 0xFFFF: 0x10005 becomes 5.
			return width == 4 ? value : value & ((1U << 8 * width) - 1);
		}
		return static_cast<uint32_t>(LoadBigEndian(ReadBuffer(width)));
	}

	std::span<const uint8_t> ReadBuffer(std::size_t length)
	{
		if (length > m_left.size()) {
			throw CInvalidPacket(
			    CFormat("ReadBufferFromSocket: not enough data (%d < %d)") % m_left.size() % length);
		}
		const std::span<const uint8_t> bytes = m_left.first(length);
		m_left = m_left.subspan(length);
		return bytes;
	}

	/// @param length what the children take with numbers in full width is added here
	std::vector<CECTag> ReadChildren(unsigned depth, std::size_t& length)
	{
		if (depth > MAX_DEPTH) {
			throw CInvalidPacket("tags are nested too deep");
		}
		const uint32_t count = ReadNumber(2);
		std::vector<CECTag> children;
		children.reserve(std::min(count, 8U)); // the count may be a lie
		for (uint32_t i = 0; i < count; ++i) {
			children.push_back(ReadTag(depth, length));
		}
		return children;
	}

private:
	CECTag ReadTag(unsigned depth, std::size_t& length)
	{
		// Counted over the whole packet, since one reader serves all levels of the recursion.
		if (++m_tags > MAX_TAGS) {
			throw CInvalidPacket("too many tags");
		}
		const uint32_t name = ReadNumber(2);
		const auto type = static_cast<uint8_t>(ReadNumber(1));
		const std::size_t total = ReadNumber(4);
		const bool hasChildren = (name & 1) != 0;

		std::size_t childrenLength = 0;
		std::vector<CECTag> children;
		if (hasChildren) {
			children = ReadChildren(depth + 1, childrenLength);
		}
		// Without this check the subtraction below would wrap around to a huge length.
		if (total < childrenLength) {
			throw CInvalidPacket("a tag is shorter than its children");
		}
		// What the children leave of the total is the tag's own data. With a total of 11 and one
		// child of 1 byte behind a header of 2 + 1 + 4, that is 11 - 8 = 3 bytes.
		length += total + CECTag::GetHeaderLen(!children.empty());
		return CECTag::Received(
		    static_cast<uint16_t>(name >> 1), type, ReadBuffer(total - childrenLength), std::move(children));
	}

	std::span<const uint8_t> m_left;
	bool m_utf8Numbers;
	std::size_t m_tags = 0;
};

} // namespace

std::vector<uint8_t> WritePacket(const CECPacket& packet, bool utf8Numbers)
{
	BodyWriter writer(utf8Numbers);
	writer.Measure(packet);
	writer.SkipLength();
	writer.WriteNumber(packet.GetOpCode(), 1);
	writer.WriteChildren(packet);
	return writer.Take();
}

// The children start at depth 1, as they do in MeasureTag, so a nesting that can be written can
// also be read. The sum of the lengths goes unused, as a packet states none.
CECPacket ReadPacket(std::span<const uint8_t> body, bool utf8Numbers)
{
	BodyReader reader(body, utf8Numbers);
	const auto opcode = static_cast<uint8_t>(reader.ReadNumber(1));
	std::size_t length = 0;
	return {opcode, reader.ReadChildren(1, length)};
}

std::vector<uint8_t> WriteTag(const CECTag& tag)
{
	BodyWriter writer(false);
	writer.Measure(tag);
	writer.WriteTag(tag);
	return writer.Take();
}

std::vector<uint8_t> DeflateBody(std::span<const uint8_t> body)
{
	uLongf length = compressBound(body.size());
	std::vector<uint8_t> data(length);
	// updates go out every few seconds, and mostly are so regular that more effort gains nothing
	const int result = compress2(data.data(), &length, body.data(), body.size(), Z_BEST_SPEED);
	if (result != Z_OK) {
		LOG_DEBUG(LogCategory::ExternalConnect, "WritePacket: ZLib error");
		ShowZError(result, nullptr);
		return {};
	}
	data.resize(length);
	return data;
}

std::vector<uint8_t> InflateBody(std::span<const uint8_t> data, std::size_t limit)
{
	z_stream stream{};
	int result = inflateInit(&stream);
	// Frees zlib's state on every way out, exceptions included.
	const std::unique_ptr<z_stream, decltype(&inflateEnd)> end(&stream, &inflateEnd);
	stream.next_in = const_cast<Bytef*>(data.data());
	stream.avail_in = static_cast<uInt>(data.size());

	std::vector<uint8_t> body;
	// Input that ends early doesn't loop forever: a call without any progress returns Z_BUF_ERROR,
	// which leads to the exception below.
	while (result == Z_OK && body.size() <= limit) {
		const std::size_t done = body.size();
		// Room starts at four times the input and doubles when full: 400, 800, 1600 for 100 bytes.
		// The cap of limit + 1 reveals an excess without unfolding the rest, and lets a body of
		// exactly limit bytes still reach its Z_STREAM_END.
		body.resize(std::min(limit + 1, std::max(2 * done, 4 * data.size())));
		stream.next_out = body.data() + done;
		stream.avail_out = static_cast<uInt>(body.size() - done);
		result = inflate(&stream, Z_NO_FLUSH);
		body.resize(body.size() - stream.avail_out);
	}
	if (body.size() > limit) {
		throw CInvalidPacket(CFormat("the data unfolds to more than %u bytes") % limit);
	}
	if (result != Z_STREAM_END) {
		ShowZError(result, stream.msg);
		throw CInvalidPacket("ReadPacket: zlib error");
	}
	return body;
}
