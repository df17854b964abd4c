#include "daemon/files/PartSpoilers.h"

#include <algorithm>
#include <iterator>

#include "libs/common/RandomPool.h"

using std::chrono::milliseconds;

namespace {

/// How long somebody who may have spoiled a part has to leave it to others. They may only say that they have
/// it, and never send anything.
constexpr std::chrono::minutes DISTRUST{20};
/// The same for somebody who may as well be innocent: others have spoiled it with him. Whoever helps out in
/// all parts seems to have spoiled most.
constexpr std::chrono::seconds SHORT_DISTRUST{20};
/// What speaks against somebody who has spoiled a part alone. Several share it.
constexpr int SPOILED = 1'000;
/// Against somebody who was too slow for a corrupt one.
constexpr unsigned LEFT = 100;

} // namespace

const CPartSpoilers::Trouble& CPartSpoilers::GetTrouble(unsigned part) const
{
	static const Trouble NONE;
	const auto found = m_troubles.find(part);
	return found == m_troubles.end() ? NONE : found->second;
}

std::vector<CI2PAddress> CPartSpoilers::OnWrong(
    unsigned part, const std::set<CI2PAddress>& senders, milliseconds now)
{
	Trouble& trouble = m_troubles[part];
	trouble.spoilers.push_back(senders);
	trouble.lastFailure = now;
	Suspect(senders, 1);
	const bool isKnown = senders.size() == 1 && senders.begin()->IsValid();
	return isKnown ? CountLies({*senders.begin()}) : std::vector<CI2PAddress>();
}

std::vector<CI2PAddress> CPartSpoilers::OnRight(unsigned part, const std::vector<CI2PAddress>& liars)
{
	std::vector<CI2PAddress> exposed = liars;
	std::erase_if(exposed, [&](const CI2PAddress& liar) { // that was counted at once
		return HasSpoiledAlone(part, liar);
	});
	for (const std::set<CI2PAddress>& spoilers : GetTrouble(part).spoilers) {
		Suspect(spoilers, -1);
	}
	m_troubles.erase(part);
	return CountLies(exposed);
}

/// Returns those for whom it isn't the first one.
std::vector<CI2PAddress> CPartSpoilers::CountLies(const std::vector<CI2PAddress>& liars)
{
	std::vector<CI2PAddress> notorious;
	std::ranges::copy_if(
	    liars, std::back_inserter(notorious), [this](const CI2PAddress& liar) { return ++m_lies[liar] > 1; });
	return notorious;
}

void CPartSpoilers::Suspect(const std::set<CI2PAddress>& spoilers, int sign)
{
	for (const CI2PAddress& spoiler : spoilers) {
		m_suspicion[spoiler] += sign * SPOILED / static_cast<int>(spoilers.size());
	}
}

void CPartSpoilers::Distrust(unsigned part, const CI2PAddress& sender, milliseconds now)
{
	Doubt& doubt = m_troubles[part].doubts[sender];
	doubt.strength += LEFT;
	doubt.since = now;
}

unsigned CPartSpoilers::GetDoubt(unsigned part, const CI2PAddress& sender, milliseconds now) const
{
	const Trouble& trouble = GetTrouble(part);
	unsigned sum = 0;
	if (const auto doubt = trouble.doubts.find(sender);
	    doubt != trouble.doubts.end() && now - doubt->second.since < DISTRUST) {
		sum = doubt->second.strength;
	}
	if (trouble.spoilers.empty()) {
		return sum; // as for nearly all parts
	}
	const std::chrono::seconds time = HasSpoiledAlone(part, sender) ? DISTRUST : SHORT_DISTRUST;
	const auto suspicion = m_suspicion.find(sender);
	const bool isSuspect = suspicion != m_suspicion.end() && now - trouble.lastFailure < time;
	return sum + (isSuspect ? static_cast<unsigned>(suspicion->second) : 0);
}

bool CPartSpoilers::HasSpoiledAlone(unsigned part, const CI2PAddress& sender) const
{
	const std::vector<std::set<CI2PAddress>>& spoilers = GetTrouble(part).spoilers;
	return std::ranges::find(spoilers, std::set{sender}) != spoilers.end();
}

bool CPartSpoilers::HasFailed(unsigned part, const CI2PAddress& sender) const
{
	return GetTrouble(part).doubts.contains(sender) || HasSpoiledAlone(part, sender);
}

/// The most suspicious one.
std::optional<CI2PAddress> CPartSpoilers::FindSpoiler(
    unsigned part, std::set<CI2PAddress> senders, const CI2PAddress& chosen) const
{
	senders.insert(chosen);
	for (const std::set<CI2PAddress>& spoilers : GetTrouble(part).spoilers) {
		std::set<CI2PAddress> others = spoilers;
		others.erase(chosen);
		if (!others.empty() &&
		    std::includes(senders.begin(), senders.end(), spoilers.begin(), spoilers.end())) {
			return *std::ranges::max_element(
			    others, {}, [this](const CI2PAddress& other) { return m_suspicion.at(other); });
		}
	}
	return std::nullopt;
}

/// Liars may come under a new name each time, and with all of them he has spoiled it. So now and then he
/// sends it alone, but seldom: where ten have to send a tenth each, they would begin anew hundreds of times.
bool CPartSpoilers::ShouldBeginAnew(unsigned part, const CI2PAddress& chosen) const
{
	const auto isAmong = [&](const std::set<CI2PAddress>& spoilers) { return spoilers.contains(chosen); };
	return std::ranges::count_if(GetTrouble(part).spoilers, isAmong) > 1 && GetRandomUint16() % 4 == 0;
}
