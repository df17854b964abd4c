/*
 * Turns a number into dotted text for the toolkit to parse: 0x0100007F becomes 127.0.0.1.
 */
#include "libs/i2p/IPV4Address.h"

#include "libs/common/Format.h"

bool tarvoIPV4Address::Hostname(uint32_t address)
{
	if (address == 0) {
		return false;
	}
	return Hostname((CFormat("%u.%u.%u.%u") % (address & 0xFF) % (address >> 8 & 0xFF) %
	                 (address >> 16 & 0xFF) % (address >> 24))
	                    .GetString());
}
