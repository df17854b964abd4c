// Requests that search for files. All remote controls share one search.

#include <wx/intl.h>

#include "daemon/remote/ECSearchFileTag.h"
#include "daemon/remote/ECServerSocket.h"
#include "daemon/remote/ListReply.h"
#include "daemon/remote/Requests.h"
#include "daemon/remote/UpdateReply.h"
#include "daemon/servers/SearchFile.h"
#include "daemon/servers/SearchList.h"
#include "daemon/servers/Servers.h"
#include "daemon/transfers/Transfers.h"

namespace {

// The key under which a new search files its results and under which they are fetched and put
// aside. These places must agree, or results would be collected that no remote control gets to
// see.
constexpr uint32_t REMOTE_SEARCH = 0xFFFFFFFF;
// Known only to be turned down with a message of its own. It is therefore compared before the
// general check of the range.
constexpr uint32_t WEB_SEARCH = 3;

CSearchList& SearchesOf(const CECServerSocket& connection)
{
	return *connection.GetServices().transfers.servers.searchlist;
}

// Only tags that are present are read, so a search without a size limit, for example, keeps what
// CSearchParams starts with.
CSearchParams ReadParams(const CECTag& search)
{
	CSearchParams params;
	search.AssignIfExist(EC_TAG_SEARCH_NAME, params.text);
	search.AssignIfExist(EC_TAG_SEARCH_FILE_TYPE, params.fileType);
	search.AssignIfExist(EC_TAG_SEARCH_EXTENSION, params.fileExtension);
	search.AssignIfExist(EC_TAG_SEARCH_MIN_SIZE, params.minSize);
	search.AssignIfExist(EC_TAG_SEARCH_MAX_SIZE, params.maxSize);
	search.AssignIfExist(EC_TAG_SEARCH_AVAILABILITY, params.minAvailability);
	return params;
}

/// Whoever names a search means no other one.
bool IsAboutOther(const CECPacket& request, const CECServerSocket& connection)
{
	const CECTag* const number = request.GetTagByName(EC_TAG_SEARCH_NUMBER);
	// A request without a number is never about another search. With the connection at number 5, a
	// request that names 4 is about another one, while one that names 5 or nothing is not.
	return number != nullptr && number->GetInt() != connection.GetSearchNumber();
}

/// He is told which one the answer is about. Others get what they expect.
CECPacket WithNumber(CECPacket reply, const CECPacket& request, const CECServerSocket& connection)
{
	if (request.GetTagByName(EC_TAG_SEARCH_NUMBER) != nullptr) {
		// This is the current number of the connection, not the one from the request. Whoever asks
		// about 4 and gets 5 back sees that his search is over.
		reply.AddTag(CECTag(EC_TAG_SEARCH_NUMBER, connection.GetSearchNumber()));
	}
	return reply;
}

/// What has changed. The files that make up a result follow it.
CECPacket GetResultsUpdate(const CSearchResults::Files& results, CObjTagMap& known)
{
	// The update works against what this remote control has already been told, which is kept in
	// known from one request to the next.
	CUpdateReply update(known);
	CECPacket reply(EC_OP_SEARCH_RESULTS);
	const auto add = [&](const CSearchFile& file) {
		update.Add(reply, EC_TAG_SEARCHFILE, file.GetECID(), [&](CECValueMap& values, bool /*isNew*/) {
			return CEC_SearchFile_Tag(file, EC_DETAIL_INC_UPDATE, &values);
		});
	};
	for (const auto& result : results) {
		// Children become tags beside their result, not inside it, and each is tracked under its
		// own id. A result with two children takes three calls.
		add(*result);
		for (const auto& child : result->GetChildren()) {
			add(*child);
		}
	}
	// Comes after the loops so that all results and children count as one reply.
	known.EndReply();
	return reply;
}

} // namespace

Reply OnSearchStart(const CECPacket& request, CECServerSocket& connection)
{
	CSearchList& searches = SearchesOf(connection);
	// Done before the request is looked at, so that a search which is refused below doesn't leave
	// the old results looking like its own.
	searches.PutResultsAside(REMOTE_SEARCH);
	connection.CountSearch(); // also when there is no new one: the old one is over
	// The value of this tag is the kind of search and its children are the parameters. An empty
	// tag takes its place when the request has no children.
	const CECTag search = request.GetChildren().empty() ? CECTag() : request.GetChildren().front();
	const auto kind = static_cast<uint32_t>(search.GetInt());
	if (kind == WEB_SEARCH) {
		return TextReply(EC_OP_FAILED, _("WebSearch from remote interface makes no sense."));
	}
	// Keeps the cast to SearchPlace below within the kinds that a search can have.
	if (kind > KadSearch) {
		return TextReply(EC_OP_FAILED, "");
	}
	// An empty text means that the search has started; any other is the reason why not, and goes
	// to the user.
	const wxString refusal =
	    searches.StartNewSearch(REMOTE_SEARCH, static_cast<SearchPlace>(kind), ReadParams(search));
	if (!refusal.empty()) {
		return TextReply(EC_OP_FAILED, refusal);
	}
	CECPacket reply = TextReply(EC_OP_STRINGS, _("Search in progress. Refetch results in a moment!"));
	if (connection.WantsNumbers()) { // others show all that is in this answer
		reply.AddTag(CECTag(EC_TAG_SEARCH_NUMBER, connection.GetSearchNumber()));
	}
	return reply;
}

Reply OnSearchStop(const CECPacket& request, CECServerSocket& connection)
{
	// A stop that arrives late must not end the search that has followed. It gets the same reply
	// as one that was carried out.
	if (!IsAboutOther(request, connection)) {
		SearchesOf(connection).StopSearch();
	}
	return CECPacket(EC_OP_DATA);
}

Reply OnSearchResults(const CECPacket& request, CECServerSocket& connection)
{
	// The results at hand belong to a later search, so the list stays empty and carries the
	// current number.
	if (IsAboutOther(request, connection)) {
		return WithNumber(CECPacket(EC_OP_SEARCH_RESULTS), request, connection);
	}
	const CSearchResults::Files& results = SearchesOf(connection).results.GetSearchResults(REMOTE_SEARCH);
	const ECDetailLevel detail = request.GetDetailLevel();
	if (detail == EC_DETAIL_INC_UPDATE) {
		return WithNumber(GetResultsUpdate(results, connection.GetTold().searchResults), request, connection);
	}
	CListReply reply(EC_OP_SEARCH_RESULTS, request, EC_TAG_SEARCHFILE);
	for (const auto& result : results) {
		// Files that the request doesn't want are passed over. When Add returns false, the list
		// ends there and the remaining results are left out.
		if (reply.IsWanted(result->GetECID()) && !reply.Add(CEC_SearchFile_Tag(*result, detail))) {
			break;
		}
	}
	return std::move(reply).Take();
}

Reply OnSearchProgress(const CECPacket& request, CECServerSocket& connection)
{
	CECPacket reply(EC_OP_SEARCH_PROGRESS);
	reply.AddTag(CECTag(EC_TAG_SEARCH_PROGRESS, SearchesOf(connection).GetSearchProgress()));
	return WithNumber(std::move(reply), request, connection);
}
