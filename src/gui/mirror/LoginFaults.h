#pragma once

#include <cstdint>
#include <system_error>

#include <wx/string.h>

class CECPacket;

// Why there is no login, in words that tell the user what to do about it.

/// What can't be right, or nothing.
/// @param port 0 when the user has typed none
[[nodiscard]] wxString FindLoginFault(const wxString& host, uint16_t port, const wxString& password);
/// @param error when nobody has taken the connection
[[nodiscard]] wxString DescribeUnreachable(const std::error_code& error, const wxString& host, uint16_t port);
/// @param hasAnswered the connection was taken, and some bytes have come, but no sensible ones
[[nodiscard]] wxString DescribeStranger(bool hasAnswered);
/// @param refusal the daemon's answer
/// @param protocolVersion ours
[[nodiscard]] wxString DescribeRefusal(const CECPacket& refusal, uint16_t protocolVersion);
