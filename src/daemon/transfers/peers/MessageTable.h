#pragma once

#include <cstdint>

class CMemFile;
class CUpDownClient;

/// Whether it brings bytes of a file.
[[nodiscard]] bool IsFileData(uint8_t protocol, uint8_t opcode);

/// Calls the function for this kind of message, after it was logged and counted. A message that we don't know
/// is dropped. Throws what the function throws, and CInvalidPacket for a message that comes before its time.
void HandleMessage(CUpDownClient& client, uint8_t protocol, uint8_t opcode, CMemFile& in);
