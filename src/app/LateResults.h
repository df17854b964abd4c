#pragma once

#include <memory>
#include <utility>

/// Results of background work may come when whoever asked for them is gone. He has one of these as a member,
/// and wraps each function that he passes along. Main thread only.
class CLateResults {
public:
	/// Runs the function as long as this object lives, and does nothing afterwards.
	template <typename Function>
	[[nodiscard]] auto Guard(Function function) const
	{
		return [life = std::weak_ptr(m_life), function = std::move(function)](auto&&... results) {
			if (!life.expired()) {
				function(std::forward<decltype(results)>(results)...);
			}
		};
	}

private:
	std::shared_ptr<const bool> m_life = std::make_shared<const bool>();
};
