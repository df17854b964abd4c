/*
 * Fills an answer object by object until one frame can take no more. Callers ask IsWanted first,
 * stop at the first Add that returns false, and then Take the packet.
 */
#include "daemon/remote/ListReply.h"

#include <utility>

#include <wx/intl.h>

#include "daemon/remote/Requests.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/ec/cpp/ECBody.h"

CListReply::CListReply(ECOpCode opcode, const CECPacket& request, ECTagName name)
    : m_reply(opcode), m_wanted(GetIds(request, name))
{
}

bool CListReply::Add(CECTag&& object)
{
	constexpr std::size_t MAX_SIZE = MAX_FRAME_BODY - 16; // the rest is for the answer itself
	const std::size_t count = m_reply.GetChildren().size();
	// A refused object stays in the sum, so after one that was too big a smaller one is refused
	// too. The answer is thus the start of the list, without holes.
	m_size += CECTag::GetHeaderLen(true) + object.GetTagLen();
	if (m_size > MAX_SIZE || count == CECTag::MAX_CHILDREN) {
		static bool isTold = false; // some ask for the same list again and again
		if (!std::exchange(isTold, true)) {
			AddLogLine(
			    CFormat(_("A remote control wants a long list. Only the first %u fit into the answer.")) %
			        count,
			    LOG_CRITICAL);
		}
		return false;
	}
	m_reply.AddTag(std::move(object));
	return true;
}
