#pragma once

#include <memory>
#include <utility>
#include <vector>

#include "app/LateResults.h"
#include "app/MainThread.h"

/// Takes objects that end in the middle of an event, and deletes them when it has been handled: until then
/// functions of theirs may still be at work. Whoever ends one takes it out of all lists first. Main thread
/// only.
class CLateDeletion {
public:
	void Take(std::shared_ptr<void> object)
	{
		if (m_objects.empty()) {
			RunOnMainThread(
			    m_lateResults.Guard([this] { const auto objects = std::exchange(m_objects, {}); }));
		}
		m_objects.push_back(std::move(object));
	}

private:
	std::vector<std::shared_ptr<void>> m_objects;
	CLateResults m_lateResults;
};
