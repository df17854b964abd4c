#include "gui/mirror/IPFilterRem.h"

#include "gui/mirror/Mirror.h"

void CIPFilterRem::Update(const wxString& url)
{
	CECPacket packet(EC_OP_IPFILTER_UPDATE);
	packet.AddTag(CECTag(EC_TAG_STRING, url));
	m_mirror.Do(packet);
}

void CIPFilterRem::Reload()
{
	m_mirror.Do(CECPacket(EC_OP_IPFILTER_RELOAD));
}
