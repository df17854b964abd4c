/*
 * Joins the dispatcher in RequestTable.cpp to the functions that carry out the requests. They all
 * have the same signature because the dispatcher keeps them as plain function pointers in one
 * table. A handler reads its arguments from the tags of the packet, and reaches the services of
 * the program and what is kept for this remote control through the connection. It reports a
 * failure by returning EC_OP_FAILED or by throwing, which the dispatcher turns into such a packet.
 * A new handler needs a declaration here and an entry in that table, or no request gets to it.
 */
#pragma once

#include <cstdint>
#include <optional>
#include <set>

#include "libs/ec/cpp/ECPacket.h"

// A forward declaration is enough for references; a handler that uses the connection has to
// include ECServerSocket.h itself.
class CECServerSocket;

// The handlers of the requests, one file for each family. A request that makes no sense gets no reply here;
// the caller then answers that it is unknown.
using Reply = std::optional<CECPacket>;

Reply OnShutdown(const CECPacket& request, CECServerSocket& connection);
Reply OnGetConnState(const CECPacket& request, CECServerSocket& connection);
Reply OnConnect(const CECPacket& request, CECServerSocket& connection);
Reply OnDisconnect(const CECPacket& request, CECServerSocket& connection);
Reply OnI2PConnect(const CECPacket& request, CECServerSocket& connection);
Reply OnI2PDisconnect(const CECPacket& request, CECServerSocket& connection);
Reply OnI2PReconnect(const CECPacket& request, CECServerSocket& connection);

Reply OnKadStart(const CECPacket& request, CECServerSocket& connection);
Reply OnKadStop(const CECPacket& request, CECServerSocket& connection);
Reply OnKadUpdateFromURL(const CECPacket& request, CECServerSocket& connection);
Reply OnKadBootstrapFromDest(const CECPacket& request, CECServerSocket& connection);
Reply OnGetKadNodes(const CECPacket& request, CECServerSocket& connection);

Reply OnIPFilterReload(const CECPacket& request, CECServerSocket& connection);
Reply OnIPFilterUpdate(const CECPacket& request, CECServerSocket& connection);

Reply OnGetServerList(const CECPacket& request, CECServerSocket& connection);
// EC_OP_NOOP from this one says that the attempt was handed on, not that a connection exists.
Reply OnServerConnect(const CECPacket& request, CECServerSocket& connection);
Reply OnServerDisconnect(const CECPacket& request, CECServerSocket& connection);
// The only one of the requests with an optional server tag that fails when the tag is absent:
// connecting then takes any server, and disconnecting doesn't need one.
Reply OnServerRemove(const CECPacket& request, CECServerSocket& connection);
Reply OnServerAdd(const CECPacket& request, CECServerSocket& connection);
Reply OnServerUpdateFromURL(const CECPacket& request, CECServerSocket& connection);
// Finds its server by the numeric id, while connecting and removing go by the I2P address. An
// unknown id is no failure here.
Reply OnServerSetStaticPrio(const CECPacket& request, CECServerSocket& connection);

// Gives the connection a new search number even when the search is refused. The three requests
// below compare or return that number.
Reply OnSearchStart(const CECPacket& request, CECServerSocket& connection);
Reply OnSearchStop(const CECPacket& request, CECServerSocket& connection);
Reply OnSearchResults(const CECPacket& request, CECServerSocket& connection);
// Answers whichever search the request names, and leaves it to the remote control to compare the
// numbers.
Reply OnSearchProgress(const CECPacket& request, CECServerSocket& connection);

Reply OnGetUpdate(const CECPacket& request, CECServerSocket& connection);

Reply OnAddLink(const CECPacket& request, CECServerSocket& connection);
Reply OnDownloadSearchResult(const CECPacket& request, CECServerSocket& connection);
Reply OnGetDloadQueue(const CECPacket& request, CECServerSocket& connection);
// Stands in the table under twelve opcodes, from the spare ones to the change of category, so it
// depends on request.GetOpCode() to know what is wanted.
Reply OnPartFileCommand(const CECPacket& request, CECServerSocket& connection);
Reply OnRenameFile(const CECPacket& request, CECServerSocket& connection);
Reply OnClearCompleted(const CECPacket& request, CECServerSocket& connection);
Reply OnSwapClientToFile(const CECPacket& request, CECServerSocket& connection);

Reply OnGetSharedFiles(const CECPacket& request, CECServerSocket& connection);
Reply OnReloadSharedFiles(const CECPacket& request, CECServerSocket& connection);
// Takes many files in one request and passes over those it can't find, whereas the request for
// comments below takes one file and fails without it.
Reply OnSharedSetPrio(const CECPacket& request, CECServerSocket& connection);
Reply OnSharedSetCommentRating(const CECPacket& request, CECServerSocket& connection);

Reply OnGetUploadQueue(const CECPacket& request, CECServerSocket& connection);
Reply OnFriend(const CECPacket& request, CECServerSocket& connection);

Reply OnAddLogLine(const CECPacket& request, CECServerSocket& connection);
Reply OnAddDebugLogLine(const CECPacket& request, CECServerSocket& connection);
Reply OnGetLog(const CECPacket& request, CECServerSocket& connection);
Reply OnGetDebugLog(const CECPacket& request, CECServerSocket& connection);
Reply OnGetServerLog(const CECPacket& request, CECServerSocket& connection);
Reply OnGetLastLogEntry(const CECPacket& request, CECServerSocket& connection);
// Stands in the table under two opcodes, so resetting the debug log empties the ordinary one too.
Reply OnResetLog(const CECPacket& request, CECServerSocket& connection);
Reply OnResetServerLog(const CECPacket& request, CECServerSocket& connection);

// The detail level of the request decides which groups of values get into the reply; the two
// requests below use it for other choices.
Reply OnGetStatistics(const CECPacket& request, CECServerSocket& connection);
Reply OnGetStatsGraphs(const CECPacket& request, CECServerSocket& connection);
Reply OnGetStatsTree(const CECPacket& request, CECServerSocket& connection);

Reply OnGetPreferences(const CECPacket& request, CECServerSocket& connection);
Reply OnSetPreferences(const CECPacket& request, CECServerSocket& connection);
Reply OnCreateCategory(const CECPacket& request, CECServerSocket& connection);
Reply OnUpdateCategory(const CECPacket& request, CECServerSocket& connection);
Reply OnDeleteCategory(const CECPacket& request, CECServerSocket& connection);

/// The text of the first child, whatever its name.
[[nodiscard]] wxString FirstText(const CECTag& request);
/// The numbers in all children of that name: the objects that the request is about.
[[nodiscard]] std::set<uint32_t> GetIds(const CECTag& request, ECTagName name);
/// A reply with one text.
[[nodiscard]] CECPacket TextReply(ECOpCode opcode, const wxString& text);
