#pragma once

#include <cstdint>
#include <unordered_map>
#include <utility>

#include "libs/ec/cpp/ECValueMap.h"

/// What one remote control knows of each object that a kind of reply lists. It forgets an object that a reply
/// leaves out, and so do we: the object comes back with all its values.
class CObjTagMap {
public:
	/// The object stands in the reply that is being made.
	/// @param id its remote-control id
	[[nodiscard]] CECValueMap& GetValueMap(uint32_t id) { return Use(id).values; }
	/// Whether the object, which stands in the reply, was in the same state when this was last asked.
	[[nodiscard]] bool IsUnchanged(uint32_t id, uint64_t state)
	{
		return std::exchange(Use(id).state, state) == state;
	}
	[[nodiscard]] bool Contains(uint32_t id) const { return m_objects.contains(id); }
	/// The reply is complete.
	void EndReply()
	{
		std::erase_if(m_objects, [this](const auto& object) { return object.second.reply != m_reply; });
		++m_reply;
	}

private:
	struct Entry {
		CECValueMap values;
		uint64_t state = 0;
		uint32_t reply = 0; ///< the last one that had the object
	};

	Entry& Use(uint32_t id)
	{
		Entry& entry = m_objects[id];
		entry.reply = m_reply;
		return entry;
	}

	std::unordered_map<uint32_t, Entry> m_objects;
	uint32_t m_reply = 0;
};
