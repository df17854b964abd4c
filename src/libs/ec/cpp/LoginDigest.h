#pragma once

#include <cstdint>

#include "data/MD4Hash.h"

class wxString;

/// What proves at the login that one knows the password, without telling it.
/// @param password as it is stored: in hexadecimal digits, of either case
/// @param salt the one that the daemon has sent to this connection
[[nodiscard]] CMD4Hash GetLoginDigest(const wxString& password, uint64_t salt);
