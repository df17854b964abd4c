/*
 * Sends the daemon two orders about its address filter through the mirror.
 */
#include "gui/mirror/IPFilterRem.h"

#include "gui/mirror/Mirror.h"

void CIPFilterRem::Update(const wxString& url)
{
	m_mirror.Do({EC_OP_IPFILTER_UPDATE, {CECTag(EC_TAG_STRING, url)}});
}

void CIPFilterRem::Reload()
{
	m_mirror.Do(CECPacket(EC_OP_IPFILTER_RELOAD));
}
