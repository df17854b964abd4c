#pragma once

#include <cstddef>
#include <memory>
#include <ranges>
#include <span>
#include <unordered_map>

#include "gui/mirror/MirrorChanges.h"
#include "libs/common/ByteOrder.h"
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
		const auto ids = std::views::keys(m_items);
		return {ids.begin(), ids.end()};
	}
	/// For loops: "const T&" one after another, in any order.
	[[nodiscard]] auto GetAll() const
	{
		return m_items |
		       std::views::transform([](const auto& entry) -> const T& { return *entry.second.object; });
	}

	/// The daemon is going to tell all objects anew, in one answer or several. What we have stays until it
	/// has been told, or EndAnew is called.
	void BeginAnew() { m_firstAnew = m_answer + 1; }
	/// What hasn't been told by now is gone.
	void EndAnew(MirrorChanges::Ids& touched)
	{
		ForgetOthers(m_firstAnew, touched);
		m_firstAnew = 0;
	}

protected:
	[[nodiscard]] T* Get(uint64_t id) { return const_cast<T*>(Find(id)); }

	/// Takes over an answer, which names every object that there is and tells what has changed; or else it
	/// names those that are gone.
	/// @param isItem whether a tag of this name is one of our objects
	/// @param make a new object for its tag, as a std::unique_ptr<T>
	/// @param update takes what the tag tells; when it throws, the rest of the object stays as it was
	/// @return how many objects are new
	template <typename IsItem, typename Make, typename Update>
	std::size_t TakeAnswer(
	    const CECTag& answer, MirrorChanges::Ids& touched, IsItem isItem, Make make, Update update)
	{
		++m_answer;
		std::size_t newCount = 0;
		std::size_t named = 0;
		for (const CECTag& tag : answer.GetChildren()) {
			if (!isItem(tag.GetTagName())) {
				continue;
			}
			const uint64_t id = tag.GetInt();
			Item& item = m_items[id];
			named += item.answer != m_answer ? 1 : 0;
			const bool isNew = item.object == nullptr || item.answer < m_firstAnew;
			item.answer = m_answer;
			if (isNew) {
				item.object = make(tag);
				item.object->id = static_cast<uint32_t>(id);
				++newCount;
			}
			if (isNew || !tag.GetChildren().empty()) {
				touched.push_back(id);
				TryUpdate(tag, *item.object, update);
			}
		}
		if (const CECTag* const gone = answer.GetTagByName(EC_TAG_GONE)) {
			Forget(gone->GetRawValue(), touched);
		} else if (m_firstAnew == 0 && named != m_items.size()) {
			ForgetOthers(m_answer, touched);
		}
		return newCount;
	}
	/// The same where all objects are made alike.
	/// @param name of their tags
	template <typename Update>
	std::size_t TakeAnswer(const CECTag& answer, MirrorChanges::Ids& touched, ECTagName name, Update update)
	{
		return TakeAnswer(
		    answer, touched, [name](uint16_t tag) { return tag == name; },
		    [](const CECTag& /*tag*/) { return std::make_unique<T>(); }, update);
	}

private:
	struct Item {
		std::unique_ptr<T> object;
		uint32_t answer = 0; ///< the last one that named it
	};

	/// One bad tag costs its object's update, not the program.
	template <typename Update>
	static void TryUpdate(const CECTag& tag, T& object, Update update)
	{
		try {
			update(tag, object);
		} catch (const CVarkException& error) {
			LOG_DEBUG(LogCategory::ExternalConnect, error.what());
		}
	}

	/// @param ids four bytes each; some are of other lists
	void Forget(std::span<const uint8_t> ids, MirrorChanges::Ids& touched)
	{
		constexpr std::size_t SIZE = sizeof(uint32_t);
		for (; ids.size() >= SIZE; ids = ids.subspan(SIZE)) {
			const uint64_t id = LoadBigEndian(ids.first(SIZE));
			if (m_items.erase(id) > 0) {
				touched.push_back(id);
			}
		}
	}

	/// @param answer since then they weren't named
	void ForgetOthers(uint32_t answer, MirrorChanges::Ids& touched)
	{
		std::erase_if(m_items, [&](const auto& entry) {
			const bool isGone = entry.second.answer < answer;
			if (isGone) {
				touched.push_back(entry.first);
			}
			return isGone;
		});
	}

	std::unordered_map<uint64_t, Item> m_items;
	uint32_t m_answer = 0;
	uint32_t m_firstAnew = 0; ///< the answer from which on all is told anew; 0 when that is over
};
