/*
 * Times a list of 100,000 rows as it is filled, selected, sorted and partly changed. The list is
 * given only row ids and gets the data of a row through a lookup in the map that FileList owns.
 * Each benchmark has a FileList of its own and paints within the timed part, so drawing counts.
 * Fill and SelectAll undo their work while the timer is paused.
 */
#include <malloc.h>

#include <benchmark/benchmark.h>

#include "Toolkit.h"
#include "gui/list/ObjectList.h"
#include "support/EventLoop.h"
#include "support/window/Screen.h"

namespace {

constexpr int LIST = 4711;
constexpr RowId FILES = 100'000;

struct File {
	wxString name;
	uint64_t size;
};

std::vector<CListColumn<File>> GetColumns()
{
	std::vector<CListColumn<File>> columns{
	    {"File Name", 260, "N", [](const File& f) { return f.name; }, By(&File::name)}};
	for (int i = 0; i < 12; ++i) {
		columns.push_back({wxString::Format("Size %d", i), 50, "",
		    [](const File& f) {
			    return wxString::Format("%llu MB", static_cast<unsigned long long>(f.size));
		    },
		    By(&File::size)});
	}
	return columns;
}

/// Many begin alike, as those of real collections do.
wxString GetName(unsigned number)
{
	static const std::vector<wxString> words{"the", "Lectures on", "Field Recordings", "Atlas of", "old",
	    "Concert", "a", "Radio Play", "My", "Symphony", "Holiday", "Letters from", "Journey to", "Night",
	    "Open", "Queen"};
	// The lowest four bits choose the first word, the next four the second, and the rest is
	// written in hex, so different numbers give different names.
	const wxString& first = words[number % words.size()];
	const wxString& second = words[number / 16 % words.size()];
	return wxString::Format("%s %s %x.mkv", first, second, number / 256);
}

/// A list of so many files on a screen that nobody sees.
class FileList {
public:
	FileList()
	{
		for (RowId id = 0; id < FILES; ++id) {
			// The factor is odd, so different ids stay different in 32 bits. Id 1 becomes
			// 2654435761, hex 9e3779b1: "Lectures on Letters from 9e3779.mkv" with size 761.
			const auto mixed = static_cast<unsigned>(id * 2654435761U);
			m_files[id] = {GetName(mixed), mixed % 5000};
			ids.push_back(id);
		}
	}

	// Eight characters replace eight, so names keep their length however often they change.
	void Change(RowId id) { m_files[id].name = "Changed " + m_files[id].name.Mid(8); }

	std::vector<RowId> ids;

private:
	// The order of the members counts: the window needs toolkit, loop and map, and is destroyed
	// before them. The list comes last because it is looked up in the window.
	const wxInitializer& m_toolkit = StartToolkit();
	EventLoop m_loop;
	std::unordered_map<RowId, File> m_files;
	TestWindow m_window{[this](wxWindow* parent) {
		return new CObjectList<File>(parent, LIST, "", GetColumns(), [this](RowId id) {
			const auto found = m_files.find(id);
			return found == m_files.end() ? nullptr : &found->second;
		});
	}};

public:
	CObjectList<File>& list = m_window.Get<CObjectList<File>>(LIST);
};

/// Until the window shows it.
void Paint(FileList& files)
{
	files.list.Update();
	PaintAll();
}

void Fill(benchmark::State& state)
{
	FileList files;
	// Taken when the window exists, so the counter shows what the rows add.
	const std::size_t before = mallinfo2().uordblks;
	for (auto _ : state) {
		files.list.SetItems(files.ids);
		Paint(files);
		state.PauseTiming();
		state.counters["bytes"] = static_cast<double>(mallinfo2().uordblks - before);
		files.list.SetItems(std::vector<RowId>());
		state.ResumeTiming();
	}
}
BENCHMARK(Fill)->Unit(benchmark::kMillisecond);

void SelectAll(benchmark::State& state)
{
	FileList files;
	files.list.SetItems(files.ids);
	for (auto _ : state) {
		files.list.SelectItems(files.ids);
		Paint(files);
		state.PauseTiming();
		files.list.SelectItems({});
		state.ResumeTiming();
	}
}
BENCHMARK(SelectAll)->Unit(benchmark::kMillisecond);

/// All rows stay selected.
void Sort(benchmark::State& state)
{
	FileList files;
	files.list.SetItems(files.ids);
	files.list.SelectItems(files.ids);
	std::size_t column = 0;
	for (auto _ : state) {
		// Starts with column 1 and then alternates, so each round has to sort anew.
		column = 1 - column;
		files.list.SetSorting({column});
		Paint(files);
	}
}
BENCHMARK(Sort)->Unit(benchmark::kMillisecond);

void Change1000(benchmark::State& state)
{
	FileList files;
	files.list.SetItems(files.ids);
	std::vector<RowId> changed;
	for (auto _ : state) {
		state.PauseTiming();
		changed.clear();
		for (int i = 0; i < 1000; ++i) {
			// A row can be drawn twice, so 1000 is the upper limit of different rows.
			changed.push_back(static_cast<RowId>(std::rand()) % FILES);
			files.Change(changed.back());
		}
		state.ResumeTiming();
		files.list.UpdateItems(changed);
		Paint(files);
	}
}
BENCHMARK(Change1000)->Unit(benchmark::kMillisecond);

} // namespace
