#pragma once

#include <cstdint>

/// Larger datagrams are lost on their way through common routers.
inline constexpr uint32_t MAX_DATAGRAM_SENT = 7600;
inline constexpr uint32_t MAX_DATAGRAM_RECEIVED = 10240;
