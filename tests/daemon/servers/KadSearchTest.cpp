/*
 * Runs Kademlia searches over a small test network and compares the results with a table of names
 * and typed texts. One node shares and publishes the files, the network runs for a while, and
 * another node then searches through a search list of its own. The typed text is also turned into
 * a server request and matched against the name, so both kinds of search are held to the same
 * table. Publishing has to come first and needs time to spread before a search can succeed.
 */
#include <gtest/gtest.h>
#include <wx/tokenzr.h>

#include "TestServers.h"
#include "daemon/servers/SearchFile.h"
#include "daemon/servers/SearchRequest.h"
#include "data/Keywords.h"
#include "data/MemFile.h"
#include "data/NamesAndTexts.h"
#include "kademlia/kademlia/TestNetwork.h"

using namespace std::chrono_literals;

namespace {

/// As servers do, which know nothing of signs or accents: each word stands somewhere in the name.
bool DoesServerFind(const NameAndText& example)
{
	const wxString name = GetPublicName(CPath(wxString::FromUTF8(example.name))).Lower();
	const SearchRequest request =
	    CreateSearchData({wxString::FromUTF8(example.text), "", "", 0, 0, 0}, SearchReader::Server);
	EXPECT_TRUE(request.errors.empty()) << example.text;
	CMemFile in(request.bytes);
	EXPECT_EQ(in.ReadUInt8(), 1) << "a text, and nothing else";
	// The order of the words does not matter: "song red" would match "red old song.mp3", as both
	// words occur somewhere in the lowered name.
	const wxArrayString words = wxStringTokenize(in.ReadString(true).Lower(), " ");
	return std::ranges::all_of(words, [&name](const wxString& word) { return name.Contains(word); });
}

} // namespace

TEST(KadSearch, FindsWhatPeopleTypeAndSoDoServers)
{
	constexpr uint32_t ID = 0xFFFFFFFF;
	const TempDir dir;
	const CapturedLog log;
	CPreferences::IpFilterClients = false;
	TestNetwork kad;
	kad.Build(12);
	std::map<wxString, std::vector<CMD4Hash>> published;
	std::map<std::string, CMD4Hash> files;
	for (const NameAndText& example : NAMES_AND_TEXTS) {
		// Taken before the insertion, so the first name gets 1 and the second 2. A name listed
		// twice keeps its first hash, because emplace then inserts nothing. The cast keeps the
		// hashes distinct for up to 255 names.
		const auto number = static_cast<uint8_t>(files.size() + 1);
		const auto [file, isNew] =
		    files.emplace(example.name, CMD4Hash(std::vector<uint8_t>(16, number).data()));
		if (isNew) {
			const wxString name = wxString::FromUTF8(example.name);
			kad.nodes[0]->Share(name, file->second);
			for (const wxString& keyword : GetFileKeywords(CPath(name))) {
				published[keyword].push_back(file->second);
			}
		}
	}
	// Keywords are gathered over all files first, so that a word shared by two names is published
	// once with both hashes.
	for (const auto& [keyword, hashes] : published) {
		kad.nodes[0]->kad.GetSearches().PublishKeyword(
		    Kademlia::KadGetKeywordHash(keyword), hashes, *kad.nodes[0]);
	}
	kad.Run(3min);

	TestNode& node = *kad.nodes[10];
	Servers servers(node.network, node.kad, wxString::FromUTF8(dir.File("")));
	CSearchList& list = *servers.searchlist;
	for (const NameAndText& example : NAMES_AND_TEXTS) {
		const std::string what = std::string(example.text) + " for " + example.name;
		EXPECT_EQ(DoesServerFind(example), example.isFound) << what;
		list.RemoveResults(ID);
		ASSERT_EQ(list.StartNewSearch(ID, KadSearch, {wxString::FromUTF8(example.text), "", "", 0, 0, 0}), "")
		    << what;
		kad.Run(2min);
		// Other files may match the same text, so the hash of this example is looked for instead
		// of a number of results.
		const bool isFound = std::ranges::any_of(list.results.GetSearchResults(ID),
		    [&](const auto& result) { return result->GetFileHash() == files.at(example.name); });
		EXPECT_EQ(isFound, example.isFoundInKad) << what;
	}
}

TEST(KadSearch, FindsWhatMeetsEveryCondition)
{
	constexpr uint32_t ID = 0xFFFFFFFF;
	const TempDir dir;
	const CapturedLog log;
	CPreferences::IpFilterClients = false; // there is no list here
	TestNetwork kad;
	kad.Build(20);
	for (const auto& [name, id] :
	    std::map<const char*, uint8_t>{{"red old song.mp3", 7}, {"my green film.avi", 8}}) {
		const CMD4Hash hash(std::vector<uint8_t>(16, id).data());
		kad.nodes[0]->Share(name, hash, 1000);
		kad.nodes[0]->Publish(hash);
	}
	kad.Run(3min);

	TestNode& node = *kad.nodes[10];
	Servers servers(node.network, node.kad, wxString::FromUTF8(dir.File("")));
	CSearchList& list = *servers.searchlist;
	struct Case {
		CSearchParams params;
		std::size_t found;
	};
	// The Audio row sets both size limits to 1000, the exact size shared above, so both limits are
	// inclusive: 1001 as minimum or 999 as maximum finds nothing. "red OR green" reaches both
	// files and gives 2.
	for (const auto& [params, found] : std::vector<Case>{
	         {{"red song", "", "", 0, 0, 0}, 1},
	         {{"mp3 red", "", "", 0, 0, 0}, 1},
	         {{"red NOT blue", "Audio", "mp3", 1000, 1000, 0}, 1},
	         {{"red NOT old", "", "", 0, 0, 0}, 0},
	         {{"red (old) song", "", "", 0, 0, 0}, 1},
	         {{"red OR green", "", "", 0, 0, 0}, 2},
	         {{"green OR (red AND NOTHING)", "", "", 0, 0, 0}, 1},
	         {{"(my OR blue) AND green", "", "", 0, 0, 0}, 1}, // "my" is too short to be looked up
	         {{"red", "Video", "", 0, 0, 0}, 0},
	         {{"red", "", "ogg", 0, 0, 0}, 0},
	         {{"red", "", "", 1001, 0, 0}, 0},
	         {{"red", "", "", 0, 999, 0}, 0},
	     }) {
		// All cases search under one ID, so results left from the case before would be counted
		// again.
		list.RemoveResults(ID);
		ASSERT_EQ(list.StartNewSearch(ID, KadSearch, params), "");
		EXPECT_EQ(list.GetSearchProgress(), 0U);
		kad.Run(5min);
		// The progress of a Kad search reads 0 at its start and 0xFFFE once it has ended.
		EXPECT_EQ(list.GetSearchProgress(), 0xFFFEU);
		EXPECT_EQ(list.results.GetSearchResults(ID).size(), found) << params.text;
	}
	EXPECT_NE(list.StartNewSearch(ID, KadSearch, {"a", "", "", 0, 0, 0}), "") << "the word is too short";
	wxString words;
	for (int i = 0; i < 200; ++i) {
		words += "word ";
	}
	EXPECT_NE(list.StartNewSearch(ID, KadSearch, {words, "", "", 0, 0, 0}), "") << "nobody reads so many";
}
