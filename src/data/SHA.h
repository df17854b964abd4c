#pragma once

#include <memory>
#include <optional>

#include "data/AICHHash.h"

/// SHA-1.
class CSHA : public CAICHHashAlgo {
public:
	CSHA();
	~CSHA() override;

	void Reset() override;
	void Add(const void* data, uint32_t length) override;
	void Finish(CAICHHash& hash) override;
	/// The digest after Finish; before it, the state that the whole blocks added so far have led to.
	void GetHash(CAICHHash& hash) override;

private:
	class Engine;
	std::unique_ptr<Engine> m_engine;
	std::optional<CAICHHash> m_digest;
};
