#pragma once

class CI2PAddress;
class CMemFile;
class CTransfers;
class CUpDownClient;

// What a peer sends when he wants a file from us. Each reads its message whole and throws for a broken or
// untimely one, which ends the connection.

// Questions about a file.
void OnRequestFileName(CUpDownClient& client, CMemFile& in);
void OnSetReqFileID(CUpDownClient& client, CMemFile& in);
void OnHashSetRequest(CUpDownClient& client, CMemFile& in);
void OnMultiPacket(CUpDownClient& client, CMemFile& in);
void OnMultiPacketExt(CUpDownClient& client, CMemFile& in);
/// Of those who came while the shared directories were looked through.
void AnswerEarlyRequests(const CTransfers& transfers);
void OnRequestSources(CUpDownClient& client, CMemFile& in);
void OnRequestSources2(CUpDownClient& client, CMemFile& in);
void OnAICHFileHashReq(CUpDownClient& client, CMemFile& in);
void OnAICHRequest(CUpDownClient& client, CMemFile& in);

// His slot.
void OnStartUploadReq(CUpDownClient& client, CMemFile& in);
void OnRequestParts(CUpDownClient& client, CMemFile& in);
void OnTaggedRequestParts(CUpDownClient& client, CMemFile& in);
void OnCancelTransfer(CUpDownClient& client, CMemFile& in);
void OnEndOfDownload(CUpDownClient& client, CMemFile& in);

/// A datagram: he still waits for the file.
void OnReaskFilePing(CTransfers& transfers, const CI2PAddress& sender, CMemFile& in);
