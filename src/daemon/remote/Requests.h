#pragma once

#include <optional>

#include "libs/ec/cpp/ECPacket.h"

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

Reply OnAddLogLine(const CECPacket& request, CECServerSocket& connection);
Reply OnAddDebugLogLine(const CECPacket& request, CECServerSocket& connection);
Reply OnGetLog(const CECPacket& request, CECServerSocket& connection);
Reply OnGetDebugLog(const CECPacket& request, CECServerSocket& connection);
Reply OnGetServerLog(const CECPacket& request, CECServerSocket& connection);
Reply OnGetLastLogEntry(const CECPacket& request, CECServerSocket& connection);
Reply OnResetLog(const CECPacket& request, CECServerSocket& connection);
Reply OnResetServerLog(const CECPacket& request, CECServerSocket& connection);

Reply OnGetStatistics(const CECPacket& request, CECServerSocket& connection);
Reply OnGetStatsGraphs(const CECPacket& request, CECServerSocket& connection);
Reply OnGetStatsTree(const CECPacket& request, CECServerSocket& connection);

Reply OnGetPreferences(const CECPacket& request, CECServerSocket& connection);
Reply OnSetPreferences(const CECPacket& request, CECServerSocket& connection);
Reply OnCreateCategory(const CECPacket& request, CECServerSocket& connection);
Reply OnUpdateCategory(const CECPacket& request, CECServerSocket& connection);
Reply OnDeleteCategory(const CECPacket& request, CECServerSocket& connection);

/// A reply with one text.
[[nodiscard]] CECPacket TextReply(ECOpCode opcode, const wxString& text);
