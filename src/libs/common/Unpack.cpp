/*
 * Replaces an archive by what it contains, under the same path. UnpackArchive looks at the kind of
 * the file, unpacks one layer and looks again, until something else than an archive is left. Both
 * unpackers read the old file while an Output collects the new content, and only its Commit swaps
 * them, so a failure before that keeps the file of the last good step. The size limit holds for
 * each Output by itself.
 */
#include "libs/common/Unpack.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <memory>
#include <string_view>

#include <wx/wfstream.h>
#include <wx/zipstrm.h>
#include <zlib.h>

#include "libs/common/Path.h"
#include "libs/platform/File.h"
#include "libs/platform/ReplaceFile.h"

namespace {

constexpr unsigned MAX_STEPS = 4;
constexpr unsigned MAX_ENTRIES = 1000; ///< that are looked at

using Block = std::array<char, 32768>;

/// The new content of a file, which replaces the old one on Commit.
class Output {
public:
	Output(const CPath& target, uint64_t maxSize) : m_file(target.GetNative()), m_maxSize(maxSize)
	{
		m_isGood = !m_file.Open();
	}

	bool Write(const void* data, std::size_t size)
	{
		// Counted before writing, so that the block that would pass the limit is not written.
		// After one refusal m_isGood stays false, and Commit refuses too.
		m_size += size;
		m_isGood = m_isGood && m_size <= m_maxSize && !m_file.Write(data, size);
		return m_isGood;
	}

	[[nodiscard]] bool IsEmpty() const { return m_size == 0; }

	bool Commit() { return m_isGood && !m_file.Commit(); }

private:
	platform::Replacement m_file;
	const uint64_t m_maxSize;
	uint64_t m_size = 0;
	bool m_isGood = false;
};

/// The packed bytes, always with the next two in sight while there are so many.
class Input {
public:
	explicit Input(const CPath& path)
	{
		m_isGood = !m_file.Open(path.GetNative(), platform::File::Mode::Read);
		m_isAtEnd = !m_isGood;
	}

	std::string_view Peek()
	{
		if (m_rest.size() < 2 && !m_isAtEnd) {
			// At most one byte is left here. It moves to the front and the file is read in behind
			// it, so that a two-byte signature split between two reads is seen whole.
			std::ranges::copy(m_rest, m_block.begin());
			const std::size_t kept = m_rest.size();
			std::size_t count = 0;
			m_isGood = !m_file.Read(m_block.data() + kept, m_block.size() - kept, count);
			m_isAtEnd = !m_isGood || count == 0;
			m_rest = {m_block.data(), kept + count};
		}
		return m_rest;
	}

	void Skip(std::size_t count) { m_rest.remove_prefix(count); }
	[[nodiscard]] bool IsGood() const { return m_isGood; }

private:
	platform::File m_file;
	Block m_block{};
	std::string_view m_rest;
	bool m_isGood = false;
	bool m_isAtEnd = false;
};

/// zlib's decompressor for one member after the other.
class Inflater {
public:
	Inflater() { m_isGood = inflateInit2(&m_stream, MAX_WBITS + DETECT_HEADER) == Z_OK; }
	~Inflater() { inflateEnd(&m_stream); }
	Inflater(const Inflater&) = delete;
	Inflater& operator=(const Inflater&) = delete;

	/// False for a member that is damaged or not complete, or when the output refuses.
	bool UnpackMember(Input& input, Output& output)
	{
		// Each member starts with a fresh state in the memory already allocated. If that
		// allocation failed, the loop is skipped and the result is false.
		int result = m_isGood ? inflateReset(&m_stream) : Z_MEM_ERROR;
		while (result == Z_OK) {
			const std::string_view packed = input.Peek();
			Block unpacked;
			m_stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(packed.data()));
			m_stream.avail_in = static_cast<uInt>(packed.size());
			m_stream.next_out = reinterpret_cast<Bytef*>(unpacked.data());
			m_stream.avail_out = static_cast<uInt>(unpacked.size());
			// When the input ends too early, inflate gets no bytes, makes no progress and returns
			// Z_BUF_ERROR, which ends the loop as a failure.
			result = inflate(&m_stream, Z_NO_FLUSH);
			// avail_in is now what zlib left over: of 100 bytes with 30 left, 70 are skipped. The
			// rest may belong to the next member.
			input.Skip(packed.size() - m_stream.avail_in);
			if (!output.Write(unpacked.data(), unpacked.size() - m_stream.avail_out)) {
				return false;
			}
		}
		return result == Z_STREAM_END;
	}

private:
	static constexpr int DETECT_HEADER = 32; ///< gzip or zlib

	z_stream m_stream{};
	bool m_isGood = false;
};

/// False for a damaged entry, or when the output refuses.
bool UnpackEntry(wxZipInputStream& zip, Output& output)
{
	Block block;
	while (zip.Read(block.data(), block.size()).LastRead() != 0) {
		if (!output.Write(block.data(), zip.LastRead())) {
			return false;
		}
	}
	return zip.GetLastError() == wxSTREAM_EOF; // the checksum was right
}

} // namespace

UnpackResult UnpackArchive(const CPath& path, const std::vector<std::string>& members, uint64_t maxSize)
{
	UnpackResult result;
	for (unsigned step = 0; step < MAX_STEPS; ++step) {
		const FileKind kind = GuessFileType(path);
		if (kind != FileKindZip && kind != FileKindGZip) {
			// Only here is the kind known. A text in a zip in a gzip is unpacked in steps 0 and 1
			// and reported in step 2. After a failure, or after MAX_STEPS layers, the kind keeps
			// its initial value.
			result.kind = kind;
			return result;
		}
		if (kind == FileKindZip ? !UnpackZipFile(path, members, maxSize) : !UnpackGZipFile(path, maxSize)) {
			return result;
		}
		result.isUnpacked = true;
	}
	return result;
}

bool UnpackGZipFile(const CPath& path, uint64_t maxSize)
{
	Input input(path);
	Output output(path, maxSize);
	Inflater inflater;
	// A gzip file may consist of several members, whose contents are joined. Other bytes behind a
	// member end the loop and are ignored.
	do {
		if (!inflater.UnpackMember(input, output)) {
			return false;
		}
	} while (input.Peek().starts_with("\x1F\x8B"));
	// A read error looks like the end of the input to the loop, so it has to be asked for here.
	return input.IsGood() && output.Commit();
}

bool UnpackZipFile(const CPath& path, const std::vector<std::string>& members, uint64_t maxSize)
{
	wxFFileInputStream file(path.GetRaw());
	if (!file.IsOk()) {
		return false;
	}
	wxZipInputStream zip(file);
	std::vector<std::string> wanted = members; // each once: an empty one may take as long as the whole archive
	for (unsigned i = 0; i < MAX_ENTRIES; ++i) {
		const std::unique_ptr<wxZipEntry> entry(zip.GetNextEntry());
		if (!entry) {
			return false;
		}
		const std::string name = entry->GetInternalName().utf8_string();
		// The order in the archive decides, not that of the wanted names. Directories are passed
		// over first and don't use up a name.
		if (entry->IsDir() || std::erase(wanted, name) == 0) {
			continue;
		}
		Output output(path, maxSize);
		if (!UnpackEntry(zip, output)) {
			return false;
		}
		// An empty entry is dropped without Commit, and the search goes on for another wanted one.
		if (!output.IsEmpty()) {
			return output.Commit();
		}
	}
	return false;
}
