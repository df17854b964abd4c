#include "daemon/transfers/downloads/PartFile.h"

#include "daemon/files/PartData.h"

CPartFile::CPartFile(CTransfers& transfers) : m_transfers(transfers) {}

CPartFile::~CPartFile() = default;

bool CPartFile::IsPartFile() const
{
	return true;
}
