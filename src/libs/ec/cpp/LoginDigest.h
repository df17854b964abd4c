#pragma once

#include <cstdint>

#include "data/MD4Hash.h"

class wxString;

/// What proves at the login that one knows the password, without telling it.
/// @param password as it is stored: in hexadecimal digits, of either case
/// @param salt the one that the daemon has sent to this connection
[[nodiscard]] CMD4Hash GetLoginDigest(const wxString& password, uint64_t salt);

/// The same for the daemon. No salt makes a remote control tell this one, or whoever only pretends to be the
/// daemon could let it answer its own challenge.
[[nodiscard]] CMD4Hash GetDaemonDigest(const wxString& password, uint64_t challenge);
