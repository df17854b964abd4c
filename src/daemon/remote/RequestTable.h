#pragma once

#include "libs/ec/cpp/ECPacket.h"

class CECServerSocket;

/// Carries out one request of a remote control that has logged in. Whatever it sends gets a reply.
[[nodiscard]] CECPacket ProcessRequest2(const CECPacket& request, CECServerSocket& connection);
