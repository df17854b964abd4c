#include "data/AICHHash.h"

#include <algorithm>

#include "data/Encoders.h"
#include "data/SafeFile.h"

CAICHHash::CAICHHash(const uint8_t* bytes)
{
	std::copy_n(bytes, HASHSIZE, m_bytes.begin());
}

void CAICHHash::Read(CFileDataIO& file)
{
	file.Read(m_bytes.data(), HASHSIZE);
}

void CAICHHash::Write(CFileDataIO& file) const
{
	file.Write(m_bytes.data(), HASHSIZE);
}

wxString CAICHHash::GetString() const
{
	return EncodeBase32(m_bytes);
}

bool CAICHHash::DecodeBase32(const wxString& text)
{
	const std::vector<uint8_t> bytes = ::DecodeBase32(text);
	if (text.length() != HASHSIZE * 8 / 5 || bytes.size() != HASHSIZE) {
		return false;
	}
	std::ranges::copy(bytes, m_bytes.begin());
	return true;
}
