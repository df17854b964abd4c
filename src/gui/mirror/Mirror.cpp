#include "gui/mirror/Mirror.h"

#include "libs/common/Log.h"

namespace {

void LogRefusal(const CECPacket& reply)
{
	AddLogLine(reply.GetTagByNameSafe(EC_TAG_STRING).GetStringData(), LOG_CRITICAL);
}

} // namespace

void CMirror::Ask(const CECPacket& question, CCore::OnReply onReply)
{
	m_core.SendRequest(question, [onReply = std::move(onReply)](const CECPacket& reply) {
		if (reply.GetOpCode() == EC_OP_FAILED) {
			LogRefusal(reply);
		} else {
			onReply(reply);
		}
	});
}

void CMirror::Do(const CECPacket& command, OnRefused onRefused)
{
	m_core.SendRequest(command, [onRefused = std::move(onRefused)](const CECPacket& reply) {
		if (reply.GetOpCode() != EC_OP_FAILED) {
			return;
		}
		if (onRefused) {
			onRefused(reply.GetTagByNameSafe(EC_TAG_STRING).GetStringData());
		} else {
			LogRefusal(reply);
		}
	});
}

void CMirror::RequestUpdate()
{
	if (m_isUpdateDue) {
		return;
	}
	m_isUpdateDue = true;
	m_core.SendRequest(CECPacket(EC_OP_GET_UPDATE, EC_DETAIL_INC_UPDATE), [this](const CECPacket& answer) {
		m_isUpdateDue = false;
		OnUpdate(answer);
	});
}

void CMirror::OnUpdate(const CECPacket& answer)
{
	if (answer.GetOpCode() !=
	    EC_OP_SHARED_FILES) { // a refusal names no objects: all that we have would be gone
		LogRefusal(answer);
		return;
	}
	MirrorChanges changes;
	knownfiles.ProcessUpdate(answer, changes);
	NotifyObservers(changes);
}
