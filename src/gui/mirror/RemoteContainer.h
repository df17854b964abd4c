#pragma once

#include <cstddef>
#include <memory>
#include <unordered_map>

#include "gui/mirror/MirrorChanges.h"
#include "libs/common/Exceptions.h"
#include "libs/common/Log.h"
#include "libs/ec/cpp/ECTag.h"

/// One list of the daemon, as it last told it. Owns its objects: whoever keeps one for longer than an event
/// keeps its id.
template <typename T>
class CRemoteContainer {
public:
	/// Null when the daemon has it no longer.
	[[nodiscard]] const T* Find(uint64_t id) const
	{
		const auto found = m_items.find(id);
		return found == m_items.end() ? nullptr : found->second.object.get();
	}
	[[nodiscard]] std::size_t GetCount() const { return m_items.size(); }
	[[nodiscard]] MirrorChanges::Ids GetIds() const
	{
		MirrorChanges::Ids ids;
		ids.reserve(m_items.size());
		for (const auto& [id, item] : m_items) {
			ids.push_back(id);
		}
		return ids;
	}

protected:
	/// Takes over an answer, which names every object that there is and tells what has changed.
	/// @param isItem whether a tag of this name is one of our objects
	/// @param make a new object from its tag, as a std::unique_ptr<T>
	/// @param update takes what the tag tells
	template <typename IsItem, typename Make, typename Update>
	void TakeAnswer(
	    const CECTag& answer, MirrorChanges::Ids& touched, IsItem isItem, Make make, Update update)
	{
		++m_answer;
		for (const CECTag& tag : answer.GetChildren()) {
			if (!isItem(tag.GetTagName())) {
				continue;
			}
			const uint64_t id = tag.GetInt();
			Item& item = m_items[id];
			item.answer = m_answer;
			if (item.object == nullptr || !tag.GetChildren().empty()) {
				touched.push_back(id);
				TakeItem(item, tag, make, update);
			}
		}
		std::erase_if(m_items, [&](const auto& entry) {
			const bool isGone = entry.second.answer != m_answer;
			if (isGone) {
				touched.push_back(entry.first);
			}
			return isGone;
		});
	}

private:
	struct Item {
		std::unique_ptr<T> object;
		uint32_t answer = 0; ///< the last one that named it
	};

	/// One bad tag costs its object's update, not the program.
	template <typename Make, typename Update>
	void TakeItem(Item& item, const CECTag& tag, Make make, Update update)
	{
		try {
			if (item.object == nullptr) {
				item.object = make(tag);
			}
			update(tag, *item.object);
		} catch (const CVarkException& error) {
			AddLogLine(LogCategory::ExternalConnect, error.what());
		}
	}

	std::unordered_map<uint64_t, Item> m_items;
	uint32_t m_answer = 0;
};
