// New users find one another, and exchange a file.

#include <random>

#include "daemon/core/FileServer.h"
#include "daemon/core/SteeredDaemon.h"
#include "daemon/core/Stranger.h"
#include "daemon/servers/SearchList.h"

namespace {

constexpr uint16_t SLOWLY = 300; ///< kB/s: there is time to look
constexpr uint16_t UNLIMITED = 0;
// Both searches have to match this name: the second daemon looks for "berlin", the third for
// "summer".
const std::string NAME = "Summer in Berlin.avi";

/// Nobody can compress it.
std::string MakeFilm()
{
	// The fixed seed gives the same bytes in each run. At 300 kB/s they take about eight seconds,
	// and what PassOn checks during the transfer has to fit into that time.
	std::mt19937 random(1);
	std::string bytes(2'500'000, '\0');
	std::ranges::generate(bytes, [&] { return static_cast<char>(random()); });
	return bytes;
}

void LimitUpload(SteeredDaemon& daemon, uint16_t rate)
{
	daemon.Set(EC_TAG_PREFS_CONNECTIONS, CECTag(EC_TAG_CONN_MAX_UPLOAD, rate));
}

void SetOpinion(SteeredDaemon& daemon, const CECTag& file, const wxString& comment, uint8_t rating)
{
	const CMD4Hash hash = file.GetTagByNameSafe(EC_TAG_PARTFILE_HASH).GetMD4Data();
	const CECPacket reply = daemon.Ask(EC_OP_SHARED_SET_COMMENT_RATING, CECTag(EC_TAG_KNOWNFILE, hash),
	    CECTag(EC_TAG_KNOWNFILE_COMMENT, comment), CECTag(EC_TAG_KNOWNFILE_RATING, rating));
	EXPECT_EQ(reply.GetOpCode(), EC_OP_NOOP);
}

/// Of each source: his name, how he calls the file, his rating, his comment.
std::vector<wxString> GetOpinions(const CECTag& download)
{
	std::vector<wxString> opinions;
	// The values lie flat, one after another, with no tag around those of one source. Ratings are
	// numbers and become text here, so one source yields four strings, such as his name, the file
	// name, "4" and his comment.
	for (const CECTag& value : download.GetTagByNameSafe(EC_TAG_PARTFILE_COMMENTS).GetChildren()) {
		opinions.push_back(value.GetType() == EC_TAGTYPE_STRING ? value.GetStringData()
		                                                        : wxString(std::to_string(value.GetInt())));
	}
	return opinions;
}

/// Those whom the daemon knows since its start.
std::vector<CECTag> GetAll(SteeredDaemon& daemon, ECTagName kind)
{
	// The answer to this request holds only what is new to the connection that asks. AskAnew logs
	// in again first; on a connection that has asked before, known clients could be left out, and
	// CountUploaded would add up too little.
	const CECPacket update =
	    daemon.AskAnew(EC_OP_GET_UPDATE, CECTag(EC_TAG_DETAIL_LEVEL, uint8_t{EC_DETAIL_INC_UPDATE}));
	return update.GetTagByNameSafe(kind).GetChildren();
}

/// What all others have had from him since he met them.
uint64_t CountUploaded(SteeredDaemon& daemon)
{
	uint64_t bytes = 0;
	for (const CECTag& client : GetAll(daemon, EC_TAG_CLIENT)) {
		bytes += client.GetTagByNameSafe(EC_TAG_CLIENT_UPLOADED).GetInt();
	}
	return bytes;
}

void Befriend(SteeredDaemon& daemon, SteeredDaemon& other)
{
	const CI2PAddress dest = other.GetDest(EC_TAG_OWN_TCP_DEST);
	// A friend is added by the number that the daemon itself gave the client, so the client is
	// looked up by his address first. This works only after the two have met, which is why PassOn
	// calls it while the download runs.
	for (const CECTag& client : GetAll(daemon, EC_TAG_CLIENT)) {
		if (client.GetTagByNameSafe(EC_TAG_CLIENT_USER_DEST).GetAddressData() == dest) {
			CECTag command = CECEmptyTag(EC_TAG_FRIEND_ADD);
			command.AddTag(CECTag(EC_TAG_CLIENT, static_cast<uint32_t>(client.GetInt())));
			EXPECT_EQ(daemon.Ask(EC_OP_FRIEND, std::move(command)).GetOpCode(), EC_OP_NOOP);
			return;
		}
	}
	ADD_FAILURE() << "He isn't known";
}

/// Somebody says something, and goes on with what he came for.
void ChatWith(SteeredDaemon& daemon, const Router& router)
{
	const SamSession stranger(router.GetPort(), "STREAM", "stranger");
	SamClient stream = stranger.Connect(daemon.GetDest(EC_TAG_OWN_TCP_DEST).GetDestinationText());
	// The router's own answer comes first on the stream and must be read off, or WaitForOne would
	// take it for the header of a message.
	EXPECT_EQ(stream.ReadLine(), "STREAM STATUS RESULT=OK");
	stream.Send(MakeHello());
	EXPECT_EQ(WaitForOne(stream, std::string{OP_HELLOANSWER}), OP_HELLOANSWER);
	CMemFile text;
	text.WriteString("Do you have part two?", EncodingUtf8);
	stream.Send(BytesOf(CPacket(text, OP_EDONKEYPROT, OP_MESSAGE)));
	stream.Send(BytesOf(CPacket(OP_ASKSHAREDDIRS, 0, OP_EDONKEYPROT)));
	// This question was sent behind the chat message on the same stream. An answer shows that the
	// daemon kept the connection after the chat; WaitForOne would return 0 if the stream had
	// ended.
	EXPECT_EQ(WaitForOne(stream, std::string{OP_ASKSHAREDDIRSANS}), OP_ASKSHAREDDIRSANS);
}

/// How daemons find one another's files.
struct Meeting {
	std::function<void(SteeredDaemon& newcomer)> join;
	uint8_t searchKind;
	/// @param searcher the one who will look for it
	std::function<void(SteeredDaemon& searcher, std::size_t count)> waitForSources;
};

/// A film goes from the first to the second, and from him to the third. Each is started anew on the way.
void PassOn(EventLoop& loop, const Router& router, const Meeting& meeting)
{
	const std::string film = MakeFilm();
	const TempDir folder;
	WriteWholeFile(folder.File(NAME), film);
	SteeredDaemon first(loop, router);
	first.Share(folder.Path().string());
	SetOpinion(first, first.WaitForFile(EC_OP_GET_SHARED_FILES, NAME), "A fine one", 4);
	meeting.join(first);
	// The share and the opinion must outlive this restart, since the second daemon asks for both
	// only afterwards.
	first.Restart();

	SteeredDaemon second(loop, router);
	meeting.join(second);
	// Search starts one search and then merely polls its results. Started before the offer has
	// arrived, it could wait in vain.
	meeting.waitForSources(second, 1);
	// The limit has to stand before the download begins. Opinions, friendship and chat are checked
	// while the transfer still runs.
	LimitUpload(first, SLOWLY);
	second.Download(second.Search(meeting.searchKind, "berlin", NAME));
	const CECTag download = second.WaitForFile(
	    EC_OP_GET_DLOAD_QUEUE, NAME, [](const CECTag& file) { return !GetOpinions(file).empty(); });
	EXPECT_EQ(GetOpinions(download), (std::vector<wxString>{"http://orvex.i2p", NAME, "4", "A fine one"}));
	Befriend(second, first);
	ChatWith(first, router);
	LimitUpload(first, UNLIMITED);
	second.WaitForDownload(NAME);
	// Compared inside EXPECT_TRUE because a failing EXPECT_EQ would print both films, 2.5 million
	// bytes each.
	EXPECT_TRUE(second.GetDownload(NAME) == film);
	// The uploader keeps his own count, which may reach the full size later than the file is
	// complete on the other side.
	first.WaitUntil("The count of the upload", [&] { return CountUploaded(first) >= film.size(); });
	second.Restart();
	EXPECT_EQ(GetAll(second, EC_TAG_FRIEND).size(), 1U);
	// Two sources mean that the second daemon offers the file too. Only then may the first one
	// end, so that the third has to get the film from the second.
	meeting.waitForSources(second, 2);
	first.End();

	SteeredDaemon third(loop, router);
	meeting.join(third);
	third.Download(third.Search(meeting.searchKind, "summer", NAME));
	third.WaitForDownload(NAME);
	EXPECT_TRUE(third.GetDownload(NAME) == film);
	second.End();
	third.Restart();
	third.WaitForFile(EC_OP_GET_SHARED_FILES, NAME);
	third.End();
}

} // namespace

TEST(Strangers, FindAFileInKadAndPassItOn)
{
	const FastDaemons fast;
	EventLoop loop;
	const Router router(0, FAST_MANNERS);
	// The last daemon that joined. The first finds nullptr and has nobody to join through; the
	// second joins through the first, and the third through the second, because the first has
	// ended by then.
	SteeredDaemon* known = nullptr;
	PassOn(loop, router,
	    {.join =
	            [&](SteeredDaemon& newcomer) {
		            if (known != nullptr) {
			            newcomer.JoinKadThrough(*known);
		            }
		            known = &newcomer;
	            },
	        .searchKind = KadSearch,
	        .waitForSources =
	            [](SteeredDaemon& searcher, std::size_t count) {
		            searcher.WaitForIndexed(EC_TAG_STATS_KAD_INDEXED_KEYWORDS, 2); // summer and berlin
		            searcher.WaitForIndexed(EC_TAG_STATS_KAD_INDEXED_SOURCES, count);
	            }});
}

TEST(Strangers, FindAFileThroughAServerAndPassItOn)
{
	const FastDaemons fast;
	EventLoop loop;
	const Router router(0, FAST_MANNERS);
	const FileServer server(router.GetPort());
	PassOn(loop, router,
	    {.join = [&](SteeredDaemon& newcomer) { newcomer.ConnectTo(server.GetDestination()); },
	        .searchKind = LocalSearch,
	        .waitForSources =
	            [&](SteeredDaemon& searcher, std::size_t count) {
		            // The server itself counts the offers. The searcher only lends its waiting
		            // loop and is asked nothing.
		            searcher.WaitUntil("An offer", [&] { return server.CountSources(NAME) >= count; });
	            }});
}
