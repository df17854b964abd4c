/*
 * Checks who gets a place in the routing table, who is named to others, who is asked again and who
 * is dropped. The table's own id is zero and distance is the XOR of two ids, so an id is its own
 * distance: ids that begin with 0xF are far away, and those with a small first word are near. Time
 * is only a number that the tests pass in, and they let hours go by in calls of Process or
 * AddContact. What decides most conflicts is whether a contact is verified and whether he has
 * spoken for himself.
 */
#include "kademlia/routing/RoutingTable.h"

#include <algorithm>

#include <gtest/gtest.h>

#include "kademlia/kademlia/TestNetwork.h"
#include "prefs/Preferences.h"

using namespace Kademlia;

namespace {

constexpr uint32_t NOW = 1'700'000'000;

/// An id that begins so, and otherwise is like all others.
CUInt128 IdOf(uint32_t begin, uint32_t end = 1)
{
	CUInt128 id(end);
	id.Set32BitChunk(0, begin);
	return id;
}

ContactPtr Contact(const CUInt128& id, uint32_t dest, bool isVerified = true, uint8_t version = 8)
{
	auto contact = std::make_shared<CContact>(CContact::Identity{id, DestOf(dest), {}, version}, NOW);
	contact->SetIPVerified(isVerified);
	return contact;
}

class KadRoutingTable : public testing::Test {
protected:
	TestNetwork network;
	Network& ours = network.Add().network;
	CRoutingTable table{ours, CUInt128(), NOW};

	// "update" tells that the contact himself was heard, not that somebody named him.
	CRoutingTable::Change Add(const ContactPtr& contact, bool update = false)
	{
		return table.AddContact(contact, update, NOW);
	}
};

using enum CRoutingTable::Change;

TEST_F(KadRoutingTable, NearRegionsAreDividedAndFarOnesHoldTen)
{
	for (uint32_t i = 1; i <= 100; ++i) {
		Add(Contact(IdOf(0xF0000000 + i), i));
		Add(Contact(IdOf(i << 16), 1000 + i));
	}
	// Only ten contacts live in the region of this id, so most of the fifty have to come from
	// other regions.
	EXPECT_EQ(table.GetClosestTo(IdOf(0xF0000000), 4, 50).size(), 50);
	EXPECT_GT(table.GetNumContacts(), 60); // nearly all neighbours
	// Ten far contacts and a hundred near ones make 110. Had the far region been divided too,
	// there would be up to 200.
	EXPECT_LT(table.GetNumContacts(), 120);
}

TEST_F(KadRoutingTable, OnlyTheClosestVerifiedContactsAreNamed)
{
	for (uint32_t i = 0; i < 16; ++i) {
		Add(Contact(IdOf(i << 28), i + 1, i != 3));
	}
	// Seen from 3 the distances are 3^2=1, 3^1=2 and 3^0=3, hence the order 2, 1, 0. Contact 3
	// itself would be the closest, but isn't verified.
	const ContactMap closest = table.GetClosestTo(IdOf(0x30000000, 0), 4, 3);
	std::vector<uint32_t> found;
	for (const auto& [distance, contact] : closest) {
		found.push_back(contact->GetClientID().Get32BitChunk(0) >> 28);
	}
	EXPECT_EQ(found, (std::vector<uint32_t>{2, 1, 0}));
}

TEST_F(KadRoutingTable, NewcomersHearFirstOfThoseWhoHaveProvedThemselves)
{
	for (uint32_t i = 1; i <= 50; ++i) {
		Add(Contact(IdOf(i << 16), i, i == 1));
	}
	// Now exactly two of the 51 are verified, this one and number 1. They live far apart, so both
	// have to be looked for across the regions.
	Add(Contact(IdOf(0xF0000000), 100));
	const std::vector<ContactPtr> named = table.GetBootstrapContacts(2);
	EXPECT_TRUE(std::ranges::all_of(named, &CContact::IsIPVerified));
}

TEST_F(KadRoutingTable, WhoHasProvedHisDestinationIsNotKeptOutByWhoHasnt)
{
	// All of them claim destination 7 with different ids. Among equals the first keeps it, and a
	// verified one takes it from an unverified one.
	EXPECT_EQ(Add(Contact(IdOf(1), 7, false)), Added);
	EXPECT_EQ(Add(Contact(IdOf(2), 7, false)), None);
	EXPECT_EQ(Add(Contact(IdOf(3), 7, true)), Added);
	EXPECT_EQ(Add(Contact(IdOf(4), 7, true)), None);
	EXPECT_EQ(table.GetNumContacts(), 1);
	EXPECT_EQ(table.GetContact(DestOf(7))->GetClientID(), IdOf(3));
	EXPECT_EQ(Add(Contact(IdOf(5), 7, false), true), Added) << "he must know himself";
	EXPECT_EQ(table.GetNumContacts(), 1);
}

TEST_F(KadRoutingTable, WhoIsOnlySaidToBeSomebodyElseCanBeAsked)
{
	Add(Contact(IdOf(1), 7));
	const ContactPtr known = Contact(IdOf(2), 8);
	// The hello ties id 2 to destination 8. Destination 7 was only named by others, so a different
	// id may be tried there.
	known->SetReceivedHello();
	Add(known);
	EXPECT_TRUE(table.AcceptsContact(*Contact(IdOf(3), 7)));
	EXPECT_FALSE(table.AcceptsContact(*Contact(IdOf(3), 8)));
	EXPECT_TRUE(table.AcceptsContact(*Contact(IdOf(2), 9))) << "one of them lies";
	// Our own destination is refused whatever id it comes with.
	const CContact ourselves({IdOf(4), ours.own.datagramDest, {}}, NOW);
	EXPECT_FALSE(table.AcceptsContact(ourselves));
}

TEST_F(KadRoutingTable, NobodyTakesTheIdOfAnother)
{
	Add(Contact(IdOf(1), 7));
	EXPECT_EQ(Add(Contact(IdOf(1), 8), true), Added);
	EXPECT_EQ(table.GetContact(DestOf(7))->GetClientID(), IdOf(1));
	// Both contacts have the distance zero, so the map has to hold several with the same key.
	EXPECT_EQ(table.GetClosestTo(IdOf(1), 4, 2).count(CUInt128()), 2);
}

TEST_F(KadRoutingTable, WhoSpeaksForHimselfIsNotKeptOutByThoseWhomOthersHaveInvented)
{
	for (uint32_t i = 1; i <= 200; ++i) {
		Add(Contact(IdOf(0xF0000000 + i), i, false));
	}
	const std::size_t before = table.GetNumContacts();
	// The region is full of contacts that were only named, and another of that kind gets no place.
	// The same contact with a hello takes the place of one of them, so the total stays the same.
	EXPECT_EQ(Add(Contact(IdOf(0xF1000000), 300, false)), None);
	const ContactPtr guest = Contact(IdOf(0xF1000000), 300, false);
	guest->SetReceivedHello();
	EXPECT_EQ(Add(guest, true), Added);
	EXPECT_EQ(table.GetNumContacts(), before);
}

TEST_F(KadRoutingTable, AFullRegionBelongsNeitherToThePatientNorToAFlood)
{
	// Everybody in the range says hello at the given time. The patient are 1 to 100, the flood is
	// 1000 to 1999, and all want the ten places of one far region.
	const auto greet = [this](uint32_t first, uint32_t count, uint32_t now) {
		for (uint32_t i = first; i < first + count; ++i) {
			const auto contact =
			    std::make_shared<CContact>(CContact::Identity{IdOf(0xF0000000 + i), DestOf(i), {}, 8}, now);
			contact->SetIPVerified(true);
			contact->SetReceivedHello();
			table.AddContact(contact, true, now);
		}
	};
	const auto countPatient = [this] {
		uint32_t count = 0;
		for (uint32_t i = 1; i <= 100; ++i) {
			count += table.GetContact(DestOf(i)) ? 1 : 0;
		}
		return count;
	};
	greet(1, 100, NOW);
	EXPECT_EQ(countPatient(), 10);
	greet(1000, 1000, NOW + 1000);
	EXPECT_GE(countPatient(), 9);
	uint32_t fewest = 10;
	for (uint32_t time = NOW + 3600; time < NOW + 24 * 3600; time += 1800) {
		greet(1, 100, time);
		greet(1000, 1000, time + 900);
		// Counted right after the flood, when the patient have the fewest places. They have to
		// lose some over the day, but not most of them.
		fewest = std::min(fewest, countPatient());
	}
	EXPECT_GE(fewest, 5) << "half of the places are theirs because they came first";
	EXPECT_LE(fewest, 8) << "for the others they are one of eleven";
}

TEST_F(KadRoutingTable, HasEverybodyOnlyIfThereIsRoomForMore)
{
	// Nine contacts leave one of the ten places free. Once the region is full there may be others
	// who found no room.
	for (uint32_t i = 0; i < 9; ++i) {
		Add(Contact(IdOf(0xF0000000 + i), i + 1));
	}
	for (int i = 0; i < 20; ++i) {
		table.CountAnswer();
	}
	EXPECT_TRUE(table.HasEverybody());
	for (uint32_t i = 9; i < 200; ++i) {
		Add(Contact(IdOf(0xF0000000 + i), i + 1));
	}
	// Answers are counted again, so that a lack of them can't be the reason for the different
	// result.
	for (int i = 0; i < 20; ++i) {
		table.CountAnswer();
	}
	EXPECT_FALSE(table.HasEverybody());
}

TEST_F(KadRoutingTable, WhoHasYetToProveHimselfIsSoonAskedAgain)
{
	for (const bool isVerified : {true, false}) {
		const ContactPtr contact = Contact(IdOf(isVerified ? 1 : 2), isVerified ? 7 : 8, isVerified);
		Add(contact);
		EXPECT_EQ(Add(contact, true), Updated) << "he has answered";
	}
	std::vector<ContactPtr> asked;
	// Within these four minutes only the unverified contact comes due. The verified one, heard at
	// the same time, can wait longer.
	for (uint32_t now = NOW; now < NOW + 240; ++now) {
		const auto due = table.Process(now, now, false).toPing;
		asked.insert(asked.end(), due.begin(), due.end());
	}
	ASSERT_EQ(asked.size(), 1);
	EXPECT_EQ(asked[0]->GetUDPDest(), DestOf(8));
}

TEST_F(KadRoutingTable, WhoDoesntAnswerIsDropped)
{
	const ContactPtr silent = Contact(IdOf(1), 7);
	Add(silent);
	unsigned pings = 0;
	for (uint32_t now = NOW; now < NOW + 600; ++now) {
		pings += static_cast<unsigned>(table.Process(now, now, false).toPing.size());
	}
	EXPECT_EQ(pings, 1);
	EXPECT_EQ(table.GetNumContacts(), 0);
}

TEST_F(KadRoutingTable, TheFewWhoAreAlwaysKeptAreAskedAgain)
{
	// The setting is shared by the whole program. It has to be set back below, or the following
	// tests would keep their contacts too.
	CPreferences::KeepKadContacts = 1;
	Add(Contact(IdOf(1), 7));
	std::size_t pings = 0;
	for (uint32_t now = NOW; now < NOW + 2 * 3600; ++now) {
		pings += table.Process(now, now, false).toPing.size();
	}
	CPreferences::KeepKadContacts = 0;
	EXPECT_EQ(table.GetNumContacts(), 1);
	EXPECT_GE(pings, 3);
}

TEST_F(KadRoutingTable, WhileNobodyAnswersOnlyThoseAreDroppedWhomWeNeverKnew)
{
	Add(Contact(IdOf(1), 7));
	Add(Contact(IdOf(0xF0000000), 8));
	Add(Contact(IdOf(2), 9, false));
	std::size_t pings = 0;
	for (uint32_t now = NOW; now < NOW + 3 * 3600; ++now) {
		// The second time stands still while the first goes on: nothing is heard from anybody, so
		// silence says nothing about a single contact.
		pings += table.Process(now, NOW - 1, false).toPing.size();
	}
	// The two verified contacts stay, and number 9, who never was verified, is gone.
	EXPECT_EQ(table.GetNumContacts(), 2);
	EXPECT_GT(pings, 4) << "they are asked again";
	EXPECT_LT(pings, 20);
}

} // namespace
