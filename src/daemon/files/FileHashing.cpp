#include "daemon/files/FileHashing.h"

#include <algorithm>
#include <vector>

#define CRYPTOPP_ENABLE_NAMESPACE_WEAK 1
#include <cryptopp/md4.h>

#include "daemon/files/AICHHashTree.h"
#include "daemon/runtime/FileAutoClose.h"
#include "data/PartSize.h"
#include "data/SHA.h"

namespace {

/// Hashes bytes that come in pieces. All pieces but the last are whole blocks.
class Hasher {
public:
	Hasher(CMD4Hash* output, CAICHHashTree* tree) : m_output(output), m_tree(tree) {}

	void Add(std::span<const uint8_t> bytes)
	{
		// Block by block: the second digest finds the bytes in the processor's cache.
		for (; !bytes.empty(); bytes = bytes.subspan(std::min<std::size_t>(ZQBLOCKSIZE, bytes.size()))) {
			const auto block = bytes.first(std::min<std::size_t>(ZQBLOCKSIZE, bytes.size()));
			if (m_output != nullptr) {
				m_md4.Update(block.data(), block.size());
			}
			if (m_tree != nullptr) {
				m_sha.Reset();
				m_sha.Add(block.data(), static_cast<uint32_t>(block.size()));
				m_tree->SetBlockHash(block.size(), m_position, m_sha);
			}
			m_position += block.size();
		}
	}

	void Finish()
	{
		if (m_output != nullptr) {
			m_md4.Final(m_output->GetHash());
		}
		if (m_tree != nullptr) {
			m_tree->ReCalculateHash(m_sha, false);
		}
	}

private:
	CMD4Hash* m_output;
	CAICHHashTree* m_tree;
	CryptoPP::Weak::MD4 m_md4;
	CSHA m_sha;
	uint64_t m_position = 0;
};

} // namespace

void CreateHashFromInput(std::span<const uint8_t> bytes, CMD4Hash* output, CAICHHashTree* tree)
{
	Hasher hasher(output, tree);
	hasher.Add(bytes);
	hasher.Finish();
}

void CreateHashFromFile(
    CFileAutoClose& file, uint64_t offset, uint32_t length, CMD4Hash* output, CAICHHashTree* tree)
{
	std::vector<uint8_t> buffer(std::min<uint64_t>(length, 5 * ZQBLOCKSIZE));
	Hasher hasher(output, tree);
	for (uint32_t done = 0; done < length;) {
		const auto piece = std::span(buffer).first(std::min<std::size_t>(buffer.size(), length - done));
		file.ReadAt(piece.data(), offset + done, piece.size());
		hasher.Add(piece);
		done += static_cast<uint32_t>(piece.size());
	}
	hasher.Finish();
}

CMD4Hash CreateHashFromHashlist(std::span<const CMD4Hash> hashes)
{
	CryptoPP::Weak::MD4 md4;
	for (const CMD4Hash& hash : hashes) {
		md4.Update(hash.GetHash(), MD4HASH_LENGTH);
	}
	CMD4Hash result;
	md4.Final(result.GetHash());
	return result;
}
