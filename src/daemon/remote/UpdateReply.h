#pragma once

#include <cstddef>
#include <cstdint>

#include "daemon/remote/ObjTagMap.h"
#include "libs/ec/cpp/ECTag.h"

/// Fills an answer that names every object that there is, so that the remote control forgets all others; or
/// only those with news. It stays short enough to be sent: what is new to the remote control, and then also
/// what has changed, waits for the next answers.
class CUpdateReply {
public:
	/// New objects are listed until the answer has so many bytes. That takes a fiftieth of a second, in which
	/// everybody else has to wait, and to look through the known ones may take as long.
	static constexpr std::size_t MAX_NEW = std::size_t{768} << 10;
	/// But so many at least, if there are: fewer tell our window that it has them all.
	static constexpr std::size_t LEAST_NEW = 128;
	/// And changes until it has so many.
	static constexpr std::size_t MAX_CHANGES = std::size_t{2} << 20;
	/// In one list; the answer itself has room for three more.
	static constexpr std::size_t MAX_OBJECTS = CECTag::MAX_CHILDREN - 3;

	/// @param maxNew in place of MAX_NEW, for a slow line
	explicit CUpdateReply(CObjTagMap& known, bool hasOnlyNews = false, std::size_t maxNew = MAX_NEW)
	    : m_known(known), m_hasOnlyNews(hasOnlyNews), m_maxNew(maxNew)
	{
	}

	/// Whether something new has to wait for the next answer.
	[[nodiscard]] bool IsFull() const { return m_isFull; }
	/// In bytes, before they are compressed.
	[[nodiscard]] std::size_t GetSize() const { return m_size; }

	/// So many objects will be added to the same list later in any case.
	void KeepRoom(std::size_t count) { m_keptRoom = count; }

	/// Lists an object.
	/// @param list to which its tag is added
	/// @param makeTag gets what the remote control knows of the object, and whether that is nothing; not
	/// called for one that has to wait
	template <typename Function>
	void Add(CECTag& list, ECTagName name, uint32_t id, Function makeTag)
	{
		const std::size_t room = MAX_OBJECTS - (m_hasOnlyNews ? 1 : 0); // news also name who is gone
		const bool isListFull = list.GetChildren().size() + m_keptRoom >= room;
		if (isListFull && !m_hasOnlyNews) {
			return;
		}
		CECValueMap* known = m_known.FindValueMap(id);
		const bool isNew = known == nullptr;
		if (isNew) {
			m_isFull =
			    m_isFull || isListFull || m_size > MAX_NEW || (m_size > m_maxNew && m_newCount >= LEAST_NEW);
			if (m_isFull) {
				return;
			}
			++m_newCount;
			known = &m_known.GetValueMap(id);
		}
		CECTag tag = isListFull || m_size > MAX_CHANGES ? CECTag(name, id) : makeTag(*known, isNew);
		if (m_hasOnlyNews && !isNew && tag.GetChildren().empty()) {
			return;
		}
		m_size += tag.GetTagLen();
		list.AddTag(std::move(tag));
	}

private:
	CObjTagMap& m_known;
	bool m_hasOnlyNews;
	std::size_t m_maxNew;
	std::size_t m_keptRoom = 0;
	std::size_t m_size = 0;
	std::size_t m_newCount = 0;
	bool m_isFull = false; ///< something new has to wait, and so has all that is new behind it
};
