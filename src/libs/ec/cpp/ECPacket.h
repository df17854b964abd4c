#pragma once

#include "libs/ec/cpp/ECTag.h"

/// One message: an opcode and the tags below it.
class CECPacket : public CECTag {
public:
	/// A level other than the full one is written down as the first child.
	explicit CECPacket(uint8_t opcode, ECDetailLevel detail = EC_DETAIL_FULL);
	/// With these tags below it, be it ours or as a peer sent it.
	CECPacket(uint8_t opcode, std::vector<CECTag> children);

	[[nodiscard]] uint8_t GetOpCode() const { return m_opCode; }
	[[nodiscard]] ECDetailLevel GetDetailLevel() const;

private:
	uint8_t m_opCode;
};
