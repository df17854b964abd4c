#pragma once

#include "daemon/transfers/messages/PartStatus.h"

class CKnownFile;
class CMD4Hash;
class CPartFile;
class CTransfers;
class CUpDownClient;

/// The file that a peer asks for: a shared one, or a download of which there may be whole parts. Null when he
/// can't have it.
[[nodiscard]] CKnownFile* FindRequestedFile(const CTransfers& transfers, const CMD4Hash& hash);

/// He asks for this file from now on, and may be a source of our own download of it.
void SetRequestedFile(CUpDownClient& client, CKnownFile& file);

/// The download that it is; null for a complete file.
[[nodiscard]] const CPartFile* AsDownload(const CKnownFile& file);

/// Which parts of it we have, as messages tell it; none for all of them.
[[nodiscard]] PartStatus GetPartStatus(const CKnownFile& file);
