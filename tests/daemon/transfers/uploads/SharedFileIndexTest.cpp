/*
 * Checks that an index of shared files stays right by ID, hash and directory while files move, go
 * and get new IDs. The test changes a file first and then puts it in again, which is how the index
 * learns of it; two helpers turn its orders into text.
 */
#include "daemon/transfers/uploads/SharedFileIndex.h"

#include <deque>
#include <string>

#include <gtest/gtest.h>

#include "daemon/files/KnownFiles.h"

namespace {

std::string Ids(CSharedFileIndex& index)
{
	std::string text;
	for (const auto& [id, file] : index.GetByIds()) {
		EXPECT_EQ(id, file->GetECID());
		text += file->GetFileName().GetNative() + " ";
	}
	return text;
}

std::string NamesIn(const CSharedFileIndex& index, const char* path)
{
	std::string text;
	for (const CKnownFile* file : index.GetFilesIn(path, 10)) {
		text += file->GetFileName().GetNative() + " ";
	}
	return text;
}

} // namespace

TEST(SharedFileIndex, FollowsFilesThatMoveAndGo)
{
	const Configuration config;
	CSharedFileIndex index;
	// A deque leaves its elements in place as it grows, and the index hands out pointers to them.
	std::deque<CKnownFile> files;
	const auto make = [&](const char* name, uint8_t hash) -> CKnownFile& {
		CKnownFile& file = files.emplace_back(SmallFile(name, hash));
		file.SetFilePath(CPath("/here"));
		return file;
	};
	CKnownFile& first = make("first", 3);
	CKnownFile& second = make("second", 2);
	CKnownFile& third = make("third", 1);
	// This order is neither that of the IDs nor that of the hashes, so both must come from the
	// index.
	for (CKnownFile* file : {&third, &first, &second}) {
		index.Put(*file);
	}
	EXPECT_EQ(Ids(index), "first second third ");
	EXPECT_EQ(NamesIn(index, "/here"), "third second first ");
	EXPECT_EQ(index.GetFilesAfter(HashOf(1), 1), std::vector{&second});

	index.Remove(HashOf(2));
	third.SetFilePath(CPath("/there"));
	first.RenewECID();
	index.Put(first);
	index.BeginLook();
	index.Put(third);
	EXPECT_EQ(Ids(index), "third first ");
	EXPECT_EQ(NamesIn(index, "/here"), "first ");
	EXPECT_EQ(NamesIn(index, "/there"), "third ");
	EXPECT_TRUE(index.IsFromThisLook(third));
	EXPECT_FALSE(index.IsFromThisLook(first));

	// It has the hash of "third" and so takes its place, also in the total size.
	CKnownFile& twin = make("twin", 1);
	index.Put(twin);
	EXPECT_EQ(Ids(index), "first twin ");
	EXPECT_EQ(index.GetTotalSize(), first.GetFileSize() + twin.GetFileSize());
	EXPECT_FALSE(index.IsFromThisLook(third));
}
