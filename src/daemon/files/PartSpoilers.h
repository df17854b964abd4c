#pragma once

#include <chrono>
#include <map>
#include <optional>
#include <set>
#include <vector>

#include "libs/i2p/I2PAddress.h"

/// Who may have spoiled parts of a download, or was too slow for one that others had spoiled: somebody else
/// should send those. Main thread only.
class CPartSpoilers {
public:
	/// The hash of the part was wrong, and one of its senders is to blame. Returns him when it can be nobody
	/// else, and isn't the first time. Once may be our own disk.
	/// @param senders an invalid address stands for those whom nobody knows any more
	std::vector<CI2PAddress> OnWrong(
	    unsigned part, const std::set<CI2PAddress>& senders, std::chrono::milliseconds now);
	/// It is right by now, and shows who has sent wrong blocks of it. Returns those for whom it isn't the
	/// first time. A few wrong blocks are enough to spoil every part.
	std::vector<CI2PAddress> OnRight(unsigned part, const std::vector<CI2PAddress>& liars);
	/// He was too slow for it, or what he sent came damaged.
	void Distrust(unsigned part, const CI2PAddress& sender, std::chrono::milliseconds now);

	/// There are parts that somebody may send later who may not send them now.
	[[nodiscard]] bool AreThereAny() const { return !m_troubles.empty(); }
	/// How often it was wrong, as long as it isn't right.
	[[nodiscard]] std::size_t CountFailures(unsigned part) const { return GetTrouble(part).spoilers.size(); }
	/// How much speaks against him as its sender: whoever has less against him should be asked, if there is
	/// anybody. Nothing for a part that wasn't wrong, or not lately.
	[[nodiscard]] unsigned GetDoubt(
	    unsigned part, const CI2PAddress& sender, std::chrono::milliseconds now) const;
	/// He alone is to blame that it isn't right.
	[[nodiscard]] bool HasFailed(unsigned part, const CI2PAddress& sender) const;

	/// He is going to send the rest of the part. Returns one of those who have sent some of it: together with
	/// him, or with one another, he has spoiled it before. What he has sent has to go, and then another
	/// one's.
	/// @param senders of what there is of it
	[[nodiscard]] std::optional<CI2PAddress> FindSpoiler(
	    unsigned part, std::set<CI2PAddress> senders, const CI2PAddress& chosen) const;
	/// Whether he should rather send all of it.
	[[nodiscard]] bool ShouldBeginAnew(unsigned part, const CI2PAddress& chosen) const;

private:
	struct Doubt {
		unsigned strength = 0;
		std::chrono::milliseconds since{0};
	};
	/// What few parts ever have, while a download may have thousands.
	struct Trouble {
		std::vector<std::set<CI2PAddress>> spoilers; ///< each time that it was wrong: one of them lies
		std::chrono::milliseconds lastFailure{0};    ///< when it was
		std::map<CI2PAddress, Doubt> doubts;         ///< see Distrust
	};

	[[nodiscard]] const Trouble& GetTrouble(unsigned part) const;
	[[nodiscard]] bool HasSpoiledAlone(unsigned part, const CI2PAddress& sender) const;
	[[nodiscard]] std::vector<CI2PAddress> CountLies(const std::vector<CI2PAddress>& liars);
	void Suspect(const std::set<CI2PAddress>& spoilers, int sign);

	std::map<unsigned, Trouble> m_troubles; ///< by part
	std::map<CI2PAddress, unsigned> m_lies; ///< how many parts somebody has spoiled
	std::map<CI2PAddress, int> m_suspicion; ///< of spoiling those that are still wrong
};
