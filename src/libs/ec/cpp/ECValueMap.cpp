#include "libs/ec/cpp/ECValueMap.h"

#include <algorithm>
#include <array>
#include <functional>
#include <span>
#include <string_view>

#include "libs/common/Bytes.h"
#include "libs/ec/cpp/ECBody.h"

namespace {

/// There are millions of values, which are only compared: links and paths needn't be kept for that.
CECBytes Shorten(std::span<const uint8_t> value)
{
	constexpr std::size_t MAX_KEPT = 16; // takes no memory of its own
	if (value.size() <= MAX_KEPT) {
		return CECBytes(value);
	}
	const std::array<uint64_t, 2> number{
	    std::hash<std::string_view>()(AsCharacters(value)), uint64_t{value.size()}};
	return CECBytes(std::span(reinterpret_cast<const uint8_t*>(number.data()), sizeof number));
}

} // namespace

bool CECValueMap::Update(const CECTag& tag)
{
	const bool hasChildren = !tag.GetChildren().empty();
	Entry current{hasChildren ? Shorten(WriteTag(tag)) : Shorten(tag.GetRawValue()), tag.GetTagName(),
	    tag.GetType(), hasChildren};

	const auto known = std::ranges::lower_bound(m_entries, current.name, {}, &Entry::name);
	if (known == m_entries.end() || known->name != current.name) {
		const auto place = known - m_entries.begin();
		constexpr std::size_t STEP = 4; // doubling would waste much, as objects have few values
		if (m_entries.size() == m_entries.capacity()) {
			m_entries.reserve(m_entries.size() + STEP);
		}
		m_entries.insert(m_entries.begin() + place, std::move(current));
		return true;
	}
	if (*known == current) {
		return false;
	}
	*known = std::move(current);
	return true;
}
