/*
 * Shows the daemon's statistics as three graphs and a tree. The constructor builds the controls,
 * fills the tree once and then observes the mirror; each notice of a changed tree runs ShowTree
 * again. That notes the ids of the open branches, writes the new lines into the existing items and
 * opens or closes them to match. Branches are remembered by node id because an item may show
 * another line after an update.
 */
#include "gui/statistics/StatisticsDlg.h"

#include <set>
#include <utility>

#include <wx/intl.h>

#include "gui/clients/HistoryGraph.h"
#include "gui/layout/Layout.h"
#include "gui/mirror/Mirror.h"
#include "gui/widgets/VarkTreeCtrl.h"

namespace {

/// Which line of the statistics an item of the tree shows.
struct CTreeItemData : wxTreeItemData {
	uint32_t nodeId = 0;
};

using ExpandedNodeSet = std::set<uint32_t>;

// Not for the root, which is added without such data.
uint32_t GetNodeId(const wxTreeCtrl& tree, const wxTreeItemId& item)
{
	return static_cast<CTreeItemData*>(tree.GetItemData(item))->nodeId;
}

void GetExpandedNodes(const CVarkTreeCtrl& tree, const wxTreeItemId& item, ExpandedNodeSet& expanded)
{
	for (const wxTreeItemId& child : tree.GetChildItems(item)) {
		if (tree.IsExpanded(child)) {
			expanded.insert(GetNodeId(tree, child));
		}
		// Closed branches are searched as well, so what was open inside them isn't forgotten.
		GetExpandedNodes(tree, child, expanded);
	}
}

/// Items are used again: only what differs is changed.
void FillTree(CVarkTreeCtrl& tree, const wxTreeItemId& item, const CStatTreeItemBase& node,
    const ExpandedNodeSet& expanded)
{
	if (tree.GetItemText(item) != node.label) {
		tree.SetItemText(item, node.label);
	}
	std::vector<wxTreeItemId> items = tree.GetChildItems(item);
	for (; items.size() > node.children.size(); items.pop_back()) {
		tree.Delete(items.back());
	}
	for (std::size_t i = 0; i < node.children.size(); ++i) {
		const CStatTreeItemBase& child = node.children[i];
		if (i == items.size()) {
			items.push_back(tree.AppendItem(item, child.label, -1, -1, new CTreeItemData));
		}
		// If the lines A, B, C become A, C, the third item is deleted and the second now shows C.
		// It needs the id of C, and its branch is then opened or closed as C was.
		static_cast<CTreeItemData*>(tree.GetItemData(items[i]))->nodeId = child.id;
		FillTree(tree, items[i], child, expanded);
		// Comes after the children are filled in, as an item without children can't be opened.
		if (expanded.contains(child.id) != tree.IsExpanded(items[i])) {
			tree.Toggle(items[i]);
		}
	}
}

} // namespace

CStatisticsDlg::CStatisticsDlg(wxWindow* parent, CMirror& mirror) : wxPanel(parent), m_mirror(mirror)
{
	using namespace layout;
	const auto graph = [&](GraphKind kind) {
		return Own([&mirror, kind](wxWindow* box) { return new CHistoryGraph(box, mirror, kind); }).Grow();
	};
	const auto makeTree = [this](wxWindow* box) {
		m_tree = new CVarkTreeCtrl(box, wxID_ANY, wxTR_HAS_BUTTONS | wxBORDER_SUNKEN);
		m_tree->SetMinSize(wxSize(160, 80)); // or its open branches would push the graphs away
		return m_tree;
	};
	FillPart(this)({
	    {Group(_("Download-Speed"))({graph(GraphKind::Downloads)}).Grow(),
	        Group(_("Upload-Speed"))({graph(GraphKind::Uploads)}).Grow()},
	    {Group(_("Connections"))({graph(GraphKind::Connections)}).Grow(),
	        Group(_("Statistics Tree"))({Own(makeTree).Named("statTree").Grow()}).Grow()},
	});
	// ShowTree starts from the root item, so it must exist first.
	m_tree->AddRoot({});
	ShowTree();
	mirror.AddObserver(this);
}

void CStatisticsDlg::ReceiveNotification(
    CObservable<MirrorChanges>* /*subject*/, const MirrorChanges& changes)
{
	if (changes.statisticsTree) {
		ShowTree();
	}
}

void CStatisticsDlg::ShowTree()
{
	const CStatTreeItemBase& root = m_mirror.statistics.GetTree();
	ExpandedNodeSet expanded;
	GetExpandedNodes(*m_tree, m_tree->GetRootItem(), expanded);
	// The flag is cleared only by a tree that has children. An empty one at the start doesn't use
	// up the first time, at which the top branches are opened; later the user's choice holds.
	const bool isFirst = root.HasChildren() && std::exchange(m_isFirstTree, false);
	if (isFirst) {
		for (const CStatTreeItemBase& child : root.children) {
			expanded.insert(child.id);
		}
	}
	FillTree(*m_tree, m_tree->GetRootItem(), root, expanded);
	if (isFirst) {
		// FillTree opens only items below the root.
		m_tree->Expand(m_tree->GetRootItem());
	}
}
