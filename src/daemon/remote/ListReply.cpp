#include "daemon/remote/ListReply.h"

#include <wx/intl.h>

#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/ec/cpp/ECBody.h"

bool CListReply::Add(CECTag&& object)
{
	constexpr std::size_t MAX_SIZE = MAX_FRAME_BODY - 16; // the rest is for the answer itself
	const std::size_t count = m_reply.GetChildren().size();
	m_size += CECTag::GetHeaderLen(true) + object.GetTagLen();
	if (m_size > MAX_SIZE || count == CECTag::MAX_CHILDREN) {
		AddLogLine(
		    CFormat(_("A remote control wants a list of %u files. Only the first %u fit into the answer.")) %
		        m_total % count,
		    LOG_CRITICAL);
		return false;
	}
	m_reply.AddTag(std::move(object));
	return true;
}
