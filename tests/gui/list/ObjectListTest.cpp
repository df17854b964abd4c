#include "gui/list/ObjectList.h"

#include <gtest/gtest.h>

#include "support/EventLoop.h"
#include "support/window/Screen.h"

namespace {

constexpr int LIST = 4711;

struct Fruit {
	wxString name;
	uint64_t weight;
};

using FruitList = CObjectList<Fruit>;

std::vector<CListColumn<Fruit>> GetColumns()
{
	return {
	    {"Name", 200, "N", [](const Fruit& f) { return f.name; }, By(&Fruit::name)},
	    {"Weight", 60, "W", [](const Fruit& f) { return wxString() << f.weight << " g"; },
	        By(&Fruit::weight)},
	};
}

/// A window with a list of fruits, which tests change as answers of the daemon would.
class Fruits : public ::testing::Test {
protected:
	const Fruit* Find(RowId id) const
	{
		const auto found = fruits.find(id);
		return found == fruits.end() ? nullptr : &found->second;
	}

	[[nodiscard]] std::string GetNames() const
	{
		std::string names;
		for (const RowId row : list.GetRows().GetRows()) {
			names += Find(row)->name.utf8_string() + " ";
		}
		return names;
	}

	EventLoop loop;
	std::map<RowId, Fruit> fruits{{1, {"pear", 180}}, {2, {"Apple", 150}}, {3, {"quince", 300}}};
	TestWindow window{[this](wxWindow* parent) {
		return new FruitList(parent, LIST, "", GetColumns(), [this](RowId id) { return Find(id); });
	}};
	FruitList& list = window.Get<FruitList>(LIST);
};

} // namespace

TEST_F(Fruits, ChangedOnesMoveAndThoseThatAreGoneLeave)
{
	list.SetItems(std::vector<RowId>{1, 2, 3});
	EXPECT_EQ(GetNames(), "Apple pear quince ");
	list.SelectItems({1});

	fruits[1].name = "Zibarte";
	fruits[4] = {"banana", 120};
	fruits.erase(2);
	list.UpdateItems(std::vector<RowId>{1, 2, 4});
	EXPECT_EQ(GetNames(), "banana quince Zibarte ");
	EXPECT_EQ(list.GetSelectedItems(), std::vector<RowId>{1});
}
