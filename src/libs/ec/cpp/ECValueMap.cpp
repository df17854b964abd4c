#include "libs/ec/cpp/ECValueMap.h"

#include <algorithm>

#include "libs/ec/cpp/ECBody.h"

bool CECValueMap::Update(const CECTag& tag)
{
	const bool hasChildren = !tag.GetChildren().empty();
	Entry current{hasChildren ? CECBytes(WriteTag(tag)) : CECBytes(tag.GetRawValue()), tag.GetTagName(),
	    tag.GetType(), hasChildren};

	const auto known = std::ranges::lower_bound(m_entries, current.name, {}, &Entry::name);
	if (known == m_entries.end() || known->name != current.name) {
		m_entries.insert(known, std::move(current));
		return true;
	}
	if (*known == current) {
		return false;
	}
	*known = std::move(current);
	return true;
}
