#pragma once

#include <functional>
#include <utility>

#include "data/MD4Hash.h"
#include "libs/common/LoopTimer.h"

class CKnownFile;
class CSharedFileIndex;

/// Goes through all shared files, some at a time: there may be hundreds of thousands, and others get their
/// turn in between. Main thread only.
class CSharedFileWalk {
public:
	/// @param visit gets every file, and may take it out of the index
	/// @param onEnd called after the last one
	CSharedFileWalk(
	    const CSharedFileIndex& files, std::function<void(CKnownFile&)> visit,
	    std::function<void()> onEnd = [] {})
	    : m_files(files), m_visit(std::move(visit)), m_onEnd(std::move(onEnd))
	{
	}

	/// Begins with the first one, also when it is under way.
	void Begin();
	void Stop() { m_next.Stop(); }

private:
	void GoOn();

	const CSharedFileIndex& m_files;
	const std::function<void(CKnownFile&)> m_visit;
	const std::function<void()> m_onEnd;
	CMD4Hash m_last;
	CLoopTimer m_next{[this] { GoOn(); }};
};
