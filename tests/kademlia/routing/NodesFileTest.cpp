/*
 * Writes "nodes.dat" and reads it back, after normal runs as well as after damage, on a full disk
 * and in older forms. ReadThenWrite plays one run of the program: a single CNodesFile reads at the
 * start and writes at the end. Read then counts what a fresh table gets from the file. Several
 * tests chain such runs, since what may be written depends on what the file held before.
 */
#include "kademlia/routing/NodesFile.h"

#include <set>

#include <gtest/gtest.h>

#include "data/MemFile.h"
#include "kademlia/kademlia/TestNetwork.h"
#include "kademlia/routing/RoutingTable.h"
#include "support/FullDisk.h"
#include "support/Mutate.h"

using namespace Kademlia;

namespace {

constexpr uint32_t NOW = 1'700'000'000;

ContactPtr Contact(uint32_t number)
{
	CUInt128 id(number);
	// The number also goes into the first byte of the id, which spreads the contacts over the
	// regions of the table. With ids that differ only at their end they would crowd together.
	id.Set32BitChunk(0, number << 24);
	auto contact = std::make_shared<CContact>(CContact::Identity{id, DestOf(number), {}}, NOW);
	contact->SetIPVerified(number % 2 == 0);
	return contact;
}

class KadNodesFile : public testing::Test {
protected:
	// The order of these members matters: "ours" refers to a node in "network", and "path" is made
	// from "dir".
	TestNetwork network;
	Network& ours = network.Add().network;
	TempDir dir;
	const std::string path = dir.File("nodes.dat");

	/// The number of contacts that a node has with this file.
	std::size_t Read()
	{
		CRoutingTable table(ours, CUInt128(), NOW);
		CNodesFile(CPath(wxString::FromUTF8(path))).ReadFile(table, NOW);
		return table.GetNumContacts();
	}
	/// Starts with the file, knows so many contacts at the end, and writes them.
	void ReadThenWrite(uint32_t contacts)
	{
		CRoutingTable table(ours, CUInt128(), NOW);
		CNodesFile file(CPath(wxString::FromUTF8(path)));
		// What is read goes into a table of its own, so that the parameter alone decides who is
		// known at the end.
		CRoutingTable atStart(ours, CUInt128(), NOW);
		file.ReadFile(atStart, NOW);
		for (uint32_t i = 1; i <= contacts; ++i) {
			table.AddContact(Contact(i), false, NOW);
		}
		file.WriteFile(table, nullptr);
	}
};

TEST_F(KadNodesFile, ContactsSurviveARestart)
{
	ReadThenWrite(30);
	CRoutingTable table(ours, CUInt128(), NOW);
	CNodesFile(CPath(wxString::FromUTF8(path))).ReadFile(table, NOW);
	EXPECT_EQ(table.GetNumContacts(), 30);
	EXPECT_TRUE(table.GetContact(DestOf(4))->IsIPVerified());
	EXPECT_FALSE(table.GetContact(DestOf(5))->IsIPVerified());
}

TEST_F(KadNodesFile, DoesntTellWhoPassesItOn)
{
	std::set<std::string> files;
	for (const uint32_t own : {1000, 2000}) {
		ours.own.datagramDest = DestOf(own);
		CRoutingTable table(ours, CUInt128(), NOW);
		const ContactPtr contact = Contact(1);
		// The key and the destination it is bound to differ between the two owners. If either were
		// written, the files would differ and the set would hold two.
		contact->SetUDPKey(CKadUDPKey(own + 7, ours.own.datagramDest.hashCode()));
		table.AddContact(contact, false, NOW);
		CNodesFile(CPath(wxString::FromUTF8(path))).WriteFile(table, nullptr);
		files.insert(ReadWholeFile(path));
	}
	EXPECT_EQ(files.size(), 1U);
}

TEST_F(KadNodesFile, AFewContactsNeverReplaceMany)
{
	ReadThenWrite(30);
	ReadThenWrite(0);
	EXPECT_EQ(Read(), 30);
	// 24 of 30 contacts are 80 percent and still too few to replace the file. 25 of 30, about 83
	// percent, are enough.
	ReadThenWrite(24);
	EXPECT_EQ(Read(), 30);
	ReadThenWrite(25);
	EXPECT_EQ(Read(), 25);
}

TEST_F(KadNodesFile, WhoBeganWithAListRemembersTheFewWhomHeHasFound)
{
	CMemFile list;
	// The third word marks a list for bootstrapping, and the fourth is the number of its contacts.
	for (const uint32_t word : {0U, 3U, 1U, 30U}) {
		list.WriteUInt32(word);
	}
	// Begins at 3 because ReadThenWrite(2) adds the contacts 1 and 2. Nobody is counted twice, and
	// 30 and 2 make 32.
	for (uint32_t i = 3; i < 33; ++i) {
		Contact(i)->Write(list, CContact::Form::Kad2);
	}
	WriteWholeFile(path, std::string(TextOf(list.GetData())));
	ReadThenWrite(0);
	EXPECT_EQ(Read(), 0) << "nobody puts the list into his table";
	ReadThenWrite(2);
	EXPECT_EQ(Read(), 32) << "with those of the list, who may be there tomorrow";
	// Further runs must neither lose those of the list nor write them twice.
	for (uint32_t i = 0; i < 3; ++i) {
		ReadThenWrite(2);
	}
	EXPECT_EQ(Read(), 32);
}

TEST_F(KadNodesFile, TheFirstNodeOfAllCanNameItselfToOthers)
{
	const CRoutingTable empty(ours, CUInt128(), NOW);
	CNodesFile file(CPath(wxString::FromUTF8(path)));
	file.WriteFile(empty, nullptr);
	EXPECT_EQ(Read(), 0);
	// The second argument is written along with the table, so even an empty table gives a file
	// with one contact.
	file.WriteFile(empty, Contact(7).get());
	EXPECT_EQ(Read(), 1);
}

TEST_F(KadNodesFile, ADamagedRecordCostsOnlyItself)
{
	ReadThenWrite(30);
	std::string content = ReadWholeFile(path);
	constexpr std::size_t HEADER = 12;
	const std::size_t record = CContact::GetSize(CContact::Form::NodesFile);
	content[HEADER + 3 * record] = 9;            // a version that nobody has
	// This is the sixth record. Its version and id take 17 bytes, and in an I2P destination the
	// type of the certificate follows 384 bytes of keys.
	content[HEADER + 5 * record + 17 + 384] = 1; // a destination of another kind
	WriteWholeFile(path, content);
	EXPECT_EQ(Read(), 28);
	WriteWholeFile(path, content.substr(0, HEADER + 10 * record + 100));
	// Ten records are whole, two of them are the damaged ones from above, and the eleventh is cut
	// off.
	EXPECT_EQ(Read(), 8);
	// 20 contacts are more than the 8 that could be read, so the file is replaced, but its damaged
	// content is kept beside it.
	ReadThenWrite(20);
	EXPECT_EQ(Read(), 20);
	EXPECT_EQ(ReadWholeFile(path + ".damaged"), content.substr(0, HEADER + 10 * record + 100));
}

TEST_F(KadNodesFile, AFullDiskLeavesTheOldFile)
{
	ReadThenWrite(30);
	{
		const FullDisk disk(1000);
		// With enough room, 60 contacts would replace the 30. The block ends before Read, so the
		// disk is only full while writing.
		ReadThenWrite(60);
	}
	EXPECT_EQ(Read(), 30);
}

TEST_F(KadNodesFile, OlderFormsAreRead)
{
	// A first word other than 0 is already the number of contacts. After a 0 comes the version,
	// and version 3 has one more word before the number, which tells a list for bootstrapping from
	// a normal file. Version 4 is unknown and gives no contacts.
	const auto contacts = [](std::initializer_list<uint32_t> header, CContact::Form form) {
		CMemFile file;
		for (const uint32_t word : header) {
			file.WriteUInt32(word);
		}
		Contact(1)->Write(file, form);
		Contact(2)->Write(file, form);
		return ReadContacts(file.GetData(), NOW);
	};
	EXPECT_EQ(contacts({2}, CContact::Form::Kad1).contacts.size(), 2);
	EXPECT_EQ(contacts({0, 1, 2}, CContact::Form::Kad2).contacts.size(), 2);
	EXPECT_EQ(contacts({0, 3, 0, 2}, CContact::Form::NodesFile).contacts.size(), 2);
	const StoredContacts list = contacts({0, 3, 1, 2}, CContact::Form::Kad2);
	EXPECT_TRUE(list.isForBootstrap);
	EXPECT_EQ(list.contacts.size(), 2);
	EXPECT_TRUE(contacts({0, 4, 2}, CContact::Form::NodesFile).contacts.empty());
}

TEST_F(KadNodesFile, NothingInAFileCanDoHarm)
{
	ReadThenWrite(3);
	const std::string content = ReadWholeFile(path);
	ForEachMutation(
	    {BytesOf(content)}, [](std::span<const uint8_t> bytes) { (void)ReadContacts(bytes, NOW); });
}

} // namespace
