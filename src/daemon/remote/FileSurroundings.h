#pragma once

#include <cstdint>
#include <unordered_map>

#include "app/LinkBuilder.h"

class CKnownFile;
class CPartFile;
class CTransfers;

/// For how long downloads have been running. That of thousands changes every second, although nothing
/// happens.
enum class ActiveTimes {
	Exact,
	Rough, ///< in minutes, while nothing comes in
};

/// What a remote control is told of a file although the file itself doesn't know it. Holds for one reply.
class CFileSurroundings {
public:
	explicit CFileSurroundings(const CTransfers& transfers, ActiveTimes activeTimes = ActiveTimes::Exact);

	/// With ourselves as a source, while others can reach us.
	[[nodiscard]] wxString GetLink(const CKnownFile& file) const;
	/// In seconds.
	[[nodiscard]] uint32_t GetActiveTime(const CPartFile& file) const;
	/// How many peers wait for it.
	[[nodiscard]] uint16_t GetWaitingCount(const CKnownFile& file) const;

	/// Another number when anything that is told of a shared file may have changed.
	[[nodiscard]] uint64_t GetStateOf(const CKnownFile& file) const;

private:
	OwnSource m_self;
	bool m_isRoughTimeEnough; ///< while they run: at the end the exact time is told
	uint32_t m_linkState = 0; ///< another one when all links have changed
	std::unordered_map<const CKnownFile*, uint16_t> m_waiting;
};
