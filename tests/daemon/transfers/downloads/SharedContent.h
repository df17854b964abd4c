/*
 * Makes the content of a file of a given size together with all that belongs to it: part hashes,
 * file hash, link and AICH tree. The constructor derives the hashes from the bytes, and the other
 * methods compute their results from these members on each call.
 */
#pragma once

#include <algorithm>
#include <span>
#include <string>
#include <vector>

#include <gtest/gtest.h>

#include "daemon/files/AICHHashTree.h"
#include "daemon/files/FileHashing.h"
#include "data/PartSize.h"
#include "data/SHA.h"
#include "libs/common/Bytes.h"
#include "libs/common/Format.h"

/// A file that somebody shares.
struct SharedContent {
	/// Each part looks different.
	explicit SharedContent(std::size_t size) : bytes(size, '\0')
	{
		for (std::size_t i = 0; i < size; ++i) {
			bytes[i] = static_cast<char>(i * 7 + i / 1000);
		}
		const std::span<const uint8_t> all = AsBytes(bytes);
		for (std::size_t start = 0; start < size; start += PARTSIZE) {
			CreateHashFromInput(all.subspan(start, std::min<std::size_t>(PARTSIZE, size - start)),
			    &parts.emplace_back(), nullptr);
		}
		// A size of exactly PARTSIZE gives two hashes, and the file hash is made from both. Size 0
		// skips the loop and gets its only hash here, so parts[0] below exists.
		if (size % PARTSIZE == 0) {
			parts.push_back(CreateHashFromHashlist({})); // an empty last part
		}
		hash = size < PARTSIZE ? parts[0] : CreateHashFromHashlist(parts);
	}

	[[nodiscard]] wxString Link() const
	{
		wxString hashes;
		for (const CMD4Hash& part : parts) {
			hashes += (hashes.empty() ? "p=" : ":") + part.Encode();
		}
		return CFormat("ed2k://|file|Some file.bin|%u|%s|%s") % bytes.size() % hash.Encode() %
		       (parts.size() > 1 ? hashes + "|/" : wxString("/"));
	}

	/// By which corrupt blocks can be told apart.
	[[nodiscard]] CAICHHashTree Tree() const
	{
		CAICHHashTree tree(bytes.size());
		for (std::size_t start = 0; start < bytes.size(); start += PARTSIZE) {
			const std::size_t size = std::min<std::size_t>(PARTSIZE, bytes.size() - start);
			// Only the hashes of the parts are entered here; the root is calculated from them
			// afterwards.
			CreateHashFromInput(AsBytes(bytes).subspan(start, size), nullptr, tree.FindHash(start, size));
		}
		CSHA sha;
		EXPECT_TRUE(tree.ReCalculateHash(sha, true));
		return tree;
	}
	[[nodiscard]] CAICHHash TreeHash() const { return Tree().GetHash(); }

	std::string bytes;
	std::vector<CMD4Hash> parts;
	CMD4Hash hash;
};
