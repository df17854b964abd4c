#pragma once

#include <cstdint>

#include <wx/string.h>

class CClientRef;
class CFriend;
class CKnownFile;
class CPartFile;
class CPreferences;
class CSearchFile;
class CServer;
namespace Kademlia {
class CContact;
}

/// How a row in a list of clients is shown.
enum SourceItemType : int {
	SOURCE_ITEM_A4AF = 0,
	SOURCE_ITEM_UNAVAILABLE = 1,
	SOURCE_ITEM_AVAILABLE = 2,
};

namespace VarkNotify {

// What the core announces. The daemon has no windows: nothing follows from these, so they are called
// directly, from any thread, and cost nothing. Clients go by their remote-control id where they may be gone.

inline void ShowUserCount(const wxString& /*text*/) {}
inline void ShowConnState(long /*state*/) {}
inline void ShowGUI() {}

inline void SharedFilesShowFile(const CKnownFile* /*file*/) {}
inline void SharedFilesRemoveFile(const CKnownFile* /*file*/) {}
inline void SharedFilesUpdateItem(const CKnownFile* /*file*/) {}
inline void SharedFilesRemoveAllItems() {}
inline void SharedFilesShowFileList() {}

inline void SharedCtrlAddClient(const CKnownFile* /*file*/, const CClientRef& /*client*/, SourceItemType) {}
inline void SharedCtrlUpdateClient(uint32_t /*client*/, SourceItemType) {}
inline void SharedCtrlRemoveClient(uint32_t /*client*/, const CKnownFile* /*file*/) {}
inline void SourceCtrlAddSource(const CPartFile* /*file*/, const CClientRef& /*client*/, SourceItemType) {}
inline void SourceCtrlUpdateSource(uint32_t /*client*/, SourceItemType) {}
inline void SourceCtrlRemoveSource(uint32_t /*client*/, const CPartFile* /*file*/) {}

inline void DownloadCtrlSort() {}
inline void ShowUpdateCatTabTitles() {}
inline void CategoryAdded() {}
inline void CategoryUpdate(uint32_t /*category*/) {}

inline void ServerAdd(const CServer* /*server*/) {}
inline void ServerRemove(const CServer* /*server*/) {}
inline void ServerRefresh(const CServer* /*server*/) {}
inline void ServerHighlight(const CServer* /*server*/, bool /*on*/) {}
inline void ServerFreeze() {}
inline void ServerThaw() {}
inline void SetServerListURLText(const wxString& /*url*/) {}
inline void SetNodesURLText(const wxString& /*url*/) {}

inline void SearchCancel() {}
inline void SearchLocalEnd() {}
inline void SearchUpdateProgress(uint32_t /*progress*/) {}
inline void SearchAddResult(const CSearchFile* /*result*/) {}

inline void FriendsUpdate(const CFriend* /*entry*/) {}
inline void ChatConnResult(bool /*success*/, uint64_t /*client*/, const wxString& /*message*/) {}

inline void KadNodeAdd(const Kademlia::CContact& /*contact*/) {}
inline void KadNodeUpdate(const Kademlia::CContact& /*contact*/) {}
inline void KadNodeRemove(const Kademlia::CContact& /*contact*/) {}

/// Removes a download category for good. Without any left, the view of all downloads loses its filter.
/// Main thread only.
void CategoryRemove(CPreferences& preferences, uint32_t category);

} // namespace VarkNotify
