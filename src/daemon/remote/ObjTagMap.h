#pragma once

#include <cstdint>
#include <unordered_map>

#include "libs/ec/cpp/ECValueMap.h"

/// What one remote control knows of each object that a kind of reply lists. It forgets an object that a reply
/// leaves out, and so do we: the object comes back with all its values.
class CObjTagMap {
public:
	[[nodiscard]] bool Knows(uint32_t id) const { return m_objects.contains(id); }
	/// The object stands in the reply that is being made. Null when the remote control doesn't know it yet.
	/// @param id its remote-control id
	[[nodiscard]] CECValueMap* FindValueMap(uint32_t id)
	{
		const auto found = m_objects.find(id);
		return found == m_objects.end() ? nullptr : &Use(found->second);
	}
	/// The same, for an object that may be new.
	[[nodiscard]] CECValueMap& GetValueMap(uint32_t id) { return Use(m_objects[id]); }
	/// The reply is complete. False when it has left objects out.
	/// @param isWhole otherwise it is only about some objects, and the remote control remembers the others
	bool EndReply(bool isWhole = true)
	{
		const bool areAllThere = !isWhole || m_used == m_objects.size();
		if (!areAllThere) {
			std::erase_if(m_objects, [this](const auto& object) { return object.second.reply != m_reply; });
		}
		++m_reply;
		m_used = 0;
		return areAllThere;
	}

private:
	struct Entry {
		CECValueMap values;
		uint32_t reply = 0; ///< the last one that had the object
	};

	CECValueMap& Use(Entry& entry)
	{
		m_used += entry.reply != m_reply ? 1 : 0;
		entry.reply = m_reply;
		return entry.values;
	}

	std::unordered_map<uint32_t, Entry> m_objects;
	uint32_t m_reply = 1;
	std::size_t m_used = 0; ///< objects in the reply that is being made
};
