#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "daemon/runtime/ThreadTask.h"

/// Compresses a block of a file for one peer. That takes longer than the main thread can wait.
class CPackingTask : public CThreadTask {
public:
	using OnEnd = std::function<void(std::span<const uint8_t> packed)>;

	/// @param client who is to get it: one at a time
	/// @param onEnd runs on the main thread, in every case; what doesn't get shorter comes back as it was
	CPackingTask(uint32_t client, std::shared_ptr<const std::vector<uint8_t>> bytes, OnEnd onEnd);

	[[nodiscard]] unsigned GetMaxAtOnce() const override;

protected:
	void Entry() override;
	void OnExit() override;

private:
	std::shared_ptr<const std::vector<uint8_t>> m_bytes;
	OnEnd m_onEnd;
	std::vector<uint8_t> m_packed;
};
