/*
 * Times the main window with long lists: updates, sorting, keys, filters, graphs, resizing and
 * changes of page. Window connects a mirror to a fake core, feeds it all files and clients in one
 * answer, opens a page and paints it, so the timed loops start with a complete window. The
 * benchmarks then act on the mirror, the frame or its controls and end each round with Paint, so
 * that drawing counts. The macro at the end registers a function for one page.
 */
#include <benchmark/benchmark.h>
#include <wx/checkbox.h>
#include <wx/notebook.h>
#include <wx/textctrl.h>

#include "Toolkit.h"
#include "gui/list/VarkListCtrl.h"
#include "gui/mirror/FakeCore.h"
#include "gui/mirror/Mirror.h"
#include "gui/mirror/WindowConfig.h"
#include "gui/search/SearchIds.h"
#include "gui/shared/SharedIds.h"
#include "gui/transfers/TransferIds.h"
#include "gui/window/TarvoDlg.h"
#include "libs/common/Format.h"
#include "support/EventLoop.h"
#include "support/window/Screen.h"

namespace {

constexpr uint32_t DOWNLOADS = 10'000;
constexpr uint32_t FILES = 75'000; ///< with the downloads
constexpr uint32_t CLIENTS = 2'000;
constexpr uint32_t CATEGORIES = 4;

// Ids 1 to 10,000 are downloads, those up to 75,000 other shared files. Updates use the same rule,
// so a file keeps the kind of tag it was first told with.
ECTagName NameOf(uint32_t id)
{
	return id <= DOWNLOADS ? EC_TAG_PARTFILE : EC_TAG_KNOWNFILE;
}

CECTag NewFile(uint32_t id)
{
	// Wraps at 32 bits, but as the factor is odd, different ids give different numbers and so
	// different hashes. Odd ids stay odd: file 1 is "A name of usual length 9e3779b1.avi", file 2
	// begins with "Names".
	const uint32_t mixed = id * 2654435761U;
	CMD4Hash hash;
	std::memcpy(hash.GetHash(), &mixed, sizeof(mixed));
	std::vector<CECTag> values{
	    CECTag(EC_TAG_PARTFILE_NAME,
	        CFormat("%s of usual length %x.avi") % (mixed % 2 ? "A name" : "Names") % mixed),
	    CECTag(EC_TAG_PARTFILE_HASH, hash),
	    CECTag(EC_TAG_PARTFILE_SIZE_FULL, uint64_t{700'000'000} + mixed),
	    CECTag(EC_TAG_KNOWNFILE_FILENAME, "/home/somebody/Downloads/Incoming"),
	    CECTag(EC_TAG_KNOWNFILE_REQ_COUNT, id % 50),
	};
	if (id <= DOWNLOADS) {
		values.emplace_back(EC_TAG_PARTFILE_CAT, id % CATEGORIES);
		// The full size is 700,000,000 more than this, so no download is complete.
		values.emplace_back(EC_TAG_PARTFILE_SIZE_DONE, mixed);
		values.emplace_back(EC_TAG_PARTFILE_SOURCE_COUNT, id % 17);
		values.emplace_back(EC_TAG_PARTFILE_STATUS, id % 10 == 0 ? 9U : 0U);
	}
	return WithChildren(CECTag(NameOf(id), id), std::move(values));
}

// Client ids follow those of the files, from 75,001 on. Client 500 downloads file 501 from us or
// we from it, as the tags tell, and its upload file is 500 * 31 + 1 = 15,501.
CECTag NewClient(uint32_t number)
{
	return WithChildren(CECTag(EC_TAG_CLIENT, FILES + 1 + number),
	    {CECTag(EC_TAG_CLIENT_NAME, CFormat("peer %u") % number),
	        CECTag(EC_TAG_CLIENT_REQUEST_FILE, number % DOWNLOADS + 1),
	        CECTag(EC_TAG_CLIENT_UPLOAD_FILE, number * 31 % FILES + 1),
	        CECTag(EC_TAG_CLIENT_DOWNLOAD_STATE, static_cast<uint8_t>(number % 2))});
}

/// The main window of a daemon with long lists.
class Window {
public:
	explicit Window(Page page)
	{
		// The categories exist before the files that refer to them arrive.
		for (uint32_t i = 0; i < CATEGORIES; ++i) {
			mirror.preferences.AddCat({});
		}
		std::vector<CECTag> tags;
		for (uint32_t id = 1; id <= FILES; ++id) {
			tags.push_back(NewFile(id));
		}
		CECTag clients = CECEmptyTag(EC_TAG_CLIENT);
		for (uint32_t i = 0; i < CLIENTS; ++i) {
			clients.AddTag(NewClient(i));
		}
		tags.push_back(std::move(clients));
		Take(Files(std::move(tags)));
		TakeHistory(StatisticsHistory::MAX_POINTS);
		frame->SetActiveDialog(page);
		Paint();
	}
	~Window()
	{
		// The toolkit deletes a top-level window later, when it handles events. PaintAll comes
		// here, while the mirror that the frame refers to still exists.
		frame->Destroy();
		PaintAll();
	}

	void Take(const CECPacket& answer)
	{
		mirror.RequestUpdate();
		m_core.Answer(EC_OP_GET_UPDATE, answer);
	}
	void TakeHistory(std::size_t points)
	{
		// Sixteen bytes a point. Only the third of every four gets a random value, for the first
		// point the bytes 2, 6, 10 and 14; the others stay zero.
		std::vector<uint8_t> data(points * 16);
		for (std::size_t i = 2; i < data.size(); i += 4) {
			data[i] = static_cast<uint8_t>(std::rand());
		}
		mirror.statistics.RequestHistory(std::chrono::seconds(3));
		m_core.Answer(
		    EC_OP_GET_STATSGRAPHS, CECPacket(EC_OP_STATSGRAPHS, {CECTag(EC_TAG_STATSGRAPH_DATA, data)}));
	}
	// Goes through the controls, as a user would, and then answers the request. It has to come
	// before TakeResults, which delivers what the search found.
	void StartSearch()
	{
		static_cast<wxTextCtrl*>(frame->FindWindow(IDW_SEARCH_NAME))->SetValue("finds");
		Press(IDW_SEARCH_START);
		m_core.Answer(EC_OP_SEARCH_START, CECPacket(EC_OP_STRINGS));
	}
	void TakeResults(const CECPacket& answer)
	{
		mirror.RequestResults();
		m_core.Answer(EC_OP_SEARCH_RESULTS, answer);
	}
	void Press(int button)
	{
		// The handler runs before ProcessWindowEvent returns, so the caller can rely on its
		// effects at once.
		wxCommandEvent event(wxEVT_BUTTON, button);
		frame->FindWindow(button)->ProcessWindowEvent(event);
	}
	/// Until the screen shows it.
	void Paint()
	{
		PaintAll();
		frame->Update();
	}
	// The cast is unchecked: the id must be that of such a list in this window.
	CVarkListCtrl& GetList(int id) { return *static_cast<CVarkListCtrl*>(frame->FindWindow(id)); }

private:
	const wxInitializer& m_toolkit = StartToolkit();
	EventLoop m_loop;
	TempDir m_home;
	WindowConfig m_config{m_home};
	FakeCore m_core;

public:
	// The frame is built last, since it takes the mirror, which in turn takes the core.
	CMirror mirror{m_core};
	CtarvoDlg* frame = new CtarvoDlg(mirror, "1200x800+0+0", [] {}); ///< the toolkit's
};

// Any page but SharedFiles gives the list of downloads.
int GetListId(Page page)
{
	return page == Page::SharedFiles ? int{IDW_SHARED_LIST} : int{IDW_DOWNLOAD_LIST};
}

/// @param state its argument: how many of thousand files have changed
void Update(benchmark::State& state, Page page)
{
	Window window(page);
	CECPacket answer(EC_OP_SHARED_FILES);
	for (uint32_t id = 1; id <= FILES; ++id) {
		CECTag file(NameOf(id), id);
		// With 10, the remainders 0 to 9 match, which makes 750 of the 75,000 files; with 0, none.
		if (id % 1000 < state.range(0)) {
			file.AddTag(CECTag(EC_TAG_KNOWNFILE_REQ_COUNT, id % 49));
			file.AddTag(CECTag(EC_TAG_PARTFILE_SPEED, id % 49));
		}
		answer.AddTag(std::move(file));
	}
	// Clients are named by id alone, like the unchanged files, so the argument 0 shows what an
	// answer without news costs.
	CECTag clients = CECEmptyTag(EC_TAG_CLIENT);
	for (uint32_t i = 0; i < CLIENTS; ++i) {
		clients.AddTag(CECTag(EC_TAG_CLIENT, FILES + 1 + i));
	}
	answer.AddTag(std::move(clients));
	for (auto _ : state) {
		window.Take(answer);
		window.Paint();
	}
}

void Sort(benchmark::State& state, Page page)
{
	Window window(page);
	CVarkListCtrl& list = window.GetList(GetListId(page));
	std::size_t column = 0;
	for (auto _ : state) {
		// Moves on before sorting: column 1 comes first, and column 0 after the last one.
		column = (column + 1) % list.GetLayout().widths.size();
		list.SetSorting({column});
		window.Paint();
	}
}

/// A key in the list, again and again.
void Press(benchmark::State& state, Page page, int key)
{
	Window window(page);
	CVarkListCtrl& list = window.GetList(GetListId(page));
	wxKeyEvent event(wxEVT_CHAR);
	event.m_keyCode = key;
	// Codes from WXK_START on are special keys such as page down, which stand for no character.
	// Ctrl+A and 'x' lie below and are passed as they are.
	event.m_uniChar = key < WXK_START ? key : int{WXK_NONE};
	for (auto _ : state) {
		state.PauseTiming();
		// Each round starts with just the first row selected, whatever the last key did.
		list.SelectItems({list.GetRows().GetRows().front()});
		window.Paint();
		state.ResumeTiming();
		// Like a real key, it goes to the window that has the focus, so one must have it.
		wxWindow::FindFocus()->ProcessWindowEvent(event);
		window.Paint();
	}
}

void ShowCategory(benchmark::State& state)
{
	Window window(Page::Transfers);
	// The constructor added the categories to the preferences; this tells the observers before the
	// tabs are used.
	window.mirror.Tell({.categories = true});
	auto& tabs = *static_cast<wxNotebook*>(window.frame->FindWindow(IDW_CATEGORY_NOTEBOOK));
	for (auto _ : state) {
		// Switches between the first two tabs. Unlike ChangeSelection, SetSelection sends the
		// events of a page change.
		tabs.SetSelection(1 - static_cast<size_t>(tabs.GetSelection()));
		window.Paint();
	}
}

/// What a search has found.
void FilterResults(benchmark::State& state)
{
	constexpr uint32_t RESULTS = 10'000;
	Window window(Page::Search);
	window.StartSearch();
	std::vector<CECTag> results;
	for (uint32_t id = 1; id <= RESULTS; ++id) {
		results.push_back(WithChildren(CECTag(EC_TAG_SEARCHFILE, id),
		    {CECTag(EC_TAG_PARTFILE_NAME, CFormat("What a search finds %u.avi") % id)}));
	}
	window.TakeResults(CECPacket(EC_OP_SEARCH_RESULTS, std::move(results)));
	static_cast<wxCheckBox*>(window.frame->FindWindow(IDW_SEARCH_FILTERING))->SetValue(true);
	int number = 0;
	for (auto _ : state) {
		auto& filter = *static_cast<wxTextCtrl*>(window.frame->FindWindow(IDW_SEARCH_FILTER));
		number = 1 - number;
		// Begins with the pattern and then alternates with no filter, so the rows change in each
		// round. As a regular expression it fits the 3,440 names whose number has a 1 in it.
		filter.SetValue(number == 0 ? "" : "1.*avi");
		window.Press(IDW_SEARCH_FILTER_APPLY);
		window.Paint();
	}
}

void ShowPage(benchmark::State& state, Page page)
{
	Window window(page);
	for (auto _ : state) {
		state.PauseTiming();
		// Leaving the page is not timed, only coming back to it.
		window.frame->SetActiveDialog(Page::Messages);
		window.Paint();
		state.ResumeTiming();
		window.frame->SetActiveDialog(page);
		window.Paint();
	}
}

/// @param state its argument: how many points are new
void DrawHistory(benchmark::State& state)
{
	Window window(Page::Statistics);
	for (auto _ : state) {
		window.TakeHistory(static_cast<std::size_t>(state.range(0)));
		window.Paint();
	}
}

void Resize(benchmark::State& state, Page page)
{
	Window window(page);
	int change = 10;
	for (auto _ : state) {
		// First 10 pixels narrower, then 10 wider, so the width does not drift.
		change = -change;
		window.frame->SetSize(window.frame->GetSize() + wxSize(change, 0));
		window.Paint();
	}
}

// The page serves twice, as the name of the case and as the value of Page. There is no semicolon
// at the end, so that calls such as Arg can follow.
#define ON_PAGE(function, page, ...)                                                                         \
	BENCHMARK_CAPTURE(function, page, Page::page __VA_OPT__(, ) __VA_ARGS__)->Unit(benchmark::kMillisecond)

ON_PAGE(Update, Transfers)->Arg(0)->Arg(10);
ON_PAGE(Update, SharedFiles)->Arg(0)->Arg(10);
ON_PAGE(Update, Networks)->Arg(0)->Arg(10);
ON_PAGE(Update, Statistics)->Arg(0)->Arg(10);
ON_PAGE(Sort, Transfers);
ON_PAGE(Sort, SharedFiles);
BENCHMARK_CAPTURE(Press, DownloadsSelectAll, Page::Transfers, WXK_CONTROL_A)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Press, SharedSelectAll, Page::SharedFiles, WXK_CONTROL_A)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Press, DownloadsScroll, Page::Transfers, WXK_PAGEDOWN)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Press, SharedScroll, Page::SharedFiles, WXK_PAGEDOWN)->Unit(benchmark::kMillisecond);
// No name made by NewFile contains an x, so no row can match.
BENCHMARK_CAPTURE(Press, SharedFindNothing, Page::SharedFiles, 'x')->Unit(benchmark::kMillisecond);
BENCHMARK(FilterResults)->Unit(benchmark::kMillisecond);
BENCHMARK(ShowCategory)->Unit(benchmark::kMillisecond);
// One new point, as in a regular update, against a whole new history.
BENCHMARK(DrawHistory)->Arg(1)->Arg(StatisticsHistory::MAX_POINTS)->Unit(benchmark::kMillisecond);
ON_PAGE(Resize, Statistics);
ON_PAGE(Resize, Transfers);
ON_PAGE(ShowPage, Transfers);
ON_PAGE(ShowPage, SharedFiles);
ON_PAGE(ShowPage, Statistics);

} // namespace
