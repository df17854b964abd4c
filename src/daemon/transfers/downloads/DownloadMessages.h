#pragma once

class CMemFile;
class CUpDownClient;

// What a peer sends when we download from him. Each reads its message whole and throws for a broken or
// untimely one, which ends the connection.

// Answers to our questions about a file.
void OnFileReqAnsNoFile(CUpDownClient& client, CMemFile& in);
void OnFileStatus(CUpDownClient& client, CMemFile& in);
void OnReqFileNameAnswer(CUpDownClient& client, CMemFile& in);
void OnMultiPacketAnswer(CUpDownClient& client, CMemFile& in);
void OnHashSetAnswer(CUpDownClient& client, CMemFile& in);
void OnAnswerSources(CUpDownClient& client, CMemFile& in);
void OnAnswerSources2(CUpDownClient& client, CMemFile& in);
void OnFileDesc(CUpDownClient& client, CMemFile& in);

// Our place in his queue.
void OnQueueRank(CUpDownClient& client, CMemFile& in);
void OnQueueRanking(CUpDownClient& client, CMemFile& in);
void OnTaggedQueueRank(CUpDownClient& client, CMemFile& in);
void OnAcceptUploadReq(CUpDownClient& client, CMemFile& in);
void OnOutOfPartReqs(CUpDownClient& client, CMemFile& in);

// File data.
void OnSendingPart(CUpDownClient& client, CMemFile& in);
void OnCompressedPart(CUpDownClient& client, CMemFile& in);

// The hash tree, for corrupt parts.
void OnAICHFileHashAns(CUpDownClient& client, CMemFile& in);
void OnAICHAnswer(CUpDownClient& client, CMemFile& in);

// Datagrams that answer a re-ask.
void OnReaskAck(CUpDownClient& client, CMemFile& in);
void OnFileNotFound(CUpDownClient& client, CMemFile& in);
void OnQueueFull(CUpDownClient& client, CMemFile& in);
