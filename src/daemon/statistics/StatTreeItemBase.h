#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include <wx/string.h>

#include "libs/ec/cpp/ECTag.h"

/// One line of the statistics tree. Its label is a format text that a remote control translates and fills
/// with the values. Main thread only.
class CStatTreeItemBase {
public:
	enum Flags : unsigned {
		SORTED = 0x01,         ///< children stand in descending order of their ids
		PERCENTAGE = 0x02,     ///< a counter shows its share of the parent's count as well
		HIDE_WHEN_ZERO = 0x04, ///< the whole branch is left out while there is nothing to show
		CAPPED = 0x10,         ///< shows no more children than the remote control asks for
	};

	explicit CStatTreeItemBase(const wxString& label, unsigned flags = 0);
	virtual ~CStatTreeItemBase() = default;
	CStatTreeItemBase(const CStatTreeItemBase&) = delete;
	CStatTreeItemBase& operator=(const CStatTreeItemBase&) = delete;

	/// @param skipOneLevel the child's percentage refers to this item's own parent
	template <typename Item>
	Item& AddChild(std::unique_ptr<Item> child, uint32_t id = 0, bool skipOneLevel = false)
	{
		Item& added = *child;
		Insert(std::move(child), id, skipOneLevel);
		return added;
	}

	/// Puts the children that were made for what peers report (their ids lie from 256 to 2^31 - 1) in
	/// descending order of their counts, between the others.
	void SortChildren();

	/// What a parent's percentages and the order of the children go by.
	[[nodiscard]] virtual uint64_t GetCount() const { return 0; }

	/// The item with everything below it; nothing while it is hidden.
	/// @param limit for capped items; 0 is none
	[[nodiscard]] std::optional<CECTag> CreateECTag(unsigned limit, std::chrono::milliseconds now) const;

protected:
	[[nodiscard]] bool HasFlag(Flags flag) const { return (m_flags & flag) != 0; }
	[[nodiscard]] const CStatTreeItemBase* GetParent() const { return m_parent; }

	[[nodiscard]] virtual bool IsVisible() const { return true; }
	virtual void AddECValues(CECTag&, std::chrono::milliseconds) const {}

private:
	void Insert(std::unique_ptr<CStatTreeItemBase> child, uint32_t id, bool skipOneLevel);
	[[nodiscard]] static bool ChildLess(const CStatTreeItemBase& a, const CStatTreeItemBase& b);

	wxString m_label;
	unsigned m_flags;
	uint32_t m_id = 0;                                          ///< the parent's name for it
	uint32_t m_uniqueId;                                        ///< a remote control's name for it
	const CStatTreeItemBase* m_parent = nullptr;                ///< to whom the percentage refers
	std::vector<std::unique_ptr<CStatTreeItemBase>> m_children; ///< as they are shown
};
