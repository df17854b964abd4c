#pragma once

#include <chrono>

#include <wx/panel.h>
#include <wx/timer.h>

#include "gui/list/ObjectList.h"
#include "libs/i2p/I2PAddress.h"

class CMirror;

/// The Kad network: where it begins, and the nodes that the daemon knows.
class CKadDlg : public wxPanel {
public:
	CKadDlg(wxWindow* parent, CMirror& mirror);

	/// Asks for the nodes anew, unless that was a moment ago.
	void UpdateNodes();
	void OnConnectionChanged();

private:
	using CNodesList = CObjectList<CI2PAddress, const CI2PAddress*>;

	void MakeControls();
	void KeepUrl();
	void OnBootstrapClicked();
	void OnUpdateNodesClicked();
	void OnExportNodesClicked();

	CMirror& m_mirror;
	wxTimer m_urlTimer{this}; ///< runs while an address is being typed
	std::vector<CI2PAddress> m_nodes;
	std::chrono::steady_clock::time_point m_nodesAsked;
	CNodesList* m_nodesList = nullptr; ///< the toolkit's
};
