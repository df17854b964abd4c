/*
 * Tells whether a source is ourselves, by either of our destinations.
 */
#include "daemon/net/OwnNode.h"

bool OwnNode::IsOurs(const CI2PAddress& source) const
{
	// An invalid source is nobody, even while our own destinations are invalid too.
	return source.IsValid() && (source == streamDest || source == datagramDest);
}
