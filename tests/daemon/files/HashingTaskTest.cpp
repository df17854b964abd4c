/*
 * Checks the hashes that CHashingTask reports against known values and against simple rules
 * applied to the same bytes in memory, then how it handles failures, changes during the work and a
 * stop. The fixture keeps one file in a temporary folder: a test fills it and calls Run, which
 * makes the file look old and runs the task on the test's own thread. The log is captured all the
 * while, since several tests judge the task by its lines.
 */
#include <fstream>
#include <functional>
#include <optional>
#include <random>

#define CRYPTOPP_ENABLE_NAMESPACE_WEAK 1
#include <cryptopp/md4.h>
#include <cryptopp/sha.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include "TaskResult.h"
#include "daemon/files/AICHStore.h"
#include "daemon/files/HashingTask.h"
#include "data/PartSize.h"
#include "support/CapturedLog.h"
#include "support/TempDir.h"

using Purpose = CHashingTask::Purpose;
using std::chrono_literals::operator""s;

namespace {

// The rules in their plainest form, on a file in memory.

template <typename Hash>
std::string Digest(std::string_view bytes)
{
	std::string digest(Hash::DIGESTSIZE, '\0');
	Hash().CalculateDigest(reinterpret_cast<uint8_t*>(digest.data()),
	    reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size());
	return digest;
}

std::string PlainFileHash(std::string_view file)
{
	using MD4 = CryptoPP::Weak::MD4;
	if (file.size() < PARTSIZE) {
		return Digest<MD4>(file);
	}
	std::string hashes;
	// The comparison includes the end, so a size that is an exact multiple adds the digest of an
	// empty part: 2 * PARTSIZE gives three digests, PARTSIZE + 1 gives two.
	for (std::size_t at = 0; at <= file.size(); at += PARTSIZE) {
		hashes += Digest<MD4>(file.substr(at, PARTSIZE));
	}
	return Digest<MD4>(hashes);
}

std::string PlainAICHRoot(std::string_view file, bool isLeft = true)
{
	// Above one part the tree is split between whole parts, and below that between blocks, so no
	// block reaches across a part's end.
	const std::size_t unit = file.size() > PARTSIZE ? PARTSIZE : ZQBLOCKSIZE;
	if (file.size() <= unit) {
		return Digest<CryptoPP::SHA1>(file);
	}
	const std::size_t units = (file.size() + unit - 1) / unit;
	// With an odd number of units a left node gives the extra one to its left child and a right
	// node to its right child: 3 units split into 2 and 1, or into 1 and 2.
	const std::size_t left = (isLeft ? units + 1 : units) / 2 * unit;
	return Digest<CryptoPP::SHA1>(
	    PlainAICHRoot(file.substr(0, left), true) + PlainAICHRoot(file.substr(left), false));
}

template <typename Bytes>
std::string AsText(const Bytes* bytes, std::size_t size)
{
	return {bytes, bytes + size};
}

/// Does something to a file when its hashing has begun.
class Meddler : public CapturedLog {
public:
	explicit Meddler(std::function<void()> meddle) : m_meddle(std::move(meddle)) {}

	void OnLogLine(const wxString& text, const LogOptions& options) override
	{
		CapturedLog::OnLogLine(text, options);
		// The task's own line is the signal: the change comes after the task has taken up the file
		// and before it reports.
		if (text.Contains("Starting to create")) {
			m_meddle();
		}
	}

private:
	std::function<void()> m_meddle;
	EnabledCategory m_enabled{LogCategory::Hasher};
};

struct HashingTask : testing::Test {
	void Make(const std::string& content) { WriteWholeFile(dir.File("file"), content); }
	void MakeZeros(uint64_t size)
	{
		// Emptied first, so that nothing of an earlier content is left when the file grows again;
		// the added bytes read as zeros.
		Make("");
		std::filesystem::resize_file(dir.File("file"), size);
	}
	/// Each block is zeros with one letter in it, so that the file takes little space.
	std::string MakeBlocks(uint64_t size, std::mt19937& random)
	{
		MakeZeros(size);
		std::string content(size, '\0');
		std::fstream file(dir.File("file"), std::ios::in | std::ios::out | std::ios::binary);
		for (uint64_t block = 0; block < size; block += ZQBLOCKSIZE) {
			// The last block may be short, and the minimum keeps the position inside the file: for
			// ZQBLOCKSIZE + 1 bytes the second block has one byte, and the remainder is 0.
			const uint64_t at = block + random() % std::min(ZQBLOCKSIZE, size - block);
			content[at] = static_cast<char>('A' + random() % 26);
			file.seekp(static_cast<std::streamoff>(at)).put(content[at]);
		}
		return content;
	}

	/// What the task reports, which it does in every case.
	std::optional<HashedFile> Run(Purpose purpose, const std::stop_token& stop = {})
	{
		std::error_code ignored;
		// Ten seconds are more than the age that a new file must reach before it is hashed. The
		// error is ignored because some tests run without a file.
		last_write_time(dir.Path() / "file", std::filesystem::file_time_type::clock::now() - 10s, ignored);
		return RunNow(purpose, stop);
	}

	/// The same for a file that may be new.
	std::optional<HashedFile> RunNow(Purpose purpose, const std::stop_token& stop = {})
	{
		TaskResult<std::optional<HashedFile>> result;
		CHashingTask task(
		    purpose, CPath(wxString::FromUTF8(dir.File(""))), CPath("file"), store, result.Receiver());
		task.Run(stop);
		// The outer optional says whether the task reported at all, and value() throws if it
		// didn't; the inner one is empty when hashing failed.
		return result.Take().value();
	}

	// Must stay before the store, which is constructed from its path.
	TempDir dir;
	CAICHStore store{wxString::FromUTF8(dir.File(""))};
	CapturedLog log;
};

} // namespace

TEST_F(HashingTask, FilesOfZerosHaveTheirKnownHashes)
{
	struct Known {
		uint64_t size;
		const char* file;
		const char* aich;
	};
	for (const auto& [size, file, aich] : std::vector<Known>{
	         {1, "47C61A0FA8738BA77308A8A600F88E4B", "LOUTZHNQZ74T6UVVEHLUEDSD63W2E6CP"},
	         {PARTSIZE, "FC21D9AF828F92A8DF64BEAC3357425D", "5D3N4HQHIUMQ7IU7A5QLPLI6RHSWOR7B"},
	     }) {
		MakeZeros(size);
		const std::optional<HashedFile> hashed = Run(Purpose::SharedFile);
		ASSERT_TRUE(hashed);
		EXPECT_EQ(hashed->fileHash.Encode(), file);
		EXPECT_EQ(hashed->aichRoot->GetString(), aich);
		EXPECT_TRUE(store.Contains(*hashed->aichRoot));
	}
}

TEST_F(HashingTask, AgreesWithThePlainRulesForAnySize)
{
	std::mt19937 random(1);
	// These sizes lie on and next to the borders where the number of blocks or parts changes; the
	// loop below adds three random ones, the same in each run because the seed is fixed.
	std::vector<std::size_t> sizes{ZQBLOCKSIZE, ZQBLOCKSIZE + 1, PARTSIZE - 1, PARTSIZE + 1, 2 * PARTSIZE};
	for (const std::size_t limit :
	    {std::size_t(ZQBLOCKSIZE), std::size_t(PARTSIZE), std::size_t(5 * PARTSIZE)}) {
		sizes.push_back(1 + random() % limit);
	}
	for (const std::size_t size : sizes) {
		const std::string content = MakeBlocks(size, random);
		const std::optional<HashedFile> file = Run(Purpose::SharedFile);
		ASSERT_TRUE(file);
		EXPECT_EQ(file->size, size);
		EXPECT_EQ(AsText(file->fileHash.GetHash(), 16), PlainFileHash(content)) << size;
		EXPECT_EQ(AsText(file->aichRoot->GetRawHash(), 20), PlainAICHRoot(content)) << size;
		// PARTSIZE - 1 has no part hashes, PARTSIZE has 2 and 2 * PARTSIZE has 3, the last of them
		// for an empty part.
		EXPECT_EQ(file->partHashes.size(), size < PARTSIZE ? 0 : size / PARTSIZE + 1);
	}
}

TEST_F(HashingTask, ComputesWhatItsPurposeNeeds)
{
	MakeZeros(PARTSIZE + 1);
	const std::optional<HashedFile> incomplete = Run(Purpose::IncompleteDownload);
	ASSERT_TRUE(incomplete);
	EXPECT_EQ(incomplete->partHashes.size(), 2U);
	EXPECT_FALSE(incomplete->aichRoot);

	const std::optional<HashedFile> missing = Run(Purpose::MissingTree);
	ASSERT_TRUE(missing);
	// For this purpose only the tree is wanted, so the file hash stays empty.
	EXPECT_TRUE(missing->fileHash.IsEmpty());
	EXPECT_TRUE(store.Contains(*missing->aichRoot));
}

TEST_F(HashingTask, AFailureIsLoggedAndReported)
{
	const auto failWith = [this](const char* reason) {
		EXPECT_FALSE(Run(Purpose::SharedFile));
		EXPECT_NE(log.Lines().back().find(reason), std::string::npos) << log.Lines().back();
	};
	failWith("failed to open file");
	// A plain open for reading would block on a pipe without a writer, so this case also shows
	// that the task doesn't hang.
	ASSERT_EQ(mkfifo(dir.File("file").c_str(), 0600), 0);
	failWith("failed to open file");
	std::filesystem::remove(dir.File("file"));
	Make("");
	failWith("0-size file");
	MakeZeros(MAX_FILE_SIZE + 1);
	failWith("larger than supported size");
	std::filesystem::remove(dir.File("file"));
	std::filesystem::create_symlink("/etc/passwd", dir.File("file")); // since it was found
	failWith("file has changed");
}

TEST_F(HashingTask, AFileThatChangesMeanwhileIsSkipped)
{
	const std::function<void()> grow = [this] { MakeZeros(PARTSIZE + 1); };
	// Only the date changes here and the size stays at 100, so a comparison of sizes alone would
	// miss it.
	const std::function<void()> touch = [this] { std::filesystem::last_write_time(dir.File("file"), {}); };
	for (const auto& change : {grow, touch}) {
		MakeZeros(100);
		const Meddler meddler(change);
		EXPECT_FALSE(Run(Purpose::SharedFile));
		EXPECT_TRUE(meddler.Contains("Warning, file has changed while it was hashed, skipping: "));
	}
}

TEST_F(HashingTask, ANewFileIsHashedWhenEveryLaterChangeHasAnotherDate)
{
	Make("new");
	const CPath path(wxString::FromUTF8(dir.File("file")));
	time_t age = 0;
	// Measured when hashing begins. Dates count whole seconds here, so a write within the same
	// second as the last one could leave the date as it was; age stays 0 if the line never comes.
	const Meddler meddler([&] { age = std::time(nullptr) - path.GetModificationTime(); });
	EXPECT_TRUE(RunNow(Purpose::SharedFile));
	EXPECT_GE(age, 2);
}

TEST_F(HashingTask, AStopEndsItWithoutALogLine)
{
	MakeZeros(PARTSIZE);
	std::stop_source stop;
	// Requested before the start, so the task finds the stop already set.
	stop.request_stop();
	EXPECT_FALSE(Run(Purpose::Download, stop.get_token()));
	EXPECT_EQ(log.Lines(), std::vector<std::string>{});
}
