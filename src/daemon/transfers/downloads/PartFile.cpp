#include "daemon/transfers/downloads/PartFile.h"

#include "daemon/files/PartData.h"

CPartFile::CPartFile(CTransfers& transfers) : m_transfers(transfers) {}

CPartFile::~CPartFile() = default;

void CPartFile::AddServerSources(
    std::span<const ServerSource> /*sources*/, const CI2PAddress& /*server*/, SourceOrigin /*origin*/)
{
}

PartFileStatus CPartFile::GetStatus(bool /*storedOnly*/) const
{
	return PartFileStatus::Empty;
}

bool CPartFile::IsPartFile() const
{
	return true;
}
