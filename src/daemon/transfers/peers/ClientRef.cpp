/*
 * Stores the client's ECID beside the pointer, 0 for nobody, so that references compare without
 * touching the client.
 */
#include "daemon/transfers/peers/ClientRef.h"

#include <utility>

#include "daemon/transfers/peers/UpDownClient.h"

CClientRef::CClientRef(std::shared_ptr<CUpDownClient> client)
    : m_client(std::move(client)), m_id(m_client ? m_client->GetECID() : 0)
{
}

CClientRef MakeClient(CTransfers& transfers, const CI2PAddress& dest)
{
	return CClientRef(std::make_shared<CUpDownClient>(transfers, dest));
}
