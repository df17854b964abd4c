#pragma once

#include <cstdint>
#include <optional>
#include <vector>

class CKnownFile;
class CSharedFileList;

/// The shared files in the order of their remote-control ids, as updates list them. They are put in order
/// anew only when one has come or gone. Main thread only.
class CSharedFilesById {
public:
	[[nodiscard]] const std::vector<CKnownFile*>& Get(const CSharedFileList& files);

private:
	std::vector<CKnownFile*> m_files;
	std::optional<uint32_t> m_changes; ///< of the list when it was last looked at
};
