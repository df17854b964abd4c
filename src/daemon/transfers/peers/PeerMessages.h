#pragma once

class CMemFile;
class CUpDownClient;

// What any peer may send, whoever gives files to whom. Each reads its message whole and throws for a broken
// or untimely one, which ends the connection.

// Who he is.
void OnHelloAnswer(CUpDownClient& client, CMemFile& in);
void OnPeldaInfo(CUpDownClient& client, CMemFile& in);
void OnPeldaInfoAnswer(CUpDownClient& client, CMemFile& in);
void OnSecIdentState(CUpDownClient& client, CMemFile& in);
void OnPublicKey(CUpDownClient& client, CMemFile& in);
void OnSignature(CUpDownClient& client, CMemFile& in);

// Where he is, and where we are.
void OnChangeClientID(CUpDownClient& client, CMemFile& in);
void OnPublicIPReq(CUpDownClient& client, CMemFile& in);
void OnCallback(CUpDownClient& client, CMemFile& in);

// Chat.
void OnMessage(CUpDownClient& client, CMemFile& in);

// Looking through the files that the other one shares.
void OnAskSharedFiles(CUpDownClient& client, CMemFile& in);
void OnAskSharedFilesAnswer(CUpDownClient& client, CMemFile& in);
void OnAskSharedDirs(CUpDownClient& client, CMemFile& in);
void OnAskSharedDirsAnswer(CUpDownClient& client, CMemFile& in);
void OnAskSharedFilesDir(CUpDownClient& client, CMemFile& in);
void OnAskSharedFilesDirAnswer(CUpDownClient& client, CMemFile& in);
void OnAskSharedDeniedAnswer(CUpDownClient& client, CMemFile& in);

/// Messages that are known and mean nothing to us.
void OnIgnored(CUpDownClient& client, CMemFile& in);
