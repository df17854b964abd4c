#pragma once

/// Why a stream has ended, other than by us. The numbers stand in log lines.
enum StreamError : int {
	ZQS_OK = 0,
	ZQS_ERR_BAD_PROTOCOL = 1,  ///< a packet of a protocol that no stream carries
	ZQS_ERR_TOO_BIG = 2,       ///< a packet that is too large, or of no size
	ZQS_ERR_OBFUSCATION = 3,   ///< the two sides don't have the same keys
	ZQS_ERR_PLAIN_REFUSED = 4, ///< no obfuscation, which we require
	ZQS_ERR_PACKET = 5,        ///< the content of a packet makes no sense
	ZQS_LOST = 0xFEFF,         ///< the other side, or the router, has closed it
};
