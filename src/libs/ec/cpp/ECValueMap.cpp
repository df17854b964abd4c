#include "libs/ec/cpp/ECValueMap.h"

#include <algorithm>
#include <functional>
#include <string_view>
#include <utility>

#include <wx/string.h>

#include "libs/common/Bytes.h"
#include "libs/ec/cpp/ECBody.h"

uint64_t CECValueMap::DigestOf(std::span<const uint8_t> bytes)
{
	return std::hash<std::string_view>()(AsCharacters(bytes));
}

uint64_t CECValueMap::DigestOf(const wxString& text)
{
	return std::hash<std::wstring_view>()({text.wx_str(), text.length()});
}

uint64_t CECValueMap::DigestOf(const std::string& text)
{
	return std::hash<std::string>()(text);
}

uint64_t CECValueMap::DigestOf(const CMD4Hash& hash)
{
	return DigestOf(std::span(hash.GetHash(), MD4HASH_LENGTH));
}

uint64_t CECValueMap::DigestOf(const CI2PAddress& destination)
{
	return destination.IsValid() ? DigestOf(std::span<const uint8_t>(destination.GetRaw())) : 0;
}

bool CECValueMap::Update(const CECTag& tag)
{
	const std::vector<uint8_t> bytes = WriteTag(tag);
	return Remember(tag.GetTagName(), DigestOf(std::span<const uint8_t>(bytes)));
}

bool CECValueMap::Forget(uint16_t name)
{
	const auto hasName = [name](uint64_t value) { return static_cast<uint16_t>(value) == name; };
	return std::erase_if(m_values, hasName) > 0;
}

bool CECValueMap::Remember(uint16_t name, uint64_t digest)
{
	const uint64_t current = (digest & ~uint64_t{0xFFFF}) | name;
	const auto nameOf = [](uint64_t value) { return static_cast<uint16_t>(value); };
	if (m_next >= m_values.size() || nameOf(m_values[m_next]) != name) {
		m_next = static_cast<std::size_t>(std::ranges::find(m_values, name, nameOf) - m_values.begin());
	}
	if (m_next == m_values.size()) {
		constexpr std::size_t STEP = 20; // as many as a shared file has: nearly all objects are such
		if (m_values.size() == m_values.capacity()) {
			m_values.reserve(m_values.size() + STEP);
		}
		m_values.push_back(current);
		++m_next;
		return true;
	}
	return std::exchange(m_values[m_next++], current) != current;
}
